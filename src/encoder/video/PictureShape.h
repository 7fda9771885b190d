// From a source's picture to the output's: what is cut off, and how large the rest becomes.
#pragma once

#include "contract/KavelEncoder.h"

struct PictureShape {
    int left = 0, top = 0;  // of the part that stays, in the source's pixels
    int cropWidth = 0, cropHeight = 0;
    int width = 0, height = 0;  // of the output, in square pixels

    bool operator==(const PictureShape&) const = default;
};

/// The source's size is that of the upright picture; the pixel ratio is height / width of a pixel. Pictures
/// are made smaller, never larger.
PictureShape FitPicture(const KavelParams& params, int sourceWidth, int sourceHeight, double pixelRatio);
