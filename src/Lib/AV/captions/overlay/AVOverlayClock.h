// What captions and subtitles ask of the player that they lie over.
#pragma once

#include <cstdint>
#include <functional>

namespace av {

/// In ticks.
struct AVOverlayTimes {
    int64_t currentTime = 0;  // the continuous time that people see
    int64_t clockTime = 0;    // the stream's own
};
using AVOverlayClock = std::function<AVOverlayTimes()>;

constexpr int32_t kOverlayLayer = -40;  // in front of other views

}  // namespace av
