#include "platform/base/MainLoop.h"
#include "platform/graphics/Canvas.h"
#include "platform/graphics/ImageFile.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

#include <random>
#include <thread>

namespace {

using platform::Image;
using platform::PixelLayout;

std::vector<uint8_t> Pixel(const Image& image, int x, int y) {
    const uint8_t* pixel = image.GetRow(y) + 4 * x;
    return {pixel, pixel + 4};
}

}  // namespace

TEST(Image, LayoutsBecomeOne) {
    const uint8_t pixels[] = {128, 255, 100, 0, 0, 0, 0, 0};
    using Bytes = std::vector<uint8_t>;
    EXPECT_EQ(Pixel(Image::Copy(pixels, PixelLayout::ARGB, 1, 1, 8), 0, 0), (Bytes{0, 50, 128, 128}));
    EXPECT_EQ(Pixel(Image::Copy(pixels, PixelLayout::XRGB, 1, 1, 8), 0, 0), (Bytes{0, 100, 255, 255}));
    EXPECT_EQ(Pixel(Image::Copy(pixels, PixelLayout::BGRX, 1, 1, 8), 0, 0), (Bytes{128, 255, 100, 0}));
    EXPECT_FALSE(Image::Copy(pixels, PixelLayout::ARGB, 3, 1, 8));
    EXPECT_FALSE(Image::Copy(pixels, PixelLayout::ARGB, 0, 1, 8));
}

TEST(ImageFile, ReadsWhatForeignToolsWriteAndTheyReadOurs) {
    const ScratchFolder folder;
    for (const char* format : {"png", "jpg", "tiff", "bmp", "gif"}) {
        const std::string file = folder / "picture." + format;
        RunFFmpeg("-f lavfi -i color=0x49B655:size=64x48 -frames:v 1 " + file);
        const std::vector<uint8_t> bytes = ReadWholeFile(file);
        EXPECT_EQ(platform::ReadImageInfo(bytes).width, 64) << format;
        const Image image = platform::ReadImageFile(file);
        ASSERT_TRUE(image) << format;
        EXPECT_EQ(image.GetHeight(), 48);
        const std::vector<uint8_t> pixel = Pixel(image, 30, 20);
        const int tolerance = std::string(format) == "gif" ? 90 : 3;  // a few colors, scattered
        EXPECT_NEAR(pixel[0], 0x55, tolerance) << format;
        EXPECT_NEAR(pixel[2], 0x49, tolerance) << format;

        WriteWholeFile(folder / "ours.png", platform::WritePNG(image));
        WriteWholeFile(folder / "ours.jpg", platform::WriteJPEG(image));
        for (const char* ours : {"ours.png", "ours.jpg"}) {
            RunFFmpeg("-i " + (folder / ours) + " -pix_fmt rgb24 -f rawvideo " + (folder / "raw"));
            const std::vector<uint8_t> raw = ReadWholeFile(folder / "raw");
            ASSERT_EQ(raw.size(), 64u * 48 * 3);
            const std::vector<uint8_t> first = Pixel(image, 0, 0);
            EXPECT_NEAR(raw[0], first[2], tolerance) << ours;
            EXPECT_NEAR(raw[2], first[0], tolerance) << ours;
        }
        // Damaged files give no picture or a part of one, never more.
        std::mt19937 random(1);
        for (int round = 0; round < 60; ++round) {
            std::vector<uint8_t> damaged(bytes.begin(), bytes.begin() + long(random() % bytes.size()));
            for (int i = 0; i < 3 && !damaged.empty(); ++i)
                damaged[random() % damaged.size()] = uint8_t(random());
            platform::ReadImage(damaged);
        }
    }
}

TEST(Canvas, DrawsTextOffTheMainThreadAndWithoutADisplay) {
    platform::EnsureApplication();
    Image image;
    std::thread([&] {
        platform::Canvas canvas(200, 100);
        platform::TextRun run;
        run.text = "Füße\nund mehr";
        run.font.size = 30;
        run.color = {255, 255, 0, 255};
        const platform::TextLayout text({run}, 200, platform::TextAlign::Center);
        EXPECT_GT(text.GetHeight(), 55);
        EXPECT_GT(text.GetWidth(), 60);
        EXPECT_LE(text.GetWidth(), 200);
        canvas.DrawText(text, 0, 0, 2, platform::Color{0, 0, 255, 255});
        image = canvas.TakeImage();
    }).join();
    int letters = 0, outline = 0;
    for (int y = 0; y < 100; ++y) {
        for (int x = 0; x < 200; ++x) {
            const std::vector<uint8_t> pixel = Pixel(image, x, y);
            letters += pixel == std::vector<uint8_t>{0, 255, 255, 255};
            outline += pixel == std::vector<uint8_t>{255, 0, 0, 255};
        }
    }
    EXPECT_GT(letters, 300);
    EXPECT_GT(outline, 300);
    EXPECT_EQ(Pixel(image, 0, 50)[3], 0) << "around the text the canvas stays clear";
}

TEST(Canvas, OutlinesEachPieceOfALine) {
    const auto countOutline = [](const std::vector<std::string>& pieces) {
        std::vector<platform::TextRun> runs;
        for (const std::string& piece : pieces) runs.push_back({piece, {"", 30}, {255, 255, 0, 255}});
        platform::Canvas canvas(200, 50);
        canvas.DrawText(platform::TextLayout(runs, 200), 4, 4, 2);
        const Image image = canvas.TakeImage();
        int count = 0;
        for (int i = 0; i < 200 * 50; ++i)
            count += Pixel(image, i % 200, i / 200) == std::vector<uint8_t>{0, 0, 0, 255};
        return count;
    };
    EXPECT_GT(countOutline({"one ", "two", " three"}), countOutline({"one two three"}) * 0.9);
}

TEST(Canvas, DrawsPicturesScaledAndBlended) {
    platform::Canvas small(2, 1);
    small.FillRect({0, 0, 1, 1}, {255, 0, 0, 255});
    small.FillRect({1, 0, 1, 1}, {0, 0, 255, 255});
    const Image source = small.TakeImage();
    std::vector<uint8_t> target(100 * 50 * 4, 255);
    {
        platform::Canvas canvas(target.data(), PixelLayout::BGRX, 100, 50, 400);
        canvas.DrawImage(source, {10, 10, 80, 30}, 0.5);
    }
    EXPECT_EQ(target[0], 255);
    const uint8_t* const left = &target[25 * 400 + 15 * 4];
    EXPECT_NEAR(left[0], 128, 2);
    EXPECT_NEAR(left[2], 255, 2);
    const uint8_t* const right = &target[25 * 400 + 85 * 4];
    EXPECT_NEAR(right[0], 255, 2);
    EXPECT_NEAR(right[2], 128, 2);
}
