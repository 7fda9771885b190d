// MLP and Dolby TrueHD.
#pragma once

#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "media/bitstream/MLPHeaders.h"

#include <memory>

namespace av {

class CMLPDecoder {
public:
    /// One access unit: silence when it can't be decoded, as are all before the first major sync.
    DecodedFrame Decode(std::span<const uint8_t> unit);
    /// Units predict from those before them: after a jump they would be noise up to the next major sync.
    void Flush() { decoder_.reset(); }

private:
    bool Configure(const MLPFrameInfo& info);

    MLPSyncState sync_;
    MLPFrameInfo info_;
    std::unique_ptr<platform::AudioDecoder> decoder_;
};

}  // namespace av
