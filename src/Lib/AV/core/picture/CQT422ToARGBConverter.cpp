/*
 * Cuts the visible area out of a packed 4:2:2 picture, scales it and copies the result into the
 * caller's buffer. Both steps go through frames that are kept between calls and replaced when
 * their size changes. The returned pixel shape comes from the sizes alone, so it is also returned
 * when allocation or scaling fails and the destination stays untouched.
 */
#include "Lib/AV/core/picture/CQT422ToARGBConverter.h"

#include "media/PictureConversion.h"

namespace av {
namespace {

// Compares sizes only, so a frame must always be requested with the same format.
bool Provide(platform::VideoFrame& frame, platform::PixelFormat format, int32_t width, int32_t height) {
    if (frame.width != width || frame.height != height)
        frame = platform::VideoFrame::Allocate(format, width, height);
    return bool(frame);
}

}  // namespace

double CQT422ToARGBConverter::Convert(const MDPlaneLayout& source, const MDPlaneLayout& destination,
                                      const platform::ColorDescription& color) {
    if (source.format != kMDFormatPacked422 || destination.format != kMDFormatXRGB32) return 0;
    const MDVisibleRect rect = source.GetVisibleRect();
    // Two pixels share one Cb and Cr, so the cut starts and ends on whole pairs: x = 5 and width
    // 101 become 4 and 100.
    const int32_t left = rect.x & ~1, width = rect.width & ~1;
    if (width <= 0 || rect.height <= 0 || width_ <= 0 || height_ <= 0) return 0;

    if (Provide(visible_, platform::PixelFormat::UYVY, width, rect.height) &&
        Provide(scaled_, platform::PixelFormat::ARGB, width_, height_)) {
        const ptrdiff_t sourceRowBytes = source.GetPlaneRowBytes(0);
        CopyPlaneRows(source.planes[0] + rect.y * sourceRowBytes + left * 2, visible_.planes[0],
                      size_t(width) * 2, rect.height, sourceRowBytes, visible_.rowBytes[0]);
        // Has to follow Provide, which may replace the whole frame.
        visible_.color = color;
        const int32_t ownRowLength =
            destination.rowLength > 0 ? destination.rowLength : destination.planeRowLengths[0];
        if (scaler_.Convert(visible_, scaled_))
            CopyPlaneRows(scaled_.planes[0], destination.planes[0], size_t(width_) * 4, height_,
                          scaled_.rowBytes[0], (ownRowLength > 0 ? ownRowLength : width_) * 4);
    }
    // A 1920 x 1080 picture with square pixels, scaled to 160 x 120, gives 160 * 0.5625 / 120 =
    // 0.75.
    return width_ * (rect.height * source.pelAspectRatio / width) / height_;
}

void CQT422ToARGBConverter::ReleaseResources() {
    visible_ = scaled_ = {};
}

}  // namespace av
