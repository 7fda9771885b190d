// Cameras record each microphone on a mono track of its own.
#pragma once

#include "media/BasicMovieInfo.h"
#include "movies/Movie.h"

/// Where the selected audio is one of several microphones: counts them, and selects the first that is plugged
/// in.
void ChooseMicrophone(const Movie& movie, BasicMovieInfo& info);
/// The same for a file that one of our own readers reads.
void ChooseMicrophone(const TFSSpec& source, BasicMovieInfo& info);
