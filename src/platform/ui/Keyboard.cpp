// The way of a key: dispatcher, focus, menu bar, and then once more as text.
#include "platform/ui/Controls.h"
#include "platform/ui/Internals.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenuBar>
#include <set>

namespace platform {
namespace {

constexpr double kCancelSeconds = 1;

constexpr std::pair<int, char32_t> kSpecialKeys[] = {
    {Qt::Key_Home, kKeyHome},     {Qt::Key_Enter, kKeyEnter},         {Qt::Key_End, kKeyEnd},
    {Qt::Key_Tab, kKeyTab},       {Qt::Key_Backspace, kKeyBackspace}, {Qt::Key_Backtab, kKeyTab},
    {Qt::Key_PageUp, kKeyPageUp}, {Qt::Key_PageDown, kKeyPageDown},   {Qt::Key_Return, kKeyReturn},
    {Qt::Key_Escape, kKeyEscape}, {Qt::Key_Left, kKeyLeft},           {Qt::Key_Right, kKeyRight},
    {Qt::Key_Up, kKeyUp},         {Qt::Key_Down, kKeyDown},           {Qt::Key_Delete, kKeyDelete},
};

Modifiers currentModifiers = 0;
std::set<char32_t> keysDown;
std::optional<double> cancelTime;
struct {
    int key = 0;
    quint64 time = 0;
} lastReleased;

/// 0 for modifiers, dead keys and the like.
char32_t GetCharacter(const QKeyEvent& event) {
    const int key = event.key();
    for (const auto& [qtKey, character] : kSpecialKeys)
        if (key == qtKey) return character;
    if (key >= Qt::Key_F1 && key <= Qt::Key_F12) return kKeyF1 + (key - Qt::Key_F1);
    const auto text = event.text().toUcs4();
    if (!text.isEmpty() && QChar::isPrint(text[0]) && !(event.modifiers() & Qt::ControlModifier))
        return text[0];
    return key < Qt::Key_Escape ? QChar::toLower(char32_t(key)) : 0;
}

Modifiers GetModifierOfKey(int key) {
    switch (key) {
        case Qt::Key_Control:
            return kCommandKey;
        case Qt::Key_Shift:
            return kShiftKey;
        case Qt::Key_Alt:
            return kOptionKey;
        case Qt::Key_Meta:
        case Qt::Key_Super_L:
        case Qt::Key_Super_R:
            return kControlKey;
        default:
            return 0;
    }
}

/// X11 tells of a key that repeats as if it came up and went down at the same moment. Qt only sees that when
/// both have arrived.
bool IsRepeat(const QKeyEvent& press) {
    return press.isAutoRepeat() ||
           (press.key() == lastReleased.key && press.timestamp() == lastReleased.time);
}

EventStatus SendToUser(EventTarget& focus, Event& event) {
    const Ref<EventTarget> held = &focus;
    const EventStatus status = GetEventDispatcherTarget().Send(event);
    return status == kEventNotHandled ? focus.Send(event) : status;
}

EventTarget& GetFocusTarget(Window& window) {
    if (window.GetFocus()) return *window.GetFocus();
    return window;
}

bool Deliver(Window& window, Event& rawKey) {
    if (SendToUser(GetFocusTarget(window), rawKey) != kEventNotHandled) return true;
    const char32_t character = rawKey.Get(kParamCharacter);
    const Shortcut key{character == kKeyEnter ? char32_t(kKeyReturn) : QChar::toLower(character),
                       rawKey.Get(kParamModifiers)};
    const auto asText = [&] { return SendKeyAsText(GetFocusTarget(window), rawKey) != kEventNotHandled; };
    // Held keys go on moving and typing, but press nothing again: that may be in another window by now.
    if (rawKey.GetType() == kEventRawKeyRepeat) {
        const bool isArrow = character >= kKeyLeft && character <= kKeyDown;
        const bool presses = key.character == kKeyReturn || character == kKeyEscape || character == ' ';
        return (isArrow && FireShortcut(key)) || (!presses && asText());
    }
    // Return and Escape belong to an open editor, a focused button or a dialog before the menu bar.
    if (key == Shortcut{kKeyReturn} || key == Shortcut{kKeyEscape}) return asText() || FireShortcut(key);
    return FireShortcut(key) || asText();
}

/// The Menu key, or Shift+F10.
void OpenContextualMenu(View& view) {
    const Point middle = view.GetVisibleRect().GetCenter();
    Event event(kEventControlContextualMenuClick);
    event.Set(kParamMouse, middle);
    event.Set(kParamGlobalMouse, view.ConvertToGlobal(middle));
    view.Send(event);
}

}  // namespace

Modifiers FromQtModifiers(unsigned qtModifiers) {
    return (qtModifiers & Qt::ControlModifier ? kCommandKey : 0u) |
           (qtModifiers & Qt::ShiftModifier ? kShiftKey : 0u) |
           (qtModifiers & Qt::AltModifier ? kOptionKey : 0u) |
           (qtModifiers & Qt::MetaModifier ? kControlKey : 0u);
}

int ToQtKey(char32_t character) {
    for (const auto& [qtKey, special] : kSpecialKeys)
        if (character == special) return qtKey;
    if (character >= kKeyF1 && character < kKeyF1 + 12) return Qt::Key_F1 + int(character - kKeyF1);
    return int(QChar::toUpper(character));
}

void NoteModifiers(Modifiers modifiers) {
    currentModifiers = modifiers;
}

void ForgetKeys() {
    keysDown.clear();
    cancelTime.reset();
}

EventStatus SendKeyAsText(EventTarget& focus, const Event& rawKey) {
    Event text(kEventTextInput);
    static_cast<Parameters&>(text) = rawKey;
    return SendToUser(focus, text);
}

bool RouteKey(Window& window, QKeyEvent& native) {
    const bool isPress = native.type() == QEvent::KeyPress;
    const Modifiers modifiers = FromQtModifiers(native.modifiers()), own = GetModifierOfKey(native.key());
    currentModifiers = isPress ? modifiers | own : modifiers & ~own;
    const char32_t character = GetCharacter(native);
    if (!isPress) {
        keysDown.erase(QChar::toLower(character));
        lastReleased = {native.key(), native.timestamp()};
    }
    if (!isPress || qobject_cast<QMenuBar*>(QApplication::focusWidget())) return false;
    if (native.key() == Qt::Key_Menu || (native.key() == Qt::Key_F10 && modifiers == kShiftKey)) {
        View* focus = window.GetFocus();
        if (!focus || focus->GetKind().kind == kKindEditText) return false;
        OpenContextualMenu(*focus);
        return true;
    }
    if (!character) return false;

    keysDown.insert(QChar::toLower(character));
    cancelTime.reset();
    if (character == kKeyTab) WindowPeer::SetShowsFocus(true);
    const QString text = native.text();
    const bool writes =
        !text.isEmpty() && text[0] >= u' ' && character != kKeyDelete && !(modifiers & kCommandKey);
    Event event(IsRepeat(native) ? kEventRawKeyRepeat : kEventRawKeyDown);
    event.Set(kParamCharacter, character);
    event.Set(kParamText, writes ? text.toStdString() : "");
    event.Set(kParamModifiers, modifiers);
    event.Set(kParamNativeKey, &native);

    const bool isHandled = Deliver(window, event);
    if (!isHandled && (character == kKeyEscape || (character == '.' && (modifiers & kCommandKey))))
        cancelTime = GetCurrentEventTime();
    return true;
}

Modifiers GetCurrentModifiers() {
    // Before and between our windows only the display knows.
    if (!QGuiApplication::focusWindow() && !StillDown() && qGuiApp)
        return FromQtModifiers(QGuiApplication::queryKeyboardModifiers());
    return currentModifiers;
}

bool IsCharacterKeyDown(char32_t character) {
    return keysDown.contains(character);
}

bool TakeUserCancel() {
    const auto time = std::exchange(cancelTime, std::nullopt);
    return time && GetCurrentEventTime() - *time < kCancelSeconds;
}

}  // namespace platform
