// One clip in the list: its picture, its length after the cuts, and under the mouse a button that removes it.
#pragma once

#include "core/text/TCFString.h"
#include "ui/table/TMultiColumnTableViewCell.h"

class TKavelClipTableCell : public THugeMultiColumnTableViewCell {
    VIEW_CLASS(TKavelClipTableCell, "com.ostrev.Kavel.TKavelClipTableCell", "OsVk", "KaCC")
    explicit TKavelClipTableCell(platform::View& view) : THugeMultiColumnTableViewCell(view) {}

    void CellAttached() override;
    void Refresh() override;
    void SetThumbnail(const TCGImage& image);
    void DrawBackground(platform::Canvas& canvas) override;
    TCGImage CreateDragImage() const override;
    void MouseEntered(TCarbonEvent&, int32_t) override;
    void MouseExited(TCarbonEvent&, int32_t) override;
    TCFString GetAccessibilityTitle() const override;

private:
    CHIView Find(OSType signature) const { return GetView().FindSubview({signature}); }
    HIRect GetThumbnailRect() const;
};

CHIView MakeClipTableCell();

void FillVerticalGradient(platform::Canvas& canvas, const HIRect& rect, platform::Color top,
                          platform::Color bottom);
