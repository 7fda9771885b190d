// What has to happen before an item can be previewed or removed, and what the main window shows meanwhile.
#pragma once

#include "preview/players/CKavelPlayer.h"

/// Looks for a source that has moved; when it stays missing, says so.
bool EnsureItemSourceReachable(KavelAsset& item, WindowRef window);
/// The one question before anything that loses cuts, names, descriptions or covers; true to go on.
bool ConfirmLosingEdits(WindowRef window);
void ShowUnreadableSourceAlert(OSStatus status, WindowRef window);

bool NeedsIndexing(KavelAsset& item);
/// Shows the main window's progress panel until the item is indexed, can't be, or the person cancels.
void RunIndexingModal(KavelAsset& item, WindowRef window);

/// Null for a source that nothing plays.
std::unique_ptr<CKavelPlayer> MakePlayer(KavelAsset& item);

/// The application gets the command once the present modal loop has ended.
void PostQuitCommand();

/// The text in the main window's title strip.
CHIView GetPreviewTitle(WindowRef window);
