// The view framework as a person meets it: a real program on a real display server.
#include "support/TestDesktop.h"

#include <gmock/gmock.h>

using platform::Point;
using platform::Rect;
using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint32_t kWellColor = 0x123456, kFocusColor = 0x0060E0;

struct Showcase {
    explicit Showcase(TestDesktop::Options options = {}) : desktop(options) {
        // Before that the desktop may still move it.
        EXPECT_TRUE(Eventually([&] { return desktop.Find("frame", "Showcase").Is("active"); }));
        well = desktop.Find("image", "Well");
    }

    testing::AssertionResult Says(const std::string& line) {
        if (program.WaitForOutput(line + "\n")) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "no \"" << line << "\" in\n" << program.GetOutput();
    }
    bool IsFocused(const std::string& role, const std::string& name) {
        return Eventually([&] { return desktop.Find(role, name).Is("focused"); });
    }
    /// For those who want to look: KAVEL_SCREENSHOTS names a folder.
    void Photograph(const std::string& name) {
        if (const char* folder = getenv("KAVEL_SCREENSHOTS"))
            desktop.SaveScreenshot(folder + ("/" + name + ".png"));
    }

    TestDesktop desktop;
    Process& program = desktop.Start(Quoted(KAVEL_SHOWCASE));
    Control well;
};

TEST(Desktop, TheKeyboardAloneWorksEveryControlWithAVisibleFocus) {
    Showcase show;
    TestDesktop& desktop = show.desktop;
    desktop.Run("setxkbmap de -option compose:caps");
    desktop.Keys("dead_acute e Multi_key o c x Tab 4 x 2 Tab");
    ASSERT_TRUE(show.IsFocused("combo box", "Kind:"));
    const Rect popup = desktop.Find("combo box", "Kind:").frame;
    EXPECT_TRUE(Eventually([&] { return desktop.GetScreen().Find(kFocusColor) == popup.Inset(-4, -4); }));
    desktop.Keys("Down space");
    desktop.Find("menu item", "Rock & Roll");
    show.Photograph("popup");
    desktop.Keys("Down Return");
    ASSERT_TRUE(Eventually([&] { return desktop.Find("combo box", "Kind:").description == "Rock & Roll"; }));
    desktop.Keys("Tab a Return b Tab space Tab Tab Tab");
    ASSERT_TRUE(show.IsFocused("push button", "Save"));
    desktop.Keys("space");
    EXPECT_TRUE(show.Says("saved [é©x] [42] [Rock & Roll] [a\nb] 1"));

    desktop.Keys("ctrl+n alt+f");
    EXPECT_FALSE(desktop.Find("menu item", "Never").Is("enabled"));
    show.Photograph("menu");
    desktop.Keys("Down Return");
    desktop.Find("label", "Is <b>this</b> still wanted?");
    ASSERT_TRUE(show.IsFocused("push button", "Go On"));
    show.Photograph("alert");
    EXPECT_THAT(desktop.Run("xprop -id $(xdotool getactivewindow) WM_TRANSIENT_FOR _NET_WM_STATE"),
                testing::AllOf(HasSubstr("window id"), HasSubstr("_NET_WM_STATE_MODAL")));
    desktop.Keys("ctrl+q ctrl+s");
    EXPECT_TRUE(show.Says("answer 3"));
    ASSERT_TRUE(show.IsFocused("push button", "Save"));
    desktop.Keys("alt+F4");
    EXPECT_EQ(show.program.WaitForEnd(), 0);
    EXPECT_THAT(show.program.GetOutput(), testing::AllOf(Not(HasSubstr("Nevr")), Not(HasSubstr("quit"))));
}

TEST(Desktop, AScreenReaderNamesAndWorksEveryControl) {
    Showcase show;
    TestDesktop& desktop = show.desktop;
    std::string read;
    for (const Control& control : desktop.ListControls())
        if (control.Is("focusable") && control.role != "menu item")
            read += control.role + " " + control.name + "; ";
    EXPECT_EQ(
        read,
        "text Title:; text Season:; combo box Kind:; text Notes:; check box Keep it private; image Well; "
        "push button Ask…; push button Save; ");
    EXPECT_EQ(desktop.Find("progress bar", "Progress").text, "40");

    desktop.SetText(desktop.Find("text", "Title:"), "Dunes");
    desktop.Press(desktop.Find("check box", "Keep it private"));
    EXPECT_TRUE(Eventually([&] { return desktop.Find("check box", "").Is("checked"); }));
    const Control dot = desktop.Find("push button", "Dot 2");
    EXPECT_EQ(dot.frame, (Rect{show.well.frame.x + 80, show.well.frame.y + 20, 40, 40}));
    desktop.Press(dot);
    EXPECT_TRUE(show.Says("pressed Dot 2"));

    // A dialog keeps a screen reader from the window behind it, like everybody else.
    desktop.Press(desktop.Find("push button", "Ask…"));
    const Control cancel = desktop.Find("push button", "Cancel");
    desktop.Press(desktop.Find("check box", "Keep it private"));
    desktop.Press(cancel);
    ASSERT_TRUE(show.Says("answer 2"));
    desktop.Press(desktop.Find("push button", "Save"));
    EXPECT_TRUE(show.Says("saved [Dunes] [] [Film] [] 1"));
}

TEST(Desktop, TheMouseMovesTheWindowOpensMenusAndBringsTooltips) {
    Showcase show;
    TestDesktop& desktop = show.desktop;
    EXPECT_THAT(desktop.Run("xprop -id $(xdotool getactivewindow) WM_NORMAL_HINTS"),
                HasSubstr("minimum size: 400 by 440"));
    const Point strip = desktop.Find("frame", "Showcase").frame.GetOrigin() + Point{300, 20};
    desktop.MoveMouse(strip);
    desktop.Run("xdotool mousedown 1");
    int moves = 0;
    EXPECT_TRUE(Eventually([&] {
        desktop.MoveMouse(strip - Point{double(++moves % 10 * 10), 0});
        return desktop.GetScreen().Find(kWellColor).x < show.well.frame.x;
    }));
    desktop.Run("xdotool mouseup 1");

    const Rect save = desktop.Find("push button", "Save").frame;
    desktop.MoveMouse({save.x + 8, desktop.Find("image", "Well").frame.GetBottom() - 4});
    const Rect tip = desktop.Find("tool tip", "Drop <i>here").frame;
    ASSERT_TRUE(save.Contains(tip.GetCenter()));
    desktop.Click(tip.GetCenter());
    EXPECT_TRUE(show.Says("saved [] [] [Film] [] 0")) << "the tooltip took the click";

    desktop.Run("xdotool getactivewindow windowsize 520 560");
    ASSERT_TRUE(
        Eventually([&] { return desktop.Find("push button", "Save").frame == save.Offset(100, 100); }));

    desktop.MoveMouse(desktop.Find("image", "Well").frame.GetCenter());
    desktop.Find("tool tip", "Drop <i>here");
    desktop.Click(desktop.Find("menu item", "File"));
    desktop.Click(desktop.Find("menu item", "Quit"));
    EXPECT_EQ(show.program.WaitForEnd(), 0);
}

TEST(Desktop, ADoubleClickOnTheTitleStripMinimisesTheWindow) {
    Showcase show;
    TestDesktop& desktop = show.desktop;
    const std::string getState =
        "xprop _NET_WM_STATE -id " + desktop.Run("printf %s $(xdotool getactivewindow)");
    const Point strip = desktop.Find("frame", "Showcase").frame.GetOrigin() + Point{300, 20};
    // Again and again, since a busy desktop may still be moving the window when the second click comes.
    EXPECT_TRUE(Eventually([&] {
        desktop.Click(strip, 1, 2);
        return desktop.Run(getState).find("HIDDEN") != std::string::npos;
    }));
}

TEST(Desktop, TakesFilesFromAnotherProgramAndRefusesText) {
    Showcase show;
    TestDesktop& desktop = show.desktop;
    const std::string odd = desktop / ("100% sûr: 日本語 #1 " + std::string(150, 'x') + ".mkv"),
                      plain = desktop / "b.avi";
    const Point middle = show.well.frame.GetCenter(), edge = show.well.frame.GetOrigin() + Point{1, 40};
    EXPECT_TRUE(desktop.DropFiles({odd, plain}, middle, [&] {
        EXPECT_TRUE(Eventually([&] { return desktop.GetScreen().At(edge) != kWellColor; })) << "no hilite";
        EXPECT_THAT(show.program.GetOutput(), Not(HasSubstr("dropped")));
    }));
    EXPECT_TRUE(show.Says("dropped " + odd + "\ndropped " + plain));
    EXPECT_TRUE(Eventually([&] { return desktop.GetScreen().At(edge) == kWellColor; }));
    EXPECT_FALSE(desktop.DropText("no file", middle));
}

TEST(Desktop, PicturesCrossTheClipboardPixelForPixel) {
    Showcase show;
    TestDesktop& desktop = show.desktop;
    RunFFmpeg("-f lavfi -i testsrc2=size=1280x720,noise=alls=40 -frames:v 1 -pix_fmt rgb24 " +
              Quoted(desktop / "in.png"));
    desktop.SetClipboard("image/png", desktop / "in.png");
    desktop.Keys("shift+Tab shift+Tab shift+Tab ctrl+v ctrl+c");
    ASSERT_TRUE(show.Says("command copy"));
    for (const std::string format : {"png", "tiff"}) {
        desktop.SaveClipboard("image/" + format, desktop / ("out." + format));
        EXPECT_EQ(FrameHashes(desktop / ("out." + format), "-pix_fmt rgb24"),
                  FrameHashes(desktop / "in.png", "-pix_fmt rgb24"));
    }
}

TEST(Desktop, ChoosesFilesAndChecksThemAfterwards) {
    Showcase show;
    TestDesktop& desktop = show.desktop;
    RunFFmpeg("-f lavfi -i testsrc2 -frames:v 1 " + Quoted(desktop / "real.png"));
    WriteWholeFile(desktop / "fake.png", {'n', 'o'});
    for (const char* name : {"fake.png", "real.png"}) {
        desktop.Keys("ctrl+o");
        ASSERT_TRUE(Eventually(
            [&] { return desktop.Run("xdotool getactivewindow getwindowname || true") == "Choose\n"; }));
        desktop.Type(desktop / name);
        desktop.Keys("Return");
        ASSERT_TRUE(Eventually(
            [&] { return desktop.Run("xdotool getactivewindow getwindowname || true") == "Showcase\n"; }));
        ASSERT_TRUE(show.IsFocused("text", "Title:")) << "keys would be lost";
    }
    EXPECT_TRUE(show.Says("chose " + desktop / "real.png"));
    EXPECT_THAT(show.program.GetOutput(), Not(HasSubstr("fake")));
}

TEST(Desktop, ScriptsAndASecondStartReachTheProgramAlsoUnderAnAlert) {
    Showcase show;
    TestDesktop& desktop = show.desktop;
    desktop.Click(desktop.Find("push button", "Ask…"));
    desktop.Find("dialog", "");
    EXPECT_EQ(desktop.Start(Quoted(KAVEL_SHOWCASE) + " one two").WaitForEnd(), 0);
    EXPECT_TRUE(show.Says("noted one\nnoted two"));

    const auto call = [&](const std::string& what) {
        return desktop.Run("dbus-send --print-reply --dest=org.example.Showcase /org/example/Showcase " +
                           what + " 2>&1 || true");
    };
    const std::string get = "org.freedesktop.DBus.Properties.Get string:org.example.Showcase string:";
    EXPECT_THAT(call(get + "Version"), HasSubstr("string \"1.0\""));
    EXPECT_THAT(call(get + "Missing"), HasSubstr("UnknownProperty"));
    EXPECT_THAT(call("org.example.Showcase.Note int32:1"), HasSubstr("InvalidArgs"));
    EXPECT_THAT(call("org.freedesktop.DBus.Introspectable.Introspect"), HasSubstr("<method name=\"Note\">"));

    Process& monitor = desktop.Start("dbus-monitor");
    ASSERT_TRUE(monitor.WaitForOutput("NameLost"));
    EXPECT_THAT(call("org.example.Showcase.Reveal 'string:/no where/ä.mp4'"), HasSubstr("int32 0"));
    for (const char* seen : {"member=ShowItems", "file:///no%20where/%C3%A4.mp4",
                             "application://org.example.Showcase.desktop", "double 0.25"})
        EXPECT_TRUE(monitor.WaitForOutput(seen)) << seen;
}

TEST(Desktop, AnIdleWindowCostsNextToNothingAndOnlyWhatChangesIsPainted) {
    Showcase show;
    show.desktop.Type("a");
    ASSERT_TRUE(Eventually([&] { return show.desktop.Find("text", "Title:").text == "a"; }));
    const std::string drawsBefore = show.program.GetOutput();
    ASSERT_THAT(drawsBefore, HasSubstr("drawn"));
    show.desktop.Keys("b Tab 1 Tab");
    ASSERT_TRUE(show.IsFocused("combo box", "Kind:"));

    // A busy machine makes every wake-up dearer, so one quiet second is enough.
    double share = 0;
    EXPECT_TRUE(Eventually([&] {
        const double before = show.program.GetProcessorSeconds();
        sleep(1);
        return (share = show.program.GetProcessorSeconds() - before) < 0.01;
    })) << share;
    EXPECT_EQ(show.program.GetOutput(), drawsBefore);
}

class DesktopAtScale : public testing::TestWithParam<TestDesktop::Options> {};

TEST_P(DesktopAtScale, IsSharpAndTakesClicksKeysAndDrops) {
    const double scale = GetParam().scale;
    Showcase show(GetParam());
    TestDesktop& desktop = show.desktop;
    desktop.MoveMouse({1, 1});
    Rect well;
    ASSERT_TRUE(Eventually([&] {
        return (well = desktop.GetScreen().Find(kWellColor)).GetSize() ==
               platform::Size{276 * scale, 96 * scale};
    }));
    desktop.MoveMouse({0, 0});  // Weston learns where the mouse is from a move after its start
    if (GetParam().wayland) desktop.SetWindowOrigin(well.GetOrigin() - show.well.frame.GetOrigin());
    show.Photograph(std::string(GetParam().wayland ? "wayland-" : "x11-") + std::to_string(scale));

    // Enlarged pixels would make the edge of the white dot two or more pixels wide.
    const auto countBlurred = [&] {
        const auto screen = desktop.GetScreen();
        int blurred = 0;
        for (Point point = well.GetOrigin() + Point{0, 30 * scale}; point.x < well.x + 80 * scale; ++point.x)
            blurred += screen.At(point) != kWellColor && screen.At(point) != 0xFFFFFF;
        return blurred;
    };
    EXPECT_TRUE(Eventually([&] { return countBlurred() <= 4; })) << countBlurred();

    desktop.Click(desktop.Find("check box", ""), 1, 3);  // fast clicks all count
    desktop.Click(desktop.Find("text", "Season:"));
    desktop.Type("7");
    desktop.Click(desktop.Find("combo box", "Kind:"));
    desktop.Find("menu item", "Series");
    desktop.Keys("Down Return");
    ASSERT_TRUE(show.Says("command Kind"));
    desktop.Click(desktop.Find("push button", "Save"));
    EXPECT_TRUE(show.Says("saved [] [7] [Series] [] 1"));
    EXPECT_TRUE(desktop.DropFiles({desktop / "a film.mkv"}, well.GetCenter()));
    EXPECT_TRUE(show.Says("dropped " + desktop / "a film.mkv"));
}

INSTANTIATE_TEST_SUITE_P(Desktop, DesktopAtScale,
                         testing::Values(TestDesktop::Options{false, 1.5}, TestDesktop::Options{false, 2},
                                         TestDesktop::Options{true, 2}),
                         [](const auto& info) {
                             return (info.param.wayland ? "Wayland" : "X11") +
                                    std::to_string(int(info.param.scale * 100));
                         });

}  // namespace
