// DRA audio isn't decoded: its frames become silence of their length, so that the film keeps its timing.
#pragma once

#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "media/bitstream/DRAHeaders.h"

namespace av {

class CDRAAudioDecoder {
public:
    /// Nothing before the first valid header.
    DecodedFrame Decode(std::span<const uint8_t> frame) {
        if (DRAFrameInfo info; ParseDRAFrameHeader(frame, info) == noErr) samples_ = info.samplesPerFrame;
        return DecodedFrame::Silence(samples_);
    }

private:
    int32_t samples_ = 0;
};

}  // namespace av
