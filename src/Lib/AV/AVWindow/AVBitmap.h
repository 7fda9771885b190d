// The pixels that a surface shows: a decoded frame in packed 4:2:2, or an overlay that a view draws.
#pragma once

#include "platform/gl/Layer.h"
#include "platform/graphics/Canvas.h"

#include <atomic>
#include <memory>

namespace av {

/// Whoever changes a bitmap that is displayed holds a window access meanwhile.
class AVBitmap {
public:
    enum class Format {
        kYCbCr422,  // bytes Cb Y Cr Y
        kRGBA,      // bytes B G R A, premultiplied
    };

    explicit AVBitmap(Format format) : format_(format) {}
    AVBitmap(const AVBitmap&) = delete;

    /// A line step of 2 shows every second row: one field. The pixels stay if the size does, else they are
    /// black or transparent. False, and the bitmap empty, when a size is below 1 or external storage too
    /// small.
    bool Resize(int32_t width, int32_t height, int32_t lineStep = 1);
    /// The pixels lie in somebody else's memory from now on; Resize follows.
    void SetStorage(std::shared_ptr<uint8_t[]> memory, size_t size, int32_t rowBytes);
    /// The bitmap stands for a GL texture of the window's context.
    void SetExternalTexture(uint32_t target, uint32_t name, int32_t width, int32_t height);
    /// After writing into the pixels: the next frame reads them anew.
    void FlushPixels();
    /// An empty bitmap with the same format, color code and external storage.
    std::shared_ptr<AVBitmap> CloneEmpty() const;
    std::shared_ptr<AVBitmap> Clone() const;
    void Clear();

    bool IsRGBA() const { return format_ == Format::kRGBA; }
    int32_t GetWidth() const { return width_; }
    int32_t GetHeight() const { return height_; }
    platform::Rect GetBounds() const { return {0, 0, double(width_), double(height_)}; }
    int32_t GetRowBytes() const { return rowBytes_; }
    uint8_t* GetPixels() const { return pixels_.get(); }
    /// 17 is BT.709, 18 full-range BT.601, 19 full-range BT.709, anything else BT.601.
    void SetColorCode(int32_t code) { colorCode_ = code; }
    platform::ColorDescription GetColorDescription() const;

    /// For RGBA bitmaps that aren't empty. FlushPixels follows the drawing.
    platform::Canvas BeginDrawing();
    void DrawImage(const platform::Image& image);

    /// Those of the pixels that lie in the rectangle, shared with the bitmap.
    platform::Layer MakeLayer(const platform::Rect& source) const;

    // Surfaces count themselves.
    void AddDisplayUser() { ++displayUsers_; }
    void RemoveDisplayUser() { --displayUsers_; }
    bool IsDisplayed() const { return displayUsers_ > 0; }

private:
    int32_t GetBytesPerPixel() const { return IsRGBA() ? 4 : 2; }

    const Format format_;
    std::shared_ptr<uint8_t[]> pixels_;
    std::optional<size_t> externalSize_;
    int32_t width_ = 0, height_ = 0, rowBytes_ = 0;
    int32_t lineStep_ = 1;
    int32_t colorCode_ = 0;
    uint32_t revision_ = 0;
    platform::ExternalTexture texture_;
    std::atomic<int32_t> displayUsers_ = 0;
};

}  // namespace av
