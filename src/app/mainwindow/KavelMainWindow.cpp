// The main window's set-up, and what keeps its looks up to date.
#include "app/mainwindow/KavelMainWindow.h"

#include "app/services/Devices.h"
#include "app/shell/Menus.h"
#include "conversion/items/SourceDescriptions.h"
#include "conversion/items/SourceVolumeNames.h"
#include "conversion/pictures/PreviewGenerator.h"
#include "core/AppPreferences.h"
#include "core/Holders.h"
#include "core/Texts.h"
#include "preview/MainLayout.h"
#include "ui/attachments/HIViewFadeAttachment.h"
#include "ui/attachments/MouseAttachments.h"
#include "ui/attachments/TWindowSaverAttachment.h"
#include "ui/draw/ThemeText.h"
#include "ui/skin/T6Button.h"

#include <cmath>

namespace {

KavelMainWindow* mainWindow = nullptr;

}  // namespace

KavelMainWindow* KavelMainWindow::Get() {
    return mainWindow;
}

KavelMainWindow::KavelMainWindow() : deviceCount_(GetEncoderDeviceCount()), isEventsMode_(GetEventsMode()) {
    Create("MainWindow", "main");
    minimumSize_ = GetWindow().GetMinimumSize();
    heightBesideList_ = GetWindow().GetContentBounds().height - Find(ids::kListArea).GetFrame().height;
    CreateTitleBar();
    for (const CHIView& view : {Find(ids::kTopPanel), Find(ids::kTopPanelGround), Find(ids::kRunBarGround),
                                Find(ids::kRunBarFigures), Find(ids::kFooter)})
        Attach<HIViewDragWindowAttachment>(view);
    T6Button::FromHIView(Find(ids::kAddFromCamerasButton))->SetActsOnMouseDown(true);
    if (!GetText(texts::kGaugeAddress).IsEmpty()) Find(ids::kGauges)->SetCommandID(ids::kGauges);
    gauges_.emplace(Find(ids::kGauges));
    odometers_.emplace(&GetWindow().GetContentView());
    table_ = &TKavelTable::CreateInScrollView(Find(ids::kList), rows_, *this);
    table_->GetView().SetFocus();
    GetWindow().SetMainView(&*table_->GetView());

    Attach<TWindowSaverAttachment>(GetWindowRef(), "KavelMainWindow", TWindowSaverAttachment::kPosition);
    TWindowSaverAttachment::RestoreWindowState(GetWindowRef(), false);
    applicationHandler_.InstallForEventType(platform::GetApplicationEventTarget(), kEventCommandProcess);
    if (CameraVolumeDiscover* const cameras = CameraVolumeDiscover::GetInstance()) {
        cameras->SetClient(this);
        cameras->Scan();
    }
    RebuildCameraMenu();
    KavelAssetPreviewGenerator::GetInstance().AddListener(this);
    FinishEncodingUI();
    SetTransferRemainsHandler([this](const TCFString& message) { ShowMessage(message, {}); });
    mainWindow = this;
}

KavelMainWindow::~KavelMainWindow() {
    mainWindow = nullptr;
    SetTransferRemainsHandler(nullptr);
    if (CameraVolumeDiscover* const cameras = CameraVolumeDiscover::GetInstance())
        cameras->SetClient(nullptr);
    run_ = nullptr;
    gauges_->ShowProgress(std::nullopt);
    table_->SetStorage(nullptr);  // the views outlive the rows
}

void KavelMainWindow::CreateTitleBar() {
    const CHIView root = &GetWindow().GetRootView(), bar = platform::View::Create();
    LoadNibWindowContentIntoView(bar, "main", "KavelTitleBar");
    bar->SetAnchors(platform::kAnchorLeft | platform::kAnchorRight | platform::kAnchorTop);
    root.AddSubview(bar);
    bar.SetZOrder(CHIView::ZOrder::kBelow);
    Attach<HIViewDragWindowAttachment>(bar);
}

void KavelMainWindow::SetBusy(bool busy, bool showsIndicator) {
    // The indicator comes only after a while, and then stays long enough not to flicker.
    constexpr double kDelay = 2, kMinShownTime = 3, kFadeTime = 0.5;
    table_->SetLocked(busy);
    if (showsIndicator && busy) {
        busySince_ = platform::GetCurrentEventTime();
        HIViewFadeAttachment::FadeView(Find(ids::kBusyIndicator), HIViewFadeAttachment::kFadeIn, kFadeTime, 0,
                                       kDelay);
    } else if (showsIndicator) {
        const double shown = platform::GetCurrentEventTime() - busySince_ - kDelay;
        HIViewFadeAttachment::FadeView(Find(ids::kBusyIndicator), HIViewFadeAttachment::kFadeOut,
                                       shown > 0 ? kFadeTime : 0, 0,
                                       shown > 0 ? std::max(kMinShownTime - shown, 0.0) : 0);
    }
    FinishEncodingUI();
}

void KavelMainWindow::FinishEncodingUI() {
    const int count = GetItemCount();
    Find(ids::kConvertButton).SetEnabled(count > 0 && !IsBusy());
    Find(ids::kAddButton).SetEnabled(!IsBusy());
    Find(ids::kFooter).FindSubview({ids::kInfoButton}).SetEnabled(count > 0 && !IsBusy());
    Find(ids::kEventsPanel).SetEnabled(!IsBusy());
    gauges_->SetHasDevice(GetEncoderDeviceCount() > 0);
    gauges_->RotatePointer(GetEncoderDeviceCount() > 0 || isConverting_ ? kGaugeSweep : -kGaugeSweep);

    const TCFString description = DescribeList();
    Find(ids::kListDescription).SetText(description);
    Find(ids::kJoinPanelDescription).SetText(description);
    const bool isAdding = table_->IsLocked() && !isConverting_;
    Find(ids::kListNote)
        .SetText(isAddingHeld_ ? GetText(texts::kWaitingForDisk)
                 : isAdding    ? TCFString()
                            : JoinSentences(count > 1 ? resultsDescription_ : "", missedFolderDescription_));
    const bool showsRun = heightBeforeRun_.has_value();
    Find(ids::kRunDescription).SetVisible(showsRun);
    Find(ids::kListNote).SetVisible(!showsRun);
    Find(ids::kListDescription).SetVisible(!showsRun && count <= 1);
    Find(ids::kJoinPanel).SetVisible(!showsRun && count > 1);
    Find(ids::kEventsPanel).SetVisible(!showsRun);
    Find(ids::kWaitingFilms).SetVisible(showsRun);

    const auto setSwitch = [](const CHIView& button, bool isRight, const CHIView& left,
                              const CHIView& right) {
        const TCFString skin = isRight ? "switch_right" : "switch_left";
        if (button.GetTitle() != skin) button.SetTitle(skin);
        button->SetAccessibleName((isRight ? right : left)->GetText());
    };
    setSwitch(Find(ids::kJoinSwitch), table_->IsJoinMode(), Find(ids::kSeparateLabel), Find(ids::kJoinLabel));
    setSwitch(Find(ids::kEventsSwitch), !isEventsMode_, Find(ids::kByEventLabel), Find(ids::kByClipLabel));
}

TCFString KavelMainWindow::DescribeList() const {
    const bool isAdding = table_->IsLocked() && !isConverting_;
    const int count = GetItemCount();
    // Beside the switch there is no room for the names of folders.
    if (!isAdding && count <= 1 && !resultsDescription_.IsEmpty()) return resultsDescription_;
    if (count > 1)
        return GetText(isAdding ? texts::kAddingMore : texts::kManyRows, TCFString::Format("%d", count));
    return GetText(isAdding ? texts::kAddingFirst : count == 1 ? texts::kOneRow : texts::kNoRows);
}

void KavelMainWindow::ShowWaitingDocuments(const std::vector<TFSSpec>& documents) {
    constexpr double kRoomForName = 210;  // beside the sentence
    const auto shorten = [](const TCFString& name) {
        return TruncatedThemeText(name, {}, platform::Truncation::Middle, kRoomForName);
    };
    const size_t count = documents.size();
    Find(ids::kWaitingFilms)
        .SetText(count == 0   ? TCFString()
                 : count == 1 ? GetText(texts::kWaitingOne, shorten(documents[0].GetDisplayName()))
                              : GetText(texts::kWaitingMany, TCFString::Format("%d", int(count))));
}

void KavelMainWindow::RowsChanged(int fitFlags) {
    resultsDescription_ = missedFolderDescription_ = {};
    if (rows_.empty()) table_->SetJoinMode(false);  // the next films have nothing to do with these
    table_->Reload();
    FitWindowToRows(fitFlags);
    FinishEncodingUI();
}

void KavelMainWindow::FitWindowToRows(int flags, double heightLimit) {
    if (GetWindow().IsZoomed()) return;
    const HIRect content = GetWindow().GetContentBounds();
    const double rowHeight = table_->GetRowHeight();
    const double room = GetWindow().GetRoomForContent() - heightBesideList_;
    double height =
        heightBesideList_ + std::min(double(GetItemCount()), std::floor(room / rowHeight)) * rowHeight;
    if (heightLimit > 0) height = std::min(height, heightLimit);
    height = std::max(height, minimumSize_.height);
    const double growth = height - content.height;
    // Also where the height is right already: a change may still be waiting or under way.
    if (growth == 0 ? !flags : !(flags & (growth > 0 ? kMayGrow : kMayShrink))) return;
    HIRect bounds = GetStructureBounds();
    bounds.height += growth;
    if (growth > 0) {
        // During a run it may have stood where the buttons of a taller one are out of sight.
        const HIRect fitting = GetWindow().FitToScreen(bounds);
        bounds.y = std::min(bounds.y, fitting.y);
        bounds.height = fitting.height;
    }
    SetStructureBounds(bounds, true);
}

void KavelMainWindow::RevealItem(int row) {
    const StValueChanger revealing(revealGuard_, true);
    table_->ScrollRowIntoView(row);
}

void KavelMainWindow::HandleMessage(int32_t message, void* item) {
    if (message != KavelAssetPreviewGenerator::kPreviewMade) return;
    for (TTableViewCell* cell : table_->GetCells()) {
        const KavelAssetGroup* const group = GetGroup(cell->GetRow());
        if (group && group->GetAsset(0) == item) table_->RowChanged(cell->GetRow());
    }
    if (infoWindow_) infoWindow_->ShowArtwork();
}

void KavelMainWindow::CameraVolumesChanged(bool appeared) {
    if (appeared && !IsBusy()) {
        for (const auto& group : rows_) group->RefreshSourceLocations();
    }
    RebuildCameraMenu();
}

void KavelMainWindow::RebuildCameraMenu() {
    platform::Menu& menu = *platform::GetMenuBar().FindMenu(kCameraMenuID);
    const CameraVolumeDiscover* const cameras = CameraVolumeDiscover::GetInstance();
    const std::vector<TFSSpec> volumes = cameras ? cameras->GetVolumes() : std::vector<TFSSpec>();
    const std::vector<TCFString> names = BuildDistinctDisplayNames(volumes);
    menu.DeleteItems();
    if (volumes.empty())
        menu.AppendItem({.text = GetText(texts::kNoCamera).GetUTF8CString(), .isEnabled = false});
    for (size_t i = 0; i < volumes.size(); ++i) {
        platform::MenuItem item{.text = names[i].GetUTF8CString(), .commandID = kCommandAddFromCamera};
        item.data.Set(kCameraVolume, volumes[i]);
        menu.AppendItem(std::move(item));
    }
    table_->UpdateEmptyHints();
}
