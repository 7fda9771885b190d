// What refers to a lost key picture isn't worth to be seen. These rules hold for the conversion and the
// preview.
#pragma once

#include <cmath>

/// Pictures are numbered anew from each key picture on. Where one was lost, the next number doesn't belong to
/// its time: `expected` is the time that the number foretells from the picture before, `last`. Repeated
/// fields stretch the numbers, and some encoders count half as fast.
inline bool BelongsToLostGroup(double time, double expected, double last, double duration) {
    return std::abs(time - expected) > duration / 2 + 0.6 * std::abs(expected - last);
}

/// So long pictures are left out when no other key picture comes. Where those are far apart, the pictures
/// mend themselves bit by bit.
inline constexpr int kMaxSecondsWithoutKey = 1;
