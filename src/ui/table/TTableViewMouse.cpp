// Clicks in a table, and dragging its rows.
#include "core/Errors.h"
#include "platform/ui/Input.h"
#include "platform/ui/Window.h"
#include "ui/draw/ImageUtilities.h"
#include "ui/skin/T6Picture.h"
#include "ui/table/CDragTask.h"
#include "ui/table/TTableView.h"
#include "ui/table/TTableViewCell.h"

#include <cstring>

using namespace platform;

namespace {

/// Never leaves the process.
struct RowFlavor {
    // Serves only as an identity: IsOwnRow compares it with its own address and does not follow
    // it.
    const TTableView* table;
    intptr_t row;
};

// An edit text takes every click. Static texts and pictures let it through to the row, and other
// controls take it only when they are interactive and the point, in their own coordinates, hits
// one of their parts.
bool TakesClick(const CHIView& view, HIPoint point) {
    if (view->As<EditText>()) return true;
    return view.IsInteractive() && !view->As<StaticText>() && !T6Picture::FromHIView(view, false) &&
           view->GetPartHit(point) != kPartNone;
}

}  // namespace

TTableViewCell* TTableView::CellAtPoint(HIPoint point) const {
    CHIView hit = GetView()->GetSubviewHit(point, true);
    if (!hit) return nullptr;
    if (TTableViewCell* const cell = TTableViewCell::FromView(hit, false)) return cell;
    if (!clicksThroughSubviews) return nullptr;
    // Climbs from the view that was hit to the table's direct subview, which is where cells are
    // expected. One view on the way that takes the click is enough to make the row ignore it.
    for (; hit.GetSuperview() != GetView(); hit = hit.GetSuperview()) {
        if (TakesClick(hit, GetView()->ConvertTo(hit.Get(), point))) return nullptr;
    }
    return TTableViewCell::FromView(hit, false);
}

OSStatus TTableView::MouseDown(TCarbonEvent& event) {
    if (!handlesClicks || event.Get(kParamButton) != MouseButton::kPrimary) return kErrNotHandled;
    const HIPoint mouse = event.Get(kParamGlobalMouse);
    TTableViewCell* const cell = CellAtPoint(GlobalPointToView(mouse));
    // A part of the cell's own, such as its triangle, is tracked by the cell.
    return cell && cell->HitTest(cell->GlobalPointToView(mouse)) == kPartNone ? noErr : kErrNotHandled;
}

void TTableView::TakeFocus() {
    if (isFocusable_) GetView().SetFocus();
}

void TTableView::TakeFocusFrom(const CHIView& view) {
    // Moves the focus only when it is already inside the given view, so that a field elsewhere in
    // the window keeps it.
    if (GetOwner() && view->Contains(GetOwner()->GetFocus())) TakeFocus();
}

OSStatus TTableView::ContextualMenuClick(TCarbonEvent& event) {
    TakeFocus();
    return TScrollingView::ContextualMenuClick(event);
}

OSStatus TTableView::Click(TCarbonEvent& event) {
    TakeFocus();
    if (event.Get(kParamButton) != MouseButton::kPrimary) return kErrNotHandled;
    const TTableViewCell* const cell = CellAtPoint(GlobalPointToView(event.Get(kParamGlobalMouse)));
    return cell ? ClickRow(cell->GetRow(), event) : ClickEmptyArea(event);
}

OSStatus TTableView::ClickRow(int row, TCarbonEvent& event) {
    const Modifiers modifiers = event.Get(kParamModifiers);
    // Read before anything changes the selection, since the branches below depend on the state at
    // the time of the press.
    const bool wasSelected = IsRowSelected(row);
    if (modifiers & kCommandKey) {
        if (!wasSelected)
            SelectRow(row, true, true);
        else if (allowsEmptySelection_ || CountSelectedRows() > 1)
            DeselectRow(row, true);
        return kErrNotHandled;
    }
    if (modifiers & kShiftKey) {
        ExtendSelectionTo(row);
        return kErrNotHandled;
    }
    // A selected row leaves the others selected for now, so that a drag can take them all.
    if (!wasSelected) SelectRow(row, false, true);
    // SelectRow has notified listeners, and they may have removed the row.
    if (!HasRowStill(row)) return noErr;
    if (event.Get(kParamClickCount) == 2) return DoubleClickRow(row, event);
    return isDragEnabled_ && StillDown() ? HandleClick(row, event) : kErrNotHandled;
}

OSStatus TTableView::ClickEmptyArea(TCarbonEvent&) {
    if (allowsEmptySelection_) DeselectAll(true);
    return kErrNotHandled;
}

Part TTableView::ContainerHitTest(HIPoint point) {
    return Frame().Contains(point) ? kPartTable : kPartBesideTable;
}

OSStatus TTableView::ContainerTrack(TCarbonEvent& event, Part& hit) {
    hit = kPartNone;
    TakeFocus();
    ClickEmptyArea(event);
    return noErr;
}

OSStatus TTableView::DoubleClickRow(int row, TCarbonEvent& event) {
    if (TTableViewCell* const cell = CellForRow(row)) {
        // Holds the view during the call, because a double click can run code that takes the cell
        // out of the table.
        const CHIView held = cell->GetView();
        if (const OSStatus status = cell->DoubleClick(event); status != kErrNotHandled) return status;
    }
    SendNotification(kTableRowDoubleClicked, row);
    return kErrNotHandled;
}

// Settles what a press on a row means once it is known whether the mouse moves. WillDragRows comes
// first, and any status but kErrNotHandled ends the matter there.
OSStatus TTableView::HandleClick(int row, TCarbonEvent& event) {
    if (CountSelectedRows() > 0) {
        if (const OSStatus status = WillDragRows(row, event); status != kErrNotHandled) return status;
    }
    const bool hasMoved = WaitMouseMoved(event.Get(kParamGlobalMouse));
    // Time has passed while waiting for the mouse, so the row is checked again before it is used.
    if (!HasRowStill(row)) return noErr;
    if (hasMoved) {
        DragSelectedRows(event);
    } else if (CountSelectedRows() == 0) {
        // The press left nothing selected, as in a table that allows no selection, so there is
        // nothing to drag or to narrow down.
        return kErrNotHandled;
    } else if (FirstSelectedRow() != row || LastSelectedRow() != row) {
        DeselectAll(true);
        SelectRow(row, false, true);
    }
    return noErr;
}

void TTableView::DragSelectedRows(const TCarbonEvent& event) {
    CDragTask task(GetView(), {event.Get(kParamGlobalMouse), event.Get(kParamModifiers)});
    AddDragFlavors(task);
    AddDragOutlines(task);
    SetDragImage(task, event.Get(kParamGlobalMouse));
    // The flavors, outlines and image must be in the task before this call, and the trash can be
    // asked about only after it.
    task.Perform();
    if (task.WasDroppedOnTrash()) DeleteSelectedRows();
}

std::vector<uint8_t> TTableView::MakeRowFlavor(int row) const {
    const RowFlavor flavor{this, row};
    std::vector<uint8_t> bytes(sizeof flavor);
    std::memcpy(bytes.data(), &flavor, sizeof flavor);
    return bytes;
}

bool TTableView::IsOwnRow(const PasteboardItem& item) const {
    const std::vector<uint8_t>* const bytes = item.Find(kFlavorTableRow);
    RowFlavor flavor{};
    // Missing data or data of another size leaves the zeroed flavor, whose null table matches no
    // table.
    if (bytes && bytes->size() == sizeof flavor) std::memcpy(&flavor, bytes->data(), sizeof flavor);
    return flavor.table == this;
}

// Flavors and outlines both use this number, which ties them to the same drag item. An override
// has to stay unique for each row.
uint32_t TTableView::GetDragItemReference(const TTableViewCell& cell) const {
    return uint32_t(cell.GetRow());
}

Region TTableView::GetCellDragRegion(const TTableViewCell& cell) const {
    return cell.GetDragRegion();
}

void TTableView::AddDragFlavors(CDragTask& task) {
    for (const int row : CollectSelectedRows()) AddRowDragFlavors(task, row);
}

void TTableView::AddRowDragFlavors(CDragTask& task, int row) {
    // A row without a cell adds nothing to the drag.
    if (TTableViewCell* const cell = CellForRow(row)) cell->AddDragFlavor(task);
}

void TTableView::AddDragOutlines(CDragTask& task) {
    for (const TTableViewCell* cell : GetCells()) {
        if (cell->IsSelected() && IsCellVisible(*cell))
            task.AddItemOutline(GetDragItemReference(*cell), GetCellDragRegion(*cell));
    }
}

void TTableView::SetDragImage(CDragTask& task, HIPoint globalMouse) {
    const HIRect visible = GetView().GetVisibleRect();
    // The picture covers just the visible part of the table, however many rows are selected, so
    // cells are shifted by its origin: with the visible part starting at y 200, a cell at y 240 is
    // drawn at 40.
    StCGBitmapContext bitmap(int(visible.width), int(visible.height));
    for (const TTableViewCell* cell : GetCells()) {
        if (cell->IsSelected() && cell->Frame().Intersects(visible))
            bitmap.GetContext().DrawImage(cell->CreateDragImage().image,
                                          cell->Frame().Offset(-visible.x, -visible.y));
    }
    Drag& drag = task.GetDragRef();
    drag.image = bitmap.CopyImage(true).image;
    // The picture's corner relative to the mouse: with the visible part at y 200 and the mouse at
    // 250 it is -50, which keeps the rows under the pointer where they were.
    drag.imageOffset = visible.GetOrigin() - GlobalPointToView(globalMouse);
    if (GetDragImageTranslucency() == kDragOpaque) drag.imageOpacity = 1;
}

// The result is the row before which the drop goes, from 1 to the row count plus 1. In a cell for
// row 3 from y 40 to 60, a mouse at 49 gives 3 and at 50 gives 4. Cells past the last row are
// skipped, so a point over them means the end.
uint32_t TTableView::GetDropTarget(Drag& drag) {
    const HIPoint mouse = GetDragMouseLocation(drag);
    for (const TTableViewCell* cell : GetCells()) {
        if (cell->Frame().Contains(mouse) && cell->GetRow() <= CountRows())
            return uint32_t(cell->GetRow() + (mouse.y >= cell->Frame().GetCenter().y));
    }
    return uint32_t(CountRows() + 1);
}

void TTableView::DrawDropTarget(const Region&, Canvas& canvas, uint32_t dropTarget) {
    // The target after the last row has no cell of its own: with 5 rows, target 6 uses the cell of
    // row 5 and draws along its bottom edge, while target 5 draws along its top.
    const TTableViewCell* const cell = CellForRow(std::min(int(dropTarget), CountRows()));
    if (!cell) return;
    const HIRect frame = cell->Frame();
    canvas.FillRect(
        {frame.x, int(dropTarget) > CountRows() ? frame.GetBottom() - 2 : frame.y, frame.width, 2},
        insertionLineColor);
}

void TTableView::DeliverDrop(const CDropData& data) {
    // Only the first item decides whether the drop is a move within this table.
    if (!data.pasteboard.items.empty() && IsOwnRow(data.pasteboard.items.front()))
        MoveSelectedRowsTo(int(data.dropTarget));
    else
        TScrollingView::DeliverDrop(data);
}

void TTableView::MoveSelectedRowsTo(int target) {
    EndEditing();
    // Must be collected before DeselectAll, as the cells hold the only record of the selection.
    const std::vector<int> rows = CollectSelectedRows();
    target = std::clamp(target, 1, CountRows() + 1);
    // A target next to a selected row changes nothing: with row 3 selected, both 3 and 4 would
    // leave it where it is.
    if (rows.empty() || IsRowSelected(target - 1) || IsRowSelected(target)) return;
    DeselectAll(true);
    if (!storage_ || rows.back() > CountRows()) return;  // whoever heard that has changed the rows
    const int first = ReorderRows(*storage_, rows, target);
    // The cells have to show the new order before rows are selected in it.
    RefreshCells();
    if (rows.size() == 1)
        SelectRow(first, false, false);
    else
        SelectRows(first, int(rows.size()), false);
    ScrollSelectionIntoView();
    SendNotification(kTableRowsReordered);
    SendNotification(kTableSelectionChanged);
}

// Moves the rows one at a time so that they end up together in their old order, and returns the
// first one's new row. Rows above the target slip up by one for each row already taken from above
// them, hence the sorted input. For rows 2 and 5 with target 4 it moves 2 to 3, then 5 to 4, and
// returns 3; for rows 1 and 2 with target 4 it moves 1 to 3 twice and returns 2.
int TTableView::ReorderRows(TTableStorage& storage, std::span<const int> rows, int target) {
    if (!std::ranges::is_sorted(rows)) ThrowLException(kErrBadParameter);
    int movedDown = 0, movedUp = 0;
    for (const int row : rows) {
        if (row < target)
            storage.MoveRow(row - movedDown++, target - 1);
        else
            storage.MoveRow(row, target + movedUp++);
    }
    return target - movedDown;
}

void TTableView::DeleteSelectedRows() {
    // An open edit is finished while its row still exists.
    EndEditing();
    if (storage_) storage_->RemoveRows(CollectSelectedRows());
}
