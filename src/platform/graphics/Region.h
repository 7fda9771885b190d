// An area of any shape, made of whole points. A value: copies are cheap and independent.
#pragma once

#include "platform/graphics/Geometry.h"

#include <memory>
#include <span>
#include <vector>

namespace platform {

class Region {
public:
    Region() = default;  // empty
    /// Every whole point that the rectangle touches.
    Region(const Rect& rect);
    /// The set bits of a one-bit bitmap, the most significant bit of a byte first.
    static Region FromBitmap(std::span<const uint8_t> bits, int width, int height, int rowBytes);

    bool operator==(const Region& other) const;
    bool IsEmpty() const;
    bool Contains(Point point) const;
    Rect GetBounds() const;
    /// Rectangles that cover it without overlapping, from the top down.
    std::vector<Rect> GetRects() const;

    Region United(const Region& other) const;
    Region Intersected(const Region& other) const;
    Region Subtracted(const Region& other) const;
    Region Offset(double dx, double dy) const;  // rounded to whole points
    /// Every edge moved inwards; outwards for a negative amount.
    Region Inset(int dx, int dy) const;

private:
    friend struct RegionAccess;
    struct Shape;
    std::shared_ptr<const Shape> shape_;  // null when empty
};

}  // namespace platform
