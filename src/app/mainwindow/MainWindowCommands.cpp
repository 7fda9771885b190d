// The main window's answers to menus and buttons, and its questions before quitting.
#include "app/mainwindow/KavelMainWindow.h"
#include "app/services/Devices.h"
#include "app/services/SupportLinks.h"
#include "app/shell/KavelApp.h"
#include "core/Texts.h"
#include "platform/process/Termination.h"
#include "platform/ui/Application.h"
#include "preview/ItemPreparation.h"
#include "ui/attachments/TWindowSaverAttachment.h"
#include "ui/core/Utilities.h"
#include "ui/services/StandardAlerts.h"

#include <algorithm>
#include <utility>

/// None for a command that isn't this window's.
std::optional<bool> KavelMainWindow::IsCommandEnabled(OSType command) const {
    const auto selected = [this] { return GetGroup(table_->FirstSelectedRow()); };
    switch (command) {
        case FourCC("Add!"):
        case FourCC("AddB"):
        case FourCC("AddF"):
        case FourCC("AddA"):
        case FourCC("AddP"):
        case FourCC("AvcI"):
        case FourCC("Evts"):
        case FourCC("EvtL"):
        case FourCC("EvtR"):
            return !IsBusy();
        case FourCC("Swtc"):
        case FourCC("Swtl"):
        case FourCC("Swtr"):
            return !isConverting_;
        case FourCC("Star"):
        case FourCC("Cnv!"):
        case FourCC("INFo"):
            return !IsBusy() && !rows_.empty();
        case FourCC("eQue"):
            return CanClearList();
        case FourCC("not!"):
            return isConverting_;
        case FourCC("KiLL"):
            return !IsBusy() && selected();
        case FourCC("EDIt"):
            return !IsBusy() && selected() && CanBeEdited(*selected());
        case FourCC("TPoi"):
        case FourCC("hFOT"):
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
        case FourCC("Add!"):
        case FourCC("AddB"):
            return ChooseAndAddFiles();
        case FourCC("AddF"):
            return ChooseAndAddFolder();
        case FourCC("AddA"):
        case FourCC("AddP"):
        case FourCC("AvcI"):
            return AddFromCamera(command);
        case FourCC("Star"):
        case FourCC("Cnv!"):
            return StartEncoding(true);
        case FourCC("not!"):
            StopEncoding();
            return;
        case FourCC("KiLL"):
            return command.view && IsAlternativeKeyDown() ? AskAndClearList()
                                                          : AskAndRemoveRow(table_->FirstSelectedRow());
        case FourCC("eQue"):
            return AskAndClearList();
        case FourCC("EDIt"):
            return EditSelectedRow();
        case FourCC("INFo"):
            return ShowInfoSheet();
        case kTableSelectionChanged:
            return FollowSelection();
        case FourCC("Swtc"):
            return SetJoinMode(!table_->IsJoinMode());
        case FourCC("Swtl"):
        case FourCC("Swtr"):
            return SetJoinMode(command.commandID == FourCC("Swtr"));
        case FourCC("Evts"):
            return SetEventsMode(!isEventsMode_);
        case FourCC("EvtL"):
        case FourCC("EvtR"):
            return SetEventsMode(command.commandID == FourCC("EvtL"));
        case FourCC("TPoi"):
            OpenURLString(GetText(texts::kGaugeAddress));
            return;
        case FourCC("hFOT"):
            return Find("Foot").Hide();
    }
}

OSStatus KavelMainWindow::HandleApplicationCommand(TCarbonEvent& event) {
    const OSType command = event.Get(kParamCommand).commandID;
    if (command == FourCC("pref") && infoWindow_) infoWindow_->Close();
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
    constexpr double kUsualEnd = 3;  // seconds; later it waits for a disk that doesn't answer
    const bool isAddingHeld =
        addingCancelledAt_ && platform::GetCurrentEventTime() > *addingCancelledAt_ + kUsualEnd;
    if (IsBusy() && !isConverting_ && !isAddingHeld) {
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
    }
    if (GetEncoderDeviceCount() > 0) SetExportComponentPower(0);
    if (isAddingHeld) platform::EndWithin(1);  // the adding never returns to the main loop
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
