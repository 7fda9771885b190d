// The clips of a row, listed beside the preview's picture: one is chosen, and they can be put in another
// order.
#pragma once

#include "ui/table/THugeMultiColumnTableView.h"

class KavelAssetGroup;

/// The group outlives it. Removing a row deletes its item.
class TTableStorageAssetGroup : public TTableStorage {
public:
    TTableStorageAssetGroup(TTableView* table, KavelAssetGroup& group)
        : TTableStorage(table), group_(group) {}

    int CountRows() const override;
    int IndexOfRow(TableRowValue value) const override;
    TableRowValue GetRow(int row) const override;
    void MoveRow(int from, int to) override;
    void RemoveRow(int row) override;

private:
    KavelAssetGroup& group_;
};

class TKavelClipTable : public THugeMultiColumnTableView, public LListener {
    VIEW_CLASS(TKavelClipTable, "com.ostrev.Kavel.TKavelClipTable", "OsVk", "KaCT")
    explicit TKavelClipTable(platform::View& view);

    /// A locked table takes no drops.
    void SetLocked(bool locked) { isLocked_ = locked; }
    bool IsLocked() const { return isLocked_; }

    void FinishInitialize(TCarbonEvent& event) override;
    CHIView MakeCell(int row) override;
    bool CanAcceptDrag(platform::Drag& drag) override;
    void DrawBackground(const platform::Region& dirty, platform::Canvas& canvas, const HIRect& rect) override;
    OSStatus HandleClick(int row, TCarbonEvent& event) override;
    int GetDragImageTranslucency() const override { return kDragOpaque; }

private:
    /// An item's picture has been made.
    void HandleMessage(int32_t message, void* item) override;

    bool isLocked_ = false;
};

/// Fills the area with a scroll view that lists the group's items, the first one selected.
TKavelClipTable& CreateClipListScrollView(const CHIView& area, KavelAssetGroup& group);
