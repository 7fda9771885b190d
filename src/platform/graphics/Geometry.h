// Points, sizes, rectangles and colors. The origin lies at the top left, and y grows downwards.
#pragma once

#include <algorithm>
#include <cstdint>

namespace platform {

struct Point {
    double x = 0, y = 0;

    bool operator==(const Point&) const = default;
    constexpr Point operator+(Point other) const { return {x + other.x, y + other.y}; }
    constexpr Point operator-(Point other) const { return {x - other.x, y - other.y}; }
};

struct Size {
    double width = 0, height = 0;

    bool operator==(const Size&) const = default;
    constexpr bool IsEmpty() const { return !(width > 0 && height > 0); }
};

struct Rect {
    double x = 0, y = 0, width = 0, height = 0;

    static constexpr Rect At(Point origin, Size size) {
        return {origin.x, origin.y, size.width, size.height};
    }

    bool operator==(const Rect&) const = default;
    constexpr Point GetOrigin() const { return {x, y}; }
    constexpr Size GetSize() const { return {width, height}; }
    constexpr Point GetCenter() const { return {x + width / 2, y + height / 2}; }
    constexpr double GetRight() const { return x + width; }
    constexpr double GetBottom() const { return y + height; }
    constexpr bool IsEmpty() const { return GetSize().IsEmpty(); }
    /// The right and the bottom edge lie outside.
    constexpr bool Contains(Point point) const {
        return point.x >= x && point.x < GetRight() && point.y >= y && point.y < GetBottom();
    }
    constexpr bool Intersects(const Rect& other) const { return !Intersected(other).IsEmpty(); }

    constexpr Rect Offset(double dx, double dy) const { return {x + dx, y + dy, width, height}; }
    /// Negative amounts enlarge it.
    constexpr Rect Inset(double dx, double dy) const {
        return {x + dx, y + dy, width - 2 * dx, height - 2 * dy};
    }
    /// All zeros when they don't meet.
    constexpr Rect Intersected(const Rect& other) const {
        const double left = std::max(x, other.x), top = std::max(y, other.y);
        const Rect common{left, top, std::min(GetRight(), other.GetRight()) - left,
                          std::min(GetBottom(), other.GetBottom()) - top};
        return common.IsEmpty() ? Rect() : common;
    }
    /// An empty rectangle adds nothing.
    constexpr Rect United(const Rect& other) const {
        if (IsEmpty() || other.IsEmpty()) return IsEmpty() ? other : *this;
        const double left = std::min(x, other.x), top = std::min(y, other.y);
        return {left, top, std::max(GetRight(), other.GetRight()) - left,
                std::max(GetBottom(), other.GetBottom()) - top};
    }
};

/// sRGB with straight alpha.
struct Color {
    uint8_t red = 0, green = 0, blue = 0, alpha = 255;

    /// From components between 0 and 1.
    static constexpr Color FromFloats(double red, double green, double blue, double alpha = 1) {
        return {ToByte(red), ToByte(green), ToByte(blue), ToByte(alpha)};
    }
    static constexpr Color FromGray(double gray, double alpha = 1) {
        return FromFloats(gray, gray, gray, alpha);
    }
    /// From 0xRRGGBB.
    static constexpr Color FromHex(uint32_t rgb, double alpha = 1) {
        return {uint8_t(rgb >> 16), uint8_t(rgb >> 8), uint8_t(rgb), ToByte(alpha)};
    }

    bool operator==(const Color&) const = default;
    constexpr Color WithAlpha(double newAlpha) const { return {red, green, blue, ToByte(newAlpha)}; }

private:
    static constexpr uint8_t ToByte(double value) {
        return value > 0 ? uint8_t(std::min(value, 1.0) * 255 + 0.5) : 0;
    }
};

inline constexpr Color kBlack{0, 0, 0, 255}, kWhite{255, 255, 255, 255}, kTransparent{0, 0, 0, 0};

}  // namespace platform
