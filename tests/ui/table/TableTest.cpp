/*
 * Drives the plain and the huge table with keys, clicks, drags, edits and scrolling, and compares
 * storage, selection, cells and painted pixels with what is expected. Rows start out named by
 * their numbers from 1, so the list of names shows at once what has moved or gone. The BothTables
 * tests run once for each kind of table; those of HugeTable look at how a few cells serve many
 * rows. A test sets fillCell if it needs it, then makes the table, then acts. Results of a drag
 * come through the main loop and are awaited. The last test needs no window.
 */
#include "TableFixture.h"
#include "core/LArray.h"
#include "platform/ui/Application.h"
#include "ui/table/CDragTask.h"

#include <random>

using namespace platform;
using Rows = std::vector<int>;

INSTANTIATE_TEST_SUITE_P(Table, BothTables, testing::Bool(),
                         [](auto info) { return info.param ? "Huge" : "Plain"; });

// Carries out the same random steps on a vector and on the table, and after each step compares the
// count, order, selection and scroll position, and the cells in sight.
TEST_P(BothTables, ARandomRunAgreesWithAPlainVector) {
    struct Row {
        std::string name;
        bool isSelected = false;
    };
    std::vector<Row> model;
    for (int i = 1; i <= 40; ++i) model.push_back({std::to_string(i)});
    Make(40);
    // The fixed seed makes a failure repeatable; the step and action in the trace lead back to it.
    std::mt19937 random(7);
    const auto pick = [&](size_t count) { return int(random() % count) + 1; };
    // Rows count from 1. The row after the last gives end(), which is a valid place to insert.
    const auto at = [&](int row) { return model.begin() + row - 1; };

    for (int step = 0; step < 3000; ++step) {
        // With fewer than three rows the step is an insertion, so the table fills up again and the
        // picks below have rows to choose from.
        const int action = model.size() < 3 ? 0 : int(random() % 12);
        const int row = pick(std::max<size_t>(model.size(), 1)), target = pick(model.size() + 1);
        SCOPED_TRACE(testing::Message() << "step " << step << ", action " << action << ", row " << row);
        if (action < 3) {
            model.insert(at(target), {"n" + std::to_string(step)});
            storage->Insert(target, at(target)->name);
            storage->NotifyRowInserted(target);
        } else if (action == 3) {
            model.erase(at(row));
            storage->RemoveRow(row);
            storage->NotifyRowRemoved(row);
        } else if (action == 4) {
            const int to = pick(model.size());
            // Only the name is copied, so the model expects a moved row to come back unselected.
            const Row moved{at(row)->name};
            model.erase(at(row));
            // The target counts places after the row was taken out: moving 2 to 4 in 1 2 3 4 5
            // gives 1 3 4 2 5.
            model.insert(at(to), moved);
            storage->MoveRow(row, to);
            storage->NotifyRowMoved(row, to);
        } else if (action < 8) {
            at(row)->isSelected ^= true;
            at(row)->isSelected ? table->SelectRow(row, true, true) : table->DeselectRow(row, true);
        } else if (action == 8) {
            // The gap may lie before the first row or after the last, where one neighbour does not
            // exist and counts as not selected.
            const auto isSelected = [&](int r) {
                return r >= 1 && r <= std::ssize(model) && at(r)->isSelected;
            };
            // A gap that touches a selected row is expected to change nothing. Otherwise the
            // selected rows gather around the gap in their old order: with 2 and 5 selected and
            // target 4, the part before it becomes 1 3 2 and the rest 5 4 6.
            if (!isSelected(target - 1) && !isSelected(target)) {
                std::stable_partition(model.begin(), at(target), std::not_fn(&Row::isSelected));
                std::stable_partition(at(target), model.end(), std::mem_fn(&Row::isSelected));
            }
            // Called in both cases, so the table has to find out by itself when to leave the rows
            // alone.
            table->MoveSelectedRowsTo(target);
        } else if (action == 9 && step % 3 == 0) {
            // Action 9 gets here only on every third step and otherwise falls through to the
            // scrolling below, which keeps the table from being emptied too often.
            std::erase_if(model, std::mem_fn(&Row::isSelected));
            table->DeleteSelection();
        } else if (action == 10) {
            table->ScrollRowIntoView(row);
            const HIRect place = table->GetView()->ConvertTo(content.Get(), table->CellForRow(row)->Frame());
            // A cell that equals its own intersection with the content lies wholly in sight.
            ASSERT_EQ(place.Intersected(content.GetBounds()), place);
        } else {
            // Scrolls by -80 to 80, which may pass either end; ConstrainScroll has to bring the
            // origin back within the limits checked below.
            table->ScrollTo(table->GetScrollOrigin() + HIPoint{0, double(pick(161) - 81)});
            table->ConstrainScroll();
        }

        ASSERT_EQ(table->CountRows(), std::ssize(model));
        const double origin = table->GetScrollOrigin().y;
        ASSERT_GE(origin, 0);
        ASSERT_LE(origin, std::max(20.0 * double(model.size()) - 200, 0.0));
        ASSERT_EQ(table->CountSelectedRows(), std::ranges::count_if(model, &Row::isSelected));
        for (int r = 1; r <= std::ssize(model); ++r) {
            ASSERT_EQ(storage->entries[size_t(r - 1)]->name, at(r)->name);
            ASSERT_EQ(table->IsRowSelected(r), at(r)->isSelected) << r;
            const double top = (r - 1) * 20 - origin;
            // Skips rows wholly above or below the 200 that are in sight. A row cut off at the top
            // stays in and is probed at height 0, where its visible part begins.
            if (top <= -20 || top >= 200) continue;
            // What a person sees at that height.
            const HIPoint point =
                content->ConvertTo(table->GetView().Get(), HIPoint{200, std::max(top, 0.0)});
            const TTableViewCell* const cell = table->CellAtPoint(point);
            ASSERT_TRUE(cell) << r;
            ASSERT_EQ(cell->GetAccessibilityTitle().GetUTF8CString(), at(r)->name);
            ASSERT_EQ(cell->GetRow(), r);
            ASSERT_EQ(cell->IsSelected(), at(r)->isSelected);
            ASSERT_EQ(cell->GetView()->ConvertTo(content.Get(), HIPoint()).y, top);
            // Tab and screen readers go from the rear to the front.
            if (const TTableViewCell* const next = table->NextCell(cell)) {
                ASSERT_EQ(cell->GetView().GetPreviousView(), next->GetView());
            }
        }
    }
}

TEST_P(BothTables, TheKeysSelectAndScroll) {
    Make(30);
    user::Type(kKeyTab);
    ASSERT_TRUE(table->GetView().HasFocus());
    // Thirty rows of 20 in a height of 200 scroll to 400 at most. Row 26 ends at 520, so bringing
    // it into sight gives 320. Three pages down stop at 400 and one page up returns to 200. With
    // Shift, two steps down and one up from 3 leave 3 and 4; a selection with a gap stays as it
    // is.
    const struct {
        Rows before;
        std::vector<std::pair<char32_t, Modifiers>> keys;
        Rows after;
        double origin;
    } cases[] = {
        {{}, {{kKeyDown, 0}}, {1}, 0},
        {{}, {{kKeyUp, 0}}, {30}, 400},
        {{2, 4}, {{kKeyDown, 0}}, {5}, 0},
        {{30}, {{kKeyDown, 0}}, {30}, 0},
        {{25}, {{kKeyDown, 0}}, {26}, 320},  // from a selection that is out of sight
        {{3}, {{kKeyDown, kShiftKey}, {kKeyDown, kShiftKey}, {kKeyUp, kShiftKey}}, {3, 4}, 0},
        {{2, 4}, {{kKeyDown, kShiftKey}}, {2, 4}, 0},
        {{3}, {{kKeyDown, kOptionKey}}, {30}, 400},
        {{3}, {{kKeyUp, kOptionKey | kShiftKey}}, {1, 2, 3}, 0},
        {{3}, {{kKeyEnd, 0}}, {3}, 400},
        {{3}, {{kKeyPageDown, 0}, {kKeyPageDown, 0}, {kKeyPageDown, 0}, {kKeyPageUp, 0}}, {3}, 200},
        {{3}, {{kKeyEnd, 0}, {kKeyHome, 0}}, {3}, 0},
        {{3, 29}, {{kKeyEscape, 0}}, {}, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        Select(test.before);
        // Comes after the selection, so a case can begin with its selected row out of sight, as 25
        // does.
        table->ScrollToTop();
        for (const auto& [key, modifiers] : test.keys) user::Type(key, modifiers);
        EXPECT_EQ(GetSelection(), test.after);
        EXPECT_EQ(table->GetScrollOrigin().y, test.origin);
        EXPECT_EQ(table->GetScrollView()->As<ScrollView>()->GetVerticalBar()->GetValue(), test.origin);
    }
    // Return ends the word, so c starts a new one instead of making "abc". The d with the command
    // key is not taken as typing.
    for (const char32_t key : {U'a', U'b', char32_t(kKeyReturn), U'c'}) user::Type(key);
    user::Type('d', kCommandKey);
    EXPECT_EQ(hooks->typed, (std::vector<std::string>{"a", "ab", "c"}));

    Select({3});
    table->SetSelectionMode(TTableView::kSingleRow);
    platform::ProcessCommand(kCommandSelectAll);
    EXPECT_EQ(GetSelection(), Rows{3});
    table->SetSelectionMode(TTableView::kSeveralRows);
    // Everything but row 2 is selected and deleted, including the rows that the huge table has no
    // cells for.
    platform::ProcessCommand(kCommandSelectAll);
    table->DeselectRow(2, false);
    user::Type(kKeyDelete);
    EXPECT_EQ(storage->GetNames(), "2") << "the rows without a cell went too";
}

TEST_P(BothTables, TheKeysMoveRowsAndOpenOutlines) {
    Make(4);
    hooks->isOutline = true;
    table->GetView().SetFocus();
    Select({2});
    // Two steps take row 2 to the end. The third has nowhere to go and must change nothing.
    for (int i = 0; i < 3; ++i) user::Type(kKeyDown, kCommandKey | kShiftKey);
    EXPECT_EQ(storage->GetNames(), "1 3 4 2");
    user::Type(kKeyUp, kCommandKey | kShiftKey);
    EXPECT_EQ(storage->GetNames(), "1 3 2 4");
    // The second Right meets a row that is already open and must leave it open. The click at 14
    // then hits the triangle at the left of the row and closes it.
    user::Type(kKeyRight);
    user::Type(kKeyRight);
    EXPECT_TRUE(table->IsRowExpanded(3));
    Click({14, InRow(3).y});
    EXPECT_FALSE(table->IsRowExpanded(3));
}

TEST_P(BothTables, ClicksSelect) {
    Make(9);
    // Row 0 in a command means that the selection was cleared first or is now empty. A Shift click
    // inside 3 to 7 moves the nearer end: 6 cuts the range to 3 to 6, while 5, equally far from
    // both, leaves 5 to 7. Row 10 is the empty space below the nine rows.
    const struct {
        Rows before;
        int row;
        Modifiers modifiers;
        Rows after;
        const char* heard;
    } cases[] = {
        {{2}, 4, 0, {4}, "TbV0:4 "},
        {{2, 3, 4}, 3, 0, {3}, "TbV0:0 TbV0:3 "},
        {{2}, 4, kCommandKey, {2, 4}, "TbV0:4 "},
        {{2}, 2, kCommandKey, {}, "TbV0:2 "},
        {{3, 4, 5, 6, 7}, 9, kShiftKey, {3, 4, 5, 6, 7, 8, 9}, "TbV0:0 TbV0:9 "},
        {{3, 4, 5, 6, 7}, 6, kShiftKey, {3, 4, 5, 6}, "TbV0:6 "},
        {{3, 4, 5, 6, 7}, 5, kShiftKey, {5, 6, 7}, "TbV0:5 "},
        {{3}, 10, 0, {}, "TbV0:0 "},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        Select(test.before);
        Click(InRow(test.row), test.modifiers);
        EXPECT_EQ(GetSelection(), test.after);
        EXPECT_EQ(TakeHeard(), test.heard);
    }
    user::DoubleClick(*content, HIPoint{110 + 100, InRow(2).y});
    EXPECT_EQ(TakeHeard(), "TbV0:2 TbV1:2 ");
    EXPECT_TRUE(table->GetView().HasFocus());

    // Now neither a command click on the only selected row nor a click below the rows may clear
    // the selection.
    table->SetAllowsEmptySelection(false);
    Click(InRow(2), kCommandKey);
    Click(InRow(10));
    EXPECT_EQ(GetSelection(), Rows{2});
    Select({2, 3, 4});
    table->SetSelectionMode(TTableView::kSingleRow);
    EXPECT_EQ(GetSelection(), Rows{2});
    Click(InRow(5), kCommandKey);
    EXPECT_EQ(GetSelection(), Rows{5});
}

TEST_P(BothTables, AControlKeepsItsClickAndMayRemoveItsOwnRow) {
    // The button lies at 240 to 280 and the text at 180 to 220. InRow points at 200, so an
    // ordinary click goes through the text and must still select the row, although the text has a
    // command of its own.
    fillCell = [](const CHIView& cell) {
        const CHIView button = Button::Create({240, 0, 40, 20}, "x");
        button->SetCommandID(FourCC("KiLL"));
        cell.AddSubview(button);
        const CHIView text = StaticText::Create({180, 0, 40, 20}, "text");
        text->SetCommandID(FourCC("Text"));
        cell.AddSubview(text);
    };
    Make(3);
    const EventHandler remover(*window, {kEventCommandProcess}, [&](Event& event) {
        const Command command = event.Get(kParamCommand);
        if (command.commandID != FourCC("KiLL")) return kEventNotHandled;
        // The button's superview is its cell, and the cell's ID is the number of its row.
        storage->RemoveRow(command.view->GetSuperview()->GetID().id);
        // Takes away the cell and its button while the button's click is still being handled, and
        // runs the main loop on top of that. The click must finish without relying on either.
        table->RemoveAllCells(false);
        table->Reload();
        RunMainLoopSlice(0);
        return kEventHandled;
    });
    Click(InRow(2));
    EXPECT_EQ(TakeHeard(), "TbV0:2 ");
    Click({260, InRow(3).y});
    // The fixture listens on the content, which the command passes before the window, so it is
    // heard although the window handles it. It carries no row, hence the 0.
    EXPECT_EQ(TakeHeard(), "KiLL:0 ");
    EXPECT_EQ(storage->GetNames(), "1 2");
}

TEST_P(BothTables, DraggedRowsShowWhereTheyGoAndGatherThere) {
    Make(6);
    Select({2, 5});
    // The mouse stops at 56 in row 3. The nearest gap is below that row, so the red line is at 60.
    Drag(InRow(5), InRow(3, 0.8), [&] {
        ASSERT_TRUE(
            WaitUntil([&] { return !FindColor(table->GetView()->CreateSnapshot(), kRed).IsEmpty(); }));
        EXPECT_EQ(FindColor(table->GetView()->CreateSnapshot(), kRed), (Rect{0, 60, 300, 2}));
        // The picture of the rows keeps its distance from the mouse: row 2 has left the window, row 5 is
        // at 46.
        const Color selection = GetThemeColor(ThemeColor::kSelectionEdge, Appearance::kPaper);
        const Color over = ColorAt(window->GetRootView().CreateSnapshot(), 280, 50);
        // At 280, 50 the picture of row 5 covers the table. A red between the two limits shows
        // that it is translucent.
        EXPECT_TRUE(over.red > selection.red && over.red < 200) << testing::PrintToString(over);
        // The rows stay in place until the drop.
        EXPECT_EQ(storage->GetNames(), "1 2 3 4 5 6");
    });
    ASSERT_TRUE(WaitUntil([&] { return !heard.empty(); }));
    // Rows 2 and 5 were apart; dropped before 4 they stand together in their old order, as rows 3
    // and 4.
    EXPECT_EQ(storage->GetNames(), "1 3 2 5 4 6");
    EXPECT_EQ(GetSelection(), (Rows{3, 4}));
    EXPECT_EQ(TakeHeard(), "TbV0:0 TbV0:0 TbV3:0 TbV0:0 ");

    // Below the last row counts as the end of the list. Row 3 is part of the selection, so 2 and 5
    // travel together.
    Drag(InRow(3), InRow(8));
    EXPECT_TRUE(WaitUntil([&] { return storage->GetNames() == "1 3 4 6 2 5"; })) << storage->GetNames();
    EXPECT_TRUE(FindColor(table->GetView()->CreateSnapshot(), kRed).IsEmpty());
}

TEST_P(BothTables, AFrameWelcomesFilesWhereverTheyAre) {
    Make(3);
    table->SetAcceptsAnyDrag(true);
    // Looks at the left edge at 150, below the three rows, which end at 60. Only a frame around
    // the whole view darkens that point.
    const auto hasFrame = [&] { return ColorAt(window->GetRootView().CreateSnapshot(), 1, 150).red < 60; };
    for (const HIPoint point : {InRow(2), InRow(8)})
        user::DropFiles(*content, {"/a"}, point, [&] { EXPECT_TRUE(hasFrame()) << point.y; });
    EXPECT_FALSE(hasFrame());
}

TEST_P(BothTables, RowsAndTheWindowMayGoWhileTheMouseIsDown) {
    Make(6);
    Drag(InRow(5), InRow(1), [&] {
        // The dragged row 5 no longer exists when the mouse comes up, so the drop must not move or
        // bring back anything.
        storage->entries.resize(1);
        storage->NotifyReload();
    });
    RunMainLoopSlice(0.05);
    EXPECT_EQ(storage->GetNames(), "1");
    Drag(InRow(1), InRow(4), [&] { CloseWindow(); });
    RunMainLoopSlice(0.05);
}

TEST_P(BothTables, AnEditReachesTheRowThatItBeganIn) {
    Make(30);
    // Selects the row, opens its name with F2 and types one letter, which replaces the name. The
    // edit stays open; how it ends is up to the caller.
    const auto edit = [&](int row, char32_t letter) {
        Select({row});
        table->GetView().SetFocus();
        user::Type(kKeyF1 + 1);
        ASSERT_TRUE(IsInlineEditInside(table->CellForRow(row)->GetView()));
        user::Type(letter);
    };
    // The first six names, as long as each is a single character: six letters and five spaces.
    const auto names = [&] { return storage->GetNames().substr(0, 11); };
    edit(1, 'x');
    user::Type(kKeyEscape);
    EXPECT_EQ(GetSelection(), Rows{1}) << "Escape went no further";
    edit(2, 'a');
    user::Type(kKeyReturn);
    EXPECT_TRUE(table->GetView().HasFocus());
    EXPECT_EQ(names(), "1 a 3 4 5 6");

    user::DoubleClick(*content, HIPoint{60, InRow(3).y});
    user::Type('b');
    Click(InRow(5));
    EXPECT_EQ(GetSelection(), Rows{5}) << "the click that commits still acts";
    // Row 4 scrolls out of sight with its edit open. Beginning the next edit must still write c to
    // row 4 and not to whichever row its cell shows by then.
    edit(4, 'c');
    table->ScrollTo({0, 300});
    edit(5, 'd');
    // Row 5 becomes row 4 while it is edited. Return must write d to the entry where the edit
    // began, not to the one that is fifth now.
    storage->RemoveRow(1);
    storage->NotifyRowRemoved(1);
    user::Type(kKeyReturn);
    EXPECT_EQ(names(), "a b c d 6 7");

    edit(5, 'e');
    // Here the edited row itself goes. The edit closes, and e must not land in the row that moves
    // up into its place.
    storage->RemoveRow(5);
    storage->NotifyRowRemoved(5);
    EXPECT_FALSE(IsInlineEditInside(content));
    EXPECT_EQ(names(), "a b c d 7 8");
    edit(1, 'f');
    // Holds the entry beyond the window. A count of 1 after closing shows that nothing else does,
    // and ending the edit then must leave the name as it was.
    const std::shared_ptr<Entry> edited = storage->entries.front();
    CloseWindow();
    EXPECT_EQ(edited.use_count(), 1) << "the open edit keeps no table alive";
    EndInlineEdit(kEditReturn);
    EXPECT_EQ(edited->name, "a");
}

TEST_P(BothTables, AnOpenEditOutlivesAReloadOrAMoveOfItsRow) {
    Make(4);
    const auto edit = [&](int row, char32_t letter) {
        table->CellForRow(row)->BeginEditing();
        user::Type(letter);
    };
    // Reads the cells and not the storage, so a cell left with an old row number or name shows up.
    const auto getShown = [&] {
        std::string shown;
        for (const TTableViewCell* cell : table->GetCells())
            shown +=
                std::to_string(cell->GetRow()) + ":" + cell->GetAccessibilityTitle().GetUTF8CString() + " ";
        return shown;
    };
    edit(2, 'a');
    // Only a reload is announced, not the insertion. The edit of 2 has to follow its entry to row
    // 3 by itself.
    storage->Insert(1, "0");
    storage->NotifyReload();
    EXPECT_EQ(getShown(), "1:0 2:1 3:a 4:3 5:4 ");
    edit(1, 'b');
    storage->MoveRow(1, 4);
    storage->NotifyRowMoved(1, 4);
    EXPECT_EQ(getShown(), "1:1 2:a 3:3 4:b 5:4 ");
}

TEST_P(BothTables, ScrollsFasterTheFurtherAPointLiesOutside) {
    Make(30);
    // The rows are 20 high, and ten of them are in sight.
    for (const auto& [y, top] :
         {std::pair{100.0, 0}, {250.0, 40}, {900.0, 160}, {-25.0, 140}, {-900.0, 20}, {-900.0, 0}}) {
        table->ScrollTowardsPoint(content->ConvertToGlobal({50, y}), 1);
        EXPECT_EQ(table->GetScrollOrigin().y, top) << y;
    }
}

using HugeTable = TableFixture;

TEST_F(HugeTable, TenThousandRowsKeepOnlyTheVisibleCells) {
    MakeTable<HugeEntryTable>(10000);
    // Ten rows fill the height of 200, and one more cell covers the row that is partly in sight
    // while scrolling.
    EXPECT_EQ(table->GetCells().size(), 11u);
    const int cellsMade = hooks->cellsMade;
    user::Wheel(*content, -2);
    const double notches = table->GetScrollOrigin().y;
    EXPECT_GT(notches, 0);
    user::Wheel(*content, 1);
    EXPECT_EQ(table->GetScrollOrigin().y, notches / 2);
    // Runs through the whole height of 200000 in steps that do not fall on row edges. The count of
    // cells made, compared below, must not grow.
    for (int y = 0; y < 200000; y += 997) table->ScrollTo({0, double(y)});
    // Far beyond the end, so the origin is held at 199800, where row 9991 is on top.
    table->ScrollTo({0, 500000}, true);
    EXPECT_EQ(table->FirstCell()->GetAccessibilityTitle(), "9991");
    // At the very end the eleventh cell stands for row 10001. There is no such row, so it is
    // hidden.
    EXPECT_FALSE(table->CellForRow(10001)->IsVisible());
    EXPECT_EQ(hooks->cellsMade, cellsMade);

    Select({3, 50});
    EXPECT_FALSE(table->HasSelection());
    EXPECT_EQ(table->LastSelectedRow(), 50);
    table->GetScrollView().OffsetFrameEdges(0, 0, 100, 0);
    // A height of 300 needs 15 cells and the spare one. The end stays at the bottom, so 15 rows
    // back from 10000 makes 9986 the first.
    EXPECT_EQ(table->GetCells().size(), 16u);
    EXPECT_EQ(table->FirstCell()->GetAccessibilityTitle(), "9986")
        << "a taller table shows no gap below its rows";
    storage->entries.resize(5);
    storage->NotifyReload();
    EXPECT_EQ(table->GetCells().size(), 5u);
    EXPECT_EQ(table->FirstCell()->Frame(), (Rect{0, 0, 300, 20})) << "the scroll bar has gone";
    EXPECT_EQ(table->CountSelectedRows(), 0);
}

TEST_F(HugeTable, TabVisitsTheControlsOfTheSelectedRowOnly) {
    fillCell = [](const CHIView& cell) { cell.AddSubview(Button::Create({240, 0, 40, 20}, "Remove")); };
    MakeTable<HugeEntryTable>(100);
    const auto getFocusedRow = [&] { return window->GetFocus()->GetSuperview()->GetID().id; };
    user::Type(kKeyTab, kShiftKey);
    EXPECT_TRUE(table->GetView().HasFocus()) << "without a selection the list is one stop";
    // Selects row 3, whose button then becomes a Tab stop of its own after the table. Buttons in
    // other rows are passed over.
    for (int i = 0; i < 3; ++i) user::Type(kKeyDown);
    EXPECT_TRUE(table->GetView().HasFocus());
    user::Type(kKeyTab);
    EXPECT_EQ(getFocusedRow(), 3);
    user::Type(kKeyTab);
    EXPECT_TRUE(table->GetView().HasFocus());
    user::Type(kKeyTab);
    // Three rows further down, the cell with the focused button is used for another row. The focus
    // goes back to the table, so a key cannot press Remove for the wrong row.
    table->ScrollTo({0, 60});
    EXPECT_TRUE(table->GetView().HasFocus()) << "the button belongs to another row now";
}

TEST_F(HugeTable, ADragScrollsWhileItRestsAtTheEdge) {
    MakeTable<HugeEntryTable>(40);
    // The mouse rests 4 above the lower edge, and the table scrolls on without movement until its
    // end, 40 * 20 - 200 = 600. The drop there puts the row last.
    Drag(InRow(2), {200, 196},
         [&] { EXPECT_TRUE(WaitUntil([&] { return table->GetScrollOrigin().y == 600; })); });
    EXPECT_TRUE(WaitUntil([&] { return storage->entries.back()->name == "2"; })) << storage->GetNames();
}

TEST_F(HugeTable, OnlyWhatChangedIsPainted) {
    fillCell = [](const CHIView& cell) { cell.AddSubview(ProgressBar::Create({150, 8, 100, 4})); };
    MakeTable<HugeEntryTable>(100);
    table->SelectRow(2, false, true);
    std::set<int> painted;
    Rect area;
    std::vector<EventHandler> watchers;
    for (const TTableViewCell* cell : table->GetCells()) {
        // Notes which row is drawn and how much of it. The cell still draws itself, because the
        // event is passed on as not handled.
        watchers.emplace_back(*cell->GetView(), std::vector{kEventControlDraw}, [&, cell](Event& event) {
            painted.insert(cell->GetRow());
            area = event.Get(kParamRegion)->GetBounds();
            return kEventNotHandled;
        });
    }
    const auto paintAfter = [&](const std::function<void()>& change) {
        // Lets painting that is still pending finish first, so that only the change itself is
        // recorded.
        RunMainLoopSlice(0.05);
        painted.clear();
        change();
        EXPECT_TRUE(WaitUntil([&] { return !painted.empty(); }));
        return painted;
    };
    // Two cells: the one that loses the selection and the one that gains it.
    EXPECT_EQ(paintAfter([&] { table->SelectRow(7, false, true); }), (std::set{2, 7}));
    EXPECT_EQ(paintAfter([&] { table->CellForRow(4)->GetView().GetLastSubview().SetValue(50); }),
              std::set{4});
    EXPECT_EQ(area, (Rect{150, 8, 100, 4}));
}

TEST_F(HugeTable, ACellDrawsItsPictureAndItsTextInTheirColumn) {
    struct PictureCell : EntryCell<THugeMultiColumnTableViewCell> {
        using EntryCell::EntryCell;
        TCGImage GetColumnImage(OSType) const override { return GetCachedBundleImage("wide.png"); }
    };
    skin.Add("wide", 64, 32, kGreen);
    // The name has to be registered before CreateOfClass can make a cell from it.
    TObject::RegisterSubclass("test.PictureCell",
                              [](View& view) { return std::make_unique<PictureCell>(view); });
    MakeTable<HugeEntryTable>(2);
    table->RemoveAllColumns();
    table->AddColumn({FourCC("none"), FourCC("none"), 100});
    table->AddColumn({FourCC("name"), TTableColumn::kTextAndIcon, 100});
    storage->entries[1]->name = std::string(50, 'H');
    table->SelectRow(2, false, false);

    const CHIView cell = TObject::CreateOfClass("test.PictureCell");
    cell.SetFrame({0, 100, 300, 20});
    // The ID ties a cell made by hand to row 2, from which Refresh takes its contents.
    cell.SetID({kTableCellSignature, 2});
    table->GetView().AddSubview(cell);
    TTableViewCell::FromView(cell)->Refresh();
    const Image image = cell->CreateSnapshot();
    // The column starts at 100. The picture of 64 x 32 is drawn at a quarter of its size, and (20
    // - 8) / 2 = 6 centres it in the row.
    EXPECT_EQ(FindColor(image, kGreen), (Rect{102, 6, 16, 8}));
    const Rect text =
        FindPixels(image, [](Color color) { return color.red > 128; });  // white on the selection
    EXPECT_NEAR(text.x, 129, 1.5);
    EXPECT_NEAR(text.GetRight(), 180, 12) << "shortened to its column";
    EXPECT_NEAR(text.GetBottom(), 13, 0.5);
}

TEST_F(HugeTable, ScreenReadersFindTheRowsAndSelectThem) {
    MakeTable<HugeEntryTable>(100);
    table->ScrollTo({0, 1000});
    EXPECT_EQ(table->GetView()->Describe().role, Role::kList);
    View& row = *table->CellForRow(53)->GetView();
    EXPECT_FALSE(row.Describe().isSelected);
    // A screen reader's press selects the row without a mouse. The description is fetched again
    // because the earlier one is only a snapshot.
    row.Send(Event(kEventAccessiblePress));
    const Accessible described = row.Describe();
    EXPECT_EQ(described.role, Role::kListItem);
    EXPECT_EQ(described.name, "53");
    EXPECT_TRUE(described.isSelected);
}

TEST_F(HugeTable, OnlyTheTrashItselfTakesDroppedRows) {
    struct Task : CDragTask {
        using CDragTask::CDragTask;
        // Replaces the answer of the drop target, so the trash can be tested without a real drag.
        std::optional<TFSSpec> GetDropLocation() const override { return location; }
        std::optional<TFSSpec> location;
    } task(content, {});
    EXPECT_EQ(task.Perform(), noErr) << "nothing to drag";
    task.AddItemOutline(4, Rect{10, 10, 100, 20});
    EXPECT_EQ(task.GetDragRef().GetItem(4).bounds, Rect::At(content->ConvertToGlobal({10, 10}), {100, 20}));
    EXPECT_FALSE(task.WasDroppedOnTrash());

    const ScratchFolder data;
    // The trash is looked for under this variable's folder, so the test works on a scratch folder
    // and not on the user's own trash.
    const ScopedEnvironment environment("XDG_DATA_HOME", data.GetPath());
    std::filesystem::create_directories(data / "Trash/files/folder");
    WriteWholeFile(data / "Trash/files/file", {});
    // The trash folder and a plain file in it count as the trash, but a folder inside it is a
    // place of its own.
    for (const auto& [name, counts] : {std::pair{"", true}, {"/file", true}, {"/folder", false}}) {
        task.location = TFSSpec(data / "Trash/files" + name);
        EXPECT_EQ(task.WasDroppedOnTrash(), counts) << name;
    }
}

TEST(TableStorage, AnArrayLosesItsRowsFromTheHighestDown) {
    int values[8];
    TArray<void*> array;
    for (int& value : values) array.Add(&value);
    TTableStorageLArray storage(nullptr, array);
    // Going from 7 down to 2 keeps the lower numbers valid. Going up, removing 2 would turn the
    // old 5 into 4 and the wrong rows would go.
    storage.RemoveRows(Rows{2, 5, 7});
    storage.MoveRow(1, 3);
    Rows places;
    for (int& value : values) places.push_back(storage.IndexOfRow(&value));
    // The first, third, fourth, sixth and eighth values remain, and moving row 1 to 3 puts the
    // first behind the fourth. A value that has gone gets 0, which is no row, since rows count
    // from 1.
    EXPECT_EQ(places, (Rows{3, 0, 1, 2, 0, 4, 0, 5}));
    EXPECT_EQ(storage.GetRow(5), &values[7]);
    EXPECT_EQ(storage.GetRow(6), nullptr);
}
