// How requests from many threads become frames: accesses, the display link, animation.
#include "Lib/AV/AVWindow/AVGLContext.h"
#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/AVWindow/AVView.h"
#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/AVWindow/AVWindowState.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/threads/MainThread.h"
#include "platform/gl/OpenGL.h"

#include <utility>

namespace av {
namespace {

using Redraw = AVWindowState::Redraw;
constexpr double kAnimationInterval = 0.02;
// A paused movie asks for no frames.
constexpr int kRefreshesBeforeNap = 60;
constexpr std::chrono::milliseconds kLongestNap(100);

}  // namespace

void AVWindow::BeginAccess(int32_t flags) {
    WindowLock lock = Lock();
    if (!accesses_.contains(std::this_thread::get_id())) {
        if (flags & kAVAccessExclusive) {
            WaitForAccesses(lock);
            DisplayIfNeeded(kAVAccessDrawNow);
        }
        if (flags & kAVAccessDropRequest) state_->redraw = Redraw::kNone;
    }
    accesses_.insert(std::this_thread::get_id());
}

void AVWindow::EndAccess(int32_t flags) {
    WindowLock lock = Lock();
    accesses_.extract(std::this_thread::get_id());
    if (flags & kAVAccessChanged) SetNeedsDisplay();
    if (!accesses_.empty()) return;
    ++timesWithoutAccess_;
    state_->changed.notify_all();
    static const bool isSingleProcessor = std::thread::hardware_concurrency() == 1;
    if ((flags & kAVAccessFlush) || hasMissedRefresh_ || !hasDisplayLink_ || isSingleProcessor)
        DisplayIfNeeded(flags, &lock);
}

// One moment without an access is enough: a busy thread may have begun the next before this one wakes.
void AVWindow::WaitForAccesses(WindowLock& lock) {
    const uint64_t before = timesWithoutAccess_;
    state_->changed.wait(lock, [&] { return accesses_.empty() || timesWithoutAccess_ != before; });
}

void AVWindow::SetNeedsDisplay() {
    state_->Request(Redraw::kDisplay);
}

void AVWindow::SetNeedsClear() {
    state_->Request(Redraw::kClear);
}

void AVWindow::Freeze() {
    const WindowLock lock = Lock();
    isFrozen_ = true;
}

void AVWindow::Thaw() {
    const WindowLock lock = Lock();
    isFrozen_ = false;
}

void AVWindow::SuspendDrawing() {
    const WindowLock lock = Lock();
    ++suspensions_;
}

void AVWindow::ResumeDrawing() {
    WindowLock lock = Lock();
    if (--suspensions_ > 0 || state_->redraw == Redraw::kNone) return;
    if (!accesses_.contains(std::this_thread::get_id())) WaitForAccesses(lock);
    DisplayIfNeeded(kAVAccessDrawNow, &lock);
}

void AVWindow::SetUpDisplayLink(const AVDeviceList& displays) {
    displayLink_ = nullptr;  // outside the lock, which its thread may be waiting for
    if (HasGLContext()) {
        const double rate = displays.empty() ? 0 : platform::GetRefreshRate(displays.front().GetDisplayID());
        displayLink_ = std::make_unique<platform::DisplayLink>(rate, [this](auto nextRefresh, auto& stop) {
            CatchAndReport("display link", [&] { DisplayLinkFired(nextRefresh, stop); });
        });
    }
    const WindowLock lock = Lock();
    hasDisplayLink_ = displayLink_ != nullptr;
}

// The ticks have the display's rate but not its phase, so nothing is gained by holding a video frame back for
// the next one: each tick draws the first frame that comes before the next.
void AVWindow::DisplayLinkFired(platform::DisplayLink::Time nextRefresh, const std::stop_token& stop) {
    constexpr auto kMargin = std::chrono::milliseconds(1);
    WindowLock lock = Lock();
    if (frameDuration_ <= 0 || refreshesWithoutFrame_ > kRefreshesBeforeNap) {
        // A request that comes just before the nap may be missed.
        const auto isWanted = [&] { return state_->redraw != Redraw::kNone; };
        if (!isWanted()) return void(state_->changed.wait_for(lock, stop, kLongestNap, isWanted));
    }
    const auto isReady = [&] { return state_->redraw != Redraw::kNone && accesses_.empty(); };
    // A video frame that is left over from the tick before doesn't use this one up. At the display's own rate
    // all frames would stay a tick behind, where the least jitter lets one replace the other unseen.
    constexpr double kShortestFrame = kTicksPerSecond / 61.0;
    if (frameDuration_ >= kShortestFrame && isReady()) {
        DisplayIfNeeded(0, &lock);
        if (!lock) lock.lock();
    }
    const bool hasFrame = state_->changed.wait_until(lock, nextRefresh - kMargin, isReady);
    refreshesWithoutFrame_ = hasFrame ? 0 : refreshesWithoutFrame_ + 1;
    if (hasFrame)
        DisplayIfNeeded(0, &lock);
    else
        hasMissedRefresh_ = state_->redraw != Redraw::kNone;
}

// A refused frame stays pending. One that has nowhere to go doesn't: the drawable asks again when it appears.
void AVWindow::DisplayIfNeeded(int32_t flags, WindowLock* releasedForSwap) {
    if (state_->redraw == Redraw::kNone || !accesses_.empty() || suspensions_ > 0 || !context_) return;
    if (isFrozen_ && !(flags & kAVAccessFlush)) return;
    hasMissedRefresh_ = false;
    const bool isClear = state_->redraw.exchange(Redraw::kNone) == Redraw::kClear;
    const std::shared_ptr<AVGLContext> context = context_;
    if (!context->HasDrawable()) return;

    const StAVGLContextLock contextLock(*context);
    if (!contextLock.CanDraw() || !DrawFrame(*context, isClear)) return;
    // The swap waits for the screen, and is where software GL does its work: others go on meanwhile.
    if (releasedForSwap) releasedForSwap->unlock();
    context->FlushDrawing();
    if (flags & kAVAccessFinish) glFinish();
}

std::optional<std::vector<platform::Layer>> AVWindow::TakeOverlays() {
    const WindowLock lock = Lock();
    if (!accesses_.empty() || state_->redraw.exchange(Redraw::kNone) == Redraw::kNone) return std::nullopt;
    return GetSurface()->CopyLayers();
}

bool AVWindow::DrawFrame(AVGLContext& context, bool isClear) {
    platform::GLRenderer& renderer = context.GetRenderer();
    if (!renderer.BeginFrame()) return false;
    AVSurface& surface = *GetSurface();
    if (isClear || surface.IsAreaUncovered(platform::Rect::At({}, bounds_.GetSize()))) renderer.Clear();
    if (!isClear) surface.Draw(context);
    renderer.EndFrame();
    return true;
}

void AVWindow::StartAnimating(const std::shared_ptr<AVView>& view) {
    const WindowLock lock = Lock();
    animatingViews_.push_back(view);
    ScheduleAnimation();
}

void AVWindow::StopAnimating(const AVView& view) {
    const auto wanted = view.weak_from_this();
    const WindowLock lock = Lock();
    const auto found = std::ranges::find_if(animatingViews_, [&](const auto& entry) {
        return !entry.owner_before(wanted) && !wanted.owner_before(entry);
    });
    if (found != animatingViews_.end()) animatingViews_.erase(found);
}

void AVWindow::ScheduleAnimation() {
    if (animatingViews_.empty() || std::exchange(isAnimationScheduled_, true)) return;
    COneShot::Post(
        [weak = weak_from_this()] {
            if (const auto window = weak.lock()) window->Animate();
        },
        kAnimationInterval);
}

void AVWindow::Animate() {
    WindowLock lock = Lock();
    isAnimationScheduled_ = false;
    std::erase_if(animatingViews_, [](const auto& view) { return view.expired(); });
    const auto views = animatingViews_;
    ScheduleAnimation();
    lock.unlock();

    const auto treeLock = rootView_->LockTree();
    for (const auto& entry : views)
        if (const auto view = entry.lock()) view->PrepareContent();
    rootView_->RedrawNow(false);
}

}  // namespace av
