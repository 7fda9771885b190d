// Pictures in memory: 32 bits a pixel, reference-counted, unchangeable once made, safe to pass between
// threads.
#pragma once

#include "platform/graphics/Geometry.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform {

/// Bytes of a pixel in memory order. BGRA is premultiplied, ARGB and RGBA are straight; X is ignored.
enum class PixelLayout { BGRX, BGRA, XRGB, ARGB, RGBA };

class Image {
public:
    Image() = default;  // no picture
    /// Takes over the owned block; layouts other than BGRX and BGRA are converted in place. No picture when
    /// the sizes aren't positive or the rows too short.
    Image(std::shared_ptr<uint8_t[]> pixels, PixelLayout layout, int width, int height, int rowBytes);
    /// A copy of foreign memory.
    static Image Copy(const uint8_t* pixels, PixelLayout layout, int width, int height, int rowBytes);

    explicit operator bool() const { return pixels_ != nullptr; }
    int GetWidth() const { return width_; }
    int GetHeight() const { return height_; }
    int GetRowBytes() const { return rowBytes_; }
    bool HasAlpha() const { return hasAlpha_; }
    /// BGRA, premultiplied, or BGRX when it has no alpha.
    const uint8_t* GetRow(int y) const { return pixels_.get() + ptrdiff_t(y) * rowBytes_; }
    /// With straight alpha; transparent outside the picture.
    Color GetPixel(int x, int y) const;
    /// The same pixels in memory, not just equal ones.
    bool operator==(const Image&) const = default;

    /// Pixels for each point; 1 unless the picture was made for a denser screen.
    double GetDensity() const { return density_; }
    Size GetSize() const { return {width_ / density_, height_ / density_}; }  // in points
    Image WithDensity(double density) const;

    /// Smoothly, to a size in pixels with the density 1.
    Image Scaled(int width, int height) const;
    /// Those of the pixels that lie inside the picture, shared with it; no picture when there are none.
    Image Cropped(int x, int y, int width, int height) const;

private:
    std::shared_ptr<uint8_t[]> pixels_;
    int width_ = 0, height_ = 0, rowBytes_ = 0;
    bool hasAlpha_ = false;
    double density_ = 1;
};

}  // namespace platform
