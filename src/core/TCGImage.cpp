#include "core/TCGImage.h"

#include "platform/graphics/Canvas.h"

#include <cmath>

namespace {

/// A quotient that should be whole may come out a hair below.
double WholePoints(double length) {
    return std::floor(length + 1e-6);
}

}  // namespace

double TCGImage::GetWidth() const {
    return scale > 0 ? WholePoints(image.GetSize().width / scale) : 0;
}

double TCGImage::GetHeight() const {
    return WholePoints(image.GetSize().height);
}

platform::Image CreateRGBACopyOfImage(const platform::Image& image) {
    if (!image) return {};
    platform::Canvas canvas(image.GetWidth(), image.GetHeight());
    canvas.DrawImage(image, {0, 0, double(image.GetWidth()), double(image.GetHeight())});
    return canvas.TakeImage().WithDensity(image.GetDensity());
}

OSStatus DrawImageInFlippedContext(platform::Canvas* canvas, const platform::Rect& rect,
                                   const platform::Image& image) {
    if (!canvas || !image) return kErrBadParameter;
    canvas->DrawImage(image, rect);
    return noErr;
}
