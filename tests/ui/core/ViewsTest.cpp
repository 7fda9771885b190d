// Events, the mouse, the keyboard and painting, as the window layer does them for every view.
#include "core/Errors.h"
#include "platform/ui/Application.h"
#include "ui/core/Stage.h"
#include "ui/core/TViewPlus.h"
#include "ui/core/Utilities.h"

using namespace platform;

namespace {

using Views = Stage;

class MenuView : public TViewPlus {
    VIEW_CLASS(MenuView, "MenuView", "test", "Menu")
    explicit MenuView(View& view) : TViewPlus(view) { view.SetFocusable(true); }
    Ref<Menu> GetContextualMenu() override {
        const auto menu = Menu::Create();
        menu->AppendItem({.text = "Wake", .commandID = FourCC("Wake"), .isEnabled = false});
        return menu;
    }
    OSStatus UpdateCommandStatus(const HICommand& command) override {
        return EnableMenuCommand(command.commandID), noErr;
    }
};

TEST_F(Views, HandlersRunNewestFirstAndCommandsClimb) {
    const auto outer = Add(View::Create()), inner = Add(View::Create(), outer.get());
    const auto note = [this](const char* word) {
        return [this, word](Event&) { return log += word, kEventNotHandled; };
    };
    On(*outer, kEventCommandProcess, note("outer "));
    On(*inner, kEventCommandProcess, note("old "));
    EventHandler removed(*inner, {kEventCommandProcess}, note("removed "));
    On(*inner, kEventCommandProcess, [](Event&) -> EventStatus { throw std::runtime_error("on purpose"); });
    On(*inner, kEventCommandProcess, [&](Event& event) {
        removed.Remove();
        log += "before ";
        EXPECT_EQ(event.CallNextHandler(), kEventHandled);
        log += "after ";
        return kEventNotHandled;  // doesn't run the others again
    });
    CHIView(inner).SendCommand(FourCC("Test"));
    EXPECT_EQ(TakeLog(), "before old outer Test after ");

    On(*outer, kEventControlHit, note("hit climbed"));
    inner->SendHit();
    EXPECT_EQ(log, "");
}

TEST_F(Views, AButtonIsHitOnlyWhenTheMouseComesUpOnIt) {
    const auto button = AddButton({10, 10, 80, 30}, "Push");
    const auto hiliteIs = [&](Part part) { return [&, part] { EXPECT_EQ(button->GetHilite(), part); }; };
    user::Do({user::Press(*button), hiliteIs(kPartButton), user::Move(*button, Point{900, 900}),
              hiliteIs(kPartNone), user::Move(*button), hiliteIs(kPartButton), user::Release()});
    EXPECT_EQ(TakeLog(), "Push ");
    user::Drag(*button, {5, 5}, {200, 5});
    user::Do({user::Press(*button), [&] { button->SetEnabled(false); }, user::Release()});
    user::Click(*button);
    EXPECT_EQ(log, "");
}

TEST_F(Views, ASecondClickDoesNotOvertakeTheFirst) {
    const auto button = AddButton({10, 10, 80, 30}, "Push");
    On(*button, kEventControlClick, [&](Event& event) {
        log += std::to_string(event.Get(kParamClickCount));
        return kEventNotHandled;
    });
    user::Do({user::Press(*button),
              [] {
                  for (const auto& step : {user::Release(), user::PressAgain(), user::Release()})
                      step();  // in one batch
              },
              user::Await([&] { return log.size() >= 12; })});
    EXPECT_EQ(log, "1Push 2Push ");
}

TEST_F(Views, ADoubleClickIsOnlyForWhatItBeganOn) {
    AddButton({10, 10, 80, 30}, "Back");
    const auto front = AddButton({10, 10, 80, 30}, "Frnt");
    On(*front, kEventControlHit, [&](Event&) {
        front->SetVisible(false);
        return kEventNotHandled;
    });
    user::DoubleClick(*front);
    EXPECT_EQ(log, "Frnt ");
}

TEST_F(Views, MasksCoversAndAncestorsDecideWhoGetsAClick) {
    const auto group = Add(View::Create({0, 0, 400, 300}));
    const auto behind = AddButton({0, 0, 100, 30}, "Back", group.get()),
               masked = AddButton({0, 0, 100, 30}, "Mask", group.get());
    const auto field = Add(EditText::Create({0, 50, 100, 30}), group.get());
    On(*masked, kEventControlGetPartRegion, [](Event& event) {
        *event.Get(kParamRegion) = Rect{0, 0, 50, 30};
        return kEventHandled;
    });
    Add(StaticText::Create({0, 0, 400, 300}, "in front of all"));
    user::Click(*masked, Point{25, 15});
    user::Click(*masked, Point{75, 15});
    EXPECT_EQ(TakeLog(), "Mask Back ");
    field->SetText("one two");
    user::Click(*field, Point{2, 15});
    user::Type("x");
    EXPECT_EQ(field->GetText(), "xone two");

    const auto cover = Add(View::Create({0, 0, 400, 300}));
    user::Click(*masked, Point{25, 15});
    cover->SetVisible(false);
    On(*group, kEventControlInterceptSubviewClick, [](Event&) { return kEventHandled; });
    On(*group, kEventControlClick, [&](Event&) { return log += "group", kEventHandled; });
    user::Click(*masked, Point{25, 15});
    EXPECT_EQ(log, "group");
}

TEST_F(Views, TabWalksInReadingOrderPastWhatCannotBeUsed) {
    const auto first = AddButton({10, 10, 80, 30}, "Frst");
    AddButton({}, "Off ")->SetEnabled(false);
    const auto hidden = Add(View::Create());
    AddButton({}, "Gone", hidden.get());
    hidden->SetVisible(false);
    const auto field = Add(EditText::Create({10, 50, 100, 30}));
    const auto last = AddButton({10, 90, 80, 30}, "Last");
    window->SetDefaultButton(last);
    window->SetCancelButton(first);

    window->SetFocus(first.get());
    user::Type(' ');
    EXPECT_EQ(log, "") << "a focus that can't be seen takes no keys";
    for (View* expected : std::vector<View*>{field.get(), last.get(), first.get()}) {
        user::Type(kKeyTab);
        EXPECT_EQ(window->GetFocus(), expected);
    }
    user::Type(' ');
    user::Type(kKeyTab, kShiftKey);
    user::Type(kKeyTab, kShiftKey);
    user::Type("a b");
    user::Type(kKeyReturn);
    user::Type(kKeyEscape);
    EXPECT_EQ(field->GetText(), "a b");
    EXPECT_EQ(log, "Frst Last Frst ");
    EXPECT_FALSE(CheckUserCancel());

    field->RemoveFromSuperview();
    EXPECT_EQ(window->GetFocus(), nullptr);
    user::Type('.', kCommandKey);
    EXPECT_TRUE(CheckUserCancel());
    EXPECT_FALSE(CheckUserCancel());
}

TEST_F(Views, TheFocusIsLentToTheMainViewAndComesBackUnlessItWasMoved) {
    const auto list = Add(View::Create({0, 0, 100, 50}));
    list->SetFocusable(true);
    const auto group = Add(View::Create({0, 100, 400, 50}));
    const auto add = AddButton({0, 0, 80, 30}, "Add ", group.get()),
               stop = AddButton({100, 0, 80, 30}, "Stop", group.get());
    window->SetMainView(list);

    window->SetFocus(add.get());
    add->SetEnabled(false);
    add->SetVisible(false);
    EXPECT_EQ(window->GetFocus(), list.get());
    add->SetVisible(true);
    EXPECT_EQ(window->GetFocus(), list.get());
    add->SetEnabled(true);
    EXPECT_EQ(window->GetFocus(), add.get());

    group->SetVisible(false);
    EXPECT_EQ(window->GetFocus(), list.get());
    group->SetVisible(true);
    EXPECT_EQ(window->GetFocus(), add.get());

    add->SetEnabled(false);
    user::Type(kKeyTab);
    add->SetEnabled(true);
    EXPECT_EQ(window->GetFocus(), stop.get());
    stop->RemoveFromSuperview();
    Add(stop, group.get());
    stop->SetVisible(false);
    stop->SetVisible(true);
    EXPECT_EQ(window->GetFocus(), list.get());
}

TEST_F(Views, MenuKeysAskBeforeTheyFireAndFieldsKeepTheirOwn) {
    const auto menu = Menu::Create();
    menu->AppendItem(
        {.text = "Do", .commandID = FourCC("Do  "), .shortcut = {'d', kCommandKey}, .isEnabled = false});
    menu->AppendItem({.text = "Remove", .commandID = FourCC("Remv"), .shortcut = {kKeyDelete, 0}});
    menu->AppendItem({.text = "Go", .commandID = FourCC("Go  "), .shortcut = {kKeyReturn, 0}});
    GetMenuBar().AppendItem({.text = "File", .submenu = menu});
    window->SetTitleStripHeight(40);
    window->ShowMenuBar();  // whose items must not fire their keys a second time
    bool isPossible = true;
    On(GetApplicationEventTarget(), kEventCommandUpdateStatus, [&](Event& event) {
        EnableMenuCommand(event.Get(kParamCommand).commandID, isPossible);
        return kEventHandled;
    });
    user::Type('d', kCommandKey);
    user::Type(kKeyDelete);
    user::Type(kKeyEnter);
    window->SetDefaultButton(AddButton({}, "Dflt"));
    user::Type(kKeyReturn);
    EXPECT_EQ(TakeLog(), "Do   Remv Go   Dflt ");
    user::Do({user::Key(kKeyDelete, 0, true), user::Key(kKeyReturn, 0, true)});
    EXPECT_EQ(log, "") << "held keys press nothing again";

    const auto field = Add(EditText::Create({10, 50, 100, 30}));
    field->SetText("ab");
    window->SetFocus(field.get());
    user::Do({user::Key(kKeyHome), user::Key(kKeyDelete), user::Key('d', kCommandKey)});
    EXPECT_EQ(field->GetText(), "b");
    EXPECT_EQ(TakeLog(), "Do   ");

    window->SetFocus(nullptr);
    isPossible = false;
    user::Type('d', kCommandKey);
    EXPECT_EQ(log, "");
}

TEST_F(Views, APopupSetsItsValueAndTimersGoOnWhileItIsOpen) {
    const auto popup = Add(PopupButton::Create({10, 100, 200, 30}));
    popup->SetCommandID(FourCC("Pop "));
    for (const char* text : {"One", "Two & three"}) popup->GetMenu().AppendItem({.text = text});
    popup->GetMenu().AppendItem({.text = "Other…", .commandID = FourCC("Othr")});
    user::Do({user::Press(*popup), [&] { EXPECT_EQ(popup->GetHilite(), kPartMenu); }, user::Release(),
              user::Choose("Two & three")});
    EXPECT_EQ(popup->GetValue(), 2);
    user::Do({user::Press(*popup), user::Release(), user::Key(kKeyEscape), user::Press(*popup),
              user::Release(), user::Choose("Other…")});
    EXPECT_EQ(log, "Pop  Othr ");
    popup->GetMenu().DeleteItems(2);
    EXPECT_EQ(popup->GetText(), "One");

    // Near the top of the screen the chosen item can't lie on the button.
    while (popup->GetMenu().CountItems() < 20) popup->GetMenu().AppendItem({.text = "More"});
    popup->SetValue(20);
    user::Do({user::Press(*popup), user::Release(), user::Choose("One")});
    EXPECT_EQ(popup->GetValue(), 1);
    user::Do(
        {user::Press(*popup), user::Release(), user::PressAgain(1), user::Release(),
         [&] { EXPECT_EQ(popup->GetHilite(), 0) << "a second click ends it, though the mouse hasn't moved"; },
         user::Key(kKeyEscape)});
    popup->SetValue(20);
    const auto tremble = [&] {
        for (int move = 0; move < 10; ++move) user::Move(*popup, Point{100.0 + move % 2, 15})();
    };
    user::Do({user::Press(*popup), tremble, user::Release(), user::PressAgain(), tremble, user::Release(),
              user::Key(kKeyEscape)});
    EXPECT_EQ(popup->GetValue(), 20) << "a double click chooses nothing, however unsteady";
    user::Do({user::Press(*popup), user::Move(*popup, Point{100, 75}), tremble, user::Release()});
    EXPECT_NE(popup->GetValue(), 20) << "a drag chooses also where it has begun";
}

TEST_F(Views, AContextualMenuIsAskedAboutAndOpensByMouseAndKeyboard) {
    const CHIView view = Add(MenuView::Create({0, 0, 100, 100}));
    const auto inner = Add(View::Create({0, 0, 100, 100}), view.Get());
    user::Do({user::Press(*inner, {}, 0, MouseButton::kSecondary), user::Release(), user::Choose("Wake")});
    user::Do({user::Key(kKeyF1 + 9, kShiftKey), user::Choose("Wake")});
    EXPECT_EQ(log, "Wake Wake ");
}

TEST_F(Views, AShadowReachesBeyondTheFrameWithoutMovingAnything) {
    constexpr Color kRed{255, 0, 0}, kGreen{0, 255, 0};
    const auto view = Add(View::Create({50, 50, 40, 40}));
    Add(View::Create({10, 10, 5, 5}), view.get())->SetBackground(kGreen);
    On(*view, kEventControlGetPartRegion, [&](Event& event) {
        *event.Get(kParamRegion) = view->GetBounds().Inset(-6, -6);
        return event.Get(kParamPart) == kPartStructure ? kEventHandled : kEventNotHandled;
    });
    Rect dirty;
    On(*view, kEventControlDraw, [&](Event& event) {
        dirty = event.Get(kParamRegion)->GetBounds();
        event.Get(kParamCanvas)->FillRect({-20, -20, 25, 25}, kRed);
        return kEventHandled;
    });
    view->RegionChanged();
    Settle();
    const Image screen = TakeScreenshot(*window);
    EXPECT_EQ(screen.GetPixel(44, 44), kRed);
    EXPECT_NE(screen.GetPixel(43, 43), kRed);
    EXPECT_EQ(screen.GetPixel(60, 60), kGreen);
    EXPECT_EQ(window->GetContentView().GetSubviewHit({47, 47}, true), nullptr);

    view->Invalidate({20, 20, 4, 4});
    view->Render();
    EXPECT_EQ(dirty, (Rect{20, 20, 4, 4}));

    view->RemoveFromSuperview();
    const Image snapshot = view->CreateSnapshot();
    EXPECT_EQ(snapshot.GetSize(), (Size{40, 40}));
    EXPECT_EQ(snapshot.GetPixel(4, 4), kRed);
    EXPECT_EQ(snapshot.GetPixel(10, 10), kGreen);
    EXPECT_EQ(snapshot.GetPixel(30, 30).alpha, 0);
}

TEST_F(Views, HandlesFindConvertAndComplain) {
    const CHIView group = Add(View::Create({10, 10, 100, 100})),
                  field = Add(EditText::Create({80, -5, 50, 30}), group.Get());
    field.SetID(MakeViewID("Fild", 2));
    const CHIView content = CHIView::GetContentView(window.get());
    EXPECT_EQ(content.FindSubview(MakeViewID("Fild", 2)), field);
    EXPECT_FALSE(content.FindSubviewByID(MakeViewID("Fild", 2), false));
    EXPECT_THROW(content.FindSubview(MakeViewID("Fild")), LException);
    EXPECT_THROW(CHIView().SetFrame({}), LException);
    EXPECT_EQ(CHIView().GetText(), "");

    field.SetValue(-12);
    EXPECT_EQ(field.GetText(), "-12");
    field.SendCommand();
    EXPECT_EQ(log, "Fild ");
    EXPECT_EQ(field.GetVisibleRect(), (Rect{0, 5, 20, 25}));
    group.Hide();
    EXPECT_TRUE(field.GetVisibleRect().IsEmpty());
    EXPECT_TRUE(field.IsLatentlyVisible());
}

}  // namespace
