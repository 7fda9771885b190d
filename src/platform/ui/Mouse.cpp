// One router decides who gets the mouse: it sees a window's events before any widget does.
#include "platform/base/MainLoop.h"
#include "platform/graphics/QtGraphics.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPointer>
#include <QStyleHints>
#include <QWindow>
#include <cmath>
#include <deque>

namespace platform {
namespace {

double Distance(Point a, Point b) {
    return std::abs(a.x - b.x) + std::abs(a.y - b.y);
}

MouseButton ToButton(Qt::MouseButton button) {
    if (button == Qt::LeftButton) return MouseButton::kPrimary;
    return button == Qt::RightButton ? MouseButton::kSecondary : MouseButton::kMiddle;
}

/// The same parameters, with the mouse in the view's coordinates.
Event ForView(EventType type, const Event& mouseEvent, const View& view) {
    Event event(type);
    static_cast<Parameters&>(event) = mouseEvent;
    event.Set(kParamMouse, view.ConvertFromGlobal(mouseEvent.Get(kParamGlobalMouse)));
    return event;
}

bool IgnoresFirstClick(Window& window, View& view, const Event& mouseDown) {
    Event question = ForView(kEventControlGetClickActivation, mouseDown, view);
    if (view.Send(question) != kEventHandled) {
        question = ForView(kEventWindowGetClickActivation, mouseDown, view);
        if (window.Send(question) != kEventHandled) return false;
    }
    const ClickActivation answer = question.Get(kParamClickActivation);
    return answer == ClickActivation::kIgnore || answer == ClickActivation::kActivateAndIgnore;
}

bool IsInput(QEvent::Type type) {
    return type == QEvent::MouseButtonPress || type == QEvent::MouseButtonRelease ||
           type == QEvent::MouseButtonDblClick || type == QEvent::MouseMove || type == QEvent::Wheel ||
           type == QEvent::KeyPress || type == QEvent::KeyRelease;
}

}  // namespace

class MouseRouter {
public:
    static MouseRouter& Get() {
        static auto* const router = new MouseRouter;  // views may outlive main
        return *router;
    }

    bool Route(Window& window, QWindow& source, QEvent& event);
    TrackedMouse Track(std::optional<double> timeout);
    void EndClick(bool cancelled);
    void Note(Window* window, Point global);
    /// Whether it comes where the last click was, and at most so many times later as a double click takes.
    bool Follows(const QMouseEvent& press, int doubleClickTimes) const;
    bool IsAtLastClick(const QMouseEvent& event, int slack) const;

    Point mouse;
    const Window* windowUnderMouse = nullptr;  // only compared
    const View* clicked = nullptr;             // likewise
    std::vector<TrackingRegion*> regions;
    bool isDown = false, wasCancelled = false, hasLeftClick = false;

    /// Qt knows no views that let the mouse through: those in front of the control become transparent for
    /// now.
    void Uncover(const View* control);

private:
    struct HeldEvent {
        QPointer<QWindow> window;
        std::unique_ptr<QEvent> event;
    };

    bool RouteMouse(Window& window, const QMouseEvent& native);
    bool Press(Window& window, const QMouseEvent& native);
    bool Click(Window& window, Event& mouseDown);
    bool Move(Window& window, const QMouseEvent& native);
    bool Wheel(Window& window, const QWheelEvent& native);
    int CountClick(const QMouseEvent& native);
    Event MakeEvent(EventType type, Window& window) const;
    void Wake();
    void Replay();

    Qt::MouseButton button_ = Qt::NoButton;
    bool qtHasClick_ = false, hasMoved_ = false;
    int clickCount_ = 0;
    bool wasClickLost_ = false;  // the second press of a double click, since the mouse rests there
    quint64 lastClickTime_ = 0, lastPause_ = 0;
    QPointF lastClickPlace_;
    std::vector<NestedLoop*> waiting_;
    std::vector<QPointer<QWidget>> uncovered_;

    // Qt delivers all that is waiting before a loop can end. What follows the release of a tracked click is
    // held back until the click's handler has gone on, or a second click would overtake the first.
    std::deque<HeldEvent> held_;
    const QEvent* replayed_ = nullptr;
    Timer replay_{[this] { Replay(); }};
};

bool MouseRouter::Route(Window& window, QWindow& source, QEvent& event) {
    if (IsInput(event.type()) && replay_.IsScheduled() && &event != replayed_) {
        held_.push_back({&source, std::unique_ptr<QEvent>(event.clone())});
        return true;
    }
    if (IsInput(event.type()) && QApplication::activePopupWidget()) {
        qtHasClick_ = false;  // a menu takes the release
        return false;
    }
    const auto note = [&](const QSinglePointEvent& native) {
        NoteModifiers(FromQtModifiers(native.modifiers()));
        Note(&window, ToGlobal(window, source, FromQt(native.position())));
    };
    switch (event.type()) {
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonRelease:
        case QEvent::MouseMove:
            note(static_cast<QMouseEvent&>(event));
            return RouteMouse(window, static_cast<QMouseEvent&>(event));
        case QEvent::MouseButtonDblClick:
            return !qtHasClick_;  // its press has come before
        case QEvent::Wheel:
            note(static_cast<QWheelEvent&>(event));
            return Wheel(window, static_cast<QWheelEvent&>(event));
        case QEvent::Hide:
            if (!source.isTopLevel()) return false;  // a video's: the mouse stays over the window
            if (windowUnderMouse == &window) EndClick(true);
            [[fallthrough]];
        case QEvent::Leave:
            if (windowUnderMouse == &window && !isDown) Note(nullptr, mouse);
            return false;
        case QEvent::KeyPress:
        case QEvent::KeyRelease:
            return RouteKey(window, static_cast<QKeyEvent&>(event));
        case QEvent::DragEnter:
        case QEvent::DragMove:
        case QEvent::DragLeave:
        case QEvent::Drop:
            return RouteDrag(window, source, event);
        default:
            return false;
    }
}

void MouseRouter::Replay() {
    if (held_.empty()) return;
    const HeldEvent next = std::move(held_.front());
    held_.pop_front();
    if (!held_.empty()) replay_.Start(0);
    const QWindow* modal = QGuiApplication::modalWindow();
    if (!next.window || !next.window->isVisible() || (modal && modal != next.window)) return;
    replayed_ = next.event.get();
    QCoreApplication::sendEvent(next.window, next.event.get());
    replayed_ = nullptr;
}

bool MouseRouter::RouteMouse(Window& window, const QMouseEvent& native) {
    if (native.type() == QEvent::MouseMove) return Move(window, native);
    if (native.type() == QEvent::MouseButtonPress) return Press(window, native);
    if (isDown && native.button() == button_) {
        if (!waiting_.empty()) replay_.Start(0);
        EndClick(false);
    }
    return !qtHasClick_;
}

bool MouseRouter::Press(Window& window, const QMouseEvent& native) {
    if (isDown && (native.buttons() & button_) && native.button() != button_) return true;
    EndClick(true);
    qtHasClick_ = false;
    if (!(native.button() & (Qt::LeftButton | Qt::RightButton | Qt::MiddleButton))) return true;
    ForgetKeys();
    WindowPeer::SetShowsFocus(false);
    if (FindViewAt(window, mouse).GetKind().kind != kKindMenuBar) window.GetPeer().TakeKeysFromMenuBar();
    Event mouseDown = MakeEvent(kEventMouseDown, window);
    mouseDown.Set(kParamButton, ToButton(native.button()));
    mouseDown.Set(kParamClickCount, CountClick(native));
    button_ = native.button();
    isDown = true;
    hasMoved_ = wasCancelled = false;
    if (Click(window, mouseDown)) return true;
    isDown = false;
    qtHasClick_ = true;
    return false;
}

/// False leaves the click to one of Qt's controls.
bool MouseRouter::Click(Window& window, Event& mouseDown) {
    if (GetEventDispatcherTarget().Send(mouseDown) == kEventHandled ||
        window.Send(mouseDown) == kEventHandled)
        return true;
    const Ref<View> view = window.GetRootView().GetViewForMouseEvent(mouseDown);
    // The second press of a double click is for what got the first one, not for what that has brought there.
    // Who goes on clicking means it.
    if (clickCount_ == 1) clicked = view.get();
    if (clickCount_ == 2 && view != clicked && !std::exchange(wasClickLost_, true)) return true;
    if (!view->IsEnabled() || (!window.IsActive() && IgnoresFirstClick(window, *view, mouseDown)))
        return true;

    const MouseButton button = mouseDown.Get(kParamButton);
    if (button == MouseButton::kPrimary) {
        if ((view->GetFeatures() & kFeatureFocusOnClick) && !view->HasFocus()) window.SetFocus(view.get());
        if (view->Send(ForView(kEventControlClick, mouseDown, *view)) != kEventNotHandled) return true;
    }
    if (view->GetPeer().IsQtControl()) {
        Uncover(view.get());
        return false;
    }
    if (button == MouseButton::kSecondary)
        view->Send(ForView(kEventControlContextualMenuClick, mouseDown, *view));
    if (button != MouseButton::kPrimary) return true;
    Event track = ForView(kEventControlTrack, mouseDown, *view);
    if (view->Send(track) == kEventHandled && track.Get(kParamPart) != kPartNone)
        view->SendHit(track.Get(kParamPart));
    return true;
}

bool MouseRouter::Move(Window& window, const QMouseEvent& native) {
    if (isDown && !(native.buttons() & button_)) EndClick(true);  // the release went elsewhere
    if (isDown) {
        hasMoved_ = true;
        Wake();
        return true;
    }
    if (qtHasClick_ && native.buttons()) return false;
    View& view = FindViewAt(window, mouse);
    Uncover(view.GetPeer().IsQtControl() ? &view : nullptr);
    view.Send(ForView(kEventMouseMoved, MakeEvent(kEventMouseMoved, window), view));
    return false;  // Qt times the tooltips and shapes the pointer
}

bool MouseRouter::Wheel(Window& window, const QWheelEvent& native) {
    Event event = MakeEvent(kEventMouseWheel, window);
    const double linesPerUnit = QGuiApplication::styleHints()->wheelScrollLines() / 120.0;
    event.Set(kParamWheelLines, FromQt(QPointF(native.angleDelta()) * linesPerUnit));
    // On X11 Qt's pixels are the driver's units, which may be anything.
    if (native.phase() != Qt::NoScrollPhase)
        event.Set(kParamWheelPoints, FromQt(QPointF(native.pixelDelta())));
    return FindViewAt(window, mouse).Send(event) == kEventHandled;
}

bool MouseRouter::Follows(const QMouseEvent& press, int doubleClickTimes) const {
    const QStyleHints* hints = QGuiApplication::styleHints();
    const quint64 longest = quint64(doubleClickTimes * hints->mouseDoubleClickInterval());
    return press.button() == button_ && press.timestamp() - lastClickTime_ < longest &&
           IsAtLastClick(press, hints->mouseDoubleClickDistance());
}

bool MouseRouter::IsAtLastClick(const QMouseEvent& event, int slack) const {
    return Distance(FromQt(event.globalPosition()), FromQt(lastClickPlace_)) <= slack;
}

int MouseRouter::CountClick(const QMouseEvent& native) {
    const bool goesOn = Follows(native, 1);
    // Two quick presses behind a longer pause are a new double click.
    const quint64 pause = native.timestamp() - lastClickTime_;
    wasClickLost_ &= Follows(native, 2) && 2 * pause >= lastPause_;
    lastPause_ = pause;
    lastClickTime_ = native.timestamp();
    lastClickPlace_ = native.globalPosition();
    hasLeftClick = false;
    return clickCount_ = goesOn ? clickCount_ + 1 : 1;
}

Event MouseRouter::MakeEvent(EventType type, Window& window) const {
    Event event(type);
    event.Set(kParamWindow, &window);
    event.Set(kParamGlobalMouse, mouse);
    event.Set(kParamModifiers, GetCurrentModifiers());
    return event;
}

void MouseRouter::Uncover(const View* control) {
    for (const auto& widget : std::exchange(uncovered_, {}))
        if (widget) widget->setAttribute(Qt::WA_TransparentForMouseEvents, false);
    for (const View* view = control; view && view->GetSuperview(); view = view->GetSuperview()) {
        for (const auto& sibling : view->GetSuperview()->GetSubviews()) {
            if (sibling == view) break;
            GetWidget(*sibling)->setAttribute(Qt::WA_TransparentForMouseEvents);
            uncovered_.emplace_back(GetWidget(*sibling));
        }
    }
}

void MouseRouter::Note(Window* window, Point global) {
    mouse = global;
    windowUnderMouse = window;
    for (TrackingRegion* region : std::vector(regions))
        if (std::ranges::find(regions, region) != regions.end()) region->Update();
}

void MouseRouter::Wake() {
    for (NestedLoop* loop : waiting_) loop->Quit(1);
}

void MouseRouter::EndClick(bool cancelled) {
    if (!std::exchange(isDown, false)) return;
    wasCancelled = cancelled;
    Wake();
}

TrackedMouse MouseRouter::Track(std::optional<double> timeout) {
    if (isDown && !hasMoved_) {
        NestedLoop loop;
        Timer timer([&] { loop.Quit(1); });
        if (timeout) timer.Start(*timeout);
        waiting_.push_back(&loop);
        const bool programEnds = loop.Run() != 1;
        waiting_.pop_back();
        if (programEnds) EndClick(true);
    }
    // A move that came with the release is still told first.
    const bool moved = std::exchange(hasMoved_, false) && !wasCancelled;
    const auto what = moved ? TrackedMouse::kDragged : isDown ? TrackedMouse::kTimedOut : TrackedMouse::kUp;
    return {what, mouse, GetCurrentModifiers()};
}

bool RouteInput(Window& window, QWindow& source, QEvent& event) {
    return MouseRouter::Get().Route(window, source, event);
}

void RouteMouseOfChild(QWindow& child, View& host) {
    struct Filter : QObject {
        Filter(QWindow& child, View& host) : QObject(&child), host(GetWidget(host)) {
            child.installEventFilter(this);
        }
        bool eventFilter(QObject* child, QEvent* event) override {
            const View* view = ViewPeer::FindView(host);
            const Ref<Window> window = view ? view->GetWindow() : nullptr;
            return window && RouteInput(*window, static_cast<QWindow&>(*child), *event);
        }
        QPointer<QWidget> host;
    };
    new Filter(child, host);  // the child owns it
}

View& FindViewAt(Window& window, Point global) {
    View& root = window.GetRootView();
    View* hit = root.GetSubviewHit(root.ConvertFromGlobal(global), true);
    return hit ? *hit : root;
}

/// Qt's own global position may be ahead of what the window knows of its place.
Point ToGlobal(const Window& window, const QWindow& source, Point point) {
    for (const QWindow* child = &source; !child->isTopLevel(); child = child->parent())
        point = point + FromQt(QPointF(child->position()));
    return point + window.GetStructureBounds().GetOrigin();
}

void NoteMouse(Window* window, Point global) {
    MouseRouter::Get().Note(window, global);
}

void CancelClick() {
    MouseRouter::Get().EndClick(true);
}

bool WasClickCancelled() {
    return MouseRouter::Get().wasCancelled;
}

void UncoverControl(const View& control) {
    MouseRouter::Get().Uncover(&control);
}

TrackedMouse TrackMouse(std::optional<double> timeoutSeconds) {
    return MouseRouter::Get().Track(timeoutSeconds);
}

bool IsDoubleClick(const QMouseEvent& press) {
    return MouseRouter::Get().Follows(press, 1);
}

bool StaysAtLastClick(const QMouseEvent& move) {
    MouseRouter& router = MouseRouter::Get();
    router.hasLeftClick |= !router.IsAtLastClick(move, QGuiApplication::styleHints()->startDragDistance());
    return !router.hasLeftClick;
}

void EndDoubleClick(const Window* window) {
    MouseRouter& router = MouseRouter::Get();
    if (router.windowUnderMouse == window) router.clicked = nullptr;
}

bool StillDown() {
    return MouseRouter::Get().isDown;
}

bool WaitMouseMoved(Point global) {
    constexpr double kSlack = 4;
    for (TrackedMouse mouse; (mouse = TrackMouse()).what != TrackedMouse::kUp;)
        if (Distance(mouse.global, global) > kSlack) return true;
    return false;
}

Point GetGlobalMouse() {
    return MouseRouter::Get().mouse;
}

void SetCursor(const Cursor& cursor) {
    constexpr Qt::CursorShape kShapes[] = {Qt::ArrowCursor, Qt::IBeamCursor, Qt::SplitHCursor,
                                           Qt::DragCopyCursor};
    if (QGuiApplication::overrideCursor()) QGuiApplication::restoreOverrideCursor();
    if (cursor.shape != CursorShape::kArrow) QGuiApplication::setOverrideCursor(kShapes[int(cursor.shape)]);
}

TrackingRegion::TrackingRegion(View& view, Region region) : view_(view), region_(std::move(region)) {
    MouseRouter::Get().regions.push_back(this);
}

TrackingRegion::~TrackingRegion() {
    std::erase(MouseRouter::Get().regions, this);
}

void TrackingRegion::Change(Region region) {
    region_ = std::move(region);
    Update();
}

void TrackingRegion::Update() {
    const MouseRouter& router = MouseRouter::Get();
    const Point point = view_.ConvertFromGlobal(router.mouse);
    const bool isInside = view_.GetWindow() && view_.GetWindow() == router.windowUnderMouse &&
                          region_.Contains(point) && view_.GetVisibleRect().Contains(point);
    if (std::exchange(isInside_, isInside) == isInside) return;
    Event event(isInside ? kEventMouseEntered : kEventMouseExited);
    event.Set(kParamTrackingRegion, this);
    event.Set(kParamGlobalMouse, router.mouse);
    view_.Send(event);
}

}  // namespace platform
