// Headers of VC-1 video, which no free encoder writes.
#pragma once

#include "support/BitWriter.h"

#include <cstdint>

namespace vc1_video {

struct Stream {
    int width, height, aspect, rateNumber, rateDivisor;
};

// Of the four flags that begin with PULLDOWN
constexpr uint32_t kPulldown = 8, kInterlace = 4;

inline BitWriter MakeSequenceHeader(const Stream& stream, uint32_t flags) {
    BitWriter bits;
    bits.Bits(2, 3).Bits(3, 2).Bits(2, 1).Bits(3 + 5 + 1, 0);
    bits.Bits(12, uint32_t(stream.width / 2 - 1)).Bits(12, uint32_t(stream.height / 2 - 1));
    bits.Bits(4, flags).Bits(1, 1).Bits(1, 0);
    bits.Bits(1, 1).Bits(14, uint32_t(stream.width - 1)).Bits(14, uint32_t(stream.height - 1));
    bits.Bits(1, 1).Bits(4, uint32_t(stream.aspect));
    if (stream.aspect == 15) bits.Bits(8, 64 - 1).Bits(8, 45 - 1);
    bits.Bits(2, 2).Bits(8, uint32_t(stream.rateNumber)).Bits(4, uint32_t(stream.rateDivisor));
    return bits.Bits(1, 1).Bits(8, 1).Bits(8, 1).Bits(8, 1).Bits(1, 0).Bits(1, 1).Align();
}

inline BitWriter MakeEntryPoint() {
    return BitWriter().Bits(6, 0b010010).Bits(7, 0).Bits(1, 0).Bits(2, 0).Bits(1, 1).Align();
}

}  // namespace vc1_video
