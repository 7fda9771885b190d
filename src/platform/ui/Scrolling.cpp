// Scroll bars and scroll views; Controls.h has the classes.
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"

#include <cmath>

namespace platform {
namespace {

constexpr double kShortestThumb = 20, kFirstRepeatSeconds = 0.35, kRepeatSeconds = 0.05;

// Rounds to the nearest value, halves away from zero: 2.5 becomes 3. Clamping has to come first,
// as a double beyond the range of int32_t has no defined conversion.
int32_t ToValue(double points) {
    return int32_t(std::lround(std::clamp<double>(points, INT32_MIN, INT32_MAX)));
}

double Along(int axis, Size size) {
    return axis ? size.height : size.width;
}

double& Along(int axis, Point& point) {
    return axis ? point.y : point.x;
}

}  // namespace

ScrollBar::ScrollBar(bool vertical)
    : View(std::make_unique<ViewPeer>(), kKindScrollBar), isVertical_(vertical) {
    SetRole(Role::kScrollBar);
    AddFeatures(kFeatureTracking);
    SetMaximum(0);
}

Ref<ScrollBar> ScrollBar::Create(bool vertical) {
    return Adopt(new ScrollBar(vertical));
}

EventStatus ScrollBar::HandleByDefault(Event& event) {
    switch (event.GetType()) {
        case kEventControlDraw:
            Draw(*event.Get(kParamCanvas));
            return kEventHandled;
        case kEventControlHitTest:
            event.Set(kParamPart, HitTest(event.Get(kParamMouse)));
            return kEventHandled;
        case kEventControlTrack: {
            // This case returns only when the button is up, since DragThumb() and Repeat() run
            // their own loops around TrackMouse(). A press that hits no part is left to others.
            const Point start = event.Get(kParamMouse);
            const Part part = GetPartHit(start);
            if (part == kPartNone) return kEventNotHandled;
            SetHilite(part);
            part == kPartIndicator ? DragThumb(start) : Repeat(part, start);
            SetHilite(kPartNone);
            event.Set(kParamPart, part);
            return kEventHandled;
        }
        default:
            return View::HandleByDefault(event);
    }
}

ScrollBarGeometry ScrollBar::GetGeometry() {
    // A handler may lay out the bar in its own way, arrows included; the geometry worked out below
    // sets none.
    Event question(kEventScrollBarGetGeometry);
    if (Send(question) == kEventHandled) return question.Get(kParamScrollBarGeometry);
    ScrollBarGeometry geometry;
    const Rect track = geometry.track = GetBounds();
    // Subtracted as doubles, because the difference of two int32_t values may not fit into one.
    const double range = double(GetMaximum()) - GetMinimum(), room = Along(track.GetSize());
    if (range <= 0) return geometry;
    // The range is how far one can scroll, so the whole content is the range plus the view size.
    // With a track of 200, values from 0 to 300 and a view size of 100, the thumb is 200 * 100 /
    // 400 = 50 long, and at value 150 it starts at 150 * 150 / 300 = 75. A track shorter than
    // kShortestThumb is all thumb.
    const double length =
        std::min(room, std::max(kShortestThumb, room * GetViewSize() / (range + GetViewSize())));
    const double start = (room - length) * (double(GetValue()) - GetMinimum()) / range;
    geometry.thumb = isVertical_ ? Rect{0, start, track.width, length} : Rect{start, 0, length, track.height};
    return geometry;
}

Part ScrollBar::HitTest(Point point) {
    const ScrollBarGeometry geometry = GetGeometry();
    // The thumb lies within the track and so has to be tested first; what remains of the track is
    // either before or after it.
    if (geometry.thumb.Contains(point)) return kPartIndicator;
    if (geometry.track.Contains(point))
        return Along(point) < Along(geometry.thumb.GetOrigin()) ? kPartPageUp : kPartPageDown;
    if (geometry.upArrow.Contains(point)) return kPartUpButton;
    return geometry.downArrow.Contains(point) ? kPartDownButton : kPartNone;
}

void ScrollBar::DragThumb(Point start) {
    const ScrollBarGeometry geometry = GetGeometry();
    const double travel = Along(geometry.track.GetSize()) - Along(geometry.thumb.GetSize());
    // If the thumb can move 150 points over a range of 300, each point is worth 2 values. A thumb
    // that fills its track has no travel, and dragging it changes nothing.
    const double valuesPerPoint = travel > 0 ? (double(GetMaximum()) - GetMinimum()) / travel : 0;
    const int32_t first = GetValue();
    // Each position is reckoned from where the drag began and not from the last one, so rounding
    // errors don't add up, and going back to the start brings back the first value.
    for (TrackedMouse mouse; (mouse = TrackMouse()).what != TrackedMouse::kUp;)
        SetValue(ToValue(first + Along(ConvertFromGlobal(mouse.global) - start) * valuesPerPoint));
}

/// Steps while the mouse stays on the part; so paging ends when the thumb arrives.
void ScrollBar::Repeat(Part part, Point start) {
    // A page keeps one line of the old view in sight: a view size of 100 with lines of 10 steps by
    // 90. In a view smaller than two lines it still steps by a whole line.
    const double size = part == kPartPageUp || part == kPartPageDown
                            ? std::max(lineSize_, GetViewSize() - lineSize_)
                            : lineSize_;
    const double step = part == kPartPageUp || part == kPartUpButton ? -size : size;
    SetValue(ToValue(GetValue() + step));
    double due = GetCurrentEventTime() + kFirstRepeatSeconds;
    for (Point point = start;;) {
        // Waits no longer than until the next step is due, so that steps come while the mouse
        // rests.
        const TrackedMouse mouse = TrackMouse(due - GetCurrentEventTime());
        if (mouse.what == TrackedMouse::kUp) return;
        if (mouse.what == TrackedMouse::kDragged) point = ConvertFromGlobal(mouse.global);
        // Tested anew each round with the last known point, for the thumb moves even when the
        // mouse doesn't.
        const bool isOnPart = GetPartHit(point) == part;
        SetHilite(isOnPart ? part : Part(kPartNone));
        // A drag that comes before the time changes the hilite but makes no step.
        if (GetCurrentEventTime() < due) continue;
        // Counted from now and not from the missed time, so slow handlers don't cause a burst of
        // steps to catch up.
        due = GetCurrentEventTime() + kRepeatSeconds;
        if (isOnPart) SetValue(ToValue(GetValue() + step));
    }
}

void ScrollBar::Draw(Canvas& canvas) {
    const Rect thumb = GetGeometry().thumb.Inset(2, 2);
    if (thumb.IsEmpty()) return;
    const ThemeColor color = GetHilite() == kPartIndicator ? ThemeColor::kSecondText : ThemeColor::kFieldEdge;
    canvas.FillPath(Path().AddRoundedRect(thumb, std::min(thumb.width, thumb.height) / 2),
                    GetThemeColor(color, GetAppearance(*this)));
}

ScrollView::ScrollView(uint32_t options, bool smallBars)
    : View(std::make_unique<ViewPeer>(), kKindScrollView),
      barWidth_(smallBars ? kThemeSmallScrollBarWidth : kThemeScrollBarWidth) {
    AddFeatures(kFeatureEmbedding);
    for (const int axis : {0, 1}) {
        if (!(options & (axis ? kVertical : kHorizontal))) continue;
        bars_[axis] = ScrollBar::Create(axis == 1);
        AddSubview(bars_[axis]);
        // The index is the axis: 0 for the horizontal bar, 1 for the vertical. The handler steps
        // aside while isArranging_ is set, since the view itself is then changing the bars, and it
        // answers not handled so that other handlers get the event too. It captures a bare
        // pointer, because a Ref held by the view's own member would keep the view alive forever.
        barWatchers_[axis] = EventHandler(
            *bars_[axis], {kEventControlValueFieldChanged, kEventControlVisibilityChanged},
            [this](Event& event) {
                const Ref<View> self = this;
                if (!isArranging_)
                    event.GetType() == kEventControlValueFieldChanged ? ScrollToBars() : Arrange();
                return kEventNotHandled;
            });
    }
}

Ref<ScrollView> ScrollView::Create(uint32_t options, bool smallBars) {
    return Adopt(new ScrollView(options, smallBars));
}

void ScrollView::SetAutoHidesScrollBars(bool hides) {
    if (std::exchange(autoHides_, hides) == hides) return;
    // Arrange() leaves the visibility alone once autoHides_ is off, so bars that it had hidden
    // must be shown here.
    for (const auto& bar : bars_)
        if (bar && !hides) bar->SetVisible(true);
    Arrange();
}

EventStatus ScrollView::HandleByDefault(Event& event) {
    switch (event.GetType()) {
        case kEventControlAddedSubview:
        case kEventControlBoundsChanged:
        case kEventScrollableInfoChanged:
            Arrange();
            return kEventHandled;
        case kEventMouseWheel:
            return ScrollByWheel(event);
        default:
            return View::HandleByDefault(event);
    }
}

View* ScrollView::GetContent() const {
    // The rearmost: a fade, for one, lays its picture among the subviews.
    for (auto view = GetSubviews().rbegin(); view != GetSubviews().rend(); ++view)
        if ((*view)->HasHandler(kEventScrollableGetInfo)) return view->get();
    return nullptr;
}

ScrollInfo ScrollView::AskContent() const {
    Event question(kEventScrollableGetInfo);
    if (View* content = GetContent()) content->Send(question);
    return question.Get(kParamScrollInfo);
}

void ScrollView::Arrange() {
    // Placing and showing bars sends events that lead back here; the flag ends that recursion at
    // once.
    if (std::exchange(isArranging_, true)) return;
    // Comes before the questions, as the content's view size may depend on its frame.
    PlaceViews();
    // One bar takes room, which may call for the other.
    for (int round = 0; round < 2 && autoHides_; ++round) {
        // Take a view of 100 by 100 with bars of 15, both hidden, and an image of 95 by 120, where
        // the content reports its frame as its view size. The first round shows only the vertical
        // bar, which leaves a width of 85; the second finds 95 > 85 and shows the horizontal one
        // too.
        const ScrollInfo info = AskContent();
        for (const int axis : {0, 1})
            if (bars_[axis])
                bars_[axis]->SetVisible(Along(axis, info.imageSize) > Along(axis, info.viewSize));
        PlaceViews();
    }
    // SetValue() clamps to the new maximum. With an origin of 300, an image of 350 and a view of
    // 100, the bar ends up at 250, and ScrollToBars() then sees the difference and moves the
    // content there.
    UpdateBars(AskContent());
    isArranging_ = false;
    ScrollToBars();  // the content may have shrunk from under the view
}

void ScrollView::PlaceViews() {
    const auto taken = [this](int axis) {
        return bars_[axis] && bars_[axis]->IsLatentlyVisible() ? barWidth_ : 0;
    };
    const Size whole = GetBounds().GetSize();
    // The indexes are crossed because the vertical bar takes from the width and the horizontal one
    // from the height. Each bar ends where the other begins, so the corner between them stays
    // free.
    const Size room{std::max(0.0, whole.width - taken(1)), std::max(0.0, whole.height - taken(0))};
    if (bars_[0]) bars_[0]->SetFrame({0, whole.height - barWidth_, room.width, barWidth_});
    if (bars_[1]) bars_[1]->SetFrame({whole.width - barWidth_, 0, barWidth_, room.height});
    if (View* content = GetContent()) content->SetFrame(Rect::At({}, room));
}

void ScrollView::UpdateBars(const ScrollInfo& info) {
    // Without the flag, the first bar to change would scroll the content before the other is up to
    // date. The old state is put back instead of false, as Arrange() calls this with the flag
    // already set.
    const bool wasArranging = std::exchange(isArranging_, true);
    // A copy, because Along() takes a point by non-const reference.
    Point origin = info.origin;
    for (const int axis : {0, 1}) {
        if (!bars_[axis]) continue;
        // The maximum goes before the value, which would otherwise be clamped to the old one.
        bars_[axis]->SetMaximum(
            std::max(0, ToValue(Along(axis, info.imageSize) - Along(axis, info.viewSize))));
        bars_[axis]->SetViewSize(ToValue(Along(axis, info.viewSize)));
        bars_[axis]->SetLineSize(ToValue(Along(axis, info.lineSize)));
        bars_[axis]->SetValue(ToValue(Along(axis, origin)));
    }
    isArranging_ = wasArranging;
}

void ScrollView::ScrollToBars() {
    // Bars hold whole numbers, so the comparison below rounds the origin as well: at 10.4 and a
    // bar at 10 nothing has moved, and the content keeps its fraction.
    const Point before = AskContent().origin;
    Point origin = before;
    for (const int axis : {0, 1})
        if (bars_[axis] && bars_[axis]->GetValue() != ToValue(Along(axis, origin)))
            Along(axis, origin) = bars_[axis]->GetValue();
    View* content = GetContent();
    if (!content || origin == before) return;
    Event event(kEventScrollableScrollTo);
    event.Set(kParamOrigin, origin);
    content->Send(event);
    UpdateBars(AskContent());  // it may have refused
}

EventStatus ScrollView::ScrollByWheel(const Event& event) {
    constexpr double kMaxLine = 20;  // a notch over tall rows shouldn't leap a page
    Point lines = event.Get(kParamWheelLines), points = event.Get(kParamWheelPoints);
    if (event.Get(kParamModifiers) & kShiftKey) {
        std::swap(lines.x, lines.y);
        std::swap(points.x, points.y);
    }
    const Size lineSize = AskContent().lineSize;
    EventStatus status = kEventNotHandled;
    for (const int axis : {0, 1}) {
        // Exact points win over lines when the event has both. Three lines over rows of 50 points
        // make 3 * 20 = 60 points.
        const double distance = points != Point()
                                    ? Along(axis, points)
                                    : Along(axis, lines) * std::min(kMaxLine, Along(axis, lineSize));
        // An axis with nothing to scroll doesn't count as handled, so the event may still serve
        // another view.
        if (!bars_[axis] || distance == 0 || bars_[axis]->GetMaximum() == 0) continue;
        double whole = 0;
        // Bars move by whole values and the rest is saved for the next event: three events of 0.4
        // add up to 1.2, which moves the bar by 1 and leaves 0.2. The sign is kept, so small moves
        // back and forth cancel out.
        Along(axis, wheelRest_) = std::modf(Along(axis, wheelRest_) + distance, &whole);
        bars_[axis]->SetValue(ToValue(bars_[axis]->GetValue() - whole));
        status = kEventHandled;
    }
    return status;
}

}  // namespace platform
