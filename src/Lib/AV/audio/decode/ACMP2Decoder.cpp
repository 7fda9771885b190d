#include "Lib/AV/audio/decode/ACMP2Decoder.h"

#include "Lib/AV/codecs/CodecRegistry.h"
#include "Lib/AV/mpegaudio/MPAudioHeader.h"
#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "import/AudioConversion.h"
#include "media/bitstream/CodecCodes.h"

#include <algorithm>
#include <cstring>

namespace av {
namespace {

constexpr uint16_t kLayer12Tag = 0x0050, kLayer3Tag = 0x0055;
constexpr OSType kLayer12Formats[] = {WaveTag(kLayer12Tag), FourCC(".mp1"), FourCC(".mp2")};
constexpr OSType kLayer3Formats[] = {FourCC(".mp3"), WaveTag(kLayer3Tag)};
constexpr size_t kInputBufferSize = 8192;
constexpr OSStatus kErrNoLibraryDecoder = -2070;

constexpr uint32_t kLayer12BitRates[] = {32000,  48000,  56000,  64000,  80000,  96000,  112000,
                                         128000, 160000, 192000, 224000, 256000, 320000, 384000};
constexpr uint32_t kLayer3BitRates[] = {32000,  40000,  48000,  56000,  64000,  80000,  96000,
                                        112000, 128000, 160000, 192000, 224000, 256000, 320000};

std::vector<ACFormat> ListInputFormats() {
    std::vector<ACFormat> formats;
    for (const std::span<const OSType> family : {std::span<const OSType>(kLayer12Formats), {kLayer3Formats}})
        for (const OSType format : family)
            for (const int32_t frames : {1152, 576, 384})
                formats.push_back({.formatID = format, .framesPerPacket = frames});
    return formats;
}

/// Of a packet of whole frames of one format.
std::optional<ACFormat> DescribePacket(std::span<const uint8_t> packet) {
    std::optional<ACFormat> format;
    for (MPAudioHeaderInfo header; !packet.empty(); packet = packet.subspan(header.frameBytes)) {
        if (MPAudioParseHeader(packet.data(), packet.size(), header) != noErr ||
            header.frameBytes > packet.size())
            return std::nullopt;
        const ACFormat next = {.sampleRate = double(header.sampleRate),
                               .formatID = FourCC(".mp0") + header.layer,
                               .framesPerPacket = int32_t(header.samplesPerFrame),
                               .channels = header.channels};
        if (format.value_or(next) != next) return std::nullopt;
        format = next;
    }
    return format;
}

Component Register() {
    if (!IsMPEG4LibraryAvailable()) return nullptr;
    ComponentRecord record;
    record.description = {FourCC("adec"), WaveTag(kLayer12Tag), FourCC("OsVt")};
    record.name = "MPEG Layer 2 Decoder";
    record.version = 0x01008000;
    record.openAudioDecoder = [](platform::CodecParameters parameters) {
        if (parameters.codec.empty()) parameters.codec = "mp2";
        return MakeComponentAudioDecoder(std::make_unique<ACMP2Decoder>(), DescribePacket, parameters);
    };
    return RegisterComponent(record);
}

}  // namespace

Component RegisterMPEGAudioDecoderComponent() {
    static const Component component = Register();
    return component;
}

ACMP2Codec::ACMP2Codec() : ACBaseCodec(ListInputFormats()) {}

uint32_t ACMP2Codec::GetFramesPerPacket() const {
    return layer_ == 1 ? 384 : layer_ == 3 && GetInputFormat().sampleRate <= 24000 ? 576 : 1152;
}

std::span<const uint32_t> ACMP2Codec::GetBitRates() const {
    return layer_ == 3 ? kLayer3BitRates : kLayer12BitRates;
}

uint32_t ACMP2Codec::FindNearestBitRate(uint64_t bitRate) const {
    const std::span<const uint32_t> rates = GetBitRates();
    if (bitRate < rates.front() || bitRate > rates.back()) return 128000;
    const auto above = std::ranges::lower_bound(rates, bitRate);
    return *above == bitRate || *above - bitRate <= bitRate - above[-1] ? *above : above[-1];
}

ACProperty ACMP2Codec::GetProperty(OSType id) const {
    switch (id) {
        case FourCC("icl "):  // channel layouts
        case FourCC("ocl "):
            return uint32_t(GetOutputFormat().channels == 1 ? kMono : kStereo);
        case FourCC("aicl"):  // the layouts on offer
        case FourCC("aocl"):
            return std::vector<uint32_t>{kMono, kStereo};
        case FourCC("prim"):  // leading and trailing frames
            return std::vector<uint32_t>{GetFramesPerPacket(), 0};
        case FourCC("pakb"):  // the most bytes of a packet
            return uint32_t(kInputBufferSize);
        case FourCC("pakd"):  // needs packet descriptions
        case FourCC("prmm"):  // method of priming
        case FourCC("lmrc"):  // limits its rate
            return 0u;
        case FourCC("lnam"):
            return "MPEG Layer 2 Decoder";
        case FourCC("lfor"):
            return layer_ == 3 ? "MPEG Layer 3" : "MPEG Layer 2";
        case FourCC("pakf"):
            return GetFramesPerPacket();
        case FourCC("vpk?"):  // packets vary in size
            return 1u;
        case FourCC("brat"):
            return bitRate_;
        default:
            return ACBaseCodec::GetProperty(id);
    }
}

void ACMP2Codec::SetProperty(OSType id, const ACProperty& value) {
    if (id != FourCC("brat")) return ACBaseCodec::SetProperty(id, value);
    RequireInitialized(false);
    const uint32_t* rate = std::get_if<uint32_t>(&value);
    if (!rate) ThrowLException(kErrCodecPropertySize);
    if (FindNearestBitRate(*rate) != *rate) ThrowLException(kErrCodecFormat);
    bitRate_ = *rate;
}

std::vector<uint8_t> ACMP2Codec::GetMagicCookie() const {
    const auto channels = uint32_t(GetInputFormat().channels), rate = uint32_t(GetInputFormat().sampleRate);
    const bool isLayer3 = layer_ == 3;
    const OSType format = isLayer3 ? kLayer3Formats[0] : kLayer12Formats[0];
    ByteWriter out;
    out.BE32(12).Text("frma").BE32(format);
    out.BE32(isLayer3 ? 38 : 48).BE32(format);  // a WAVEFORMATEX
    out.LE16(isLayer3 ? kLayer3Tag : kLayer12Tag)
        .LE16(channels)
        .LE32(rate)
        .LE32(bitRate_ / 8)
        .LE16(1)
        .LE16(0);
    if (isLayer3) {
        out.LE16(12).LE16(1).LE32(0x102);  // wID, fdwFlags
        out.LE16(GetFramesPerPacket() * (bitRate_ / 8) / std::max(rate, 1u)).LE16(1).LE16(0);
    } else {
        out.LE16(22).LE16(uint32_t(layer_)).LE32(bitRate_).LE16(channels == 1 ? 8 : 1);  // … fwHeadMode
        out.LE16(0).LE16(1).LE16(rate > 24000 ? 16 : 0).LE64(0);  // … fwHeadFlags, PTS
    }
    out.BE32(10).Text("enda").BE16(0);
    return out.BE32(8).BE32(0).Take();
}

void ACMP2Codec::SetMagicCookie(std::span<const uint8_t> cookie) {
    RequireInitialized(false);
    if (cookie.size() > 256) ThrowLException(kErrCodecPropertySize);
    ByteReader in(cookie);
    if (in.At(4).BE32() == FourCC("frma")) in.Skip(12);
    in.Skip(4);
    const OSType format = in.BE32();
    const uint16_t tag = in.LE16();
    in.Skip(6);  // nChannels, nSamplesPerSec
    const uint64_t averageRate = uint64_t(in.LE32()) * 8;
    in.Skip(6);  // nBlockAlign, wBitsPerSample, cbSize
    const uint16_t headLayer = in.LE16();
    const uint32_t headRate = in.LE32();
    if (!in.IsGood()) return;
    if (tag == kLayer12Tag && std::ranges::count(kLayer12Formats, format)) {
        layer_ = headLayer >= 1 && headLayer <= 3 ? headLayer : 2;
        bitRate_ = FindNearestBitRate(headRate ? headRate : averageRate);
    } else if (tag == kLayer3Tag && std::ranges::count(kLayer3Formats, format)) {
        layer_ = 3;
        bitRate_ = FindNearestBitRate(averageRate);
    }
}

void ACMP2Codec::Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                            std::span<const uint8_t> cookie) {
    ACBaseCodec::Initialize(input, output, cookie);
    const OSType format = GetInputFormat().formatID;
    layer_ = format == FourCC(".mp1") ? 1 : std::ranges::count(kLayer3Formats, format) ? 3 : 2;
}

void ACMP2Decoder::Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                              std::span<const uint8_t> cookie) {
    ACMP2Codec::Initialize(input, output, cookie);
    Reset();
}

ACAppended ACMP2Decoder::AppendInputData(std::span<const uint8_t> data,
                                         std::span<const ACPacketDescription> packets) {
    const size_t room = kInputBufferSize - input_.size();
    const size_t offset = packets.empty() ? 0 : packets.front().offset;
    const std::span<const uint8_t> taken = ByteReader(data).At(offset).Bytes(
        packets.empty() ? std::min(data.size(), room) : packets.front().size);
    if (room == 0 || taken.size() > room) ThrowLException(kErrCodecBufferSize);
    if (taken.empty()) return {};
    input_.insert(input_.end(), taken.begin(), taken.end());
    return {offset + taken.size(), 1};
}

/// Drops what stands before the next frame; false until that is whole.
bool ACMP2Decoder::FindFrame(MPAudioHeaderInfo& header) {
    size_t start = 0;
    while (MPAudioParseHeader(input_.data() + start, input_.size() - start, header) == kErrNoUsableStream)
        ++start;
    input_.erase(input_.begin(), input_.begin() + ptrdiff_t(start));
    return input_.size() >= 4 && header.frameBytes <= input_.size();
}

/// A frame with other channels than the stream's is silence.
void ACMP2Decoder::DecodeFrame(const MPAudioHeaderInfo& header) {
    const size_t begin = pending_.size();
    pending_.resize(begin + header.samplesPerFrame * size_t(GetOutputFormat().channels));
    if (header.channels == GetOutputFormat().channels)
        CodecInstanceProcessFrame(library_, std::span(input_).first(header.frameBytes), &pending_[begin]);
    input_.erase(input_.begin(), input_.begin() + header.frameBytes);
}

ACProduced ACMP2Decoder::ProduceOutputPackets(std::span<uint8_t> output) {
    RequireInitialized(true);
    const ACFormat& format = GetOutputFormat();
    const size_t packetSamples = GetFramesPerPacket() * size_t(format.channels);
    const auto sampleSize = size_t(format.bitsPerChannel / 8);
    if (output.size() < packetSamples * sampleSize) ThrowLException(kErrCodecBufferSize);

    if (input_.empty() && pending_.empty()) pending_.resize(packetSamples);
    MPAudioHeaderInfo header;
    while (pending_.size() < packetSamples && FindFrame(header)) DecodeFrame(header);
    const size_t count = std::min(packetSamples, pending_.size());
    if (count == 0) return {};
    if (format.IsFloat())
        ConvertInt16ToFloat(pending_.data(), reinterpret_cast<float*>(output.data()), count);
    else
        std::memcpy(output.data(), pending_.data(), count * sampleSize);
    pending_.erase(pending_.begin(), pending_.begin() + ptrdiff_t(count));
    const bool hasMore = pending_.size() >= packetSamples || FindFrame(header);
    return {count * sampleSize, hasMore ? ACProduced::kSuccessHasMore : ACProduced::kSuccess};
}

void ACMP2Decoder::Reset() {
    input_.clear();
    pending_.clear();
    if (IsInitialized() && CodecInstanceOpen(library_, {.codecKind = kCodecMPEGAudio}) != noErr)
        ThrowLException(kErrNoLibraryDecoder);
}

}  // namespace av
