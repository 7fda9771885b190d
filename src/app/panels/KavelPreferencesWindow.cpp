#include "app/panels/KavelPreferencesWindow.h"

#include "app/mainwindow/KavelMainWindow.h"
#include "app/panels/PreferencesLayout.h"
#include "app/services/Updater.h"
#include "conversion/run/MediaLibrary.h"
#include "core/AppPreferences.h"
#include "core/Texts.h"
#include "platform/ui/Application.h"
#include "ui/attachments/HIViewFadeAttachment.h"
#include "ui/attachments/TWindowSaverAttachment.h"
#include "ui/draw/SkinImages.h"
#include "ui/services/OpenPanels.h"
#include "ui/services/StandardAlerts.h"
#include "ui/text/TFilePathView.h"

#include <algorithm>
#include <span>

namespace {

constexpr OSType kCommandShrink = FourCC("MwSm");

/// The items of the popup; 0 is a separator.
struct Destination {
    OSType code;
    const char* icon = "";
};
constexpr Destination kDestinations[] = {{kToMediaLibrary, "place_film.png"},
                                         {0},
                                         {kToVideosFolder, "place_folder.png"},
                                         {kToDocumentsFolder, "place_folder.png"},
                                         {kToDesktop, "place_folder.png"},
                                         {0},
                                         {kBesideSource},
                                         {kToCustomFolder}};

/// Those that the person has: the library stands first, with a separator behind it.
std::span<const Destination> GetDestinations() {
    return std::span(kDestinations).subspan(GetITunesLibraryFile().IsValid() ? 0 : 2);
}

/// What isn't offered means the Videos folder.
OSType GetShownDestination() {
    const OSType code = GetEncoderDestination();
    const bool isOffered = code != 0 && std::ranges::count(GetDestinations(), code, &Destination::code) > 0;
    return isOffered ? code : kToVideosFolder;
}

int FindShownItem() {
    const std::span destinations = GetDestinations();
    return int(std::ranges::find(destinations, GetShownDestination(), &Destination::code) -
               destinations.begin()) +
           1;
}

}  // namespace

KavelPreferencesWindow::KavelPreferencesWindow() {
    Create("Preferences", "Preferences");
    if (BuildUpdateFeedURL(0).empty()) LeaveOutUpdates();
    fullHeight_ = GetStructureBounds().height;
    collapsedHeight_ = fullHeight_ - (Find(ids::kFolderPath).GetFrame().GetBottom() -
                                      Find(ids::kDestinationPopup).GetFrame().GetBottom());
    Attach<TWindowSaverAttachment>(GetWindowRef(), "OVKavelPreferencesWindowPosition",
                                   TWindowSaverAttachment::kPosition);
    TWindowSaverAttachment::RestoreWindowState(GetWindowRef(), false);
    platform::Menu& places = Find(ids::kDestinationPopup).GetMenuRef();
    places.DeleteItems(1, int(std::size(kDestinations) - GetDestinations().size()));
    for (int item = 1; const Destination& destination : GetDestinations()) {
        places.ChangeItem(item++, [&](platform::MenuItem& entry) {
            entry.icon = GetCachedBundleImage(destination.icon).image;
        });
    }
    TFilePathView::FromHIView(Find(ids::kFolderPath))->SetIsFolder(true);
    UpdateDestinationUI();
    Find(ids::kUpdatesBox).SetValue(GetAutomaticallyCheckForUpdates());
    Find(ids::kPreviewsBox).SetValue(GetShowPreviewsDuringEncoding());
    Find(ids::kClearListBox).SetValue(GetClearItemListAfterEncoding());
    Find(ids::kKeepIncompleteBox).SetValue(GetKeepIncompleteFilesWhenEncodeIsCanceled());
}

void KavelPreferencesWindow::LeaveOutUpdates() {
    const CHIView row = Find(ids::kUpdatesRow);
    const double height = row.GetFrame().height;
    row.Hide();
    SetHeight(GetStructureBounds().height - height, false);
    Find(ids::kOptions)->MoveBy(0, height);
}

bool KavelPreferencesWindow::ProcessCommand(const HICommand& command, TCarbonEvent&) {
    const bool isOn = command.view && command.view->GetValue() == 1;
    switch (command.commandID) {
        case ids::kDestinationPopup:
            DestinationChanged();
            return true;
        case ids::kUpdatesBox:
            SetAutomaticallyCheckForUpdates(isOn);
            SetAutomaticUpdateChecks(isOn);
            return true;
        case ids::kPreviewsBox:
            SetShowPreviewsDuringEncoding(isOn);
            if (KavelMainWindow* const window = KavelMainWindow::Get()) window->SetShowPreviews(isOn);
            return true;
        case ids::kClearListBox:
            SetClearItemListAfterEncoding(isOn);
            return true;
        case ids::kKeepIncompleteBox:
            SetKeepIncompleteFilesWhenEncodeIsCanceled(isOn);
            return true;
        case kCommandUpdateChecksChanged:
            Find(ids::kUpdatesBox).SetValue(GetAutomaticallyCheckForUpdates());
            return true;
        case kCommandShrink:
            if (!NeedsFolderRow()) SetHeight(collapsedHeight_, IsVisible());
            return true;
    }
    return false;
}

void KavelPreferencesWindow::DestinationChanged() {
    if (KavelMainWindow::Get() && KavelMainWindow::Get()->IsEncoding()) {
        Find(ids::kDestinationPopup).SetValue(FindShownItem());
        platform::Beep();
        RunStandardAlert(kAlertWarning, GetText(texts::kDestinationLocked),
                         GetText(texts::kDestinationLockedAdvice));
        return;
    }
    SetEncoderDestination(GetDestinations()[size_t(Find(ids::kDestinationPopup).GetValue() - 1)].code);
    UpdateDestinationUI();
    if (GetEncoderDestination() == kToCustomFolder) ChooseCustomFolder();
}

void KavelPreferencesWindow::ChooseCustomFolder() {
    const auto folder = ChooseFolderWithOpenPanel(
        {.title = GetText(texts::kChooseOutputFolder), .startFolder = GetEncoderCustomDestination()});
    if (!folder) return;
    SetEncoderCustomDestination(*folder);
    UpdateDestinationUI();
}

bool KavelPreferencesWindow::NeedsFolderRow() const {
    return GetShownDestination() == kToCustomFolder || GetShownDestination() == kToMediaLibrary;
}

/// The window grows before the row fades in, and shrinks after it has faded out.
void KavelPreferencesWindow::UpdateDestinationUI() {
    const OSType destination = GetShownDestination();
    Find(ids::kDestinationPopup).SetValue(FindShownItem());
    if (destination == kToCustomFolder) {
        const TFSSpec folder = GetEncoderCustomDestination(), unplugged = GetMissingCustomDestination();
        Find(ids::kFolderPath)
            .SetText(unplugged.IsValid() ? unplugged.GetPath()
                     : folder.Exists()   ? folder.GetPath()
                                         : GetText(texts::kNoFolderChosen));
    }
    const bool hadFolderRow =
        Find(ids::kFolderPath).IsLatentlyVisible() || Find(ids::kLibraryNote).IsLatentlyVisible();
    if (NeedsFolderRow() || !hadFolderRow)
        SetHeight(NeedsFolderRow() ? fullHeight_ : collapsedHeight_, IsVisible());
    FadeFolderRow(Find(ids::kFolderPath), destination == kToCustomFolder);
    FadeFolderRow(Find(ids::kLibraryNote), destination == kToMediaLibrary);
}

void KavelPreferencesWindow::FadeFolderRow(const CHIView& view, bool shows) {
    if (!IsVisible()) return view.SetVisible(shows);
    const bool fadesOut = !shows && view.IsLatentlyVisible();
    HIViewFadeAttachment::FadeView(view,
                                   shows ? HIViewFadeAttachment::kFadeIn : HIViewFadeAttachment::kFadeOut,
                                   0.3, fadesOut ? kCommandShrink : 0);
}
