// MP4 and 3GP files write their headers in ways that the movie model doesn't know: fields of 64 bits, tracks
// of MPEG-4 systems, DVD subpictures, bare sound descriptions. Their header is brought into the form of movie
// files; the movie's data stays where it is.
#pragma once

#include "import/atoms/CAtomTree.h"

class TFSSpec;

/// The file's 'moov' atom, unpacked when it is compressed. Empty for a file without one that could be read.
std::vector<uint8_t> ReadMovieAtomFromFile(const TFSSpec& source);

/// Atoms too small for what they should hold stay as they are. Throws kErrBadParameter for a header with more
/// tracks than a movie can have.
void RewriteMP4MovieHeader(CAtomTree& tree);
