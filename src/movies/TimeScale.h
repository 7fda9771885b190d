// Times from one clock to another.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

enum class Rounding { kDown, kNearest, kUp };

/// value * factor / divisor without losing bits in between; what doesn't fit becomes the largest or smallest
/// number.
constexpr int64_t MultiplyDivide(int64_t value, int64_t factor, int64_t divisor,
                                 Rounding rounding = Rounding::kNearest) {
    __int128 product = static_cast<__int128>(value) * factor;
    if (divisor < 0) product = -product, divisor = -divisor;
    if (rounding == Rounding::kNearest) product += divisor / 2;
    if (rounding == Rounding::kUp) product += divisor - 1;
    __int128 quotient = product / divisor;
    if (product % divisor < 0) --quotient;
    constexpr __int128 kLeast = std::numeric_limits<int64_t>::min(),
                       kMaxSize = std::numeric_limits<int64_t>::max();
    return int64_t(std::clamp(quotient, kLeast, kMaxSize));
}

/// The same moment in another time scale.
constexpr int64_t ConvertTime(int64_t time, int64_t fromScale, int64_t toScale,
                              Rounding rounding = Rounding::kNearest) {
    return fromScale == toScale ? time : MultiplyDivide(time, toScale, fromScale, rounding);
}
