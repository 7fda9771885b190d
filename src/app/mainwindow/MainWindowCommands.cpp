// The main window's answers to menus and buttons, and its questions before quitting.
#include "app/mainwindow/KavelMainWindow.h"
#include "app/services/Devices.h"
#include "app/services/SupportLinks.h"
#include "app/shell/KavelApp.h"
#include "app/shell/Menus.h"
#include "core/Texts.h"
#include "platform/process/Termination.h"
#include "platform/ui/Application.h"
#include "preview/ItemPreparation.h"
#include "preview/MainLayout.h"
#include "ui/attachments/TWindowSaverAttachment.h"
#include "ui/core/Utilities.h"
#include "ui/services/StandardAlerts.h"

#include <algorithm>
#include <utility>

namespace {

constexpr OSType kCommandHideFooter = FourCC("hFOT");

}  // namespace

/// None for a command that isn't this window's.
std::optional<bool> KavelMainWindow::IsCommandEnabled(OSType command) const {
    const auto selected = [this] { return GetGroup(table_->FirstSelectedRow()); };
    switch (command) {
        case kCommandAddFilms:
        case ids::kAddButton:
        case kCommandAddFolder:
        case ids::kAddFromCameraButton:
        case ids::kAddFromCamerasButton:
        case kCommandAddFromCamera:
        case ids::kEventsSwitch:
        case ids::kByEventLabel:
        case ids::kByClipLabel:
            return !IsBusy();
        case ids::kJoinSwitch:
        case ids::kSeparateLabel:
        case ids::kJoinLabel:
            return !isConverting_;
        case ids::kConvertButton:
        case kCommandConvert:
        case kCommandShowInfo:
            return !IsBusy() && !rows_.empty();
        case kCommandClearList:
            return CanClearList();
        case kCommandStop:
            return isConverting_;
        case kCommandRemove:
            return !IsBusy() && selected();
        case kCommandEdit:
            return !IsBusy() && selected() && CanBeEdited(*selected());
        case ids::kGauges:
        case kCommandHideFooter:
        case kTableSelectionChanged:
            return true;
    }
    return std::nullopt;
}

bool KavelMainWindow::UpdateCommandStatus(const HICommand& command) {
    const std::optional<bool> isEnabled = IsCommandEnabled(command.commandID);
    if (!isEnabled) return OVCarbonSafeWindow::UpdateCommandStatus(command);
    platform::EnableMenuCommand(command.commandID, *isEnabled && !IsCocoaModalWindowUp());
    return true;
}

bool KavelMainWindow::ProcessCommand(const HICommand& command, TCarbonEvent&) {
    const std::optional<bool> isEnabled = IsCommandEnabled(command.commandID);
    if (!isEnabled) return false;
    if (*isEnabled)
        PerformCommand(command);
    else if (!isEditingRow_)
        platform::Beep();
    return true;
}

void KavelMainWindow::PerformCommand(const HICommand& command) {
    switch (command.commandID) {
        case kCommandAddFilms:
        case ids::kAddButton:
            return ChooseAndAddFiles();
        case kCommandAddFolder:
            return ChooseAndAddFolder();
        case ids::kAddFromCameraButton:
        case ids::kAddFromCamerasButton:
        case kCommandAddFromCamera:
            return AddFromCamera(command);
        case ids::kConvertButton:
        case kCommandConvert:
            return StartEncoding(true);
        case kCommandStop:
            StopEncoding();
            return;
        case kCommandRemove:
            return command.view && IsAlternativeKeyDown() ? AskAndClearList()
                                                          : AskAndRemoveRow(table_->FirstSelectedRow());
        case kCommandClearList:
            return AskAndClearList();
        case kCommandEdit:
            return EditSelectedRow();
        case kCommandShowInfo:
            return ShowInfoSheet();
        case kTableSelectionChanged:
            return FollowSelection();
        case ids::kJoinSwitch:
            return SetJoinMode(!table_->IsJoinMode());
        case ids::kSeparateLabel:
        case ids::kJoinLabel:
            return SetJoinMode(command.commandID == ids::kJoinLabel);
        case ids::kEventsSwitch:
            return SetEventsMode(!isEventsMode_);
        case ids::kByEventLabel:
        case ids::kByClipLabel:
            return SetEventsMode(command.commandID == ids::kByEventLabel);
        case ids::kGauges:
            OpenURLString(GetText(texts::kGaugeAddress));
            return;
        case kCommandHideFooter:
            return Find(ids::kFooter).Hide();
    }
}

OSStatus KavelMainWindow::HandleApplicationCommand(TCarbonEvent& event) {
    const OSType command = event.Get(kParamCommand).commandID;
    if (command == kCommandPreferences && infoWindow_) infoWindow_->Close();
    if (command == kCommandDevicesChanged) EncoderDevicesChanged();
    return kErrNotHandled;
}

/// A device that drops off the bus for a moment during a run doesn't make the gauges flicker.
void KavelMainWindow::EncoderDevicesChanged() {
    constexpr double kPatience = 2;
    const bool hasRisen = std::exchange(deviceCount_, GetEncoderDeviceCount()) < GetEncoderDeviceCount();
    isConverting_ && !hasRisen ? deviceTimer_.Start(kPatience) : FinishEncodingUI();
}

// ---- Quitting ----

void KavelMainWindow::Close() {
    if (!IsCocoaModalWindowUp() && MayQuit()) QuitApplicationWithoutConfirmation();
}

bool KavelMainWindow::MayQuit() {
    TWindowSaverAttachment::SaveWindowState(GetWindowRef());
    if (IsBusy() && !isConverting_ && !isAddingHeld_) {
        platform::Beep();
        return false;
    }
    if (isConverting_ ? !ConfirmQuitDuringRun() : !ConfirmQuitWithEditedMarkers()) return false;
    if (isConverting_) {
        // A disk that doesn't answer never lets go. One that does may take its time for a large file.
        constexpr double kPatience = 5;
        isQuitting_ = true;
        const double end =
            platform::GetCurrentEventTime() + (StopEncoding() ? kPatienceForKeptFile : kPatience);
        while (isConverting_ && platform::GetCurrentEventTime() < end) RunEventLoopForSeconds(0.02);
        ShowReports();  // a run that is still stopping won't
    }
    if (GetEncoderDeviceCount() > 0) SetExportComponentPower(0);
    isQuitting_ = true;
    return true;
}

bool KavelMainWindow::ConfirmQuitDuringRun() const {
    return RunStandardAlertWithButtons({.message = GetText(texts::kQuitWhileConverting),
                                        .explanation = GetText(texts::kQuitWhileConvertingAdvice),
                                        .okTitle = GetText(texts::kKeepConverting),
                                        .cancelTitle = GetText(texts::kStopAndQuit),
                                        .harmlessButton = 1}) == 2 &&
           ConfirmQuitWithEditedMarkers();
}

bool KavelMainWindow::WouldQuittingLoseEdits() const {
    return std::ranges::any_of(rows_, &KavelAssetGroup::HasUnusedEdits);
}

bool KavelMainWindow::ConfirmQuitWithEditedMarkers() const {
    return !WouldQuittingLoseEdits() || ConfirmLosingEdits(GetWindowRef());
}
