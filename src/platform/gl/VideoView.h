// The place in a window where video appears. With GL it is a native child window, so that any thread can draw
// into it while the main thread is busy; no view can lie over it. Mouse events go to the views beneath.
#pragma once

#include "platform/graphics/Image.h"

#include <functional>
#include <memory>

namespace platform {

class View;
struct VideoSurface;  // QtVideoSurface.h

/// Made on the main thread; everything else, destruction too, works on any thread. It follows its host as
/// that moves, hides and shows, and may outlive it.
class VideoView {
public:
    enum class Mode {
        kGL,      // the drawable of a GLContext
        kImages,  // painted by the main thread
    };

    /// The main loop calls `needsDrawing` after the view has appeared, changed its size or lost its content;
    /// once more, perhaps, when another thread has destroyed the view.
    VideoView(View& host, Mode mode, std::function<void()> needsDrawing);
    ~VideoView();
    VideoView(const VideoView&) = delete;

    /// In the host's coordinates. Nothing shows while they are empty, as they are at first.
    void SetBounds(const Rect& bounds);
    Size GetSize() const;       // in points; empty while it can't be seen
    double GetDensity() const;  // pixels for each point

    /// For kImages: stretches the image over the view. No image is black.
    void ShowImage(Image image);

private:
    friend class GLContext;
    class Follower;
    std::shared_ptr<VideoSurface> surface_;
    std::shared_ptr<Follower> follower_;
};

}  // namespace platform
