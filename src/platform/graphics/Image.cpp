#include "platform/graphics/Image.h"

#include "platform/graphics/QtImage.h"

#include <cstring>
#include <new>
#include <utility>

namespace platform {
namespace {

constexpr int kMaxSide = 65535;

bool HasPixels(const void* pixels, int width, int height, int rowBytes) {
    return pixels && width > 0 && height > 0 && width <= kMaxSide && height <= kMaxSide &&
           rowBytes / 4 >= width;
}

/// Straight to premultiplied, rounded.
uint8_t Multiply(unsigned color, unsigned alpha) {
    return uint8_t((color * alpha + 127) / 255);
}

/// One row from any layout to ours; source and target may be the same.
void ConvertRow(const uint8_t* from, uint8_t* to, PixelLayout layout, int width) {
    if (layout == PixelLayout::BGRX || layout == PixelLayout::BGRA) {
        if (from != to) std::memcpy(to, from, size_t(width) * 4);
        return;
    }
    for (int x = 0; x < width; ++x, from += 4, to += 4) {
        const bool alphaFirst = layout != PixelLayout::RGBA;
        const uint8_t red = from[alphaFirst], green = from[alphaFirst + 1], blue = from[alphaFirst + 2];
        const uint8_t alpha = layout == PixelLayout::XRGB ? 255 : from[alphaFirst ? 0 : 3];
        to[0] = Multiply(blue, alpha);
        to[1] = Multiply(green, alpha);
        to[2] = Multiply(red, alpha);
        to[3] = alpha;
    }
}

bool LayoutHasAlpha(PixelLayout layout) {
    return layout != PixelLayout::BGRX && layout != PixelLayout::XRGB;
}

}  // namespace

Image::Image(std::shared_ptr<uint8_t[]> pixels, PixelLayout layout, int width, int height, int rowBytes) {
    if (!HasPixels(pixels.get(), width, height, rowBytes)) return;
    for (int y = 0; y < height && layout != PixelLayout::BGRX && layout != PixelLayout::BGRA; ++y) {
        uint8_t* const row = pixels.get() + ptrdiff_t(y) * rowBytes;
        ConvertRow(row, row, layout, width);
    }
    pixels_ = std::move(pixels);
    width_ = width;
    height_ = height;
    rowBytes_ = rowBytes;
    hasAlpha_ = LayoutHasAlpha(layout);
}

Image Image::Copy(const uint8_t* pixels, PixelLayout layout, int width, int height, int rowBytes) {
    if (!HasPixels(pixels, width, height, rowBytes)) return {};
    std::shared_ptr<uint8_t[]> copy(new (std::nothrow) uint8_t[size_t(width) * 4 * size_t(height)]);
    if (!copy) return {};
    for (int y = 0; y < height; ++y) {
        ConvertRow(pixels + ptrdiff_t(y) * rowBytes, copy.get() + ptrdiff_t(y) * width * 4, layout, width);
    }
    return Image(std::move(copy), LayoutHasAlpha(layout) ? PixelLayout::BGRA : PixelLayout::BGRX, width,
                 height, width * 4);
}

Color Image::GetPixel(int x, int y) const {
    if (x < 0 || y < 0 || x >= width_ || y >= height_) return kTransparent;
    const uint8_t* const pixel = GetRow(y) + ptrdiff_t(x) * 4;
    const QRgb color = qUnpremultiply(qRgba(pixel[2], pixel[1], pixel[0], hasAlpha_ ? pixel[3] : 255));
    return {uint8_t(qRed(color)), uint8_t(qGreen(color)), uint8_t(qBlue(color)), uint8_t(qAlpha(color))};
}

Image Image::WithDensity(double density) const {
    Image result = *this;
    if (density > 0) result.density_ = density;
    return result;
}

Image Image::Cropped(int x, int y, int width, int height) const {
    const Rect part = Rect{double(x), double(y), double(width), double(height)}.Intersected(
        {0, 0, double(width_), double(height_)});
    if (part.IsEmpty()) return {};
    Image result = *this;
    result.pixels_ = {pixels_, pixels_.get() + ptrdiff_t(part.y) * rowBytes_ + ptrdiff_t(part.x) * 4};
    result.width_ = int(part.width);
    result.height_ = int(part.height);
    return result;
}

Image Image::Scaled(int width, int height) const {
    if (!pixels_ || width <= 0 || height <= 0) return {};
    return FromQImage(
        ShareAsQImage(*this).scaled(width, height, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
}

Image FromQImage(QImage image) {
    const bool hasAlpha = image.hasAlphaChannel();
    const QImage::Format format = hasAlpha ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32;
    if (image.format() != format) image = std::move(image).convertToFormat(format);
    if (image.isNull()) return {};
    auto owner = std::make_shared<QImage>(std::move(image));
    std::shared_ptr<uint8_t[]> pixels(owner, owner->bits());
    return Image(std::move(pixels), hasAlpha ? PixelLayout::BGRA : PixelLayout::BGRX, owner->width(),
                 owner->height(), int(owner->bytesPerLine()))
        .WithDensity(owner->devicePixelRatio());
}

}  // namespace platform
