#include "ui/attachments/HIViewBinder.h"

namespace {

void Follow(double& start, double& length, int growth, bool moves, bool sizes, bool centers, int& remainder) {
    if (moves) start += growth;
    if (moves != sizes) length += sizes ? growth : -growth;
    if (!centers || growth == 0) return;
    start += (growth + remainder) / 2;
    remainder = (growth + remainder) % 2;
}

}  // namespace

void HIViewBinder::Bind(const CHIView& view, int32_t moveFlags, int32_t sizeFlags, const CHIView& leader) {
    HIViewBinder* binder = Find<HIViewBinder>(view, kKey);
    if (binder && !leader && binder->superview_ == view->GetSuperview())
        return binder->SetFlags(moveFlags, sizeFlags);
    if (binder) binder->Detach();
    Attach<HIViewBinder>(view, moveFlags, sizeFlags, leader);
}

HIViewBinder::HIViewBinder(const CHIView& view, int32_t moveFlags, int32_t sizeFlags, const CHIView& leader)
    : HIViewAttachment(view, kKey), hasLeader_(bool(leader)), superview_(view->GetSuperview()) {
    SetFlags(moveFlags, sizeFlags);
    if (const CHIView watched = leader ? leader : view.GetSuperview())
        boundsHandler_.InstallForEventType(*watched, kEventControlBoundsChanged);
}

void HIViewBinder::SetFlags(int32_t moveFlags, int32_t sizeFlags) {
    moveFlags_ = moveFlags;
    sizeFlags_ = sizeFlags == kSameAsMove ? moveFlags : sizeFlags;
}

OSStatus HIViewBinder::HandleBoundsEvent(TCarbonEvent& event) {
    if (superview_ && GetView()->GetSuperview() != superview_) {
        Detach();
    } else {
        AdjustFrame(event.Get(kParamPreviousBounds), event.Get(kParamCurrentBounds));
    }
    return kErrNotHandled;
}

void HIViewBinder::AdjustFrame(const HIRect& previous, const HIRect& current) {
    const CHIView view = GetView();
    if (hasLeader_) {
        const double sign = moveFlags_ & kAgainstLeader ? -1 : 1;
        return view.MoveBy(sign * (current.x - previous.x), sign * (current.y - previous.y));
    }
    HIRect frame = view.GetFrame();
    Follow(frame.x, frame.width, int(current.width) - int(previous.width), moveFlags_ & kHorizontal,
           sizeFlags_ & kHorizontal, moveFlags_ & kCenterHorizontally, horizontalRemainder_);
    Follow(frame.y, frame.height, int(current.height) - int(previous.height), moveFlags_ & kVertical,
           sizeFlags_ & kVertical, moveFlags_ & kCenterVertically, verticalRemainder_);
    view.SetFrame(frame);
}
