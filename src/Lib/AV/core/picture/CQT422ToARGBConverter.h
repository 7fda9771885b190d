// A still image of a decoded picture: its visible area, scaled, as 32-bit pixels.
#pragma once

#include "Lib/AV/mpegvideo/records/MDPlaneLayout.h"
#include "platform/codecs/Scaler.h"

namespace av {

/// For one thread at a time. Keeps its tables and buffers from picture to picture.
class CQT422ToARGBConverter {
public:
    CQT422ToARGBConverter(int32_t width, int32_t height) : width_(width), height_(height) {}

    /// From kMDFormatPacked422 to kMDFormatXRGB32, whose bytes are A (255), R, G, B here; its row length is
    /// the converter's width unless it has one. Answers the height / width of the destination's pixels; 0 for
    /// other formats. Without a color matrix the picture's size decides.
    double Convert(const MDPlaneLayout& source, const MDPlaneLayout& destination,
                   const platform::ColorDescription& color = {});
    void ReleaseResources();

private:
    const int32_t width_, height_;
    platform::Scaler scaler_;
    platform::VideoFrame visible_, scaled_;
};

}  // namespace av
