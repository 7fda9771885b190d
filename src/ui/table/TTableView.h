// A list of rows in a scroll container. Each row is a subview, a TTableViewCell, which takes its value from
// the table's storage. Rows count from 1; 0 is no row.
//
// Keys: the arrows select (with Shift further, with Alt the first or last row, with Ctrl+Shift they move the
// selected rows as a drag would); Home, End and the page keys scroll; Escape deselects; F2 edits; Tab
// goes on to the controls of the selected rows.
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/TScrollingView.h"
#include "ui/table/TTableStorage.h"

class CDragTask;
class TTableViewCell;

// What a table sends up as commands, with kParamTableView and, where they are about one row, kParamTableRow.
constexpr OSType kTableSelectionChanged = FourCC("TbV0");
constexpr OSType kTableRowDoubleClicked = FourCC("TbV1");
constexpr OSType kTableAppearanceUpdated = FourCC("TbV2");
constexpr OSType kTableRowsReordered = FourCC("TbV3");
constexpr OSType kTableFocusChanged = FourCC("TbV4");
constexpr platform::Key<TTableView*> kParamTableView{FourCC("TbVA")};
constexpr platform::Key<int> kParamTableRow{FourCC("TbVB")};

/// The signature of a cell's id, whose number is its row; and the flavor of a dragged row.
constexpr OSType kTableCellSignature = FourCC("C3LL");
constexpr OSType kFlavorTableRow = kTableCellSignature;

class TTableView : public TScrollingView {
public:
    enum SelectionMode { kNoSelection = 0, kSingleRow = 1, kSeveralRows = 2 };
    enum : Part { kPartTable = 172, kPartBesideTable = 173 };
    enum DragTranslucency { kDragTranslucent = 0, kDragOpaque = 3 };

    static TTableView* FromView(const CHIView& view, bool mustExist = true) {
        return ViewObject<TTableView>(view, mustExist);
    }

    // Rows and cells (TTableView.cpp).
    void SetStorage(std::unique_ptr<TTableStorage> storage);
    void SetStorage(TTableStorage* storage);  // stays the caller's
    TTableStorage* GetStorage() const { return storage_; }
    int CountRows() const { return storage_ ? storage_->CountRows() : 0; }
    TableRowValue GetRowValue(int row) const;  // null outside the rows
    /// A new cell, as high as the row is to be.
    virtual CHIView MakeCell(int row) = 0;
    virtual void Reload();
    virtual void RowChanged(int row);
    // Both after the storage has changed.
    virtual void RemoveRowCell(int row, int lastRow);
    virtual void InsertRowCell(int row);
    void RemoveAllCells(bool update);
    void CreateAllCells(bool update);
    virtual void CreateRowCell(int row);
    virtual void SizeToRows();
    virtual void UpdateAppearance();
    virtual TTableViewCell* CellForRow(int row) const;  // null when the row has none
    std::vector<TTableViewCell*> GetCells() const;      // in the order of their rows
    TTableViewCell* FirstCell() const { return NextCell(nullptr); }
    TTableViewCell* NextCell(const TTableViewCell* cell) const;
    bool IsCellVisible(const TTableViewCell& cell) const;
    void SendNotification(OSType message, int row = 0);

    // Scrolling.
    virtual void ScrollRowIntoView(int row, bool toTop = false);
    void ScrollSelectionIntoView() { ScrollRowIntoView(FirstSelectedRow()); }
    /// The further the point lies above or below the visible part, the further it scrolls.
    void ScrollTowardsPoint(HIPoint global, double factor);
    double GetScrollBarWidth() const;
    HISize GetVisibleSize() const;

    // Looks.
    bool UsesAlternatingRows() const { return usesAlternatingRows_; }
    void SetAlternatingRows(bool alternates);
    bool ErasesBackground() const { return erasesBackground_; }
    void SetErasesBackground(bool erases);
    bool DimsSelectionWithoutFocus() const { return dimsSelectionWithoutFocus; }
    void DrawBackground(const platform::Region& dirty, platform::Canvas& canvas, const HIRect& rect) override;
    virtual void EraseBackground(const platform::Region& dirty, platform::Canvas& canvas, const HIRect& rect);
    virtual void DrawEmptyTable(const platform::Region&, platform::Canvas&, const HIRect&) {}

    // The selection and the keyboard (TTableViewSelection.cpp).
    SelectionMode GetSelectionMode() const { return selectionMode_; }
    void SetSelectionMode(SelectionMode mode);
    bool AllowsEmptySelection() const { return allowsEmptySelection_; }
    void SetAllowsEmptySelection(bool allows) { allowsEmptySelection_ = allows; }
    void SetFocusable(bool focusable);
    virtual void SelectRow(int row, bool extend, bool notify);
    void SelectRows(int first, int count, bool extend);
    void SelectAll(bool extend) { SelectRows(1, CountRows(), extend); }
    void DeselectRow(int row, bool notify);
    virtual void DeselectAll(bool notify);
    void MoveSelection(int delta);
    void ExtendSelection(int delta);
    /// Outside the selection it grows to the row; inside, its nearer end moves there.
    void ExtendSelectionTo(int row);
    virtual bool IsRowSelected(int row) const;
    virtual int CountSelectedRows() const { return int(CollectSelectedRows().size()); }
    int FirstSelectedRow() const { return NextSelectedRow(0); }
    int LastSelectedRow() const;
    int NextSelectedRow(int afterRow) const;
    std::vector<int> CollectSelectedRows() const;
    // These four see only the rows that have a cell.
    bool HasSelection() const { return FirstSelectedCell() != nullptr; }
    TTableViewCell* FirstSelectedCell() const;
    TTableViewCell* LastSelectedCell() const;
    std::vector<int> GetSelectedRows() const;

    virtual bool CanDeleteSelection() const { return false; }
    virtual void DeleteSelection() {}
    /// All that was typed without a pause.
    virtual void TypeSelect(const TCFString&) {}

    // Outlines.
    virtual bool RowHasDisclosure(int /*row*/) const { return false; }
    virtual int GetRowLevel(int /*row*/) const { return 0; }
    virtual bool IsRowExpanded(int /*row*/) const { return false; }
    virtual void DisclosureClicked(int /*row*/, Modifiers) {}
    /// True once after the row's triangle was clicked.
    virtual bool TakeDisclosureAnimation(int /*row*/) { return false; }

    // The mouse, and dragging rows (TTableViewMouse.cpp).
    void SetDragEnabled(bool enabled) { isDragEnabled_ = enabled; }
    /// Null where a control of the cell takes the click.
    TTableViewCell* CellAtPoint(HIPoint point) const;
    virtual OSStatus DoubleClickRow(int row, TCarbonEvent& event);
    virtual OSStatus ClickEmptyArea(TCarbonEvent& event);
    /// Waits for the mouse: it drags the selected rows, or comes up and leaves this row selected alone.
    virtual OSStatus HandleClick(int row, TCarbonEvent& event);
    virtual OSStatus WillDragRows(int /*row*/, TCarbonEvent&) { return kErrNotHandled; }
    virtual uint32_t GetDragItemReference(const TTableViewCell& cell) const;
    virtual platform::Region GetCellDragRegion(const TTableViewCell& cell) const;
    virtual void AddDragFlavors(CDragTask& task);
    virtual void AddRowDragFlavors(CDragTask& task, int row);
    virtual void AddDragOutlines(CDragTask& task);
    virtual void SetDragImage(CDragTask& task, HIPoint globalMouse);
    virtual int GetDragImageTranslucency() const { return kDragTranslucent; }
    /// The bytes of kFlavorTableRow for a row of this table.
    std::vector<uint8_t> MakeRowFlavor(int row) const;
    bool IsOwnRow(const platform::PasteboardItem& item) const;
    virtual bool DragEnterRow(platform::Drag& drag, int /*row*/) { return DragEnter(drag); }
    virtual bool DragWithinRow(platform::Drag& drag, int /*row*/) { return DragWithin(drag); }
    virtual bool DragLeaveRow(platform::Drag& drag, int /*row*/) { return DragLeave(drag); }
    virtual OSStatus DragReceiveRow(platform::Drag& drag, int /*row*/) { return ReceiveDrag(drag); }
    /// Before that row, or with CountRows() + 1 to the end; nothing when it touches the selection.
    void MoveSelectedRowsTo(int target);
    /// Gathers the rows, which ascend, before the target; answers where the first of them is then.
    virtual int ReorderRows(TTableStorage& storage, std::span<const int> rows, int target);
    /// From the storage only: the owner reloads the table.
    void DeleteSelectedRows();

    void FinishInitialize(TCarbonEvent& event) override;
    void BoundsChanged(uint32_t attributes, const HIRect& previous, const HIRect& current) override;
    Part HitTest(HIPoint point) override {
        return Bounds().Contains(point) ? Part(kPartTable) : Part(kPartNone);
    }
    OSStatus SetFocusPart(Part desired, Part& taken) override;
    OSStatus TextInput(TCarbonEvent& event) override;
    OSStatus ProcessCommand(const HICommand& command) override;
    OSStatus UpdateCommandStatus(const HICommand& command) override;
    OSStatus MouseDown(TCarbonEvent& event) override;
    OSStatus Click(TCarbonEvent& event) override;
    OSStatus ContextualMenuClick(TCarbonEvent& event) override;
    Part ContainerHitTest(HIPoint point) override;
    OSStatus ContainerTrack(TCarbonEvent& event, Part& hit) override;
    uint32_t GetDropTarget(platform::Drag& drag) override;
    void DrawDropTarget(const platform::Region& dirty, platform::Canvas& canvas,
                        uint32_t dropTarget) override;
    void DeliverDrop(const CDropData& data) override;
    platform::Role GetAccessibilityRole() const override { return platform::Role::kList; }

protected:
    explicit TTableView(platform::View& view);

    virtual void SetRowSelected(int row, bool selected);
    /// Makes the cell of a row and embeds it, hidden, at that position among the cells.
    TTableViewCell& EmbedNewCell(int row, size_t position);
    void RemoveCell(size_t position);
    /// Restacks a cell so that Tab and screen readers meet it in its place among the others.
    void StackCell(size_t position);
    /// Before the view goes or shows another row: the table takes the focus back from a control in it.
    void TakeFocusFrom(const CHIView& view);
    void RefreshCells();
    /// An open edit in one of the cells is committed.
    void EndEditing();

    std::vector<CHIView> cells;  // in the order of their rows
    bool usesTypeSelect = false, dimsSelectionWithoutFocus = false;
    bool handlesClicks = true;           // else clicks on a cell's subviews are left alone
    bool clicksThroughSubviews = false;  // a click on a cell's texts and pictures counts for the row
    platform::Color insertionLineColor = platform::kBlack;

private:
    void RenumberCellsFrom(size_t position);
    void HandleArrowKey(int delta, Modifiers modifiers);
    OSStatus HandleRowKey(char32_t key, Modifiers modifiers);
    void AddToTypeSelect(const TCarbonEvent& event);
    void DropSelectionBeside(int delta);
    /// Scrolls to the row that the keyboard has reached, and has screen readers read it.
    void RevealRow(int row);
    OSStatus ClickRow(int row, TCarbonEvent& event);
    void DragSelectedRows(const TCarbonEvent& event);
    void TakeFocus();
    /// After a notification or a nested loop: the window may have closed, and the rows may have changed.
    bool HasRowStill(int row) const { return GetOwner() && row <= CountRows(); }

    TTableStorage* storage_ = nullptr;
    std::unique_ptr<TTableStorage> ownedStorage_;
    SelectionMode selectionMode_ = kSeveralRows;
    int activeEnd_ = 0;  // the moving end of a selection that Shift and the arrows extend
    TCFString typedText_;
    double lastTypingTime_ = 0;
    bool isChangingRow_ = false, usesAlternatingRows_ = true, erasesBackground_ = true;
    bool isDragEnabled_ = true, isFocusable_ = true, allowsEmptySelection_ = true;
};

double GetThemeScrollBarWidth(bool small);
/// White, every other row light gray, or the color of the selection.
void DrawTableRowBackground(platform::Canvas& canvas, const HIRect& rect, bool selected, int row, bool active,
                            bool alternating);
