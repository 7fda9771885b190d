/*
 * Answers questions about keys and windows by way of the platform layer, and keeps count of the
 * nested modal loops. StModalWindow guards raise and lower a counter for their kind, which the two
 * modal queries read. The modifier tests run through IsKeyDown to GetKeyModifiers, which prefers
 * an event's state to the present one.
 */
#include "ui/core/Utilities.h"

#include "core/Errors.h"
#include "platform/ui/Application.h"
#include "platform/ui/Menu.h"
#include "platform/ui/Window.h"

#include <algorithm>

using platform::Window;
using platform::WindowClass;

namespace {

// Counts in place of flags, so that an inner guard that ends leaves the outer one of its kind in
// force.
int modalWindows[2];  // by kind

}  // namespace

bool CheckUserCancel() {
    return platform::TakeUserCancel();
}

Modifiers GetKeyModifiers(const TCarbonEvent* event) {
    return event ? event->Get(kParamModifiers) : platform::GetCurrentModifiers();
}

bool IsCommandKeyDown(const TCarbonEvent* event) {
    return IsKeyDown(kKeyCodeCommand, event);
}

bool IsShiftKeyDown(const TCarbonEvent* event) {
    return IsKeyDown(kKeyCodeShift, event);
}

bool IsKeyDown(char32_t key, const TCarbonEvent* event) {
    switch (key) {
        case kKeyCodeCommand:
            return GetKeyModifiers(event) & kCommandKey;
        case kKeyCodeShift:
            return GetKeyModifiers(event) & kShiftKey;
        case kKeyCodeOption:
            return GetKeyModifiers(event) & kOptionKey;
        case kKeyCodeControl:
            return GetKeyModifiers(event) & kControlKey;
        default:
            // For a character the event is ignored: the answer is the state of the key now.
            return platform::IsCharacterKeyDown(key);
    }
}

void RunEventLoopForSeconds(double seconds) {
    if (seconds > 0) platform::RunMainLoopSlice(seconds);
}

bool IsCocoaModalUp() {
    return modalWindows[StModalWindow::kPanel] > 0;
}

bool IsCocoaModalWindowUp() {
    return IsCocoaModalUp() || modalWindows[StModalWindow::kDialog] > 0;
}

StModalWindow::StModalWindow(Kind kind) : kind_(kind) {
    ++modalWindows[kind_];
}

StModalWindow::~StModalWindow() {
    --modalWindows[kind_];
}

void AppendMenuItemLeftToRight(platform::Menu& menu, const TCFString& text, OSType command) {
    const auto mayRunLeftwards = [](char16_t unit) { return unit >= 0x0590; };  // from Hebrew on
    // The invisible left-to-right mark leads the text as soon as one unit reaches 0x0590. That
    // takes in more than letters: an ellipsis (U+2026) brings the mark too.
    const TCFString mark = std::ranges::any_of(text.GetUTF16(), mayRunLeftwards) ? "\u200E" : "";
    menu.AppendItem({.text = (mark + text).GetUTF8CString(), .commandID = command});
}

bool IsSheetWindow(WindowRef window) {
    // There may be no front window either, hence the second test for null.
    if (!window) window = Window::GetFront();
    return window && window->GetClass() == WindowClass::kSheet;
}

WindowRef FindSheetOfWindow(WindowRef window) {
    for (const auto& sheet : Window::GetAll())
        if (sheet->IsVisible() && IsSheetWindow(sheet.get()) && sheet->GetParent() == window)
            return sheet.get();
    return nullptr;
}

bool IsDrawerWindow(WindowRef window) {
    return window && window->GetClass() == WindowClass::kDrawer;
}

void UCarbonUI::InvalidateWindow(WindowRef window) {
    if (window) window->GetRootView().Invalidate();
}

int UCarbonUI::RenderRootView(WindowRef window) {
    return RunOnMainThread([window] {
        // Another thread can't hold a window, so this one may have gone meanwhile.
        for (const auto& living : Window::GetAll())
            if (living == window) living->GetRootView().Render();
        return 0;
    });
}

void SetHyperlink(const CHIView& staticText, const TCFString& words, const TCFString& address) {
    auto* text = staticText->As<platform::StaticText>();
    // A view of another kind gives null here, so the caller gets an exception in place of a
    // missing link.
    if (!text) ThrowLException(kErrBadParameter);
    text->SetLink(words.GetUTF8CString(), address.GetUTF8CString());
}
