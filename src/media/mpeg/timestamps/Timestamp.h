// Three kinds of numbers tell when something in an MPEG source happens, all in ticks of 90 kHz:
//
// - Timestamps (PTS, DTS) say when a unit is shown or decoded. They have 33 bits, so they wrap around after a
//   day. 0 is none.
// - The source's clock (SCR, PCR) says when the data comes. It has 33 bits, too, and jumps where recordings
//   were joined.
// - Times lie on one line through the whole film, and may be negative.
#pragma once

#include "core/MediaTime.h"

#include <cstdint>

constexpr int64_t kNoTime = INT64_MIN;

constexpr int64_t kTimestampRange = int64_t(1) << 33;
constexpr int64_t kTimestampMask = kTimestampRange - 1;

/// Data come when they are needed, or some seconds earlier. So streams that belong together are hardly ever
/// farther apart, and neither is a timestamp from the clock, but for slides (`kFarthestAhead`), pauses and
/// damage.
constexpr int64_t kMostApart = 10 * kTicksPerSecond;

/// A source may pause, and its clock and timestamps go on by as much. More is damage, or another recording.
constexpr int64_t kLongestPause = 3600 * kTicksPerSecond;

/// What the source's clock says somewhere. Readings can be compared when their `breaks` are the same.
struct ClockReading {
    int64_t time = 0;     // 0 none
    uint32_t breaks = 0;  // how often the clock has jumped before
    bool isLoss = false;  // the last time it only seemed so: packets were missing
};

/// The value that differs from this one by whole ranges of the timestamps and lies nearest to the other.
constexpr int64_t Unwrap(int64_t value, int64_t near) {
    const int64_t half = near >= value ? kTimestampRange / 2 : -kTimestampRange / 2;
    return value + (near - value + half) / kTimestampRange * kTimestampRange;
}

/// The way from one timestamp to another, which may lie before it.
constexpr int64_t GetTimestampStep(int64_t from, int64_t to) {
    return Unwrap(to - from, 0);
}

constexpr int64_t GetDistance(int64_t timestamp, int64_t other) {
    const int64_t step = GetTimestampStep(timestamp, other);
    return step < 0 ? -step : step;
}
