// Still pictures as movies: picture files, and the covers that music libraries keep in ".itc" files.
#pragma once

#include "movies/Movie.h"

#include <optional>

struct ArtworkImage {
    int64_t offset = 0, length = 0;  // of the picture file inside
    OSType kind = 0;                 // 'PNGf', 'JPEG' or 'BMPf'
};
/// None when the file isn't named ".itc" or isn't laid out as one. Throws kErrNotFound when it doesn't exist.
std::optional<ArtworkImage> FindArtworkImage(const TFSSpec& file);

/// A movie that shows the file's picture for this long (90 kHz ticks; 0 for a third of a second). Its one
/// sample lies in the file. Null when there is no picture that decodes.
std::unique_ptr<Movie> NewMovieFromImageFile(const TFSSpec& file, int64_t ticks);
