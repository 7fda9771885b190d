// What the preview's players tell about time and picture. Times are in ticks unless they come with a scale.
#pragma once

#include <cstdint>

/// The defaults stand for a player without a movie.
struct PlayerTimes {
    int64_t start = 0, current = 0, clock = 0, end = 2997;
    int64_t scale = 100;
    int32_t frameDuration = 0;
    int64_t frameNumber = -1;  // of the frame on show within its second; -1 none
};

struct PlayerStreamInfo {
    int32_t width = 0, height = 0;
    double ratio = 0;  // height / width as it is shown; 0 while it isn't known
    int32_t frameDuration = 0;
};
