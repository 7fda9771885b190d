// What the views hand to the desktop, and what reaches them from other threads and programs.
#include "platform/base/PropertyList.h"
#include "platform/ui/Controls.h"
#include "support/Shell.h"
#include "support/WidgetTest.h"
#include "ui/core/Utilities.h"
#include "ui/services/Pasteboard.h"
#include "ui/skin/ProgressBars.h"
#include "ui/text/TFilePathView.h"

#include <future>
#include <thread>

using namespace platform;

namespace {

using Services = WidgetTest;

TEST_F(Services, ALinkOpensByMouseAndKeyboardButOnlyASecureAddress) {
    OpenedAddresses opened;
    const CHIView text = StaticText::Create({0, 0, 200, 20}, "Read the terms");
    content.AddSubview(text);
    user::Click(*text);
    SetHyperlink(text, "terms", "https://example.org/terms");
    const Color link = GetThemeColor(ThemeColor::kLink, Appearance::kPaper);
    const Rect words =
        FindPixels(text->CreateSnapshot(), [&](Color c) { return c.alpha > 128 && c.blue > link.blue - 9; });
    EXPECT_NEAR(words.x, MeasureText("Read the ", GetThemeFont(kThemeSystemFont)), 2);

    user::Click(*text);
    user::Type(kKeyTab);
    user::Type(kKeyReturn);
    EXPECT_EQ(opened.Take(), "https://example.org/terms https://example.org/terms ");
    SetHyperlink(text, "terms", "file:///bin/sh");
    user::Click(*text);
    EXPECT_EQ(opened.Take(), "");
}

// There is no file manager to ask here, so whatever is revealed has its folder opened.
TEST_F(Services, APathBarOpensFoldersAndRevealsByControlClickAndMenu) {
    OpenedAddresses opened;
    const ScratchFolder users;
    const ScopedEnvironment home("HOME", users / "ada");
    std::filesystem::create_directories(users / "ada/My films");
    WriteWholeFile(users / "ada/My films/a.mp4", {0});
    const CHIView view = TFilePathView::Create({0, 0, 300, 28}, window.get());
    view.SetTitle(users / "ada/My films/a.mp4");
    const auto& elements = TFilePathView::FromHIView(view)->GetElements();
    const Point folder = elements.at(1).hitRect.GetCenter(), film = elements.at(2).hitRect.GetCenter();
    const std::string ada = "file://" + users / "ada";

    Click(folder);
    EXPECT_EQ(opened.Take(), ada + "/My%20films ");
    Click(folder, kCommandKey);
    EXPECT_EQ(opened.Take(), ada + " ");
    Drag(folder, film);
    EXPECT_EQ(opened.Take(), "");
    Click(film);
    EXPECT_EQ(opened.Take(), ada + "/My%20films ") << "a file is never started";

    user::Do({user::Press(*view, elements[0].hitRect.GetCenter(), 0, MouseButton::kSecondary),
              user::Choose("Show in Folder"), user::Release()});
    EXPECT_EQ(opened.Take(), ada + "/My%20films ") << "the item itself, wherever the click was";
}

TEST_F(Services, TheLaunchersIconCarriesTheBarUntilTheEnd) {
    skin.Add("icon", 128, 128, kBlue);
    skin.Add("progressbg_center", 1, 8, kGreen);
    skin.Add("progress_center", 1, 8, kRed);
    CustomDockProgressBar dock("icon.png");
    dock.Begin(0.25);
    EXPECT_EQ(FindColor(GetShownIcon(), kRed), (Rect{0, 104, 32, kThemeLargeProgressHeight}));
    EXPECT_EQ(FindColor(GetShownIcon(), kGreen), (Rect{32, 104, 96, kThemeLargeProgressHeight}));
    dock.End();
    EXPECT_EQ(ColorAt(GetShownIcon(), 10, 110), kBlue);
    dock.SetBaseImage({});
    dock.End();
    EXPECT_FALSE(GetShownIcon());
}

TEST_F(Services, OtherThreadsPostEventsAndHaveAWindowDrawn) {
    constexpr EventType kNews = MakeEventType("test", 1);
    const std::thread::id mainThread = std::this_thread::get_id();
    std::vector<int> news;
    const EventHandler listener(GetApplicationEventTarget(), {kNews}, [&](Event& event) {
        EXPECT_EQ(std::this_thread::get_id(), mainThread);
        news.push_back(event.Get(kParamPosition));
        return kEventHandled;
    });
    std::atomic<int> draws = 0;
    const EventHandler drawer(*content, {kEventControlDraw}, [&](Event&) {
        EXPECT_EQ(std::this_thread::get_id(), mainThread);
        ++draws;
        return kEventNotHandled;
    });
    content.Invalidate();
    UCarbonUI::RenderRootView(window.get());
    EXPECT_EQ(draws, 1);

    content.Invalidate();
    const WindowRef gone = Window::Create(WindowClass::kDocument, {9, 9}).get();
    auto drawsOnReturn = std::async(std::launch::async, [&] {
        for (const int number : {1, 2}) {
            Event event(kNews);
            event.Set(kParamPosition, number);
            PostEvent(std::move(event));
        }
        UCarbonUI::RenderRootView(gone);
        UCarbonUI::RenderRootView(window.get());
        return draws.load();
    });
    ASSERT_TRUE(WaitUntil([&] {
        return news.size() == 2 &&
               drawsOnReturn.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }));
    EXPECT_EQ(drawsOnReturn.get(), 2);
    EXPECT_EQ(news, (std::vector{1, 2}));
}

TEST(Pasteboard, AnItemsFileIsItsOwnOrItsFirstRecording) {
    const ScratchFolder folder;
    WriteWholeFile(folder / "show.mpg", {0});
    PropertyData alias;
    ASSERT_EQ(TFSSpec(folder / "show.mpg").MakeAlias(alias), noErr);
    const auto find = [](const PropertyValue& recordings) {
        PasteboardItem item;
        item.flavors[FourCC("Gorv")] = WritePropertyListXML(PropertyDictionary{{"recordings", recordings}});
        return GetPasteboardItemSourceFile(item);
    };
    const auto listOf = [](const PropertyValue& file) {
        return PropertyArray(1, PropertyDictionary{{"file", file}});
    };
    EXPECT_EQ(find(listOf(alias)), TFSSpec(folder / "show.mpg"));
    for (const PropertyValue& damaged :
         std::initializer_list<PropertyValue>{"no list", PropertyArray(), PropertyArray(1, 7),
                                              listOf("no alias"), listOf(PropertyData{1, 2, 3})})
        EXPECT_FALSE(find(damaged));

    PasteboardItem item;
    item.flavors[FourCC("Gorv")] = {'x'};
    EXPECT_FALSE(GetPasteboardItemSourceFile(item));
    item.flavors[kFlavorFile] = {'/', 'a'};
    EXPECT_EQ(GetPasteboardItemSourceFile(item), TFSSpec("/a"));
}

}  // namespace
