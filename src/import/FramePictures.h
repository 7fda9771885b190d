// Decoded frames as pictures for people to look at.
#pragma once

#include "core/TCGImage.h"
#include "movies/decode/FrameReader.h"

#include <functional>

/// The frame as a player shows it (upright, square pixels when the stream tells its shape), no larger than
/// asked. Its scale is the pixel ratio that remains. Empty when the frame can't be converted.
TCGImage CreateCGImageFromFrame(const platform::VideoFrame& frame, const ReaderStream& stream, int maxWidth,
                                int maxHeight);

/// Some part of it is clearly lighter than black.
bool IsBrightPicture(const platform::Image& picture);
/// The same by the strongest of red, green and blue.
bool HasBrightColor(const platform::Image& picture);

/// Not all pixels are equally opaque.
bool ImageAlphaVaries(const platform::Image& picture);

/// In ticks; exact for the rates of NTSC, which files state rounded.
double FrameDurationIn90kHz(double frameRate);

/// A search for a frame that shows something. Times are the reader's.
struct PosterSearch {
    int64_t time = 0;  // of the first try
    int maxTries = 1;
    int64_t step = 1;  // from one try to the next, where no key frame is known
    std::function<int64_t(int64_t)> findNextKeyFrame = {};  // behind that time; -1 none
    bool (*isBright)(const platform::Image&) = IsBrightPicture;
    int maxWidth = 0, maxHeight = 0;
    std::function<bool()> isCancelled = {};
};
struct Poster {
    TCGImage picture;  // empty when no frame came
    int64_t time = 0, position = -1;
};
ReaderOptions MakePosterOptions();
/// In one pass forward through a reader with those options, and with a bound on the work: where the time lies
/// too far behind its key frame, an earlier frame is the answer. Without a bright one it is the last one
/// tried.
Poster FindPoster(FrameReader& reader, const PosterSearch& search);
