#include "Lib/AV/audio/decode/LPCMDecoder.h"

#include "core/ReverseBits.h"
#include "media/bitstream/MPEGAudioHeaders.h"

#include <algorithm>
#include <utility>

namespace av {
namespace {

// All layouts deliver samples of 24 bits.
constexpr int32_t kFullScale = 1 << 23;

int32_t ReadUpper16(const uint8_t* bytes) {
    return int16_t(GetBE16(bytes)) * 256;
}

/// DVD and HD DVD. Beyond 16 bits, the upper words of two frames are followed by the low bits of both.
class GroupedLayout {
public:
    explicit GroupedLayout(const LPCMFrameInfo& info)
        : channels_(size_t(info.channels)),
          groupFrames_(info.bitsPerSample == 16 ? 1 : 2),
          groupSize_(groupFrames_ * channels_ * size_t(info.bitsPerSample) / 8) {}

    size_t GetGroupSize() const { return groupSize_; }
    size_t CountFrames(size_t bytes) const { return bytes / groupSize_ * groupFrames_; }
    int32_t Read(const uint8_t* data, size_t frame, size_t channel) const {
        return ReadUpper16(data + frame / groupFrames_ * groupSize_ +
                           (frame % groupFrames_ * channels_ + channel) * 2);
    }

private:
    const size_t channels_, groupFrames_, groupSize_;
};

/// Blu-ray: samples of two or three bytes, one after the other.
class PlainLayout {
public:
    explicit PlainLayout(const LPCMFrameInfo& info)
        : sampleSize_(info.bitsPerSample == 16 ? 2 : 3), frameSize_(sampleSize_ * size_t(info.channels)) {}

    size_t CountFrames(size_t bytes) const { return bytes / frameSize_; }
    int32_t Read(const uint8_t* data, size_t frame, size_t channel) const {
        return ReadUpper16(data + frame * frameSize_ + channel * sampleSize_);
    }

private:
    const size_t sampleSize_, frameSize_;
};

/// SMPTE 302M: pairs of sub-frames, each a sample and the bits V, U, C and F, least significant bit first.
class AES3Layout {
public:
    explicit AES3Layout(const LPCMFrameInfo& info)
        : bits_(size_t(info.bitsPerSample)), frameSize_((bits_ + 4) * size_t(info.channels) / 8) {}

    size_t CountFrames(size_t bytes) const { return bytes / frameSize_; }
    int32_t Read(const uint8_t* data, size_t frame, size_t channel) const {
        const size_t firstBit = channel * (bits_ + 4), shift = firstBit % 8;
        const uint8_t* bytes = data + frame * frameSize_ + firstBit / 8;
        uint32_t value = 0;
        for (size_t i = 0; i * 8 < shift + bits_; ++i) value |= uint32_t(ReverseBits(bytes[i])) << i * 8;
        return int32_t(value >> shift << (32 - bits_)) >> 8;
    }

private:
    const size_t bits_, frameSize_;
};

/// The samples behind the header, as far as the header and the frame agree.
std::span<const uint8_t> GetSamples(std::span<const uint8_t> frame, const LPCMFrameInfo& info,
                                    size_t headerSize) {
    return frame.first(std::min(frame.size(), size_t(info.frameLength))).subspan(headerSize);
}

/// One channel goes to both sides; of a greater odd number the last one is left out.
template <class Layout>
int32_t Unpack(const Layout& layout, std::span<const uint8_t> data, int32_t channels, const PCMTarget& out) {
    const size_t frames = std::min(layout.CountFrames(data.size()), out.GetCapacity());
    const auto mixed = size_t(channels == 1 ? 1 : channels & ~1);
    for (size_t frame = 0; frame < frames; ++frame) {
        int32_t sums[2] = {};
        for (size_t channel = 0; channel < mixed; ++channel)
            sums[channel & 1] += layout.Read(data.data(), frame, channel);
        for (size_t side = 0; side < 2; ++side) {
            const int32_t value = std::clamp(sums[channels == 1 ? 0 : side], -kFullScale, kFullScale - 1);
            if (out.isFloat)
                reinterpret_cast<float*>(out.bytes.data())[2 * frame + side] = float(value) / kFullScale;
            else
                reinterpret_cast<int16_t*>(out.bytes.data())[2 * frame + side] = int16_t(value >> 8);
        }
    }
    return int32_t(frames * out.GetPairSize());
}

int32_t UnpackGroups(LPCMDecoderState& state, std::span<const uint8_t> data, const LPCMFrameInfo& info,
                     const PCMTarget& out) {
    const GroupedLayout layout(info);
    std::vector<uint8_t>& bytes = state.carried;
    // Where packet after packet is whole groups, a rest comes from damage and would shift all that follows.
    const bool isSplit = data.size() % layout.GetGroupSize() != 0;
    if (!std::exchange(state.wasSplit, isSplit) && !isSplit) bytes.clear();
    bytes.insert(bytes.end(), data.begin(), data.end());
    const int32_t size = Unpack(layout, bytes, info.channels, out);
    bytes.erase(bytes.begin(), bytes.end() - ptrdiff_t(bytes.size() % layout.GetGroupSize()));
    return size;
}

/// Whether the first pair that isn't zero holds the sync words Pa and Pb of SMPTE 337M.
bool FindAES3DataBurst(const AES3Layout& layout, std::span<const uint8_t> data) {
    constexpr std::pair<int32_t, int32_t> kPreambles[] = {
        {0xF87200, 0x4E1F00}, {0x6F8720, 0x54E1F0}, {0x96F872, 0xA54E1F}};
    for (size_t frame = 0; frame + 1 < layout.CountFrames(data.size()); ++frame) {
        const std::pair words(layout.Read(data.data(), frame, 0) & 0xFFFFFF,
                              layout.Read(data.data(), frame, 1) & 0xFFFFFF);
        if (words != std::pair(0, 0)) return std::ranges::count(kPreambles, words) > 0;
    }
    return false;
}

}  // namespace

int32_t DecodeSMPTE302MAudio(std::span<const uint8_t> frame, const PCMTarget& out) {
    LPCMFrameInfo info;
    if (ParseSMPTE302MHeader(frame, info) != noErr) return 0;
    const AES3Layout layout(info);
    const std::span<const uint8_t> data = GetSamples(frame, info, 4);
    if (info.channels == 2 && FindAES3DataBurst(layout, data))
        return out.WriteSilence(layout.CountFrames(data.size()));
    return Unpack(layout, data, info.channels, out);
}

int32_t DecodeBluRayLPCM(std::span<const uint8_t> frame, const PCMTarget& out) {
    LPCMFrameInfo info;
    if (ParseBluRayLPCMHeader(frame, info) != noErr) return 0;
    const bool isMono = frame[2] >> 4 == 1;  // stored with a silent second channel
    return Unpack(PlainLayout(info), GetSamples(frame, info, 4), isMono ? 1 : info.channels, out);
}

int32_t DecodeDVDLPCM(LPCMDecoderState& state, std::span<const uint8_t> frame, const PCMTarget& out) {
    LPCMFrameInfo info;
    if (ParseDVDLPCMHeader(frame, info) != noErr) return 0;
    return UnpackGroups(state, GetSamples(frame, info, 3), info, out);
}

int32_t DecodeHDDVDLPCM(LPCMDecoderState& state, std::span<const uint8_t> frame, const PCMTarget& out) {
    LPCMFrameInfo info;
    if (ParseHDDVDLPCMHeader(frame, info) != noErr) return 0;
    return UnpackGroups(state, GetSamples(frame, info, 5), info, out);
}

}  // namespace av
