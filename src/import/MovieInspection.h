// What a movie holds, in the common layout.
#pragma once

#include "media/BasicMovieInfo.h"
#include "movies/Movie.h"

/// kErrNoUsableStream when video is required and there is none.
OSStatus InspectMovie(const Movie& movie, BasicMovieInfo& info, bool videoRequired);
