// Mouse, keys, commands and screen readers among the overlay views.
#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/AVWindow/AVView.h"
#include "Lib/AV/AVWindow/AVWindow.h"
#include "platform/base/MainLoop.h"
#include "platform/ui/Input.h"
#include "platform/ui/View.h"

namespace av {

using platform::Point;

// Takes points relative to the view's own origin. Right and bottom edges count as inside: at width
// 100, x 100 is a hit. Where two siblings share an edge, both contain it, and the order of asking
// decides.
bool AVView::ContainsWithEdges(Point point) const {
    return IsShownInHierarchy() && point.x >= 0 && point.x <= frame_.width && point.y >= 0 &&
           point.y <= frame_.height;
}

// At scale 1.25, 50 points are 40 units.
Point AVView::ToContentUnits(Point point) const {
    return {point.x / GetScale(), point.y / GetScale()};
}

Point AVView::GetMouseLocation() const {
    const auto window = GetWindow();
    const Point origin = window ? window->GetGlobalFrame().GetOrigin() : Point();
    return ToContentUnits(platform::GetGlobalMouse() - origin - surface_->GetFrame().GetOrigin());
}

bool AVView::MouseDown(Point inSuperview) {
    const TreeLock lock = LockTree();
    const Point point = inSuperview - frame_.GetOrigin();
    if (!ContainsWithEdges(point)) return false;
    // Front to back, and the first subview that handles the click ends the search. The list is
    // copied because the hooks may change the tree.
    for (const auto& child : std::vector(subviews_.rbegin(), subviews_.rend()))
        if (child->MouseDown(point)) return true;

    int16_t part = HitTestPart(ToContentUnits(point));
    if (part == 0) return false;
    // TrackHit may change `part`. If it is 0 afterwards, the status from tracking decides;
    // otherwise HandleHit does. The superview hears of the click in both cases.
    const OSStatus tracked = TrackHit(ToContentUnits(point), part);
    if (const auto parent = GetSuperview()) parent->SubviewWasClicked(*this);
    return (part != 0 ? HandleHit(part) : tracked) != kErrNotHandled;
}

// Unlike MouseDown, this takes the point in the view's own coordinates, so each subview's origin
// is subtracted before the call.
std::shared_ptr<AVView> AVView::HitTest(Point point) {
    const TreeLock lock = LockTree();
    if (!ContainsWithEdges(point)) return nullptr;
    for (const auto& child : std::vector(subviews_.rbegin(), subviews_.rend()))
        if (auto hit = child->HitTest(point - child->frame_.GetOrigin())) return hit;
    return HitTestPart(ToContentUnits(point)) != 0 ? shared_from_this() : nullptr;
}

OSStatus AVView::HandleHit(int16_t part) {
    // Sent asynchronously, the command yields noErr at once, so the click counts as handled
    // whatever becomes of the command.
    return part != 0 && commandID_ != 0 ? SendCommand(kOwnCommand, false) : kErrNotHandled;
}

void AVView::SubviewWasClicked(AVView&) {
    // Passes on itself, not the view that was clicked, so that each ancestor is told of its own
    // direct subview.
    if (const auto parent = GetSuperview()) parent->SubviewWasClicked(*this);
}

bool AVView::HandleKey(bool isDown, uint32_t key) {
    const TreeLock lock = LockTree();
    // Asks from back to front and stops at the first that takes the key. Hidden and disabled
    // subviews are asked, too.
    return std::ranges::any_of(std::vector(subviews_),
                               [&](const auto& child) { return child->HandleKey(isDown, key); });
}

OSStatus AVView::HandleCommand(uint32_t command) {
    return AskSubviews(&AVView::HandleCommand, command);
}

OSStatus AVView::HandleCommandStatus(uint32_t command) {
    return AskSubviews(&AVView::HandleCommandStatus, command);
}

OSStatus AVView::AskSubviews(OSStatus (AVView::*handle)(uint32_t), uint32_t command) {
    const TreeLock lock = LockTree();
    for (const auto& child : std::vector(subviews_)) {
        // Skipping a subview leaves out everything below it as well.
        if (!child->IsEnabled() || !child->IsShownInHierarchy()) continue;
        // The call through the member pointer is virtual, so overrides run. An error other than
        // kErrNotHandled also ends the search.
        if (const OSStatus status = (*child.*handle)(command); status != kErrNotHandled) return status;
    }
    return kErrNotHandled;
}

OSStatus AVView::SendCommand(uint32_t command, bool isSynchronous) {
    const auto self = shared_from_this();
    // Resolved before posting, so a later SetCommandID doesn't change a command already on its
    // way. The posted call holds `self` and keeps the view alive until it has run.
    if (command == kOwnCommand) command = commandID_;
    if (!isSynchronous) {
        platform::CallOnMainLoop([self, command] { self->SendCommand(command, true); });
        return noErr;
    }
    const TreeLock lock = LockTree();
    OSStatus status = ProcessCommand(command);
    // The recursion reaches the root before a view looks at its own commandTarget_, so of several
    // targets along the chain the one nearest the root gets the command.
    if (const auto parent = GetSuperview(); parent && status == kErrNotHandled)
        status = parent->SendCommand(command, true);
    if (status == kErrNotHandled) {
        if (!commandTarget_) return kErrNotHandled;
        // The target is read again when the call runs, and not at all if the view is gone. The
        // noErr below means handed over, not carried out.
        platform::CallOnMainLoop([weak = weak_from_this(), command] {
            const auto view = weak.lock();
            if (view && view->GetCommandTarget())
                view->GetCommandTarget()->SendCommand({.commandID = command});
        });
        status = noErr;
    }
    // Runs for each view that the command passed through, superviews first, and after errors other
    // than kErrNotHandled as well.
    CommandProcessed(command);
    return status;
}

platform::Role AVView::CopyAccessibleRole() const {
    return platform::Role::kGroup;
}

platform::Rect AVView::GetAccessibleFrame() const {
    const TreeLock lock = LockTree();
    // Leaves out the drawing outset; a view that isn't shown reports an empty rectangle.
    return IsShownInHierarchy() ? platform::Rect::At(GetOriginInRoot(), frame_.GetSize()) : platform::Rect();
}

std::vector<std::shared_ptr<TAccessibleObject>> AVView::CopyAccessibleChildren() const {
    const TreeLock lock = LockTree();
    std::vector<std::shared_ptr<TAccessibleObject>> shown;
    std::ranges::copy_if(subviews_, std::back_inserter(shown), &AVView::IsShownInHierarchy);
    return shown;
}

}  // namespace av
