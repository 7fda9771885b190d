// The timestamps and clocks of MPEG streams count with 33 bits, and wrap around after a day.
#pragma once

#include <cstdint>

constexpr int64_t kTimestampRange = int64_t(1) << 33;
constexpr int64_t kTimestampMask = kTimestampRange - 1;

/// The value that differs from this one by whole ranges of the timestamps and lies nearest to the other.
constexpr int64_t Unwrap(int64_t value, int64_t near) {
    const int64_t half = near >= value ? kTimestampRange / 2 : -kTimestampRange / 2;
    return value + (near - value + half) / kTimestampRange * kTimestampRange;
}

/// The way from one timestamp to another, which may lie before it.
constexpr int64_t GetTimestampStep(int64_t from, int64_t to) {
    return Unwrap(to - from, 0);
}
