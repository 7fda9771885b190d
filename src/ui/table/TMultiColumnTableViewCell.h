// A row of a multi-column table: for each column a triangle, a picture and a text, as its kind says.
// Subclasses supply them, or draw columns of their own kinds.
#pragma once

#include "core/text/TCFString.h"
#include "platform/ui/Theme.h"
#include "ui/skin/ValueTransitionTimers.h"
#include "ui/table/TMultiColumnTableView.h"
#include "ui/table/TTableViewCell.h"

class TMultiColumnTableViewCell : public TTableViewCell {
public:
    static constexpr Part kPartDisclosure = 5;

    virtual TCFString GetColumnText(OSType /*id*/) const { return {}; }
    virtual TCGImage GetColumnImage(OSType /*id*/) const { return {}; }
    virtual platform::Image GetColumnIcon(OSType /*id*/) const { return {}; }  // where there is no image
    virtual platform::ThemeFontID GetTextFont(OSType /*id*/) const { return platform::kThemeSystemFont; }
    virtual platform::Color GetTextColor(OSType id) const;
    virtual bool UsesPlainBackground() const { return false; }
    virtual platform::Color GetPlainBackgroundColor() const { return platform::kWhite; }
    /// Raises the text of cells that are at most 20 points high.
    void SetTextOffset(int points) { textOffset_ = points; }

    HIRect GetColumnRect(int position) const;  // without indent and triangle
    HIRect GetColumnTextRect(int position) const;
    int ColumnAtPoint(HIPoint point) const;
    virtual HIRect GetColumnContentRect(const HIRect& rect, int indent, const TTableColumn& column) const;
    virtual void DrawColumn(const platform::Region& dirty, platform::Canvas& canvas,
                            const TTableColumn& column);
    /// Answers the indent of the column's content.
    virtual int DrawDisclosure(platform::Canvas& canvas, const TTableColumn& column);
    void DrawBackgroundOutside(platform::Canvas& canvas, double left, double right);

    virtual OSStatus DoubleClickColumn(int position, TCarbonEvent& event);
    void BeginEditColumn(int position);
    void BeginEdit(OSType id, const HIRect& rect, const TCFString& text);
    /// GetRow and GetRowValue are those of the row that was edited, wherever that is by now.
    virtual void ColumnEditCommitted(const TCFString& /*text*/, OSType /*id*/) {}

    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    void DrawBackground(platform::Canvas& canvas) override;
    Part HitTest(HIPoint point) override;
    OSStatus ControlHit(Part part, Modifiers modifiers) override;
    void DraggedColumnChanged(const TTableColumn& column) override;
    OSStatus DoubleClick(TCarbonEvent& event) override;
    OSStatus BeginEditing() override;
    void EditCommitted(const TCFString& text) override { ColumnEditCommitted(text, editedColumn_); }
    void FinishEdit(InlineEditEnd end, const TCFString& text) override;
    TCFString GetAccessibilityTitle() const override;

protected:
    explicit TMultiColumnTableViewCell(platform::View& view);
    TMultiColumnTableView& GetColumnTable() const {
        return *TMultiColumnTableView::FromView(GetView().GetSuperview());
    }

private:
    bool ShowsActiveSelection() const;
    int GetIndent(const TTableColumn& column) const;
    HIRect GetDisclosureRect(const TTableColumn& column) const;  // empty without a triangle
    float GetRemainingTurn() const { return remainingTurn_; }
    void SetRemainingTurn(float turn);

    OSType editedColumn_ = 0;
    TableRowValue editedValue_ = nullptr;
    int textOffset_ = 3;
    std::vector<CHIView> hiddenForDrag_;
    float remainingTurn_ = 0;  // of the triangle: 1 just after a click, 0 at rest
    TBiquadraticValueTransitionTimer turnTimer_{this, &TMultiColumnTableViewCell::GetRemainingTurn,
                                                &TMultiColumnTableViewCell::SetRemainingTurn};
};

/// Its table keeps the selection.
class THugeMultiColumnTableViewCell : public TMultiColumnTableViewCell {
public:
    bool IsSelected() const override { return GetTableView()->IsRowSelected(GetRow()); }

protected:
    using TMultiColumnTableViewCell::TMultiColumnTableViewCell;
};
