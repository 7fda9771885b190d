/*
 * Makes a table's row a view of its own that keeps little state: the row number is read from the
 * view's id and the table is found through the superview, so most requests are passed on to the
 * table with that number. Selection changes come in through SetSelected, whose SelectionChanged
 * hook redraws the cell and tells accessibility. During a drag the cell instead keeps the table's
 * view that took the drag, from DragEnter until DragLeave.
 */
#include "ui/table/TTableViewCell.h"

#include "platform/ui/Window.h"
#include "ui/draw/ViewGeometry.h"
#include "ui/table/CDragTask.h"
#include "ui/table/TTableView.h"

using namespace platform;

TTableViewCell::TTableViewCell(View& view) : TContainerView(view) {
    ChangeAutoInvalidateFlags(kAutoInvalidateOnActivate | kAutoInvalidateOnEnable, 0);
}

OSStatus TTableViewCell::Initialize(TCarbonEvent& event) {
    if (const OSStatus status = TContainerView::Initialize(event)) return status;
    AddEventType(kEventAccessiblePress);
    return TView::ActivateInterface(kDragAndDrop);  // without a cover for drop feedback: the table draws that
}

TTableView* TTableViewCell::GetTableView() const {
    return TTableView::FromView(GetView().GetSuperview());
}

TableRowValue TTableViewCell::GetRowValue() const {
    return GetTableView()->GetRowValue(GetRow());
}

void TTableViewCell::LimitTabStopsIn(const CHIView& view) {
    // Goes down through all levels, but only subviews that exist at the time of the call get a
    // filter.
    for (const CHIView& subview : view.GetSubviews()) {
        if (subview->IsFocusable())
            focusFilters_.emplace_back(*subview, std::vector{kEventControlSetFocusPart},
                                       std::bind_front(&TTableViewCell::FilterFocus, this));
        LimitTabStopsIn(subview);
    }
}

OSStatus TTableViewCell::FilterFocus(TCarbonEvent& event) const {
    // A request to clear the focus passes untouched; refusing it would trap the focus in the
    // control.
    if (event.Get(kParamPart) == kPartNone || !GetOwner() || !GetOwner()->ShowsFocus()) return kErrNotHandled;
    // Half the height is enough: of a cell 40 high, 20 visible points count as in sight and 19 do
    // not.
    const bool isInSight = GetView().GetVisibleRect().height >= Bounds().height / 2;
    if (isInSight && IsSelected()) return kErrNotHandled;
    event.Set(kParamPart, kPartNone);
    return noErr;
}

void TTableViewCell::SetSelected(bool selected) {
    // The new value is stored before the hook runs, so an override that asks IsSelected() sees the
    // new state.
    if (std::exchange(isSelected_, selected) != selected) SelectionChanged(selected);
}

void TTableViewCell::SelectionChanged(bool) {
    Invalidate();
    GetView()->AccessibleChanged();
}

bool TTableViewCell::UsesAlternatingRows() const {
    return usesAlternatingRows_ ? *usesAlternatingRows_ : GetTableView()->UsesAlternatingRows();
}

void TTableViewCell::SetAlternatingRows(bool alternates) {
    // An unset optional differs from both true and false, so the first call redraws even when it
    // repeats the table's setting.
    if (std::exchange(usesAlternatingRows_, alternates) != alternates) Invalidate();
}

void TTableViewCell::DrawBackground(Canvas& canvas) {
    DrawTableRowBackground(canvas, Bounds(), IsSelected(), GetRow(), IsActive(), UsesAlternatingRows());
}

Region TTableViewCell::GetDragRegion() const {
    return ConvertViewRectToWindowContent(Bounds(), GetView());
}

void TTableViewCell::AddDragFlavor(CDragTask& task) {
    const TTableView& table = *GetTableView();
    task.AddFlavor(table.GetDragItemReference(*this), kFlavorTableRow, table.MakeRowFlavor(GetRow()));
}

bool TTableViewCell::DragEnter(Drag& drag) {
    if (GetTableView()->DragEnterRow(drag, GetRow())) tableUnderDrag_ = GetView().GetSuperview();
    return bool(tableUnderDrag_);
}

bool TTableViewCell::DragWithin(Drag& drag) {
    return TTableView::FromView(tableUnderDrag_)->DragWithinRow(drag, GetRow());
}

bool TTableViewCell::DragLeave(Drag& drag) {
    // Emptied before the call, so the next DragEnter starts without a table.
    const CHIView table = std::exchange(tableUnderDrag_, {});
    return TTableView::FromView(table)->DragLeaveRow(drag, GetRow());
}

OSStatus TTableViewCell::ReceiveDrag(Drag& drag) {
    return GetTableView()->DragReceiveRow(drag, GetRow());
}

OSStatus TTableViewCell::HandleEvent(TCarbonEvent& event) {
    if (event.GetType() == kEventAccessiblePress) {
        GetTableView()->SelectRow(GetRow(), false, true);
        return noErr;
    }
    if (event.GetType() == kEventAccessibleDescribe) event.Get(kParamAccessible)->isSelected = IsSelected();
    return TContainerView::HandleEvent(event);
}

TCFString TTableViewCell::GetAccessibilityTitle() const {
    TCFString title;
    for (const CHIView& subview : GetView().GetSubviews()) {  // against the order of reading
        const TCFString text =
            subview->As<StaticText>() && subview.IsLatentlyVisible() ? subview.GetText() : TCFString();
        // Each text goes in front of those found before: subviews "Size", then "Name" give "Name,
        // Size". Empty texts add no comma.
        if (!text.IsEmpty()) title = title.IsEmpty() ? text : text + ", " + title;
    }
    return title;
}
