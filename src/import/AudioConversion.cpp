#include "import/AudioConversion.h"

#include "media/bitstream/AACHeaders.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kFullScale = 32768;

int16_t Saturate(int64_t value) {
    return int16_t(std::clamp<int64_t>(value, INT16_MIN, INT16_MAX));
}

int64_t Truncate(float value) {
    constexpr float kMaxValue = 1e15F;  // far beyond what is kept
    return std::isnan(value) ? 0 : int64_t(std::clamp(value, -kMaxValue, kMaxValue));
}

// For each pair of sample types: a sample as it stands, and the sum of several in 256ths.
struct FloatToInt16 {
    using Sum = float;
    static int16_t Convert(float sample) { return Saturate(Truncate(sample * kFullScale)); }
    static int16_t Mix(float sum) { return Saturate(Truncate(sum * kFullScale) >> 8); }
};
struct Int16ToFloat {
    using Sum = int64_t;
    static float Convert(int16_t sample) { return float(sample) / kFullScale; }
    static float Mix(int64_t sum) { return std::clamp(float(sum >> 8) / kFullScale, -1.0F, 1.0F); }
};
struct FloatToFloat {
    using Sum = float;
    static float Convert(float sample) { return sample; }
    static float Mix(float sum) { return sum / 256; }
};
struct Int16ToInt16 {
    using Sum = int64_t;
    static int16_t Convert(int16_t sample) { return sample; }
    static int16_t Mix(int64_t sum) { return Saturate(sum >> 8); }
};

bool KeepsStereo(const StereoDownmixMatrix* matrix) {
    constexpr int32_t kIdentity[] = {256, 0, 0, 256};
    return !matrix || std::equal(std::begin(kIdentity), std::end(kIdentity), matrix->begin());
}

template <class Samples, class In, class Out>
void Downmix(const In* in, Out* out, size_t frames, int channels, const StereoDownmixMatrix* matrix) {
    using Sum = typename Samples::Sum;
    constexpr int kMaxChannels = 9;
    if (channels == 1) {
        for (size_t i = 0; i < frames; ++i) out[2 * i] = out[2 * i + 1] = Samples::Convert(in[i]);
    } else if (channels == 2 && KeepsStereo(matrix)) {
        std::transform(in, in + 2 * frames, out, Samples::Convert);
    } else if (channels >= 2 && matrix) {
        const int mixed = std::min(channels, kMaxChannels);
        for (size_t i = 0; i < frames; ++i, in += channels) {
            Sum left = 0, right = 0;
            for (int c = 0; c < mixed; ++c) {
                left += Sum(in[c]) * Sum((*matrix)[size_t(2 * c)]);
                right += Sum(in[c]) * Sum((*matrix)[size_t(2 * c + 1)]);
            }
            out[2 * i] = Samples::Mix(left);
            out[2 * i + 1] = Samples::Mix(right);
        }
    }
}

}  // namespace

void DownmixFloatToInt16Stereo(const float* in, int16_t* out, size_t frames, int channels,
                               const StereoDownmixMatrix* matrix) {
    Downmix<FloatToInt16>(in, out, frames, channels, matrix);
}
void DownmixInt16ToFloatStereo(const int16_t* in, float* out, size_t frames, int channels,
                               const StereoDownmixMatrix* matrix) {
    Downmix<Int16ToFloat>(in, out, frames, channels, matrix);
}
void DownmixFloatToFloatStereo(const float* in, float* out, size_t frames, int channels,
                               const StereoDownmixMatrix* matrix) {
    Downmix<FloatToFloat>(in, out, frames, channels, matrix);
}
void DownmixInt16ToInt16Stereo(const int16_t* in, int16_t* out, size_t frames, int channels,
                               const StereoDownmixMatrix* matrix) {
    Downmix<Int16ToInt16>(in, out, frames, channels, matrix);
}

void ConvertInt16ToFloat(const int16_t* in, float* out, size_t samples) {
    // From the end: what is written lies behind what is still to be read.
    while (samples-- > 0) out[samples] = float(in[samples]) / kFullScale;
}

int AudioSampleRateIndex(int sampleRate, bool exactOnly) {
    constexpr int kEscape = 15;
    constexpr int kLeastOfRange[] = {92017, 75132, 55426, 46009, 37566, 27713,
                                     23004, 18783, 13856, 11502, 9391};
    const auto exact = std::ranges::find(kAACSampleRates, sampleRate);
    if (exact != kAACSampleRates.end()) return int(exact - kAACSampleRates.begin());
    if (exactOnly) return kEscape;
    return int(std::ranges::find_if(kLeastOfRange, [&](int least) { return sampleRate >= least; }) -
               std::begin(kLeastOfRange));
}

uint32_t AudioChannelLayoutForCount(int channels) {
    constexpr uint32_t kLayouts[] = {kMono,       kStereo,     kMPEG_3_0_B, kMPEG_4_0_B,
                                     kMPEG_5_0_D, kMPEG_5_1_D, kAAC_6_1,    kMPEG_7_1_B};
    if (channels >= 1 && channels <= int(std::size(kLayouts))) return kLayouts[channels - 1];
    return kDiscreteInOrder | uint32_t(std::clamp(channels, 0, 0xFFFF));
}

int ChannelConfigForLayoutTag(uint32_t layoutTag, bool strict) {
    switch (layoutTag) {
        case kMono:
        case kStereo:
        case kMPEG_3_0_B:
        case kMPEG_4_0_B:
        case kMPEG_5_0_D:
        case kMPEG_5_1_D:
            return int(layoutTag & 0xFFFF);
        case kMPEG_7_1_B:
            return 7;
        default:
            return strict ? 0 : std::clamp(int(layoutTag & 0xFFFF), 1, 7);
    }
}

std::array<uint8_t, 7> WriteADTSHeader(int sampleRate, int channels, size_t length, bool hasSBR) {
    const auto rate = uint32_t(AudioSampleRateIndex(hasSBR ? sampleRate / 2 : sampleRate, false));
    const auto layout = uint32_t(ChannelConfigForLayoutTag(AudioChannelLayoutForCount(channels), false));
    const auto frame = uint32_t(length + 7);
    return {0xFF,  // sync; MPEG-2, no checksum; AAC LC; buffer fullness unknown, one block
            0xF9,
            uint8_t(0x40 | rate << 2 | (layout >> 2 & 1)),
            uint8_t((layout & 3) << 6 | (frame >> 11 & 3)),
            uint8_t(frame >> 3),
            uint8_t((frame & 7) << 5 | 0x1F),
            0xFC};
}
