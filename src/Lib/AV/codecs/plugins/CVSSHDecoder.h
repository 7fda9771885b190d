// 'H2VS': H.264 by a vendor's library that takes each access unit whole.
#pragma once

#include "Lib/AV/codecs/VideoBackEnd.h"
#include "Lib/AV/codecs/plugins/VSSHInterface.h"

namespace av {

/// Once per process; kErrNotFound when the library or one of its entry points is missing.
OSStatus LoadVSSHLibrary();

class CVSSHDecoder : public VideoBackEnd {
public:
    ~CVSSHDecoder() override;

private:
    OSStatus Start() override;
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override;

    VSSHDecoder* decoder_ = nullptr;
};

}  // namespace av
