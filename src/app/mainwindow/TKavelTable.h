// The list of the main window: a row for each group of items, and a well to drop films into while it is
// empty.
#pragma once

#include "app/mainwindow/TKavelTableCell.h"
#include "ui/table/THugeMultiColumnTableView.h"

/// What the list asks of its window.
class KavelTableOwner {
public:
    /// Before that row, or with -1 at the end.
    virtual OSStatus AddFiles(const std::vector<TFSSpec>& locations, int row, bool showsMessages) = 0;
    /// False while a run keeps its row in sight.
    virtual bool IsRevealingItem() const = 0;
    // While others of the run follow.
    virtual bool IsRowDone(int row) const = 0;
    virtual bool HasRowFailed(int row) const = 0;

protected:
    ~KavelTableOwner() = default;
};

class TKavelTable : public THugeMultiColumnTableView {
    VIEW_CLASS(TKavelTable, "com.ostrev.Kavel.TKavelTable", "OsVk", "KaVT")
    using Rows = std::vector<std::unique_ptr<KavelAssetGroup>>;

    explicit TKavelTable(platform::View& view);
    /// With its scroll view, filling the container. Rows and owner must outlive the views.
    static TKavelTable& CreateInScrollView(const CHIView& container, Rows& rows, KavelTableOwner& owner);

    KavelAssetGroup* GetGroup(int row) const { return static_cast<KavelAssetGroup*>(GetRowValue(row)); }
    TKavelTableCell* GetCell(int row) const { return static_cast<TKavelTableCell*>(CellForRow(row)); }
    double GetTotalDuration() const;
    /// After the rows' contents have changed; the selection stays.
    void RefreshRows() { RefreshCells(); }

    /// Locked rows show no controls and take no drops.
    void SetLocked(bool locked);
    bool IsLocked() const { return isLocked_; }
    bool IsRowDone(int row) const { return owner_->IsRowDone(row); }
    bool HasRowFailed(int row) const { return owner_->HasRowFailed(row); }
    void SetJoinMode(bool joins);
    bool IsJoinMode() const { return isJoinMode_; }
    void HideEditButtons();
    /// Shows the button for a camera, or for several, while the list is empty.
    void UpdateEmptyHints();

private:
    struct DraggedFiles {
        /// When each was changed: what was refused while it was being written may be a film by now.
        std::vector<std::pair<TFSSpec, double>> dates = {};
        bool areAccepted = false;
    };

    void FinishInitialize(TCarbonEvent& event) override;
    CHIView MakeCell(int) override { return TKavelTableCell::CreateFromNib(); }
    void UpdateAppearance() override;
    void ScrollTo(HIPoint origin, bool clamp) override;

    OSStatus Click(TCarbonEvent& event) override;
    OSStatus ProcessCommand(const HICommand& command) override;
    OSStatus ProcessRowCommand(OSType command, int row, const CHIView& control);
    /// The row, or all rows while the alternative key is down.
    std::vector<KavelAssetGroup*> GetAffectedGroups(int row) const;
    void PresetPopupChanged(int row, const CHIView& popup);
    std::optional<int32_t> AskForCustomPreset(int row);
    void WideSwitchChanged(int row, bool isWide);

    bool CanAcceptDrag(platform::Drag& drag) override;
    uint32_t GetDropTarget(platform::Drag& drag) override;
    void DeliverDrop(const CDropData& data) override;
    int GetDragImageTranslucency() const override { return kDragOpaque; }
    void DrawBackground(const platform::Region& dirty, platform::Canvas& canvas, const HIRect& rect) override;
    void DrawEmptyTable(const platform::Region&, platform::Canvas& canvas, const HIRect& rect) override;
    void DrawDropFeedback(const platform::Region& dirty, platform::Canvas& canvas) override;
    CHIView FindInWindow(OSType signature) const;

    KavelTableOwner* owner_ = nullptr;
    bool isLocked_ = false, isJoinMode_ = false;
    /// The last drag that was looked into: the question comes again for every row that the mouse crosses.
    DraggedFiles draggedFiles_;
};

/// Tells the person how many of these rows the video-sharing service would refuse, if any.
void WarnAboutUploadLimits(const std::vector<KavelAssetGroup*>& groups);
