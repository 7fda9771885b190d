// Where the frames of a movie begin, without decoding any.
#pragma once

#include "movies/Track.h"

/// The start of the frame that the track shows at this time, both in the reader's time scale. None where only
/// the decoded frames tell.
std::optional<int64_t> FindFrameStart(const Track& track, int64_t time);
