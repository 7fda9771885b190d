/*
 * Sizes the bitmap of a decoded frame, hands the buffer back to its owner when the frame lets go,
 * and renders snapshots. Once AttachExternalStorage has set a row count, Allocate uses that
 * instead of the picture's own. Whoever writes pixels must finish with UpdateTexture, as
 * BlendFields does.
 */
#include "Lib/AV/video/AVImageBuffer.h"

#include "Lib/AV/core/picture/CQT422ToARGBConverter.h"
#include "media/PictureConversion.h"

#include <cmath>

namespace av {

bool AVImageBuffer::Allocate(const AVPictureInfo& info) {
    // After a flush the window still shows its last picture, and must be able to draw it again.
    if (bitmap_->IsDisplayed()) bitmap_ = bitmap_->CloneEmpty();
    info_ = info;
    const int32_t lineStep =
        GetDeinterlaceMode(info.outputMode, info.width, info.height) == kDeinterlaceByOneField ? 2 : 1;
    if (externalRows_) return bitmap_->Resize(info.width, *externalRows_, lineStep);
    return info.width > 0 && info.height > 0 &&
           bitmap_->Resize(info.GetRowLength(0), info.GetRows(0), lineStep);
}

void AVImageBuffer::AttachExternalStorage(std::shared_ptr<uint8_t[]> pixels, int32_t rowBytes, int32_t rows) {
    // Negative sizes become 0 before the cast, which would make them huge; multiplying as size_t
    // avoids 32-bit overflow.
    bitmap_->SetStorage(std::move(pixels), size_t(std::max(rowBytes, 0)) * size_t(std::max(rows, 0)),
                        rowBytes);
    externalRows_ = rows;
}

void AVImageBuffer::Recycle() {
    // The exchange lets one of several callers through, so a buffer goes back once. It is free
    // before the owner hears of it, because a pool then wakes its waiters and they look for a free
    // one.
    if (state_.exchange(State::kFree) == State::kFree) return;
    if (const auto owner = owner_.lock()) owner->ReturnBuffer(*this);
}

void AVImageBuffer::BlendFields() {
    BlendDeinterlace2vuy(GetBaseAddress(), std::min(info_.GetActiveWidth(), bitmap_->GetWidth()),
                         std::min(info_.GetActiveHeight(), bitmap_->GetHeight()), GetRowBytes());
    UpdateTexture();
}

platform::Rect AVImageBuffer::GetVisibleRect() const {
    const MDVisibleRect visible = info_.GetVisibleRect();
    return {double(visible.x), double(visible.y), double(visible.width), double(visible.height)};
}

platform::Image CreatePictureSnapshot(const AVFrameVideo& frame) {
    constexpr double kMaxStretch = 8;
    const AVImageBuffer* buffer = frame.GetImageBuffer();
    if (!buffer) return {};
    const platform::Rect visible = buffer->GetVisibleRect();
    const double pixelRatio =
        std::clamp(buffer->GetPictureInfo().pelAspectRatio, 1 / kMaxStretch, kMaxStretch);
    // A visible width of 1440 with a ratio of 0.75 gives 1920; the height stays.
    const int32_t width = int32_t(std::lround(visible.width / pixelRatio)), height = int32_t(visible.height);
    if (width < 1 || height < 1) return {};

    const auto pixels = std::make_shared<uint8_t[]>(size_t(width) * size_t(height) * 4);
    MDPlaneLayout source = {buffer->GetPictureInfo(), {buffer->GetBitmap()->GetPixels()}};
    // Counted in pixels, and packed 4:2:2 has two bytes for each.
    source.rowLength = buffer->GetRowBytes() / 2;
    MDPlaneLayout destination;
    destination.format = kMDFormatXRGB32;
    destination.planes[0] = pixels.get();
    CQT422ToARGBConverter(width, height)
        .Convert(source, destination, buffer->GetBitmap()->GetColorDescription());
    return platform::Image(pixels, platform::PixelLayout::XRGB, width, height, width * 4);
}

}  // namespace av
