// The memory of one decoded frame, in packed 4:2:2: a decoder writes it, and a surface shows it as its
// bitmap.
#pragma once

#include "Lib/AV/AVWindow/AVBitmap.h"
#include "Lib/AV/core/frames/AVFrameVideo.h"
#include "Lib/AV/mpegvideo/engine/MDEmitter.h"

namespace av {

class AVImageBufferOwner {
public:
    virtual ~AVImageBufferOwner() = default;
    /// On whichever thread lets go of the buffer's frame.
    virtual void ReturnBuffer(AVImageBuffer& buffer) = 0;
};

/// Free, then in use by a decoder, delivered with its frame, held by the display, and with the end of the
/// frame free again. It may outlive its owner.
class AVImageBuffer : public MDOTFBuffer, public AVDecodedPicture {
public:
    explicit AVImageBuffer(std::weak_ptr<AVImageBufferOwner> owner) : owner_(std::move(owner)) {}

    /// Takes the description and makes room for such a picture; false when that can't be. In the deinterlace
    /// mode that drops a field, every second row is shown.
    bool Allocate(const AVPictureInfo& info);
    /// Before Allocate: the pixels lie in somebody else's memory.
    void AttachExternalStorage(std::shared_ptr<uint8_t[]> pixels, int32_t rowBytes, int32_t rows);
    void Recycle();

    uint8_t* GetBaseAddress() override { return bitmap_->GetPixels(); }
    int32_t GetRowBytes() const { return bitmap_->GetRowBytes(); }
    const std::shared_ptr<AVBitmap>& GetBitmap() const { return bitmap_; }
    /// After writing into the pixels.
    void UpdateTexture() { bitmap_->FlushPixels(); }
    /// Averages each row with its neighbour of the other field, in place.
    void BlendFields();
    /// The part of the bitmap that is seen.
    platform::Rect GetVisibleRect() const;

    const AVPictureInfo& GetPictureInfo() const override { return info_; }
    void SetVideoSettings(const AVVideoSettings& settings) { info_.outputMode = settings; }
    const MDPictureInfo& GetTiming() const { return timing_; }
    void SetTiming(const MDPictureInfo& timing) { timing_ = timing; }
    void SetTag(AVColorSpace colorSpace) override { bitmap_->SetColorCode(colorSpace); }

    void MarkInUse() { state_ = State::kInUse; }
    void SetDelivered() { state_ = State::kDelivered; }
    void SetHeld() { state_ = State::kHeld; }
    bool IsInUse() const { return state_ >= State::kInUse; }
    bool IsDelivered() const { return state_ >= State::kDelivered; }
    bool IsHeld() const { return state_ == State::kHeld; }

private:
    enum class State { kFree, kInUse, kDelivered, kHeld };

    void OnFrameReleased() override { Recycle(); }

    const std::weak_ptr<AVImageBufferOwner> owner_;
    std::shared_ptr<AVBitmap> bitmap_ = std::make_shared<AVBitmap>(AVBitmap::Format::kYCbCr422);
    std::optional<int32_t> externalRows_;
    AVPictureInfo info_;
    MDPictureInfo timing_;
    std::atomic<State> state_ = State::kFree;
};

/// The deinterlace modes of AVVideoSettings, beside kDeinterlaceByWeave.
constexpr int32_t kDeinterlaceOff = 1, kDeinterlaceByOneField = 2, kDeinterlaceByCheapBlend = 3,
                  kDeinterlaceByBlend = 4;

inline int32_t GetDeinterlaceMode(AVVideoSettings settings, int32_t width, int32_t height) {
    return settings.KindFor(width, height);
}

/// The frame's picture with square pixels; none when it carries none.
platform::Image CreatePictureSnapshot(const AVFrameVideo& frame);

}  // namespace av
