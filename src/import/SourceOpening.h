// Any source that a person may add becomes a movie, whatever has to be put right on the way.
#pragma once

#include "core/TCGImage.h"
#include "movies/Movie.h"

#include <functional>

/// 0 with a movie, or the reason why there is none: kErrNotFound missing, kErrNoUsableStream nothing that
/// plays. Any thread.
OSStatus OpenMovieFromSource(const TFSSpec& source, std::unique_ptr<Movie>& movie);

/// The first picture from the time on (90 kHz ticks) that shows something, in the movie's own shape; empty
/// when none could be made. `time` becomes the picture's own.
TCGImage CopyMoviePosterImage(const Movie& movie, int64_t& time, int32_t maxWidth, int32_t maxHeight,
                              const std::function<bool()>& isCancelled = {});

/// A movie with tracks and switches of its own, over the same samples.
std::unique_ptr<Movie> DuplicateMovie(const Movie& source);

/// Its samples are encrypted.
bool IsMovieProtected(const Movie& movie);
/// It may be played. Nobody here has the keys of a protected movie.
bool IsMovieAuthorized(const Movie& movie);
/// The movie's 'nsav' mark; 0 when it has none.
uint32_t GetMovieNoSaveFlag(const Movie& movie);
