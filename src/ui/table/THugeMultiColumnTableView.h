// The table for long lists: all rows are equally high, and only the visible ones have a cell. Its frame stays
// the visible area; a cell that scrolls out comes back as another row. Its cells are
// THugeMultiColumnTableViewCells.
#pragma once

#include "ui/table/TMultiColumnTableView.h"

class THugeMultiColumnTableView : public TMultiColumnTableView {
public:
    double GetContentHeight() const { return double(CountRows()) * GetRowHeight(); }
    /// Of a real cell.
    double MeasureRowHeight();
    /// One more than fit, since the first and the last may both be cut.
    int CountVisibleRows();
    void AdjustCellCount();
    /// Gives every cell its row and its place, and refreshes it. The last may lie beyond the rows; it is
    /// hidden.
    void PositionCells();

    void SetAllRowsSelected(bool selected);
    void ResetSelection();
    void ClearSelection();  // no row can be selected until the next reset
    virtual void ReloadStarted() {}
    virtual void ReloadFinished() {}

    /// Leaves no row selected.
    void Reload() override;
    void RemoveRowCell(int row, int lastRow) override;
    void InsertRowCell(int row) override;
    void CreateRowCell(int row) override;
    void SizeToRows() override;
    void UpdateAppearance() override;
    TTableViewCell* CellForRow(int row) const override;
    void BoundsChanged(uint32_t attributes, const HIRect& previous, const HIRect& current) override;

    void BindToContainer() override;
    HISize GetContentSize() const override { return {double(GetTotalColumnWidth()), GetContentHeight()}; }
    HIPoint GetScrollOrigin() const override { return origin_; }
    void ScrollTo(HIPoint origin, bool clamp = false) override;
    void ScrollToTop() override { ScrollTo({origin_.x, 0}); }
    void ScrollToBottom() override { ScrollTo({origin_.x, GetMaxOriginY()}); }
    void ConstrainScroll() override;
    void ScrollRowIntoView(int row, bool toTop = false) override;

    void SelectRow(int row, bool extend, bool notify) override;
    void DeselectAll(bool notify) override;
    void SetRowSelected(int row, bool selected) override;
    bool IsRowSelected(int row) const override;
    int CountSelectedRows() const override { return selectedCount_; }
    void AddRowDragFlavors(CDragTask& task, int row) override;

protected:
    explicit THugeMultiColumnTableView(platform::View& view) : TMultiColumnTableView(view) {}

private:
    double GetMaxOriginY() const { return std::max(GetContentHeight() - GetVisibleSize().height, 0.0); }
    int GetFirstVisibleRow() const;
    /// Moves the cells to the origin; only those that get another row are refreshed.
    void FollowOrigin();
    void PlaceCell(size_t position, bool refresh);
    void RowCountChanged();

    HIPoint origin_;
    int firstRow_ = 1;  // of the first cell
    std::vector<bool> selection_;
    int selectedCount_ = 0;
};
