#include "platform/graphics/Canvas.h"
#include "platform/graphics/ImageFile.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

#include <numbers>

using namespace platform;

namespace {

constexpr Color kRed{255, 0, 0}, kBlue{0, 0, 255};

void WriteText(const std::string& path, std::string_view text) {
    WriteWholeFile(path, std::vector<uint8_t>(text.begin(), text.end()));
}

}  // namespace

TEST(Region, CombinesInsetsAndReadsBitmaps) {
    const Region box(Rect{10, 10, 100, 20});
    const Region ring = box.Subtracted(box.Inset(1, 1));
    EXPECT_EQ(ring.GetBounds(), box.GetBounds());
    EXPECT_TRUE(ring.Contains({10.9, 20}));
    EXPECT_FALSE(ring.Contains({11, 20}));
    EXPECT_FALSE(ring.Contains({110, 20}));
    EXPECT_EQ(ring.Inset(-10, -10), Region(Rect{0, 0, 120, 40})) << "the hole closes";
    EXPECT_TRUE(ring.Inset(1, 1).IsEmpty());
    EXPECT_EQ(Region(Rect{0.5, 0.5, 1, 1}).GetBounds(), (Rect{0, 0, 2, 2}));

    const uint8_t bits[] = {0x01, 0xC0, 0x80, 0x3F};  // 10 wide; what lies behind doesn't count
    EXPECT_EQ(Region::FromBitmap(bits, 10, 2, 2).GetRects(), (std::vector<Rect>{{7, 0, 3, 1}, {0, 1, 1, 1}}));
    EXPECT_TRUE(Region::FromBitmap(bits, 10, 3, 2).IsEmpty()) << "too few bytes";
}

TEST(Canvas, ShadowsFallTheSameWayUnderRotationAndEndWithTheirState) {
    for (const double density : {1.0, 2.0}) {
        Canvas canvas(Size{100, 100}, density);
        {
            const CanvasStateSaver saver(canvas);
            canvas.SetShadow({{0, 20}, 4, kBlue});
            canvas.Translate(50, 20);
            canvas.Rotate(std::numbers::pi / 2);  // clockwise: the bar that points right now points down
            canvas.FillRect({0, -10, 20, 20}, kRed);
        }
        canvas.FillRect({0, 0, 10, 10}, kRed);
        const Image image = canvas.TakeImage();
        const auto at = [&](double x, double y) {
            return image.GetPixel(int(x * density), int(y * density));
        };
        EXPECT_EQ(at(50, 30), kRed);
        EXPECT_EQ(at(50, 15), kTransparent);
        EXPECT_EQ(at(50, 50), kBlue);
        EXPECT_NEAR(at(50, 60).alpha, 120, 30) << "half at the edge";
        EXPECT_EQ(at(50, 65), kTransparent);
        EXPECT_EQ(at(5, 25), kTransparent);
    }
}

TEST(Canvas, MasksStretchOverTheirRectangleAndMultiplyWithAlpha) {
    Canvas ramp(100, 1);
    ramp.FillGradient(Path().AddRect({0, 0, 100, 1}), {{0, 0}, {100, 0}, {{0, kBlack}, {1, kTransparent}}});
    Canvas canvas(Size{300, 40}, 1.5);
    canvas.Translate(50, 10);
    canvas.ClipToMask(ramp.TakeImage(), {0, 0, 200, 20});
    canvas.Translate(-50, -10);  // the mask stays where it was put
    canvas.MultiplyAlpha(0.5);
    canvas.FillRect({0, 0, 300, 40}, kRed);
    const Image image = canvas.TakeImage();
    EXPECT_EQ(image.GetPixel(70, 30).alpha, 0);
    EXPECT_EQ(image.GetPixel(80, 10).alpha, 0);
    EXPECT_NEAR(image.GetPixel(76, 16).alpha, 127, 3);
    EXPECT_NEAR(image.GetPixel(225, 43).alpha, 64, 3);
    EXPECT_NEAR(image.GetPixel(373, 30).alpha, 0, 3);
}

TEST(Canvas, ArcsRunClockwiseAndClipsNest) {
    Canvas canvas(40, 40);
    canvas.Clip(Region(Rect{0, 0, 40, 40}).Subtracted(Rect{20, 20, 4, 4}));
    canvas.FillPath(Path().MoveTo({20, 20}).AddArc({20, 20}, 20, 0, std::numbers::pi / 2).Close(), kRed);
    const Image image = canvas.CopyImage();
    EXPECT_EQ(image.GetPixel(28, 28), kRed);
    for (const auto& [x, y] : {std::pair{28, 12}, {12, 28}, {38, 38}, {22, 22}})
        EXPECT_EQ(image.GetPixel(x, y), kTransparent) << x << "," << y;
    canvas.StrokePath(Path().AddArc({20, 20}, 15, std::numbers::pi, std::numbers::pi / 2), kBlue, 2);
    EXPECT_EQ(canvas.CopyImage().GetPixel(9, 9), kBlue);
    EXPECT_EQ(canvas.CopyImage().GetPixel(3, 12), kTransparent) << "a line leads to where the arc begins";
    canvas.Clip(Rect());
    canvas.FillRect({0, 0, 40, 40}, kBlue);
    EXPECT_EQ(canvas.CopyImage().GetPixel(28, 28), kRed) << "an empty clip lets nothing through";
}

TEST(Canvas, DrawingsStaySharpAndSeamlessAtEveryDensity) {
    const ScratchFolder folder;
    WriteText(folder / "tile.svg", R"(<svg xmlns="http://www.w3.org/2000/svg" width="10" height="10">
        <rect width="10" height="10" fill="#00f"/><rect width="4" height="10" fill="#f00"/></svg>)");
    for (const double density : {1.0, 1.5, 2.0}) {
        const Image tile = ReadSVGFile(folder / "tile.svg", density);
        EXPECT_EQ(tile.GetWidth(), int(10 * density));
        EXPECT_EQ(tile.GetSize(), (Size{10, 10}));
        Canvas canvas(Size{32, 10}, density);
        for (const double x : {1, 11, 21}) canvas.DrawImage(tile, {x, 0, 10, 10});  // between pixels at 1.5
        const Image image = canvas.TakeImage();
        for (int x = 2; x < int(31 * density); ++x) {
            const Color color = image.GetPixel(x, 5);
            EXPECT_TRUE(color == kRed || color == kBlue) << "x " << x << " at " << density;
        }
    }
    EXPECT_FALSE(ReadImageFile(folder / "tile.svg")) << "a stranger's drawing could name other files";
}

TEST(ImageFile, KeepsThePixelsOfEveryKindOfPNGAndWritesTIFF) {
    const ScratchFolder folder;
    const auto decode = [&](const std::string& name) {
        RunFFmpeg("-i " + (folder / name) + " -pix_fmt rgba -f rawvideo " + (folder / "raw"));
        return ReadWholeFile(folder / "raw");
    };
    for (const std::string options : {"pal8", "rgb48be", "ya8", "rgb24 -flags +ildct"}) {
        RunFFmpeg("-f lavfi -i testsrc=size=64x48 -frames:v 1 -pix_fmt " + options + " " +
                  (folder / "in.png"));
        WriteWholeFile(folder / "out.tiff",
                       WriteTIFF(ReadImageFile(folder / "in.png").Cropped(0, 0, 99, 99)));
        const std::vector<uint8_t> expected = decode("in.png"), actual = decode("out.tiff");
        ASSERT_EQ(actual.size(), expected.size()) << options;
        int worst = 0;
        for (size_t i = 0; i < actual.size(); ++i) worst = std::max(worst, std::abs(actual[i] - expected[i]));
        EXPECT_LE(worst, options == "rgb48be" ? 4 : 0) << options;
    }
}

TEST(TextLayout, TellsItsLinesAndTruncates) {
    const Font font{"DejaVu Sans", 13};
    const std::string text = "Ein ziemlich langer Name, קצת עברית und Ελληνικά";
    const TextLayout wrapped({{text, font, kBlack}}, 120, TextAlign::Right);
    ASSERT_GE(wrapped.GetLines().size(), 3u);
    for (const TextLine& line : wrapped.GetLines()) {
        EXPECT_NEAR(line.bounds.GetRight(), 120, 1);
        EXPECT_NEAR(line.baseline - line.bounds.y, GetFontMetrics(font).ascent, 1);
    }
    EXPECT_NEAR(TextLayout({{text, font, kBlack}}).GetWidth(), MeasureText(text, font), 1);
    EXPECT_EQ(TruncateText(text, font, MeasureText(text, font), Truncation::End), text);
    const std::string cut = TruncateText(text, font, 120, Truncation::Middle);
    EXPECT_TRUE(cut.starts_with("Ein") && cut.ends_with("ικά") && cut.find("…") != cut.npos) << cut;
    EXPECT_LE(MeasureText(cut, font), 120);
}
