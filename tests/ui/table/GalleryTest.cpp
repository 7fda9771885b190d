// The framework's own views as a person meets them: in a real program on a real display server.
#include "support/TestDesktop.h"
#include "support/TestSkin.h"

#include <gmock/gmock.h>

using platform::Point;
using platform::Rect;

namespace {

struct Gallery {
    explicit Gallery(TestDesktop::Options options = {}) : desktop(options) {
        // Stripes two points wide, which fall on whole pixels at every scale that is tried.
        std::vector<TestSkin::Patch> stripes;
        // The stripes start at 0, 4 and so on up to 32, so the magenta reaches from 0 to 34. The
        // scale test relies on that width.
        for (double x = 0; x < 36; x += 4) stripes.push_back({{x, 0, 2, 32}, kMagenta});
        skin.Add("button_add.active", 120, 32, kBlue, stripes);
        skin.Add("button_add.clickmask", 120, 32, platform::kBlack);
        std::filesystem::create_directories(desktop / "Videos");
        WriteWholeFile(desktop / "Videos/A film.mp4", {});
        // Stands in for the desktop's way of opening things, and there is no file manager on the bus.
        std::ofstream(desktop / "xdg-open") << "#!/bin/sh\necho \"open $1\" >>\"$HOME/opened\"\n";
        // Without the execute permission the search along PATH would pass over this script and
        // take the system's own xdg-open.
        std::filesystem::permissions(desktop / "xdg-open", std::filesystem::perms::owner_all);
        program = &desktop.Start("env PATH=\"$HOME:$PATH\" " + Quoted(KAVEL_GALLERY) + " " +
                                 Quoted(skin.GetFolder()));
        EXPECT_TRUE(Eventually([&] { return desktop.Find("frame", "Gallery").Is("active"); }));
    }

    bool Says(const std::string& line) { return program->WaitForOutput(line + "\n"); }
    bool Shows(const std::string& role, const std::string& name, const std::string& state) {
        return Eventually([&] { return desktop.Find(role, name).Is(state); });
    }
    std::string GetRows() {
        std::string names;
        for (const Control& control : desktop.ListControls())
            names += control.role == "list item" ? control.name + " " : "";
        return names;
    }
    // The names are compared whole, in order and with the space after the last one, as in "2 3 1
    // ".
    bool HasRows(const std::string& names) {
        return Eventually([&] { return GetRows() == names; });
    }

    TestSkin skin;
    TestDesktop desktop;
    Process* program;
};

}  // namespace

TEST(DesktopGallery, TheKeyboardAndAScreenReaderWorkEveryView) {
    Gallery gallery;
    TestDesktop& desktop = gallery.desktop;
    for (const Control& control : desktop.ListControls()) {
        EXPECT_FALSE(control.Is("focusable") && (control.name.empty() || control.role == "filler"))
            << control.role << " at " << control.path;
    }
    desktop.Find("label", "214");
    desktop.Run("setxkbmap de");  // has accents; for a missing one xdotool lends a key for too short a time
    desktop.Keys("Tab");
    EXPECT_TRUE(gallery.Shows("push button", "Add", "focused"));
    desktop.Keys("space Tab Left space");
    EXPECT_TRUE(gallery.Says("added"));
    // The file is missing until the script has run once; "|| true" lets the command succeed
    // meanwhile, so that the polling goes on.
    EXPECT_TRUE(
        Eventually([&] { return desktop.Run("cat \"$HOME/opened\" || true").ends_with("/Videos\n"); }));

    desktop.Keys("Tab Right space");
    EXPECT_TRUE(gallery.Shows("table column header", "Details", "selected"));
    // alt+Down selects the last row, 10000, and Up goes to 9999. ctrl+shift+Up then moves that row
    // above 9998, F2 opens its name, the dead accent and e make é, and Return commits it.
    desktop.Keys("Tab alt+Down Up ctrl+shift+Up F2 dead_acute e Return");
    EXPECT_TRUE(gallery.HasRows("9996 9997 é 9998 10000 ")) << gallery.GetRows();
    EXPECT_TRUE(gallery.Shows("list item", "é", "selected"));
    // The selected row é is the third of the five that end with row 10000, so its position is
    // 9998. The row named 9998 now stands at 9999.
    desktop.Keys("Tab Tab Tab Tab Tab space");
    EXPECT_TRUE(gallery.Says("remove 9998"));
    desktop.Keys("Tab");
    EXPECT_TRUE(gallery.Shows("label", "One\nTwo\nThree\nFour\nFive", "focused"));

    desktop.Press(desktop.Find("list item", "9996"));
    EXPECT_TRUE(gallery.Shows("list item", "9996", "selected"));
}

class DesktopGalleryAtScale : public testing::TestWithParam<TestDesktop::Options> {};

TEST_P(DesktopGalleryAtScale, SkinsAreSharpAndRowsTakeTheWheelDragsAndDrops) {
    const double scale = GetParam().scale;
    Gallery gallery(GetParam());
    TestDesktop& desktop = gallery.desktop;
    desktop.MoveMouse({1, 1});
    Rect stripes;
    // Waits until the skin is drawn at exactly its scaled size: 51 x 48 pixels at 1.5 and 68 x 64
    // at 2.
    ASSERT_TRUE(Eventually([&] {
        return (stripes = desktop.GetScreen().Find(0xFF00FF)).GetSize() ==
               platform::Size{34 * scale, 32 * scale};
    }));
    const TestDesktop::Screen screen = desktop.GetScreen();
    // A stripe is 2 * scale pixels wide. At 1.5, columns 0 to 2 are magenta and 3 to 5 blue; a
    // smoothed enlargement would give mixed colours at the edges and fail.
    for (int x = 0; x < 34 * scale; ++x)
        ASSERT_EQ(screen.At({stripes.x + x, stripes.y + 5}), int(x / (2 * scale)) % 2 ? 0x0000FFu : 0xFF00FFu)
            << x;

    // From the button at 11,11 to the name in a row that is so far down.
    const auto inRows = [&](double rows) {
        return stripes.GetOrigin() + Point{60 * scale, (109 + 40 * rows) * scale};
    };
    // From the middle of the first row to the lower part of the third, whose nearest gap is the
    // one below it, so 1 lands after 3.
    desktop.Drag(inRows(0.5), inRows(2.8));
    EXPECT_TRUE(gallery.HasRows("2 3 1 4 5 6 ")) << gallery.GetRows();
    // 1.8 lies in the second row, nearest to the gap at 2. The red line is awaited there while the
    // file still hovers, within one pixel for rounding.
    EXPECT_TRUE(desktop.DropFiles({desktop / "Videos/A film.mp4"}, inRows(1.8), [&] {
        EXPECT_TRUE(
            Eventually([&] { return std::abs(desktop.GetScreen().Find(0xFF0000).y - inRows(2).y) <= 1; }));
    }));
    EXPECT_TRUE(gallery.Says("dropped before 3"));
    desktop.Click(inRows(2), 5);
    EXPECT_TRUE(Eventually([&] { return !gallery.GetRows().starts_with("2 "); }));
}

// The name comes from the wayland flag alone. A second value with the same flag would produce a
// duplicate name, which GoogleTest rejects.
INSTANTIATE_TEST_SUITE_P(Desktop, DesktopGalleryAtScale,
                         testing::Values(TestDesktop::Options{false, 1.5}, TestDesktop::Options{true, 2}),
                         [](const auto& info) { return info.param.wayland ? "Wayland200" : "X11150"; });
