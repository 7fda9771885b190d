// Movies of files that only the platform's demuxers read: each track names a stream, and the demuxer finds
// the packets.
#pragma once

#include "movies/Movie.h"

/// Reads headers, and as many packets as it takes to know the streams. Throws kErrNoUsableStream when there
/// is nothing to play.
std::unique_ptr<Movie> OpenDemuxedMovie(const TFSSpec& location, const DataReference& source);
