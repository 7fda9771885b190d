// Constant tables of ISO/IEC 13818-2 that both the headers and the slices need.
#pragma once

#include <array>
#include <cstdint>

namespace av {

/// The raster index of each scan position: zigzag, then alternate.
inline constexpr std::array<std::array<uint8_t, 64>, 2> kMDScans = {{
    {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
     41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
     30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63},
    {0,  8,  16, 24, 1,  9,  2,  10, 17, 25, 32, 40, 48, 56, 57, 49, 41, 33, 26, 18, 3,  11,
     4,  12, 19, 27, 34, 42, 50, 58, 35, 43, 51, 59, 20, 28, 5,  13, 6,  14, 21, 29, 36, 44,
     52, 60, 37, 45, 53, 61, 22, 30, 7,  15, 23, 31, 38, 46, 54, 62, 39, 47, 55, 63},
}};

/// quantiser_scale by quantiser_scale_code: q_scale_type 0, then 1. Code 0 is forbidden.
inline constexpr std::array<std::array<uint8_t, 32>, 2> kMDQuantiserScales = {{
    {0,  2,  4,  6,  8,  10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30,
     32, 34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62},
    {0,  1,  2,  3,  4,  5,  6,  7,  8,  10, 12, 14, 16, 18, 20,  22,
     24, 28, 32, 36, 40, 44, 48, 52, 56, 64, 72, 80, 88, 96, 104, 112},
}};

constexpr bool IsPermutation(const std::array<uint8_t, 64>& scan) {
    uint64_t seen = 0;
    for (uint8_t place : scan) seen |= uint64_t(1) << place;
    return seen == ~uint64_t(0);
}
static_assert(IsPermutation(kMDScans[0]) && IsPermutation(kMDScans[1]));

}  // namespace av
