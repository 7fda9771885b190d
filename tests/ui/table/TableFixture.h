// A window of 300 x 200 with a table of rows 20 high, and what the table sends up.
#pragma once

#include "support/TestTable.h"
#include "support/WidgetTest.h"

// Holds one table per test, in a scroll view in the window's content. The pointers are null until
// MakeTable has run.
class TableFixture : public WidgetTest {
protected:
    // Table and hooks are two views of the same object. fillCell is copied into it here, so a test
    // has to set it before this call; a later change would not reach the table.
    template <class Table>
    Table& MakeTable(int rows, uint32_t options = platform::ScrollView::kVertical) {
        const CHIView view = Table::Create();
        Table& made = *Table::FromHIView(view);
        table = &made;
        hooks = &made;
        made.fillCell = fillCell;
        PutInScrollView(content, view, options);
        made.AddColumn({FourCC("name"), TTableColumn::kText, 120, true, true, "Name", 80, true});
        storage = &FillTable(made, rows);
        // Writes each command down as its code and row, as in "TbV0:4 ", with row 0 where the
        // event carries none. Returning kEventNotHandled lets the command travel on to the
        // window's handlers.
        listener_ = {*content, {kEventCommandProcess}, [this](platform::Event& event) {
                         const OSType command = event.Get(kParamCommand).commandID;
                         if (command != kTableAppearanceUpdated && command != kTableFocusChanged)
                             heard += Spell(command) + ":" + std::to_string(event.Get(kParamTableRow)) + " ";
                         return kEventNotHandled;
                     }};
        return made;
    }

    /// In the window's content, while the table isn't scrolled.
    static HIPoint InRow(int row, double part = 0.5) { return {200, (row - 1 + part) * 20}; }
    // Empties the record as well, so the next call returns only what came since.
    std::string TakeHeard() { return std::exchange(heard, {}); }
    std::vector<int> GetSelection() const { return table->CollectSelectedRows(); }
    // Replaces the selection without a command being heard, which lets a test compare the record
    // with what its click alone has sent.
    void Select(const std::vector<int>& rows) {
        table->DeselectAll(false);
        for (const int row : rows) table->SelectRow(row, true, false);
    }

    TMultiColumnTableView* table = nullptr;
    EntryTableHooks* hooks = nullptr;
    EntryStorage* storage = nullptr;
    std::function<void(const CHIView&)> fillCell;
    std::string heard;

private:
    platform::EventHandler listener_;
};

/// The parameter says whether the table is the huge one.
class BothTables : public TableFixture, public testing::WithParamInterface<bool> {
protected:
    void Make(int rows) {
        if (GetParam())
            MakeTable<HugeEntryTable>(rows);
        else
            MakeTable<PlainEntryTable>(rows);
    }
};
