/*
 * Turns mouse and view events into broadcasts, calls on a target and window drags. The clip
 * watcher listens to its view, the superview and the nearest scrolling ancestor, and leads their
 * events to the virtual ClipChanged. The tracking attachment overrides that to compute its region
 * again. Watchers and broadcaster answer kErrNotHandled so that events go on to other handlers,
 * while the drag attachment uses up the click if the view has a window.
 */
#include "ui/attachments/MouseAttachments.h"

#include "platform/ui/Window.h"
#include "ui/core/TScrollingView.h"
#include "ui/core/Utilities.h"

HIClipWatcherAttachment::HIClipWatcherAttachment(const CHIView& view, OSType key)
    : HIViewAttachment(view, key) {
    for (auto type :
         {kEventControlBoundsChanged, kEventControlVisibilityChanged, kEventControlOwningWindowChanged})
        AddEventType(type);
    // Not WatchAncestors, which would also broadcast, and whose overrides a constructor can't
    // reach.
    InstallAncestorHandlers();
}

OSStatus HIClipWatcherAttachment::HandleEvent(TCarbonEvent& event) {
    event.GetType() == kEventControlOwningWindowChanged ? WatchAncestors() : ClipChanged();
    return kErrNotHandled;
}

void HIClipWatcherAttachment::WatchAncestors() {
    InstallAncestorHandlers();
    ClipChanged();
}

void HIClipWatcherAttachment::InstallAncestorHandlers() {
    superviewHandler_.Remove();
    scrollingViewHandler_.Remove();
    const std::vector types{kEventControlVisibilityChanged, kEventControlDispose, kEventControlBoundsChanged};
    // The search starts at the superview itself, so one that scrolls gets both handlers and
    // ClipChanged may run twice for one event. Without a superview neither handler is installed
    // until the owning window changes.
    CHIView ancestor = GetView().GetSuperview();
    if (ancestor) superviewHandler_.Install(*ancestor, types);
    while (ancestor && !TScrollingView::FromHIView(ancestor, false)) ancestor = ancestor.GetSuperview();
    if (ancestor) scrollingViewHandler_.Install(*ancestor, types);
}

OSStatus HIClipWatcherAttachment::HandleAncestorEvent(TCarbonEvent&) {
    // Not used below, but it holds on to the view while ClipChanged calls the listeners.
    const CHIView held = GetView();
    ClipChanged();
    return kErrNotHandled;
}

// region_ is declared after target_ and reference_, which ComputeTrackingRegion reads, so the
// order of the members matters. A subclass's override of it is first used by UpdateTrackingRegion.
HIMouseTrackingAttachment::HIMouseTrackingAttachment(const CHIView& view, CMouseTrackingTarget* target,
                                                     int32_t reference, OSType key)
    : HIClipWatcherAttachment(view, key),
      target_(target),
      reference_(reference),
      region_(*view, HIMouseTrackingAttachment::ComputeTrackingRegion()) {
    AddEventType(kEventMouseEntered);
    AddEventType(kEventMouseExited);
}

OSStatus HIMouseTrackingAttachment::HandleEvent(TCarbonEvent& event) {
    const platform::TrackingRegion* region = event.Get(kParamTrackingRegion);
    // Events without a region belong to the base class; those with the region of another
    // attachment are ignored.
    if (!region) return HIClipWatcherAttachment::HandleEvent(event);
    if (region == &region_ && target_)
        event.GetType() == kEventMouseEntered ? MouseEntered(event) : MouseExited(event);
    return kErrNotHandled;
}

platform::Region HIMouseTrackingAttachment::ComputeTrackingRegion() {
    platform::Region region = GetView().GetBounds();
    if (target_) target_->AdjustTrackingRegion(region, reference_);
    return region;
}

void HIMouseTrackingAttachment::UpdateTrackingRegion() {
    // Named with its class, because the override of ClipChanged calls this method and would never
    // return.
    HIClipWatcherAttachment::ClipChanged();
    region_.Change(ComputeTrackingRegion());
}

void HIMouseTrackingAttachment::MouseEntered(TCarbonEvent& event) {
    const CHIView overlay =
        CHIView::GetContentView(GetView().GetOwner(), false).FindSubviewByID(kOverlayID, false);
    if (!IsCocoaModalUp() && (target_->alwaysTracks || !overlay.IsVisible()))
        target_->MouseEntered(event, reference_);
}

/// Also under an alert, or the button that opened it would keep its rollover look.
void HIMouseTrackingAttachment::MouseExited(TCarbonEvent& event) {
    target_->MouseExited(event, reference_);
}

HIViewBroadcaster::HIViewBroadcaster(const CHIView& view, int32_t message)
    : HIViewAttachment(view, kKey), message_(message) {
    AddEventType(kEventControlHit);
}

OSStatus HIViewBroadcaster::HandleEvent(TCarbonEvent&) {
    // Listeners get the address of this local, so they must copy the value before they return.
    int32_t value = GetView().GetValue();
    Broadcast(message_, &value);
    return kErrNotHandled;
}

HIViewDragWindowAttachment::HIViewDragWindowAttachment(const CHIView& view, int32_t flags)
    : HIViewAttachment(view, kKey), flags_(flags) {
    AddEventType(kEventControlClick);
}

OSStatus HIViewDragWindowAttachment::HandleEvent(TCarbonEvent& event) {
    const WindowRef window = GetView().GetOwner();
    if (!window) return kErrNotHandled;
    // After a tap the button is up already, and the desktop would move the window until the next click.
    if (event.Get(kParamClickCount) == 2 && (flags_ & kDoubleClickCollapses))
        window->Collapse();
    else if (const platform::Ref<platform::Window> held = window;
             platform::WaitMouseMoved(event.Get(kParamGlobalMouse)))
        held->StartDrag();
    // The click is used up even if the mouse didn't move and no drag began. A double click without
    // kDoubleClickCollapses is treated like a single one.
    return noErr;
}
