// For films in which several pictures share each timestamp: only the decoder can tell which of them is shown
// first, so they need decoding times and no display offsets.
#pragma once

#include "movies/SampleTable.h"

#include <memory>

/// Spreads pictures that share a timestamp, or nearly so, up to the next one, and answers whether there were
/// any. The timestamps are those of showing, in ascending order.
bool SpreadSharedTimes(std::span<int64_t> times, int32_t timeScale, double frameRate);

struct SpreadSamples {
    std::shared_ptr<const SampleTable> samples;  // begin with the first one shown
    int64_t firstTime, lastTime;                 // of the first and the last one shown, as they were
};
/// None when no samples share a timestamp.
std::optional<SpreadSamples> SpreadSharedTimes(const SampleTable& samples, int32_t timeScale);
