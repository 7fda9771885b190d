// Small services around the keyboard, nested loops and windows.
#pragma once

#include "core/text/TCFString.h"
#include "platform/ui/Input.h"
#include "ui/core/CHIView.h"

/// True once after Escape or Ctrl+period. The main loop must have run for the key to be seen.
bool CheckUserCancel();
/// The event's, or without one those that are down now.
Modifiers GetKeyModifiers(const TCarbonEvent* event = nullptr);
bool IsCommandKeyDown(const TCarbonEvent* event = nullptr);
bool IsShiftKeyDown(const TCarbonEvent* event = nullptr);
/// The key that widens or inverts a choice: Alt, or Shift, since many desktops keep clicks with Alt to
/// themselves.
inline bool IsAlternativeKeyDown() {
    return GetKeyModifiers() & (kOptionKey | kShiftKey);
}
/// One of these four, or the character of a key (letters in lower case).
enum : char32_t { kKeyCodeCommand = 0x110000, kKeyCodeShift, kKeyCodeOption, kKeyCodeControl };
bool IsKeyDown(char32_t key, const TCarbonEvent* event = nullptr);

/// Windows, timers and scripts are served meanwhile. 0 returns at once.
void RunEventLoopForSeconds(double seconds);

/// True inside alerts and open panels.
bool IsCocoaModalUp();
/// True inside those, and while an StModalWindow lives.
bool IsCocoaModalWindowUp();

/// Around the loop of a dialog during which the application's commands rest.
class StModalWindow {
public:
    enum Kind { kDialog, kPanel };  // a panel is an alert or an open panel
    explicit StModalWindow(Kind kind = kDialog);
    ~StModalWindow();
    StModalWindow(const StModalWindow&) = delete;

private:
    Kind kind_;
};

/// The parts of the text keep their order when it holds a name in a right-to-left script.
void AppendMenuItemLeftToRight(platform::Menu& menu, const TCFString& text, OSType command = 0);

bool IsSheetWindow(WindowRef window);  // null: the front window
WindowRef FindSheetOfWindow(WindowRef window);
bool IsDrawerWindow(WindowRef window);

namespace UCarbonUI {
void InvalidateWindow(WindowRef window);
/// From any thread; returns when the window is drawn.
int RenderRootView(WindowRef window);
}  // namespace UCarbonUI

/// Makes these words of a static text a link to the address.
void SetHyperlink(const CHIView& staticText, const TCFString& words, const TCFString& address);
