// The video window of a player: the video and its overlay views, drawn with GL into a part of a view.
//
// Any thread changes surfaces and bitmaps inside a StAVWindowAccess and asks for a redraw. No frame is drawn
// while an access is open; the display link draws it at the next refresh, unless the access asks for it at
// once.
#pragma once

#include "Lib/AV/AVWindow/AVDevice.h"
#include "core/Status.h"
#include "platform/graphics/Geometry.h"

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace platform {
class EventHandler;
struct Layer;
}  // namespace platform

namespace av {

class AVBitmap;
class AVGLContext;
class AVRootView;
class AVSurface;
class AVSurfaceObserver;
class AVView;
struct AVWindowState;

enum AVAccessFlags : int32_t {
    kAVAccessFlush = 0x01,        // the last one to leave draws the pending frame, even in a frozen window
    kAVAccessFinish = 0x02,       // and waits until it is on screen
    kAVAccessDropRequest = 0x04,  // forgets a pending redraw at its beginning
    kAVAccessChanged = 0x08,      // asks for a redraw at its end
    kAVAccessExclusive = 0x10,  // first waits for the accesses of other threads, and draws the pending frame
    kAVAccessDrawNow = kAVAccessFlush | kAVAccessFinish,
};

class AVWindow : public std::enable_shared_from_this<AVWindow> {
    struct Private {};

public:
    /// Main thread. Without GL every operation works, and nothing is drawn.
    static std::shared_ptr<AVWindow> Create(const AVDeviceList& displays, bool useOpenGL);
    AVWindow(Private, bool useOpenGL);
    ~AVWindow();

    /// The view that the video appears in, or null. Does nothing off the main thread.
    void SetWindowPort(platform::View* port);
    platform::View* GetWindowPort() const;
    /// The view that global coordinates and the mouse are measured against. Main thread, too.
    void SetTrackingPort(platform::View* port);
    /// In the port's coordinates; nothing shows while they are empty.
    void SetBounds(const platform::Rect& bounds);
    platform::Rect GetBounds() const;
    platform::Rect GetGlobalFrame() const;  // empty off the main thread
    /// The first display gives the refresh rate. Main thread.
    void SetDisplays(const AVDeviceList& displays);
    AVDeviceList GetDisplays() const;
    /// Shows or hides the overlay views.
    void SetActive(bool isActive);
    /// Points for each of the units in which views draw: the window is always 5,760 of those high.
    double GetContentScale() const;
    double GetDensity() const;  // pixels for each point
    void SetClientValue(int32_t value) { clientValue_ = value; }
    int32_t GetClientValue() const { return clientValue_; }

    bool HasGLContext() const { return GetGLContext() != nullptr; }
    std::shared_ptr<AVGLContext> GetGLContext() const;
    void SetGLContext(std::shared_ptr<AVGLContext> context);  // main thread
    void EnableContexts();
    void DisableContexts();
    void SetSwapInterval(bool waitsForRefresh);
    /// Of the video, in ticks. Once there is video, each refresh waits for its frame.
    void SetFrameDuration(double duration);

    const std::shared_ptr<AVRootView>& GetRootView() const { return rootView_; }
    const std::shared_ptr<AVSurface>& GetSurface() const;  // the root view's
    /// A picture of the application's resources; an empty bitmap when there is none.
    std::shared_ptr<AVBitmap> GetImageBitmap(const std::string& name);
    void AddSurfaceObserver(AVSurfaceObserver& observer);
    void RemoveSurfaceObserver(AVSurfaceObserver& observer);
    void DumpLayers() const;  // to standard output

    // Input for the views, on the main thread; points count from the top left of the bounds.
    bool HandleMouseDown(platform::Point point);
    void HandleMouseMoved(platform::Point point);
    OSStatus HandleCommand(uint32_t command);
    OSStatus HandleCommandStatus(uint32_t command);
    bool HandleKey(bool isDown, uint32_t key);
    std::weak_ptr<AVView> GetMouseView() const { return mouseView_; }
    void SetMouseView(std::weak_ptr<AVView> view) { mouseView_ = std::move(view); }
    /// Waits for the mouse to move or to be released, and answers whether it is still down.
    bool TrackMouse(platform::Point& inTrackingPort);

    void BeginAccess(int32_t flags);
    void EndAccess(int32_t flags);
    void SetNeedsDisplay();
    void SetNeedsClear();
    /// Without GL the window draws nothing: whoever shows the video asks now and then for what lies over it.
    /// None while that is as it was.
    std::optional<std::vector<platform::Layer>> TakeOverlays();
    /// While frozen, only frames that are flushed are drawn.
    void Freeze();
    void Thaw();
    /// Nest. The last one to resume draws the pending frame.
    void SuspendDrawing();
    void ResumeDrawing();
    /// In between, the view's PrepareContent is called every 20 ms on the main thread, and the tree redrawn.
    void StartAnimating(const std::shared_ptr<AVView>& view);
    void StopAnimating(const AVView& view);

    const std::shared_ptr<AVWindowState>& GetState() const { return state_; }

private:
    using WindowLock = std::unique_lock<std::recursive_mutex>;
    [[nodiscard]] WindowLock Lock() const;

    void AttachDrawable();
    void OnDisplayReconfigured(platform::DisplayID display, bool isAdded);
    bool RedrawIfHandled(bool isHandled);

    // AVWindowRedraw.cpp
    void SetUpDisplayLink(const AVDeviceList& displays);
    void DisplayLinkFired(platform::DisplayLink::Time nextRefresh, const std::stop_token& stop);
    void WaitForAccesses(WindowLock& lock);
    void DisplayIfNeeded(int32_t flags, WindowLock* releasedForSwap = nullptr);
    bool DrawFrame(AVGLContext& context, bool isClear);
    void ScheduleAnimation();
    void Animate();

    const std::shared_ptr<AVWindowState> state_;
    std::shared_ptr<AVRootView> rootView_;
    std::atomic<int32_t> clientValue_ = 0;

    // Under the window's lock.
    std::shared_ptr<AVGLContext> context_;
    platform::View* port_ = nullptr;
    platform::Rect bounds_;
    AVDeviceList displays_;
    std::map<std::string, std::shared_ptr<AVBitmap>> images_;
    std::multiset<std::thread::id> accesses_;
    uint64_t timesWithoutAccess_ = 0;
    bool isFrozen_ = false;
    int32_t suspensions_ = 0;
    bool hasDisplayLink_ = false;
    bool hasMissedRefresh_ = false;  // because of an access, whose end draws the frame instead
    int refreshesWithoutFrame_ = 0;
    double frameDuration_ = 0;
    std::vector<std::weak_ptr<AVView>> animatingViews_;
    bool isAnimationScheduled_ = false;

    // The main thread's.
    platform::View* trackingPort_ = nullptr;
    std::weak_ptr<AVView> mouseView_;
    std::shared_ptr<platform::EventHandler> accessibilityHandler_;
    std::unique_ptr<platform::DisplayWatcher> displayWatcher_;
    std::unique_ptr<platform::DisplayLink> displayLink_;
};

/// Brackets changes that must appear in the same frame. Does nothing without a window.
class StAVWindowAccess {
public:
    explicit StAVWindowAccess(std::shared_ptr<AVWindow> window, int32_t flags = 0)
        : window_(std::move(window)), flags_(flags) {
        if (window_) window_->BeginAccess(flags_);
    }
    ~StAVWindowAccess() {
        if (window_) window_->EndAccess(flags_);
    }
    StAVWindowAccess(const StAVWindowAccess&) = delete;

private:
    const std::shared_ptr<AVWindow> window_;
    const int32_t flags_;
};

class StAVWindowSuspendDrawing {
public:
    explicit StAVWindowSuspendDrawing(std::shared_ptr<AVWindow> window) : window_(std::move(window)) {
        if (window_) window_->SuspendDrawing();
    }
    ~StAVWindowSuspendDrawing() {
        if (window_) window_->ResumeDrawing();
    }
    StAVWindowSuspendDrawing(const StAVWindowSuspendDrawing&) = delete;

private:
    const std::shared_ptr<AVWindow> window_;
};

}  // namespace av
