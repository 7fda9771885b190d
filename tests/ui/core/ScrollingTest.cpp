// Scrolling views, and drops on them.
#include "platform/ui/Input.h"
#include "ui/core/Stage.h"
#include "ui/core/TScrollingView.h"

using namespace platform;

namespace {

class Scrolling : public Stage {
protected:
    Scrolling() {
        scrollView->SetFrame({0, 0, 215, 200});
        scrollView->SetAutoHidesScrollBars(true);
        scrollView->AddSubview(container.Get());
        container.AddSubview(content.GetView());
        content.BindToContainer();
        content.SetFrame({0, 0, 215, 1000});
        content.SetAcceptedFlavors({kFlavorFile});
    }
    double GetTop() const { return content.GetScrollOrigin().y; }

    Ref<ScrollView> scrollView = Add(ScrollView::Create(ScrollView::kVertical));
    ScrollBar& bar = *scrollView->GetVerticalBar();
    CHIView container = CreateScrollContainerView(), contentView = TScrollingView::Create({0, 0, 215, 10});
    TScrollingView& content = *TScrollingView::FromHIView(contentView);
};

TEST_F(Scrolling, TheBarTheWheelAndTheContentStayInStep) {
    EXPECT_EQ(content.Frame().width, 200);
    EXPECT_EQ(bar.GetMaximum(), 800);
    user::Wheel(*container, -2);
    EXPECT_EQ(GetTop(), 2 * 3 * 16);

    content.ScrollToTop();
    user::Drag(bar, {7, 20}, {7, 100});  // the thumb is 40 long, and travels 160
    EXPECT_EQ(GetTop(), 400);
    // Paging repeats, and ends when the thumb is under the mouse.
    user::Do({user::Press(bar, Point{7, 30}), user::Await([&] { return GetTop() < 100; }), user::Release()});
    EXPECT_EQ(GetTop(), 400 - 2 * 184);

    content.ScrollToBottom();
    EXPECT_EQ(bar.GetValue(), 800);
    contentView.OffsetFrameEdges(0, 0, -500, 0);
    EXPECT_EQ(GetTop(), 300);
    contentView.OffsetFrameEdges(0, 0, -400, 0);
    EXPECT_FALSE(bar.IsVisible());
    EXPECT_EQ(content.Frame(), (Rect{0, 0, 215, 100}));
}

TEST_F(Scrolling, OneBarCallsForTheOtherAndTheTouchPadMovesBoth) {
    const Ref<ScrollView> both = Add(ScrollView::Create(ScrollView::kVertical | ScrollView::kHorizontal));
    const CHIView holder = CreateScrollContainerView(), view = TScrollingView::Create({0, 0, 215, 215});
    both->SetFrame({0, 0, 215, 215});
    both->SetAutoHidesScrollBars(true);
    both->AddSubview(holder.Get());
    holder.AddSubview(view);
    TScrollingView& wide = *TScrollingView::FromHIView(view);
    EXPECT_EQ(holder.GetBounds().GetSize(), (Size{215, 215}));
    view.SetFrame({0, 0, 1000, 215});
    EXPECT_EQ(holder.GetBounds().GetSize(), (Size{200, 200}));

    user::Drag(*both->GetHorizontalBar(), {20, 7}, {100, 7});
    EXPECT_EQ(wide.GetScrollOrigin(), (Point{400, 0}));
    const auto swipe = [&](Point points, Modifiers modifiers) {
        Event event(kEventMouseWheel);
        event.Set(kParamWheelLines, {-3, -3});
        event.Set(kParamWheelPoints, points);
        event.Set(kParamModifiers, modifiers);
        view->Send(event);
    };
    for (int i = 0; i < 8; ++i) swipe({2.5, -0.25}, 0);
    EXPECT_EQ(wide.GetScrollOrigin(), (Point{380, 2})) << "fractions add up";
    swipe({0, -10}, kShiftKey);
    EXPECT_EQ(wide.GetScrollOrigin(), (Point{390, 2}));

    wide.SetAcceptedFlavors({kFlavorFile});
    wide.SetAutoScrollsHorizontally(true);
    user::DropFiles(*holder, {"/a"}, Point{190, 100}, [&] {
        EXPECT_TRUE(WaitUntil([&] { return wide.GetScrollOrigin() == Point{800, 2}; }));
    });
    EXPECT_EQ(both->GetHorizontalBar()->GetValue(), 800);
    EXPECT_TRUE(WaitUntil([&] { return log == "V+Dp "; }));
}

TEST_F(Scrolling, ASkinnedBarIsTrackedByItsOwnGeometry) {
    On(bar, kEventScrollBarGetGeometry, [&](Event& event) {
        event.Set(kParamScrollBarGeometry,
                  {{0, 0, 15, 120}, {0, bar.GetValue() / 8.0, 15, 20}, {0, 160, 15, 20}, {0, 180, 15, 20}});
        return kEventHandled;
    });
    user::Drag(bar, {7, 10}, {7, 60});
    EXPECT_EQ(GetTop(), 400);
    user::Do(
        {user::Press(bar, Point{7, 190}), user::Await([&] { return GetTop() == 800; }), user::Release()});
}

TEST_F(Scrolling, ADropScrollsWhileItRestsIsHilitedAndArrivesAfterwards) {
    std::vector<TFSSpec> files;
    On(*contentView, kEventCommandProcess, [&](Event& event) {
        files = event.Get(kParamDropData)->GetFiles();
        EXPECT_EQ(event.Get(kParamDropData)->dropPoint, (Point{50, 190}));
        return kEventNotHandled;
    });
    Add(View::Create({0, 0, 200, 1000}), contentView.Get())->SetBackground(kBlack);
    EXPECT_TRUE(user::DropFiles(*container, {"/a b", "/caf\xE9"}, Point{50, 190}, [&] {
        EXPECT_TRUE(WaitUntil([&] { return GetTop() == 800; }));
        Settle();
        EXPECT_GT(TakeScreenshot(*window).GetPixel(1, 100).blue, 150) << "no frame above the subviews";
    }));
    EXPECT_EQ(log, "");
    ASSERT_TRUE(WaitUntil([&] { return log == "V+Dp "; }));
    EXPECT_EQ(files, (std::vector{TFSSpec("/a b"), TFSSpec("/caf\xE9")}));

    content.ScrollToTop();
    RunMainLoopSlice(0.3);
    EXPECT_EQ(GetTop(), 0) << "it scrolls on under the resting mouse";
    EXPECT_EQ(TakeScreenshot(*window).GetPixel(1, 100), kBlack);
    EXPECT_FALSE(user::DropFiles(*container, {}));
}

TEST_F(Scrolling, ADragOfOurOwnDeliversTheItemsWithTheFlavorUnlessEscapeEndsIt) {
    constexpr OSType kRow = FourCC("C3LL");
    content.SetAcceptedFlavors({kRow});
    const auto source = Add(View::Create({300, 0, 50, 50}));
    On(*source, kEventControlClick, [&](Event& event) {
        Drag drag;
        drag.GetItem(1).flavors[kRow] = {1};
        drag.GetItem(2).flavors[kFlavorText] = {2};
        drag.GetItem(3).flavors[kRow] = {3, 3};
        if (WaitMouseMoved(event.Get(kParamGlobalMouse))) log += drag.Track(*source) ? "taken " : "left ";
        return kEventHandled;
    });
    On(*contentView, kEventCommandProcess, [&](Event& event) {
        EXPECT_EQ(event.Get(kParamDropData)->items, (std::vector<std::vector<uint8_t>>{{1}, {3, 3}}));
        return kEventNotHandled;
    });
    user::Click(*source);
    user::Do({user::Press(*source), user::Move(*container), user::Key(kKeyEscape), user::Release()});
    user::Drag(*source, {5, 5}, {5, 200});
    user::Drag(*source, {5, 5}, {-200, 100});
    EXPECT_TRUE(WaitUntil([&] { return log.ends_with("V+Dp "); }));
    EXPECT_EQ(log, "left left taken V+Dp ");
}

}  // namespace
