#include "core/Errors.h"
#include "support/TestSkin.h"
#include "ui/draw/DrawingState.h"
#include "ui/draw/ImageUtilities.h"

using namespace platform;

namespace {

TCGImage Solid(int width, int height, Color color) {
    Canvas canvas(width, height);
    canvas.FillRect({0, 0, double(width), double(height)}, color);
    return TCGImage(canvas.TakeImage());
}

}  // namespace

TEST(SkinImages, EachFileIsLookedForOnce) {
    const TestSkin skin;
    skin.Add("a/b/c", 7, 5, kRed);
    const TCGImage image = GetCachedBundleImage("b/c.png", "a");
    EXPECT_EQ(image.GetSize(), (Size{7, 5}));
    std::filesystem::remove(skin.GetPath("a/b/c"));
    EXPECT_EQ(GetCachedBundleImage("a/b/c.png").image, image.image);
    EXPECT_FALSE(LoadBundlePNGImage("a/b/c.png"));

    for (const char* missing : {"", "a/", "a/b/C.png", "late.png"})
        EXPECT_FALSE(GetCachedBundleImage(missing));
    skin.Add("late", 1, 1, kRed);
    EXPECT_FALSE(GetCachedBundleImage("late.png"));
    EXPECT_TRUE(LoadBundlePNGImage("late.png"));
}

TEST(ImageUtilities, AScaleNarrowsTheWidthOnly) {
    EXPECT_EQ(TCGImage(Solid(65, 32, kRed).image, 2).GetSize(), (Size{32, 32}));
    EXPECT_EQ(TCGImage(Solid(8, 8, kRed).image.WithDensity(1.5)).GetSize(), (Size{5, 5}));
    EXPECT_EQ(FitSizeWithin({200, 100}, {50, 50}, false), (Size{50, 25}));
    EXPECT_EQ(FitSizeWithin({10, 30}, {50, 50}, false), (Size{10, 30}));
    EXPECT_EQ(FitSizeWithin({10, 30}, {50, 50}, true), (Size{16, 50}));
}

TEST(ImageUtilities, CropsStayInsideTheirSourceAndTranslucencyKeepsItsColor) {
    StCGBitmapContext bitmap(20, 10);
    bitmap.GetContext().FillRect({15, 0, 5, 5}, kYellow.WithAlpha(0.5));
    const TCGImage copy = bitmap.CopyImage(false);
    bitmap.GetContext().FillRect({0, 0, 20, 10}, kBlue);
    EXPECT_EQ(ColorAt(bitmap.CopyImage(true).image, 16, 1), kBlue);
    EXPECT_THROW(bitmap.GetContext(), LException);

    const TCGImage part = CropImage(copy, {12, -5, 100, 12});
    EXPECT_EQ(part.GetSize(), (Size{8, 7}));
    EXPECT_EQ(FindColor(part.image, kYellow.WithAlpha(0.5)), (Rect{3, 0, 5, 5}));
    EXPECT_FALSE(CropImage(copy, {20, 0, 5, 5}));
}

TEST(ImageUtilities, ACopyKeepsItsPixelsAndAShiftedOriginKeepsTheClip) {
    Canvas canvas(Size{10, 10}, 2);
    {
        const StClipSaver outer(canvas);
        ClipToIntersection(canvas, Rect{0, 0, 6, 6}, Rect{2, 2, 8, 8});
        const StPortClipOriginSaver inner(canvas, {100, 100});
        canvas.FillRect({100, 103, 10, 10}, kRed.WithAlpha(0.5));
    }
    canvas.FillRect({8, 8, 2, 2}, kBlue);
    const Image copy = CreateRGBACopyOfImage(canvas.TakeImage());
    EXPECT_EQ(FindColor(copy, kRed.WithAlpha(0.5)), (Rect{2, 3, 4, 3}));
    EXPECT_EQ(FindColor(copy, kBlue), (Rect{8, 8, 2, 2}));
    EXPECT_FALSE(CreateRGBACopyOfImage({}));
}

TEST(ImageUtilities, NinePartsTileBetweenTheirCorners) {
    Canvas striped(4, 3);
    striped.FillRect({0, 0, 4, 3}, kWhite);
    striped.FillRect({0, 0, 1, 1}, kBlack);
    NinePartImages parts{Solid(5, 2, kRed),
                         Solid(4, 2, kCyan),
                         Solid(3, 2, kGreen),
                         Solid(5, 1, kCyan),
                         TCGImage(striped.TakeImage()),
                         Solid(3, 1, kCyan),
                         Solid(5, 4, kBlue),
                         Solid(4, 4, kMagenta),
                         Solid(3, 4, kYellow)};
    const auto draw = [&](Size size, bool tile) {
        Canvas canvas(30, 30);
        DrawNinePartImage(canvas, Rect::At({1, 1}, size), parts, tile);
        return canvas.TakeImage();
    };
    const Image tiled = draw({18, 13}, true);
    EXPECT_EQ(FindColor(tiled, kRed), (Rect{1, 1, 5, 2}));
    EXPECT_EQ(FindColor(tiled, kGreen), (Rect{16, 1, 3, 2}));
    EXPECT_EQ(FindColor(tiled, kBlue), (Rect{1, 10, 5, 4}));
    EXPECT_EQ(FindColor(tiled, kYellow), (Rect{16, 10, 3, 4}));
    EXPECT_EQ(FindColor(tiled, kMagenta), (Rect{6, 10, 10, 4}));
    EXPECT_EQ(FindColor(tiled, kBlack), (Rect{6, 3, 9, 7}))
        << "three columns and three rows, the last ones cut";
    EXPECT_EQ(FindColor(tiled, kWhite), (Rect{6, 3, 10, 7}));
    EXPECT_EQ(ColorAt(draw({48, 36}, false), 25, 20), kWhite);
    EXPECT_TRUE(FindColor(draw({8, 6}, true), kCyan).IsEmpty()) << "no room but for the corners";
    parts.center = {};
    EXPECT_TRUE(FindColor(draw({18, 13}, true), kMagenta).IsEmpty()) << "columns of no width";
}

TEST(ImageUtilities, MasksRampAndRadiiAreLimited) {
    const auto alphas = [](const TCGImage& mask, std::vector<int> places) {
        for (int& place : places) place = mask.image.GetPixel(place, 0).alpha;
        return places;
    };
    EXPECT_EQ(alphas(MakeAlphaGradientMask({0, 0}, {80, 0}, {100, 0}), {0, 80, 90, 99}),
              (std::vector{255, 255, 127, 12}));
    EXPECT_EQ(MakeAlphaGradientMask({0, 30}, {0, 20}, {0, 0}).GetSize(), (Size{1, 30}));
    EXPECT_EQ(alphas(MakeFadeMask(20, 18, true, true), {0, 5, 10, 19}), (std::vector{0, 127, 255, 25}));

    for (const auto& [radius, straightFrom] : {std::pair{0.25, 5}, {30.0, 10}, {-1.0, 0}}) {
        Canvas canvas(Size{40, 20}, 8);
        Path path;
        canvas.FillPath(AddRoundedRectPath(path, {0, 0, 40, 20}, radius), kRed);
        const Image topRow = canvas.TakeImage().Cropped(0, 0, 320, 1);
        EXPECT_NEAR(FindColor(topRow, kRed).x, straightFrom, 0.6) << radius;
    }
}
