// Windows and the layouts that they are made from.
#include "core/AppPreferences.h"
#include "ui/attachments/TWindowSaverAttachment.h"
#include "ui/core/Stage.h"
#include "ui/core/TViewPlus.h"
#include "ui/core/TWindow.h"
#include "ui/core/Utilities.h"

#include <gmock/gmock.h>

using namespace platform;

namespace {

using Windows = Stage;

class Probe : public TViewPlus {
    VIEW_CLASS(Probe, "Probe", "test", "Prob")
    explicit Probe(View& view) : TViewPlus(view) {}
    void FinishInitialize(TCarbonEvent&) override {
        seen = GetView().GetTitle().GetUTF8CString() + " " + std::to_string(GetValue()) + " " +
               std::to_string(int(Frame().width));
    }
    void ApplyNibProperties() override {
        seen += " " + std::to_string(GetView()->GetIntegerProperty(FourCC("CLIC")).value_or(0));
    }
    std::string seen;
};

TEST_F(Windows, ALayoutSetsValuesBeforeAViewInitialisesAndAnchorsHoldItInPlace) {
    Probe::RegisterClass();
    const Layout layout = Layout::Parse(R"(<layout>
        <window name="W" title="@4007/3" size="400,200" min-size="400,100" max-size="401,900" resizable="yes" title-strip="40">
          <view class="Probe" id="Prob:7" frame="10,10,50,20" title="skin" value="300" max="250" anchors="center-x bottom">
            <property tag="CLIC" value="2"/>
          </view>
          <group id="Wide" frame="0,0,400,20" anchors="all"/>
        </window></layout>)");
    TWindowPlus object;
    ASSERT_EQ(object.AttachWindowRef(layout.CreateWindow("W")), noErr);
    object.FinishCreate();
    Window& made = *object.GetWindowRef();
    EXPECT_EQ(TWindow::FromWindowRef(&made), &object);
    EXPECT_EQ(TWindow::FromWindowRef(window.get()), nullptr);
    EXPECT_EQ(made.GetTitle(), "Please enter a number.");
    EXPECT_EQ(made.GetMaximumSize(), (Size{400, 900}));
    const CHIView probe = object.FindSubview(MakeViewID("Prob", 7)),
                  wide = object.FindSubview(MakeViewID("Wide"));
    EXPECT_EQ(Probe::FromHIView(probe)->seen, "skin 250 50 2");
    EXPECT_EQ(wide.GetNextView(), probe);

    Present(made);
    object.SetHeight(340, true);
    ASSERT_TRUE(WaitUntil([&] { return made.GetContentBounds().height == 300; }));
    made.SetContentBounds(Rect::At(made.GetContentBounds().GetOrigin(), {500, 300}));
    Settle();
    EXPECT_EQ(probe.GetFrame(), (Rect{60, 110, 50, 20}));
    EXPECT_EQ(wide.GetFrame(), (Rect{0, 0, 500, 120}));

    const auto cell = View::Create();
    layout.FillView("W", *cell);
    EXPECT_EQ(cell->GetBounds(), (Rect{0, 0, 400, 200}));
    EXPECT_EQ(cell->GetSubviews()[0]->GetID(), MakeViewID("Wide"));

    made.Dispose();
    EXPECT_EQ(object.GetWindowRef(), nullptr);
}

TEST_F(Windows, ALayoutsFaultsAreNamed) {
    for (const auto& [view, complaint] : std::initializer_list<std::pair<std::string, const char*>>{
             {R"(<buton/>)", "unknown element"},
             {R"(<button id="Okay" comand="ok  "/>)", R"(<button id="Okay">: unknown attribute comand)"},
             {R"(<button command="ok"/>)", "four characters"},
             {R"(<group frame="1,2,3"/>)", "4 numbers"},
             {R"(<group frame="1,2,3,nan"/>)", "no number"},
             {R"(<text title="@4007/999"/>)", "no text"},
             {R"(<text color="#12345"/>)", "unknown word"},
             {R"(<view class="Nobody"/>)", "Nobody"},
             {R"(<group>)", "line 1"}}) {
        const std::string xml = "<layout><window name='W' size='9,9'>" + view + "</window></layout>";
        EXPECT_THAT([&] { Layout::Parse(xml).CreateWindow("W"); },
                    testing::ThrowsMessage<LayoutError>(testing::HasSubstr(complaint)));
    }
    EXPECT_EQ(TWindow().CreateFromNib("W", "no such layout"), kErrLayoutNotFound);
    EXPECT_EQ(Window::GetAll().size(), 1u);
}

TEST_F(Windows, AModalWindowBlocksItsParentAndRestsTheMenus) {
    GetMenuBar().AppendItem({.text = "Do", .commandID = FourCC("Do  "), .shortcut = {'d', kCommandKey}});
    const auto button = AddButton({10, 10, 80, 30}, "Push");
    TWindowPlus sheet;
    sheet.AttachWindowRef(Window::Create(WindowClass::kSheet, {100, 100}));
    EXPECT_EQ(FindSheetOfWindow(window.get()), nullptr);
    user::Do({[&] { sheet.GetWindowRef()->RunModalLoop(); },
              [&] { EXPECT_EQ(FindSheetOfWindow(window.get()), sheet.GetWindowRef()); }, user::Press(*button),
              user::Release(), user::Key('d', kCommandKey), [&] { sheet.Close(); }});
    EXPECT_FALSE(GetMenuBar().GetItem(1).isEnabled);
    EXPECT_EQ(log, "");

    // A loop alone blocks nothing.
    user::Do({[&] { window->RunModalLoop(); }, user::Press(*button), user::Release(),
              [&] { window->QuitModalLoop(); }});
    EXPECT_EQ(log, "Push ");
}

TEST_F(Windows, KeysDontStayWithAMenuBarThatHadThemWhenTheWindowWasLeft) {
    GetMenuBar().AppendItem({.text = "File", .submenu = Menu::Create()});
    window->SetTitleStripHeight(40);
    window->ShowMenuBar();
    window->SetDefaultButton(AddButton({10, 10, 80, 30}, "Push"));
    constexpr char32_t kKeyF10 = kKeyF1 + 9;
    user::Do({user::Key(kKeyF10), user::Key(kKeyEscape)});
    const auto other = Window::Create(WindowClass::kDocument, {100, 100});
    Present(*other);
    Present(*window);
    user::Type(kKeyReturn);
    EXPECT_EQ(log, "Push ");
    other->Dispose();
}

TEST_F(Windows, AMenuThatIsLeftWithoutAChoiceGivesTheKeysBack) {
    const auto menu = Menu::Create();
    menu->AppendItem({.text = "Open"});
    GetMenuBar().AppendItem({.text = "File", .submenu = menu});
    window->SetTitleStripHeight(40);
    window->ShowMenuBar();
    const auto button = AddButton({10, 10, 80, 30}, "Push");
    const auto ground = Add(View::Create({200, 100, 50, 50}));
    user::Type(kKeyTab);
    constexpr char32_t kKeyF10 = kKeyF1 + 9;
    user::Do({user::Key(kKeyF10), user::Key(kKeyDown), user::Key(kKeyEscape)});
    user::Type(' ');
    EXPECT_EQ(log, "Push ");
    user::Do({user::Key(kKeyF10)});
    user::Click(*ground);
    user::Type(kKeyTab);
    user::Type(' ');
    EXPECT_EQ(log, "Push Push ");
}

TEST_F(Windows, AVeryLongHelpTextIsFoldedAndShortened) {
    const auto view = Add(View::Create({0, 0, 50, 20}));
    view->SetHelpText(std::string(4000, 'W'));
    const Size size = user::SeeHelp(*view);
    EXPECT_GT(size.width, 300);
    EXPECT_LT(size.width, 600);
    EXPECT_GT(size.height, 100);
    EXPECT_LT(size.height, 400);
}

TEST_F(Windows, TheHelpTextOfAPopupIsWhatItHasNoRoomFor) {
    const auto popup = Add(PopupButton::Create({0, 50, 60, 30}));
    popup->GetMenu().AppendItem({.text = "German (for the visually impaired)"});
    const double width = user::SeeHelp(*popup).width;
    EXPECT_TRUE(width > 150 && width < 300) << width;
}

TEST_F(Windows, TheSaverKeepsPlaceSizeAndVisibility) {
    using Saver = TWindowSaverAttachment;
    const auto reopen = [] {
        const auto opened = Window::Create(WindowClass::kDocument, {300, 200});
        opened->SetTitleStripHeight(40);
        opened->SetSizeLimits({200, 150}, {500, 400});
        Attach<Saver>(opened.get(), "Test", Saver::kPosition | Saver::kSize | Saver::kVisibility);
        Saver::RestoreWindowState(opened.get(), true);
        return opened;
    };
    {
        const auto first = reopen();
        EXPECT_TRUE(first->IsVisible());
        first->SetContentBounds({40, 90, 320, 240});
        first->Hide();
        PostNotification({kApplicationWillTerminateNotification, nullptr, {}});
    }
    EXPECT_EQ(GetAppPreference("Test position"), PropertyValue("{40, 90}"));
    EXPECT_FALSE(reopen()->IsVisible());

    for (const auto& [position, size, bounds] :
         std::initializer_list<std::tuple<const char*, const char*, Rect>>{
             {"{40, 90}", "{320, 240}", {40, 90, 320, 240}},
             {"{120,\t 300}", "{9, 9000}", {120, 300, 200, 400}},
             {"{120; 300}", "{-5, 300}", {0, 40, 300, 200}},
             {"{0, 300}", "nonsense", {0, 40, 300, 200}}}) {
        SetAppPreference("Test position", position);
        SetAppPreference("Test size", size);
        EXPECT_EQ(reopen()->GetContentBounds(), bounds) << position;
    }
    SetAppPreference("Test size", {});
    for (const char* position : {"{9000, 9000}", "{640, 90}", "{40, 790}"}) {  // the screen was larger
        SetAppPreference("Test position", position);
        const auto opened = reopen();
        const Rect bounds = opened->GetStructureBounds();
        EXPECT_EQ(opened->GetScreenBounds().Intersected(bounds), bounds) << position;
    }
}

TEST_F(Windows, APanelOpensAgainWhereItWas) {
    constexpr Rect kPlace{200, 150, 300, 200};
    const auto panel = Window::Create(WindowClass::kFloating, kPlace.GetSize());
    panel->SetContentBounds(kPlace);
    for (int time = 0; time < 2; ++time) {
        panel->Show();
        Settle();
        EXPECT_EQ(panel->GetContentBounds(), kPlace);
        panel->Hide();
        user::MoveHidden(*panel, {0, -37});
        EXPECT_EQ(panel->GetContentBounds(), kPlace) << "the place that is saved";
    }
}

TEST_F(Windows, TheyComeWhollyOntoAScreenThatHasBecomeSmaller) {
    const Layout layout = Layout::Parse(R"(<layout>
        <window name="Fixed" size="300,200"/>
        <window name="Free" size="300,800" min-size="300,800" max-size="32000,32000" resizable="yes"/></layout>)");
    for (const auto& [name, before, after] : std::initializer_list<std::tuple<const char*, Rect, Rect>>{
             {"Fixed", {700, 500, 300, 400}, {500, 400, 300, 400}},
             {"Free", {700, 500, 700, 900}, {100, 30, 700, 770}}}) {
        TWindowPlus object;
        ASSERT_EQ(object.AttachWindowRef(layout.CreateWindow(name)), noErr);
        object.FinishCreate();
        Present(*object.GetWindowRef());
        object.SetStructureBounds(before, false);
        user::ChangeScreen();
        EXPECT_EQ(object.GetStructureBounds(), after) << name;
    }
}

}  // namespace
