// The menus that the application adds to those of its layout.
#pragma once

#include "core/files/TFSSpec.h"

constexpr int kFileMenuID = 129, kCameraMenuID = 132, kRecentItemsMenuID = 136;
constexpr OSType kCommandAddFromCamera = FourCC("AvcI"), kCommandOpenRecent = FourCC("OpRI"),
                 kCommandClearRecent = FourCC("ClRI");

/// With disabled items; the preview fills and enables them.
void InstallPlayerMenus();

/// Of what needs a server only that is shown whose address the preferences name.
void HideCommandsWithoutServer();

// The sources that were added last. Unless the person's preferences ask for the menu, none of these does
// anything.
void InstallRecentItemsMenu();
void AddRecentItem(const TFSSpec& item);
void ClearRecentItems();
void OpenRecentItem(int menuItem);
void SaveRecentItems();

/// While it lives, the menu of recent items isn't rebuilt.
class StSuspendRecentItemsMenuUpdates {
public:
    StSuspendRecentItemsMenuUpdates();
    ~StSuspendRecentItemsMenuUpdates();
    StSuspendRecentItemsMenuUpdates(const StSuspendRecentItemsMenuUpdates&) = delete;
};
