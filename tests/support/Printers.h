// How failing tests show colors and rectangles. Every test file of a program that compares them must see
// this.
#pragma once

#include "platform/graphics/Geometry.h"

#include <ostream>

namespace platform {

inline void PrintTo(const Color& color, std::ostream* out) {
    *out << "rgba(" << +color.red << "," << +color.green << "," << +color.blue << "," << +color.alpha << ")";
}
inline void PrintTo(const Rect& rect, std::ostream* out) {
    *out << rect.x << "," << rect.y << " " << rect.width << "x" << rect.height;
}

}  // namespace platform
