// The selection of a table, and its keys.
#include "platform/ui/Application.h"
#include "ui/table/CDragTask.h"
#include "ui/table/TTableView.h"
#include "ui/table/TTableViewCell.h"

using namespace platform;

namespace {

constexpr double kTypeSelectPause = 1.5;
constexpr char32_t kKeyF2 = kKeyF1 + 1;

}  // namespace

// The selection is stored in the cells alone, so a row without a cell counts as not selected.
bool TTableView::IsRowSelected(int row) const {
    const TTableViewCell* const cell = CellForRow(row);
    return cell && cell->IsSelected();
}

void TTableView::SetRowSelected(int row, bool selected) {
    if (TTableViewCell* const cell = CellForRow(row)) cell->SetSelected(selected);
}

// Begins after the given row, so 0 or less searches from row 1. Rows count from 1, which leaves 0
// free to mean that there is none.
int TTableView::NextSelectedRow(int afterRow) const {
    for (int row = std::max(afterRow, 0) + 1, count = CountRows(); row <= count; ++row) {
        if (IsRowSelected(row)) return row;
    }
    return 0;
}

int TTableView::LastSelectedRow() const {
    int row = CountRows();
    while (row > 0 && !IsRowSelected(row)) --row;
    return row;
}

// The rows come out in ascending order, which ReorderRows insists on. GetSelectedRows below
// follows the order of the cells instead.
std::vector<int> TTableView::CollectSelectedRows() const {
    std::vector<int> rows;
    for (int row = FirstSelectedRow(); row != 0; row = NextSelectedRow(row)) rows.push_back(row);
    return rows;
}

std::vector<int> TTableView::GetSelectedRows() const {
    std::vector<int> rows;
    for (const TTableViewCell* cell : GetCells()) {
        if (cell->IsSelected()) rows.push_back(cell->GetRow());
    }
    return rows;
}

TTableViewCell* TTableView::FirstSelectedCell() const {
    const std::vector<int> rows = GetSelectedRows();
    return rows.empty() ? nullptr : CellForRow(rows.front());
}

TTableViewCell* TTableView::LastSelectedCell() const {
    const std::vector<int> rows = GetSelectedRows();
    return rows.empty() ? nullptr : CellForRow(rows.back());
}

void TTableView::SetSelectionMode(SelectionMode mode) {
    selectionMode_ = mode;
    // The first selected row survives the change to a single one.
    if (mode == kSingleRow && CountSelectedRows() > 1) SelectRow(FirstSelectedRow(), false, true);
    if (mode == kNoSelection) DeselectAll(true);
}

void TTableView::SelectRow(int row, bool extend, bool notify) {
    if (selectionMode_ != kNoSelection && row >= 1 && row <= CountRows()) {
        // The others are cleared without a notification, so listeners hear once, when the new row
        // is already selected.
        if (!extend || selectionMode_ == kSingleRow) DeselectAll(false);
        SetRowSelected(row, true);
    }
    if (notify) SendNotification(kTableSelectionChanged, row);
}

void TTableView::SelectRows(int first, int count, bool extend) {
    // Only the first step may clear the old selection; the later ones extend, or each would remove
    // the row before it. In single row mode SelectRow clears regardless, and the last row remains.
    for (int i = 0; i < count; ++i) SelectRow(first + i, extend || i > 0, false);
    SendNotification(kTableSelectionChanged);
}

void TTableView::DeselectRow(int row, bool notify) {
    SetRowSelected(row, false);
    if (notify) SendNotification(kTableSelectionChanged, row);
}

void TTableView::DeselectAll(bool notify) {
    for (TTableViewCell* cell : GetCells()) SetRowSelected(cell->GetRow(), false);
    if (notify) SendNotification(kTableSelectionChanged);
}

// Grows or shrinks the selection so that the given row becomes one of its ends. With rows 3 to 7
// selected, row 9 adds 8 and 9, and row 1 adds 1 and 2. Inside, the nearer end moves, with the
// middle at 5: row 6 drops 7, while row 5 drops 3 and 4.
void TTableView::ExtendSelectionTo(int row) {
    const int first = FirstSelectedRow(), last = LastSelectedRow();
    if (first == 0 || selectionMode_ == kSingleRow) {
        SelectRow(row, false, false);
    } else if (row > last) {
        SelectRows(last, row - last + 1, true);
    } else if (row < first) {
        SelectRows(row, first - row + 1, true);
    } else if (row > (first + last) / 2) {
        for (int below = row + 1; below <= last; ++below) DeselectRow(below, false);
    } else {
        for (int above = first; above < row; ++above) DeselectRow(above, false);
    }
    SendNotification(kTableSelectionChanged, row);
}

void TTableView::MoveSelection(int delta) {
    const int first = FirstSelectedRow(), last = LastSelectedRow();
    // A single row moves by the delta; several collapse to the row beyond the end in that
    // direction, so that rows 3 to 5 and a down arrow give row 6.
    const int target = first == last ? first + delta : delta < 0 ? first - 1 : last + 1;
    // At either end of the table the selection stays as it is.
    if (first == 0 || target < 1 || target > CountRows()) return;
    DeselectRow(first, true);
    SelectRow(target, false, true);
    RevealRow(target);
}

void TTableView::ExtendSelection(int delta) {
    const int first = FirstSelectedRow(), last = LastSelectedRow();
    // The active end is the one that the arrows move, and a single selected row starts a new
    // range. From row 4, down selects 5 and makes it active; up then deselects 5 and makes 4
    // active again.
    if (first == last) activeEnd_ = first;
    // If the selection has been changed by other means and the active end is no longer one of its
    // ends, there is no telling which end to move.
    if (first == 0 || (activeEnd_ != first && activeEnd_ != last)) return;
    // With gaps between the selected rows, fewer are selected than the range spans.
    if (CountSelectedRows() != last - first + 1) return Beep();
    const int newEnd = activeEnd_ + delta;
    if (newEnd < 1 || newEnd > CountRows()) return;
    const int oldEnd = std::exchange(activeEnd_, newEnd);
    // Outside the old range the selection grows by the new end; inside it, the end that was left
    // behind is dropped.
    if (newEnd < first || newEnd > last)
        SelectRow(newEnd, true, true);
    else
        DeselectRow(oldEnd, true);
    RevealRow(newEnd);
}

void TTableView::RevealRow(int row) {
    // Takes the focus back from a control inside a cell, so that the next key reaches the table.
    TakeFocusFrom(GetView());
    ScrollRowIntoView(row);
    // Looked up only after scrolling, which can give the cells other rows.
    if (const TTableViewCell* const cell = CellForRow(row)) cell->GetView()->AnnounceAsCurrent();
}

OSStatus TTableView::SetFocusPart(Part, Part&) {
    if (!isFocusable_) return kErrNotHandled;
    // The look of selected rows depends on the focus here, so they are redrawn when it comes or
    // goes.
    if (dimsSelectionWithoutFocus) Invalidate();
    SendNotification(kTableFocusChanged);
    return kErrNotHandled;  // the view takes the focus, and passes it on, like any other
}

void TTableView::SetFocusable(bool focusable) {
    isFocusable_ = focusable;
    GetView()->SetFocusable(focusable);
}

/// Where one row can be selected it would be the last, perhaps out of sight, and the next key removes it.
OSStatus TTableView::ProcessCommand(const HICommand& command) {
    if (command.commandID != kCommandSelectAll || selectionMode_ != kSeveralRows) return kErrNotHandled;
    SelectAll(true);
    return noErr;
}

OSStatus TTableView::UpdateCommandStatus(const HICommand& command) {
    // The same test as in ProcessCommand, so that the menu offers the command only where it is
    // carried out.
    if (command.commandID != kCommandSelectAll || selectionMode_ != kSeveralRows) return kErrNotHandled;
    EnableMenuCommand(kCommandSelectAll, CountRows() > 0);
    return noErr;
}

OSStatus TTableView::TextInput(TCarbonEvent& event) {
    // While a text is edited in a row, arrows, Delete and letters belong to the editor.
    if (IsInlineEditInside(GetView())) return kErrNotHandled;
    const char32_t key = event.Get(kParamCharacter);
    const Modifiers modifiers = event.Get(kParamModifiers);
    switch (key) {
        case kKeyHome:
        case kKeyEnd:
            // Home and End only scroll; the selection stays.
            ScrollRowIntoView(key == kKeyHome ? 1 : CountRows());
            return noErr;
        case kKeyPageUp:
        case kKeyPageDown:
            ScrollTo(GetScrollOrigin() + HIPoint{0, (key == kKeyPageUp ? -1 : 1) * GetVisibleSize().height},
                     true);
            // A full page can overshoot the first or last row, and this brings the origin back
            // into range.
            ConstrainScroll();
            return noErr;
        case kKeyUp:
        case kKeyDown:
            HandleArrowKey(key == kKeyUp ? -1 : 1, modifiers);
            return noErr;
        case kKeyLeft:
        case kKeyRight:
        case kKeyF2:
            return HandleRowKey(key, modifiers);
        case kKeyBackspace:
        case kKeyDelete:
            // Forgets the typed letters, so that the next one starts a new search.
            typedText_ = {};
            if (CountSelectedRows() == 0 || !CanDeleteSelection()) return kErrNotHandled;
            DeleteSelection();
            return noErr;
        case kKeyEscape:
            typedText_ = {};
            if (CountSelectedRows() == 0 || !allowsEmptySelection_) return kErrNotHandled;
            DeselectAll(true);
            return noErr;
        default:
            AddToTypeSelect(event);
            // Reported as not handled even when type selection used the key, so that Return, for
            // one, can still work elsewhere.
            return kErrNotHandled;
    }
}

void TTableView::HandleArrowKey(int delta, Modifiers modifiers) {
    const int count = CountRows();
    if (count == 0) return;
    const bool extends = modifiers & kShiftKey;
    if (extends && (modifiers & kCommandKey)) return DropSelectionBeside(delta);
    // Option goes to the end that the arrow points to, even with a selection: Option-Up gives row
    // 1 and Option-Down the last row.
    const bool jumps = modifiers & kOptionKey;
    if (!jumps && CountSelectedRows() > 0) return extends ? ExtendSelection(delta) : MoveSelection(delta);
    // Without a selection an arrow begins at the end that it points away from.
    const int row = (delta < 0) == jumps ? 1 : count;
    if (extends)
        ExtendSelectionTo(row);
    else
        SelectRow(row, false, true);
    RevealRow(row);
}

OSStatus TTableView::HandleRowKey(char32_t key, Modifiers modifiers) {
    if (CountSelectedRows() != 1) return kErrNotHandled;
    const int row = FirstSelectedRow();
    if (key == kKeyF2) {
        ScrollRowIntoView(row);
        TTableViewCell* const cell = CellForRow(row);
        return cell ? cell->BeginEditing() : kErrNotHandled;
    }
    if (!RowHasDisclosure(row)) return kErrNotHandled;
    // Toggles only when the state differs from what the key asks for: Right opens a closed row and
    // does nothing to an open one. The key counts as handled in both cases.
    if (IsRowExpanded(row) != (key == kKeyRight)) DisclosureClicked(row, modifiers);
    return noErr;
}

/// By way of a drop, so that whatever a subclass refuses or adds there holds for the keyboard too.
void TTableView::DropSelectionBeside(int delta) {
    // Targets are counted before the rows move, so going down needs 2: row 4 with target 5 would
    // stay in place, and target 6 puts it after row 5. Going up, target 3 puts it before row 3.
    const int target = delta < 0 ? FirstSelectedRow() - 1 : LastSelectedRow() + 2;
    if (!isDragEnabled_ || CountSelectedRows() == 0 || target < 1 || target > CountRows() + 1) return;
    CDragTask task(GetView(), {});
    AddDragFlavors(task);
    Drag& drag = task.GetDragRef();
    if (!AcceptsDrops() || !CanAcceptDrag(drag)) return;
    if (std::optional<CDropData> data = CreateDropData(drag)) {
        // No mouse position stands behind this drop, so the target is set by hand.
        data->dropTarget = uint32_t(target);
        DeliverDrop(*data);
    }
}

void TTableView::AddToTypeSelect(const TCarbonEvent& event) {
    // Shift is the only modifier that still counts as typing.
    if (!usesTypeSelect || (event.Get(kParamModifiers) & ~kShiftKey)) return;
    const char32_t key = event.Get(kParamCharacter);
    const bool ends = key == kKeyReturn || key == kKeyEnter;
    if (!ends && (key < ' ' || event.Get(kParamText).empty())) return;
    // The pause is measured from the previous key, not from the first: keys at 0, 1 and 2 make one
    // search text, but one at 3.5 after that begins a new one.
    if (ends || event.GetTime() - lastTypingTime_ >= kTypeSelectPause) typedText_ = {};
    lastTypingTime_ = event.GetTime();
    if (!ends) TypeSelect(typedText_ += event.Get(kParamText));
}
