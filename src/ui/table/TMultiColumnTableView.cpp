/*
 * Keeps a table's columns as one ordered list and derives from it what the cells, the header and
 * the sorting need. A column's x is the sum of the widths before it, so a new width or a new order
 * is followed by a recount of the positions before cells are laid out again. The sort column and
 * the dragged column are held by id, 0 meaning none, so both survive a reordering. The header is
 * not held either, but looked up beside the scroll view whenever it must be told something.
 */
#include "ui/table/TMultiColumnTableView.h"

#include "core/Errors.h"
#include "platform/ui/Theme.h"
#include "ui/attachments/HIViewBinder.h"
#include "ui/table/TTableHeaderView.h"
#include "ui/table/TTableViewCell.h"

using namespace platform;

// The order of the members matters: minimumWidth is declared before width, so it is already at
// least 1 when width is raised to it. A width of 50 with the default minimum of 80 becomes 80.
TTableColumn::TTableColumn(OSType id, OSType kind, int width, bool isResizable, bool isOutline,
                           TCFString title, int minimumWidth, bool isEditable)
    : id(id),
      kind(kind),
      title(std::move(title)),
      minimumWidth(std::max(minimumWidth, 1)),
      width(std::max(width, this->minimumWidth)),
      isResizable(isResizable),
      isOutline(isOutline),
      isEditable(isEditable) {
    // 0 stands for no column in the sort and drag state, so no column may carry it.
    if (id == 0) ThrowLException(kErrBadParameter);
}

void FillDraggedColumnGap(Canvas& canvas, const HIRect& rect) {
    canvas.FillRect(rect, {98, 105, 117});
}

void TMultiColumnTableView::AddColumn(const TTableColumn& column) {
    columns_.push_back(column);
    UpdateColumnPositions();
}

// Each column starts where the one before it ends: widths of 100, 80 and 50 give x 0, 100 and 180.
// GetTotalColumnWidth relies on the last x.
void TMultiColumnTableView::UpdateColumnPositions() {
    int x = 0;
    for (TTableColumn& column : columns_) column.x = std::exchange(x, x + column.width);
}

// Of two columns with the same id, the first is found.
int TMultiColumnTableView::GetColumnPosition(OSType id) const {
    const auto column = std::ranges::find(columns_, id, &TTableColumn::id);
    return column == columns_.end() ? 0 : int(column - columns_.begin()) + 1;
}

// Answers a copy, so changing it leaves the table as it is. Position 0 gives nothing, which lets a
// failed GetColumnPosition be passed straight in.
std::optional<TTableColumn> TMultiColumnTableView::GetColumnAt(int position) const {
    if (position < 1 || position > CountColumns()) return {};
    return columns_[size_t(position - 1)];
}

// Points into columns_; adding, removing or moving a column makes the pointer invalid.
TTableColumn* TMultiColumnTableView::FindColumn(OSType id) {
    const int position = GetColumnPosition(id);
    return position == 0 ? nullptr : &columns_[size_t(position - 1)];
}

void TMultiColumnTableView::SetColumnWidth(OSType id, int width) {
    TTableColumn* const column = FindColumn(id);
    if (!column || std::exchange(column->width, width) == width) return;
    UpdateColumnPositions();
    LayoutCells();
}

void TMultiColumnTableView::ColumnWidthsChanged(bool now) {
    if (!now) return resizeTimer_.Start(0.6);
    if (!HasHeaderFlag()) return;
    SizeToRows();
    if (TScrollContainerView* const container = GetScrollContainer(false)) container->ScrollInfoChanged();
}

void TMultiColumnTableView::ColumnResizeSettled() {
    // BoundsChanged comes here directly; stopping the timer keeps a pending one from telling the
    // header a second time.
    resizeTimer_.Stop();
    if (TTableHeaderView* const header = FindHeaderView()) header->ColumnsChanged();
}

void TMultiColumnTableView::LayoutCells() {
    for (TTableViewCell* cell : GetCells()) cell->CellPlaced();
    Invalidate();
}

void TMultiColumnTableView::SetRowHeight(int height) {
    if (std::exchange(rowHeight_, height) == height) return;
    RemoveAllCells(false);  // new ones are made with the new height
    Reload();
}

int TMultiColumnTableView::GetIndentStep() const {
    return std::min(int(kThemeDisclosureWidth), rowHeight_);
}

CHIView TMultiColumnTableView::CreateHeaderControl() {
    return TTableHeaderView::Create();
}

TTableHeaderView* TMultiColumnTableView::CreateHeaderView() {
    const CHIView scrollView = GetScrollView(), holder = scrollView.GetSuperview();
    const HIRect frame = scrollView.GetFrame();
    const double height = kThemeListHeaderHeight;
    // A scroll view no taller than the header moves down whole, since giving up the room would
    // leave it no height or less.
    scrollView.OffsetFrameEdges(height, 0, frame.height > height ? 0 : height, 0);
    const CHIView view = CreateHeaderControl();
    view.SetID(kHeaderID);
    view.SetFrame({0, 0, holder.GetFrame().width, height});
    holder.AddSubview(view);
    view.SetZOrder(CHIView::ZOrder::kBelow, scrollView);  // Tab comes to it first
    view.BindToSuperview(0, HIViewBinder::kHorizontal);
    TTableHeaderView* const header = TTableHeaderView::FromHIView(view);
    header->SetTableView(this);
    return header;
}

TTableHeaderView* TMultiColumnTableView::FindHeaderView() const {
    const CHIView scrollView = GetScrollContainer(false) ? GetScrollView() : CHIView();
    if (!scrollView || !scrollView.GetSuperview()) return nullptr;
    return TTableHeaderView::FromHIView(scrollView.FindSiblingByID(kHeaderID, false), false);
}

void TMultiColumnTableView::SetSortColumn(OSType id, bool reverse, bool notify) {
    // Only naming the current column again turns the direction; a new column keeps the direction
    // it had when it was last sorted by, since that is stored in the column itself.
    const bool isNew = std::exchange(sortColumn_, id) != id, turns = !isNew && id != 0 && reverse;
    if (turns) SetSortAscending(!IsSortAscending());
    if (TTableHeaderView* const header = FindHeaderView()) header->Invalidate();
    if (notify && (isNew || turns)) SortOrderChanged();
}

// Position 0 ends the sorting; other positions without a column change nothing.
void TMultiColumnTableView::SortByColumnAt(int position, bool reverse) {
    if (const auto column = GetColumnAt(position)) SetSortColumn(column->id, reverse, true);
    if (position == 0) SetSortColumn(0, false, true);
}

void TMultiColumnTableView::SetColumnSortable(OSType id, bool sortable) {
    if (TTableColumn* const column = FindColumn(id)) column->isSortable = sortable;
}

bool TMultiColumnTableView::SortColumnIsSortable() const {
    const auto column = GetColumn(sortColumn_);
    return column && column->isSortable;
}

bool TMultiColumnTableView::IsSortAscending() const {
    return !SortColumnIsSortable() || GetColumn(sortColumn_)->isAscending;
}

void TMultiColumnTableView::SetSortAscending(bool ascending) {
    if (SortColumnIsSortable()) FindColumn(sortColumn_)->isAscending = ascending;
}

void TMultiColumnTableView::SetDraggedColumn(OSType id) {
    draggedColumn_ = id;
    // Without a dragged column the cells get a default one, which they must ignore; they tell by
    // asking GetDraggedColumn, so draggedColumn_ is set first.
    const TTableColumn column = GetColumn(id).value_or(TTableColumn());
    for (TTableViewCell* cell : GetCells()) cell->DraggedColumnChanged(column);
    BackgroundChanged();
}

// Goes right one column per call, but left as far as x reaches. With A, B and C each 100 wide, A
// dragged to x 260 first passes B (middle 150), and C (middle 250) on the next call; C dragged to
// x 20 lands before A at once. An unknown dragged column gives -1, and the loop does not run.
bool TMultiColumnTableView::MoveDraggedColumnToward(double x, bool isFirstColumnFixed) {
    const int dragged = GetColumnPosition(draggedColumn_) - 1;
    for (int other = isFirstColumnFixed; dragged >= 0 && other < CountColumns(); ++other) {
        const TTableColumn& column = columns_[size_t(other)];
        const int middle = column.x + column.width / 2;
        if (!(other < dragged && x < middle) && !(other > dragged && x > middle)) continue;
        const TTableColumn moved = columns_[size_t(dragged)];
        columns_.erase(columns_.begin() + dragged);
        // The same index serves both directions: after the erase, the columns right of the gap
        // have moved one place left, so the insert lands behind the column that was passed.
        columns_.insert(columns_.begin() + other, moved);
        UpdateColumnPositions();
        return true;
    }
    return false;
}

void TMultiColumnTableView::Reload() {
    // An open edit has one of the cells as its target, so it ends before the cells change.
    EndEditing();
    while (std::ssize(cells) > CountRows()) RemoveCell(cells.size() - 1);
    RefreshCells();
    CreateAllCells(true);
}

void TMultiColumnTableView::BoundsChanged(uint32_t attributes, const HIRect& previous,
                                          const HIRect& current) {
    TTableView::BoundsChanged(attributes, previous, current);
    if (!(attributes & kBoundsSizeChanged)) return;
    LayoutCells();
    ColumnResizeSettled();
}

void TMultiColumnTableView::DrawBackground(const Region& dirty, Canvas& canvas, const HIRect& rect) {
    TTableView::DrawBackground(dirty, canvas, rect);
    // Column positions are those of the content, so the scroll origin is taken off: x 300 scrolled
    // by 120 is painted at 180.
    if (const auto column = GetColumn(draggedColumn_))
        FillDraggedColumnGap(
            canvas, {rect.x + column->x - GetScrollOrigin().x, rect.y, double(column->width), rect.height});
}

OSStatus TMultiColumnTableView::WillDragRows(int row, TCarbonEvent& event) {
    const double x = GlobalPointToView(event.Get(kParamGlobalMouse)).x;
    for (const TTableColumn& column : columns_) {
        // The right edge belongs to the next column, so a point on a border is in one column only.
        if (x >= column.x && x < column.x + column.width)
            return ClickColumn(row, GetColumnPosition(column.id), event);
    }
    return kErrNotHandled;
}

void TMultiColumnTableView::DisclosureClicked(int row, Modifiers) {
    // Noted before the calls below, so that a redraw they cause already finds it.
    disclosureAnimationRow_ = row;
    SortOrderChanged();
    RowChanged(row);
}

// Answers true once per click, so later redraws of the row do not start the turn again.
bool TMultiColumnTableView::TakeDisclosureAnimation(int row) {
    if (row != disclosureAnimationRow_) return false;
    disclosureAnimationRow_ = 0;
    return true;
}
