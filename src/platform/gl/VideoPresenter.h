// Shows a frame with whatever lies over it in a part of a view: with GL where there is some, else in
// software.
//
//     VideoPresenter presenter(view);
//     presenter.SetBounds({0, 0, 640, 360});
//     presenter.Show({{.frame = frame, .target = {0, 0, 640, 360}}, {.image = subtitle, .target = place}});
#pragma once

#include "platform/codecs/Scaler.h"
#include "platform/gl/Layer.h"

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace platform {

class GLContext;
class GLRenderer;
class VideoView;
class View;

/// Made on the main thread, used on any.
class VideoPresenter {
public:
    enum class Mode { kAutomatic, kSoftware };

    explicit VideoPresenter(View& host, Mode mode = Mode::kAutomatic);
    ~VideoPresenter();

    bool UsesGL() const { return context_ != nullptr; }
    /// In the host's coordinates; empty bounds hide it. The layers on show are stretched along.
    void SetBounds(const Rect& bounds);
    /// Rear to front over black, in points from the top left of the bounds. They are drawn before this
    /// returns, unless on the main thread, which never waits for it; and held to be drawn again when the
    /// window needs it. In software, edge fades and external textures are left out.
    void Show(std::vector<Layer> layers);

private:
    void DrawRequested(const std::stop_token& stop);
    void DrawWithGL(const std::vector<Layer>& layers);
    void DrawInSoftware(const std::vector<Layer>& layers);
    Image ConvertFrame(const Layer& layer, double density);

    /// Shared with the view's call, which may come late.
    struct Requests {
        std::mutex mutex;
        std::condition_variable_any changed;
        uint64_t made = 0, done = 0;

        void Make() {
            const std::lock_guard lock(mutex);
            ++made;
            changed.notify_all();
        }
    };
    const std::shared_ptr<Requests> requests_ = std::make_shared<Requests>();
    Size size_;  // this and the layers under the requests' mutex
    std::vector<Layer> layers_;
    // The thread's own:
    Scaler scaler_{ScaleQuality::Best};  // the others are up to three levels too dark
    std::unique_ptr<GLContext> context_;
    std::unique_ptr<GLRenderer> renderer_;
    std::unique_ptr<VideoView> view_;
    std::jthread thread_;
};

}  // namespace platform
