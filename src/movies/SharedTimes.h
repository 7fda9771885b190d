// For films with tables of samples in which several pictures share each timestamp. All times are known there
// before the first picture is read, so each gets its own, however long the clock stands still, and cuts and
// seeks find it. Streams without tables leave that to decode/PictureSpreader.h.
//
// Only the decoder can tell which of the pictures is shown first, so they need decoding times and no display
// offsets.
#pragma once

#include "movies/SampleTable.h"

#include <memory>

/// Times that lie no further apart count as the same: where they have to rise, writers add a tick.
constexpr int64_t GetSharedMoment(int64_t timeScale) {
    return timeScale / 2000;
}

/// Spreads pictures that share a timestamp, or nearly so, up to the next one, and answers whether there were
/// any. The timestamps are those of showing, in ascending order.
bool SpreadSharedTimes(std::span<int64_t> times, int32_t timeScale, double frameRate);

struct SpreadSamples {
    std::shared_ptr<const SampleTable> samples;  // begin with the first one shown
    int64_t firstTime, lastTime;                 // of the first and the last one shown, as they were
};
/// None when no samples share a timestamp.
std::optional<SpreadSamples> SpreadSharedTimes(const SampleTable& samples, int32_t timeScale);
