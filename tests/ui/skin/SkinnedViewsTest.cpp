#include "core/AppPreferences.h"
#include "core/text/Numbers.h"
#include "platform/graphics/ImageFile.h"
#include "support/TestTable.h"
#include "support/WidgetTest.h"
#include "ui/skin/ProgressBars.h"
#include "ui/skin/T6Button.h"
#include "ui/skin/T6Picture.h"
#include "ui/skin/TOdometerView.h"

using namespace platform;

namespace {

class Skinned : public WidgetTest {
protected:
    template <class T>
    T& Add(const Rect& frame, const char* title = "", const char (&command)[5] = "\0\0\0\0") {
        const CHIView view = T::Create(frame, window.get());
        view.SetTitle(title);
        view->SetCommandID(FourCC(command));
        return *T::FromHIView(view);
    }

    /// Green, and by state yellow, red and cyan; only its left half takes clicks.
    void AddButtonSkin() {
        skin.Add("b.active", 40, 20, kGreen);
        skin.Add("b.rollover", 40, 20, kYellow);
        skin.Add("b.mousedown", 40, 20, kRed);
        skin.Add("b.disabled", 40, 20, kCyan);
        skin.Add("b.clickmask", 40, 20, kWhite, {{{0, 0, 20, 20}, kBlack}});
    }

    Rect Find(Color color) const { return FindColor(content->CreateSnapshot(), color); }
};

}  // namespace

TEST_F(Skinned, APictureTakesTheFirstKindOfSkinThatItFinds) {
    const struct {
        std::vector<const char*> others;
        const char* suffix;
        Rect place;  // of the part with that suffix, which is 10 x 6
    } cases[] = {
        {{".fscaled", ".left"}, "", {0, 0, 10, 6}},
        {{".scaled"}, ".fscaled", {0, 10, 100, 60}},
        {{".centered"}, ".scaled", {0, 0, 100, 80}},
        {{".htile"}, ".centered", {45, 37, 10, 6}},
        {{".left", ".right", ".vtile"}, ".htile", {10, 0, 80, 6}},
        {{".left"}, ".right", {90, 0, 10, 6}},
        {{".top", ".bottom"}, ".vtile", {0, 6, 10, 68}},
        {{".topleft", ".left", ".right", ".top", ".bottom", ".vtile"}, ".htile", {10, 6, 80, 68}},
    };
    T6Picture& picture = Add<T6Picture>({0, 0, 100, 80});
    for (const auto& test : cases) {
        const std::string title = "p" + std::to_string(&test - cases);
        for (const char* other : test.others) skin.Add(title + other, 10, 6, kBlue);
        skin.Add(title + test.suffix, 10, 6, kRed);
        picture.GetView().SetTitle(title);
        EXPECT_EQ(Find(kRed), test.place) << title;
    }
    skin.Add("q", 10, 6, kRed);
    skin.Add("q.disabled", 10, 6, kCyan);
    picture.GetView().SetTitle("q");
    picture.GetView().Disable();
    EXPECT_EQ(Find(kCyan), (Rect{0, 0, 10, 6}));
}

TEST_F(Skinned, APictureShowsAFrameUprightWithItsEffects) {
    skin.Add("frame", 400, 100, kBlue, {{{0, 0, 200, 50}, kRed}});
    T6Picture& picture = Add<T6Picture>({20, 20, 100, 100}, "", "Pict");
    picture.SetBackgroundColor(kGreen);
    picture.SetImage(TCGImage(GetCachedBundleImage("frame.png").image, 2), true, true, true);
    EXPECT_EQ(picture.GetImageRect(), (Rect{0, 25, 100, 50}));
    EXPECT_EQ(ColorAt(content->CreateSnapshot(), 25, 50), kRed);
    EXPECT_EQ(Find(kGreen), (Rect{20, 20, 100, 100}));

    picture.SetFillsBackground(false);
    picture.SetShadow(true);
    EXPECT_NEAR(ColorAt(content->CreateSnapshot(), 120, 80).alpha, 76, 10)
        << "the shadow lies beyond the frame";
    Click({70, 25});
    Drag({25, 50}, {26, 50}, [&] { EXPECT_NEAR(ColorAt(content->CreateSnapshot(), 25, 50).red, 178, 2); });
    EXPECT_EQ(TakeCommands(), "Pict ");

    picture.SetShadow(false);
    picture.SetRotationCenter(50, 50);
    picture.SetRotation(std::acos(-1));
    picture.SetAlpha(0.5);
    const Color turned = ColorAt(content->CreateSnapshot(), 115, 90);
    EXPECT_TRUE(turned.red == 255 && std::abs(turned.alpha - 128) < 2) << testing::PrintToString(turned);
}

TEST_F(Skinned, AFocusedPictureIsDeletedByKeyAndTakesOnlyPictures) {
    skin.Add("p.scaled", 1, 1, kBlue);
    T6Picture& picture = Add<T6Picture>({20, 20, 100, 100}, "p");
    user::Type(kKeyTab);
    user::Type(kKeyBackspace);
    EXPECT_EQ(TakeCommands(), "");
    picture.SetFocusable(true);
    user::Type(kKeyTab);
    user::Type(kKeyBackspace);
    EXPECT_EQ(TakeCommands(), "T6Dl ");
    EXPECT_EQ(Find(GetThemeColor(ThemeColor::kFocus, Appearance::kPaper)), (Rect{16, 16, 108, 108}));

    picture.AcceptImageDrops();
    platform::Drag drag;
    drag.GetItem(1).flavors[kFlavorImage] = {1, 2, 3};
    EXPECT_FALSE(picture.CanAcceptDrag(drag));
    drag.GetItem(1).flavors[kFlavorImage] = WritePNG(picture.GetImage().image);
    EXPECT_TRUE(picture.CanAcceptDrag(drag));
}

TEST_F(Skinned, AButtonShowsItsStateAndCountsClicksByItsMask) {
    AddButtonSkin();
    skin.Add("behind.scaled", 1, 1, kBlue);
    Add<T6Picture>({0, 0, 300, 200}, "behind", "Back");
    T6Button& button = Add<T6Button>({100, 100, 40, 20}, "b", "Butt");
    Add<T6Picture>({0, 0, 300, 200}).SetClickable(false);
    const auto look = [&] { return ColorAt(content->CreateSnapshot(), 130, 110); };
    user::Do({user::Move(*content, HIPoint{130, 110})});
    EXPECT_EQ(look(), kGreen);
    user::Do({user::Move(*content, HIPoint{110, 110})});
    EXPECT_EQ(look(), kYellow);
    Drag({110, 110}, {111, 110}, [&] { EXPECT_EQ(look(), kRed); });
    Click({130, 110});
    Drag({110, 110}, {130, 110});
    EXPECT_EQ(TakeCommands(), "Butt Back ");

    button.SetFrame({100, 100, 120, 40});
    button.SetStretchImage(true);
    Click({155, 135});
    Click({165, 135});
    EXPECT_EQ(TakeCommands(), "Butt Back ") << "the mask is stretched too";

    button.SetActsOnMouseDown(true);
    Drag({110, 110}, {111, 110}, [&] { EXPECT_EQ(TakeCommands(), "Butt "); });
    button.GetView().Disable();
    Click({110, 110});
    EXPECT_EQ(look(), kCyan);
    EXPECT_EQ(TakeCommands(), "");
}

TEST_F(Skinned, AButtonInAnInactiveWindowLooksAsItsLayoutSaysAndIgnoresAControlClick) {
    AddButtonSkin();
    T6Button& button = Add<T6Button>({100, 100, 40, 20}, "b", "Butt");
    const Ref<Window> other = Window::Create(WindowClass::kDocument, {50, 50});
    Present(*other);
    for (const auto& [behavior, look] : {std::pair{"1", kGreen}, {"0", kCyan}, {"2", kCyan}}) {
        button.GetView()->SetProperty(FourCC("CLIC"), behavior);
        button.ApplyNibProperties();
        Click({110, 110}, kCommandKey);
        EXPECT_EQ(TakeCommands(), "") << behavior;
        Click({110, 110});
        EXPECT_EQ(TakeCommands(), "Butt ") << behavior;
        user::Do({user::Move(*content, HIPoint{5, 5})});
        EXPECT_EQ(ColorAt(content->CreateSnapshot(), 130, 110), look) << behavior;
    }
}

TEST_F(Skinned, AButtonIsNamedByItsLabelAndPressedBySpace) {
    AddButtonSkin();
    T6Button& button = Add<T6Button>({100, 100, 40, 20}, "b", "Butt");
    button.GetView().SetID(MakeViewID("Butt"));
    const CHIView label = StaticText::Create({150, 100, 80, 20}, "Convert");
    label.SetID(MakeViewID("Butt", 1));
    content.AddSubview(label);
    T6Button::AttachTitleLabel(button.GetView());
    EXPECT_EQ(button.GetView()->Describe().name, "Convert");
    EXPECT_EQ(button.GetView()->Describe().role, Role::kButton);
    user::Type(kKeyTab);
    EXPECT_FALSE(FindColor(window->GetRootView().CreateSnapshot(),
                           GetThemeColor(ThemeColor::kFocus, Appearance::kPaper))
                     .IsEmpty());
    user::Type(' ');
    EXPECT_EQ(TakeCommands(), "Butt ");

    button.GetView().MoveBy(5, 7);
    button.Hide();
    EXPECT_EQ(label.GetFrame().GetOrigin(), (Point{155, 107}));
    EXPECT_FALSE(label.IsVisible());
}

TEST_F(Skinned, AButtonMayCloseItsWindow) {
    AddButtonSkin();
    Add<T6Button>({0, 0, 40, 20}, "b", "Quit").SetActsOnMouseDown(true);
    Add<TOdometerView>({0, 50, 86, 41}).SetValue(555);
    const EventHandler closer(*content, {kEventCommandProcess}, [&](Event&) {
        CloseWindow();
        RunMainLoopSlice(0.05);
        return kEventHandled;
    });
    Click({5, 5});
    EXPECT_FALSE(window);
}

TEST_F(Skinned, TheScrollBarsThumbFollowsTheMouse) {
    for (const char* arrow : {"scrollarrowup", "scrollarrowdown"}) {
        skin.Add(arrow + std::string(".active"), 11, 12, kGreen);
        skin.Add(arrow + std::string(".mousedown"), 11, 12, kYellow);
    }
    skin.Add("scrollbarthumbmiddle.active", 9, 1, kRed);
    const CHIView view = HugeEntryTable::Create();
    const CHIView bar = FindScrollBarSubview(PutInScrollView(content, view));
    HugeEntryTable& table = *HugeEntryTable::FromHIView(view);
    FillTable(table, 1000);
    Attach<HIScrollbarCustomDrawAttachment>(bar);
    EXPECT_EQ(Find(kGreen), (Rect{289, 177, 11, 23}));
    EXPECT_EQ(Find(kRed), (Rect{290, 1, 9, 20}));

    Drag({295, 10}, {295, 88});
    EXPECT_NEAR(Find(kRed).y, 79, 1);
    EXPECT_NEAR(table.GetScrollOrigin().y, 19800 / 2, 130);
    const double middle = table.GetScrollOrigin().y;
    Click({295, 30});
    EXPECT_NEAR(table.GetScrollOrigin().y, middle - 200, 20);
    user::Do({user::Press(*content, Point{295, 195}),
              user::Await([&] { return table.GetScrollOrigin().y > middle; }),  // the arrow repeats
              [&] {
                  EXPECT_EQ(Find(kYellow), (Rect{289, 188, 11, 12}));
              },
              user::Release()});

    SetAppPreference("AppleScrollBarVariant", "Single");
    GetApplicationEventTarget().Send(Event(kEventAppearanceChanged));
    SetAppPreference("AppleScrollBarVariant", {});
    EXPECT_EQ(Find(kGreen), (Rect{289, 0, 11, 200}));
    EXPECT_EQ(bar->GetPartHit({5, 5}), kPartUpButton);
}

TEST_F(Skinned, APopupFadesALongItemOutBeforeItsRightEnd) {
    skin.Add("l.active", 8, 28, kRed);
    skin.Add("m.active", 1, 28, kBlack);
    skin.Add("r.active", 28, 28, kBlue);
    skin.Add("r.disabled", 28, 28, kCyan);
    const Ref<PopupButton> popup = PopupButton::Create({0, 0, 176, 28});
    popup->GetMenu().AppendItem({"I"});
    popup->GetMenu().AppendItem({std::string(60, 'H')});
    content.AddSubview(popup);
    Attach<HIPopupButtonCustomDrawAttachment>(popup, FourCC("PUAt"), "l", "m", "r").SetTextColor(kGreen);
    const auto findText = [&](int brightness) {
        return FindPixels(content->CreateSnapshot(),
                          [&](Color c) { return c.green > brightness && c.blue < c.green; });
    };
    popup->SetValue(1);
    EXPECT_LT(findText(100).GetRight(), 20);
    EXPECT_NEAR(findText(100).GetCenter().y, 14, 1.5);
    user::Type(kKeyTab);
    user::Type(kKeyDown);
    EXPECT_NEAR(findText(20).GetRight(), 144, 4);
    EXPECT_LT(findText(160).GetRight(), 140);
    popup->SetEnabled(false);
    EXPECT_EQ(Find(kRed), (Rect{0, 0, 8, 28}));
    EXPECT_EQ(Find(kCyan), (Rect{148, 0, 28, 28}));
}

TEST_F(Skinned, ProgressCutsItsEndsOffAndItsBlobsMove) {
    skin.Add("progressbg_center", 1, 8, kBlue);
    skin.Add("progress_left", 6, 4, kRed);
    skin.Add("progress_center", 1, 4, kYellow);
    skin.Add("progress_right", 6, 4, kGreen);
    skin.Add("progress_indeterminate_blob", 20, 4, kMagenta);
    const Ref<ProgressBar> bar = ProgressBar::Create({0, 0, 104, 2});
    content.AddSubview(bar);
    Attach<HIProgressbarCustomDrawAttachment>(bar);
    EXPECT_EQ(Find(kBlue), (Rect{0, 0, 104, 8}));
    bar->SetValue(9);
    EXPECT_EQ(Find(kRed), (Rect{2, 2, 6, 4}));
    EXPECT_EQ(Find(kYellow), (Rect{8, 2, 3, 4}));
    EXPECT_TRUE(Find(kGreen).IsEmpty());
    bar->SetMinimum(-100);
    bar->SetValue(0);
    EXPECT_EQ(Find(kGreen), (Rect{46, 2, 6, 4}));

    bar->SetIndeterminate(true);
    const double first = Find(kMagenta).x;
    EXPECT_TRUE(WaitUntil([&] { return Find(kMagenta).x != first; }));
    EXPECT_LT(Find(kMagenta).GetRight(), 104);
}

TEST_F(Skinned, TheLauncherIsDrawnOnlyForNews) {
    struct Dock : DockProgressBar {
        using DockProgressBar::DockProgressBar;
        void DrawBar(Canvas&, const Rect&, double fraction) override { drawn.push_back(fraction); }
        std::vector<double> drawn;
    };
    skin.Add("icon", 128, 128, kBlue);
    Dock dock("icon.png");
    dock.Begin(0.5);
    const double begun = GetCurrentAbsoluteTime();
    dock.Begin(-1);
    ASSERT_TRUE(WaitUntil([&] { return dock.SetProgress(-1), dock.drawn.size() == 3; }));
    EXPECT_GT(GetCurrentAbsoluteTime() - begun, 0.3);
    dock.Begin(0.25);
    RunMainLoopSlice(0.45);
    dock.SetProgress(0.25);
    EXPECT_EQ(dock.drawn, (std::vector{0.5, -1., -1., 0.25}));

    window->SetTitle("Kavel");
    dock.SetMenuText("1 of 2");
    dock.SetMenuText("2 of 2");
    EXPECT_EQ(window->GetTitle(), "2 of 2 – Kavel");
    dock.End();
    EXPECT_EQ(window->GetTitle(), "Kavel");
}

TEST_F(Skinned, TheOdometerRollsTheShortWayAndEndsAtTheLastValue) {
    std::vector<TestSkin::Patch> cells;
    for (int i = 0; i < 11; ++i) cells.push_back({{0, i * 24.0, 18, 24}, {uint8_t(i % 10), 0, 0}});
    skin.Add("OdometerDigitStrip", 18, 264, kWhite, cells);
    TOdometerView& odometer = Add<TOdometerView>({0, 0, 86, 41});
    const auto read = [&](double y) {
        const Image image = content->CreateSnapshot();
        return ColorAt(image, 20, y).red * 100 + ColorAt(image, 43, y).red * 10 + ColorAt(image, 66, y).red;
    };
    const auto rests = [&](int value) { return read(9) == value && read(32) == value; };
    odometer.SetValue(5000);
    EXPECT_EQ(odometer.GetValue(), 999);
    ASSERT_TRUE(WaitUntil([&] {
        EXPECT_TRUE(odometer.GetDigit(TOdometerView::kDigitTwo) % 9 == 0) << "from 0 straight back to 9";
        return rests(999);
    }));
    odometer.SetValue(190);
    ASSERT_TRUE(WaitUntil([&] { return rests(190); }));
    // The new value's digit is the one that is passing the window.
    odometer.SetValue(194);
    odometer.SetValue(190);
    RunMainLoopSlice(0.7);
    EXPECT_TRUE(WaitUntil([&] { return rests(190); })) << read(9);

    odometer.SetMaximum(99);
    odometer.Hide();
    odometer.SetValue(72);
    EXPECT_EQ(ColorAt(odometer.GetView()->CreateSnapshot(), 20, 20).red, 7) << "it rolls for nobody";
    odometer.Show();
    odometer.SetValue(45);
    odometer.Hide();
    odometer.Show();
    EXPECT_EQ(ColorAt(content->CreateSnapshot(), 20, 20).red, 4);
    EXPECT_EQ(odometer.GetView()->Describe().name, "4" + GetLocaleDecimalSeparator().GetUTF8CString() + "5");
}
