#include "Lib/AV/AVWindow/AVBitmap.h"

#include "core/Errors.h"
#include "media/PictureConversion.h"

#include <cmath>
#include <cstring>

namespace av {
namespace {

constexpr int32_t kMaxSide = 16384;

/// Aligned, and with room behind the last row, for vector code.
std::shared_ptr<uint8_t[]> AllocatePixels(size_t size) {
    constexpr size_t kAlignment = 64, kSpareBytes = 1280;
    size_t space = size + kSpareBytes + kAlignment;
    const auto block = std::make_shared<uint8_t[]>(space);
    void* start = block.get();
    return {block, static_cast<uint8_t*>(std::align(kAlignment, size, start, space))};
}

}  // namespace

bool AVBitmap::Resize(int32_t width, int32_t height, int32_t lineStep) {
    const bool isSameSize = width == width_ && height == height_ && pixels_;
    width_ = height_ = 0;
    if (!isSameSize && !externalSize_) pixels_ = nullptr;
    if (std::min({width, height, lineStep}) < 1 || std::max(width, height) > kMaxSide) return false;

    const int32_t neededBytes = (IsRGBA() ? width : (width + 1) & ~1) * GetBytesPerPixel();
    if (externalSize_ && (rowBytes_ < neededBytes || *externalSize_ < size_t(height) * size_t(rowBytes_)))
        return false;
    const bool isNew = !pixels_;
    if (isNew) {
        rowBytes_ = neededBytes;
        pixels_ = AllocatePixels(size_t(height) * size_t(rowBytes_));
    }
    width_ = width;
    height_ = height;
    lineStep_ = lineStep;
    if (isNew && !IsRGBA()) Clear();
    FlushPixels();
    return true;
}

void AVBitmap::SetStorage(std::shared_ptr<uint8_t[]> memory, size_t size, int32_t rowBytes) {
    externalSize_ = memory ? size : 0;
    pixels_ = std::move(memory);
    rowBytes_ = rowBytes;
    width_ = height_ = 0;
}

void AVBitmap::SetExternalTexture(uint32_t target, uint32_t name, int32_t width, int32_t height) {
    SetStorage(nullptr, 0, 0);
    texture_ = {target, name, width, height};
    width_ = width;
    height_ = height;
}

void AVBitmap::FlushPixels() {
    static std::atomic<uint32_t> lastRevision =
        0;  // of all: external storage passes from one bitmap to another
    revision_ = ++lastRevision;
}

platform::ColorDescription AVBitmap::GetColorDescription() const {
    constexpr uint8_t kBT709 = 1, kBT601 = 6;
    return {.matrix = colorCode_ == 17 || colorCode_ == 19 ? kBT709 : kBT601,
            .fullRange = colorCode_ == 18 || colorCode_ == 19};
}

std::shared_ptr<AVBitmap> AVBitmap::CloneEmpty() const {
    auto clone = std::make_shared<AVBitmap>(format_);
    clone->colorCode_ = colorCode_;
    if (externalSize_) clone->SetStorage(pixels_, *externalSize_, rowBytes_);
    return clone;
}

std::shared_ptr<AVBitmap> AVBitmap::Clone() const {
    auto clone = std::make_shared<AVBitmap>(format_);
    clone->colorCode_ = colorCode_;
    if (!pixels_ || !clone->Resize(width_, height_, lineStep_)) ThrowLException(kErrBadParameter);
    CopyPlaneRows(GetPixels(), clone->GetPixels(), size_t(clone->rowBytes_), height_, rowBytes_,
                  clone->rowBytes_);
    return clone;
}

void AVBitmap::Clear() {
    FillBlackPixels({GetPixels(), size_t(height_) * size_t(rowBytes_)},
                    IsRGBA() ? FourCC("BGRA") : FourCC("2vuy"));
    FlushPixels();
}

platform::Canvas AVBitmap::BeginDrawing() {
    if (!IsRGBA() || !pixels_) ThrowLException(kErrBadParameter);
    return platform::Canvas(GetPixels(), platform::PixelLayout::BGRA, width_, height_, rowBytes_);
}

void AVBitmap::DrawImage(const platform::Image& image) {
    Clear();
    BeginDrawing().DrawImage(image, GetBounds());
}

platform::Layer AVBitmap::MakeLayer(const platform::Rect& source) const {
    if (!pixels_) return {.texture = texture_};
    const platform::Rect area = source.Intersected(GetBounds());
    // A pair of pixels shares its chroma, and a field keeps to its own rows.
    const int32_t left = IsRGBA() ? int32_t(area.x) : int32_t(area.x) & ~1;
    const int32_t top = int32_t(area.y) / lineStep_;
    const int32_t width = int32_t(std::ceil(area.GetRight())) - left;
    const int32_t height = int32_t(std::ceil(area.GetBottom())) / lineStep_ - top;
    if (width < 1 || height < 1) return {};

    const int32_t rowBytes = rowBytes_ * lineStep_;
    const std::shared_ptr<uint8_t[]> origin(
        pixels_, GetPixels() + ptrdiff_t(top) * rowBytes + left * GetBytesPerPixel());
    platform::Layer layer = {.revision = revision_};
    if (IsRGBA()) {
        layer.image = platform::Image(origin, platform::PixelLayout::BGRA, width, height, rowBytes);
    } else {
        layer.frame =
            platform::VideoFrame::Share(platform::PixelFormat::UYVY, width, height, origin, rowBytes);
        layer.frame.color = GetColorDescription();
    }
    return layer;
}

}  // namespace av
