#include "preview/clips/TKavelClipTable.h"

#include "conversion/items/KavelAssetGroup.h"
#include "conversion/pictures/PreviewGenerator.h"
#include "core/Texts.h"
#include "preview/clips/TKavelClipTableCell.h"
#include "ui/core/Utilities.h"
#include "ui/skin/CustomDrawAttachments.h"

using platform::Color;

int TTableStorageAssetGroup::CountRows() const {
    return group_.GetCount();
}

int TTableStorageAssetGroup::IndexOfRow(TableRowValue value) const {
    for (int row = 1; row <= CountRows(); ++row)
        if (GetRow(row) == value) return row;
    return 0;
}

TableRowValue TTableStorageAssetGroup::GetRow(int row) const {
    return group_.GetAsset(row - 1);
}

void TTableStorageAssetGroup::MoveRow(int from, int to) {
    group_.MoveAsset(from - 1, to - 1);
}

void TTableStorageAssetGroup::RemoveRow(int row) {
    group_.RemoveAsset(row - 1);
}

TKavelClipTable::TKavelClipTable(platform::View& view) : THugeMultiColumnTableView(view) {
    clicksThroughSubviews = true;
    insertionLineColor = platform::kWhite.WithAlpha(0.9);
    SetAcceptsAnyDrag(true);
    KavelAssetPreviewGenerator::GetInstance().AddListener(this);
}

void TKavelClipTable::FinishInitialize(TCarbonEvent& event) {
    THugeMultiColumnTableView::FinishInitialize(event);
    ActivateInterface(kDragAndDrop);
    SetRowHeight(int(MakeCell(0).GetFrame().height));
    SetSelectionMode(kSeveralRows);
    SetAllowsEmptySelection(false);
    GetView()->SetAccessibleName(GetText(texts::kClips).GetUTF8CString());
}

CHIView TKavelClipTable::MakeCell(int) {
    return MakeClipTableCell();
}

bool TKavelClipTable::CanAcceptDrag(platform::Drag& drag) {
    if (isLocked_ || IsCocoaModalWindowUp()) return false;
    return std::ranges::any_of(drag.pasteboard.items, [this](const auto& item) { return IsOwnRow(item); });
}

void TKavelClipTable::DrawBackground(const platform::Region&, platform::Canvas& canvas, const HIRect& rect) {
    FillVerticalGradient(canvas, rect, Color::FromFloats(0.152, 0.163, 0.186),
                         Color::FromFloats(0.158, 0.170, 0.193));
}

OSStatus TKavelClipTable::HandleClick(int row, TCarbonEvent& event) {
    SelectRow(row, false, CountSelectedRows() > 1);
    return THugeMultiColumnTableView::HandleClick(row, event);
}

void TKavelClipTable::HandleMessage(int32_t message, void* item) {
    if (message != KavelAssetPreviewGenerator::kPreviewMade || !GetStorage()) return;
    if (TTableViewCell* const cell = CellForRow(GetStorage()->IndexOfRow(item))) cell->Refresh();
}

TKavelClipTable& CreateClipListScrollView(const CHIView& area, KavelAssetGroup& group) {
    const auto scrollView = platform::ScrollView::Create(platform::ScrollView::kVertical, true);
    scrollView->SetID(MakeViewID("Scro"));
    scrollView->SetAutoHidesScrollBars(true);
    scrollView->SetFrame(area.GetBounds());
    scrollView->SetAnchors(platform::kAnchorAll);
    area.AddSubview(scrollView);
    Attach<HIScrollbarCustomDrawAttachment>(scrollView->GetVerticalBar());

    const CHIView container = CreateScrollContainerView(area.GetBounds());
    container.SetID(MakeViewID("CONt"));
    const CHIView view = TKavelClipTable::Create(area.GetBounds());
    view.SetID(MakeViewID("CLIP"));
    container.AddSubview(view);
    CHIView(scrollView).AddSubview(container);

    TKavelClipTable& table = *TKavelClipTable::FromHIView(view);
    table.BindToContainer();
    table.AddColumn({FourCC("Data"), FourCC("\?\?\?\?"), int(area.GetBounds().width)});
    table.SetStorage(std::make_unique<TTableStorageAssetGroup>(&table, group));
    table.Reload();
    table.SelectRow(1, false, false);
    return table;
}
