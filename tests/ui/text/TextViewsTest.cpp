/*
 * Draws text and views into images and checks what comes out: where the ink ends, how strong it
 * is, and what the views report about themselves. Draw runs a callback on a fresh canvas and
 * returns its image, in which FindInk and FindStrongestAlpha look for the text. Several expected
 * positions are worked out from a measurement of the same string, with a tolerance, rather than
 * written down as fixed numbers. Text and Layouts are two names for one fixture, which supplies
 * the window and its content. Within a test the order matters, since later checks build on the
 * state that earlier steps left.
 */
#include "core/Errors.h"
#include "platform/ui/Application.h"
#include "support/TestTable.h"
#include "support/WidgetTest.h"
#include "ui/draw/CATSUITextBox.h"
#include "ui/draw/ThemeText.h"
#include "ui/draw/ViewGeometry.h"
#include "ui/services/WindowLayout.h"
#include "ui/text/HIStaticTextTruncationFixer.h"
#include "ui/text/TBoxedStaticText.h"
#include "ui/text/TFilePathView.h"
#include "ui/text/TTextView.h"

using namespace platform;

namespace {

using Text = WidgetTest;

// Thirteen words of H: the spaces give places to break a line, and no letter reaches below the
// baseline.
const std::string kLong = "HHHH HHHH HHHH HHHH HHHH HHHH HHHH HHHH HHHH HHHH HHHH HHHH HHHH";

// Samples at whole steps from the area's corner, leaving out the right and bottom edges. An empty
// area gives 0, which would pass any check for faint text.
int FindStrongestAlpha(const Image& image, const Rect& area) {
    int strongest = 0;
    for (double y = area.y; y < area.GetBottom(); ++y) {
        for (double x = area.x; x < area.GetRight(); ++x)
            strongest = std::max<int>(strongest, ColorAt(image, x, y).alpha);
    }
    return strongest;
}

Image Draw(const std::function<void(Canvas&)>& draw) {
    Canvas canvas(Size{300, 100}, 2);
    draw(canvas);
    return canvas.TakeImage();
}

// Sums up the bar as one word per element, each followed by a space: "-" when hidden, the first
// byte and "~" when drawn narrower than its full width, else the whole name. A shortened "third
// folder" becomes "t~".
std::string Describe(const TFilePathView& bar) {
    std::string text;
    for (const PathElement& element : bar.GetElements()) {
        const std::string name = element.displayName.GetUTF8CString();
        text += !element.isVisible                       ? "-"
                : element.drawnWidth < element.fullWidth ? name.substr(0, 1) + "~"
                                                         : name;
        text += " ";
    }
    return text;
}

}  // namespace

TEST_F(Text, ALineStandsOnItsBaselineBesideItsAnchor) {
    // The share is the part of the width that lies left of the anchor at x 150: none, half or all
    // of it.
    for (const auto& [side, share] :
         {std::pair{TextAlign::Left, 0.0}, {TextAlign::Center, 0.5}, {TextAlign::Right, 1.0}}) {
        ThemeTextStyle style{.justification = side};
        const double width = MeasureThemeText("HIH", style).width;
        const Rect ink = FindInk(Draw([&](Canvas& canvas) {
            style.context = &canvas;
            // The returned x is where the line ends. Centred text ends half its width to the right
            // of 150, right-aligned text at 150 itself.
            EXPECT_NEAR(DrawThemeTextLine("HIH", style, 150, 50).x, 150 + (1 - share) * width, 0.5);
        }));
        EXPECT_NEAR(ink.x, 150 - share * width + 1, 1.5);
        EXPECT_NEAR(ink.GetBottom(), 50, 0.5);
    }
    EXPECT_GT(MeasureThemeTextHeight(kLong, {.wraps = true, .wrapWidth = 100}),
              4 * MeasureThemeText(kLong, {}).height);
    EXPECT_THROW(RGBAColorForIndex(9), LException);
}

TEST_F(Text, WhatDoesNotFitFadesOut) {
    const Image line = Draw([](Canvas& canvas) {
        CATSUITextBox(kThemeSystemFont, &canvas).DrawFitted(std::string(40, 'H'), {10, 50, 100, 16}, 30);
    });
    // The box runs from x 10 to 110. The text is still at full strength around 60 but faint in the
    // last ten units, and the ink ends before the box does.
    EXPECT_GT(FindStrongestAlpha(line, {60, 40, 20, 10}), 230);
    EXPECT_LT(FindStrongestAlpha(line, {100, 40, 10, 10}), 100);
    EXPECT_NEAR(FindInk(line).GetRight(), 107, 3);

    CCocoaTextRenderer renderer(kLong);
    renderer.SetRenderMode(CCocoaTextRenderer::kFadeLastLine);
    // One height is without a limit on the width, so it is that of a single line; the width is
    // that of the text broken at 100.
    const double height = renderer.MeasureText().height, right = renderer.MeasureText(100).width;
    const Image lines = Draw([&](Canvas& canvas) {
        // 2.7 lines leave room for two whole ones. The third is left out, and the second, now the
        // last, fades at its right end while the first stays strong there.
        renderer.DrawInContext(canvas, {0, 0, 100, 2.7 * height});
    });
    EXPECT_LT(FindInk(lines).GetBottom(), 2 * height) << "no line is cut through";
    EXPECT_GT(FindStrongestAlpha(lines, {right - 6, 0, 6, height}), 230);
    EXPECT_LT(FindStrongestAlpha(lines, {right - 6, height + 1, 6, height}), 100);
    EXPECT_GT(FindStrongestAlpha(lines, {0, height + 1, 20, height}), 230);

    renderer.SetLineBreakMode(CCocoaTextRenderer::LineBreakMode::TruncateMiddle);
    // Truncation in the middle replaces wrapping, so the text that took several lines at this
    // width is now one line high.
    EXPECT_EQ(renderer.MeasureText(100).height, height);
    EXPECT_LE(renderer.MeasureText(100).width, 100);
    EXPECT_TRUE(CCocoaTextRenderer(TCFString()).MeasureText().IsEmpty());
}

TEST_F(Text, ABoxedTextFollowsItsStyleBitsAndProperties) {
    const CHIView view = TBoxedStaticText::Create({0, 0, 200, 40}, window.get());
    view.SetTitle("HIH");
    const auto findText = [&] {
        // Tells the text from the box behind it by its strong red.
        return FindPixels(view->CreateSnapshot(), [](Color c) { return c.red > 200; });
    };
    // By default the box fills 34 of the 40 units of height, and fades from alpha 230 at the top
    // to under 50 in its last row.
    EXPECT_EQ(FindInk(view->CreateSnapshot()), (Rect{0, 0, 200, 34}));
    EXPECT_EQ(ColorAt(view->CreateSnapshot(), 0, 0).alpha, 230);
    EXPECT_LT(ColorAt(view->CreateSnapshot(), 0, 33).alpha, 50);
    EXPECT_NEAR(findText().GetCenter().x, 100, 1.5);
    EXPECT_NEAR(findText().GetCenter().y, 20, 1.5);
    view.SetValue(TBoxedStaticText::kAlignRight | TBoxedStaticText::kLowBaseline);
    EXPECT_NEAR(findText().GetRight(), 199, 2);
    EXPECT_NEAR(findText().GetBottom(), 30, 1);

    view->SetProperty(FourCC("ALIG"), "LEFT");
    view->SetProperty(FourCC("BGBX"), "1");
    view->SetProperty(FourCC("WRAP"), "0");
    view->SetProperty(FourCC("BCOL"), "#0000FF");
    TViewPlus::ApplyNibPropertiesInTree(content);
    // With the properties applied the blue covers all 40 units, no longer just the upper 34.
    EXPECT_EQ(FindColor(view->CreateSnapshot(), kBlue), (Rect{0, 0, 200, 40}));
    view->SetCommandID(FourCC("Text"));
    Click({150, 25});
    Click({5, 25});
    // Two clicks give one command: x 5 lies on the left-aligned HIH, x 150 well to the right of
    // it.
    EXPECT_EQ(TakeCommands(), "Text ");
    view.SetTitle(kLong);
    EXPECT_LT(findText().x, 3);
    EXPECT_NEAR(findText().GetRight(), 185, 8);
    EXPECT_EQ(view->Describe().name, kLong);
}

TEST_F(Text, APathBeginsAtTheDesktopOrAUsersFolder) {
    const ScratchFolder users;
    // HOME decides where the desktop and the user's folder lie. XDG_CONFIG_HOME names a folder
    // that the test does not create, to keep the settings of the real account out of the result.
    const ScopedEnvironment home("HOME", users / "ada"), configuration("XDG_CONFIG_HOME", users / "none");
    const CHIView view = TFilePathView::Create({0, 0, 2000, 28}, window.get());
    const TFilePathView& bar = *TFilePathView::FromHIView(view);
    // "Desktop backup" begins like the desktop but is not inside it, so whole folder names must be
    // compared. A slash at the end adds no element, a title that is no path stays one element, and
    // an empty title gives none.
    const std::pair<std::string, const char*> cases[] = {
        {users / "ada/Desktop/a:b.mov", "Desktop a:b.mov "},
        {users / "ada/Desktop backup/film", "ada Desktop backup film "},
        {users / "bob/Videos/", "bob Videos "},
        {"Beside each film", "Beside each film "},
        {"", ""},
    };
    for (const auto& [title, elements] : cases) {
        view.SetTitle(title);
        EXPECT_EQ(Describe(bar), elements);
    }
    view.SetTitle("/no/such");
    ASSERT_EQ(bar.GetElements().size(), 3u);
    // Outside the users' folders the path begins at the root: "/", "no" and "such" make three. The
    // root's display name may vary, but not be empty.
    EXPECT_EQ(bar.GetElements()[0].path, "/");
    EXPECT_FALSE(bar.GetElements()[0].displayName.IsEmpty());

    view.SetTitle(users / "bob/first folder/second folder/third folder/the last one");
    std::vector<std::string> stages;
    // The starting width is read once, with everything in full. The frame then shrinks by one unit
    // at a time, and a stage is noted whenever the description changes.
    for (double width = bar.EstimateWidth(); width > 40; --width) {
        view.SetFrame({0, 0, width, 28});
        ASSERT_LE(bar.EstimateWidth(), width);
        if (stages.empty() || stages.back() != Describe(bar)) stages.push_back(Describe(bar));
    }
    // The folder in the middle gives way first; the last element stays longest and ends as "t~".
    // The check below does not fix the order of its stages.
    EXPECT_EQ(stages[1], "bob first folder s~ third folder the last one ");
    EXPECT_THAT(stages, testing::IsSupersetOf({"bob f~ - third folder the last one ",
                                               "bob - - - the last one ", "- - - - t~ "}));
}

TEST_F(Text, ATextViewBreaksItsLinesAnewAndScrollsByKey) {
    const CHIView view = TTextView::Create();
    const CHIView scrollView = PutInScrollView(content, view);
    TTextView& text = *TTextView::FromHIView(view);
    std::string lines;
    for (int i = 0; i < 20; ++i) lines += kLong + "\n";
    text.SetText(lines);
    const double height = view.GetFrame().height;
    EXPECT_NEAR(height, text.GetTXNObject().GetHeight() + 10, 1);
    user::Type(kKeyTab);
    user::Type(kKeyEnd);
    // The content is 200 high, so a bottom edge at 200 means that the End key scrolled the text to
    // its end.
    EXPECT_EQ(view.GetFrame().GetBottom(), 200);
    EXPECT_FALSE(FindPixels(content->CreateSnapshot(), [](Color c) {
                     return c.alpha == 255 && c.red < 100;
                 }).IsEmpty());
    platform::ProcessCommand(kCommandCopy);
    const std::vector<uint8_t> copied = *ReadClipboard().items.at(0).Find(kFlavorText);
    // The test selects nothing before copying, yet the whole text reaches the clipboard.
    EXPECT_EQ(std::string(copied.begin(), copied.end()), lines);

    scrollView.OffsetFrameEdges(0, 0, 0, 1000);
    EXPECT_EQ(view.GetFrame().height, height) << "not before the next idle tick";
    LPeriodical::TickSecondList();
    // At the old width each long line took at least two rows, and in the wider view it takes one,
    // so the height about halves. The end of the text stays in sight.
    EXPECT_LT(view.GetFrame().height, height / 1.9);
    EXPECT_EQ(view.GetFrame().GetBottom(), 200);
    text.SetText(lines);
    EXPECT_EQ(view.GetFrame().y, 0);
}

TEST_F(Text, ATruncatedTextKeepsItsWholeAndItsCompanion) {
    const CHIView label = StaticText::Create({100, 0, 100, 20}, ""), icon = View::Create({0, 0, 16, 16});
    Attach<HIStaticTextTruncationFixer>(label, icon);
    label.SetStaticText(kLong);
    EXPECT_EQ(label.GetStaticText(), kLong);
    // GetStaticText still gives the whole string, while the label itself holds the shortened one
    // with the ellipsis.
    EXPECT_TRUE(label->GetText().ends_with("…"));
    EXPECT_NEAR(icon.GetFrame().GetRight(), 104, 8);
    // Moves the left edge 900 units outwards. The label is then 1000 wide, and the whole text
    // returns.
    label.OffsetFrameEdges(0, -900, 0, 0);
    EXPECT_EQ(label->GetText(), kLong);
}

using Layouts = WidgetTest;

TEST_F(Layouts, SubviewsFlowInRows) {
    const CHIView group = View::Create({30, 40, 100, 100});
    std::vector<CHIView> views;
    for (const Size size : {Size{40, 10}, {40, 99}, {40, 20}, {40, 5}, {200, 7}}) {
        group.AddSubview(views.emplace_back(View::Create(Rect::At({}, size))));
    }
    views[1].Hide();
    // In a width of 100, views 0 and 2 share a row 20 high, view 3 would reach 120 and starts the
    // next at y 20, and view 4 gets its own at y 25: 25 + 7 = 32. The hidden view takes no room,
    // or its 99 would show in the height. The view wider than the group sets the width of 200.
    EXPECT_EQ(FlowLayoutSubviews(group), (Size{200, 32}));
    EXPECT_EQ(views[2].GetFrame().GetOrigin(), (Point{40, 0}));
    EXPECT_EQ(views[3].GetFrame().GetOrigin(), (Point{0, 20}));

    // The group is in no window yet, so the point comes back unchanged.
    EXPECT_EQ(ConvertGlobalPointToView({1.5, 2}, views[3]), (Point{1.5, 2}));
    window->SetTitleStripHeight(25);
    content.AddSubview(group);
    // 1 + 0 + 30 = 31 and 2 + 20 + 40 = 62; the title strip of 25 does not count in content
    // coordinates.
    EXPECT_EQ(ConvertViewRectToWindowContent({1, 2, 3, 4}, views[3]), (Rect{31, 62, 3, 4}));
    // The half is lost on the way through global coordinates, so 1.5 returns as 1.
    EXPECT_EQ(ConvertGlobalPointToView(ConvertViewPointToGlobal({1.5, 2}, views[3]), group), (Point{1, 22}));
}

TEST_F(Layouts, AWindowShrinksAndGetsEverythingBack) {
    window->ChangeAttributes(kWindowResizable, 0);
    window->SetSizeLimits({250, 120}, {900, 900});
    const WindowLayout layout = SaveWindowLayoutAndHideToolbar(*window);
    EXPECT_EQ(window->GetAttributes(), 0u);
    // The new size may arrive later than the call returns, hence the wait.
    EXPECT_TRUE(WaitUntil([&] { return content.GetBounds().GetSize() == Size{250, 120}; }));
    RestoreWindowLayout(layout, true);
    EXPECT_EQ(window->GetAttributes(), kWindowCloseBox | kWindowResizable);
    EXPECT_TRUE(WaitUntil([&] { return content.GetBounds().GetSize() == Size{300, 200}; }));
}
