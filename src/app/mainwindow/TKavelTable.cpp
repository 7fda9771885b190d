#include "app/mainwindow/TKavelTable.h"

#include "app/shell/OVCarbonSafeWindow.h"
#include "app/shell/TApplicationPlus.h"
#include "conversion/items/SourcesNotAdded.h"
#include "core/Texts.h"
#include "media/sources/CameraVolumeDiscover.h"
#include "media/sources/SourceScanner.h"
#include "platform/base/FileCalls.h"
#include "preview/MainLayout.h"
#include "ui/core/Utilities.h"
#include "ui/draw/SkinImages.h"
#include "ui/services/Pasteboard.h"
#include "ui/services/StandardAlerts.h"
#include "ui/skin/CustomDrawAttachments.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

class RowStorage : public TTableStorage {
public:
    RowStorage(TTableView* table, TKavelTable::Rows& rows) : TTableStorage(table), rows_(rows) {}

    int CountRows() const override { return int(rows_.size()); }
    int IndexOfRow(TableRowValue value) const override {
        const auto row = std::ranges::find(rows_, value, [](const auto& group) { return group.get(); });
        return row == rows_.end() ? 0 : int(row - rows_.begin()) + 1;
    }
    TableRowValue GetRow(int row) const override {
        return row >= 1 && row <= CountRows() ? rows_[size_t(row - 1)].get() : nullptr;
    }
    void MoveRow(int from, int to) override {
        auto group = std::move(rows_[size_t(from - 1)]);
        RemoveRow(from);
        rows_.insert(rows_.begin() + to - 1, std::move(group));
    }
    void RemoveRow(int row) override { rows_.erase(rows_.begin() + row - 1); }

private:
    TKavelTable::Rows& rows_;
};

std::vector<TFSSpec> GetSourceFiles(const platform::Pasteboard& pasteboard) {
    std::vector<TFSSpec> files;
    for (const platform::PasteboardItem& item : pasteboard.items) {
        if (const auto file = GetPasteboardItemSourceFile(item)) files.push_back(*file);
    }
    return files;
}

size_t CountCameraVolumes() {
    const CameraVolumeDiscover* const cameras = CameraVolumeDiscover::GetInstance();
    return cameras ? cameras->GetVolumeCount() : 0;
}

}  // namespace

void WarnAboutUploadLimits(const std::vector<KavelAssetGroup*>& groups) {
    const auto count = std::ranges::count_if(groups, [](const KavelAssetGroup* group) {
        return group->WantsYouTubeUpload() && !group->IsWithinYouTubeLimits();
    });
    if (count == 0) return;
    const AddingMessage text = DescribeBeyondUploadLimits(size_t(count));
    RunStandardAlert(kAlertCritical, text.message, text.explanation);
}

TKavelTable::TKavelTable(platform::View& view) : THugeMultiColumnTableView(view) {
    clicksThroughSubviews = true;
    insertionLineColor = platform::kWhite.WithAlpha(0.9);
    SetAcceptsAnyDrag(true);
}

void TKavelTable::FinishInitialize(TCarbonEvent& event) {
    THugeMultiColumnTableView::FinishInitialize(event);
    ActivateInterface(kPostDraw);
    SetSelectionMode(kSingleRow);
    SetRowHeight(int(MeasureRowHeight()));
}

TKavelTable& TKavelTable::CreateInScrollView(const CHIView& container, Rows& rows, KavelTableOwner& owner) {
    const auto scrollView = platform::ScrollView::Create(platform::ScrollView::kVertical, true);
    scrollView->SetAutoHidesScrollBars(true);
    scrollView->SetID(MakeViewID("Scro"));
    scrollView->SetFrame(container.GetBounds());
    scrollView->SetAnchors(platform::kAnchorAll);
    container.AddSubview(scrollView);
    Attach<HIScrollbarCustomDrawAttachment>(scrollView->GetVerticalBar());

    const CHIView holder = CreateScrollContainerView(container.GetBounds()),
                  view = Create(container.GetBounds());
    TKavelTable& table = *FromHIView(view);
    table.owner_ = &owner;
    view.SetID(MakeViewID("KaVT"));
    view->SetAccessibleName(GetText(texts::kFilms).GetUTF8CString());
    holder.AddSubview(view);
    scrollView->AddSubview(holder.Get());
    table.BindToContainer();
    table.SetStorage(std::make_unique<RowStorage>(&table, rows));
    return table;
}

double TKavelTable::GetTotalDuration() const {
    double total = 0;
    for (int row = 1; row <= CountRows(); ++row) total += GetGroup(row)->GetTotalDuration();
    return total;
}

void TKavelTable::SetLocked(bool locked) {
    EndEditing();
    isLocked_ = locked;
    SetDragEnabled(!locked);
    RefreshRows();
    UpdateEmptyHints();
}

void TKavelTable::SetJoinMode(bool joins) {
    if (std::exchange(isJoinMode_, joins) != joins) RefreshRows();
}

void TKavelTable::HideEditButtons() {
    for (const TTableViewCell* cell : GetCells()) GetCell(cell->GetRow())->HideEditButton();
}

CHIView TKavelTable::FindInWindow(OSType signature) const {
    return GetOwner() ? CHIView::GetContentView(GetOwner()).FindSubview({signature}, false) : CHIView();
}

void TKavelTable::UpdateEmptyHints() {
    const size_t cameras = CountRows() == 0 && !isLocked_ ? CountCameraVolumes() : 0;
    FindInWindow(ids::kAddFromCameraButton).SetVisible(cameras == 1);
    FindInWindow(ids::kAddFromCamerasButton).SetVisible(cameras > 1);
    if (CountRows() == 0) BackgroundChanged();
}

void TKavelTable::UpdateAppearance() {
    THugeMultiColumnTableView::UpdateAppearance();
    UpdateEmptyHints();
}

void TKavelTable::ScrollTo(HIPoint origin, bool clamp) {
    if (owner_->IsRevealingItem())
        THugeMultiColumnTableView::ScrollTo(origin, clamp);
    else
        GetScrollContainer()->ScrollInfoChanged();  // the thumb goes back
}

// ---- The rows' controls ----

/// The edit button needs a moment to appear on a picture: a quick click or a tap there means it all the same.
OSStatus TKavelTable::Click(TCarbonEvent& event) {
    constexpr double kNoDrag = 4;
    const HIPoint mouse = event.Get(kParamGlobalMouse);
    const OSStatus status = THugeMultiColumnTableView::Click(event);
    const HIPoint moved = platform::GetGlobalMouse() - mouse;
    const TKavelTableCell* const cell = GetOwner() ? GetCell(FirstSelectedRow()) : nullptr;
    if (cell && !isLocked_ && CanBeEdited(*cell->GetGroup()) && event.Get(kParamModifiers) == 0 &&
        event.Get(kParamButton) == MouseButton::kPrimary && event.Get(kParamClickCount) == 1 &&
        std::hypot(moved.x, moved.y) < kNoDrag && cell->GetThumbnailGlobalRect().Contains(mouse))
        SendCommand(kCommandEdit);
    return status;
}

OSStatus TKavelTable::ProcessCommand(const HICommand& command) {
    const int row = command.view ? int(command.view->GetReference()) : 0;
    if (!GetGroup(row) || isLocked_) return THugeMultiColumnTableView::ProcessCommand(command);
    return HandleGuarded([&] { return ProcessRowCommand(command.commandID, row, command.view); });
}

OSStatus TKavelTable::ProcessRowCommand(OSType command, int row, const CHIView& control) {
    switch (command) {
        case kCommandNameClicked:
            control.SendCommand(kCommandShowInfo);
            return noErr;
        case kCommandEdit:
        case kCommandShowInfo:
        case kCommandRemove:
            SelectRow(row, false, true);
            return kErrNotHandled;  // the window does these for the selected row
        case ids::kFormatPopup:
            PresetPopupChanged(row, control);
            return noErr;
        case ids::kWideBox:
            WideSwitchChanged(row, control.GetValue() == 1);
            return noErr;
        case ids::kUploadButton:
            GetGroup(row)->GetYouTubeParameters();
            return noErr;
    }
    return kErrNotHandled;
}

std::vector<KavelAssetGroup*> TKavelTable::GetAffectedGroups(int row) const {
    if (!IsAlternativeKeyDown()) return {GetGroup(row)};
    std::vector<KavelAssetGroup*> groups;
    for (int each = 1; each <= CountRows(); ++each) groups.push_back(GetGroup(each));
    return groups;
}

void TKavelTable::PresetPopupChanged(int row, const CHIView& popup) {
    const std::vector<KavelAssetGroup*> groups = GetAffectedGroups(row);
    const KavelAssetGroup& clicked = *GetGroup(row);
    const int32_t before = clicked.GetPresetCode();
    std::optional<int32_t> chosen = GetPresetFromPopup(popup);
    if (chosen == kOpenCustomPresetDialog) {
        SelectPresetInPopup(popup, before);
        chosen = AskForCustomPreset(row);
    }
    if (!chosen) return;
    for (KavelAssetGroup* group : groups) {
        group->SelectPreset(*chosen, false, true);
        if (group->GetPresetCode() != *chosen) break;  // the person has cancelled the upload settings
    }
    SetPreferredPresetCode(clicked.GetSettings().params.presetKind);
    SetPreferredCustomPresetCode(clicked.GetPresetCode());
    RefreshRows();
    if (clicked.GetPresetCode() != before) WarnAboutUploadLimits(groups);
}

std::optional<int32_t> TKavelTable::AskForCustomPreset(int row) {
    std::vector<int32_t> codes;
    for (int each = 1; each <= CountRows(); ++each) codes.push_back(GetGroup(each)->GetPresetCode());
    KavelSettings settings = GetGroup(row)->GetSettings();
    if (!RunCustomPresetDialog(GetOwner(), settings, codes)) return std::nullopt;

    const int32_t chosen = IsEncoderPresetCode(settings.code) ? settings.code : kFallbackPreset;
    // Any row's preset may have changed or gone.
    for (int each = 1; each <= CountRows(); ++each) {
        const int32_t code = codes[size_t(each - 1)];
        if (IsCustomPresetNumber(code))
            GetGroup(each)->SelectPreset(IsEncoderPresetCode(code) ? code : chosen, true);
    }
    for (const TTableViewCell* cell : GetCells())
        SetUpPresetPopup(GetCell(cell->GetRow())->GetPresetPopup(), true);
    return chosen;
}

void TKavelTable::WideSwitchChanged(int row, bool isWide) {
    constexpr double kWideAspect = 27.0 / 64;
    for (KavelAssetGroup* group : GetAffectedGroups(row)) {
        if (group->HasCustomAspect()) group->SetCustomAspect(isWide ? kWideAspect : 0);
    }
    RefreshRows();
}

// ---- Drops ----

bool TKavelTable::CanAcceptDrag(platform::Drag& drag) {
    if (!THugeMultiColumnTableView::CanAcceptDrag(drag)) return false;
    if (std::ranges::any_of(drag.pasteboard.items, [this](const auto& item) { return IsOwnRow(item); }))
        return !isLocked_;
    const std::vector<TFSSpec> files = GetSourceFiles(drag.pasteboard);
    const auto isOnOtherDisk = [](const TFSSpec& file) {
        return !platform::FindOtherDisk(file.GetPOSIXPath()).empty();
    };
    const auto distant = std::ranges::find_if(files, isOnOtherDisk);
    const auto look = [files, known = draggedFiles_] {
        DraggedFiles now;
        for (const TFSSpec& file : files) now.dates.push_back({file, file.GetModificationDate()});
        if (now.dates == known.dates) return known;
        now.areAccepted = std::ranges::any_of(files, AcceptsSourceFile);
        return now;
    };
    // What a slow disk holds is looked at after the drop.
    const auto found =
        distant == files.end() ? std::optional(look()) : platform::AskDisk(distant->GetPOSIXPath(), look);
    if (found) draggedFiles_ = *found;
    return !found || found->areAccepted;
}

/// Films that are dropped during a conversion have no place in the list yet.
uint32_t TKavelTable::GetDropTarget(platform::Drag& drag) {
    return isLocked_ ? 0 : THugeMultiColumnTableView::GetDropTarget(drag);
}

void TKavelTable::DeliverDrop(const CDropData& data) {
    const std::vector<TFSSpec> files = GetSourceFiles(data.pasteboard);
    if (files.empty()) {
        if (!isLocked_) THugeMultiColumnTableView::DeliverDrop(data);
        return;
    }
    if (isLocked_) return TApplicationPlus::GetApplication()->OpenDocuments(files);
    HandleGuarded(
        [&] { return owner_->AddFiles(files, data.dropTarget > 0 ? int(data.dropTarget) : -1, true); });
}

// ---- Drawing ----

void TKavelTable::DrawBackground(const platform::Region& dirty, platform::Canvas& canvas,
                                 const HIRect& rect) {
    if (CountRows() == 0 && !isLocked_) DrawEmptyTable(dirty, canvas, rect);
}

void TKavelTable::DrawEmptyTable(const platform::Region&, platform::Canvas& canvas, const HIRect& rect) {
    constexpr double kLineHeight = 18, kGap = 20;
    const TCGImage well = GetCachedBundleImage("DropWellImage.png");
    const double raised =
        CountCameraVolumes() > 0 ? FindInWindow(ids::kAddFromCameraButton).GetFrame().height * 3 / 4 : 0;
    const HIRect place = HIRect::At({std::trunc((rect.width - well.GetWidth()) / 2),
                                     std::trunc((rect.height - well.GetHeight() - kLineHeight) / 2 - raised)},
                                    well.GetSize());
    canvas.DrawImage(well.image, place);
    const auto drawLine = [&](TextID text, double top) {
        const platform::TextRun run{GetText(text).GetUTF8CString(),
                                    platform::GetThemeFont(platform::kThemeSystemFont),
                                    platform::kWhite.WithAlpha(0.7)};
        canvas.DrawText(platform::TextLayout({run}, rect.width, platform::TextAlign::Center), 0, top);
    };
    drawLine(texts::kDropInvitation, place.y - kLineHeight - 12);
    const double hint = std::min(place.GetBottom() + kGap, rect.height - 2 * kLineHeight);  // on low screens
    drawLine(texts::kDropHintFirstLine, hint);
    drawLine(texts::kDropHintSecondLine, hint + kLineHeight);
}

void TKavelTable::DrawDropFeedback(const platform::Region& dirty, platform::Canvas& canvas) {
    THugeMultiColumnTableView::DrawDropFeedback(dirty, canvas);
    const TCGImage shadow = GetCachedBundleImage("header_shadow.htile.png");
    canvas.DrawImage(shadow.image, {0, 0, Bounds().width, shadow.GetHeight()});
}
