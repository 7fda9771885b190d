/*
 * Draws one table row column by column, and handles clicks on its triangle and the editing of its
 * texts. The columns and the row's level come from the table each time they are needed, so the
 * cell follows a resize or reordering without a copy of its own. Drawing, hit testing and the edit
 * field share the same rect computations, which keeps a click in line with what is seen. A cell
 * can come to show another row while an edit is open, so an edit remembers the value of its row
 * and the id of its column, and looks the row up again at the end.
 */
#include "ui/table/TMultiColumnTableViewCell.h"

#include "ui/draw/CATSUITextBox.h"
#include "ui/draw/ImageUtilities.h"

using namespace platform;

namespace {

constexpr double kTurnSeconds = 0.15;

bool HasText(const TTableColumn& column) {
    return column.kind == TTableColumn::kText || column.kind == TTableColumn::kTextAndIcon;
}

bool HasIcon(const TTableColumn& column) {
    return column.kind == TTableColumn::kIcon || column.kind == TTableColumn::kTextAndIcon;
}

}  // namespace

TMultiColumnTableViewCell::TMultiColumnTableViewCell(View& view) : TTableViewCell(view) {
    // The triangle is drawn differently while it is pressed, so a change of the hilite must redraw
    // the cell.
    ChangeAutoInvalidateFlags(kAutoInvalidateOnHilite, 0);
}

// A selection in an inactive window, or in a table without focus that dims it, is drawn as
// inactive, and its text then stays black.
bool TMultiColumnTableViewCell::ShowsActiveSelection() const {
    const TTableView& table = *GetTableView();
    return IsActive() && (!table.DimsSelectionWithoutFocus() || table.GetView().HasFocus());
}

Color TMultiColumnTableViewCell::GetTextColor(OSType) const {
    return IsSelected() && ShowsActiveSelection() ? kWhite : kBlack;
}

// One step more than the row's indent leaves room for the triangle, even in rows that have none,
// so texts of one level line up. With an inset of 8 and a step of 16, level 2 gives 8 + 32 + 16 =
// 56.
int TMultiColumnTableViewCell::GetIndent(const TTableColumn& column) const {
    return column.isOutline ? GetColumnTable().GetRowIndent(GetRow()) + GetColumnTable().GetIndentStep() : 0;
}

// The indent moves the left edge only; the right edge stays at the column's end. A column at x
// 100, 200 wide, with an indent of 56 gives x 156 and a width of 144.
HIRect TMultiColumnTableViewCell::GetColumnContentRect(const HIRect& rect, int indent,
                                                       const TTableColumn& column) const {
    return {rect.x + column.x + indent, rect.y, double(column.width - indent), rect.height};
}

// A position without a column gives the rect of a default column, at x 0 and 100 wide, not an
// empty one.
HIRect TMultiColumnTableViewCell::GetColumnRect(int position) const {
    const TTableColumn column = GetColumnTable().GetColumnAt(position).value_or(TTableColumn());
    return GetColumnContentRect(Bounds(), GetIndent(column), column);
}

HIRect TMultiColumnTableViewCell::GetColumnTextRect(int position) const {
    return GetColumnRect(position).Inset(GetColumnTable().GetTextInset(), 2);
}

// The indent is not part of a column's rect, so a point on the triangle or left of it answers 0.
int TMultiColumnTableViewCell::ColumnAtPoint(HIPoint point) const {
    for (int position = 1; position <= GetColumnTable().CountColumns(); ++position) {
        if (GetColumnRect(position).Contains(point)) return position;
    }
    return 0;
}

// Ends where GetIndent lets the content begin: with an inset of 8 and a step of 16, the triangle
// of level 1 takes 24 to 40.
HIRect TMultiColumnTableViewCell::GetDisclosureRect(const TTableColumn& column) const {
    const TMultiColumnTableView& table = GetColumnTable();
    if (!column.isOutline || !table.RowHasDisclosure(GetRow())) return {};
    return {double(column.x + table.GetRowIndent(GetRow())), 0, double(table.GetIndentStep()),
            Bounds().height};
}

void TMultiColumnTableViewCell::Draw(const Region& dirty, Canvas& canvas) {
    const TMultiColumnTableView& table = GetColumnTable();
    // The dragged column is left out of both the background and the content, so that the gap the
    // table has painted behind the cells shows through.
    if (const auto dragged = table.GetColumn(table.GetDraggedColumn()))
        DrawBackgroundOutside(canvas, dragged->x, dragged->x + dragged->width);
    else
        DrawBackground(canvas);
    for (const TTableColumn& column : table.GetColumns()) {
        // Undoes whatever clip or state DrawColumn leaves, before the next column is drawn.
        const CanvasStateSaver saver(canvas);
        if (column.id != table.GetDraggedColumn()) DrawColumn(dirty, canvas, column);
    }
}

void TMultiColumnTableViewCell::DrawBackground(Canvas& canvas) {
    if (UsesPlainBackground())
        canvas.FillRect(Bounds(), GetPlainBackgroundColor());
    else
        DrawTableRowBackground(canvas, Bounds(), IsSelected(), GetRow(), ShowsActiveSelection(),
                               UsesAlternatingRows());
}

void TMultiColumnTableViewCell::DrawBackgroundOutside(Canvas& canvas, double left, double right) {
    const CanvasStateSaver saver(canvas);
    canvas.Clip(Region(Bounds()).Subtracted(HIRect{left, 0, right - left, Bounds().height}));
    DrawBackground(canvas);
}

int TMultiColumnTableViewCell::DrawDisclosure(Canvas& canvas, const TTableColumn& column) {
    TMultiColumnTableView& table = GetColumnTable();
    if (const HIRect rect = GetDisclosureRect(column); !rect.IsEmpty()) {
        // The turn starts with the first drawing after the click. Setting the rest to 1 makes this
        // pass still show the old position, from which the timer runs down to 0.
        if (table.TakeDisclosureAnimation(GetRow())) {
            remainingTurn_ = 1;
            turnTimer_.Start(0, kTurnSeconds);
        }
        const Appearance ground =
            IsSelected() && ShowsActiveSelection() ? Appearance::kDark : Appearance::kPaper;
        // With a quarter of the turn left, an opening triangle stands at 0.75 and a closing one at
        // 0.25; at rest they are at 1 and 0.
        DrawThemeDisclosure(canvas, rect, ground,
                            table.IsRowExpanded(GetRow()) ? 1 - remainingTurn_ : remainingTurn_,
                            GetHilite() == kPartDisclosure);
    }
    return GetIndent(column);
}

void TMultiColumnTableViewCell::SetRemainingTurn(float turn) {
    remainingTurn_ = turn;
    Invalidate();
}

void TMultiColumnTableViewCell::DrawColumn(const Region&, Canvas& canvas, const TTableColumn& column) {
    HIRect rect =
        GetColumnContentRect(Bounds(), column.isOutline ? DrawDisclosure(canvas, column) : 0, column);
    TCGImage image = HasIcon(column) ? GetColumnImage(column.id) : TCGImage();
    // The icon is asked for only where there is no image. With neither, the text starts at the
    // left without a blank square.
    if (HasIcon(column) && !image) image = TCGImage(GetColumnIcon(column.id));
    if (image) {
        const double margin = rect.height < 20 ? 1 : 2;
        const HIRect square = HIRect{rect.x, rect.y, rect.height, rect.height}.Inset(margin, margin);
        const HISize size = FitSizeWithin(image.GetSize(), square.GetSize(), true);
        // Centres the picture in its square. A row of 20 leaves a square of 16; a picture fitted
        // to 16 by 8 is set 4 lower.
        canvas.DrawImage(image.image,
                         square.Inset((square.width - size.width) / 2, (square.height - size.height) / 2));
        rect.x += rect.height;
        rect.width -= rect.height;
    }
    if (!HasText(column)) return;
    rect = rect.Inset(GetColumnTable().GetTextInset(), 0);
    // The text is placed from the row's bottom: with the default offset, at 13 in a row of 20, and
    // at 26 in a row of 30, where the offset is not used.
    rect.y = rect.GetBottom() - 4 - (rect.height <= 20 ? textOffset_ : 0);
    CATSUITextBox(ATSUStyleFromThemeFont(GetTextFont(column.id), GetTextColor(column.id)), &canvas)
        .DrawInRect(GetColumnText(column.id), rect, Truncation::Middle);
}

Part TMultiColumnTableViewCell::HitTest(HIPoint point) {
    // Columns without a triangle have an empty rect, which contains no point.
    const auto isHit = [&](const TTableColumn& column) { return GetDisclosureRect(column).Contains(point); };
    return std::ranges::any_of(GetColumnTable().GetColumns(), isHit) ? kPartDisclosure : Part(kPartNone);
}

OSStatus TMultiColumnTableViewCell::ControlHit(Part part, Modifiers modifiers) {
    if (part != kPartDisclosure) return kErrNotHandled;
    GetTableView()->DisclosureClicked(GetRow(), modifiers);
    return noErr;
}

void TMultiColumnTableViewCell::DraggedColumnChanged(const TTableColumn& column) {
    // Shows what the last call hid before anything new is hidden, so each call starts from the
    // undragged state, and the end of a drag needs nothing more.
    for (const CHIView& subview : std::exchange(hiddenForDrag_, {})) subview.Show();
    Invalidate();
    if (GetColumnTable().GetDraggedColumn() == 0) return;
    for (const CHIView& subview : GetView().GetSubviews()) {
        const HIRect frame = subview.GetFrame();
        // Subviews that were hidden already are not noted, or the end of the drag would show them.
        // One that merely touches the column is hidden too: for a column from 100 to 200, a frame
        // ending at 100 goes, one ending at 99 stays.
        if (!subview.IsLatentlyVisible() || frame.GetRight() < column.x || frame.x > column.x + column.width)
            continue;
        subview.Hide();
        hiddenForDrag_.push_back(subview);
    }
}

OSStatus TMultiColumnTableViewCell::DoubleClick(TCarbonEvent& event) {
    if (const int position = ColumnAtPoint(GlobalPointToView(event.Get(kParamGlobalMouse))))
        return DoubleClickColumn(position, event);
    EndInlineEdit(kEditReplaced);
    return kErrNotHandled;
}

OSStatus TMultiColumnTableViewCell::DoubleClickColumn(int position, TCarbonEvent&) {
    if (!GetColumnTable().GetColumnAt(position).value_or(TTableColumn()).isEditable) return kErrNotHandled;
    BeginEditColumn(position);
    return noErr;
}

OSStatus TMultiColumnTableViewCell::BeginEditing() {
    const std::vector<TTableColumn>& columns = GetColumnTable().GetColumns();
    // The first in the present order of the columns, which dragging may have changed.
    const auto column = std::ranges::find_if(columns, &TTableColumn::isEditable);
    if (column == columns.end()) return kErrNotHandled;
    BeginEditColumn(int(column - columns.begin()) + 1);
    return noErr;
}

void TMultiColumnTableViewCell::BeginEditColumn(int position) {
    if (const auto column = GetColumnTable().GetColumnAt(position))
        BeginEdit(column->id, GetColumnTextRect(position), GetColumnText(column->id));
}

void TMultiColumnTableViewCell::BeginEdit(OSType id, const HIRect& rect, const TCFString& text) {
    // Read before the edit opens: the commit of an earlier one can change which row this cell
    // shows.
    const TableRowValue value = GetRowValue();
    // An edit that is open in this cell is committed in there, and still needs its own column.
    if (!BeginInlineEdit(text, rect, GetView(), *this)) return;
    editedColumn_ = id;
    editedValue_ = value;
}

void TMultiColumnTableViewCell::FinishEdit(InlineEditEnd end, const TCFString& text) {
    const TTableView& table = *GetTableView();
    const TTableStorage* const storage = table.GetStorage();
    if (!storage) return;
    // The storage tells the table only after it has changed: the row may be elsewhere by now, or gone.
    const int row = GetRowValue() == editedValue_ ? GetRow() : storage->IndexOfRow(editedValue_);
    // The row is gone, and the edit is dropped without a commit.
    if (row == 0) return;
    // Held across the commit, which runs code of subclasses, because the table is asked again
    // afterwards.
    const CHIView heldTable = table.GetView();
    const int shownRow = GetRow();
    // GetRow follows the view's ID, so the cell poses as the edited row during the commit. If it
    // shows row 5 and the edited row is now 8, the ID is 8 until the commit returns, then 5 again.
    GetView().SetID({kTableCellSignature, row});
    TInlineEditTarget::FinishEdit(end, text);
    // Unless the commit had the table place its cells anew.
    if (table.CellForRow(shownRow) == this) GetView().SetID({kTableCellSignature, shownRow});
}

// Joins the texts in column order and skips empty ones, so "a", "" and "b" give "a, b". Columns
// with only a picture add nothing.
TCFString TMultiColumnTableViewCell::GetAccessibilityTitle() const {
    TCFString title;
    for (const TTableColumn& column : GetColumnTable().GetColumns()) {
        const TCFString text = HasText(column) ? GetColumnText(column.id) : TCFString();
        if (!text.IsEmpty()) title = title.IsEmpty() ? text : title + ", " + text;
    }
    return title.IsEmpty() ? TTableViewCell::GetAccessibilityTitle() : title;
}
