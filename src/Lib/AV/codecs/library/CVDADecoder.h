// 'H2VA': H.264 on the graphics hardware, and in software where there is none.
#pragma once

#include "Lib/AV/codecs/library/H264ReorderQueue.h"
#include "Lib/AV/codecs/library/PlatformDecoder.h"
#include "media/bitstream/H264Headers.h"

namespace av {

inline constexpr OSStatus kErrCodecOpen = -8973;

/// noErr, or kErrCodecOpen without a device that decodes.
OSStatus CheckHardwareDecodeSupport();
bool IsVDAAvailable(bool isHardwareRequired);

/// Takes each picture from the decoder as it is coded. In the place of one that can't be decoded comes the
/// last picture again, which is black at first.
class CVDADecoder : public VideoBackEnd {
    OSStatus Start() override;
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override;
    void CreateDecoder(std::span<const uint8_t> input);
    /// Nothing for an input in which no frame begins.
    std::optional<H264ReorderQueue::Entry> ParseInput(std::span<const uint8_t> input);
    void Submit(std::span<const uint8_t> input);

    std::unique_ptr<platform::VideoDecoder> decoder_;
    H264StreamInfo stream_;
    H264ReorderQueue queue_;
    PlanarConverter converter_;
    std::vector<uint8_t> black_;
    DecodedPicture last_;
};

}  // namespace av
