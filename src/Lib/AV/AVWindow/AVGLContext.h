// The GL context of a video window, with the child window that it draws into and its renderer.
#pragma once

#include "platform/gl/GLRenderer.h"
#include "platform/graphics/Geometry.h"

#include <atomic>
#include <functional>
#include <memory>

namespace platform {
class VideoView;
class View;
}  // namespace platform

namespace av {

class AVGLContext {
public:
    /// Main thread. Null where there is no GL that can draw video.
    static std::shared_ptr<AVGLContext> Create();
    explicit AVGLContext(std::unique_ptr<platform::GLContext> context);
    ~AVGLContext();

    // The window calls these under its own lock.
    /// Main thread. Puts the drawable into a view, or with null takes it away.
    void SetDrawable(platform::View* port, std::function<void()> needsDrawing);
    bool HasDrawable() const { return view_ != nullptr; }
    /// Places the drawable, in the coordinates of its view.
    void UpdateViewport(const platform::Rect& bounds);
    double GetDensity() const { return density_; }  // of the last frame

    void EnableDrawing() { isDrawingEnabled_ = true; }
    void DisableDrawing() { isDrawingEnabled_ = false; }
    bool IsDrawingEnabled() const { return isDrawingEnabled_; }
    void SetSwapInterval(bool waitsForRefresh) { waitsForRefresh_ = waitsForRefresh; }

    // Under a StAVGLContextLock:
    /// Draws, and keeps the GLSL programs.
    platform::GLRenderer& GetRenderer() { return renderer_; }
    /// Puts what was drawn on the screen.
    void FlushDrawing();

private:
    friend class StAVGLContextLock;

    std::unique_ptr<platform::GLContext> context_;
    platform::GLRenderer renderer_;
    std::unique_ptr<platform::VideoView> view_;
    std::atomic<bool> isDrawingEnabled_ = true;
    std::atomic<bool> waitsForRefresh_ = false;
    std::atomic<double> density_ = 1;
};

/// Locks a context and makes it current on this thread. Nests.
class StAVGLContextLock {
public:
    explicit StAVGLContextLock(AVGLContext& context);
    ~StAVGLContextLock();
    StAVGLContextLock(const StAVGLContextLock&) = delete;

    bool IsCurrent() const;
    bool CanDraw() const { return IsCurrent() && context_.IsDrawingEnabled(); }

private:
    AVGLContext& context_;
};

}  // namespace av
