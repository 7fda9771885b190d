#include "support/User.h"

#include "core/threads/MainThread.h"
#include "platform/graphics/QtGraphics.h"
#include "platform/graphics/QtImage.h"
#include "platform/ui/Application.h"
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"
#include "platform/ui/QtView.h"
#include "support/Tools.h"

#include <QtTest/qtestkeyboard.h>
#include <QtTest/qtestmouse.h>

#include <QMenu>
#include <QMimeData>
#include <QScreen>

using namespace platform;

namespace {

constexpr double kPatienceSeconds = std::chrono::duration<double>(kPatience).count();

struct Mouse {
    QPointer<QWindow> window;
    QPointF place;
    Qt::MouseButton button = Qt::LeftButton;
    Qt::KeyboardModifiers modifiers;
    bool isDown = false;
    int time = 0;

    void GoTo(View& view, std::optional<Point> point) {
        window = GetWidget(*view.GetWindow())->windowHandle();
        place = ToQt(view.ConvertTo(nullptr, point.value_or(view.GetBounds().GetCenter())));
    }

    void Send(QEvent::Type type) {
        if (type != QEvent::MouseMove) isDown = type == QEvent::MouseButtonPress;
        if (!window) return;
        qt_handleMouseEvent(window, place, window->mapToGlobal(place), isDown ? button : Qt::NoButton,
                            type == QEvent::MouseMove ? Qt::NoButton : button, type, modifiers, ++time);
    }
} mouse;

std::function<bool()> awaited;
user::Step whenArrived;

Qt::KeyboardModifiers ToQtModifiers(Modifiers modifiers) {
    Qt::KeyboardModifiers converted;
    for (auto modifier : {Qt::ControlModifier, Qt::ShiftModifier, Qt::AltModifier, Qt::MetaModifier})
        converted.setFlag(modifier, modifiers & FromQtModifiers(modifier));
    return converted;
}

/// QtTest's own way serves the main loop, and with it the next steps, between Ctrl and the letter.
void Strike(QPointer<QWindow> window, int key, const QString& text, Qt::KeyboardModifiers modifiers,
            bool isHeld) {
    constexpr std::pair<Qt::KeyboardModifier, int> kModifierKeys[] = {{Qt::ShiftModifier, Qt::Key_Shift},
                                                                      {Qt::ControlModifier, Qt::Key_Control},
                                                                      {Qt::AltModifier, Qt::Key_Alt},
                                                                      {Qt::MetaModifier, Qt::Key_Meta}};
    Qt::KeyboardModifiers held;
    const auto send = [&](QEvent::Type type, int code, const QString& written = {}) {
        if (window) qt_handleKeyEvent(window, type, code, held, written, isHeld);
    };
    for (const auto& [modifier, code] : kModifierKeys) {
        if (!(modifiers & modifier)) continue;
        send(QEvent::KeyPress, code);
        held |= modifier;
    }
    send(QEvent::KeyPress, key, text);
    send(QEvent::KeyRelease, key, text);
    for (const auto& [modifier, code] : kModifierKeys) {
        if (!(modifiers & modifier)) continue;
        send(QEvent::KeyRelease, code);
        held &= ~modifier;
    }
}

View* FindButton(View& view, const std::string& title) {
    if (view.IsPressable() && view.Describe().name == title) return &view;
    for (const auto& subview : view.GetSubviews())
        if (View* found = subview->IsLatentlyVisible() ? FindButton(*subview, title) : nullptr) return found;
    return nullptr;
}

user::Step When(std::function<bool()> holds, user::Step then) {
    return [=] {
        awaited = holds;
        whenArrived = then;
    };
}

}  // namespace

void StartTestApplication() {
    [[maybe_unused]] static const bool isStarted = [] {
        static const ScratchFolder home;
        for (const char* name : {"XDG_CONFIG_HOME", "XDG_RUNTIME_DIR"})
            setenv(name, home.GetPath().c_str(), 1);
        setenv("QT_QPA_PLATFORM", "offscreen", 1);
        setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nonexistent", 1);  // not the developer's own desktop
        setenv("QT_LOGGING_RULES", "default.warning=false", 0);  // about all that this platform can't do
        if (!StartApplication("Kavel", "kavel-test"))
            throw std::logic_error("the main loop was used before the windows");
        LXThreadsInitialize();
        COneShotMgr::CreateInstance();
        return true;
    }();
}

WindowTest::WindowTest() {
    StartTestApplication();
}

WindowTest::~WindowTest() {
    for (const auto& window : Window::GetAll()) window->Dispose();
    GetMenuBar().DeleteItems();
    WindowPeer::SetShowsFocus(false);
    Settle();
}

void Settle() {
    for (int round = 0; round < 4; ++round) {
        RunMainLoopSlice(0);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
}

bool WaitUntil(const std::function<bool()>& holds) {
    for (const double end = GetCurrentEventTime() + kPatienceSeconds; !holds(); RunMainLoopSlice(0.002))
        if (GetCurrentEventTime() > end) return false;
    return true;
}

void Present(Window& window) {
    window.Select();
    EXPECT_TRUE(WaitUntil([&] { return window.IsActive(); }));
    Settle();
}

Image TakeScreenshot(const Window& window) {
    QWidget* widget = GetWidget(window);
    const QImage picture = widget->screen()->grabWindow(widget->winId()).toImage();
    return FromQImage(picture.copy()).WithDensity(window.GetDensity());
}

namespace user {

void Do(std::vector<Step> steps) {
    size_t next = 0;
    double deadline = 0;
    NestedLoop loop;
    // The next firing is set before each step, which may not return for a while.
    Timer timer([&] {
        if (awaited && !awaited()) {
            if (GetCurrentEventTime() < deadline) return;
            std::fprintf(stderr, "step %zu waited in vain\n", next);
            std::abort();  // from inside whatever loops are running
        }
        awaited = nullptr;
        deadline = GetCurrentEventTime() + kPatienceSeconds;
        if (whenArrived) return std::exchange(whenArrived, nullptr)();
        next < steps.size() ? steps[next++]() : loop.Quit();
    });
    timer.Start(0.001, true);
    loop.Run();
    timer.Stop();
    Settle();
}

Step Move(View& view, std::optional<Point> point) {
    return [view = &view, point] {
        mouse.GoTo(*view, point);
        mouse.Send(QEvent::MouseMove);
    };
}

Step Press(View& view, std::optional<Point> point, Modifiers modifiers, MouseButton button) {
    return [=, view = &view] {
        mouse.modifiers = ToQtModifiers(modifiers);
        Move(*view, point)();
        mouse.button = button == MouseButton::kPrimary     ? Qt::LeftButton
                       : button == MouseButton::kSecondary ? Qt::RightButton
                                                           : Qt::MiddleButton;
        mouse.time += 10000;
        mouse.Send(QEvent::MouseButtonPress);
    };
}

Step PressAgain(double pause) {
    return [pause] {
        mouse.time += int(pause * 1000);
        mouse.Send(QEvent::MouseButtonPress);
    };
}

Step Release() {
    return [] { mouse.Send(QEvent::MouseButtonRelease); };
}

Step Key(char32_t character, Modifiers modifiers, bool isHeld) {
    return [=] {
        const QWidget* popup = QApplication::activePopupWidget();
        const Window* front = Window::GetFront();
        ASSERT_TRUE(popup || front);
        const bool isSpecial =
            (character < ' ' && character != kKeyReturn) || character == kKeyDelete || character >= kKeyF1;
        const QString text =
            isSpecial || (modifiers & kCommandKey) ? QString() : QString::fromUcs4(&character, 1);
        Strike((popup ? popup : GetWidget(*front))->windowHandle(), ToQtKey(character), text,
               ToQtModifiers(modifiers), isHeld);
    };
}

Step Await(std::function<bool()> holds) {
    return When(std::move(holds), nullptr);
}

Step Answer(std::string buttonTitle) {
    const auto find = [buttonTitle]() -> View* {
        Window* front = Window::GetFront();
        return front && front->GetModality() != Modality::kNone
                   ? FindButton(front->GetRootView(), buttonTitle)
                   : nullptr;
    };
    return When(find, [find] {
        whenArrived = Release();
        Press (*find())();
    });
}

Step Choose(std::string itemText) {
    const auto find = []() { return qobject_cast<QMenu*>(QApplication::activePopupWidget()); };
    return When(find, [find, itemText] {
        for (QAction* action : find()->actions()) {
            if (action->text().replace("&&", "&").toStdString() != itemText || !action->isEnabled()) continue;
            EXPECT_TRUE(find()->rect().contains(find()->actionGeometry(action))) << itemText;
            find()->setActiveAction(action);
            if (!action->menu()) Key(kKeyReturn)();
            return;
        }
        ADD_FAILURE() << "the menu has no enabled item " << itemText;
        find()->close();
    });
}

void ChangeScreen() {
    QScreen& screen = *QGuiApplication::primaryScreen();
    Q_EMIT screen.availableGeometryChanged(screen.availableGeometry());
}

void MoveHidden(Window& window, Point by) {
    QWidget& widget = *GetWidget(window);
    const QPoint from = widget.pos();
    widget.move(from + ToQt(by).toPoint());
    QMoveEvent event(widget.pos(), from);
    QCoreApplication::sendEvent(&widget, &event);
}

Size SeeHelp(View& view) {
    Move(view)();
    Size size;
    EXPECT_TRUE(WaitUntil([&] {
        for (const QWidget* window : QApplication::topLevelWidgets())
            if (window->inherits("QTipLabel") && window->isVisible()) size = FromQt(QSizeF(window->size()));
        return !size.IsEmpty();
    }));
    return size;
}

void Click(View& view, std::optional<Point> point, Modifiers modifiers) {
    Do({Press(view, point, modifiers), Release()});
}

void DoubleClick(View& view, std::optional<Point> point) {
    Do({Press(view, point), Release(), PressAgain(), Release()});
}

void Drag(View& view, Point from, Point to) {
    // The view may move on the way.
    View& root = view.GetWindow()->GetRootView();
    const Point start = view.ConvertTo(&root, from), end = view.ConvertTo(&root, to);
    Do({Press(root, start), Move(root, Point{(start.x + end.x) / 2, (start.y + end.y) / 2}), Move(root, end),
        Release()});
}

void Type(char32_t character, Modifiers modifiers) {
    Do({Key(character, modifiers)});
}

void Type(const std::string& text) {
    std::vector<Step> steps;
    for (const char32_t character : QString::fromStdString(text).toUcs4()) steps.push_back(Key(character));
    Do(steps);
}

void Commit(const std::string& text) {
    QInputMethodEvent event;
    event.setCommitString(QString::fromStdString(text));
    QCoreApplication::sendEvent(QGuiApplication::focusObject(), &event);
}

void Wheel(View& view, double notches) {
    mouse.GoTo(view, view.GetVisibleRect().GetCenter());
    QWheelEvent event(mouse.place, mouse.window->mapToGlobal(mouse.place), {}, {0, int(notches * 120)},
                      Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(mouse.window, &event);
    Settle();
}

bool DropFiles(View& view, const std::vector<std::string>& paths, std::optional<Point> point,
               const Step& whileOver) {
    QByteArray list;
    for (const std::string& path : paths)
        list += "file://" + QByteArray::fromStdString(path).toPercentEncoding("/") + "\r\n";
    QMimeData data;
    data.setData("text/uri-list", list);
    mouse.GoTo(view, point);
    // Shift asks for a move, after which a file manager deletes its files.
    constexpr Qt::DropActions kOffered = Qt::CopyAction | Qt::MoveAction;
    QDragEnterEvent enter(mouse.place.toPoint(), kOffered, &data, Qt::LeftButton, Qt::ShiftModifier);
    QCoreApplication::sendEvent(mouse.window, &enter);
    if (whileOver) whileOver();
    QDropEvent drop(mouse.place, kOffered, &data, Qt::LeftButton, Qt::ShiftModifier);
    drop.setDropAction(Qt::MoveAction);
    QCoreApplication::sendEvent(mouse.window, &drop);
    EXPECT_NE(drop.dropAction(), Qt::MoveAction);
    return drop.isAccepted();
}

}  // namespace user
