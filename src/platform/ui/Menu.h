// Menus, the menu bar and menus that pop up. Items count from 1.
#pragma once

#include "platform/graphics/Image.h"
#include "platform/ui/Event.h"

#include <optional>

namespace platform {

/// The arrows, Delete and the function keys by their kKey… characters; letters in lower case.
struct Shortcut {
    char32_t character = 0;
    Modifiers modifiers = 0;
    bool operator==(const Shortcut&) const = default;
};

struct MenuItem {
    std::string text = {};  // shown as it is; in the menu bar "_" marks the letter for Alt
    Code commandID = 0;
    Shortcut shortcut = {};
    bool isEnabled = true, isChecked = false, isSeparator = false;
    bool isHidden = false;  // the others keep their numbers
    Image icon = {};
    Ref<Menu> submenu = {};
    Parameters data = {};

    static MenuItem Separator() { return {.isSeparator = true}; }
};

/// To a menu, after any change of its items.
constexpr EventType kEventMenuChanged = MakeEventType("menu", 100);

class Menu : public EventTarget {
public:
    static Ref<Menu> Create(int id = 0);
    int GetID() const { return id_; }

    int CountItems() const { return int(items_.size()); }
    /// An empty item when there is none.
    const MenuItem& GetItem(int item) const;
    /// Nothing when there is none: menu.ChangeItem(2, [](MenuItem& item) { item.isChecked = true; }).
    void ChangeItem(int item, const std::function<void(MenuItem&)>& change);
    int AppendItem(MenuItem item);  // answers its number
    void InsertItem(MenuItem item, int afterItem);
    void DeleteItems(int first = 1, int count = INT32_MAX);

    /// This menu or one below it.
    Menu* FindMenu(int id);
    /// Every item with the command, in the submenus too.
    void ChangeCommand(Code commandID, const std::function<void(MenuItem&)>& change);

    /// Shows the menu with that item (0: its top left corner) at a point of the view, and waits. The choice
    /// is answered, not sent.
    std::optional<Command> Choose(View& view, Point point, int item = 0, double minimumWidth = 0);
    /// A contextual menu: the view is asked for the status of the commands, and gets the one that is chosen.
    void PopUp(View& view, Point point);

private:
    explicit Menu(int id) : id_(id) {}

    int id_;
    std::vector<MenuItem> items_;
};

/// The menu of menus, whose keys work in every window. Before one of its menus opens or a key fires, the user
/// focus gets kEventCommandUpdateStatus for the commands; an item stays as it is unless a handler changes it.
Menu& GetMenuBar();
/// In the menu bar, and in a contextual menu whose status is being asked.
void EnableMenuCommand(Code commandID, bool enabled = true);
void CheckMenuCommand(Code commandID, bool checked);

}  // namespace platform
