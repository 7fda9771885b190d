// A few bytes can state that nothing happens for years. Nobody waits for that to be converted.
#pragma once

#include <cstdint>

class Movie;

/// A day, in seconds.
inline constexpr int64_t kMostPauses = 24 * 3600;

/// When the pauses of a movie, in which no track has anything new, add up to more than that, of each only the
/// first seconds are left. The movie then tells how much was left out. Without sound only pauses of more than
/// an hour count: time lapses are made of shorter ones. In a movie with sound these are always left out.
/// Throws kErrNoUsableStream for edits that show the same samples over and over, beyond reason.
void LeaveOutPauses(Movie& movie);
