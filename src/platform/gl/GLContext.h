// An OpenGL 2.1 compatibility context that any thread may use, one at a time.
#pragma once

#include "platform/gl/OpenGL.h"
#include "platform/graphics/Image.h"

#include <memory>

namespace platform {

class VideoView;

class GLContext {
public:
    /// The first context takes some tenths of a second, in which its driver is loaded. Any thread can do that
    /// before the main thread needs one.
    static void LoadDriver();
    /// Main thread. Null where there is no GL, or none that can draw video.
    static std::unique_ptr<GLContext> Create();
    ~GLContext();

    /// Recursive. The outermost lock makes the context current, on its view if that can be seen; the
    /// outermost unlock releases it. Meanwhile the view keeps its size.
    void lock();
    void unlock();

    /// Takes effect with the next outermost lock. Null for none.
    void SetView(const VideoView* view);

    // Under the lock:
    bool IsCurrent() const;
    Size GetDrawableSize() const;  // in points; empty when there is nothing to draw into
    double GetDensity() const;
    int GetMaxTextureSize() const;
    /// Whether swaps wait for the screen's refresh. Wayland never tears, and needs none of it.
    void SetSwapInterval(bool waitsForRefresh);
    void SwapBuffers();

private:
    struct Implementation;
    explicit GLContext(std::shared_ptr<Implementation> implementation);
    std::shared_ptr<Implementation> implementation_;
};

}  // namespace platform
