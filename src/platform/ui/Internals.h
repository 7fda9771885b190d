// What the sources of this folder share with each other.
#pragma once

#include "platform/ui/Drag.h"
#include "platform/ui/Input.h"
#include "platform/ui/Menu.h"
#include "platform/ui/Window.h"

class QEvent;
class QHelpEvent;
class QKeyEvent;
class QMouseEvent;
class QPalette;
class QString;
class QWidget;
class QWindow;

namespace platform {

/// Owns a window's widget, and turns what happens to that into the window's events.
class WindowPeer {
public:
    explicit WindowPeer(Window& window);
    ~WindowPeer();
    class Widget;
    Widget& GetWidget() const { return *widget_; }
    /// After the focus, its place or ShowsFocus has changed.
    void UpdateFocusRing();
    /// One that was left without a choice would keep them.
    void TakeKeysFromMenuBar();
    /// The same for all windows, when the user turns to the keyboard or to the mouse.
    static void SetShowsFocus(bool shows);

private:
    Window& window_;
    Widget* widget_;
    Ref<View> ring_;
    EventHandler ringDrawer_, contentDrawer_;
};

/// A modal window keeps the user from it.
bool IsBlocked(const Window& window);

/// The input of a native window goes to our window's views first. True when they have taken the event.
bool RouteInput(Window& window, QWindow& source, QEvent& event);
/// Ends the click that is being tracked, as if the button had come up, and without a hit.
void CancelClick();
bool WasClickCancelled();
/// Whether this press of the mouse makes a double click of the last one.
bool IsDoubleClick(const QMouseEvent& press);
/// Whether the mouse has stayed at the last click outside of menus. These ask at each move.
bool StaysAtLastClick(const QMouseEvent& move);
/// Until the next event Qt finds the control although views that the mouse passes lie over it.
void UncoverControl(const View& control);
/// The view of the window at a global point, else its root.
View& FindViewAt(Window& window, Point global);
Point ToGlobal(const Window& window, const QWindow& source, Point point);
void NoteMouse(Window* window, Point global);
void NoteModifiers(Modifiers modifiers);
Modifiers FromQtModifiers(unsigned qtModifiers);

bool RouteKey(Window& window, QKeyEvent& event);
void ForgetKeys();
int ToQtKey(char32_t character);
/// The key as Qt delivered it, for text fields.
constexpr Key<QKeyEvent*> kParamNativeKey{FourCC("nkey")};
/// Sends kEventTextInput for a raw key event.
EventStatus SendKeyAsText(EventTarget& focus, const Event& rawKey);

/// Asks for the status of the item with this key, and sends its command. False when no enabled item has it.
bool FireShortcut(Shortcut shortcut);
/// Sends kEventCommandUpdateStatus for the items, not for those of submenus.
void UpdateCommandStatus(Menu& menu, EventTarget& target);
/// Sends the item's command to the user focus if that leaves the item enabled.
bool ChooseMenuBarItem(Menu& menu, int item);
Ref<View> CreateMenuBarView(Appearance appearance);
/// Of check boxes and menus, in the square of 16 points that begins at the corner.
void DrawCheckMark(Canvas& canvas, Point corner, Color color);
constexpr EventType kEventMenuBarOpen = MakeEventType("menu", 101);  // to that view: F10

/// A drag while it is over a window: tells the views.
class DropSession {
public:
    DropSession(Window& window, Drag& drag);
    ~DropSession();
    /// The drag's mouse has moved. True when a view would take the drop.
    bool Update();
    bool Drop();

private:
    EventStatus Tell(View& view, EventType type, bool* accepts = nullptr);
    void FindTarget(View& hit);
    void Leave();

    Ref<Window> window_;
    Drag& drag_;
    Ref<View> hit_, target_;
    std::unique_ptr<Timer> resting_;
};
/// The drag events of a native window. True when our views have taken the event, false when it is Qt's.
bool RouteDrag(Window& window, QWindow& source, QEvent& event);

void InstallAccessibleInterfaces();
void AnnounceValue(View& view);

QPalette MakePalette(Appearance appearance);
QString MakeMenuStyleSheet(Appearance appearance);
/// Hides the last one when the text is empty.
void ShowHelpText(QWidget& widget, const QHelpEvent& event, const std::string& text, Appearance appearance);
std::optional<Color> ParseColor(std::string_view text);

}  // namespace platform
