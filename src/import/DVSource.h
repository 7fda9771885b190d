// Raw DV streams, and what DV frames say about their picture (IEC 61834, SMPTE 314M).
#pragma once

#include "movies/Movie.h"

#include <optional>

bool IsDVCodecType(OSType codec);
/// By the file's name and its first frame; movies that hold DV are none.
bool IsDVFile(const TFSSpec& source);

struct DVFrameInfo {
    int32_t sampleRate = -1, bitsPerSample = -1;  // of the audio; -1 when there is none
    bool is625Lines = false;
    bool interlaced = false;
    bool wideScreen = false;
    bool fieldOrder = false;  // the second field is shown first
};
/// None when the frame's video data can't be read.
std::optional<DVFrameInfo> ParseDVFrameInfo(std::span<const uint8_t> frame);
/// Of the movie's first DV picture.
std::optional<DVFrameInfo> GetDVMovieFrameInfo(const Movie& movie);
