// Audio of any number of channels as stereo, and the names that MPEG-4 audio has for rates and layouts.
// Samples of all channels lie side by side.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

/// For each channel its share of the left and of the right output, in 256ths. Channels behind the ninth are
/// left out.
using StereoDownmixMatrix = std::array<int32_t, 18>;

// One channel goes to both sides, two stay as they are unless a matrix says otherwise; more need one, and
// nothing is written without it. Floats are 1 at full scale; integers never wrap around.
void DownmixFloatToInt16Stereo(const float* in, int16_t* out, size_t frames, int channels,
                               const StereoDownmixMatrix* matrix);
void DownmixInt16ToFloatStereo(const int16_t* in, float* out, size_t frames, int channels,
                               const StereoDownmixMatrix* matrix);
void DownmixFloatToFloatStereo(const float* in, float* out, size_t frames, int channels,
                               const StereoDownmixMatrix* matrix);
void DownmixInt16ToInt16Stereo(const int16_t* in, int16_t* out, size_t frames, int channels,
                               const StereoDownmixMatrix* matrix);

/// Both may begin at the same address.
void ConvertInt16ToFloat(const int16_t* in, float* out, size_t samples);

/// By ISO/IEC 14496-3: the rate's own index, else that of the range it lies in; 15 when only exact rates
/// count.
int AudioSampleRateIndex(int sampleRate, bool exactOnly);

/// A layout's number in the high half, its channels in the low one.
enum AudioChannelLayoutTag : uint32_t {
    kMono = 100 << 16 | 1,
    kStereo = 101 << 16 | 2,
    kQuadraphonic = 108 << 16 | 4,
    kMPEG_3_0_B = 114 << 16 | 3,
    kMPEG_4_0_B = 116 << 16 | 4,
    kMPEG_5_0_D = 120 << 16 | 5,
    kMPEG_5_1_D = 124 << 16 | 6,
    kMPEG_7_1_B = 127 << 16 | 8,
    kAAC_6_0 = 141 << 16 | 6,
    kAAC_6_1 = 142 << 16 | 7,
    kAAC_7_0 = 143 << 16 | 7,
    kAAC_Octagonal = 144 << 16 | 8,
    kDiscreteInOrder = 147 << 16,
};
uint32_t AudioChannelLayoutForCount(int channels);
/// The MPEG-4 channel configuration; for other layouts 0 when strict, else the nearest.
int ChannelConfigForLayoutTag(uint32_t layoutTag, bool strict);

/// The header that makes an ADTS frame of a raw AAC frame of this length. With spectral band replication the
/// rate is that of the output, twice the coded one.
std::array<uint8_t, 7> WriteADTSHeader(int sampleRate, int channels, size_t length, bool hasSBR);
