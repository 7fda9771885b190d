/*
 * Works the header of a three-column table with the mouse and the keyboard, then reads the order
 * and widths of the columns back as one string. A test calls Make first, because the table and
 * header pointers are null until then. Its flag picks one of two layouts: columns that share the
 * width, where a drag takes from the neighbour, or columns that scroll sideways and grow freely.
 * Points are in the window's content, with the titles at the top, so at first Name covers 0 to
 * 120, B 120 to 200 and C 200 to 280.
 */
#include "TableFixture.h"
#include "ui/table/TTableHeaderView.h"

using namespace platform;

namespace {

class Header : public TableFixture {
protected:
    /// The columns Name, B and C; 120, 80 and 80 wide.
    void Make(bool scrollsSideways) {
        MakeTable<HugeEntryTable>(
            5, ScrollView::kVertical | (scrollsSideways ? uint32_t(ScrollView::kHorizontal) : 0));
        // The last number is the least width: B can shrink to 60 and C to 50.
        table->AddColumn({FourCC("bbbb"), TTableColumn::kText, 80, true, false, "B", 60});
        table->AddColumn({FourCC("cccc"), TTableColumn::kText, 80, true, false, "C", 50});
        table->SetHeaderFlag(scrollsSideways);
        table->SetColumnsReorderable(true);
        header = table->CreateHeaderView();
    }

    // Follows the present order of the columns, so one comparison covers both moves and widths, as
    // in "Name120 C80 B80 ".
    std::string GetColumns() const {
        std::string text;
        for (const TTableColumn& column : table->GetColumns())
            text += column.title.GetUTF8CString() + std::to_string(column.width) + " ";
        return text;
    }

    TTableHeaderView* header = nullptr;
};

}  // namespace

TEST_F(Header, AClickSortsAndASecondOneTurnsTheOrder) {
    Make(false);
    Click({150, 10});
    EXPECT_EQ(table->GetSortColumn(), 0u) << "a table that isn't sorted stays so";
    // Gives the table a sort column; from here on a click on another title changes it.
    table->SetSortColumn(FourCC("name"), false, false);
    Click({150, 10});
    EXPECT_EQ(table->GetSortColumnPosition(), 2);
    EXPECT_TRUE(table->IsSortAscending());
    table->SetColumnsReorderable(false);
    Click({170, 10});
    EXPECT_FALSE(table->IsSortAscending());
    // B is sorted in descending order at this point. Once it may not be sorted, the table reports
    // ascending again.
    table->SetColumnSortable(FourCC("bbbb"), false);
    EXPECT_TRUE(table->IsSortAscending());
}

TEST_F(Header, ColumnsThatShareTheWidthTakeFromEachOther) {
    Make(false);
    Drag({120, 10}, {130, 10});
    EXPECT_EQ(GetColumns(), "Name130 B70 C80 ");
    // The mouse goes 120 to the right, but B has only 10 left to give before its minimum of 60.
    Drag({130, 10}, {250, 10});
    EXPECT_EQ(GetColumns(), "Name140 B60 C80 ") << "as far as the neighbour's minimum";
    Drag({200, 10}, {215, 10});
    EXPECT_EQ(GetColumns(), "Name140 B75 C65 ");
    // The edge is at 215 and is taken 7 beside it. The widths follow the distance moved, 10 to the
    // left, and not the position of the mouse.
    Drag({208, 10}, {198, 10});
    EXPECT_EQ(GetColumns(), "Name140 B65 C75 ") << "the last column grows to the left";
}

TEST_F(Header, ItsHandlesFollowWhenTheWidthsHaveSettled) {
    Make(false);
    bool isOnHandle = false;
    const EventHandler watcher(*header->GetView(), {kEventMouseEntered}, [&](Event&) {
        isOnHandle = true;
        return kEventNotHandled;
    });
    // The mouse rests in the middle of B. Widening Name to 150 brings the edge under it without
    // any movement, and the entered event arrives only once the main loop runs.
    user::Do({user::Move(*content, HIPoint{150, 10})});
    table->SetColumnWidth(FourCC("name"), 150);
    table->ColumnWidthsChanged(false);
    EXPECT_FALSE(isOnHandle);
    EXPECT_TRUE(WaitUntil([&] { return isOnHandle; }));
}

TEST_F(Header, ScrollsSidewaysWithItsColumns) {
    Make(true);
    Drag({120, 10}, {290, 10});
    EXPECT_EQ(GetColumns(), "Name290 B80 C80 ");
    const double width = table->Frame().width;
    // The header moves left by the scrolled distance and widens by as much, so its right edge
    // stays at 300: at 50 it runs from -50 over 350. Going back from 100 to 20 covers the
    // shrinking too.
    for (const double x : {50, 100, 20}) {
        table->GetScrollView()->As<ScrollView>()->GetHorizontalBar()->SetValue(int(x));
        table->ScrollTo({x, 0});
        EXPECT_EQ(header->Frame(), (Rect{-x, 0, 300 + x, kThemeListHeaderHeight}));
        EXPECT_EQ(table->FirstCell()->GetView()->ConvertTo(content.Get(), table->FirstCell()->Bounds()),
                  (Rect{-x, kThemeListHeaderHeight, width + x, 20}));
    }
}

TEST_F(Header, ADraggedTitleLeavesAGapAndPassesItsNeighbours) {
    // Must be set before Make, which hands it to the table. Both views lie in column B, one
    // visible and one hidden, so that the end of the drag can be seen to restore each one's state
    // and not simply show both.
    fillCell = [](const CHIView& cell) {
        for (const bool isVisible : {true, false}) {
            cell.AddSubview(View::Create({130, 0, 20, 20}));
            cell.GetFirstSubview().SetVisible(isVisible);
        }
    };
    Make(false);
    const std::vector<CHIView> subviews = table->FirstCell()->GetView().GetSubviews();
    const size_t overlays = window->GetRootView().GetSubviews().size();
    Drag({160, 10}, {295, 10}, [&] {
        ASSERT_TRUE(WaitUntil([&] { return table->GetColumnPosition(FourCC("bbbb")) == 3; }));
        // C has moved up to 120, so the gap for B is at 200, over the full height.
        EXPECT_EQ(FindColor(content->CreateSnapshot(), {98, 105, 117}), (Rect{200, 0, 80, 200}));
        EXPECT_EQ(window->GetRootView().GetSubviews().front()->GetFrame(), (Rect{244, 0, 80, 200}));
        EXPECT_FALSE(subviews[1].IsVisible());
    });
    EXPECT_EQ(GetColumns(), "Name120 C80 B80 ");
    EXPECT_EQ(window->GetRootView().GetSubviews().size(), overlays);
    EXPECT_TRUE(subviews[1].IsVisible() && !subviews[0].IsVisible()) << "each as it was";

    header->FixFirstColumn();
    Drag({50, 10}, {295, 10});
    // The order is Name, C, B by now, so 240 takes hold of B. It passes C but stops behind the
    // fixed Name.
    Drag({240, 10}, {5, 10});
    EXPECT_EQ(GetColumns(), "Name120 B80 C80 ");
    // The window goes in the middle of a drag; the test is that the rest of the drag runs to its
    // end without it.
    Drag({160, 10}, {290, 10}, [&] { CloseWindow(); });
}

TEST_F(Header, IsWorkedByTheKeyboardAndReadAloud) {
    Make(false);
    table->SetSortColumn(FourCC("name"), false, false);
    user::Type(kKeyTab);
    user::Type(kKeyRight);
    const Color focus = GetThemeColor(ThemeColor::kFocus, Appearance::kPaper);
    EXPECT_EQ(FindColor(header->GetView()->CreateSnapshot(), focus),
              (Rect{120, 0, 80, kThemeListHeaderHeight}));
    user::Type(' ');
    // Shift with an arrow moves the right edge by 8, from 80 and 80 to 88 and 72. With the command
    // key as well, the next line moves the whole column in front of Name.
    user::Type(kKeyRight, kShiftKey);
    user::Type(kKeyLeft, kShiftKey | kCommandKey);
    EXPECT_EQ(GetColumns(), "B88 Name120 C72 ");
    const std::vector<Accessible> titles = header->GetView()->Describe().children;
    ASSERT_EQ(titles.size(), 3u);
    EXPECT_TRUE(titles[0].role == Role::kColumnHeader && titles[0].name == "B" && titles[0].isSelected);
    titles[2].press();
    EXPECT_EQ(table->GetSortColumn(), FourCC("cccc"));
    user::Type(kKeyTab);
    EXPECT_TRUE(table->GetView().HasFocus());
}
