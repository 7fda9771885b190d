// Where a track's picture lies in the movie.
#pragma once

#include <array>
#include <cstdint>

struct Rect {
    int32_t top = 0, left = 0, bottom = 0, right = 0;

    int32_t GetWidth() const { return right - left; }
    int32_t GetHeight() const { return bottom - top; }
    bool IsEmpty() const { return right <= left || bottom <= top; }
    bool operator==(const Rect&) const = default;
};

/// A point (x, y) goes to (x a + y c + tx, x b + y d + ty) / (x u + y v + w).
struct MatrixRecord {
    enum class Type {
        kIdentity,
        kTranslate,
        kScale,
        kScaleTranslate,
        kLinear,
        kLinearTranslate,
        kPerspective
    };

    double a = 1, b = 0, u = 0;
    double c = 0, d = 1, v = 0;
    double tx = 0, ty = 0, w = 1;

    static MatrixRecord Translation(double x, double y);
    /// Turns a picture of that size, mirrored left to right first or not, clockwise by 0, 90, 180 or 270
    /// degrees, and puts its corner back to where it was.
    static MatrixRecord Turn(int rotation, bool mirrored, double width, double height);
    /// Nine big-endian words: u, v and w with 30 fraction bits, the others with 16.
    static MatrixRecord FromHeader(const uint8_t* words);

    Type GetType() const;
    /// First this, then the other.
    MatrixRecord Then(const MatrixRecord& other) const;
    /// The identity when it has no inverse.
    MatrixRecord Inverse() const;
    /// The smallest whole rectangle around the moved one.
    Rect Transform(const Rect& rectangle) const;
    bool operator==(const MatrixRecord&) const = default;
};
