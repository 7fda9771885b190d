/*
 * Keeps one cell view per storage row, stacked from top to bottom, with the cell for row n at
 * index n - 1. The storage changes first; then Reload, InsertRowCell or RemoveRowCell brings the
 * cells into line, renumbers those that follow, fits the table's height to the last cell and
 * announces the new appearance. Cells and storage can therefore differ in number for a while, so
 * cell lookups are checked against the cells and value lookups against the storage. Scrolling and
 * background drawing build on the same frames and counts.
 */
#include "ui/table/TTableView.h"

#include "core/Errors.h"
#include "core/Holders.h"
#include "platform/ui/Theme.h"
#include "ui/table/TTableViewCell.h"

using namespace platform;

double GetThemeScrollBarWidth(bool small) {
    return small ? kThemeSmallScrollBarWidth : kThemeScrollBarWidth;
}

void DrawTableRowBackground(Canvas& canvas, const HIRect& rect, bool selected, int row, bool active,
                            bool alternating) {
    const Color selection = GetThemeColor(
        active ? ThemeColor::kSelectionEdge : ThemeColor::kInactiveSelection, Appearance::kPaper);
    // Selection goes before striping. Without it even rows are gray, so row 1 is white and row 2
    // gray.
    canvas.FillRect(rect, selected                      ? selection
                          : alternating && row % 2 == 0 ? Color::FromGray(0.95, 0.8)
                                                        : kWhite);
}

TTableView::TTableView(View& view) : TScrollingView(view) {
    AddFeatures(kFeatureClickActivation);
    SetFocusable(true);
}

void TTableView::FinishInitialize(TCarbonEvent&) {
    ActivateInterface(kDragAndDrop);
    ActivateInterface(kKeyboardFocus);
    SetBackgroundAlpha(0.6);
}

void TTableView::SetStorage(std::unique_ptr<TTableStorage> storage) {
    // An open edit is committed while the old storage is still in place.
    EndEditing();
    ownedStorage_ = std::move(storage);
    storage_ = ownedStorage_.get();
    Reload();
}

void TTableView::SetStorage(TTableStorage* storage) {
    EndEditing();
    // Handing back the storage that the table already owns must not destroy it; another one ends
    // that ownership.
    if (storage != ownedStorage_.get()) ownedStorage_.reset();
    storage_ = storage;
    Reload();
}

TableRowValue TTableView::GetRowValue(int row) const {
    // Without a storage CountRows is 0, so the range check also keeps the null pointer from being
    // used.
    return row >= 1 && row <= CountRows() ? storage_->GetRow(row) : nullptr;
}

void TTableView::SendNotification(OSType message, int row) {
    TCarbonEvent event(kEventCommandProcess);
    event.Set(kParamTableView, this);
    // Row 0 means that the message concerns the whole table, and the parameter is left out.
    if (row != 0) event.Set(kParamTableRow, row);
    SendCommandEvent(event, message);
}

TTableViewCell* TTableView::CellForRow(int row) const {
    return row >= 1 && row <= std::ssize(cells) ? TTableViewCell::FromView(cells[size_t(row - 1)]) : nullptr;
}

std::vector<TTableViewCell*> TTableView::GetCells() const {
    std::vector<TTableViewCell*> objects;
    for (const CHIView& cell : cells) objects.push_back(TTableViewCell::FromView(cell));
    return objects;
}

TTableViewCell* TTableView::NextCell(const TTableViewCell* cell) const {
    // Goes by the cell's own row number, which is why cells must be renumbered after each
    // insertion or removal. Null after the last one.
    if (cell) return CellForRow(cell->GetRow() + 1);
    return cells.empty() ? nullptr : TTableViewCell::FromView(cells.front());
}

bool TTableView::IsCellVisible(const TTableViewCell& cell) const {
    return cell.IsCellOnScreen();
}

void TTableView::EndEditing() {
    // An edit elsewhere is left alone.
    if (IsInlineEditInside(GetView())) EndInlineEdit(kEditReplaced);
}

TTableViewCell& TTableView::EmbedNewCell(int row, size_t position) {
    const CHIView view = MakeCell(row);
    TTableViewCell& cell = *TTableViewCell::FromView(view);
    // Hidden until CreateRowCell has moved it to its place, so it doesn't flash at the wrong one.
    view.Hide();
    view.SetID({kTableCellSignature, row});
    GetView().AddSubview(view);
    cells.insert(cells.begin() + ptrdiff_t(position), view);
    // Only a cell put between others needs restacking.
    if (position + 1 < cells.size()) StackCell(position);
    cell.CellAttached();
    cell.LimitTabStops();
    view.FillSuperview(true, false);
    // The newest cell's height becomes the line height for scrolling.
    SetLineSize({GetLineSize().width, view.GetFrame().height});
    return cell;
}

void TTableView::StackCell(size_t position) {
    // Placed below its successor or, for the last cell, above its predecessor; a lone cell has
    // nothing to be ordered against.
    if (position + 1 < cells.size())
        cells[position].SetZOrder(CHIView::ZOrder::kBelow, cells[position + 1]);
    else if (position > 0)
        cells[position].SetZOrder(CHIView::ZOrder::kAbove, cells[position - 1]);
}

void TTableView::RemoveCell(size_t position) {
    // Copied, because the erase below destroys the entry in the list. The focus is taken back
    // while the cell is still embedded.
    const CHIView cell = cells[position];
    TakeFocusFrom(cell);
    cells.erase(cells.begin() + ptrdiff_t(position));
    cell.Hide();
    cell.RemoveFromSuperview();
}

void TTableView::CreateRowCell(int row) {
    // One past the last cell is allowed and appends; anything further would leave a gap.
    if (row < 1 || row > std::ssize(cells) + 1) ThrowLException(kErrUnknownControl);
    const size_t position = size_t(row - 1);
    TTableViewCell& cell = EmbedNewCell(row, position);
    const double top = position == 0 ? 0 : cells[position - 1].GetFrame().GetBottom();
    cell.GetView().MoveBy(0, top - cell.Frame().y);
    cell.CellPlaced();
    cell.Show();
    // The cells behind move down. Inserting at row 2 of three turns the old rows 2 and 3 into 3
    // and 4.
    RenumberCellsFrom(position + 1);
    RowChanged(row);
}

void TTableView::RenumberCellsFrom(size_t position) {
    for (size_t i = position; i < cells.size(); ++i) {
        const CHIView cell = cells[i];
        cell.SetID({kTableCellSignature, int32_t(i + 1)});
        // Each top comes from the bottom of the cell before, so the order must be ascending and
        // everything before `position` already right.
        cell.MoveBy(0, (i == 0 ? 0 : cells[i - 1].GetFrame().GetBottom()) - cell.GetFrame().y);
        cell.Invalidate();  // its stripe has changed
        TTableViewCell::FromView(cell)->Refresh();
    }
}

void TTableView::CreateAllCells(bool update) {
    // Adds only what is missing at the end; cells that exist are not checked against their rows.
    for (int row = int(cells.size()) + 1; row <= CountRows(); ++row) CreateRowCell(row);
    SizeToRows();
    if (update) UpdateAppearance();
}

void TTableView::RemoveAllCells(bool update) {
    EndEditing();
    while (!cells.empty()) RemoveCell(cells.size() - 1);
    SizeToRows();
    if (update) UpdateAppearance();
}

void TTableView::Reload() {
    // No update in between: the appearance is announced once, when the new cells are there.
    RemoveAllCells(false);
    CreateAllCells(true);
}

void TTableView::RowChanged(int row) {
    TTableViewCell* const cell = CellForRow(row);
    // While one row is being refreshed, further calls are dropped, whatever their row, so a
    // refresh that reports a change can't recurse.
    if (!cell || isChangingRow_) return;
    const CHIView held = cell->GetView();
    const StValueChanger changing(isChangingRow_, true);
    cell->WillRefresh();
    cell->Refresh();
    cell->Invalidate();
}

void TTableView::RefreshCells() {
    // Goes through a copy, since refreshing a cell may change the list.
    for (const CHIView& cell : std::vector(cells)) RowChanged(cell.GetID().id);
}

void TTableView::RemoveRowCell(int row, int) {
    if (!CellForRow(row)) ThrowLException(kErrUnknownControl);
    if (IsInlineEditInside(CellForRow(row)->GetView())) EndEditing();  // the row may only have moved
    RemoveCell(size_t(row - 1));
    // The next cell has moved into the freed index, so renumbering starts there: after row 2 goes,
    // the old row 3 becomes 2.
    RenumberCellsFrom(size_t(row - 1));
    SizeToRows();
    UpdateAppearance();
}

void TTableView::InsertRowCell(int row) {
    CreateRowCell(row);
    SizeToRows();
    UpdateAppearance();
}

void TTableView::SizeToRows() {
    SetFrame(HIRect::At(Frame().GetOrigin(),
                        {Frame().width, cells.empty() ? 0 : cells.back().GetFrame().GetBottom()}));
}

void TTableView::UpdateAppearance() {
    SetBackgroundAlpha(CountRows() == 0 ? 0.6 : 0.4);
    SendNotification(kTableAppearanceUpdated);
    // A changed height can leave the scroll position past the end.
    if (GetView().GetSuperview()) ConstrainScroll();
}

void TTableView::BoundsChanged(uint32_t, const HIRect& previous, const HIRect& current) {
    // Cells depend on the width alone, so the height changes made by SizeToRows cause no new
    // layout.
    if (previous.width == current.width) return;
    for (const CHIView& cell : std::vector(cells)) cell.FillSuperview(true, false);
}

HISize TTableView::GetVisibleSize() const {
    const TScrollContainerView* const container = GetScrollContainer(false);
    return container ? container->GetViewSize() : Frame().GetSize();
}

double TTableView::GetScrollBarWidth() const {
    const CHIView view = GetScrollContainer(false) ? GetScrollView() : CHIView();
    const ScrollView* const scrollView = view ? view->As<ScrollView>() : nullptr;
    return scrollView && scrollView->GetVerticalBar() ? scrollView->GetVerticalBar()->GetFrame().width : 0;
}

void TTableView::ScrollRowIntoView(int row, bool toTop) {
    const TTableViewCell* const cell = CellForRow(row);
    if (!cell || !GetView().GetSuperview()) return;
    const HIRect frame = cell->Frame();
    const HIPoint origin = GetScrollOrigin();
    // Scrolls no further than needed. With 100 points visible from 0, a row from 120 to 140 gives
    // 40; seen from 200, the same row gives 120. The outer minimum lets the top win when a row is
    // taller than the view.
    const double y =
        toTop ? frame.y : std::min(std::max(origin.y, frame.GetBottom() - GetVisibleSize().height), frame.y);
    ScrollTo({origin.x, y});
    ConstrainScroll();
}

void TTableView::ScrollTowardsPoint(HIPoint global, double factor) {
    const HIRect visible = GetView().GetVisibleRect();
    const double y = GlobalPointToView(global).y;
    // Zero within the visible part, negative above it. At a factor of 1, a point 25 below scrolls
    // one line, and from 150 on it stays at six.
    const double beyond = y - std::clamp(y, visible.y, visible.GetBottom());
    const double lines = std::clamp(2 * beyond / 50, -6.0, 6.0);
    ScrollTo(GetScrollOrigin() + HIPoint{0, GetLineSize().height * factor * lines});
    ConstrainScroll();
}

void TTableView::SetAlternatingRows(bool alternates) {
    // The exchange answers the old value, so setting the same one again causes no redraw.
    if (std::exchange(usesAlternatingRows_, alternates) != alternates) BackgroundChanged();
}

void TTableView::SetErasesBackground(bool erases) {
    if (std::exchange(erasesBackground_, erases) != erases) BackgroundChanged();
}

void TTableView::DrawBackground(const Region& dirty, Canvas& canvas, const HIRect& rect) {
    EraseBackground(dirty, canvas, rect);
    TScrollingView::DrawBackground(dirty, canvas, rect);
    // Comes last, so that what an empty table shows lies on top of the background.
    if (CountRows() == 0) DrawEmptyTable(dirty, canvas, rect);
}

void TTableView::EraseBackground(const Region&, Canvas& canvas, const HIRect& rect) {
    if (erasesBackground_)
        canvas.FillRect(rect, GetThemeColor(ThemeColor::kGround, GetAppearance(*GetView())));
}
