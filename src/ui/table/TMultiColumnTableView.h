// A table whose rows are divided into columns, with an optional header above its scroll view. It keeps the
// sort column and its direction; sorting the rows is left to subclasses. Positions of columns count from 1.
#pragma once

#include "core/text/TCFString.h"
#include "ui/table/TTableView.h"

class TTableHeaderView;

struct TTableColumn {
    /// What the cell draws; for any other kind it draws nothing, and leaves the column to its subclass.
    enum Kind : OSType { kText = FourCC("text"), kIcon = FourCC("icnr"), kTextAndIcon = FourCC("ticn") };

    /// The id 0 throws.
    TTableColumn(OSType id = FourCC("Data"), OSType kind = kText, int width = 100, bool isResizable = false,
                 bool isOutline = false, TCFString title = {}, int minimumWidth = 80,
                 bool isEditable = false);

    OSType id, kind;
    TCFString title;
    int minimumWidth, maximumWidth = INT32_MAX, width;
    int x = 0;  // kept by the table
    bool isResizable, isOutline, isEditable;
    bool isSortable = true, isAscending = true;
};

/// Where a column that is being dragged belongs.
void FillDraggedColumnGap(platform::Canvas& canvas, const HIRect& rect);

class TMultiColumnTableView : public TTableView {
public:
    static constexpr HIViewID kHeaderID = MakeViewID("THdr");
    static TMultiColumnTableView* FromView(const CHIView& view, bool mustExist = true) {
        return ViewObject<TMultiColumnTableView>(view, mustExist);
    }

    void AddColumn(const TTableColumn& column);
    void RemoveAllColumns() { columns_.clear(); }
    const std::vector<TTableColumn>& GetColumns() const { return columns_; }
    int CountColumns() const { return int(columns_.size()); }
    std::optional<TTableColumn> GetColumn(OSType id) const { return GetColumnAt(GetColumnPosition(id)); }
    std::optional<TTableColumn> GetColumnAt(int position) const;
    int GetColumnPosition(OSType id) const;  // 0 when there is none
    int GetTotalColumnWidth() const {
        return columns_.empty() ? 0 : columns_.back().x + columns_.back().width;
    }
    void SetColumnWidth(OSType id, int width);  // not held to the column's limits
    /// Now for the scroll bars; else for the header, 0.6 s after the last call.
    void ColumnWidthsChanged(bool now);
    virtual void ColumnResizeSettled();
    void LayoutCells();
    /// A click that may become a drag; whatever handles it prevents that.
    virtual OSStatus ClickColumn(int /*row*/, int /*position*/, TCarbonEvent&) { return kErrNotHandled; }

    int GetRowHeight() const { return rowHeight_; }
    void SetRowHeight(int height);
    int GetTextInset() const { return textInset_; }
    void SetTextInset(int inset) { textInset_ = inset; }
    int GetIndentStep() const;
    int GetRowIndent(int row) const { return textInset_ + GetRowLevel(row) * GetIndentStep(); }

    /// Takes its room from the top of the scroll view.
    TTableHeaderView* CreateHeaderView();
    TTableHeaderView* FindHeaderView() const;

    OSType GetSortColumn() const { return sortColumn_; }
    int GetSortColumnPosition() const { return GetColumnPosition(sortColumn_); }
    /// With `reverse`, naming the sort column again turns its direction.
    void SetSortColumn(OSType id, bool reverse, bool notify);
    void SortByColumnAt(int position, bool reverse);
    void SetColumnSortable(OSType id, bool sortable);
    bool SortColumnIsSortable() const;
    bool IsSortAscending() const;
    void SetSortAscending(bool ascending);
    virtual void SortOrderChanged() {}

    bool ColumnsReorderable() const { return areColumnsReorderable_; }
    void SetColumnsReorderable(bool reorderable) { areColumnsReorderable_ = reorderable; }
    OSType GetDraggedColumn() const { return draggedColumn_; }
    void SetDraggedColumn(OSType id);
    /// Moves it past a column whose middle x has crossed; false when there is none.
    bool MoveDraggedColumnToward(double x, bool isFirstColumnFixed);

    void Reload() override;
    void BoundsChanged(uint32_t attributes, const HIRect& previous, const HIRect& current) override;
    void DrawBackground(const platform::Region& dirty, platform::Canvas& canvas, const HIRect& rect) override;
    OSStatus WillDragRows(int row, TCarbonEvent& event) override;
    void DisclosureClicked(int row, Modifiers modifiers) override;
    bool TakeDisclosureAnimation(int row) override;

protected:
    explicit TMultiColumnTableView(platform::View& view) : TTableView(view) {}
    virtual CHIView CreateHeaderControl();

private:
    TTableColumn* FindColumn(OSType id);
    void UpdateColumnPositions();

    std::vector<TTableColumn> columns_;
    OSType draggedColumn_ = 0, sortColumn_ = 0;
    int rowHeight_ = 20, textInset_ = 8, disclosureAnimationRow_ = 0;
    bool areColumnsReorderable_ = false;
    TTimerTask<TMultiColumnTableView> resizeTimer_{this, &TMultiColumnTableView::ColumnResizeSettled};
};
