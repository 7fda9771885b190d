/*
 * Fills a caller's buffer with stereo, either silence or a downmix, and cuts both at the number of
 * whole pairs the buffer holds.
 */
#include "Lib/AV/audio/decode/PCMTarget.h"

#include "Lib/AV/codecs/audio/FrameDecoding.h"

#include <algorithm>

namespace av {

int32_t PCMTarget::WriteSilence(size_t pairs) const {
    return av::WriteSilence(int32_t(std::min(pairs, GetCapacity())), 2, isFloat, bytes.data());
}

int32_t PCMTarget::WriteDownmix(std::span<const float> samples, int channels, uint64_t layout) const {
    constexpr uint64_t kUsualLayouts[] = {0, 0x4, 0x3, 0x7, 0x33, 0x37, 0x3F, 0x637, 0x63F};
    // Channel counts above 8 take the table's last entry. Six channels without a layout get 0x3F.
    if (layout == 0) layout = kUsualLayouts[std::min(size_t(channels), std::size(kUsualLayouts) - 1)];
    const StereoDownmixMatrix matrix = MakeDownmixMatrix(layout);
    // The channel count must not be 0. With 600 samples of 6 channels and room for 80 pairs, 80
    // are written.
    const size_t pairs = std::min(samples.size() / size_t(channels), GetCapacity());
    if (isFloat)
        DownmixFloatToFloatStereo(samples.data(), reinterpret_cast<float*>(bytes.data()), pairs, channels,
                                  &matrix);
    else
        DownmixFloatToInt16Stereo(samples.data(), reinterpret_cast<int16_t*>(bytes.data()), pairs, channels,
                                  &matrix);
    return int32_t(pairs * GetPairSize());
}

}  // namespace av
