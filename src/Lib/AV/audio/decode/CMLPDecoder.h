// MLP and Dolby TrueHD to stereo.
#pragma once

#include "Lib/AV/audio/decode/PCMTarget.h"
#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "media/bitstream/MLPHeaders.h"

#include <memory>

namespace av {

class CMLPDecoder {
public:
    /// One access unit. Answers the bytes written: silence for a unit that can't be decoded, as are all
    /// before the first major sync.
    int32_t Decode(std::span<const uint8_t> unit, const PCMTarget& out);
    /// Units predict from those before them: after a jump they would be noise up to the next major sync.
    void Flush() { decoder_.reset(); }

private:
    bool Configure(const MLPFrameInfo& info);

    MLPSyncState sync_;
    MLPFrameInfo info_;
    std::unique_ptr<platform::AudioDecoder> decoder_;
    Interleaver interleaver_;
};

}  // namespace av
