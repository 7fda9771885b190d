#include "app/shell/Menus.h"

#include "app/services/SupportLinks.h"
#include "app/services/Updater.h"
#include "app/shell/TApplicationPlus.h"
#include "core/AppPreferences.h"
#include "core/Texts.h"
#include "platform/ui/Menu.h"
#include "preview/MainLayout.h"
#include "preview/OpenPlayerWindow.h"

#include <algorithm>

using platform::Menu;
using platform::MenuItem;

namespace {

constexpr size_t kMaxRecentItems = 20;

std::vector<TFSSpec> recentItems;  // the latest first
int suspensions = 0;

Menu* GetRecentItemsMenu() {
    return platform::GetMenuBar().FindMenu(kRecentItemsMenuID);
}

void RebuildRecentItemsMenu() {
    Menu* const menu = GetRecentItemsMenu();
    if (!menu || suspensions > 0) return;
    menu->DeleteItems();
    for (const TFSSpec& item : recentItems) {
        const bool isAmbiguous = std::ranges::count(recentItems, item.GetName(), &TFSSpec::GetName) > 1;
        menu->AppendItem({.text = (isAmbiguous ? item.GetPath() : item.GetDisplayName()).GetUTF8CString(),
                          .commandID = kCommandOpenRecent});
    }
    if (!recentItems.empty()) menu->AppendItem(MenuItem::Separator());
    menu->AppendItem(
        {.text = GetText(texts::kClearRecent).GetUTF8CString(), .commandID = kCommandClearRecent});
}

MenuItem MakeDisabledItem(TextID text, OSType command, char32_t key = 0) {
    return {.text = GetText(text).GetUTF8CString(),
            .commandID = command,
            .shortcut = {key, key ? Modifiers(kCommandKey) : 0},
            .isEnabled = false};
}

}  // namespace

void InstallPlayerMenus() {
    constexpr int kEditMenuPosition = 3;
    const auto subtitles = Menu::Create(kSubtitleMenuID), audio = Menu::Create(kAudioMenuID);
    subtitles->AppendItem(MakeDisabledItem(texts::kNoTrack, kCommandSubtitlesOff));
    audio->AppendItem(MakeDisabledItem(texts::kLouder, kCommandLouder, kKeyUp));
    audio->AppendItem(MakeDisabledItem(texts::kQuieter, kCommandSofter, kKeyDown));
    audio->AppendItem(MakeDisabledItem(texts::kMute, kCommandMute, U'k'));
    Menu& bar = platform::GetMenuBar();
    bar.InsertItem({.text = GetText(texts::kAudioMenu).GetUTF8CString(), .submenu = audio},
                   kEditMenuPosition);
    bar.InsertItem({.text = GetText(texts::kSubtitlesMenu).GetUTF8CString(), .submenu = subtitles},
                   kEditMenuPosition);
}

void HideCommandsWithoutServer() {
    const auto hide = [](OSType command) {
        platform::GetMenuBar().ChangeCommand(command, [](MenuItem& item) { item.isHidden = true; });
    };
    if (BuildUpdateFeedURL(0).empty()) hide(kCommandCheckForUpdates);
    if (!BuildSupportLink("").empty()) return;
    hide(kCommandOpenSupport);
    hide(kCommandOpenHomepage);
}

void InstallRecentItemsMenu() {
    constexpr int kLastAddItem = 3;
    Menu* const fileMenu = platform::GetMenuBar().FindMenu(kFileMenuID);
    if (!GetDisplayOpenRecentMenu() || !fileMenu) return;
    fileMenu->InsertItem(
        {.text = GetText(texts::kOpenRecent).GetUTF8CString(), .submenu = Menu::Create(kRecentItemsMenuID)},
        kLastAddItem);
    recentItems.clear();
    for (const TCFString& path : GetRecentItems()) {
        const TFSSpec item(path.GetUTF8CString());
        if (item.GetStatus() != kErrNotFound) recentItems.push_back(item);  // its disk may answer later
    }
    RebuildRecentItemsMenu();
}

void AddRecentItem(const TFSSpec& item) {
    if (!GetRecentItemsMenu() || !item.Exists()) return;
    std::erase(recentItems, item);
    recentItems.insert(recentItems.begin(), item);
    recentItems.resize(std::min(recentItems.size(), kMaxRecentItems));
    RebuildRecentItemsMenu();
}

void ClearRecentItems() {
    recentItems.clear();
    RebuildRecentItemsMenu();
}

void OpenRecentItem(int menuItem) {
    if (menuItem < 1 || size_t(menuItem) > recentItems.size()) return;
    const TFSSpec item = recentItems[size_t(menuItem - 1)];
    if (item.Exists()) TApplicationPlus::GetApplication()->OpenDocument(item);
}

void SaveRecentItems() {
    if (!GetRecentItemsMenu()) return;
    std::vector<TCFString> paths;
    for (const TFSSpec& item : recentItems) paths.push_back(item.GetPath());
    SetRecentItems(paths);
}

StSuspendRecentItemsMenuUpdates::StSuspendRecentItemsMenuUpdates() {
    ++suspensions;
}

StSuspendRecentItemsMenuUpdates::~StSuspendRecentItemsMenuUpdates() {
    --suspensions;
    RebuildRecentItemsMenu();
}
