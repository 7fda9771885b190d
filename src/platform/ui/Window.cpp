#include "platform/ui/Window.h"

#include "platform/base/MainLoop.h"
#include "platform/graphics/QtGraphics.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"

#include <QApplication>
#include <QHelpEvent>
#include <QMenuBar>
#include <QScreen>
#include <QStyleHints>
#include <QTextLayout>
#include <QToolTip>
#include <QWindow>
#include <cmath>
#include <numbers>

namespace platform {
namespace {

constexpr double kAnimationSeconds = 0.2;
constexpr double kFocusRingOutset = 4;
constexpr double kPanelAndTitle = 72;  // an estimate, for where the desktop doesn't tell

bool showsFocus = false;

/// The one that was last active first.
std::vector<Window*>& GetWindows() {
    static auto* const windows = new std::vector<Window*>;  // windows may outlive main
    return *windows;
}

void MoveToFront(Window* window) {
    if (std::erase(GetWindows(), window)) GetWindows().insert(GetWindows().begin(), window);
}

/// Of the frontmost view at the point that has one; views that the mouse passes count too.
std::string FindHelpText(View& view, Point point) {
    for (const auto& subview : view.GetSubviews()) {
        if (!subview->IsLatentlyVisible() || !subview->GetFrame().Contains(point)) continue;
        std::string text = FindHelpText(*subview, point - subview->GetFrame().GetOrigin());
        if (!text.empty()) return text;
        if (view.GetSubviewHit(point, false) == subview) break;  // it covers the rest
    }
    if (!view.GetHelpText().empty()) return view.GetHelpText();
    if (const auto* label = view.As<StaticText>()) return label->GetHiddenText();
    const auto* popup = view.As<PopupButton>();
    return popup ? popup->GetHiddenText() : "";
}

/// In lines that also break long words: Qt would stretch a name of a thousand letters across the screen.
QString FoldHelpText(const std::string& helpText) {
    constexpr int kWidth = 480, kMaxLines = 12, kMaxLength = 5000;
    QString text = QString::fromStdString(helpText).left(kMaxLength);
    QTextLayout layout(text.replace('\n', QChar::LineSeparator), QToolTip::font());
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(option);
    QStringList lines;
    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        if (lines.size() == kMaxLines) {
            lines.back() += QChar(0x2026);  // …
            break;
        }
        line.setLineWidth(kWidth);
        lines += text.mid(line.textStart(), line.textLength()).remove(QChar::LineSeparator);
    }
    layout.endLayout();
    return lines.join('\n');
}

void CollectInReadingOrder(View& view, std::vector<Ref<View>>& views) {
    if (!view.IsLatentlyVisible() || !view.IsEnabled()) return;
    views.emplace_back(&view);
    for (auto subview = view.GetSubviews().rbegin(); subview != view.GetSubviews().rend(); ++subview)
        CollectInReadingOrder(**subview, views);
}

bool Press(View* button, const Window& window) {
    if (!button || button->GetWindow() != &window || !button->IsVisible() || !button->IsEnabled())
        return false;
    button->Send(Event(kEventAccessiblePress));
    return true;
}

Rect Interpolate(const Rect& from, const Rect& to, double part) {
    const auto mix = [part](double a, double b) { return std::round(std::lerp(a, b, part)); };
    return {mix(from.x, to.x), mix(from.y, to.y), mix(from.width, to.width), mix(from.height, to.height)};
}

/// Null while no screen is connected.
const QScreen* FindNearestScreen(Point point) {
    const auto distance = [point](const QScreen* screen) {
        const Rect area = FromQt(QRectF(screen->geometry()));
        const double x = std::max({area.x - point.x, point.x - area.GetRight(), 0.0}),
                     y = std::max({area.y - point.y, point.y - area.GetBottom(), 0.0});
        return std::hypot(x, y);
    };
    const QList<QScreen*> screens = QGuiApplication::screens();
    return screens.isEmpty() ? nullptr : *std::ranges::min_element(screens, {}, distance);
}

void MoveQtFocus(const Window& window, Qt::FocusReason reason) {
    const View* focus = window.GetFocus();
    (focus ? GetWidget(*focus) : GetWidget(window))->setFocus(reason);
}

}  // namespace

void ShowHelpText(QWidget& widget, const QHelpEvent& event, const std::string& helpText,
                  Appearance appearance) {
    const QString text = FoldHelpText(helpText);
    if (text.isEmpty()) return QToolTip::hideText();
    const auto color = [appearance](ThemeColor which) { return ToQt(GetThemeColor(which, appearance)); };
    QPalette palette = QToolTip::palette();
    palette.setColor(QPalette::ToolTipBase, color(ThemeColor::kMenu));
    palette.setColor(QPalette::ToolTipText, color(ThemeColor::kDisabledEdge));  // which draws the frame
    QToolTip::setPalette(palette);
    // Qt would take a file name with brackets for markup.
    QToolTip::showText(event.globalPos(),
                       "<p style='white-space:pre; margin:3px 5px; color:" + color(ThemeColor::kText).name() +
                           "'>" + text.toHtmlEscaped() + "</p>",
                       &widget, QRect(event.pos(), QSize()).adjusted(-16, -16, 16, 16));
    // Else it would take the click on what lies below it.
    for (const QWidget* each : QApplication::topLevelWidgets()) {
        if (each->inherits("QTipLabel") && each->windowHandle())
            each->windowHandle()->setFlag(Qt::WindowTransparentForInput);
    }
}

class WindowPeer::Widget : public QWidget {
public:
    explicit Widget(Window& owner)
        : QWidget(nullptr, owner.GetClass() == WindowClass::kDocument ? Qt::Window : Qt::Dialog),
          owner(&owner) {
        setPalette(MakePalette(owner.GetAppearance()));
        setFocus();  // or Qt would pick a field when the window becomes active
        const auto constrain = [this] {
            if (this->owner) this->owner->Send(Event(kEventWindowConstrain));
        };
        const auto watch = [this, constrain](const QScreen* screen) {
            connect(screen, &QScreen::availableGeometryChanged, this, constrain);
        };
        std::ranges::for_each(QGuiApplication::screens(), watch);
        connect(qGuiApp, &QGuiApplication::screenAdded, this, watch);
        connect(qGuiApp, &QGuiApplication::screenRemoved, this, constrain);
    }

    QWindow& GetNativeWindow() {
        if (!windowHandle()) {
            create();
            windowHandle()->installEventFilter(this);
        }
        return *windowHandle();
    }

    Window* owner;  // null once that has died

private:
    bool eventFilter(QObject*, QEvent* event) override {
        const Ref<Window> window = owner;
        if (!window) return false;
        if (event->type() != QEvent::Close) return RouteInput(*window, *windowHandle(), *event);
        event->ignore();
        // The second click of a double one isn't for what lay below what the first one has closed.
        const double now = GetCurrentEventTime(), pause = now - std::exchange(lastClose_, now);
        if (pause * 1000 < QGuiApplication::styleHints()->mouseDoubleClickInterval()) return true;
        if (window->GetAttributes() & kWindowCloseBox)
            CallOnMainLoop([window] { window->Send(Event(kEventWindowClose)); });
        return true;
    }

    bool event(QEvent* event) override {
        const Ref<Window> window = owner;
        if (!window) return QWidget::event(event);
        switch (event->type()) {
            case QEvent::ActivationChange:
                window->SetActive(isActiveWindow());
                break;
            case QEvent::Move:
                if (!isVisible()) break;  // some desktops leave a hidden window where its frame was
                [[fallthrough]];
            case QEvent::Resize:
                window->Arrange(FromQt(QRectF(geometry())));
                break;
            case QEvent::ToolTip:
                ShowHelp(*static_cast<QHelpEvent*>(event));
                return true;
            default:
                break;
        }
        return QWidget::event(event);
    }

    bool focusNextPrevChild(bool) override { return false; }  // the window moves its focus itself

    void ShowHelp(const QHelpEvent& event) {
        ShowHelpText(*this, event, FindHelpText(owner->GetRootView(), FromQt(QPointF(event.pos()))),
                     owner->GetAppearance());
    }

    double lastClose_ = 0;  // when the person last asked for that
};

QWidget* GetWidget(const Window& window) {
    return &window.GetPeer().GetWidget();
}

bool IsBlocked(const Window& window) {
    const QWindow* modal = QGuiApplication::modalWindow();
    const QWindow* native = GetWidget(window)->windowHandle();
    if (!modal || !native || modal == native || modal->isAncestorOf(native)) return false;
    return modal->modality() == Qt::ApplicationModal || native->isAncestorOf(modal);
}

WindowPeer::WindowPeer(Window& window) : window_(window), widget_(new Widget(window)), ring_(View::Create()) {
    ringDrawer_ = EventHandler(*ring_, {kEventControlDraw}, [this](Event& event) {
        const View* focus = window_.GetFocus();
        DrawThemeFocusRing(*event.Get(kParamCanvas), ring_->GetBounds(), window_.GetAppearance(),
                           (focus ? focus->focusRingRadius_ : 0) + kFocusRingOutset);
        return kEventHandled;
    });
    contentDrawer_ = EventHandler(*window.root_, {kEventControlDraw},
                                  [this](Event&) { return window_.Send(Event(kEventWindowDrawContent)); });
    platform::GetWidget(*window.root_)->setParent(widget_);
    platform::GetWidget(*window.root_)->show();
}

WindowPeer::~WindowPeer() {
    widget_->owner = nullptr;
    platform::GetWidget(*window_.root_)->setParent(nullptr);
    widget_->deleteLater();  // Qt may be inside one of its events
}

void WindowPeer::UpdateFocusRing() {
    const View* focus = window_.GetFocus();
    const bool isWanted = focus && showsFocus && window_.IsActive() && !focus->drawsOwnFocus_;
    const Rect visible = isWanted ? focus->GetVisibleRect() : Rect();
    if (visible.IsEmpty()) return ring_->RemoveFromSuperview();
    const Rect around = focus->ConvertTo(nullptr, visible).Inset(-kFocusRingOutset, -kFocusRingOutset);
    ring_->SetFrame(around.Intersected(window_.GetRootView().GetBounds()));
    window_.AddOverlay(ring_);
}

void WindowPeer::SetShowsFocus(bool shows) {
    if (std::exchange(showsFocus, shows) == shows) return;
    for (const auto& window : Window::GetAll()) {
        window->GetPeer().UpdateFocusRing();
        if (View* focus = window->GetFocus()) focus->Invalidate();
    }
}

void WindowPeer::TakeKeysFromMenuBar() {
    if (qobject_cast<QMenuBar*>(widget_->focusWidget())) MoveQtFocus(window_, Qt::ActiveWindowFocusReason);
}

Window::Window(WindowClass windowClass, Size contentSize, Appearance appearance)
    : class_(windowClass), appearance_(appearance), root_(View::Create()), content_(View::Create()) {
    peer_ = std::make_unique<WindowPeer>(*this);
    root_->SetWindow(this);
    root_->AddSubview(content_);
    content_->SetID(kContentViewID);
    SetBackground(GetThemeColor(ThemeColor::kGround, appearance));
    SetStructureBounds(Rect::At({}, contentSize));
    if (class_ == WindowClass::kSheet) SetModality(Modality::kWindow);
    GetWindows().push_back(this);
}

Window::~Window() {
    peer_.reset();  // it needs the root view
}

Ref<Window> Window::Create(WindowClass windowClass, Size contentSize, Appearance appearance) {
    return Adopt(new Window(windowClass, contentSize, appearance));
}

void Window::Dispose() {
    if (std::exchange(isDisposed_, true)) return;
    const Ref<Window> self = this;
    Hide();
    SetFocus(nullptr);
    animation_.reset();
    std::erase(GetWindows(), this);
    Send(Event(kEventWindowDispose));
    defaultButton_ = cancelButton_ = mainView_ = lender_ = nullptr;
    parent_.reset();
    root_->SetWindow(nullptr);
    for (View* holder : {content_.get(), root_.get()})
        while (!holder->GetSubviews().empty()) holder->GetSubviews().back()->RemoveFromSuperview();
}

std::vector<Ref<Window>> Window::GetAll() {
    return {GetWindows().begin(), GetWindows().end()};
}

Window* Window::GetFront() {
    const auto front = std::ranges::find_if(GetWindows(), &Window::IsVisible);
    return front == GetWindows().end() ? nullptr : *front;
}

EventTarget* Window::GetParentTarget() const {
    return &GetApplicationEventTarget();
}

EventStatus Window::HandleByDefault(Event& event) {
    switch (event.GetType()) {
        case kEventTextInput:
            return HandleKey(event);
        case kEventCommandProcess:
            if (event.Get(kParamCommand).commandID != kCommandClose || !(attributes_ & kWindowCloseBox))
                return kEventNotHandled;
            return Send(Event(kEventWindowClose));
        case kEventWindowClose:
            if (!Press(cancelButton_.get(), *this)) Hide();
            return kEventHandled;
        default:
            return kEventNotHandled;
    }
}

EventStatus Window::HandleKey(const Event& event) {
    const Modifiers modifiers = event.Get(kParamModifiers);
    const auto status = [](bool handled) { return handled ? kEventHandled : kEventNotHandled; };
    switch (event.Get(kParamCharacter)) {
        case kKeyTab:
            AdvanceFocus(modifiers & kShiftKey);
            return kEventHandled;
        case kKeyReturn:
        case kKeyEnter:
            return status(Press(defaultButton_.get(), *this));
        case kKeyEscape:
            if (cancelButton_) return status(Press(cancelButton_.get(), *this));
            // A panel or a sheet without such a button closes.
            if (class_ == WindowClass::kDocument || !(attributes_ & kWindowCloseBox)) return kEventNotHandled;
            CallOnMainLoop([self = Ref<Window>(this)] { self->Send(Event(kEventWindowClose)); });
            return kEventHandled;
        case kKeyF1 + 9:
            for (const auto& view : root_->GetSubviews())
                if (view->GetKind().kind == kKindMenuBar) return view->Send(Event(kEventMenuBarOpen));
            [[fallthrough]];
        default:
            return kEventNotHandled;
    }
}

std::string Window::GetTitle() const {
    return GetWidget(*this)->windowTitle().toStdString();
}

void Window::SetTitle(const std::string& title) {
    GetWidget(*this)->setWindowTitle(QString::fromStdString(title));
}

void Window::ChangeAttributes(uint32_t set, uint32_t clear) {
    attributes_ = (attributes_ | set) & ~clear;
    ApplySizeLimits(structure_.GetSize());
}

void Window::SetParent(Window* parent) {
    parent_ = parent == this ? nullptr : parent;
    hasOwnParent_ = bool(parent_);
}

void Window::SetModality(Modality modality) {
    modality_ = modality;
    GetWidget(*this)->setWindowModality(modality == Modality::kNone     ? Qt::NonModal
                                        : modality == Modality::kWindow ? Qt::WindowModal
                                                                        : Qt::ApplicationModal);
}

void Window::SetBackground(Color color) {
    root_->SetBackground(color);
}

void Window::SetTitleStripHeight(double height) {
    Rect structure = structure_;
    structure.height += height - std::exchange(stripHeight_, height);
    SetStructureBounds(structure);
}

void Window::ShowMenuBar() {
    const Ref<View> bar = CreateMenuBarView(appearance_);
    const Size size = bar->GetFrame().GetSize();
    bar->SetFrame(Rect::At({16, std::floor((stripHeight_ - size.height) / 2)}, size));
    root_->AddSubview(bar);
}

void Window::AddOverlay(Ref<View> view) {
    view->SetClickThrough(true);
    root_->AddSubview(std::move(view));
}

void Window::ChooseParent() {
    if (hasOwnParent_) return;
    parent_.reset();
    const bool isModal = modality_ != Modality::kNone;
    if (class_ == WindowClass::kDocument && !isModal) return;
    const auto isAbove = [this](const Window* window) {
        while (window && window != this) window = window->GetParent();
        return window != nullptr;
    };
    for (Window* window : GetWindows()) {
        if (!window->IsVisible() || isAbove(window)) continue;
        if (!isModal && window->class_ != WindowClass::kDocument) continue;
        parent_ = window;
        return;
    }
}

void Window::AskForSizes() {
    const auto ask = [this](EventType type, Size known) {
        Event event(type);
        return Send(event) == kEventHandled ? event.Get(kParamSize) : known;
    };
    SetSizeLimits(ask(kEventWindowGetMinimumSize, minimumSize_),
                  ask(kEventWindowGetMaximumSize, maximumSize_));
    const Rect content = GetContentBounds();
    SetContentBounds(Rect::At(content.GetOrigin(), ask(kEventWindowGetIdealSize, content.GetSize())));
}

void Window::Show() {
    if (isDisposed_ || IsVisible()) return;
    if (!std::exchange(wasShown_, true)) AskForSizes();
    ChooseParent();
    QWidget* widget = GetWidget(*this);
    // Most desktops do that themselves, but not Xfce.
    const bool isCentered =
        parent_ && QGuiApplication::platformName() == "xcb" && !widget->testAttribute(Qt::WA_Moved);
    if (isCentered) {
        const Size size = structure_.GetSize();
        const Point middle = parent_->structure_.GetCenter();
        SetStructureBounds(Rect::At({middle.x - size.width / 2, middle.y - size.height / 2}, size));
        ConstrainToScreen();
    }
    peer_->GetWidget().GetNativeWindow().setTransientParent(parent_ ? GetWidget(*parent_)->windowHandle()
                                                                    : nullptr);
    MoveToFront(this);
    if (modality_ != Modality::kNone) CancelClick();  // its release would never arrive
    if (isCentered || widget->testAttribute(Qt::WA_Moved)) widget->setGeometry(ToQt(structure_).toRect());
    widget->show();
    if (isCentered) widget->setAttribute(Qt::WA_Moved, false);  // next time, the parent may be elsewhere
}

void Window::Hide() {
    const Ref<Window> self = this;
    QuitModalLoop();
    if (!IsVisible()) return;
    const bool wasActive = isActive_;
    GetWidget(*this)->hide();
    SetActive(false);
    if (wasActive && parent_ && parent_->IsVisible()) GetWidget(*parent_)->activateWindow();
}

void Window::Select() {
    Show();
    QWidget* widget = GetWidget(*this);
    widget->setWindowState(widget->windowState() & ~Qt::WindowMinimized);
    MoveToFront(this);
    widget->raise();
    widget->activateWindow();
}

void Window::Collapse() {
    CancelClick();
    GetWidget(*this)->showMinimized();
}

bool Window::IsVisible() const {
    return GetWidget(*this)->isVisible();
}

bool Window::IsZoomed() const {
    return GetWidget(*this)->isMaximized() || GetWidget(*this)->isFullScreen();
}

double Window::GetDensity() const {
    return GetWidget(*this)->devicePixelRatioF();
}

void Window::SetActive(bool active) {
    if (active == isActive_ || (active && !IsVisible())) return;
    isActive_ = active;
    if (active) MoveToFront(this);
    if (active) peer_->TakeKeysFromMenuBar();
    ForgetKeys();
    NoteModifiers(FromQtModifiers(QGuiApplication::queryKeyboardModifiers()));  // they changed unseen
    root_->SendToTree(active ? kEventControlActivate : kEventControlDeactivate);
    peer_->UpdateFocusRing();
    if (!isDisposed_) Send(Event(active ? kEventWindowActivated : kEventWindowDeactivated));
}

void Window::StartDrag() {
    CancelClick();  // the desktop keeps the release
    if (IsVisible()) GetWidget(*this)->windowHandle()->startSystemMove();
}

Rect Window::GetStructureBounds() const {
    return structure_;
}

Rect Window::GetContentBounds() const {
    return {structure_.x, structure_.y + stripHeight_, structure_.width, structure_.height - stripHeight_};
}

void Window::SetContentBounds(const Rect& bounds) {
    SetStructureBounds({bounds.x, bounds.y - stripHeight_, bounds.width, bounds.height + stripHeight_});
}

void Window::SetStructureBounds(const Rect& bounds) {
    animation_.reset();
    PlaceAt(bounds);
}

void Window::PlaceAt(const Rect& bounds) {
    const Ref<Window> self = this;
    QWidget* widget = GetWidget(*this);
    const QRect whole = ToQt(bounds).toRect();
    const bool moves = bounds.GetOrigin() != structure_.GetOrigin();
    ApplySizeLimits(bounds.GetSize());
    // A window that is never told a place gets one from the desktop.
    moves ? widget->setGeometry(whole) : widget->resize(whole.size());
    Arrange(Rect::At(moves ? FromQt(QPointF(whole.topLeft())) : structure_.GetOrigin(),
                     FromQt(QSizeF(whole.size()))));
}

void Window::AnimateStructureBounds(const Rect& bounds) {
    if (!IsVisible()) return SetStructureBounds(bounds);
    double start = GetCurrentEventTime();
    // Else the second press of a double click may fall on the program behind.
    if (const Point mouse = GetGlobalMouse(); structure_.Contains(mouse) && !bounds.Contains(mouse))
        start += QGuiApplication::styleHints()->mouseDoubleClickInterval() / 1000.0;
    animation_ = std::make_unique<Timer>([this, from = structure_, bounds, start] {
        const double time = std::min(1.0, (GetCurrentEventTime() - start) / kAnimationSeconds);
        if (IsZoomed()) return animation_->Stop();  // who has done that meanwhile has decided
        if (time < 0) return;
        Rect next = Interpolate(from, bounds, (1 - std::cos(time * std::numbers::pi)) / 2);
        if (from.GetOrigin() == bounds.GetOrigin()) next = Rect::At(structure_.GetOrigin(), next.GetSize());
        if (time == 1) animation_->Stop();
        PlaceAt(next);
    });
    animation_->Start(1 / 60.0, true);
}

void Window::SetSizeLimits(Size minimum, Size maximum) {
    minimumSize_ = minimum;
    maximumSize_ = maximum;
    ApplySizeLimits(structure_.GetSize());
}

/// The limits are the user's: they make room for a size that the program sets.
void Window::ApplySizeLimits(Size structure) {
    const QSize size = ToQt(structure).toSize(), strip(0, int(stripHeight_));
    QWidget* widget = GetWidget(*this);
    if (!(attributes_ & kWindowResizable)) return widget->setFixedSize(size);
    widget->setMinimumSize((ToQt(minimumSize_).toSize() + strip).boundedTo(size));
    // Desktops won't maximise a window that names any maximum.
    const auto limit = [](double value, int added) {
        return value >= 32000 ? QWIDGETSIZE_MAX : int(value) + added;
    };
    widget->setMaximumSize(
        QSize(limit(maximumSize_.width, 0), limit(maximumSize_.height, strip.height())).expandedTo(size));
}

void Window::Arrange(const Rect& structure) {
    const Rect previous =
        Rect::At(structure_.GetOrigin() + content_->GetFrame().GetOrigin(), content_->GetFrame().GetSize());
    structure_ = structure;
    const Rect current = GetContentBounds();
    if (current == previous) return;
    root_->SetFrame(Rect::At({}, structure.GetSize()));
    content_->SetFrame(Rect::At({0, stripHeight_}, current.GetSize()));
    Event event(kEventWindowBoundsChanged);
    event.Set(kParamAttributes,
              (previous.GetSize() != current.GetSize() ? kBoundsSizeChanged : 0u) |
                  (previous.GetOrigin() != current.GetOrigin() ? kBoundsOriginChanged : 0u));
    event.Set(kParamPreviousBounds, previous);
    event.Set(kParamCurrentBounds, current);
    Send(event);
}

Rect Window::GetScreenBounds() const {
    const QScreen* screen = FindNearestScreen(structure_.GetCenter());
    return screen ? FromQt(QRectF(screen->availableGeometry())) : structure_;
}

double Window::GetRoomForContent() const {
    const Rect screen = GetScreenBounds();
    // Wayland tells neither where windows are nor what panels take. Most desktops begin in the middle.
    if (QGuiApplication::platformName().startsWith("wayland"))
        return (screen.height - kPanelAndTitle - stripHeight_ + minimumSize_.height) / 2;
    return screen.GetBottom() - std::max(structure_.y, screen.y) - stripHeight_;
}

/// Lower than a person may make it, if need be, but hardly narrower: what lies side by side would overlap.
Rect Window::FitToScreen(Rect bounds) const {
    constexpr double kDesktopTitleBar = 30, kSpareWidth = 32;
    Rect screen = GetScreenBounds();
    screen.y += kDesktopTitleBar;
    screen.height -=
        QGuiApplication::platformName().startsWith("wayland") ? kPanelAndTitle : kDesktopTitleBar;
    if (attributes_ & kWindowResizable) {
        bounds.width = std::min(bounds.width, std::max(screen.width, minimumSize_.width - kSpareWidth));
        bounds.height = std::min(bounds.height, screen.height);
    }
    bounds.x = std::max(std::min(bounds.x, screen.GetRight() - bounds.width), screen.x);
    bounds.y = std::max(std::min(bounds.y, screen.GetBottom() - bounds.height), screen.y);
    return bounds;
}

void Window::ConstrainToScreen() {
    if (IsZoomed()) return;
    const Rect bounds = FitToScreen(structure_);
    const bool hasPlace = GetWidget(*this)->testAttribute(Qt::WA_Moved) || IsVisible();
    SetStructureBounds(hasPlace ? bounds : Rect::At(structure_.GetOrigin(), bounds.GetSize()));
}

void Window::SetDefaultButton(Ref<View> button) {
    for (const Ref<View>& changed : {defaultButton_, button})
        if (changed) changed->Invalidate();
    defaultButton_ = std::move(button);
}

bool Window::SetFocus(View* view, Part part) {
    const Ref<Window> self = this;
    const Ref<View> next = view, previous = focus_;
    const auto offer = [](View& taker, Part offered) {
        Event event(kEventControlSetFocusPart);
        event.Set(kParamPart, offered);
        return taker.Send(event) == kEventHandled ? event.Get(kParamPart) : Part(kPartNone);
    };
    if (next && (next->window_ != this || !next->IsVisible() || !next->IsEnabled())) return false;

    lender_ = nullptr;
    // Handlers see the focus where it is going.
    const Part previousPart = focusPart_;
    focus_ = view;
    if (next != previous) focusPart_ = kPartNone;
    const Part taken = next ? offer(*next, part) : Part(kPartNone);
    if (focus_ != view) return false;  // a handler has moved it on
    if (next && taken == kPartNone && next != previous) {
        focus_ = previous && previous->window_ == this ? previous.get() : nullptr;
        focusPart_ = focus_ ? previousPart : Part(kPartNone);
        return false;
    }
    focusPart_ = taken;
    if (taken == kPartNone) focus_ = nullptr;
    if (previous && previous != next) offer(*previous, kPartNone);
    MoveQtFocus(*this, Qt::OtherFocusReason);
    peer_->UpdateFocusRing();
    return focus_ == view;
}

void Window::LendFocus(const View& from, bool returns) {
    const Ref<View> lender = focus_;
    if (!mainView_ || from.Contains(mainView_.get()) || !SetFocus(mainView_.get())) SetFocus(nullptr);
    if (returns) lender_ = lender;
}

void Window::ReturnFocus() {
    if (const Ref<View> lender = lender_) SetFocus(lender.get());
}

void Window::AdvanceFocus(bool backwards) {
    const Ref<Window> self = this;
    std::vector<Ref<View>> views;
    CollectInReadingOrder(*root_, views);
    if (backwards) std::ranges::reverse(views);
    // The view that has it is asked first, for it may have further parts, and last.
    if (const auto current = std::ranges::find(views, Ref<View>(focus_)); current != views.end()) {
        std::ranges::rotate(views, current);
        views.emplace_back(focus_);
    }
    for (const auto& view : views) {
        if (!view->HasHandler(kEventControlSetFocusPart) && !view->IsFocusable()) continue;
        if (!SetFocus(view.get(), backwards ? kPartFocusPrevious : kPartFocusNext)) continue;
        if (auto* field = view->As<EditText>()) field->SelectAllIfSingleLine();
        return;
    }
}

bool Window::ShowsFocus() const {
    return showsFocus;
}

void Window::RunModalLoop() {
    const Ref<Window> self = this;
    Show();
    if (!IsVisible()) return;
    NestedLoop loop;
    NestedLoop* const outer = std::exchange(modalLoop_, &loop);
    loop.Run();
    modalLoop_ = outer;
    if (!IsVisible()) QuitModalLoop();
}

void Window::QuitModalLoop() {
    if (modalLoop_) modalLoop_->Quit();
}

}  // namespace platform
