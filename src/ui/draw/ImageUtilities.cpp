/*
 * Crops, scales and assembles images, and builds the masks that let drawing fade out. A mask
 * begins as a list of opacities, which MakeMask turns into an image one pixel thick for the canvas
 * to stretch. Cropping and scaling take points and convert them to pixels by a density. The
 * nine-part drawing does its left and right sides itself and leaves the band between them to
 * DrawMiddleBand, which stretches the parts or repeats them with DrawTiles.
 */
#include "ui/draw/ImageUtilities.h"

#include "core/Errors.h"

#include <cmath>

using namespace platform;

namespace {

/// Black pixels of those opacities, in a row or in a column.
TCGImage MakeMask(const std::vector<uint8_t>& alphas, Orientation orientation) {
    std::vector<uint8_t> pixels(alphas.size() * 4);
    // Only the fourth byte of each pixel, its alpha, is set; the color bytes stay 0, which is
    // black.
    for (size_t i = 0; i < alphas.size(); ++i) pixels[i * 4 + 3] = alphas[i];
    const int width = orientation == Orientation::Horizontal ? int(alphas.size()) : 1;
    const int height = orientation == Orientation::Horizontal ? 1 : int(alphas.size());
    return TCGImage(Image::Copy(pixels.data(), PixelLayout::BGRA, width, height, width * 4));
}

/// The last values fall from opaque to one step above nothing.
void FadeOut(std::vector<uint8_t>& alphas, int length) {
    // A length of 4 gives 255, 191, 127, 63. The length must not exceed the number of values, or
    // the index would wrap around; both callers limit it.
    for (int i = 0; i < length; ++i)
        alphas[alphas.size() - size_t(length - i)] = uint8_t(255 - i * 255.0 / length);
}

void DrawMiddleBand(Canvas& canvas, const Rect& band, const NinePartImages& parts, bool tile) {
    const double top = parts.top.GetHeight(), bottom = parts.bottom.GetHeight();
    const auto draw = [&](const TCGImage& part, double y, double height) {
        const Rect area{band.x, y, band.width, height};
        // Tiles of all three parts are as wide as the center image, so their joints line up from
        // top to bottom.
        if (tile)
            DrawTiles(canvas, area, part, {parts.center.GetWidth(), part.GetHeight()});
        else
            canvas.DrawImage(part.image, area);
    };
    draw(parts.top, band.y, top);
    draw(parts.bottom, band.GetBottom() - bottom, bottom);
    draw(parts.center, band.y + top, band.height - top - bottom);
}

}  // namespace

TCGImage CropImage(const TCGImage& source, const Rect& rect) {
    // What lies outside the image is dropped, so the result can be smaller than asked: x -10 with
    // width 30 leaves 20 points from the left edge.
    const Rect part = rect.Intersected(Rect::At({}, source.image.GetSize()));
    const auto pixels = [&](double points) { return int(points * source.image.GetDensity()); };
    return TCGImage(
        source.image.Cropped(pixels(part.x), pixels(part.y), pixels(part.width), pixels(part.height)));
}

TCGImage ScaleImageToSize(const TCGImage& source, double width, double height) {
    const double density = GetScreenDensity();
    // Fractions of a point are cut before the conversion and fractions of a pixel are rounded up
    // after it: 10.7 points at density 1.25 become 10, then 12.5, then 13 pixels.
    const auto pixels = [&](double points) { return int(std::ceil(std::trunc(points) * density)); };
    return TCGImage(source.image.Scaled(pixels(width), pixels(height)).WithDensity(density));
}

Size FitSizeWithin(Size size, Size limit, bool force) {
    // Keeps the divisions below from meeting a zero.
    if (size.IsEmpty()) return {};
    Size fitted = size;
    // Width comes first, then height, each computed from the original size so that the proportions
    // hold. 400 x 300 within 200 x 100 becomes 200 x 150, still too high, and then 133 x 100. With
    // force a small size grows to the limit as well.
    if (size.width > limit.width || force) fitted = {limit.width, size.height * limit.width / size.width};
    if (fitted.height > limit.height) fitted = {size.width * limit.height / size.height, limit.height};
    return {std::trunc(fitted.width), std::trunc(fitted.height)};
}

StCGBitmapContext::StCGBitmapContext(int width, int height)
    : canvas_(std::in_place, Size{double(width), double(height)}, GetScreenDensity()) {}

Canvas& StCGBitmapContext::GetContext() {
    if (!canvas_) ThrowLException(kErrNullPointer);
    return *canvas_;
}

TCGImage StCGBitmapContext::CopyImage(bool takeBuffer) {
    const TCGImage image(takeBuffer ? GetContext().TakeImage() : GetContext().CopyImage());
    // After its buffer is taken the context is finished: GetContext and another CopyImage throw
    // kErrNullPointer. A plain copy leaves it open for more drawing.
    if (takeBuffer) canvas_.reset();
    return image;
}

StCGContextShadow::StCGContextShadow(Canvas& canvas, Point offset, double blur, Color color)
    : saver_(canvas) {
    // A blur of -1 stands for the larger part of the offset: (2, -5) gives 5. The saver was made
    // before this, so the shadow ends with the object.
    canvas.SetShadow({offset, blur == -1 ? std::max(std::abs(offset.x), std::abs(offset.y)) : blur, color});
}

TCGImage MakeAlphaGradientMask(Point start, Point fadeStart, Point end) {
    // Any difference in x makes the mask horizontal. Only distances from the start count, so the
    // mask is opaque at its first pixel and fades towards its last, whichever way the points lie.
    const bool isHorizontal = start.x != end.x;
    const auto distance = [&](Point to) {
        return int(std::abs(isHorizontal ? to.x - start.x : to.y - start.y));
    };
    std::vector<uint8_t> alphas(size_t(distance(end)), 255);
    // From 0 with the fade at 80 and the end at 100, the last 20 of 100 values fall. A fade start
    // beyond the end gives length 0, not a negative one.
    FadeOut(alphas, distance(end) - std::min(distance(end), distance(fadeStart)));
    return MakeMask(alphas, isHorizontal ? Orientation::Horizontal : Orientation::Vertical);
}

TCGImage MakeFadeMask(int width, double fadeLength, bool fadeIn, bool fadeOut) {
    // At least 2, so that half the width is still 1 and the clamp below has a valid range.
    width = std::max(width, 2);
    // With both fades each gets at most half, so they don't overlap: a length of 18 in a width of
    // 30 becomes 15, but stays 18 for a single fade.
    const int length = std::clamp(int(fadeLength), 1, fadeIn == fadeOut ? width / 2 : width);
    std::vector<uint8_t> alphas(size_t(width), 255);
    for (int i = 0; fadeIn && i < length; ++i) alphas[size_t(i)] = uint8_t(i * 255.0 / length);
    if (fadeOut) FadeOut(alphas, length);
    return MakeMask(alphas, Orientation::Horizontal);
}

OneBitMask MakeOneBitMask(const Image& image) {
    // Rows are padded to whole bytes: 10 pixels take 2. The bits start at 0, and dark pixels set
    // theirs.
    OneBitMask mask{image.GetWidth(), image.GetHeight(), (image.GetWidth() + 7) / 8, {}};
    mask.bits.resize(size_t(mask.rowBytes) * size_t(mask.height));
    for (int y = 0; y < mask.height; ++y) {
        const uint8_t* pixel = image.GetRow(y);
        for (int x = 0; x < mask.width; ++x, pixel += 4) {
            // The weights add up to 16, so gray 127 gives 2032 and counts as dark, while 128 gives
            // 2048 and doesn't. Alpha isn't read: a transparent pixel with zero colors is dark
            // too.
            const int brightness = 5 * pixel[2] + 9 * pixel[1] + 2 * pixel[0];  // of 4080
            // The leftmost pixel has the highest bit: x = 10 sets 0x20 in the second byte of its
            // row.
            if (brightness < 2048) mask.bits[size_t(y * mask.rowBytes + x / 8)] |= uint8_t(0x80 >> x % 8);
        }
    }
    return mask;
}

void DrawTiles(Canvas& canvas, const Rect& area, const TCGImage& image, Size tile) {
    // A tile without width or height would keep the loops below from advancing.
    if (!image || tile.IsEmpty() || area.IsEmpty()) return;
    const CanvasStateSaver saver(canvas);
    // Tiles start at the top left corner and the last ones may reach past the area: at 30 wide in
    // 100, the fourth begins at 90 and is cut here.
    canvas.Clip(area);
    for (double y = area.y; y < area.GetBottom(); y += tile.height) {
        for (double x = area.x; x < area.GetRight(); x += tile.width)
            canvas.DrawImage(image.image, Rect::At({x, y}, tile));
    }
}

void DrawNinePartImage(Canvas& canvas, const Rect& frame, const NinePartImages& parts, bool tile) {
    const double left = parts.left.GetWidth(), right = parts.right.GetWidth();
    const double top = parts.top.GetHeight(), bottom = parts.bottom.GetHeight();
    // Corners take their width from the left or right image and their height from the top or
    // bottom one, not from their own size, so they meet the edges without gaps.
    const auto drawSide = [&](double x, double width, const ThreeSliceImages& side) {
        canvas.DrawImage(side.start.image, {x, frame.y, width, top});
        canvas.DrawImage(side.middle.image, {x, frame.y + top, width, frame.height - top - bottom});
        canvas.DrawImage(side.end.image, {x, frame.GetBottom() - bottom, width, bottom});
    };
    drawSide(frame.x, left, {parts.topLeft, parts.left, parts.bottomLeft});
    DrawMiddleBand(canvas, {frame.x + left, frame.y, frame.width - left - right, frame.height}, parts, tile);
    drawSide(frame.GetRight() - right, right, {parts.topRight, parts.right, parts.bottomRight});
}

void DrawThreeSlice(Canvas& canvas, const Rect& rect, const ThreeSliceImages& slices,
                    Orientation orientation) {
    const bool isHorizontal = orientation == Orientation::Horizontal;
    const auto lengthOf = [&](Size size) { return isHorizontal ? size.width : size.height; };
    const auto draw = [&](const TCGImage& slice, double offset, double length) {
        canvas.DrawImage(slice.image, isHorizontal ? Rect{rect.x + offset, rect.y, length, rect.height}
                                                   : Rect{rect.x, rect.y + offset, rect.width, length});
    };
    const double start = lengthOf(slices.start.GetSize()), end = lengthOf(slices.end.GetSize());
    const double whole = lengthOf(rect.GetSize());
    draw(slices.start, 0, start);
    // The ends keep their length and the middle takes the rest: 100 with ends of 10 and 15 leaves
    // 75. Across, all three are stretched to the rectangle.
    draw(slices.middle, start, whole - start - end);
    draw(slices.end, whole - end, end);
}

Path& AddRoundedRectPath(Path& path, const Rect& rect, double radius) {
    // Up to 0.5 the radius is a share of the shorter side, above that it is in points: 0.25 on 40
    // x 20 gives 5, and 0.5 gives 10, a half circle at the short ends. Negative values count as 0.
    return path.AddRoundedRect(
        rect, radius > 0.5 ? radius : std::max(radius, 0.0) * std::min(rect.width, rect.height));
}
