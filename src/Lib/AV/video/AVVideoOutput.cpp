/*
 * Two ways to bring decoded pictures into a window, and the choice between them. With a GL
 * context, each bitmap is set on a surface inside a window access. Otherwise the output keeps the
 * last bitmap and the overlays itself, and gives both to a presenter as layers whenever the
 * picture, the overlays or the placement change. Pictures and control calls can come from
 * different threads, so the software output guards what it draws from with one mutex.
 */
#include "Lib/AV/video/AVVideoOutput.h"

#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/video/AVImageBuffer.h"
#include "platform/base/MainLoop.h"
#include "platform/base/Threads.h"
#include "platform/gl/VideoPresenter.h"

#include <utility>

namespace av {
namespace {

using platform::Rect;

/// Hands each frame's bitmap to a surface beneath the overlays.
class COpenGLVideoOutput : public AVVideoOutput {
public:
    explicit COpenGLVideoOutput(std::shared_ptr<AVWindow> window)
        : window_(std::move(window)),
          videoLayer_(AVSurface::Create(window_, "pgv")),
          pictureLayer_(AVSurface::Create(window_, "piv")) {
        // Two layers keep two kinds of hiding apart: Stop hides the outer one, SetPictureHidden
        // the inner, so the end of a hold doesn't undo a stop.
        pictureLayer_->SetExtentTracking(true);
        videoLayer_->AddSubsurface(pictureLayer_);
        window_->GetSurface()->AddSubsurface(videoLayer_);
    }
    // The window is shared and may outlive this output, so the layer that was added to its surface
    // has to be taken out again.
    ~COpenGLVideoOutput() override { window_->GetSurface()->RemoveSubsurface(videoLayer_); }

    void Stop() override {
        isStopped_ = true;
        videoLayer_->Hide();
    }

    void SetPort(platform::View* port) override { window_->SetWindowPort(port); }
    platform::View* GetPort() const override { return window_->GetWindowPort(); }

    void SetBounds(const Rect& bounds) override {
        const std::lock_guard lock(mutex_);
        // Unchanged bounds end here, without a window access.
        if (std::exchange(bounds_, bounds) == bounds) return;
        // One access around both, so that no frame has the new size of only one.
        const StAVWindowAccess access(window_, kAVAccessDrawNow);
        pictureLayer_->SetFrame(Rect::At({}, bounds.GetSize()));
        window_->SetBounds(bounds);
    }
    Rect GetBounds() const override {
        const std::lock_guard lock(mutex_);
        return bounds_;
    }
    void SetFrozen(bool isFrozen) override { isFrozen ? window_->Freeze() : window_->Thaw(); }
    // The access is opened and closed with nothing in between; that is the whole effect.
    void Synchronize() override { const StAVWindowAccess access(window_); }

    void ShowPicture(const AVFrameVideo& frame, int32_t flags) override {
        window_->SetFrameDuration(double(frame.GetDuration()));
        window_->SetSwapInterval(frame.GetSyncToRefresh());
        const AVImageBuffer* buffer = frame.GetImageBuffer();
        // After a stop, a frame's duration and swap interval still reach the window, but its
        // bitmap doesn't.
        if (!buffer || isStopped_) return;
        const StAVWindowAccess access(window_, flags | kAVAccessChanged);
        pictureLayer_->SetBitmap(buffer->GetBitmap(), buffer->GetVisibleRect());
    }
    void ClearPicture(int32_t flags) override {
        const StAVWindowAccess access(window_, flags);
        window_->SetNeedsClear();
    }
    void SetPictureHidden(bool isHidden) override {
        const StAVWindowAccess access(window_);
        isHidden ? pictureLayer_->Hide() : pictureLayer_->Show();
    }
    void RemovePicture() override { pictureLayer_->SetBitmap(nullptr, {}); }

private:
    const std::shared_ptr<AVWindow> window_;
    const std::shared_ptr<AVSurface> videoLayer_, pictureLayer_;
    std::atomic<bool> isStopped_ = false;
    mutable std::mutex mutex_;
    Rect bounds_;
};

/// Converts and scales each frame on the processor, for the main thread to paint with the window's overlays.
class CQuickTimeVideoOutput : public AVVideoOutput {
public:
    explicit CQuickTimeVideoOutput(std::shared_ptr<AVWindow> window) : window_(std::move(window)) {}
    // Balances the AddDisplayUser of the last bitmap, which would otherwise keep a user after this
    // output has gone.
    ~CQuickTimeVideoOutput() override { Present(nullptr, {}); }

    void Stop() override { overlayTimer_.Stop(); }

    void SetPort(platform::View* port) override {
        const std::lock_guard lock(mutex_);
        // Away from the main thread the call does nothing: the exchange comes second, so port_
        // keeps its value too.
        if (!platform::IsMainThread() || std::exchange(port_, port) == port) return;
        using platform::VideoPresenter;
        presenter_ =
            port ? std::make_unique<VideoPresenter>(*port, VideoPresenter::Mode::kSoftware) : nullptr;
        port ? overlayTimer_.Start(kOverlayInterval, true) : overlayTimer_.Stop();
        // A new presenter has neither bounds nor layers yet. This gives it both, so that the last
        // picture appears without waiting for another frame.
        Place();
    }
    platform::View* GetPort() const override {
        const std::lock_guard lock(mutex_);
        return port_;
    }

    void SetBounds(const Rect& bounds) override {
        window_->SetBounds(bounds);
        const std::lock_guard lock(mutex_);
        if (std::exchange(bounds_, bounds) != bounds) Place();
    }
    Rect GetBounds() const override {
        const std::lock_guard lock(mutex_);
        return bounds_;
    }
    void SetFrozen(bool isFrozen) override { isFrozen_ = isFrozen; }

    void ShowPicture(const AVFrameVideo& frame, int32_t flags) override {
        const AVImageBuffer* buffer = frame.GetImageBuffer();
        // While frozen, ordinary frames are held back, as they carry no flag. A redraw or a
        // free-run frame has one and is shown all the same.
        if (buffer && (!isFrozen_ || flags)) Present(buffer->GetBitmap(), buffer->GetVisibleRect());
    }
    void ClearPicture(int32_t flags) override {
        if (!isFrozen_ || flags) Present(nullptr, {});
    }

private:
    static constexpr double kOverlayInterval = 0.04;

    void UpdateOverlays() {
        std::optional<std::vector<platform::Layer>> overlays = window_->TakeOverlays();
        // No value leaves the present overlays alone, while an empty list removes them.
        if (!overlays) return;
        const std::lock_guard lock(mutex_);
        overlays_ = std::move(*overlays);
        Draw();
    }
    void Present(std::shared_ptr<AVBitmap> bitmap, const Rect& source) {
        const std::lock_guard lock(mutex_);
        // The new bitmap gains its user before the old one loses its own. When the same bitmap
        // comes twice, its users go from 1 to 2 and back, never through 0.
        if (bitmap) bitmap->AddDisplayUser();
        const auto previous = std::exchange(bitmap_, std::move(bitmap));
        source_ = source;
        Draw();
        // Left until after Draw, so that the presenter has its new layers before the old bitmap is
        // given up.
        if (previous) previous->RemoveDisplayUser();
    }
    void Place() {
        if (presenter_) presenter_->SetBounds(bounds_);
        Draw();
    }
    // Takes no lock, and neither does Place: their callers hold the mutex, which isn't recursive,
    // so locking again would hang.
    void Draw() {
        if (!presenter_) return;
        // Without a picture the overlays aren't shown either; they are kept and come back with the
        // next one.
        if (!bitmap_) return presenter_->Show({});
        platform::Layer layer = bitmap_->MakeLayer(source_);
        // Starts at the origin, because Place has already told the presenter where the bounds lie;
        // only the size matters here.
        layer.target = Rect::At({}, bounds_.GetSize());
        std::vector<platform::Layer> layers = {std::move(layer)};
        layers.insert(layers.end(), overlays_.begin(), overlays_.end());
        presenter_->Show(std::move(layers));
    }

    const std::shared_ptr<AVWindow> window_;
    platform::Timer overlayTimer_{[this] { UpdateOverlays(); }};
    std::atomic<bool> isFrozen_ = false;
    mutable std::mutex mutex_;
    platform::View* port_ = nullptr;
    std::unique_ptr<platform::VideoPresenter> presenter_;
    Rect bounds_, source_;
    std::shared_ptr<AVBitmap> bitmap_;
    std::vector<platform::Layer> overlays_;
};

}  // namespace

TCounted<AVVideoOutput> AVImageBufferContext::CreateVideoOutput(bool forceSoftware) const {
    if (!window_) return nullptr;
    // The software output also steps in when there is no GL context, whether or not it was asked
    // for.
    if (forceSoftware || !HasGLContext()) return MakeCounted<CQuickTimeVideoOutput>(window_);
    return MakeCounted<COpenGLVideoOutput>(window_);
}

void AVImageBufferContext::EnableContexts() const {
    if (window_) window_->EnableContexts();
}

void AVImageBufferContext::DisableContexts() const {
    if (window_) window_->DisableContexts();
}

}  // namespace av
