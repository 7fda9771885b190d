// One row of a table. It knows its row from its id, which the table changes when rows move or scroll.
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/TViewPlus.h"
#include "ui/table/InlineEdit.h"
#include "ui/table/TTableStorage.h"

class CDragTask;
struct TTableColumn;

class TTableViewCell : public TContainerView, public TInlineEditTarget {
public:
    static TTableViewCell* FromView(const CHIView& view, bool mustExist = true) {
        return ViewObject<TTableViewCell>(view, mustExist);
    }
    /// Throws outside a table.
    TTableView* GetTableView() const;
    int GetRow() const { return GetView().GetID().id; }
    TableRowValue GetRowValue() const;  // null beyond the last row

    // What the table calls.
    virtual void CellAttached() {}  // once, embedded and numbered
    virtual void CellPlaced() {}    // after its frame or the columns have changed
    virtual void WillRefresh() {}
    virtual void Refresh() {}  // fills it from its row's value
    virtual void DraggedColumnChanged(const TTableColumn&) {}
    virtual OSStatus DoubleClick(TCarbonEvent&) { return kErrNotHandled; }
    /// For the keyboard: opens the first edit that a double click could.
    virtual OSStatus BeginEditing() { return kErrNotHandled; }

    /// From now on Tab passes over its controls while it is out of sight, or while other rows are selected.
    void LimitTabStops() { LimitTabStopsIn(GetView()); }

    virtual bool IsSelected() const { return isSelected_; }
    void SetSelected(bool selected);
    virtual void SelectionChanged(bool selected);
    /// As the table's, unless it was set here.
    bool UsesAlternatingRows() const;
    void SetAlternatingRows(bool alternates);
    bool IsCellOnScreen() const { return IsVisibleOnScreen(); }
    virtual void DrawBackground(platform::Canvas& canvas);

    virtual platform::Region GetDragRegion() const;  // in the window's content view
    /// As large as the cell.
    virtual TCGImage CreateDragImage() const { return GetView().CreateOffscreenImage(); }
    virtual void AddDragFlavor(CDragTask& task);
    virtual void EditCommitted(const TCFString&) {}
    void CommitEdit(const TCFString& text) override { EditCommitted(text); }

    OSStatus Initialize(TCarbonEvent& event) override;
    void Draw(const platform::Region&, platform::Canvas& canvas) override { DrawBackground(canvas); }
    bool DragEnter(platform::Drag& drag) override;
    bool DragWithin(platform::Drag& drag) override;
    bool DragLeave(platform::Drag& drag) override;
    OSStatus ReceiveDrag(platform::Drag& drag) override;
    /// A screen reader's press selects the row.
    OSStatus HandleEvent(TCarbonEvent& event) override;
    platform::Role GetAccessibilityRole() const override { return platform::Role::kListItem; }
    /// The texts of its visible static texts.
    TCFString GetAccessibilityTitle() const override;

protected:
    explicit TTableViewCell(platform::View& view);

private:
    void LimitTabStopsIn(const CHIView& view);
    OSStatus FilterFocus(TCarbonEvent& event) const;

    std::vector<platform::EventHandler> focusFilters_;
    CHIView tableUnderDrag_;  // must hear the drag leave, also when the cell was removed meanwhile
    std::optional<bool> usesAlternatingRows_;
    bool isSelected_ = false;
};
