// The program's holder of one picture and its scale.
#pragma once

#include "platform/graphics/Image.h"

/// May hold no picture. A copy shares it. The scale is the picture's pixel ratio where a movie's picture is
/// meant.
struct TCGImage {
    platform::Image image;
    double scale = 1.0;

    TCGImage() = default;
    explicit TCGImage(platform::Image picture, double pictureScale = 1.0)
        : image(std::move(picture)), scale(pictureScale) {}
    explicit operator bool() const { return bool(image); }
    double GetWidth() const { return image.GetWidth() / scale; }  // as drawn
    double GetHeight() const { return image.GetHeight() / scale; }
};
