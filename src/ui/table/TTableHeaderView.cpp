/*
 * Draws the column titles and turns mouse and keyboard input into sorting, resizing and
 * reordering. The header stores no columns of its own: GetColumns copies the table's records
 * afresh, changes go to the table, and ColumnsChanged then renews the resize regions and the
 * drawing. Track sorts out a press: a resize handle comes first, then a title, which is either
 * dragged or handed back as a plain hit for ControlHit. The tracking loops wait for mouse events,
 * during which the table can go away, so they ask GetTable again on each round.
 */
#include "ui/table/TTableHeaderView.h"

#include "platform/ui/Window.h"
#include "ui/attachments/MouseAttachments.h"
#include "ui/draw/CATSUITextBox.h"
#include "ui/services/Cursors.h"
#include "ui/table/TMultiColumnTableView.h"

#include <cmath>

using namespace platform;

namespace {

// In points: the handle across a border, how far a dragged picture may pass the header's ends, and
// the text width given up for the sort arrow.
constexpr double kHandleWidth = 8, kDragOvershoot = 24, kSortArrowRoom = 12;
constexpr int kKeyResizeStep = 8;

/// While it lives, the column's place in header and table is a gap.
class StDraggedColumn {
public:
    StDraggedColumn(TMultiColumnTableView& table, OSType id) : view_(table.GetView()), table_(table) {
        Set(id);
    }
    ~StDraggedColumn() { Set(0); }
    StDraggedColumn(const StDraggedColumn&) = delete;

private:
    // Zero means that no column is dragged. The table has to settle its columns after either
    // change, so that the gap opens and closes on screen.
    void Set(OSType id) {
        table_.SetDraggedColumn(id);
        table_.ColumnResizeSettled();
    }

    CHIView view_;
    TMultiColumnTableView& table_;
};

}  // namespace

TTableHeaderView::TTableHeaderView(View& view) : TContainerView(view) {
    // DrawTitle reads both the active state and the hilite, so a change of either must redraw the
    // header.
    ChangeAutoInvalidateFlags(kAutoInvalidateOnActivate | kAutoInvalidateOnHilite, 0);
    AddFeatures(kFeatureFocus);
    // The ring belongs around one title, not the whole header; DrawTitle draws it.
    view.SetDrawsOwnFocus(true);
}

void TTableHeaderView::FinishInitialize(TCarbonEvent&) {
    ActivateInterface(kMouseTracking);
    ActivateInterface(kKeyboardFocus);
}

void TTableHeaderView::SetTableView(TMultiColumnTableView* table) {
    table_ = table ? table->GetView() : CHIView();
    ColumnsChanged();
}

TMultiColumnTableView* TTableHeaderView::GetTable() const {
    return table_ && table_.GetSuperview() ? TMultiColumnTableView::FromView(table_) : nullptr;
}

std::vector<TTableColumn> TTableHeaderView::GetColumns() const {
    // Without a table the list is empty, so the loops over it do nothing. The records are copies:
    // a tracking loop keeps the widths and places from its start while the table changes.
    return GetTable() ? GetTable()->GetColumns() : std::vector<TTableColumn>();
}

bool TTableHeaderView::IsLast(const TTableColumn& column) const {
    // Needs a table with at least one column. Compares ids, since the caller's record may be an
    // older copy.
    return GetTable()->GetColumns().back().id == column.id;
}

bool TTableHeaderView::SharesWidth() const {
    return !GetTable()->HasHeaderFlag();
}

void TTableHeaderView::ColumnsChanged() {
    UpdateTrackingRegions();
    Invalidate();
}

void TTableHeaderView::SetScrollOffset(double offset) {
    const HIRect frame = Frame();
    // The width is worked out from the old right edge, so repeated calls don't add up. A frame
    // from 0 to 300 at offset 40 starts at -40 and is 340 wide; at offset 10 it starts at -10 and
    // is 310 wide.
    SetFrame({-offset, frame.y, offset + frame.GetRight(), frame.height});
}

HIRect TTableHeaderView::GetButtonRect(const TTableColumn& column) const {
    // Where the columns share the width, the last button also covers the strip above the vertical
    // scroll bar; drawing and hit testing both use this wider rectangle.
    const double overScrollBar = IsLast(column) && SharesWidth() ? GetTable()->GetScrollBarWidth() : 0;
    return {double(column.x), 0, column.width + overScrollBar, Bounds().height};
}

HIRect TTableHeaderView::GetTitleRect(const TTableColumn& column) const {
    // Leaves half a handle free at both sides. A column at 100 that is 80 wide has its title from
    // 104 to 176, just where the handle on its right border begins.
    return HIRect{double(column.x), 0, double(column.width), Bounds().height}.Inset(kHandleWidth / 2, 0);
}

HIRect TTableHeaderView::GetResizeHandleRect(const TTableColumn& column) const {
    if (!column.isResizable) return {};
    const double right = column.x + column.width;
    // An inner handle straddles the right border: for a column at 100, 80 wide, it runs from 176
    // to 184. The last column has its handle inside its right edge, or, where the width is shared,
    // just before its left edge, since its right edge can't move then.
    const double end = !IsLast(column) ? right + kHandleWidth / 2 : SharesWidth() ? column.x : right;
    return {end - kHandleWidth, 0, kHandleWidth, Bounds().height};
}

void TTableHeaderView::UpdateTrackingRegions() {
    // Does nothing until the tracking attachment exists, so columns may be set earlier.
    if (auto* tracker =
            HIViewAttachment::Find<HIMouseTrackingAttachment>(GetView(), HIMouseTrackingAttachment::kKey))
        tracker->UpdateTrackingRegion();
}

void TTableHeaderView::AdjustTrackingRegion(Region& region, int32_t) {
    // Starts from nothing, so that handles at former borders drop out.
    region = {};
    for (const TTableColumn& column : GetColumns()) region = region.United(GetResizeHandleRect(column));
}

void TTableHeaderView::MouseEntered(TCarbonEvent&, int32_t) {
    // The tracked region consists of the resize handles alone, so entering it means the mouse is
    // over one.
    SetNSCursor(GetResizeLeftRightCursor());
}

void TTableHeaderView::MouseExited(TCarbonEvent&, int32_t) {
    SetNSCursor(GetArrowCursor());
}

// The position counts from 1 and doubles as the part, which is why it can be compared with the
// hilite.
void TTableHeaderView::DrawTitle(Canvas& canvas, const TTableColumn& column, int position) const {
    const TMultiColumnTableView& table = *GetTable();
    const Appearance appearance = GetAppearance(*GetView());
    const HIRect button = GetButtonRect(column);
    const bool sorts = column.id == table.GetSortColumn();
    const SortArrow arrow = !sorts                    ? SortArrow::kNone
                            : table.IsSortAscending() ? SortArrow::kUp
                                                      : SortArrow::kDown;
    DrawThemeHeaderButton(canvas, button, appearance, sorts, GetHilite() == position, arrow);

    HIRect text = button.Inset(table.GetTextInset(), 0);
    if (sorts) text.width -= kSortArrowRoom;
    CATSUITextBox box(kThemeSmallSystemFont, &canvas);
    const CATSUITextBox::Bounds line = box.Measure(column.title);
    // This is the baseline that centers the line. With a height of 17, an ascent of 10 and a
    // descent of 3 it is 12, which leaves 2 points above and below.
    text.y = std::round((button.height + line.ascent - line.descent) / 2);
    box.SetColor(GetThemeColor(IsActive() ? ThemeColor::kText : ThemeColor::kDisabledText, appearance));
    box.DrawInRect(column.title, text, Truncation::Middle);
    if (position == focusedPosition_ && GetView().HasFocus())
        DrawThemeFocusRing(canvas, button, appearance, 0);
}

void TTableHeaderView::Draw(const Region&, Canvas& canvas) {
    if (!GetTable()) return;
    const double end = GetTable()->GetTotalColumnWidth();
    // Columns narrower than the header leave a rest at the right, which gets a blank button.
    if (end < Bounds().width)
        DrawThemeHeaderButton(canvas, {end, 0, Bounds().width - end, Bounds().height},
                              GetAppearance(*GetView()), false, false);
    int position = 0;
    for (const TTableColumn& column : GetColumns()) {
        // Counted before the check for the gap, so the titles after a dragged column keep their
        // right positions.
        ++position;
        if (column.id == GetTable()->GetDraggedColumn())
            FillDraggedColumnGap(canvas, {double(column.x), 0, double(column.width), Bounds().height});
        else
            DrawTitle(canvas, column, position);
    }
}

Part TTableHeaderView::HitTest(HIPoint point) {
    for (const TTableColumn& column : GetColumns()) {
        if (GetButtonRect(column).Contains(point)) return Part(GetTable()->GetColumnPosition(column.id));
    }
    return kPartNone;
}

OSStatus TTableHeaderView::ControlHit(Part part, Modifiers) {
    if (!GetTable()) return kErrNotHandled;
    // A sort column of 0 stands for a table that isn't sorted by its titles; the hit still counts
    // as handled.
    if (GetTable()->GetSortColumn() != 0) GetTable()->SortByColumnAt(part, true);
    return noErr;
}

OSStatus TTableHeaderView::Track(TCarbonEvent& event, Part& hit) {
    const HIPoint mouse = event.Get(kParamMouse);
    hit = kPartNone;
    const std::vector<TTableColumn> columns = GetColumns();
    // Handles go before titles because they can overlap: the last column's handle may reach 4
    // points into the title before it. A resize that finds no partner answers false, and the
    // search goes on.
    for (const TTableColumn& column : columns) {
        if (GetResizeHandleRect(column).Contains(mouse) && TrackColumnResize(event, column)) return noErr;
    }
    for (const TTableColumn& column : columns) {
        if (!GetTitleRect(column).Contains(mouse) || !CanMove(column)) continue;
        const Part part = HitTest(mouse);
        Hilite(part);
        // A press is a click until the mouse moves. The wait runs events, so the table and the
        // window are checked again before a drag starts.
        const bool hasMoved = WaitMouseMoved(event.Get(kParamGlobalMouse));
        Hilite(kPartNone);
        if (!hasMoved)
            hit = part;
        else if (GetTable() && GetOwner())
            TrackColumnDrag(event, column);
        return noErr;
    }
    return kErrNotHandled;
}

bool TTableHeaderView::CanMove(const TTableColumn& column) const {
    // The fixed column is recognized by its place at 0, not by its id.
    return GetTable()->ColumnsReorderable() && !(isFirstColumnFixed_ && column.x == 0);
}

void TTableHeaderView::MoveColumnToward(double x) {
    bool hasMoved = false;
    while (GetTable()->MoveDraggedColumnToward(x, isFirstColumnFixed_)) hasMoved = true;
    // One mouse step can carry the column past several neighbors; the cells are laid out once,
    // after the last of these moves.
    if (!hasMoved) return;
    GetTable()->LayoutCells();
    GetView().GetSuperview().Invalidate();
}

double TTableHeaderView::ConstrainDragWindowX(double x, double width) const {
    // The left limit is applied last and wins. In a header 300 wide, a column of 80 stays between
    // -24 and 244; one too wide for both limits sits at -24.
    return std::max(std::min(x, Bounds().width + kDragOvershoot - width), -kDragOvershoot);
}

CHIView TTableHeaderView::CreateColumnDragWindow(const TTableColumn& column) const {
    const CHIView holder = GetView().GetSuperview();
    // Column places are relative to the header, so its own offset is added to get those of the
    // superview. The band has the superview's full height and thus takes in the cells below the
    // title, but only the part that shows.
    const HIRect band =
        HIRect{column.x + Frame().x, 0, double(column.width), holder.GetBounds().height}.Intersected(
            holder.GetBounds());
    const CHIView view = TTableColumnDragImage::Create(holder->ConvertTo(nullptr, band));
    T6Picture& picture = *T6Picture::FromHIView(view);
    picture.SetImage(CropImage(holder.CreateOffscreenImage(), band), false, true, false);
    picture.SetAlpha(0.65);
    GetOwner()->AddOverlay(view.Get());
    return view;
}

void TTableHeaderView::TrackColumnDrag(const TCarbonEvent& event, const TTableColumn& column) {
    // The picture must be taken before the gap opens, or it would show the gap instead of the
    // column.
    const CHIView picture = CreateColumnDragWindow(column);
    const HIRect start = picture.GetFrame();
    const StDraggedColumn gap(*GetTable(), column.id);
    for (HIPoint global = GetGlobalMouse(); GetTable() && GetOwner();) {
        const double x = GlobalPointToView(global).x;
        // The record and the event both date from the press, so the grip stays the same while
        // columns change places. Pressed at 130 in a column at 100, with the mouse now at 180, the
        // picture's left edge belongs at 150.
        const double left = ConstrainDragWindowX(column.x + x - event.Get(kParamMouse).x, column.width);
        picture.SetFrame(start.Offset(left - column.x, 0));
        MoveColumnToward(x);
        const TrackedMouse mouse = TrackMouse();
        if (mouse.what == TrackedMouse::kUp) break;
        global = mouse.global;
    }
    picture.RemoveFromSuperview();
}

std::optional<TTableColumn> TTableHeaderView::FindResizePartner(const TTableColumn& column) const {
    std::optional<TTableColumn> partner;  // the nearest at the right, else the nearest at the left
    // Relies on columns running from left to right. With A, B and C all resizable, B first notes A
    // and then settles on C; C ends with B, the last one noted.
    for (const TTableColumn& other : GetColumns()) {
        if (!SharesWidth() || !other.isResizable || other.id == column.id) continue;
        partner = other;
        if (other.x > column.x) break;
    }
    return partner;
}

void TTableHeaderView::ResizeColumn(const TTableColumn& column, const std::optional<TTableColumn>& partner,
                                    int change) {
    // Answers how much of the wanted change the limits allow. The sum is taken in 64 bits so that
    // it can't overflow before it is clamped.
    const auto limit = [](const TTableColumn& limited, int wanted) {
        return int(std::clamp<int64_t>(int64_t(limited.width) + wanted, limited.minimumWidth,
                                       limited.maximumWidth)) -
               limited.width;
    };
    change = limit(column, change);
    // What the partner can't give up, the column doesn't get. A column of 100 with a maximum of
    // 150 asks for 80 and may have 50; a partner of 60 with a minimum of 40 gives 20, so they end
    // at 120 and 40 and the sum stays 160.
    if (partner) change = -limit(*partner, -change);
    TMultiColumnTableView& table = *GetTable();
    table.SetColumnWidth(column.id, column.width + change);
    if (partner) table.SetColumnWidth(partner->id, partner->width - change);
    table.ColumnWidthsChanged(true);
    ColumnsChanged();
}

bool TTableHeaderView::TrackColumnResize(const TCarbonEvent& event, const TTableColumn& column) {
    const std::optional<TTableColumn> partner = FindResizePartner(column);
    // A shared width can only be redistributed, so without a partner there is nothing to resize.
    if (SharesWidth() && !partner) return false;
    // The last column's handle is at its left, so moving 10 to the left must widen it by 10.
    const int direction = SharesWidth() && IsLast(column) ? -1 : 1;
    // The change is the whole distance from the press, applied to the starting widths, so a mouse
    // that overshoots a limit and returns finds the border under it again.
    for (TrackedMouse mouse = TrackMouse(); mouse.what != TrackedMouse::kUp && GetTable();
         mouse = TrackMouse())
        ResizeColumn(column, partner, direction * int(mouse.global.x - event.Get(kParamGlobalMouse).x));
    return true;
}

OSStatus TTableHeaderView::SetFocusPart(Part, Part&) {
    // The ring has to appear or vanish with the focus.
    Invalidate();
    return kErrNotHandled;
}

void TTableHeaderView::HandleArrowKey(const TTableColumn& column, int step, Modifiers modifiers) {
    TMultiColumnTableView& table = *GetTable();
    // Missing at the ends, where choosing and moving then do nothing.
    const std::optional<TTableColumn> neighbor = table.GetColumnAt(focusedPosition_ + step);
    if (!(modifiers & kShiftKey)) {
        if (neighbor) focusedPosition_ += step;
    } else if (!(modifiers & kCommandKey)) {
        const std::optional<TTableColumn> partner = FindResizePartner(column);
        // The right arrow widens the column by 8 and the left one narrows it, even for the last
        // column, whose partner is at its left.
        if (column.isResizable && (partner || !SharesWidth()))
            ResizeColumn(column, partner, step * kKeyResizeStep);
    } else if (neighbor && CanMove(column)) {
        const StDraggedColumn gap(table, column.id);
        // Aims one point past the neighbor's middle: for one at 100, 80 wide, that is 141 going
        // right and 139 going left.
        if (table.MoveDraggedColumnToward(neighbor->x + neighbor->width / 2 + step, isFirstColumnFixed_))
            table.LayoutCells();
        // Asked of the table, since the move may have been refused.
        focusedPosition_ = table.GetColumnPosition(column.id);
    }
    Invalidate();
    // Accessible children count from 0, positions from 1.
    GetView()->AccessibleChanged(focusedPosition_ - 1);
}

OSStatus TTableHeaderView::TextInput(TCarbonEvent& event) {
    const std::optional<TTableColumn> column =
        GetTable() ? GetTable()->GetColumnAt(focusedPosition_) : std::nullopt;
    const char32_t key = event.Get(kParamCharacter);
    // Space takes the same path as a click on the title.
    if (column && key == ' ') return ControlHit(Part(focusedPosition_), 0);
    if (!column || (key != kKeyLeft && key != kKeyRight)) return kErrNotHandled;
    HandleArrowKey(*column, key == kKeyLeft ? -1 : 1, event.Get(kParamModifiers));
    return noErr;
}

// The index must be below CountAccessibleChildren; the part to press is one higher.
Accessible TTableHeaderView::GetAccessibleChild(int index) {
    const TTableColumn column = GetColumns()[size_t(index)];
    Accessible child;
    child.role = Role::kColumnHeader;
    child.name = column.title.GetUTF8CString();
    child.isSelected = column.id == GetTable()->GetSortColumn();
    child.frame = GetButtonRect(column);
    child.press = [this, index] { ControlHit(Part(index + 1), 0); };
    return child;
}

void TTableColumnDragImage::Draw(const Region& dirty, Canvas& canvas) {
    T6Picture::Draw(dirty, canvas);
    // Half a point inward, a line one point wide stays within the bounds.
    const HIRect edge = Bounds().Inset(0.5, 0.5);
    canvas.StrokePath(Path()
                          .MoveTo({edge.x, 0})
                          .LineTo({edge.x, edge.GetBottom()})
                          .LineTo({edge.GetRight(), edge.GetBottom()})
                          .LineTo({edge.GetRight(), 0}),
                      kBlack.WithAlpha(GetAlpha()));
}
