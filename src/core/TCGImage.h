// The program's holder of one picture and its scale.
#pragma once

#include "core/Status.h"
#include "platform/graphics/Image.h"

namespace platform {
class Canvas;
}

/// May hold no picture. A copy shares it. The scale is the pixel ratio of a video frame: it narrows the width
/// only.
struct TCGImage {
    platform::Image image;
    double scale = 1.0;

    TCGImage() = default;
    explicit TCGImage(platform::Image picture, double pictureScale = 1.0)
        : image(std::move(picture)), scale(pictureScale) {}
    explicit operator bool() const { return bool(image); }

    // As drawn, in whole points; 0 without a picture.
    double GetWidth() const;
    double GetHeight() const;
    platform::Size GetSize() const { return {GetWidth(), GetHeight()}; }
};

/// The same pixels with premultiplied alpha and without padding behind the rows.
platform::Image CreateRGBACopyOfImage(const platform::Image& image);

/// Draws the picture upright into the rectangle; kErrBadParameter without a canvas or a picture.
OSStatus DrawImageInFlippedContext(platform::Canvas* canvas, const platform::Rect& rect,
                                   const platform::Image& image);
