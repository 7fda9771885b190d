// Puts decoded frames on the screen: into the video window with GL, else in software.
#pragma once

#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/core/frames/AVFrameVideo.h"

namespace av {

/// Frames come on the display's thread, the port on the main thread, the rest on any. Flags are
/// AVAccessFlags.
class AVVideoOutput : public virtual CCountedObject {
public:
    /// Shows nothing from now on.
    virtual void Stop() {}
    virtual void SetPort(platform::View* port) = 0;
    virtual platform::View* GetPort() const = 0;
    /// In the port. Frames are stretched over them.
    virtual void SetBounds(const platform::Rect& bounds) = 0;
    virtual platform::Rect GetBounds() const = 0;
    /// While frozen, only what is flushed gets to the screen.
    virtual void SetFrozen(bool /*isFrozen*/) {}
    /// Lets the window draw what it couldn't at its last refresh.
    virtual void Synchronize() {}

    virtual void ShowPicture(const AVFrameVideo& frame, int32_t flags) = 0;
    virtual void ClearPicture(int32_t flags) = 0;
    virtual void SetPictureHidden(bool /*isHidden*/) {}
    virtual void RemovePicture() {}
};

/// A pipeline's way to the window of its host, which may have none.
class AVImageBufferContext {
public:
    explicit AVImageBufferContext(std::shared_ptr<AVWindow> window) : window_(std::move(window)) {}

    /// None without a window.
    TCounted<AVVideoOutput> CreateVideoOutput(bool forceSoftware = false) const;
    bool HasGLContext() const { return window_ && window_->HasGLContext(); }
    void EnableContexts() const;
    void DisableContexts() const;

private:
    const std::shared_ptr<AVWindow> window_;
};

}  // namespace av
