#include "ui/Transitions.h"

#include "core/Errors.h"
#include "platform/ui/Window.h"
#include "ui/core/Utilities.h"
#include "ui/draw/ImageUtilities.h"
#include "ui/skin/ValueTransitionTimers.h"

#include <cmath>

class OVZoomingTransitionThumbnail {
public:
    /// Where the picture lies in an overlay of that size.
    using Placement = std::function<HIRect(HISize)>;

    struct Setup {
        TCGImage image;
        HIRect start, end;
        TransitionCallback callback;
        bool closesItself;
        platform::Color background;
        Placement place;
    };

    static Transition Start(WindowRef window, Setup setup) {
        const auto transition = std::make_shared<OVZoomingTransitionThumbnail>(window, std::move(setup));
        transition->self_ = transition;
        transition->Tell(TransitionPhase::kStarted);
        return transition;
    }

    OVZoomingTransitionThumbnail(WindowRef window, Setup setup) : setup_(std::move(setup)) {
        const platform::View& root = window->GetRootView();
        for (HIRect* rect : {&setup_.start, &setup_.end})
            *rect = HIRect::At(root.ConvertFromGlobal(rect->GetOrigin()), rect->GetSize());
        overlay_->SetFrame(setup_.start);
        overlay_->SetBackground(setup_.background);
        window->AddOverlay(overlay_);
        timer_.Start(1.0 / 60, true);
    }
    ~OVZoomingTransitionThumbnail() { Close(); }

    bool IsMoving() const { return timer_.IsScheduled(); }
    void Close() { overlay_->RemoveFromSuperview(); }

private:
    void Step() {
        constexpr float kDuration = 0.5;
        const double share =
            EaseInOutQuadratic(float(platform::GetCurrentEventTime() - startTime_), kDuration, 1);
        const HIRect &from = setup_.start, &to = setup_.end;
        overlay_->SetFrame({std::lerp(from.x, to.x, share), std::lerp(from.y, to.y, share),
                            std::lerp(from.width, to.width, share),
                            std::lerp(from.height, to.height, share)});
        overlay_->Invalidate();
        if (share < 1) return;
        const Transition self = std::move(self_);
        timer_.Stop();
        Tell(TransitionPhase::kEnded);
        if (setup_.closesItself) Close();
    }

    OSStatus Draw(TCarbonEvent& event) {
        event.Get(kParamCanvas)->DrawImage(setup_.image.image, setup_.place(overlay_->GetBounds().GetSize()));
        return noErr;
    }

    void Tell(TransitionPhase phase) {
        if (setup_.callback) CatchAndReport("transition", [&] { setup_.callback(phase); });
    }

    Setup setup_;
    Transition self_;
    const double startTime_ = platform::GetCurrentEventTime();
    const platform::Ref<platform::View> overlay_ = platform::View::Create();
    platform::EventHandler drawing_{
        *overlay_, {kEventControlDraw}, [this](TCarbonEvent& event) { return Draw(event); }};
    TimerTask timer_{[this] { Step(); }};
};

Transition StartZoomTransition(WindowRef window, const TCGImage& image, const HIRect& start,
                               const HIRect& end, TransitionCallback callback, bool closesItself) {
    const auto fit = [picture = image.GetSize()](HISize room) {
        const HISize size = FitSizeWithin(picture, room, true);
        return HIRect::At({(room.width - size.width) / 2, (room.height - size.height) / 2}, size);
    };
    return OVZoomingTransitionThumbnail::Start(
        window, {image, start, end, std::move(callback), closesItself, platform::Color::FromGray(0.1), fit});
}

Transition StartRevealTransition(WindowRef window, const TCGImage& image, const HIRect& start,
                                 const HIRect& end, TransitionCallback callback, bool closesItself,
                                 platform::Color background) {
    const auto slide = [start, end](HISize room) {
        const HISize size{std::max(start.width, end.width), std::max(start.height, end.height)};
        return HIRect::At({start.x == end.x ? room.width - size.width : 0,
                           start.y == end.y ? room.height - size.height : 0},
                          size);
    };
    return OVZoomingTransitionThumbnail::Start(
        window, {image, start, end, std::move(callback), closesItself, background, slide});
}

Transition StartViewZoomTransition(const ViewZoomRequest& request) {
    const auto toGlobal = [&](const HIRect& rect) {
        return HIRect::At(request.view.GetSuperview()->ConvertToGlobal(rect.GetOrigin()), rect.GetSize());
    };
    // One that shrinks to nothing is left alone at the end: somebody may have shown it again by then.
    const auto showAtEnd = [request](TransitionPhase phase) {
        if (phase == TransitionPhase::kStarted)
            request.view.Hide();
        else if (request.start.IsEmpty() || !request.end.IsEmpty())
            request.view.Show();
        if (request.callback) request.callback(phase);
    };
    return StartRevealTransition(request.view.GetOwner(), request.view.CreateOffscreenImage(),
                                 toGlobal(request.start), toGlobal(request.end), showAtEnd,
                                 request.closesItself, request.background);
}

void WaitForTransitionWindowAnimation(const Transition& transition) {
    while (transition && transition->IsMoving() && !platform::HasMainLoopEnded())
        RunEventLoopForSeconds(0.02);
}

void CloseZoomTransition(const Transition& transition) {
    if (transition) transition->Close();
}
