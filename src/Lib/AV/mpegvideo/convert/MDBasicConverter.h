// Turns pictures from one pixel format into another, with line blending for interlaced ones and reduction to
// half the size.
#pragma once

#include "Lib/AV/mpegvideo/records/MDPlaneLayout.h"

namespace av {

class MDBasicConverter {
public:
    /// Reads the visible part of the source and writes it from the destination's first row on. A smaller
    /// destination gets the picture at half the size. Answers the pel aspect ratio of the result, or 0 when
    /// there is no such conversion: nothing is written then.
    static double Convert(const MDPlaneLayout& source, const MDPlaneLayout& destination);
    /// Copies one field of a picture over the other.
    static void DuplicateField(const MDPlaneLayout& picture, bool keepSecond);
};

}  // namespace av
