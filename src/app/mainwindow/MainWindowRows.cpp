// The main window's rows: adding, removing, grouping, inspecting and editing them.
#include "app/mainwindow/KavelMainWindow.h"
#include "app/mainwindow/RowDisplay.h"
#include "app/services/SupportLinks.h"
#include "app/shell/Menus.h"
#include "app/shell/TApplicationPlus.h"
#include "conversion/items/SourceAdder.h"
#include "conversion/items/SourceDescriptions.h"
#include "conversion/pictures/PreviewGenerator.h"
#include "core/AppPreferences.h"
#include "core/Errors.h"
#include "core/Holders.h"
#include "core/Texts.h"
#include "media/sources/SourceNames.h"
#include "preview/ItemPreparation.h"
#include "preview/MainLayout.h"
#include "preview/OpenPlayerWindow.h"
#include "ui/core/Utilities.h"
#include "ui/services/OpenPanels.h"
#include "ui/services/StandardAlerts.h"

#include <cstdio>
#include <utility>

namespace {

/// The alert has a second button where there is a page that helps.
void ShowAddingMessage(const AddingMessage& text) {
    const bool lacksDecoder =
        text.reason == SourceNotAdded::kNoVideoDecoder || text.reason == SourceNotAdded::kUndecodableAudio;
    const TCFString page = lacksDecoder                                 ? BuildSupportLink("kavel_codecs")
                           : text.reason == SourceNotAdded::kNeedsMPEG2 ? GetText(texts::kMPEG2DecoderAddress)
                           : text.reason == SourceNotAdded::kNeedsASF   ? GetText(texts::kASFDecoderAddress)
                                                                        : TCFString();
    const int answer = RunStandardAlertWithButtons(
        {.style = kAlertCritical,
         .message = text.message,
         .explanation = text.explanation,
         .otherTitle =
             page.IsEmpty() ? TCFString() : GetText(lacksDecoder ? texts::kGetHelp : texts::kMoreInformation),
         .harmlessButton = 1});
    if (answer == 2) OpenURLString(page);
}

/// Whatever is chosen goes to the adder, whose report says more than a beep.
OpenPanelFilter OVKavelFileFilter() {
    return {GetText(texts::kFilms), GetMovieFileEndings(), [](const TFSSpec&) { return true; }};
}

}  // namespace

bool KavelMainWindow::IsFreeForRequests() const {
    return !IsBusy() && !IsCocoaModalWindowUp();
}

// ---- Adding ----

OSStatus KavelMainWindow::AddFiles(const std::vector<TFSSpec>& locations, int row, bool showsMessages) {
    return AddSources(locations, row, showsMessages, false);
}

OSStatus KavelMainWindow::AddSources(const std::vector<TFSSpec>& locations, int row, bool showsMessages,
                                     bool isFromCamera) {
    if (IsBusy()) return kErrBusy;
    SourceAdder adder;
    adder.eventsMode = isEventsMode_;
    adder.addingFromCamera = isFromCamera;
    adder.mayAskPerson = showsMessages || isFromCamera;
    constexpr double kPatienceOfScripts = 20;  // calls on the bus end after 25 s
    if (!adder.mayAskPerson) adder.diskPatience = kPatienceOfScripts;
    CheckUserCancel();  // a key from before was meant for something else
    bool isCancelled = false;
    adder.cancelled = [&] { return isCancelled = isCancelled || isQuitting_ || CheckUserCancel(); };
    // While a disk keeps this waiting, other films can be added and converted.
    bool isLocked = true;
    table_->SetLocked(true);
    const auto unlock = [&] {
        if (std::exchange(isLocked, false)) table_->SetLocked(false);
    };
    adder.waitingForDisk = [&](bool isWaiting) {
        if (std::exchange(isAddingHeld_, isWaiting) == isWaiting) return;
        unlock();
        FinishEncodingUI();
    };
    std::vector<TFSSpec> reachable, silent;
    if (showsMessages) {  // then films whose disks answer wait for no others
        constexpr double kPatienceOfOthers = 2;
        const double patience = std::exchange(adder.diskPatience, kPatienceOfOthers);
        reachable = adder.FindReachable(locations);
        silent = adder.TakeSilentSources();
        adder.diskPatience = patience;
    }
    if (reachable.empty() && !isCancelled) {
        silent.clear();
        reachable = adder.FindReachable(locations);
    }
    unlock();
    if (isCancelled) return kErrCancelled;
    TApplicationPlus& app = *TApplicationPlus::GetApplication();
    if (IsBusy() && showsMessages) return app.OpenDocuments(locations), noErr;
    if (IsBusy()) return kErrBusy;
    app.OpenDocuments(silent);  // which are added when these are
    const StSuspendRecentItemsMenuUpdates suspension;
    double shownAt = 0;
    bool areAllShown = true;
    adder.itemAdded = [&](const KavelAsset& item) {
        constexpr double kShortestGap = 0.05;  // to show each of thousands would take longer than to find it
        const double now = platform::GetCurrentEventTime();
        areAllShown = now >= shownAt + kShortestGap;
        if (areAllShown) {
            RowsChanged(0);
            shownAt = now;
        }
        AddRecentItem(GetShownLocation(item));
    };

    KavelAssetPreviewGenerator& previews = KavelAssetPreviewGenerator::GetInstance();
    previews.SetImmediateMode(true);
    SetBusy(true, true);
    OSStatus result = noErr;
    const OSStatus thrown =
        CatchStatus("adding", [&] { result = adder.AddFiles(reachable, rows_, row < 1 ? -1 : row - 1); });
    if (!areAllShown) RowsChanged(0);
    SetBusy(false, true);
    previews.SetImmediateMode(false);
    FitWindowToRows(kMayGrow);
    if (thrown != noErr) ThrowLException(thrown);

    for (const AddingMessage& text : ComposeMessages(adder.GetNotAdded())) {
        if (showsMessages) {
            ShowAddingMessage(text);
        } else if (text.reason == SourceNotAdded::kUndecodableAudio && isFromCamera) {
            COneShot::Post([text] { ShowAddingMessage(text); });
        } else if (text.reason == SourceNotAdded::kUndecodableAudio) {  // no status tells a script of it
            const TCFString line = JoinSentences(text.message, text.explanation).FindAndReplace("\n", " ");
            std::fprintf(stderr, "kavel: %s\n", MakePrintable(line).c_str());
        }
    }
    return isCancelled ? kErrCancelled : result;
}

void KavelMainWindow::ChooseAndAddFiles() {
    const std::vector<TFSSpec> files = ChooseFilesWithOpenPanel({.title = GetText(texts::kAddFilmsTitle),
                                                                 .filter = OVKavelFileFilter(),
                                                                 .startFolder = GetLastAddFilesDestination(),
                                                                 .prompt = GetText(texts::kAddButton)});
    if (files.empty()) return;
    SetLastAddFilesDestination(files.front());
    AddFiles(files, -1, true);
}

void KavelMainWindow::ChooseAndAddFolder() {
    const auto folder = ChooseFolderWithOpenPanel({.title = GetText(texts::kAddFolderTitle),
                                                   .startFolder = GetLastAddFilesDestination(),
                                                   .prompt = GetText(texts::kAddButton)});
    if (!folder) return;
    SetLastAddFilesDestination(*folder);
    AddFiles({*folder}, -1, true);
}

/// From the camera menu, or from a button that stands for its only item or pops it up.
void KavelMainWindow::AddFromCamera(const HICommand& command) {
    platform::Menu& menu = *platform::GetMenuBar().FindMenu(kCameraMenuID);
    int item = command.menu ? command.menuItem : 1;
    if (command.commandID == ids::kAddFromCamerasButton && command.view) {
        platform::EnableMenuCommand(kCommandAddFromCamera);
        const double width = command.view->GetBounds().width;
        item = menu.Choose(*command.view, {}, 0, width).value_or(HICommand()).menuItem;
    }
    if (const TFSSpec volume = menu.GetItem(item).data.Get(kCameraVolume); volume.IsValid())
        AddSources({volume}, -1, false, true);
}

// ---- Changing ----

void KavelMainWindow::SetItemPreset(int row, int32_t code) {
    if (!GetGroup(row)) return;
    for (const auto& item : GetGroup(row)->GetAssets()) item->BeginWithPreset(code);
    table_->RowChanged(row);
}

void KavelMainWindow::SetItemOutput(int row, const TFSSpec& output, bool replace) {
    if (!GetGroup(row)) return;
    GetGroup(row)->GetAsset(0)->SetOutputSpec(output);
    GetGroup(row)->GetAsset(0)->SetReplaceOutput(replace);
}

void KavelMainWindow::ClearList(int count) {
    rows_.erase(rows_.begin(), count >= 1 && count < GetItemCount() ? rows_.begin() + count : rows_.end());
    RowsChanged(kMayShrink);
}

void KavelMainWindow::RemoveRow(int row) {
    rows_.erase(rows_.begin() + row - 1);
    RowsChanged(kMayShrink);
    table_->SelectRow(std::min(row, GetItemCount()), false, true);
}

void KavelMainWindow::AskAndClearList() {
    if (ConfirmQuitWithEditedMarkers()) ClearList(0);
}

void KavelMainWindow::AskAndRemoveRow(int row) {
    if (!GetGroup(row)->HasUnusedEdits() || ConfirmLosingEdits(GetWindowRef())) RemoveRow(row);
}

void KavelMainWindow::SetJoinMode(bool joins) {
    table_->SetJoinMode(joins);
    FinishEncodingUI();
}

void KavelMainWindow::SetEventsMode(bool groups) {
    if (std::exchange(isEventsMode_, groups) == groups) return;
    ::SetEventsMode(groups);
    EndInlineEdit(kEditReplaced);
    RegroupAssets(rows_, groups);
    RowsChanged(groups ? kMayShrink : kMayGrow);
}

// ---- The selected row ----

void KavelMainWindow::ShowInfoSheet() {
    if (table_->FirstSelectedRow() == 0) table_->SelectRow(1, false, false);
    if (!infoWindow_) {
        infoWindow_ = std::make_unique<KavelInfoWindow>(static_cast<KavelInfoWindowOwner&>(*this));
        infoWindow_->GetWindowRef()->SetParent(GetWindowRef());
    }
    const bool wasVisible = infoWindow_->IsVisible();
    infoWindow_->SetAssetGroup(GetGroup(table_->FirstSelectedRow()));
    infoWindow_->Select();
    if (!wasVisible) infoWindow_->FocusTitle();
}

void KavelMainWindow::FollowSelection() {
    KavelAssetGroup* const group = GetGroup(table_->FirstSelectedRow());
    if (group && infoWindow_ && infoWindow_->IsVisible() && infoWindow_->GetAssetGroup() != group)
        infoWindow_->SetAssetGroup(group);
}

void KavelMainWindow::EditSelectedRow() {
    const int row = table_->FirstSelectedRow();
    KavelAssetGroup& group = *GetGroup(row);
    if (infoWindow_) infoWindow_->Close();
    {
        const StValueChanger editing(isEditingRow_, true);
        OpenPlayerWindow(group, GetWindowRef(), Find(ids::kTopPanel), row, *table_);
    }
    table_->HideEditButtons();
    if (group.GetCount() == 0) return RemoveRow(row);
    table_->RowChanged(row);
    WarnAboutUploadLimits({&group});
}
