// One row of the list. What it shows comes from the row's group.
#pragma once

#include "conversion/items/KavelAssetGroup.h"
#include "core/text/TCFString.h"
#include "preview/MainLayout.h"
#include "ui/table/TMultiColumnTableViewCell.h"

class TKavelTable;

class TKavelTableCell : public THugeMultiColumnTableViewCell {
    VIEW_CLASS(TKavelTableCell, "com.ostrev.Kavel.TKavelTableCell", "OsVk", "KaVC")
    explicit TKavelTableCell(platform::View& view) : THugeMultiColumnTableViewCell(view) {}
    static CHIView CreateFromNib();

    KavelAssetGroup* GetGroup() const { return static_cast<KavelAssetGroup*>(GetRowValue()); }
    CHIView GetPresetPopup() const { return Find(ids::kFormatPopup); }
    void Refresh() override;

    // During a run; they hold until the next Refresh.
    void SetThumbnail(const TCGImage& image);
    void SetProgress(int percent, bool isIndeterminate);
    void SetDescription(const TCFString& text);

    HIRect GetThumbnailGlobalRect() const;
    void HideEditButton() const { Find(ids::kEditButton).Hide(); }

private:
    CHIView Find(OSType signature, int32_t id = 0) const { return {GetView(), {signature, id}}; }
    TKavelTable& GetTable() const;
    /// In join mode only the first row has settings.
    bool IsPrimary() const;
    bool IsLocked() const;
    void ShowControls(const KavelAssetGroup& group);
    void LayoutThumbnail(HISize size);

    void CellAttached() override;
    void CellPlaced() override;
    void DrawBackground(platform::Canvas& canvas) override;
    TCGImage CreateDragImage() const override;
    TCFString GetAccessibilityTitle() const override;
    // Of the picture.
    void MouseEntered(TCarbonEvent&, int32_t) override;
    void MouseExited(TCarbonEvent&, int32_t) override;

    // The name is edited in its place.
    OSStatus DoubleClick(TCarbonEvent& event) override;
    OSStatus BeginEditing() override;
    void ColumnEditCommitted(const TCFString& text, OSType) override;

    HIRect pictureArea_;  // the thumbnail is fitted into it
};

/// The preview takes every source but a raw stream.
bool CanBeEdited(const KavelAssetGroup& group);
