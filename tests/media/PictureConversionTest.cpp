#include "core/BitStream.h"
#include "media/PictureConversion.h"
#include "support/Tools.h"

#include <cstdlib>
#include <random>

namespace {

using Bytes = std::vector<uint8_t>;

Bytes RandomBytes(size_t size, unsigned seed) {
    std::mt19937 random(seed);
    Bytes bytes(size);
    for (uint8_t& byte : bytes) byte = uint8_t(random());
    return bytes;
}

/// A planar picture with rows that are wider than needed.
struct Planar {
    int32_t width, height;
    ptrdiff_t yRow = width + 5, cRow = (width + 1) / 2 + 3;
    Bytes y = RandomBytes(size_t(yRow * height), 1);
    Bytes cb = RandomBytes(size_t(cRow * ((height + 1) / 2)), 2);
    Bytes cr = RandomBytes(size_t(cRow * ((height + 1) / 2)), 3);

    PicturePlanes Get() { return {y.data(), cb.data(), cr.data(), yRow, cRow, cRow}; }
};

struct Size {
    int32_t width, height;
};
constexpr Size kSizes[] = {{1, 1}, {2, 2}, {7, 5}, {16, 3}, {33, 17}, {64, 64}};

}  // namespace

TEST(PictureConversion, ColorsAreThoseOfFFmpeg) {
    constexpr int kColors = 4096;
    ScratchFolder scratch;
    const std::string yuv = scratch / "yuv", rgb = scratch / "rgb";
    Bytes planes = RandomBytes(3 * kColors, 4);
    for (size_t i = kColors; i < planes.size(); ++i)
        planes[i] = uint8_t(64 + planes[i] / 2);  // ffmpeg overflows beyond
    WriteWholeFile(yuv, planes);
    const std::string size = " -s " + std::to_string(kColors) + "x1 ";
    RunFFmpeg("-f rawvideo -pix_fmt yuv444p" + size + "-i " + yuv +
              " -sws_flags accurate_rnd+full_chroma_int -f rawvideo -pix_fmt rgb24 " + rgb);
    const Bytes expected = ReadWholeFile(rgb);

    Bytes packed, seen(kColors * 8);  // each color fills a pair
    for (int i = 0; i < kColors; ++i) {
        packed.insert(packed.end(), {planes[kColors + i], planes[i], planes[2 * kColors + i], planes[i]});
    }
    Convert2vuyToXRGB(packed.data(), seen.data(), kColors * 2, 1, 0, 0);
    for (int i = 0; i < kColors; ++i) {
        for (int color = 0; color < 3; ++color) {
            ASSERT_NEAR(seen[i * 8 + 1 + color], expected[i * 3 + color], 1) << "colour " << i;
        }
        ASSERT_EQ(GetBE24(&seen[i * 8 + 1]), GetBE24(&seen[i * 8 + 5]));
    }
}

TEST(PictureConversion, LayoutsAgreeForOddSizes) {
    for (const auto [width, height] : kSizes) {
        SCOPED_TRACE(std::to_string(width) + "x" + std::to_string(height));
        Planar picture{width, height}, back{width, height};
        const ptrdiff_t packedRow = (width + 1) / 2 * 4, rgbRow = width * 4;
        Bytes packed(size_t(packedRow * height)), rgbOfPacked(size_t(rgbRow * height)),
            rgb(size_t(rgbRow * height));
        ConvertPlanar420To2vuy(picture.Get(), packed.data(), width, height, packedRow);
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = 0; x < width; ++x) {
                const uint8_t* const pair = &packed[size_t(y * packedRow + x / 2 * 4)];
                ASSERT_EQ(pair[1 + x % 2 * 2], picture.y[size_t(y * picture.yRow + x)]);
                ASSERT_EQ(pair[0], picture.cb[size_t(y / 2 * picture.cRow + x / 2)]);
                ASSERT_EQ(pair[2], picture.cr[size_t(y / 2 * picture.cRow + x / 2)]);
            }
        }
        Convert2vuyToXRGB(packed.data(), rgbOfPacked.data(), width, height, packedRow, rgbRow);
        ConvertY420ToXRGB(picture.Get(), rgb.data(), width, height, rgbRow);
        EXPECT_EQ(rgb, rgbOfPacked);

        for (Bytes* plane : {&back.y, &back.cb, &back.cr})
            std::fill(plane->begin(), plane->end(), uint8_t(0));
        Convert2vuyToPlanar420(packed.data(), back.Get(), width, height, packedRow);
        Planar copy{width, height};
        for (Bytes* plane : {&copy.y, &copy.cb, &copy.cr})
            std::fill(plane->begin(), plane->end(), uint8_t(0));
        CopyPlanar420(back.Get(), copy.Get(), width, height);
        EXPECT_EQ(copy.y, back.y);
        EXPECT_EQ(copy.cb, back.cb);
        EXPECT_EQ(copy.cr, back.cr);
        Bytes again(packed.size());
        ConvertPlanar420To2vuy(copy.Get(), again.data(), width, height, packedRow);
        EXPECT_EQ(again, packed);
    }
}

TEST(PictureConversion, BlendingMixesBothFields) {
    for (const auto [width, height] : kSizes) {
        SCOPED_TRACE(std::to_string(width) + "x" + std::to_string(height));
        const ptrdiff_t row = (width + 1) / 2 * 4 + 4;
        const Bytes before = RandomBytes(size_t(row * height), 5);
        Bytes after = before;
        BlendDeinterlace2vuy(after.data(), width, height, row);
        for (int32_t y = 0; y < height; ++y) {
            for (ptrdiff_t x = 0; x < row; ++x) {
                const int32_t from =
                    x >= row - 4 ? y : y - (x % 2 ? 1 : 2);  // the last 4 bytes are no pixels
                const int expected =
                    from < 0 ? before[size_t(y * row + x)]
                             : (before[size_t(y * row + x)] + before[size_t(from * row + x)] + 1) / 2;
                ASSERT_EQ(after[size_t(y * row + x)], expected) << x << ", " << y;
            }
        }
        Planar planar{width, height};
        const Planar original = planar;
        BlendDeinterlaceYUV420(planar.Get(), width, height);
        for (int32_t y = 1; y < height; ++y) {
            const size_t at = size_t(y * planar.yRow), above = at - size_t(planar.yRow);
            ASSERT_EQ(planar.y[at], (original.y[at] + original.y[above] + 1) / 2);
        }
    }
}

TEST(PictureConversion, Black) {
    const std::pair<OSType, Bytes> cases[] = {{FourCC("2vuy"), {128, 16, 128, 16, 128, 16}},
                                              {FourCC("yuvs"), {16, 128, 16, 128, 16, 128}},
                                              {FourCC("y420"), {16, 16, 16, 16, 128, 128}},
                                              {FourCC("ARGB"), {0, 0, 0, 0, 0, 0}}};
    for (const auto& [format, expected] : cases) {
        Bytes bytes(6, 77);
        FillBlackPixels(bytes, format);
        EXPECT_EQ(bytes, expected);
    }
}
