// What a video view shares with the threads that draw into it; for this folder only.
#pragma once

#include "platform/graphics/Geometry.h"

#include <functional>
#include <mutex>

class QSurfaceFormat;
class QWindow;

namespace platform {

struct VideoSurface {
    /// Held by a context while it is current here, and by the main thread while it changes the window.
    std::recursive_mutex mutex;
    QWindow* window = nullptr;  // null while it can't be drawn into
    Size size;
    double density = 1;
    std::function<void()> afterNextSwap;  // for the main loop
};

QSurfaceFormat GetVideoSurfaceFormat();

}  // namespace platform
