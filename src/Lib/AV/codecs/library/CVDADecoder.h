// 'H2VA': H.264 on the graphics hardware, and in software where there is none.
#pragma once

#include "Lib/AV/codecs/library/PlatformDecoder.h"

namespace av {

inline constexpr OSStatus kErrCodecOpen = -8973;

/// noErr, or kErrCodecOpen without a device that decodes.
OSStatus CheckHardwareDecodeSupport();
bool IsVDAAvailable(bool isHardwareRequired);

/// Every input that can't be decoded is answered with the last picture, which is black at first.
class CVDADecoder : public VideoBackEnd {
    OSStatus Start() override;
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override;
    void CreateDecoder(std::span<const uint8_t> input);

    std::optional<PlatformDecoder> decoder_;
    std::vector<uint8_t> black_;
    DecodedPicture last_;
};

}  // namespace av
