// What a plain view does about the mouse, the keyboard and screen readers.
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"

namespace platform {

// Supplies a plain view's default answers to hit testing, tracking, focus, keys and presses, along
// with the search for the view under the mouse. Tracking asks the view itself by
// kEventControlHitTest at each mouse step, so a handler that answers this event shapes the whole
// click. A key press is sent on as kEventAccessiblePress, and by default that ends in SendHit, as
// a screen reader's press does. Whether a view can be pressed or focused depends on the role that
// Describe returns.
EventStatus View::HandleByDefault(Event& event) {
    switch (event.GetType()) {
        case kEventControlHitTest:
            if (!commandID_ && !IsPressable()) return kEventNotHandled;
            event.Set(kParamPart, GetBounds().Contains(event.Get(kParamMouse)) ? kPartButton : kPartNone);
            return kEventHandled;
        case kEventControlTrack:
            return TrackByHitTest(event);
        case kEventControlSetFocusPart:
            return TakeFocusPart(event);
        case kEventTextInput:
            return PressByKey(event);
        case kEventAccessiblePress:
            SendHit();
            return kEventHandled;
        default:
            return kEventNotHandled;
    }
}

// The point is in the view's own coordinates. When no handler answers for the region, the whole
// bounds are clickable; an answer that leaves the region empty makes nothing clickable.
bool View::IsClickableAt(Point point) {
    if (!isVisible_ || IsClickThrough() || !GetBounds().Contains(point)) return false;
    Region clickable;
    Event event(kEventControlGetPartRegion);
    event.Set(kParamPart, kPartClickable);
    event.Set(kParamRegion, &clickable);
    return Send(event) != kEventHandled || clickable.Contains(point);
}

View* View::GetSubviewHit(Point point, bool deep) {
    for (size_t i = 0; i < subviews_.size(); ++i) {
        View& subview = *subviews_[i];
        // For a subview at (20, 10), the point (25, 30) becomes (5, 20).
        const Point inside = point - subview.frame_.GetOrigin();
        if (!subview.IsClickableAt(inside)) continue;
        View* deeper = deep ? subview.GetSubviewHit(inside, true) : nullptr;
        return deeper ? deeper : &subview;
    }
    return nullptr;
}

Part View::GetPartHit(Point point) {
    Event event(kEventControlHitTest);
    event.Set(kParamMouse, point);
    return Send(event) == kEventHandled ? event.Get(kParamPart) : Part(kPartNone);
}

Ref<View> View::GetViewForMouseEvent(const Event& mouseEvent) {
    const Point global = mouseEvent.Get(kParamGlobalMouse);
    const Ref<View> hit = GetSubviewHit(ConvertFromGlobal(global), true);
    if (!hit) return this;
    std::vector<Ref<View>> ancestors;
    // Runs from the hit view's superview up to and including this view. The references keep the
    // ancestors alive while handlers run.
    for (View* view = hit.get(); view != this; view = view->superview_)
        ancestors.emplace_back(view->superview_);
    // Backwards, so the outermost ancestor is asked first and can intercept ahead of the inner
    // ones.
    for (auto ancestor = ancestors.rbegin(); ancestor != ancestors.rend(); ++ancestor) {
        Event question(kEventControlInterceptSubviewClick);
        // Must come before the two calls below, whose view and mouse position are meant for this
        // ancestor.
        static_cast<Parameters&>(question) = mouseEvent;
        question.Set(kParamView, hit.get());
        question.Set(kParamMouse, (*ancestor)->ConvertFromGlobal(global));
        if ((*ancestor)->Send(question) == kEventHandled) return *ancestor;
    }
    return hit;
}

EventStatus View::TrackByHitTest(Event& event) {
    const Part pressed = GetPartHit(event.Get(kParamMouse));
    if (pressed == kPartNone) return kEventNotHandled;
    Part current = pressed;
    for (bool isDown = true; isDown;) {
        SetHilite(current);
        const TrackedMouse mouse = TrackMouse();
        isDown = mouse.what != TrackedMouse::kUp;
        // Checked on release too, so the last position decides. Handlers may have hidden, disabled
        // or removed the view in the meantime, and another part of the same view counts as
        // outside.
        const bool isInside = window_ && IsVisible() && IsEnabled() && !WasClickCancelled() &&
                              GetPartHit(ConvertFromGlobal(mouse.global)) == pressed;
        current = isInside ? pressed : Part(kPartNone);
    }
    SetHilite(kPartNone);
    // A release outside still counts as handled, but reports kPartNone.
    event.Set(kParamPart, current);
    return kEventHandled;
}

void View::SendHit(Part part) {
    // Keeps the view alive if a handler of the hit drops the last other reference, since
    // commandID_ is read afterwards.
    const Ref<View> self = this;
    Event hit(kEventControlHit);
    hit.Set(kParamPart, part);
    hit.Set(kParamModifiers, GetCurrentModifiers());
    Send(hit);
    if (commandID_) SendCommand({.commandID = commandID_, .view = this});
}

bool View::IsPressable() {
    const Role role = Describe().role;
    return role == Role::kButton || role == Role::kLink || role == Role::kCheckBox || role == Role::kPopup;
}

bool View::IsFocusable() {
    return isFocusable_ || (features_ & kFeatureFocus) || IsPressable();
}

EventStatus View::TakeFocusPart(Event& event) {
    if (!IsFocusable()) return kEventNotHandled;
    const Part wanted = event.Get(kParamPart);
    // A negative part passes through: without the focus the view answers 1, and asked again while
    // a part has it, kPartNone. HasFocus also ensures that window_ isn't null.
    const bool isPassing = wanted < 0 && HasFocus() && window_->GetFocusPart() != kPartNone;
    event.Set(kParamPart, wanted == kPartNone || isPassing ? kPartNone : 1);
    return kEventHandled;
}

/// A focus that the user can't see leaves Space and Return to the window.
EventStatus View::PressByKey(const Event& event) {
    if (!HasFocus() || !window_->ShowsFocus() || event.Get(kParamModifiers) || !IsPressable())
        return kEventNotHandled;
    const char32_t key = event.Get(kParamCharacter);
    const bool isReturn = key == kKeyReturn || key == kKeyEnter;
    const Role role = Describe().role;
    // Space presses all pressable roles, Return and Enter just buttons and links; a check box
    // leaves them unhandled.
    if (key != ' ' && !(isReturn && (role == Role::kButton || role == Role::kLink))) return kEventNotHandled;
    Send(Event(kEventAccessiblePress));
    return kEventHandled;
}

bool View::HasFocus() const {
    return window_ && window_->GetFocus() == this;
}

void View::GiveUpFocus(bool forGood) {
    if (window_ && Contains(window_->GetFocus())) window_->LendFocus(*this, !forGood);
}

Accessible View::Describe() {
    Accessible accessible;
    accessible.role = role_;
    accessible.name = accessibleName_;
    if (accessible.name.empty() && label_) accessible.name = label_->GetText();
    Event event(kEventAccessibleDescribe);
    event.Set(kParamAccessible, &accessible);
    // Taken before handlers run, so a tooltip they change doesn't affect this description.
    const std::string helpText = helpText_;
    Send(event);
    // Follows the event, so a name given by a handler wins over the tooltip. The tooltip then
    // serves as description, unless there is one or it equals the name.
    if (accessible.name.empty()) {
        accessible.name = helpText;
    } else if (accessible.description.empty() && helpText != accessible.name) {
        accessible.description = helpText;
    }
    return accessible;
}

}  // namespace platform
