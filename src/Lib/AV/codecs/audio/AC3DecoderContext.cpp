/*
 * Decodes sync frames of the main program to planar floats, then mixes them into the chosen
 * layout, hands them out as they are, or encodes them again as AC-3. The entry points first parse
 * the header and ignore what is unreadable or another substream. Decoding goes through
 * DecodeWhole, whose empty result stands for a damaged frame; the callers keep its duration, so
 * that the stream's timing holds. One decoder serves all paths, while the encoder and the pending
 * samples belong to the conversion alone.
 */
#include "Lib/AV/codecs/audio/AC3DecoderContext.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>

namespace av {
namespace {

using enum platform::Speaker;
using platform::Speaker;

constexpr float kMinus3dB = 0.70710678f;

uint64_t GetLayout(const AC3Output& output) {
    const std::vector<Speaker> speakers = output.GetSpeakers();
    // Each speaker is a bit of its own and appears once, so the sum is the same as the union.
    return std::accumulate(speakers.begin(), speakers.end(), uint64_t(0));
}

uint64_t GetLayout(const AC3FrameInfo& info) {
    return GetLayout(AC3Output{.mode = info.acmod, .hasLFE = info.hasLFE});
}

bool IsMainProgram(const AC3FrameInfo& info) {
    // Stream type 1 marks a dependent substream, which only extends another one.
    return info.streamType != 1 && info.substreamID == 0;
}

/// x^16 + x^15 + x^2 + 1 over everything behind the sync word.
bool PassesCRC(std::span<const uint8_t> frame) {
    static constexpr auto kTable = [] {
        std::array<uint16_t, 256> table;
        for (unsigned byte = 0; byte < 256; ++byte) {
            unsigned crc = byte << 8;
            // Bits pushed beyond the sixteenth aren't cleared here; the cast to uint16_t below
            // cuts them off.
            for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x8000 ? 0x8005 : 0);
            table[byte] = uint16_t(crc);
        }
        return table;
    }();
    uint16_t crc = 0;
    // The range includes the stored check word, which makes the remainder of an intact frame 0.
    // The frame must be cut to its exact size before.
    for (const uint8_t byte : frame.subspan(2)) crc = uint16_t(crc << 8 ^ kTable[crc >> 8 ^ byte]);
    return crc == 0;
}

/// The downmix of ETSI TS 102 366, 6.8.
class Downmix {
public:
    Downmix(const AC3FrameInfo& info, const AC3Output& output)
        : from_(GetLayout(info)), to_(GetLayout(output)) {
        // Indexed by the header's two-bit codes. The reserved code 3 takes the middle level in
        // both tables.
        constexpr float kCenterLevels[] = {kMinus3dB, 0.59460356f, 0.5f, 0.59460356f};
        constexpr float kSurroundLevels[] = {kMinus3dB, 0.5f, 0, 0.5f};
        // A mono stream has no center level of its own; at -3 dB in both left and right it keeps
        // its power.
        center_ = (info.acmod == 1 ? kMinus3dB : kCenterLevels[info.cmixlev]) * float(output.centerScale);
        surround_ = kSurroundLevels[info.surmixlev] * float(output.surroundScale);

        // No channel may overload when all that go into it are at full scale.
        float loudest = 1;
        // Five channels into stereo at -3 dB levels add up to 1 + 0.707 + 0.707 = 2.414 on each
        // side, so everything is scaled by 0.414. One factor for all targets keeps their balance,
        // and starting from 1 means that nothing is amplified.
        for (const Speaker target : output.GetSpeakers()) {
            float sum = 0;
            ForEachSource([&](Speaker source) { sum += GetShare(source, target); });
            loudest = std::max(loudest, sum);
        }
        scale_ = float(output.scale) / loudest;
    }

    /// Adds to every `stride`th sample.
    void Mix(const platform::AudioFrame& frame, Speaker target, float* output, size_t stride) const {
        // Adds to what is there, so the caller must clear the output first. The plane is looked up
        // in the source's layout, whose order may differ from the output's.
        ForEachSource([&](Speaker source) {
            const float gain = GetShare(source, target) * scale_;
            const auto* input = reinterpret_cast<const float*>(frame.Plane(GetChannelIndex(from_, source)));
            for (size_t i = 0; i < size_t(frame.samples) && gain != 0; ++i)
                output[i * stride] += input[i] * gain;
        });
    }

private:
    template <class Action>
    void ForEachSource(Action action) const {
        // Takes the lowest set bit as a speaker, then clears it, until none is left.
        for (uint64_t rest = from_; rest; rest &= rest - 1) action(Speaker(rest & -rest));
    }

    float GetShare(Speaker source, Speaker target) const {
        // True when a stream with left and right goes to mono. The center must then be weighted
        // against them instead of passing at full level.
        const bool joinsLeftAndRight = source == kSpeakerCenter && from_ & ~to_ & kSpeakerLeft;
        if (source & to_ && !joinsLeftAndRight) return source == target;
        const auto into = [&](uint64_t speakers, float level) {
            // None of the wanted speakers exists, so their parts meet in the center at -3 dB each.
            // With a center level of 0.707, the center gets 0.707 * 0.707 * 2 = 1, and left and
            // right 0.707 each.
            if (!(speakers & to_))
                return target == kSpeakerCenter ? level * kMinus3dB * float(std::popcount(speakers)) : 0;
            return speakers & target ? level : 0;
        };
        switch (source) {
            case kSpeakerLeft:
            case kSpeakerRight:
                return into(source, 1);
            case kSpeakerCenter:
                return into(kSpeakerLeft | kSpeakerRight, center_);
            case kSpeakerBackCenter:
                // One surround channel is spread over two speakers, hence the extra -3 dB on both.
                return to_ & kSpeakerSideLeft ? into(kSpeakerSideLeft | kSpeakerSideRight, kMinus3dB)
                                              : into(kSpeakerLeft | kSpeakerRight, surround_ * kMinus3dB);
            case kSpeakerSideLeft:
            case kSpeakerSideRight:
                // Both sides share a single back speaker if there is one; otherwise each goes to
                // the front speaker on its own side.
                return to_ & kSpeakerBackCenter
                           ? into(kSpeakerBackCenter, kMinus3dB)
                           : into(source == kSpeakerSideLeft ? kSpeakerLeft : kSpeakerRight, surround_);
            // The LFE channel is dropped when the output has none.
            default:
                return 0;
        }
    }

    uint64_t from_, to_;
    float center_, surround_, scale_;
};

/// A header without audio, which keeps a receiver locked to the stream.
int32_t MakeNullAC3Frame(const AC3FrameInfo& info, uint8_t* output) {
    const int half = info.sampleRate <= 24000;
    // Low sample rates use the codes of their doubles: 22050 fails against 24000, matches 22050
    // and gets code 1, like 44100.
    const int fscod = info.sampleRate >= 48000 >> half ? 0 : info.sampleRate >= 44100 >> half ? 1 : 2;
    // Ends at the lowest rate that isn't below the stream's, or at the last entry, 18.
    int rateIndex = 0;
    while (rateIndex < 18 && kAC3BitRates[rateIndex] * 1000 >> half < info.bitRate) ++rateIndex;
    // Counted in 16-bit words, then doubled: 640 kbit/s at 48000 Hz gives 1280 words, or 2560
    // bytes. The largest case, 32000 Hz, gives 3840 and fits kMaxAC3FrameSize.
    const int32_t size = kAC3BitRates[rateIndex] * 96000 / std::array{48000, 44100, 32000}[size_t(fscod)] * 2;
    // Mode 7 has two fields of two bits between the mode and the LFE flag, which moves the flag
    // down to bit 0; mode 1 has none, so it stays at bit 4.
    constexpr int kLFEBit[] = {4, 4, 2, 2, 2, 0, 2, 0};  // behind the mix levels that the mode has
    const int header[] = {0x0B,
                          0x77,
                          0,
                          0,
                          fscod << 6 | rateIndex * 2,
                          (8 + half) << 3,
                          info.acmod << 5 | info.hasLFE << kLFEBit[info.acmod]};
    std::fill_n(output, size, 0);
    std::ranges::copy(header, output);
    return size;
}

}  // namespace

// The order is that of the interleaved samples DecodeFrame writes. Odd modes are the ones with a
// center.
std::vector<Speaker> AC3Output::GetSpeakers() const {
    std::vector<Speaker> speakers;
    if (mode != 1) speakers.push_back(kSpeakerLeft);
    if (mode & 1) speakers.push_back(kSpeakerCenter);
    if (mode != 1) speakers.push_back(kSpeakerRight);
    if (mode == 4 || mode == 5) speakers.push_back(kSpeakerBackCenter);
    if (mode >= 6) speakers.push_back(kSpeakerSideLeft);
    if (mode >= 6) speakers.push_back(kSpeakerSideRight);
    if (hasLFE) speakers.push_back(kSpeakerLFE);
    return speakers;
}

void AC3DecoderContext::SetOutput(AC3Output output) {
    if (output.mode < 0 || output.mode > 7) output.mode = 2;
    // Written as a negation so that NaN, which fails every comparison, becomes 1 too.
    for (double* scale : {&output.centerScale, &output.surroundScale, &output.scale})
        if (!(*scale >= 0 && *scale <= 1)) *scale = 1;
    output_ = output;
}

/// Planar floats in the frame's own layout; empty when it is damaged.
platform::AudioFrame AC3DecoderContext::DecodeWhole(std::span<const uint8_t> frame,
                                                    const AC3FrameInfo& info) {
    // The size is checked first because first() requires it. Bytes behind the frame are cut off,
    // as they would spoil the CRC.
    if (frame.size() < size_t(info.frameSize) || !PassesCRC(frame = frame.first(size_t(info.frameSize))))
        return {};
    // Opened with the first intact frame and then kept, since each frame overlaps with the one
    // before. If opening fails, the next intact frame tries again.
    if (!decoder_) {
        platform::CodecParameters parameters;
        parameters.codec = "eac3";  // takes AC-3 too
        decoder_ = platform::OpenAudioDecoder(parameters);
    }
    const platform::AudioFrame decoded =
        decoder_ ? DecodePacket(*decoder_, platform::Packet(frame)) : platform::AudioFrame();
    // Callers copy by the header's channel and sample counts, so a result of any other shape must
    // not get through.
    const bool isWhole = decoded.format == platform::SampleFormat::F32 && decoded.planar &&
                         decoded.channels == info.channels && decoded.samples == info.samplesPerFrame;
    return isWhole ? decoded : platform::AudioFrame();
}

int32_t AC3DecoderContext::DecodeFrame(std::span<const uint8_t> frame, bool floatOutput, void* output) {
    AC3FrameInfo info;
    if (ParseAC3SyncFrame(frame, info) != noErr || !IsMainProgram(info)) return 0;
    const std::vector<Speaker> speakers = output_.GetSpeakers();
    // Zeroed for two reasons: Mix adds to it, and a lost frame leaves it as the silence to return.
    mixed_.assign(size_t(info.samplesPerFrame) * speakers.size(), 0);
    const platform::AudioFrame decoded = DecodeWhole(frame, info);
    wasFrameLost_ = !decoded;
    if (decoded) {
        // Built anew for each frame because the mix levels come from its header.
        const Downmix downmix(info, output_);
        for (size_t slot = 0; slot < speakers.size(); ++slot)
            downmix.Mix(decoded, speakers[slot], &mixed_[slot], speakers.size());
    }
    if (floatOutput)
        std::ranges::copy(mixed_, static_cast<float*>(output));
    else
        std::ranges::transform(mixed_, static_cast<int16_t*>(output), [](float sample) {
            // Full scale 1.0 would be 32768, one too many for 16 bits, and is clamped to 32767;
            // -1.0 just fits.
            return int16_t(std::clamp(sample * 32768, -32768.f, 32767.f));
        });
    return GetPCMSize(info.samplesPerFrame, int32_t(speakers.size()), floatOutput);
}

DecodedFrame AC3DecoderContext::Decode(std::span<const uint8_t> frame) {
    AC3FrameInfo info;
    if (ParseAC3SyncFrame(frame, info) != noErr || !IsMainProgram(info)) return {};
    // Rate and length are given even when the audio is empty, so the caller can fill the gap.
    return {DecodeWhole(frame, info), info.sampleRate, info.samplesPerFrame};
}

int32_t AC3DecoderContext::ConvertToAC3(std::span<const uint8_t> frame, uint8_t* output) {
    AC3FrameInfo info;
    if (ParseAC3SyncFrame(frame, info) != noErr || !IsMainProgram(info)) return 0;
    // AC-3 is passed through without decoding.
    if (info.codec == FourCC("ac-3")) {
        const size_t size = std::min(frame.size(), size_t(info.frameSize));
        std::memcpy(output, frame.data(), size);
        return int32_t(size);
    }
    // The encoder is tied to one layout and sample rate, so a change of either needs a new one.
    if (info.layout != encoderInput_.layout || info.sampleRate != encoderInput_.sampleRate) {
        constexpr int kBitRate = 640000;
        encoder_ = platform::OpenAC3Encoder(info.sampleRate, GetLayout(info), kBitRate);
        encoderInput_ = info;
        // Added channels start with as much silence as the others have waiting, because all queues
        // must stay equally long.
        pending_.resize(size_t(info.channels), std::vector<float>(pending_.empty() ? 0 : pending_[0].size()));
    }
    const platform::AudioFrame decoded = DecodeWhole(frame, info);
    hasDecodedPending_ |= bool(decoded);
    for (int channel = 0; std::vector<float> & samples : pending_) {
        // Appends silence first, which decoded samples then overwrite; a damaged frame thus still
        // takes up its time. Frames of 256 samples need six calls to fill the 1536 of one AC-3
        // frame.
        samples.resize(samples.size() + size_t(info.samplesPerFrame));
        if (decoded)
            std::memcpy(&*(samples.end() - decoded.samples), decoded.Plane(channel++),
                        size_t(decoded.samples) * 4);
    }
    return pending_[0].size() < kAC3FrameSamples ? 0 : EncodePending(info, output);
}

int32_t AC3DecoderContext::EncodePending(const AC3FrameInfo& info, uint8_t* output) {
    const platform::AudioFrame frame = platform::AudioFrame::Allocate(
        platform::SampleFormat::F32, true, info.sampleRate, info.channels, kAC3FrameSamples, GetLayout(info));
    for (int channel = 0; std::vector<float> & samples : pending_) {
        if (frame) std::memcpy(frame.Plane(channel++), samples.data(), kAC3FrameSamples * sizeof(float));
        // Samples beyond the 1536 stay for the next frame.
        samples.erase(samples.begin(), samples.begin() + kAC3FrameSamples);
    }
    std::vector<platform::Packet> packets;
    // A queue that holds nothing but silence from lost frames isn't encoded. Then, and when the
    // encoder has no packet ready yet, a null frame keeps the output going.
    if (encoder_ && hasDecodedPending_) packets = encoder_->Encode(frame);
    // Cleared only once the queue is empty, since samples left over may still be decoded audio.
    if (pending_[0].empty()) hasDecodedPending_ = false;
    if (packets.empty()) return MakeNullAC3Frame(info, output);
    return int32_t(std::ranges::copy(packets[0].Data(), output).out - output);
}

}  // namespace av
