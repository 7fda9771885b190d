// Reads movie headers of MP4 and QuickTime files: ISO/IEC 14496-12 and the QuickTime File Format.
#pragma once

#include "movies/Movie.h"

class CBigFile;

/// The body of the file's 'moov' atom, unpacked; null when it has none among its top-level atoms, or one too
/// large to be true. Throws read errors.
Handle ReadMovieHeaderOfFile(CBigFile& file);

/// The movie that the body of a 'moov' atom describes. Throws kErrNoUsableStream for a header without tracks
/// or one that announces fragments.
std::unique_ptr<Movie> ParseMovieHeader(std::span<const uint8_t> moov, const DataReference& source);
