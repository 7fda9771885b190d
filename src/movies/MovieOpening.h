// Files become movies. Every call here runs on any thread, asks nobody anything, reads headers and indexes
// only and never takes the movie's data into memory.
#pragma once

#include "movies/Movie.h"

/// Opens any file that we or the platform's demuxers know. Throws the reason when there is no movie:
/// kErrNotFound missing, kErrRead unreadable, kErrNoUsableStream nothing in it that could be played.
std::unique_ptr<Movie> NewMovieFromDataRef(const DataReference& source);

/// Reads the movie out of a header in memory: a 'moov' atom. Data references without a place of their own
/// mean the source. Throws kErrNoUsableStream when it is none or announces fragments, whose samples it
/// doesn't know.
std::unique_ptr<Movie> NewMovieForDataRefFromHandle(const Handle& header, const DataReference& source);
