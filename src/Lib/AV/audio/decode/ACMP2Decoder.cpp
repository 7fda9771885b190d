/*
 * Offers MPEG audio of layers 1 to 3 as a decoder component, registered only where the MPEG-4
 * library is available. Coded bytes gather in input_; whole frames are cut from its front, decoded
 * to 16-bit samples in pending_ and handed out in packets, so the stream's frames needn't match
 * the packets in length. The layer, taken from the input format or a magic cookie, decides the
 * packet length, the bit rates and the form of the cookie. Initialize has to come before output,
 * since it opens the library decoder through Reset.
 */
#include "Lib/AV/audio/decode/ACMP2Decoder.h"

#include "Lib/AV/codecs/CodecRegistry.h"
#include "Lib/AV/mpegaudio/MPAudioHeader.h"
#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "import/AudioConversion.h"
#include "media/bitstream/CodecCodes.h"

#include <algorithm>
#include <cstring>

namespace av {
namespace {

constexpr uint16_t kLayer12Tag = 0x0050, kLayer3Tag = 0x0055;
// The first entry of this list and of the next is the one written into magic cookies, so their
// order matters.
constexpr OSType kLayer12Formats[] = {WaveTag(kLayer12Tag), FourCC(".mp1"), FourCC(".mp2")};
constexpr OSType kLayer3Formats[] = {FourCC(".mp3"), WaveTag(kLayer3Tag)};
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
    // Each header gives the length of its frame and so the place of the next one. A cut-off frame
    // or trailing bytes that aren't a frame reject the whole packet; an empty packet has no
    // format.
    for (MPAudioHeaderInfo header; !packet.empty(); packet = packet.subspan(header.frameBytes)) {
        if (MPAudioParseHeader(packet.data(), packet.size(), header) != noErr ||
            header.frameBytes > packet.size())
            return std::nullopt;
        const ACFormat next = {.sampleRate = double(header.sampleRate),
                               .formatID = FourCC(".mp0") + header.layer,
                               .framesPerPacket = int32_t(header.samplesPerFrame),
                               .channels = header.channels};
        // For the first frame value_or yields next itself, so the comparison passes.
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
    // The result of the first call is kept, a null too, so a library that turns up later isn't
    // noticed.
    static const Component component = Register();
    return component;
}

ACMP2Codec::ACMP2Codec() : ACBaseCodec(ListInputFormats()) {}

uint32_t ACMP2Codec::GetFramesPerPacket() const {
    // Layer 3 halves its frame at 24000 Hz and below: 576 samples at 22050, 1152 at 44100.
    return layer_ == 1 ? 384 : layer_ == 3 && GetInputFormat().sampleRate <= 24000 ? 576 : 1152;
}

std::span<const uint32_t> ACMP2Codec::GetBitRates() const {
    return layer_ == 3 ? kLayer3BitRates : kLayer12BitRates;
}

ACProperty ACMP2Codec::GetProperty(OSType id) const {
    switch (id) {
        case FourCC("icl "):  // channel layouts
        case FourCC("ocl "):
            return uint32_t(GetOutputFormat().channels == 1 ? kMono : kStereo);
        case FourCC("lnam"):
            return "MPEG Layer 2 Decoder";
        case FourCC("lfor"):
            return layer_ == 3 ? "MPEG Layer 3" : "MPEG Layer 2";
        default:
            return ACBaseCodec::GetProperty(id);
    }
}

std::vector<uint8_t> ACMP2Codec::GetMagicCookie() const {
    const ACFormat& format = GetInputFormat();
    const auto rate = uint32_t(format.sampleRate);
    ByteWriter out;
    if (layer_ == 3) {
        out.LE16(1).LE32(0x102);  // wID, fdwFlags
        // Bytes in a frame, rounded down: at 44100 Hz and 128000 bits per second, 1152 * 16000 /
        // 44100 gives 417. The maximum keeps a rate of 0 from dividing by zero.
        out.LE16(GetFramesPerPacket() * (GetBitRate() / 8) / std::max(rate, 1u)).LE16(1).LE16(0);
        return MakeCookie(kLayer3Formats[0], kLayer3Tag, format, out.Take());
    }
    // SetMagicCookie reads back the first two fields, layer and bit rate, so order and widths must
    // agree with it.
    out.LE16(uint32_t(layer_)).LE32(GetBitRate()).LE16(format.channels == 1 ? 8 : 1);  // … fwHeadMode
    out.LE16(0).LE16(1).LE16(rate > 24000 ? 16 : 0).LE64(0);                           // … fwHeadFlags, PTS
    return MakeCookie(kLayer12Formats[0], kLayer12Tag, format, out.Take());
}

void ACMP2Codec::SetMagicCookie(std::span<const uint8_t> cookie) {
    WaveFormat wave = ReadCookie(cookie);
    const uint16_t headLayer = wave.extension.LE16();
    const uint32_t headRate = wave.extension.LE32();
    // Both kinds of cookie need these six bytes, though layer 3 ignores their values. Without them
    // layer and bit rate stay as they were.
    if (!wave.extension.IsGood()) return;
    if (wave.formatTag == kLayer12Tag && std::ranges::count(kLayer12Formats, wave.format)) {
        layer_ = headLayer >= 1 && headLayer <= 3 ? headLayer : 2;
        ApproachBitRate(headRate ? headRate : wave.bitRate);
    } else if (wave.formatTag == kLayer3Tag && std::ranges::count(kLayer3Formats, wave.format)) {
        layer_ = 3;
        ApproachBitRate(wave.bitRate);
    }
}

void ACMP2Codec::Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                            std::span<const uint8_t> cookie) {
    ACBaseCodec::Initialize(input, output, cookie);
    const OSType format = GetInputFormat().formatID;
    // The format settled by the base class overrides a layer that a cookie set earlier. The wave
    // tag 0x0050 counts as layer 2.
    layer_ = format == FourCC(".mp1") ? 1 : std::ranges::count(kLayer3Formats, format) ? 3 : 2;
}

void ACMP2Decoder::Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                              std::span<const uint8_t> cookie) {
    ACMP2Codec::Initialize(input, output, cookie);
    // Has to follow the base class: Reset opens the library only once the codec is initialized.
    Reset();
}

ACAppended ACMP2Decoder::AppendInputData(std::span<const uint8_t> data,
                                         std::span<const ACPacketDescription> packets) {
    const size_t room = GetInputBufferSize() - input_.size();
    const size_t offset = packets.empty() ? 0 : packets.front().offset;
    // A described packet is taken whole or refused, loose bytes as far as they fit. With 8000
    // bytes waiting, 192 of 500 loose ones are taken, but a packet of 500 throws.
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
    // Only this error moves the search on by a byte; after any other result the size checks below
    // decide.
    while (MPAudioParseHeader(input_.data() + start, input_.size() - start, header) == kErrNoUsableStream)
        ++start;
    input_.erase(input_.begin(), input_.begin() + ptrdiff_t(start));
    return input_.size() >= 4 && header.frameBytes <= input_.size();
}

/// A frame with other channels than the stream's is silence.
void ACMP2Decoder::DecodeFrame(const MPAudioHeaderInfo& header) {
    const size_t begin = pending_.size();
    // The added samples are zero, which is the silence left when decoding is skipped. The pointer
    // into pending_ is taken only afterwards, as growing may move the storage.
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
    // Room for a full packet is required even if less comes out: 1152 stereo samples of 16 bits
    // need 4608 bytes.
    if (output.size() < packetSamples * sampleSize) ThrowLException(kErrCodecBufferSize);

    if (input_.empty() && pending_.empty()) pending_.resize(packetSamples);
    // A packet may take several frames, such as three of 384 samples for 1152; a longer frame
    // leaves its rest for the next call.
    MPAudioHeaderInfo header;
    while (pending_.size() < packetSamples && FindFrame(header)) DecodeFrame(header);
    const size_t count = std::min(packetSamples, pending_.size());
    // Bytes without a whole frame end here with no output, not with silence.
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
    // Before initialization only the buffers are emptied.
    if (IsInitialized() && CodecInstanceOpen(library_, {.codecKind = kCodecMPEGAudio}) != noErr)
        ThrowLException(kErrNoLibraryDecoder);
}

}  // namespace av
