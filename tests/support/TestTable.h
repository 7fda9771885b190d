// A list of named entries in a table, plain or huge, as a window would build it.
#pragma once

#include "platform/ui/Controls.h"
#include "ui/table/THugeMultiColumnTableView.h"
#include "ui/table/TMultiColumnTableViewCell.h"

struct Entry {
    std::string name;
    bool isExpanded = false;
};

// Rows count from 1 and entries from 0, so each access shifts by one, and row 0 means that there
// is no such row. A row's value is the address of its entry. The entries are therefore held by
// pointer: their addresses stay the same when the vector grows or is reordered.
class EntryStorage : public TTableStorage {
public:
    using TTableStorage::TTableStorage;

    int CountRows() const override { return int(entries.size()); }
    TableRowValue GetRow(int row) const override { return entries.at(size_t(row - 1)).get(); }
    int IndexOfRow(TableRowValue value) const override {
        // Addresses are compared, not names, so two entries with the same name remain different
        // rows.
        const auto found = std::ranges::find(entries, value, &std::shared_ptr<Entry>::get);
        return found == entries.end() ? 0 : int(found - entries.begin()) + 1;
    }
    // The target row counts in the list without the moved entry, and so is its final place: in 1 2
    // 3 4, moving row 1 to 3 gives 2 3 1 4. The copied pointer keeps the entry alive while it is
    // out of the list.
    void MoveRow(int from, int to) override {
        const std::shared_ptr<Entry> entry = entries.at(size_t(from - 1));
        RemoveRow(from);
        entries.insert(entries.begin() + to - 1, entry);
    }
    void RemoveRow(int row) override { entries.erase(entries.begin() + row - 1); }
    // One more than the number of rows appends. The table isn't told, so a caller that changes a
    // storage in use has to see to that.
    void Insert(int row, const std::string& name) {
        entries.insert(entries.begin() + row - 1, std::make_shared<Entry>(Entry{name}));
    }
    std::string GetNames() const {
        std::string names;
        for (const auto& entry : entries) names += (names.empty() ? "" : " ") + entry->name;
        return names;
    }

    std::vector<std::shared_ptr<Entry>> entries;
};

/// Shows what it was last refreshed with, so that a stale cell gives itself away.
template <class Base>
class EntryCell : public Base {
    VIEW_CLASS(EntryCell, (std::is_same_v<Base, TMultiColumnTableViewCell> ? "test.Cell" : "test.HugeCell"),
               "test", "cell")
    explicit EntryCell(platform::View& view) : Base(view) {}

    Entry* GetEntry() const { return static_cast<Entry*>(this->GetRowValue()); }
    // The name is copied rather than read when drawing. A cell that isn't refreshed after its row
    // or entry changed goes on showing the old name.
    void Refresh() override { shown_ = GetEntry() ? GetEntry()->name : ""; }
    TCFString GetColumnText(OSType id) const override { return id == FourCC("name") ? shown_ : ""; }
    // Only the entry is changed here, not the shown copy. The new name appears when the notice
    // leads to a refresh. The cell must have a row.
    void ColumnEditCommitted(const TCFString& text, OSType) override {
        GetEntry()->name = text.GetUTF8CString();
        this->GetTableView()->GetStorage()->NotifyRowChanged(this->GetRow());
    }

private:
    std::string shown_;
};

/// What tests may change of either kind of table.
struct EntryTableHooks {
    // This runs on each new cell before the table gets it, so it must be set before the first
    // cells are made.
    std::function<void(const CHIView&)> fillCell;
    // Typed text is only recorded here and selects nothing.
    std::vector<std::string> typed;
    bool isOutline = false;
    // Counts cells made, not rows shown, so a test can tell whether cells are reused.
    int cellsMade = 0;
};

template <class Base, class CellBase>
class EntryTable : public Base, public EntryTableHooks {
    VIEW_CLASS(EntryTable, (std::is_same_v<Base, TMultiColumnTableView> ? "test.Table" : "test.HugeTable"),
               "test", "tabl")
    explicit EntryTable(platform::View& view) : Base(view) {
        // The base is a template parameter, so its members are found only through "this".
        this->usesTypeSelect = this->clicksThroughSubviews = true;
        this->insertionLineColor = {255, 0, 0};
        this->SetAcceptedFlavors({kFlavorTableRow, platform::kFlavorFile});
    }

    CHIView MakeCell(int) override {
        ++cellsMade;
        const CHIView cell = EntryCell<CellBase>::Create({0, 0, 300, double(this->GetRowHeight())});
        if (fillCell) fillCell(cell);
        return cell;
    }
    bool CanDeleteSelection() const override { return true; }
    void DeleteSelection() override {
        // The selection tells which rows to delete, so it is cleared only afterwards, and the
        // reload comes last.
        this->DeleteSelectedRows();
        this->DeselectAll(false);
        this->Reload();
    }
    void TypeSelect(const TCFString& text) override { typed.push_back(text.GetUTF8CString()); }
    bool RowHasDisclosure(int) const override { return isOutline; }
    bool IsRowExpanded(int row) const override {
        return static_cast<Entry*>(this->GetRowValue(row))->isExpanded;
    }
    void DisclosureClicked(int row, Modifiers modifiers) override {
        // The entry flips before the base handles the click, so IsRowExpanded already gives the
        // new state there.
        static_cast<Entry*>(this->GetRowValue(row))->isExpanded ^= true;
        Base::DisclosureClicked(row, modifiers);
    }
};

using PlainEntryTable = EntryTable<TMultiColumnTableView, TMultiColumnTableViewCell>;
using HugeEntryTable = EntryTable<THugeMultiColumnTableView, THugeMultiColumnTableViewCell>;

/// Fills the holder with a scroll view around the content.
inline CHIView PutInScrollView(const CHIView& holder, const CHIView& content,
                               uint32_t options = platform::ScrollView::kVertical) {
    // The content goes into the container and that into the scroll view, which fills the holder
    // now and follows its size later. Binding comes last, when the content has its place in the
    // container. The content must be a TScrollingView.
    const CHIView scrollView = platform::ScrollView::Create(options, true),
                  container = CreateScrollContainerView();
    scrollView->As<platform::ScrollView>()->SetAutoHidesScrollBars(true);
    scrollView.SetFrame(holder.GetBounds());
    scrollView->SetAnchors(platform::kAnchorAll);
    holder.AddSubview(scrollView);
    scrollView.AddSubview(container);
    container.AddSubview(content);
    content.FillSuperview(true, false);
    TScrollingView::FromHIView(content)->BindToContainer();
    return scrollView;
}

/// Gives the table a storage whose entries are called 1, 2, 3 and so on.
inline EntryStorage& FillTable(TTableView& table, int count) {
    auto storage = std::make_unique<EntryStorage>(&table);
    // The reference is taken before the pointer is moved away. It stays valid for as long as the
    // table keeps this storage.
    EntryStorage& filled = *storage;
    // All entries are in before the table gets the storage, so it needs no notices about them. A
    // count of 0 gives an empty table.
    for (int row = 1; row <= count; ++row) filled.Insert(row, std::to_string(row));
    table.SetStorage(std::move(storage));
    return filled;
}
