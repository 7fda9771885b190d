/*
 * Keeps the tree of views with their state, mirrors it in Qt's widgets and reports changes as
 * events. Setters such as SetFrame() return early when nothing changes, then store the value,
 * update the widget and send the event last, so handlers find the new state. Because handlers may
 * remove views, methods that send events hold a Ref where they go on using the view, and walk
 * copies of the subviews. Frames are in the superview's coordinates; only PlaceWidget() and the
 * drawing code deal with the outset by which a widget reaches beyond its view.
 */
#include "platform/ui/View.h"

#include "platform/base/Status.h"
#include "platform/graphics/QtGraphics.h"
#include "platform/graphics/QtImage.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"

#include <QCoreApplication>
#include <charconv>
#include <cmath>
#include <deque>

namespace platform {
namespace {

using ClassTable = std::map<std::string, std::function<EventStatus(View&)>>;

// Built at the first call, so classes can be registered while other globals are still being set
// up.
ClassTable& GetClasses() {
    static ClassTable classes;
    return classes;
}

/// Moves and stretches a span as its anchors say when the superview has grown by that much.
void Follow(double& start, double& length, double growth, bool keepsStart, bool keepsEnd, bool keepsCenter) {
    // For a growth of 20, a centred span moves by 10, one held at both ends becomes 20 longer, and
    // one held only at its end moves by 20. With the start alone, or no anchor, it stays as it is.
    if (keepsCenter) {
        start += growth / 2;
    } else if (keepsEnd) {
        (keepsStart ? length : start) += growth;
    }
}

int ToWidgetCoordinate(double value) {
    // Clamped to the largest size Qt allows for a widget, which also keeps the conversion to int
    // in range.
    return int(std::lround(std::clamp<double>(value, -QWIDGETSIZE_MAX, QWIDGETSIZE_MAX)));
}

Event MakeViewEvent(EventType type, View* view) {
    Event event(type);
    event.Set(kParamView, view);
    return event;
}

}  // namespace

View::View(std::unique_ptr<ViewPeer> peer, Code kind)
    : peer_(std::move(peer)), kind_{kStandardControl, kind} {
    peer_->Bind(*this);
}

View::~View() = default;

Ref<View> View::Create(const Rect& frame) {
    const Ref<View> view = Adopt(new View(std::make_unique<ViewPeer>(), kKindGroup));
    view->SetFrame(frame);
    return view;
}

void View::RegisterClass(const std::string& classID, std::function<EventStatus(View&)> construct) {
    GetClasses()[classID] = std::move(construct);
}

Ref<View> View::CreateOfClass(const std::string& classID, EventStatus& status,
                              const std::function<void(View&)>& prepare) {
    const auto known = GetClasses().find(classID);
    status = kStatusNotFound;
    if (known == GetClasses().end()) return nullptr;
    const Ref<View> view = Create();
    if (prepare) prepare(*view);
    // A status other than 0 is a failure: the view is dropped and the caller finds the reason in
    // status. The class installs its handlers here, so the events below can reach them only
    // afterwards.
    if ((status = known->second(*view))) return nullptr;

    Event features(kEventControlInitialize);
    view->Send(features);
    view->AddFeatures(features.Get(kParamFeatures));
    status = view->Send(Event(kEventObjectInitialize));
    // A class needn't handle its initialization.
    if (status == kEventNotHandled) status = kStatusOK;
    if (status) return nullptr;
    // Create() set the frame before the class had its handlers, so the region is asked for now.
    view->RegionChanged();
    return view;
}

void View::WillDie() {
    // Sent while the subviews are still in place, so handlers can reach them one last time.
    Send(MakeViewEvent(kEventControlDispose, this));
    while (!subviews_.empty()) subviews_.back()->RemoveFromSuperview();
    SetLabel(nullptr);
}

EventTarget* View::GetParentTarget() const {
    if (superview_) return superview_;
    return window_;
}

void View::AddSubview(Ref<View> view) {
    // A view contains itself, so this refuses adding it to itself as well as to a view below it;
    // either would make the tree a circle.
    if (!view || view->Contains(this)) return;
    if (view->superview_ == this) return view->PlaceAbove();
    view->RemoveFromSuperview();
    // The front of the list is the topmost view, just as Qt puts a new child above its siblings.
    subviews_.insert(subviews_.begin(), view);
    view->superview_ = this;
    // Qt moves a widget to (0, 0) and hides it when its parent changes, so the place and the
    // visibility have to be set after this.
    GetWidget(*view)->setParent(GetWidget(*this));
    view->PlaceWidget();
    GetWidget(*view)->setVisible(view->isVisible_);
    view->SetWindow(window_);
    Send(MakeViewEvent(kEventControlAddedSubview, view.get()));
}

void View::RemoveFromSuperview() {
    // The list of subviews may hold the last reference to this view, and a handler may let go of
    // the superview.
    const Ref<View> self = this, superview = superview_;
    if (!superview) return;
    GiveUpFocus(true);
    superview->Send(MakeViewEvent(kEventControlRemovingSubview, this));
    if (superview_ != superview) return;  // a handler was quicker
    std::erase(superview->subviews_, self);
    superview_ = nullptr;
    // To Qt a widget without a parent is a window of its own, which must not show up on the
    // screen.
    GetWidget(*this)->hide();
    GetWidget(*this)->setParent(nullptr);
    SetWindow(nullptr);
}

void View::SetWindow(Window* window) {
    if (window == window_) return;
    // The whole tree knows its window before any handler runs.
    std::vector<Ref<View>> tree{this};
    // The list grows as it is walked, down to the lowest views, so it needs an index: push_back()
    // would invalidate iterators. Its Refs keep views alive that a handler removes before their
    // turn.
    for (size_t i = 0; i < tree.size(); ++i)
        for (const auto& subview : tree[i]->subviews_) tree.push_back(subview);
    Event event(kEventControlOwningWindowChanged);
    event.Set(kParamPreviousWindow, window_);
    event.Set(kParamWindow, window);
    for (const auto& view : tree) view->window_ = window;
    for (const auto& view : tree) view->Send(event);
}

/// Subviews that have the flag cleared, and theirs, notice no change.
void View::SendToTree(EventType type, bool View::*inheritedFlag) {
    const Ref<View> self = this;
    Send(Event(type));
    // Handlers may add or remove subviews, so the loop runs over a copy.
    for (const auto& subview : std::vector(subviews_))
        if (!inheritedFlag || (*subview).*inheritedFlag) subview->SendToTree(type, inheritedFlag);
}

void View::PlaceAbove(View* sibling) {
    Restack(sibling, true);
}

void View::PlaceBelow(View* sibling) {
    Restack(sibling, false);
}

void View::Restack(View* sibling, bool above) {
    // A sibling has to share the superview. None at all means in front of, or behind, all the
    // others.
    if (!superview_ || sibling == this || (sibling && sibling->superview_ != superview_)) return;
    const Ref<View> self = this;
    auto& siblings = superview_->subviews_;
    std::erase(siblings, self);
    auto place = above ? siblings.begin() : siblings.end();
    // The list runs from front to back, so above means before the sibling. To put C above B in A,
    // B, C, it is taken out and inserted at B, which gives A, C, B.
    if (sibling) place = std::ranges::find(siblings, Ref<View>(sibling)) + (above ? 0 : 1);
    place = siblings.insert(place, self);
    if (place == siblings.begin()) return GetWidget(*this)->raise();
    // Qt gets the same order by putting the widget right under the one that now precedes it in the
    // list.
    GetWidget(*this)->stackUnder(GetWidget(**(place - 1)));
}

// True for the view itself, false for null.
bool View::Contains(const View* view) const {
    while (view && view != this) view = view->superview_;
    return view != nullptr;
}

View* View::FindByID(ViewID id) const {
    // Searches level by level, so if an id occurs twice, the view nearer to this one is found.
    // This view's own id isn't compared.
    for (std::deque<const View*> open{this}; !open.empty(); open.pop_front()) {
        for (const auto& subview : open.front()->subviews_) {
            if (subview->id_ == id) return subview.get();
            open.push_back(subview.get());
        }
    }
    return nullptr;
}

std::optional<std::string> View::GetProperty(Code tag) const {
    const auto known = properties_.find(tag);
    return known == properties_.end() ? std::nullopt : std::optional(known->second);
}

std::optional<int32_t> View::GetIntegerProperty(Code tag) const {
    const std::string text = GetProperty(tag).value_or("");
    int32_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The text has to be a number to its end, where a string has its zero character: 12px is
    // refused, as are a missing property and a number too large for int32_t.
    return error == std::errc() && !*end ? std::optional(value) : std::nullopt;
}

std::optional<Color> View::GetColorProperty(Code tag) const {
    return ParseColor(GetProperty(tag).value_or(""));
}

void View::SetFrame(const Rect& frame) {
    if (frame == frame_) return;
    const Ref<View> self = this;
    const Rect previous = std::exchange(frame_, frame);
    const bool resized = previous.GetSize() != frame.GetSize();
    PlaceWidget();
    if (resized) {
        // Frames are relative to the superview, so a mere move leaves the subviews alone. They
        // follow before the event is sent, so handlers see the finished layout.
        for (const auto& subview : std::vector(subviews_))
            subview->FollowSuperview(previous.GetSize(), frame.GetSize());
    }
    Event event(kEventControlBoundsChanged);
    event.Set(kParamAttributes, (resized ? kBoundsSizeChanged : 0u) |
                                    (previous.GetOrigin() != frame.GetOrigin() ? kBoundsOriginChanged : 0u));
    event.Set(kParamPreviousBounds, previous);
    event.Set(kParamCurrentBounds, frame);
    Send(event);
    if (resized) RegionChanged();
    // The focus may be in this view or below it, and its ring has to move along.
    if (window_ && Contains(window_->GetFocus())) window_->GetPeer().UpdateFocusRing();
}

void View::MoveBy(double dx, double dy) {
    SetFrame(frame_.Offset(dx, dy));
}

void View::FollowSuperview(Size previous, Size current) {
    Rect frame = frame_;
    Follow(frame.x, frame.width, current.width - previous.width, anchors_ & kAnchorLeft,
           anchors_ & kAnchorRight, anchors_ & kAnchorCenterX);
    Follow(frame.y, frame.height, current.height - previous.height, anchors_ & kAnchorTop,
           anchors_ & kAnchorBottom, anchors_ & kAnchorCenterY);
    // One call for both axes, so a change in width and height sends a single event.
    SetFrame(frame);
}

void View::PlaceWidget() {
    // The widget starts outset_ before the view, and its parent's corner lies the superview's
    // outset before the superview. At x = 10 with an outset of 2, in a superview with 4, it goes
    // to 10 + 4 - 2 = 12, and a width of 50 becomes 54.
    const int shift = (superview_ ? superview_->outset_ : 0) - outset_;
    GetWidget(*this)->setGeometry(ToWidgetCoordinate(frame_.x) + shift, ToWidgetCoordinate(frame_.y) + shift,
                                  std::max(0, ToWidgetCoordinate(frame_.width + 2 * outset_)),
                                  std::max(0, ToWidgetCoordinate(frame_.height + 2 * outset_)));
}

void View::RegionChanged() {
    if (!HasHandler(kEventControlGetPartRegion)) return;
    const Ref<View> self = this;
    Region structure;
    Event event(kEventControlGetPartRegion);
    event.Set(kParamPart, kPartStructure);
    event.Set(kParamRegion, &structure);
    const Rect bounds = Region(GetBounds()).GetBounds();
    const Rect reach = Send(event) == kEventHandled ? structure.GetBounds().United(bounds) : bounds;
    // One outset serves all four sides, so the widest overhang decides. If the bounds are 100 by
    // 40 and the structure runs from (-3, -2) to (105, 44), the sides need 3, 2, 5 and 4, and the
    // outset is 5. It is never negative.
    const int outset = int(std::max(
        {0.0, -reach.x, -reach.y, reach.GetRight() - bounds.width, reach.GetBottom() - bounds.height}));
    if (std::exchange(outset_, outset) == outset) return;
    PlaceWidget();
    // Their frames stay the same, but their widgets are placed relative to this one's corner,
    // which has just moved.
    for (const auto& subview : subviews_) subview->PlaceWidget();
    Invalidate();
}

Point View::ConvertTo(const View* other, Point point) const {
    // Climbs to the top view by adding origins, then goes down to the other by subtracting. The
    // top view's own origin is left out both ways. A null other leaves the point in the top view's
    // coordinates. From a view at (10, 5) in one at (20, 0) below the top, (1, 1) becomes (31, 6).
    // Both views have to be in the same tree.
    for (const View* view = this; view->superview_; view = view->superview_)
        point = point + view->frame_.GetOrigin();
    for (const View* view = other; view && view->superview_; view = view->superview_)
        point = point - view->frame_.GetOrigin();
    return point;
}

Rect View::ConvertTo(const View* other, const Rect& rect) const {
    return Rect::At(ConvertTo(other, rect.GetOrigin()), rect.GetSize());
}

Point View::ConvertToGlobal(Point point) const {
    return ConvertTo(nullptr, point) + (window_ ? window_->GetStructureBounds().GetOrigin() : Point());
}

Point View::ConvertFromGlobal(Point point) const {
    // Converting only shifts, so taking away where the view's own corner lands reverses it.
    return point - ConvertToGlobal({});
}

Rect View::GetVisibleRect() const {
    if (!IsVisible()) return {};
    Rect rect = GetBounds();
    // Each superview clips what lies inside it, so its bounds are brought into this view's
    // coordinates and cut off the rest.
    for (const View* view = superview_; view; view = view->superview_)
        rect = rect.Intersected(view->ConvertTo(this, view->GetBounds()));
    return rect;
}

Size View::GetOptimalSize() {
    Event event(kEventControlGetOptimalBounds);
    // Read before handlers run, and the answer if none of them has a better one.
    const Size size = frame_.GetSize();
    return Send(event) == kEventHandled ? event.Get(kParamSize) : size;
}

void View::SetVisible(bool visible) {
    if (visible == isVisible_) return;
    const Ref<View> self = this;
    // Given up while the view still counts as visible; ReturnFocus() below comes only after the
    // whole tree has heard of the change.
    if (!visible) GiveUpFocus();
    isVisible_ = visible;
    if (GetWidget(*this)->parentWidget()) GetWidget(*this)->setVisible(visible);  // else it would be a window
    SendToTree(kEventControlVisibilityChanged, &View::isVisible_);
    if (visible && window_) window_->ReturnFocus();
}

bool View::IsVisible() const {
    return isVisible_ && (!superview_ || superview_->IsVisible());
}

void View::SetEnabled(bool enabled) {
    if (enabled == isEnabled_) return;
    const Ref<View> self = this;
    if (!enabled) GiveUpFocus();
    isEnabled_ = enabled;
    GetWidget(*this)->setEnabled(enabled);
    SendToTree(kEventControlEnabledStateChanged, &View::isEnabled_);
    if (enabled && window_) window_->ReturnFocus();
}

bool View::IsEnabled() const {
    return isEnabled_ && (!superview_ || superview_->IsEnabled());
}

bool View::IsActive() const {
    return !window_ || window_->IsActive();
}

Part View::GetHilite() const {
    // A disabled view, or one in a disabled superview, looks disabled whatever is pressed. In an
    // inactive window a hilited part still shows; only a view without one turns inactive.
    if (!IsEnabled()) return kPartDisabled;
    return IsActive() || hilite_ != kPartNone ? hilite_ : Part(kPartInactive);
}

void View::StateChanged() {
    // Other views are drawn by handlers of their own, which have to call Invalidate() when a
    // change matters to them.
    if (kind_.signature == kStandardControl && kind_.kind != kKindGroup) Invalidate();
}

void View::SetHilite(Part part) {
    if (part == hilite_) return;
    Event event(kEventControlHiliteChanged);
    event.Set(kParamPreviousPart, std::exchange(hilite_, part));
    event.Set(kParamPart, part);
    StateChanged();
    Send(event);
}

void View::SetTitle(std::string title) {
    if (title != title_) {
        title_ = std::move(title);
        StateChanged();
        AccessibleChanged();
    }
    // Sent even when the title stays the same.
    Send(Event(kEventControlTitleChanged));
}

void View::SetField(int32_t View::*field, int32_t value) {
    const auto before = std::tuple(value_, minimum_, maximum_, viewSize_);
    this->*field = value;
    // Whichever field changes, the value is fitted to the range again: at a value of 80, a maximum
    // of 50 makes it 50, and raising the maximum later doesn't bring 80 back. If the maximum is
    // below the minimum, the minimum wins, a case that std::clamp doesn't allow.
    value_ = std::max(minimum_, std::min(value_, maximum_));
    // Compared after fitting, so setting 120 when the value already stands at a maximum of 100
    // sends nothing.
    if (before == std::tuple(value_, minimum_, maximum_, viewSize_)) return;
    StateChanged();
    if (std::get<0>(before) != value_) AnnounceValue(*this);
    Send(Event(kEventControlValueFieldChanged));
}

void View::SetValue(int32_t value) {
    SetField(&View::value_, value);
}

void View::SetMinimum(int32_t minimum) {
    SetField(&View::minimum_, minimum);
}

void View::SetMaximum(int32_t maximum) {
    SetField(&View::maximum_, maximum);
}

void View::SetViewSize(int32_t size) {
    SetField(&View::viewSize_, size);
}

void View::SetFontStyle(const FontStyle& style) {
    if (std::exchange(fontStyle_, style) == style) return;
    StateChanged();
    Invalidate();
}

void View::SetBackground(Color color, double cornerRadius) {
    background_ = color;
    cornerRadius_ = cornerRadius;
    Invalidate();
}

void View::SetAnimated(bool animated) {
    // One painting starts the chain, as ViewPeer::Paint() sets the timer for the next. When
    // switched off, the chain ends by itself.
    if (std::exchange(peer_->isAnimated_, animated) != animated) Invalidate();
}

void View::Invalidate() {
    GetWidget(*this)->update();
}

void View::Invalidate(const Rect& rect) {
    // Shifted to the widget's coordinates and rounded outwards, so pixels that are only partly
    // covered get repainted too.
    GetWidget(*this)->update(ToQt(rect.Offset(outset_, outset_)).toAlignedRect());
}

void View::Render() {
    // Qt gathers updates in an event that waits for the event loop; this delivers it to the window
    // now.
    if (window_) QCoreApplication::sendPostedEvents(GetWidget(*this)->window(), QEvent::UpdateRequest);
}

Image View::CreateSnapshot() {
    const Ref<View> self = this;
    const double density = window_ ? window_->GetDensity() : GetScreenDensity();
    QWidget* widget = GetWidget(*this);
    // Leaves out the rim that the outset adds, so the picture shows just the view's bounds. For
    // 100 by 40 points at a density of 1.5 it has 150 by 60 pixels.
    const QRect inside = widget->rect().adjusted(outset_, outset_, -outset_, -outset_);
    if (inside.isEmpty()) return {};
    QImage picture(inside.size() * density, QImage::Format_ARGB32_Premultiplied);
    picture.setDevicePixelRatio(density);
    picture.fill(Qt::transparent);
    widget->render(&picture, QPoint(), inside, QWidget::DrawChildren);
    return FromQImage(std::move(picture)).WithDensity(density);
}

void View::SetLabel(Ref<View> label) {
    label_ = std::move(label);
    // The old label's titles must no longer reach this view, whether or not a new label follows.
    labelWatcher_.Remove();
    if (!label_ || !peer_->IsQtControl()) return;
    NameQtControl();
    labelWatcher_ = EventHandler(*label_, {kEventControlTitleChanged}, [this](Event&) {
        NameQtControl();
        return kEventNotHandled;
    });
}

void View::SetAccessibleName(std::string name) {
    accessibleName_ = std::move(name);
    NameQtControl();
    AccessibleChanged();
}

/// Qt's controls don't ask us for their name.
void View::NameQtControl() {
    if (peer_->IsQtControl()) GetWidget(*this)->setAccessibleName(QString::fromStdString(Describe().name));
}

}  // namespace platform
