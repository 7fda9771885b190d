/*
 * Builds, joins, inverts and applies the 3 by 3 matrices that place pictures. A point is a row
 * vector to the left of the matrix, so in a product the left factor acts first and the shift
 * stands in the last row. The brace lists below fill the fields in their declared order: a, b, u,
 * c, d, v, tx, ty, w.
 */
#include "movies/Matrix.h"

#include "core/ByteReader.h"

#include <algorithm>
#include <cmath>
#include <limits>

MatrixRecord MatrixRecord::Translation(double x, double y) {
    MatrixRecord matrix;
    matrix.tx = x;
    matrix.ty = y;
    return matrix;
}

// For 1920 by 1080 at 90 degrees, (x, y) goes to (1080 - y, x), so the bottom left corner lands on
// (0, 0). A rotation not listed leaves only the mirroring.
MatrixRecord MatrixRecord::Turn(int rotation, bool mirrored, double width, double height) {
    MatrixRecord mirror, matrix;
    if (mirrored) mirror.a = -1, mirror.tx = width;
    switch (rotation) {
        case 90:
            matrix.a = matrix.d = 0, matrix.b = 1, matrix.c = -1, matrix.tx = height;
            break;
        case 180:
            matrix.a = matrix.d = -1, matrix.tx = width, matrix.ty = height;
            break;
        case 270:
            matrix.a = matrix.d = 0, matrix.b = -1, matrix.c = 1, matrix.ty = width;
            break;
        default:
            break;
    }
    return mirror.Then(matrix);
}

MatrixRecord MatrixRecord::FromHeader(const uint8_t* words) {
    ByteReader in({words, 36});
    const auto fixed = [&in](int fractionBits) { return int32_t(in.BE32()) / double(1 << fractionBits); };
    return {fixed(16), fixed(16), fixed(30), fixed(16), fixed(16),
            fixed(30), fixed(16), fixed(16), fixed(30)};  // in this order, as braces promise it
}

MatrixRecord::Type MatrixRecord::GetType() const {
    // The comparisons are exact. A half turn has neither b nor c and so counts as a scale.
    if (u != 0 || v != 0 || w != 1) return Type::kPerspective;
    const bool moves = tx != 0 || ty != 0;
    if (b != 0 || c != 0) return moves ? Type::kLinearTranslate : Type::kLinear;
    if (a != 1 || d != 1) return moves ? Type::kScaleTranslate : Type::kScale;
    return moves ? Type::kTranslate : Type::kIdentity;
}

// Moving by 10 and then doubling gives tx = 20, the other way round 10.
MatrixRecord MatrixRecord::Then(const MatrixRecord& m) const {
    return {a * m.a + b * m.c + u * m.tx,   a * m.b + b * m.d + u * m.ty,   a * m.u + b * m.v + u * m.w,
            c * m.a + d * m.c + v * m.tx,   c * m.b + d * m.d + v * m.ty,   c * m.u + d * m.v + v * m.w,
            tx * m.a + ty * m.c + w * m.tx, tx * m.b + ty * m.d + w * m.ty, tx * m.u + ty * m.v + w * m.w};
}

MatrixRecord MatrixRecord::Inverse() const {
    const double determinant = a * (d * w - v * ty) - b * (c * w - v * tx) + u * (c * ty - d * tx);
    // The cofactors below are divided by the determinant, which must be finite and not 0 for that.
    if (determinant == 0 || !std::isfinite(determinant)) return {};
    const double s = 1 / determinant;
    return {s * (d * w - v * ty),  s * (u * ty - b * w),  s * (b * v - u * d),
            s * (v * tx - c * w),  s * (a * w - u * tx),  s * (u * c - a * v),
            s * (c * ty - d * tx), s * (b * tx - a * ty), s * (a * d - b * c)};
}

Rect MatrixRecord::Transform(const Rect& rectangle) const {
    // Half the range, so that right - left still fits 32 bits when both edges are clamped.
    constexpr double kFarthest = std::numeric_limits<int32_t>::max() / 2;
    double left = kFarthest, top = kFarthest, right = -kFarthest, bottom = -kFarthest;
    // Turned or slanted, any corner can become the outermost, so all four are moved.
    for (const double x : {double(rectangle.left), double(rectangle.right)}) {
        for (const double y : {double(rectangle.top), double(rectangle.bottom)}) {
            const double divisor = x * u + y * v + w;
            if (divisor == 0) return {};
            const double movedX = (x * a + y * c + tx) / divisor, movedY = (x * b + y * d + ty) / divisor;
            left = std::min(left, movedX), right = std::max(right, movedX);
            top = std::min(top, movedY), bottom = std::max(bottom, movedY);
        }
    }
    // A header's fixed-point factors are a little off; that must not make the rectangle a pixel larger.
    constexpr double kSlack = 1.0 / 64;
    // Clamped first, as converting a double beyond the range of int32_t is undefined. With the
    // slack a right edge of 1920.01 stays 1920, and one of 1920.5 becomes 1921.
    const auto whole = [&](double value) { return int32_t(std::clamp(value, -kFarthest, kFarthest)); };
    return {whole(std::floor(top + kSlack)), whole(std::floor(left + kSlack)),
            whole(std::ceil(bottom - kSlack)), whole(std::ceil(right - kSlack))};
}
