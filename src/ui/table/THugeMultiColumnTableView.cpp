#include "ui/table/THugeMultiColumnTableView.h"

#include "platform/ui/Input.h"
#include "ui/attachments/HIViewBinder.h"
#include "ui/table/CDragTask.h"
#include "ui/table/TTableHeaderView.h"
#include "ui/table/TTableViewCell.h"

#include <cmath>

double THugeMultiColumnTableView::MeasureRowHeight() {
    return (cells.empty() ? MakeCell(1) : cells.front()).GetFrame().height;
}

int THugeMultiColumnTableView::CountVisibleRows() {
    if (CountRows() == 0 || !GetScrollContainer(false)) return 0;
    const double rowHeight = MeasureRowHeight();
    return rowHeight > 0 ? std::min(CountRows(), int(std::ceil(GetVisibleSize().height / rowHeight)) + 1) : 0;
}

int THugeMultiColumnTableView::GetFirstVisibleRow() const {
    return GetRowHeight() > 0 ? int(std::max(origin_.y, 0.0) / GetRowHeight()) + 1 : 1;
}

TTableViewCell* THugeMultiColumnTableView::CellForRow(int row) const {
    const int position = row - firstRow_;
    return position >= 0 && position < std::ssize(cells) ? TTableViewCell::FromView(cells[size_t(position)])
                                                         : nullptr;
}

void THugeMultiColumnTableView::CreateRowCell(int row) {
    EmbedNewCell(row, cells.size()).CellPlaced();
}

void THugeMultiColumnTableView::AdjustCellCount() {
    const int count = CountVisibleRows();
    if (std::ssize(cells) > count) EndEditing();
    while (std::ssize(cells) > count) RemoveCell(cells.size() - 1);
    while (std::ssize(cells) < count) {
        CreateRowCell(firstRow_ + int(cells.size()));
        PlaceCell(cells.size() - 1, true);
    }
}

void THugeMultiColumnTableView::PlaceCell(size_t position, bool refresh) {
    const CHIView cell = cells[position];
    const int row = firstRow_ + int(position);
    if (cell.GetID().id != row || row > CountRows()) TakeFocusFrom(cell);
    cell.SetID({kTableCellSignature, row});
    cell.SetFrame(HIRect::At({0, double(row - 1) * GetRowHeight() - origin_.y}, cell.GetFrame().GetSize()));
    if (!refresh) return;
    cell.SetVisible(row <= CountRows());
    cell.Invalidate();
    TTableViewCell::FromView(cell)->Refresh();
}

void THugeMultiColumnTableView::PositionCells() {
    EndEditing();
    firstRow_ = GetFirstVisibleRow();
    for (size_t position = 0; position < cells.size(); ++position) PlaceCell(position, true);
}

void THugeMultiColumnTableView::FollowOrigin() {
    const int shift = GetFirstVisibleRow() - firstRow_, count = int(cells.size());
    if (std::abs(shift) >= count) return PositionCells();
    firstRow_ += shift;
    // The cells that have left at one end come in at the other.
    std::ranges::rotate(cells, shift >= 0 ? cells.begin() + shift : cells.end() + shift);
    if (shift > 0) {
        for (size_t i = size_t(count - shift); i < cells.size(); ++i)
            cells[i].SetZOrder(CHIView::ZOrder::kAbove, cells[i - 1]);
    }
    for (int position = -shift - 1; position >= 0; --position) StackCell(size_t(position));
    for (int position = 0; position < std::ssize(cells); ++position)
        PlaceCell(size_t(position), position < -shift || position >= count - shift);
}

void THugeMultiColumnTableView::Reload() {
    EndEditing();
    // A row's button may be the next row's now.
    if (Bounds().Contains(GlobalPointToView(platform::GetGlobalMouse())))
        platform::EndDoubleClick(GetOwner());
    ClearSelection();
    AdjustCellCount();
    ReloadStarted();
    PositionCells();
    SizeToRows();
    UpdateAppearance();
    ResetSelection();
    ReloadFinished();
    Invalidate();
}

void THugeMultiColumnTableView::RemoveRowCell(int row, int) {
    SetRowSelected(row, false);
    if (row >= 1 && row <= std::ssize(selection_)) selection_.erase(selection_.begin() + row - 1);
    RowCountChanged();
}

void THugeMultiColumnTableView::InsertRowCell(int row) {
    if (row >= 1 && row <= std::ssize(selection_) + 1) selection_.insert(selection_.begin() + row - 1, false);
    RowCountChanged();
}

void THugeMultiColumnTableView::RowCountChanged() {
    PositionCells();
    AdjustCellCount();
    UpdateAppearance();
}

void THugeMultiColumnTableView::BoundsChanged(uint32_t attributes, const HIRect& previous,
                                              const HIRect& current) {
    TMultiColumnTableView::BoundsChanged(attributes, previous, current);
    AdjustCellCount();
    UpdateAppearance();
}

void THugeMultiColumnTableView::SizeToRows() {
    if (!HasHeaderFlag()) return;
    SetFrame({-origin_.x, Frame().y, origin_.x + GetVisibleSize().width, Frame().height});
    if (TTableHeaderView* const header = FindHeaderView()) header->SetScrollOffset(origin_.x);
}

void THugeMultiColumnTableView::UpdateAppearance() {
    TMultiColumnTableView::UpdateAppearance();
    if (TScrollContainerView* const container = GetScrollContainer(false)) container->ScrollInfoChanged();
}

void THugeMultiColumnTableView::BindToContainer() {
    GetView().FillSuperview(true, true);
    GetView().BindToSuperview(0, HIViewBinder::kHorizontal | HIViewBinder::kVertical);
}

void THugeMultiColumnTableView::ScrollTo(HIPoint origin, bool clamp) {
    if (clamp) origin.y = std::clamp(origin.y, 0.0, GetMaxOriginY());
    if (origin == origin_) return;
    EndEditing();
    const HIPoint previous = std::exchange(origin_, origin);
    if (origin.y != previous.y) FollowOrigin();
    if (origin.x != previous.x) SizeToRows();
    Invalidate();
    if (TScrollContainerView* const container = GetScrollContainer(false)) container->ScrollInfoChanged();
}

void THugeMultiColumnTableView::ConstrainScroll() {
    // Whatever a subclass says to scrolling, the rows must not stay out of sight.
    THugeMultiColumnTableView::ScrollTo(origin_, true);
}

void THugeMultiColumnTableView::ScrollRowIntoView(int row, bool toTop) {
    if (row < 1 || row > CountRows()) return;
    const double top = double(row - 1) * GetRowHeight(), bottom = top + GetRowHeight();
    const double nearest = std::min(std::max(origin_.y, bottom - GetVisibleSize().height), top);
    ScrollTo({origin_.x, toTop && nearest == origin_.y ? top : nearest}, true);
}

bool THugeMultiColumnTableView::IsRowSelected(int row) const {
    return row >= 1 && row <= std::ssize(selection_) && selection_[size_t(row - 1)];
}

void THugeMultiColumnTableView::SetRowSelected(int row, bool selected) {
    if (row < 1 || row > std::ssize(selection_) || IsRowSelected(row) == selected) return;
    selection_[size_t(row - 1)] = selected;
    selectedCount_ += selected ? 1 : -1;
    if (TTableViewCell* const cell = CellForRow(row)) cell->SelectionChanged(selected);
}

void THugeMultiColumnTableView::SetAllRowsSelected(bool selected) {
    for (const TTableViewCell* cell : GetCells()) SetRowSelected(cell->GetRow(), selected);
    selection_.assign(selection_.size(), selected);
    selectedCount_ = selected ? int(selection_.size()) : 0;
}

void THugeMultiColumnTableView::ClearSelection() {
    selection_.clear();
    selectedCount_ = 0;
}

void THugeMultiColumnTableView::ResetSelection() {
    ClearSelection();
    selection_.resize(size_t(CountRows()));
}

void THugeMultiColumnTableView::SelectRow(int row, bool extend, bool notify) {
    if (GetSelectionMode() != kNoSelection) TMultiColumnTableView::SelectRow(row, extend, notify);
}

void THugeMultiColumnTableView::DeselectAll(bool notify) {
    SetAllRowsSelected(false);
    if (notify) SendNotification(kTableSelectionChanged);
}

void THugeMultiColumnTableView::AddRowDragFlavors(CDragTask& task, int row) {
    task.AddFlavor(uint32_t(row), kFlavorTableRow, MakeRowFlavor(row));
}
