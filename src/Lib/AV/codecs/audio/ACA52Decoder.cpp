/*
 * Queues AC-3 and E-AC-3 bytes and turns the sync frames among them into PCM. An opened component
 * pairs the decoder with DescribePacket, which settles packet by packet whether this decoder can
 * take it. AppendInputData fills input_, and ProduceOutputPackets takes frames from it by moving
 * consumed_ forward; the bytes before consumed_ are erased at the next append. Initialize has to
 * come before decoding, since it gives context_ its channel layout, and Reset empties the queue
 * but keeps that layout.
 */
#include "Lib/AV/codecs/audio/ACA52Decoder.h"

#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "media/bitstream/MPEGAudioHeaders.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

namespace av {
namespace {

constexpr uint16_t kWaveFormatTag = 0x2000;
constexpr OSType kFormats[] = {FourCC("ac-3"), 0x6D730000 | kWaveFormatTag, FourCC("ec-3")};
constexpr uint8_t kSyncWord[] = {0x0B, 0x77};
constexpr size_t kHeaderSize = 8;

struct OutputLayout {
    AC3Output output;
    uint32_t tag;
};
/// By the number of channels, from one on.
constexpr OutputLayout kLayouts[] = {{{.mode = 1}, 0x640001}, {{.mode = 2}, 0x650002},
                                     {{.mode = 4}, 0x830003}, {{.mode = 6}, 0x840004},
                                     {{.mode = 7}, 0x770005}, {{.mode = 7, .hasLFE = true}, 0x7B0006}};

// For 0 channels the subtraction gives -1, which size_t turns into a huge index, so one comparison
// refuses zero, negative counts and more than six.
const OutputLayout* FindLayout(int32_t channels) {
    return size_t(channels - 1) < std::size(kLayouts) ? &kLayouts[channels - 1] : nullptr;
}

std::vector<ACFormat> ListInputFormats() {
    std::vector<ACFormat> formats;
    for (const OSType id : kFormats)
        for (const int32_t frames : {1536, 768, 512, 256})
            formats.push_back({.formatID = id, .framesPerPacket = frames});
    return formats;
}

/// Only packets of whole frames, which come out with all their channels.
std::optional<ACFormat> DescribePacket(std::span<const uint8_t> packet) {
    AC3FrameInfo info;
    // Walks from frame to frame by frameSize; one bad header or a last frame that is cut off
    // refuses the whole packet. Afterwards info describes the last frame.
    for (auto rest = packet; !rest.empty(); rest = rest.subspan(size_t(info.frameSize)))
        if (ParseAC3SyncFrame(rest, info) != noErr || rest.size() < size_t(info.frameSize)) return {};
    const AC3Output& output = FindLayout(info.channels)->output;
    const bool hasDependentFrames =
        ParseAC3Header(CBitStream(packet.data(), packet.size()), false).frameLength != info.frameSize;
    // The channel count alone doesn't settle the layout: an L C R frame (acmod 3) has three
    // channels, but the table's entry for three is mode 4, L R S, so the packet is refused.
    if (output.mode != info.acmod || output.hasLFE != info.hasLFE || hasDependentFrames) return {};
    return ACFormat{.sampleRate = double(info.sampleRate),
                    .formatID = info.codec,
                    .framesPerPacket = kAC3FrameSamples,
                    .channels = info.channels};
}

Component RegisterAllFormats() {
    ComponentRecord record;
    record.name = "Dolby Digital";
    record.version = 0x01008000;
    record.openAudioDecoder = [](platform::CodecParameters parameters) {
        if (parameters.codec.empty()) parameters.codec = "eac3";
        return MakeComponentAudioDecoder(std::make_unique<ACA52Decoder>(), DescribePacket, parameters);
    };
    Component first = nullptr;
    for (const OSType format : kFormats) {
        record.description = {FourCC("adec"), format, FourCC("OsVt")};
        const Component component = RegisterComponent(record);
        if (!first) first = component;
    }
    return first;
}

}  // namespace

Component RegisterAC3DecoderComponent() {
    static const Component component = RegisterAllFormats();
    return component;
}

ACA52Codec::ACA52Codec() : ACBaseCodec(ListInputFormats()) {}

ACProperty ACA52Codec::GetProperty(OSType id) const {
    const int32_t channels = GetOutputFormat().channels;
    switch (id) {
        case FourCC("icl "):  // channel layouts
        case FourCC("ocl "):
            // Each tag in the table ends in its channel count, and the fallback keeps to that: 7
            // channels give 0x930007. Such a count can stand here before Initialize, as
            // SetInputFormat doesn't check it.
            return FindLayout(channels) ? FindLayout(channels)->tag : 0x930000 + uint32_t(channels);
        case FourCC("lnam"):
        case FourCC("lfor"):
            return "Dolby Digital";
        default:
            return ACBaseCodec::GetProperty(id);
    }
}

std::span<const uint32_t> ACA52Codec::GetBitRates() const {
    // Scaled to bits per second, as bitRate_ is, and static so that the returned span outlives the
    // call.
    static constexpr auto kRates = [] {
        std::array<uint32_t, std::size(kAC3BitRates)> rates;
        std::ranges::transform(kAC3BitRates, rates.begin(),
                               [](uint32_t kilobits) { return kilobits * 1000; });
        return rates;
    }();
    return kRates;
}

std::vector<uint8_t> ACA52Codec::GetMagicCookie() const {
    constexpr size_t kPadding = 8;
    const uint8_t extension[] = {1, bsid_, GetOutputFormat().channels >= 6, 0, 0};
    std::vector<uint8_t> cookie = MakeCookie(kFormats[0], kWaveFormatTag, GetOutputFormat(), extension);
    cookie.resize(cookie.size() + kPadding);
    return cookie;
}

void ACA52Codec::SetMagicCookie(std::span<const uint8_t> cookie) {
    const WaveFormat wave = ReadCookie(cookie);
    // ReadCookie answers a format of 0 for a cookie that is cut off, so that one ends here and
    // leaves the bit rate and bsid_ as they were.
    if (!std::ranges::count(kFormats, wave.format) || wave.formatTag != kWaveFormatTag) return;
    ApproachBitRate(wave.bitRate);
    if (wave.extension.GetLeft() >= 5) bsid_ = wave.extension.At(1).U8();
    if (bsid_ == 0) bsid_ = 8;
}

void ACA52Codec::Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                            std::span<const uint8_t> cookie) {
    ACBaseCodec::Initialize(input, output, cookie);
    // Has to follow the base's Initialize, which settles the input format that this reads.
    bsid_ = GetInputFormat().formatID == FourCC("ec-3") ? 16 : 8;
}

void ACA52Decoder::Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                              std::span<const uint8_t> cookie) {
    RequireInitialized(false);
    // Looks up the layout before anything changes, so an unsupported channel count throws with the
    // formats untouched. The output's count wins over the input's.
    const OutputLayout* layout = FindLayout(output.value_or(input.value_or(GetInputFormat())).channels);
    if (!layout) ThrowLException(kErrCodecFormat);
    ACA52Codec::Initialize(input, output, cookie);
    AC3DecoderSetOutput(context_, layout->output);
}

/// Some containers leave out the two bytes that every frame begins with.
bool ACA52Decoder::LacksSyncWord(std::span<const uint8_t> packet) const {
    if (packet.size() < 6 || std::ranges::equal(packet.first(2), kSyncWord)) return false;
    uint8_t header[kHeaderSize] = {kSyncWord[0], kSyncWord[1]};
    std::ranges::copy(packet.first(6), header + 2);
    AC3FrameInfo info;
    // Six bytes could parse as a header by chance, so the frame size must match too: a 1790-byte
    // packet passes only if its header says 1792.
    return ParseAC3SyncFrame(header, info) == noErr && size_t(info.frameSize) == packet.size() + 2 &&
           info.sampleRate == std::lround(GetInputFormat().sampleRate);
}

ACAppended ACA52Decoder::AppendInputData(std::span<const uint8_t> data,
                                         std::span<const ACPacketDescription> packets) {
    // Erasing here rather than while decoding keeps the spans from FindFrame valid throughout
    // ProduceOutputPackets.
    input_.erase(input_.begin(), input_.begin() + ptrdiff_t(std::exchange(consumed_, 0)));
    if (packets.empty()) {
        input_.insert(input_.end(), data.begin(), data.end());
        return {data.size(), data.empty() ? 0u : 1u};
    }
    ACAppended taken;
    for (const auto [offset, size] : packets) {
        const std::span<const uint8_t> packet = ByteReader(data).At(offset).Bytes(size);
        if (packet.empty()) break;
        if (LacksSyncWord(packet)) input_.insert(input_.end(), std::begin(kSyncWord), std::end(kSyncWord));
        input_.insert(input_.end(), packet.begin(), packet.end());
        // Counts the caller's bytes, without the sync words put in; the maximum also holds when
        // the descriptions aren't in order of offset.
        taken = {std::max(taken.bytes, offset + size), taken.packets + 1};
    }
    return taken;
}

/// Drops what stands before the next frame; empty until that is whole.
std::span<const uint8_t> ACA52Decoder::FindFrame() {
    // Moves on one byte at a time until a header parses. consumed_ then stays at the frame's
    // start, so calling again finds the same frame, and fewer than 8 bytes at the end wait for the
    // next append.
    for (; GetUsedInputBufferSize() >= kHeaderSize; ++consumed_) {
        const auto rest = std::span<const uint8_t>(input_).subspan(consumed_);
        if (AC3FrameInfo info; ParseAC3SyncFrame(rest, info) == noErr)
            return ByteReader(rest).Bytes(size_t(info.frameSize));
    }
    return {};
}

ACProduced ACA52Decoder::ProduceOutputPackets(std::span<uint8_t> output) {
    RequireInitialized(true);
    const ACFormat& format = GetOutputFormat();
    // Checked before any frame is consumed, so a second call with a larger buffer still gets the
    // same samples.
    if (output.size() < size_t(GetPCMSize(kAC3FrameSamples, format.channels, format.IsFloat())))
        ThrowLException(kErrCodecBufferSize);
    // Frames of further substreams give nothing, and must not hold up those behind them.
    for (std::span<const uint8_t> frame; !(frame = FindFrame()).empty();) {
        // Consumed before it is decoded, so a frame that yields no samples can't be found again
        // and keep the loop going.
        consumed_ += frame.size();
        if (const int32_t size = AC3DecodeFrame(context_, frame, format.IsFloat(), output.data()); size > 0)
            return {size_t(size), FindFrame().empty() ? ACProduced::kSuccess : ACProduced::kSuccessHasMore,
                    context_.WasFrameLost()};
    }
    return {};
}

void ACA52Decoder::Reset() {
    input_.clear();
    consumed_ = 0;
    // Only Initialize sets the output, and decoding can go on after a Reset without another
    // Initialize, so it is carried over to the new context.
    const AC3Output output = context_.GetOutput();
    context_ = {};  // its filters hold the end of the last frame
    context_.SetOutput(output);
}

}  // namespace av
