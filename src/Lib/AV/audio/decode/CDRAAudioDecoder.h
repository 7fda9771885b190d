// DRA audio isn't decoded: its frames become silence of their length, so that the film keeps its timing.
#pragma once

#include "Lib/AV/audio/decode/PCMTarget.h"
#include "media/bitstream/DRAHeaders.h"

namespace av {

class CDRAAudioDecoder {
public:
    /// Answers the bytes written: none before the first valid header.
    int32_t Decode(std::span<const uint8_t> frame, const PCMTarget& out) {
        if (DRAFrameInfo info; ParseDRAFrameHeader(frame, info) == noErr) samples_ = info.samplesPerFrame;
        return out.WriteSilence(size_t(samples_));
    }

private:
    int32_t samples_ = 0;
};

}  // namespace av
