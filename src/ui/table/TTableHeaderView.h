// The titles above a multi-column table. A click sorts, dragging a border resizes, dragging a title reorders.
// Its parts are the positions of the columns.
//
// Keys: the arrows choose a title, with Shift resize its column, with Ctrl+Shift move it; Space sorts.
#pragma once

#include "core/text/TCFString.h"
#include "ui/skin/T6Picture.h"

class TMultiColumnTableView;
struct TTableColumn;

class TTableHeaderView : public TContainerView {
    VIEW_CLASS(TTableHeaderView, "com.quilo.hif.TTableHeaderView", "QuLo", "TThv")
    explicit TTableHeaderView(platform::View& view);

    void SetTableView(TMultiColumnTableView* table);
    void ColumnsChanged();
    /// Shifts the header to the left with the table's columns; its right edge stays.
    void SetScrollOffset(double offset);
    void FixFirstColumn() { isFirstColumnFixed_ = true; }

    void FillBackground(platform::Canvas& canvas) const {
        canvas.FillRect(Bounds(), platform::Color::FromFloats(0.3, 0.5, 0.5));
    }
    HIRect GetTitleRect(const TTableColumn& column) const;
    /// Empty for a column that can't be resized.
    HIRect GetResizeHandleRect(const TTableColumn& column) const;
    /// Keeps the picture of a dragged column within 24 points of the header's ends.
    double ConstrainDragWindowX(double x, double width) const;

    void FinishInitialize(TCarbonEvent& event) override;
    void BoundsChanged(uint32_t, const HIRect&, const HIRect&) override { UpdateTrackingRegions(); }
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    Part HitTest(HIPoint point) override;
    OSStatus ControlHit(Part part, Modifiers modifiers) override;
    OSStatus Track(TCarbonEvent& event, Part& hit) override;
    OSStatus SetFocusPart(Part desired, Part& taken) override;
    OSStatus TextInput(TCarbonEvent& event) override;
    void MouseEntered(TCarbonEvent& event, int32_t reference) override;
    void MouseExited(TCarbonEvent& event, int32_t reference) override;
    void AdjustTrackingRegion(platform::Region& region, int32_t reference) override;
    platform::Role GetAccessibilityRole() const override { return platform::Role::kGroup; }
    TCFString GetAccessibilityTitle() const override { return table_ ? table_->Describe().name : ""; }
    int CountAccessibleChildren() const override { return int(GetColumns().size()); }
    platform::Accessible GetAccessibleChild(int index) override;

private:
    /// Null without one, and once it has left its scroll view.
    TMultiColumnTableView* GetTable() const;
    std::vector<TTableColumn> GetColumns() const;
    bool IsLast(const TTableColumn& column) const;
    /// Without sideways scrolling the columns share the width: the last one then grows to the left.
    bool SharesWidth() const;
    HIRect GetButtonRect(const TTableColumn& column) const;
    void DrawTitle(platform::Canvas& canvas, const TTableColumn& column, int position) const;
    void UpdateTrackingRegions();

    bool CanMove(const TTableColumn& column) const;
    void MoveColumnToward(double x);
    void TrackColumnDrag(const TCarbonEvent& event, const TTableColumn& column);
    CHIView CreateColumnDragWindow(const TTableColumn& column) const;
    std::optional<TTableColumn> FindResizePartner(const TTableColumn& column) const;
    /// From the widths in these records, as far as the limits of both allow.
    void ResizeColumn(const TTableColumn& column, const std::optional<TTableColumn>& partner, int change);
    bool TrackColumnResize(const TCarbonEvent& event, const TTableColumn& column);
    void HandleArrowKey(const TTableColumn& column, int step, Modifiers modifiers);

    CHIView table_;
    int focusedPosition_ = 1;
    bool isFirstColumnFixed_ = false;
};

/// The picture of a column that follows the mouse, with lines at its sides and its bottom.
class TTableColumnDragImage : public T6Picture {
    VIEW_CLASS(TTableColumnDragImage, "com.ostrev.TTableColumnDragImage", "OsVk", "TTcd")
    explicit TTableColumnDragImage(platform::View& view) : T6Picture(view) {}
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
};
