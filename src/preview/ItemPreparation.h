// What has to happen before an item can be previewed or removed, and what the main window shows meanwhile.
#pragma once

#include "preview/players/CKavelPlayer.h"

/// Looks for a source that has moved; when it stays missing, says so.
bool EnsureItemSourceReachable(KavelAsset& item, WindowRef window);
/// The one question before anything that loses cuts, names, descriptions or covers; true to go on.
bool ConfirmLosingEdits(WindowRef window);
void ShowUnreadableSourceAlert(OSStatus status, WindowRef window);

/// How long the preview waits for a disk, which may have to wake up; seconds.
constexpr double kDiskPatience = 10;
/// The file of an indexed MPEG stream, for its player; null for other items, whose player's threads open it.
/// A worker opens it while the main loop goes on, for a dead disk would hold this thread. Throws the file's
/// error, or kErrNoSuchVolume when the disk doesn't answer or the person has cancelled.
std::shared_ptr<CBigFile> OpenForPlayer(
    KavelAsset& item, const std::function<bool()>& isCancelled = [] { return false; });
bool NeedsIndexing(KavelAsset& item);
/// Shows the main window's progress panel until the item is indexed, can't be, or the person cancels.
void RunIndexingModal(KavelAsset& item, WindowRef window);

/// With what OpenForPlayer answers. Null for a source that nothing plays.
std::unique_ptr<CKavelPlayer> MakePlayer(KavelAsset& item, std::shared_ptr<CBigFile> file);

/// The application gets the command once the present modal loop has ended.
void PostQuitCommand();

/// The text in the main window's title strip.
CHIView GetPreviewTitle(WindowRef window);
