/*
 * Keeps menus as trees of items numbered from 1 and connects them to commands. Before a menu pops
 * up or a shortcut fires, the event target is asked about each command concerned with a status
 * event, and its handlers answer through EnableMenuCommand and CheckMenuCommand. Those two change
 * the popup being asked, or else the menu bar. Only after that is an item's enabled state trusted
 * and its command sent. Handlers may change menus meanwhile, so the code counts items anew and
 * holds references across calls.
 */
#include "platform/ui/Menu.h"

#include "platform/ui/Application.h"
#include "platform/ui/Internals.h"

#include <algorithm>
#include <utility>

namespace platform {
namespace {

// Set only while PopUp asks for the status of its commands; null means that changes go to the menu
// bar.
Menu* menuBeingAsked = nullptr;

void ChangeEverywhere(Code commandID, const std::function<void(MenuItem&)>& change) {
    (menuBeingAsked ? *menuBeingAsked : GetMenuBar()).ChangeCommand(commandID, change);
}

void AskForStatus(Menu& menu, int item, EventTarget& target) {
    // Copied, because a handler may change the items while the event is under way.
    const Code commandID = menu.GetItem(item).commandID;
    if (!commandID) return;
    Event event(kEventCommandUpdateStatus);
    event.Set(kParamCommand, {.commandID = commandID, .menu = &menu, .menuItem = item});
    target.Send(event);
}

void UpdateStatusInTree(Menu& menu, EventTarget& target) {
    UpdateCommandStatus(menu, target);
    for (int item = 1; item <= menu.CountItems(); ++item)
        if (const Ref<Menu> submenu = menu.GetItem(item).submenu) UpdateStatusInTree(*submenu, target);
}

/// Signs such as "+" need Shift on some keyboards.
bool Matches(Shortcut shortcut, Shortcut pressed) {
    const char32_t key = pressed.character;
    // For signs, Shift may be ignored: pressed Ctrl+Shift and "+" also matches a shortcut Ctrl and
    // "+". Letters are left out, so Ctrl+Shift+S doesn't fire Ctrl+S.
    const bool isSign = key > ' ' && key < kKeyDelete && !(key >= 'a' && key <= 'z');
    return shortcut == pressed || (isSign && shortcut == Shortcut{key, pressed.modifiers & ~kShiftKey});
}

bool FireShortcutIn(Menu& menu, Shortcut pressed) {
    for (int item = 1; item <= menu.CountItems(); ++item) {
        const Ref<Menu> submenu = menu.GetItem(item).submenu;
        // An item with a submenu is only searched, its own shortcut is ignored. If a matching item
        // turns out disabled, the search goes on to later ones.
        if (submenu ? FireShortcutIn(*submenu, pressed)
                    : Matches(menu.GetItem(item).shortcut, pressed) && ChooseMenuBarItem(menu, item))
            return true;
    }
    return false;
}

}  // namespace

Ref<Menu> Menu::Create(int id) {
    return Adopt(new Menu(id));
}

// A number out of range gives an empty item, so callers needn't check first.
const MenuItem& Menu::GetItem(int item) const {
    static const MenuItem none;
    return item >= 1 && item <= CountItems() ? items_[item - 1] : none;
}

void Menu::ChangeItem(int item, const std::function<void(MenuItem&)>& change) {
    if (item < 1 || item > CountItems()) return;
    change(items_[item - 1]);
    Send(Event(kEventMenuChanged));
}

int Menu::AppendItem(MenuItem item) {
    InsertItem(std::move(item), CountItems());
    return CountItems();
}

// 0 inserts at the front, and 2 makes the new item number 3; numbers out of range are clamped to
// the nearest end.
void Menu::InsertItem(MenuItem item, int afterItem) {
    items_.insert(items_.begin() + std::clamp(afterItem, 0, CountItems()), std::move(item));
    Send(Event(kEventMenuChanged));
}

void Menu::DeleteItems(int first, int count) {
    if (first < 1 || first > CountItems() || count < 1) return;
    const auto begin = items_.begin() + (first - 1);
    // With 5 items, first 4 and count 10, the limit is 5 - 4 + 1, so two items go.
    items_.erase(begin, begin + std::min(count, CountItems() - first + 1));
    Send(Event(kEventMenuChanged));
}

Menu* Menu::FindMenu(int id) {
    if (id == id_) return this;
    for (const MenuItem& item : items_)
        if (Menu* found = item.submenu ? item.submenu->FindMenu(id) : nullptr) return found;
    return nullptr;
}

// Changes each item with this command, at any depth, since a command may occur more than once.
void Menu::ChangeCommand(Code commandID, const std::function<void(MenuItem&)>& change) {
    for (int item = 1; item <= CountItems(); ++item) {
        if (GetItem(item).commandID == commandID) ChangeItem(item, change);
        if (const Ref<Menu> submenu = GetItem(item).submenu) submenu->ChangeCommand(commandID, change);
    }
}

void Menu::PopUp(View& view, Point point) {
    const Ref<Menu> self = this;
    const Ref<View> held = &view;
    Menu* const outer = std::exchange(menuBeingAsked, this);
    UpdateStatusInTree(*this, view);
    // Restored before the user chooses, so changes made while the menu is open go to the bar
    // again, or to the outer popup if calls are nested.
    menuBeingAsked = outer;
    if (const auto choice = Choose(view, point)) view.SendCommand(*choice);
}

Menu& GetMenuBar() {
    static Menu* const bar = Menu::Create().detach();  // handlers may outlive main
    return *bar;
}

void EnableMenuCommand(Code commandID, bool enabled) {
    ChangeEverywhere(commandID, [enabled](MenuItem& item) { item.isEnabled = enabled; });
}

void CheckMenuCommand(Code commandID, bool checked) {
    ChangeEverywhere(commandID, [checked](MenuItem& item) { item.isChecked = checked; });
}

void UpdateCommandStatus(Menu& menu, EventTarget& target) {
    const Ref<EventTarget> held = &target;
    for (int item = 1; item <= menu.CountItems(); ++item) AskForStatus(menu, item, target);
}

bool ChooseMenuBarItem(Menu& menu, int item) {
    const Ref<Menu> held = &menu;
    AskForStatus(menu, item, GetUserFocusEventTarget());
    // Fetched after the question, so it reflects what the handlers answered. Returning false lets
    // a shortcut search continue.
    const MenuItem& chosen = menu.GetItem(item);
    if (!chosen.isEnabled || !chosen.commandID) return false;
    GetUserFocusEventTarget().SendCommand({.commandID = chosen.commandID, .menu = &menu, .menuItem = item});
    return true;
}

bool FireShortcut(Shortcut shortcut) {
    return FireShortcutIn(GetMenuBar(), shortcut);
}

}  // namespace platform
