// Sizes of pictures whose pixels aren't square.
#pragma once

#include "media/BasicMovieInfo.h"

struct Fraction {
    int numerator = 1, denominator = 1;
    bool isExact = false;
};
/// The fraction nearest to a value above 0, with the smaller denominator of two that are as near.
Fraction NearestFraction(double value, int largestNumerator, int largestDenominator);

struct FittedSize {
    int width = 0, height = 0;  // even, at least 2
    double displayRatio = 0;    // width over height
};
/// The size of a picture of square pixels for this video. `shape` is the wanted height over width, to which
/// the video is cut; 0 keeps its own. Limits of 0 are none.
FittedSize FitPictureSize(const BasicVideoInfo& video, double shape, int largestWidth, int largestHeight);
