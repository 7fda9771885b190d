// The converter against a plain transcription of its arithmetic, sample by sample.
#include "Lib/AV/mpegvideo/convert/MDBasicConverter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace av {

namespace {

// Rounds halves up, so 1 and 2 give 2. Nested averages therefore depend on their order, and the
// tests below must nest them just as the converter does.
int Average(int a, int b) {
    return (a + b + 1) >> 1;
}

/// A picture with memory of exactly its size.
class Picture {
public:
    // Computes the plane sizes only after all fields that may influence them are set. The ratio of
    // 0.9 is arbitrary but matters to the tests: a successful conversion returns it, while a
    // refused one returns 0.
    Picture(MDPixelFormat format, int width, int height, bool isHalfSize = false) {
        layout.format = format;
        layout.width = width;
        layout.height = height;
        layout.pelAspectRatio = 0.9;
        layout.isHalfSize = isHalfSize;
        for (int plane = 0; plane < layout.GetPlaneCount(); ++plane)
            memory_[plane].resize(size_t(layout.GetPlaneSize(plane)), kUntouched);
        SetPlanes();
    }
    // The layout points into this object's own memory; a copy's layout would still point into the
    // original.
    Picture(const Picture&) = delete;

    // The same seed gives the same bytes in pictures of the same layout, which lets a test rebuild
    // the original of a picture that was changed in place.
    void FillWithNoise(uint32_t seed) {
        std::minstd_rand random(seed);
        for (auto& plane : memory_)
            for (uint8_t& byte : plane) byte = uint8_t(random() >> 8);
    }
    // Takes a byte offset, not a column, and counts rows as they lie in memory. Cropping and
    // bottom-up order are not applied here.
    int At(int plane, int row, int byte) const {
        return memory_[plane][size_t(row * layout.GetPlaneRowBytes(plane) + byte)];
    }
    int& operator[](size_t) = delete;
    // Looks at the first plane only, which is all that the packed and RGB destinations of the
    // refused conversions have.
    bool IsUntouched() const {
        return std::ranges::all_of(memory_[0], [](uint8_t byte) { return byte == kUntouched; });
    }

    // Tests may change crops, modes and orientation here after construction, but the memory keeps
    // the size it was given then.
    MDPlaneLayout layout;

private:
    static constexpr uint8_t kUntouched = 0xA5;
    void SetPlanes() {
        for (size_t plane = 0; plane < 4; ++plane) layout.planes[plane] = memory_[plane].data();
    }
    std::vector<uint8_t> memory_[4];
};

struct YCbCr {
    int y, cb, cr;
};

/// The pixel of a YCbCr picture, as its format stores it.
YCbCr GetPixel(const Picture& picture, int row, int column) {
    switch (picture.layout.format) {
        case kMDFormatPlanar420:
            return {picture.At(0, row, column), picture.At(1, row / 2, column / 2),
                    picture.At(2, row / 2, column / 2)};
        case kMDFormatPlanar422:
            return {picture.At(0, row, column), picture.At(1, row, column / 2),
                    picture.At(2, row, column / 2)};
        case kMDFormatPlanar444: {
            // The two chroma samples of a pixel pair are merged, because the packed format has
            // only one for both: columns 4 and 5 both get the average of samples 4 and 5.
            const int even = column & ~1;
            return {picture.At(0, row, column),
                    Average(picture.At(1, row, even), picture.At(1, row, even + 1)),
                    Average(picture.At(2, row, even), picture.At(2, row, even + 1))};
        }
        default:
            // Two pixels take four bytes in the order Cb, Y, Cr, Y. Column 3 finds its luma in
            // byte 7 and its chroma in bytes 4 and 6.
            return {picture.At(0, row, column * 2 + 1), picture.At(0, row, column / 2 * 4),
                    picture.At(0, row, column / 2 * 4 + 2)};
    }
}

// The color arithmetic in 16 bits, with the high halves of products.
int High(int a, int b) {
    return (a * b) >> 16;
}
// A sample times 128 is at most 32640 and so still fits a signed 16-bit value. The result is about
// sample * factor / 256 and always even: 235 with 9535 gives a high half of 4376 and thus 8752.
int Scale(int sample, int factor) {
    return 2 * High(sample * 128, factor);
}
// Color sums in units of 1/32 of an 8-bit step, not yet clamped, so they may be negative or too
// large.
struct Sums {
    int b, g, r;
};
// The constants at the end take out the offsets of luma and chroma. For black, 16, 128, 128, blue
// is 594 + 8264 - 8862 = -4, which the finishing step clamps to 0.
Sums Convert(YCbCr p) {
    const int y = Scale(p.y, 9535);
    return {y + Scale(p.cb, 16531) - 8862, y + Scale(p.cb, -3203) + 4336 + Scale(p.cr, -6660),
            y + Scale(p.cr, 13074) - 7133};
}
int Clamp(int value) {
    return std::clamp(value, 0, 255);
}
// Drops the five fractional bits, so 4064 becomes 127.
int Exact(int sum) {
    return Clamp(sum >> 5);
}
// Divides by 64 and doubles, which loses the lowest bit of the result: 4064 becomes 126 where
// Exact gives 127. The only odd result is 255, and it comes from clamping.
int Even(int sum) {
    return Clamp(2 * High(sum, 1024));
}
// Slightly less than half of the unclamped even value, since 16383 is just under a quarter of
// 65536: 100 gives 48, not 50. Nothing is clamped here, so an overshoot in one row can still be
// balanced by the other when the halves are added.
int Half(int sum) {
    return 2 * High(2 * High(sum, 1024), 16383);
}

using Finish = int (*)(int);
struct RGB {
    int b, g, r;
};
RGB Finished(Sums sums, Finish finish) {
    return {finish(sums.b), finish(sums.g), finish(sums.r)};
}

// Compares one pixel in the layout of its format. A failed ASSERT leaves only this function, so
// the caller's loop goes on to the next pixel.
void ExpectRGB(const Picture& picture, int row, int column, RGB expected) {
    if (picture.layout.format == kMDFormatXRGB32) {
        ASSERT_EQ(picture.At(0, row, column * 4), expected.b);
        ASSERT_EQ(picture.At(0, row, column * 4 + 1), expected.g);
        ASSERT_EQ(picture.At(0, row, column * 4 + 2), expected.r);
        ASSERT_EQ(picture.At(0, row, column * 4 + 3), 0);
    } else {
        // Low byte first, with the lower bits of each color cut off and not rounded. Blue 255,
        // green 174 and red 255 give 63488 + 1376 + 31 = 64895.
        const int value = picture.At(0, row, column * 2) | picture.At(0, row, column * 2 + 1) << 8;
        ASSERT_EQ(value, expected.r >> 3 << 11 | expected.g >> 2 << 5 | expected.b >> 3);
    }
}

// A pair of formats with the rounding that its full-size conversion without blending uses.
struct Pair {
    MDPixelFormat source, destination;
    Finish straight;
};
const Pair kColorPairs[] = {
    {kMDFormatPlanar420, kMDFormatXRGB32, Exact}, {kMDFormatPlanar422, kMDFormatXRGB32, Even},
    {kMDFormatPacked422, kMDFormatXRGB32, Exact}, {kMDFormatPlanar420, kMDFormatRGB565, Exact},
    {kMDFormatPlanar422, kMDFormatRGB565, Even},  {kMDFormatPacked422, kMDFormatRGB565, Exact},
};

/// Narrow ones have no whole group of 16 pixels; the last rows are odd ones.
const int kWidths[] = {2, 14, 16, 18, 32, 46, 70};
constexpr int kHeight = 5;

// For conversions that keep the shape of the pels, so that the ratio comes back unchanged. That
// holds at half the size too, where both directions shrink alike.
void Straight(const Picture& from, Picture& to) {
    ASSERT_DOUBLE_EQ(MDBasicConverter::Convert(from.layout, to.layout), 0.9);
}

TEST(MDConverter, ColorsAreExact) {
    for (const Pair& pair : kColorPairs) {
        for (int width : kWidths) {
            SCOPED_TRACE(testing::Message() << pair.source << " to " << pair.destination << ", " << width);
            Picture from(pair.source, width, kHeight), to(pair.destination, width, kHeight);
            from.FillWithNoise(uint32_t(width));
            Straight(from, to);
            for (int row = 0; row < kHeight; ++row)
                for (int column = 0; column < width; ++column)
                    ExpectRGB(to, row, column, Finished(Convert(GetPixel(from, row, column)), pair.straight));
        }
    }
}

TEST(MDConverter, ColorsOfInterlacedPicturesAreBlended) {
    for (const Pair& pair : kColorPairs) {
        for (int width : kWidths) {
            SCOPED_TRACE(testing::Message() << pair.source << " to " << pair.destination << ", " << width);
            Picture from(pair.source, width, kHeight), to(pair.destination, width, kHeight);
            from.FillWithNoise(uint32_t(width));
            // With this kind the converter is expected to blend neighbouring rows.
            to.layout.outputMode.smallKind = 3;
            Straight(from, to);
            for (int row = 0; row < kHeight; ++row) {
                for (int column = 0; column < width; ++column) {
                    RGB expected;
                    if (pair.source == kMDFormatPacked422) {
                        // Packed sources blend each row with the next one, before the color
                        // conversion. The last row has none below it and uses the pair above, so
                        // rows 3 and 4 come out the same.
                        const int first = std::min(row, kHeight - 2);
                        const YCbCr a = GetPixel(from, first, column), b = GetPixel(from, first + 1, column);
                        expected = Finished(
                            Convert({Average(a.y, b.y), Average(a.cb, b.cb), Average(a.cr, b.cr)}), Even);
                    } else {
                        // Planar sources blend fixed pairs of rows, after the color conversion,
                        // and both rows of a pair get the same result. Row 4 of 5 has no partner
                        // and is paired with itself, which still isn't a plain copy: an even value
                        // of 100 gives 48 + 48 = 96.
                        const int second = std::min(row | 1, kHeight - 1);
                        const Sums a = Convert(GetPixel(from, row & ~1, column));
                        const Sums b = Convert(GetPixel(from, second, column));
                        // Clamping comes after the sum; clamping the halves first would give other
                        // results for colors out of range.
                        expected = {Clamp(Half(a.b) + Half(b.b)), Clamp(Half(a.g) + Half(b.g)),
                                    Clamp(Half(a.r) + Half(b.r))};
                    }
                    ExpectRGB(to, row, column, expected);
                }
            }
        }
    }
}

TEST(MDConverter, ColorsAtHalfTheSize) {
    for (const Pair& pair : kColorPairs) {
        Picture from(pair.source, 70, 10), to(pair.destination, 70, 10, true);
        from.FillWithNoise(1);
        SCOPED_TRACE(testing::Message() << pair.source << " to " << pair.destination);
        // Every other pair has to be refused with a ratio of 0 and without a single write to the
        // destination.
        const bool isPossible = pair.source == kMDFormatPlanar420 ||
                                (pair.source == kMDFormatPlanar422 && pair.destination == kMDFormatRGB565);
        ASSERT_DOUBLE_EQ(MDBasicConverter::Convert(from.layout, to.layout), isPossible ? 0.9 : 0);
        if (!isPossible) {
            EXPECT_TRUE(to.IsUntouched());
            continue;
        }
        for (int row = 0; row < 5; ++row) {
            for (int column = 0; column < 34; ++column) {
                const auto luma = [&](int y, int x) { return from.At(0, 2 * row + y, 2 * column + x); };
                const auto chroma = [&](int plane) {
                    // The chroma of 4:2:0 already has half the size and is taken as it is. In
                    // 4:2:2 only its rows are still too many, so two of them are merged.
                    return pair.source == kMDFormatPlanar420 ? from.At(plane, row, column)
                                                             : Average(from.At(plane, 2 * row, column),
                                                                       from.At(plane, 2 * row + 1, column));
                };
                // The order of the two averaging steps shows in the result. With 0 and 1 above 0
                // and 3, merging columns first gives Average(1, 2) = 2, while merging rows first
                // gives Average(0, 2) = 1.
                const bool columnsFirst =
                    pair.source == kMDFormatPlanar420 && pair.destination == kMDFormatXRGB32;
                const int y = columnsFirst
                                  ? Average(Average(luma(0, 0), luma(0, 1)), Average(luma(1, 0), luma(1, 1)))
                                  : Average(Average(luma(0, 0), luma(1, 0)), Average(luma(0, 1), luma(1, 1)));
                // Rounding is Exact here even for planar 4:2:2, whose full-size conversion uses
                // Even.
                ExpectRGB(to, row, column, Finished(Convert({y, chroma(1), chroma(2)}), Exact));
            }
        }
    }
}

/// One sample after the vertical filter; the edges repeat.
template <class Sample>
int Blended(Sample sample, int row, int rows) {
    // The outer rows are averaged first and then weighed equally with the middle one. Rows of 10,
    // 20 and 40 give 25 and then 23 for the middle row; the first row counts itself as its upper
    // neighbour and gives 15 and then 13.
    return Average(Average(sample(std::max(row - 1, 0)), sample(std::min(row + 1, rows - 1))), sample(row));
}

TEST(MDConverter, PackedFromPlanar) {
    for (MDPixelFormat format : {kMDFormatPlanar420, kMDFormatPlanar422, kMDFormatPlanar444}) {
        for (int width : kWidths) {
            for (bool isBlended : {false, true}) {
                SCOPED_TRACE(testing::Message() << format << ", " << width << ", " << isBlended);
                constexpr int kRows = 6;
                Picture from(format, width, kRows), to(kMDFormatPacked422, width, kRows);
                from.FillWithNoise(uint32_t(width));
                if (isBlended) to.layout.outputMode.smallKind = 3;
                Straight(from, to);
                const int step = format == kMDFormatPlanar420 ? 2 : 1;  // rows of one chroma row
                for (int row = 0; row < kRows; ++row) {
                    for (int column = 0; column < width; ++column) {
                        const auto luma = [&](int r) { return GetPixel(from, r, column).y; };
                        // Here r counts chroma rows, and the step turns it into a picture row for
                        // GetPixel, which halves it again for 4:2:0. Passing picture rows to the
                        // filter would make it meet the same chroma row twice.
                        const auto cb = [&](int r) { return GetPixel(from, r * step, column).cb; };
                        const auto cr = [&](int r) { return GetPixel(from, r * step, column).cr; };
                        // Chroma is filtered over its own rows, 3 for 4:2:0 and 6 otherwise, and
                        // in 4:2:0 each result serves two output rows.
                        const YCbCr expected = isBlended ? YCbCr{Blended(luma, row, kRows),
                                                                 Blended(cb, row / step, kRows / step),
                                                                 Blended(cr, row / step, kRows / step)}
                                                         : GetPixel(from, row, column);
                        const YCbCr pixel = GetPixel(to, row, column);
                        ASSERT_EQ(pixel.y, expected.y);
                        ASSERT_EQ(pixel.cb, expected.cb);
                        ASSERT_EQ(pixel.cr, expected.cr);
                    }
                }
            }
        }
    }
}

TEST(MDConverter, PackedAtHalfTheSize) {
    for (MDPixelFormat format : {kMDFormatPlanar420, kMDFormatPlanar422, kMDFormatPlanar444}) {
        Picture from(format, 68, 10), to(kMDFormatPacked422, 68, 10, true);
        from.FillWithNoise(7);
        Straight(from, to);
        for (int row = 0; row < 5; ++row) {
            // One output pair covers four source columns: 68 columns become 34 pixels in 17 pairs.
            for (int pair = 0; pair < 17; ++pair) {
                const auto at = [&](int plane, int y, int x) { return from.At(plane, y, x); };
                int chroma[2];
                for (int plane : {1, 2}) {
                    const int r = 2 * row, c = 2 * pair;
                    const auto merged = [&](int x) { return Average(at(plane, r, x), at(plane, r + 1, x)); };
                    const auto pairOf = [&](int y) { return Average(at(plane, y, c), at(plane, y, c + 1)); };
                    // The order differs by format. 4:2:0 merges only two neighbours, as its rows
                    // are halved already; 4:2:2 merges columns and then rows; 4:4:4 merges rows
                    // first and then its four columns in two steps.
                    chroma[plane - 1] = format == kMDFormatPlanar420 ? pairOf(row)
                                        : format == kMDFormatPlanar422
                                            ? Average(pairOf(r), pairOf(r + 1))
                                            : Average(Average(merged(2 * c), merged(2 * c + 1)),
                                                      Average(merged(2 * c + 2), merged(2 * c + 3)));
                }
                ASSERT_EQ(to.At(0, row, pair * 4), chroma[0]) << format;
                ASSERT_EQ(to.At(0, row, pair * 4 + 2), chroma[1]) << format;
                // The second pixel of the pair is compared, made from source columns 4 * pair + 2
                // and the one after it.
                const int x = 4 * pair + 2;
                ASSERT_EQ(to.At(0, row, pair * 4 + 3),
                          Average(Average(at(0, 2 * row, x), at(0, 2 * row + 1, x)),
                                  Average(at(0, 2 * row, x + 1), at(0, 2 * row + 1, x + 1))));
            }
        }
    }
}

// Tests the transcription above and not the converter, so that the two can't agree on the same
// wrong colors. Expected values stand in the order blue, green, red.
TEST(MDConverter, KnownColors) {
    struct Case {
        YCbCr pixel;
        int b, g, r;
    };
    for (const Case& known : {Case{{16, 128, 128}, 0, 0, 0}, Case{{235, 128, 128}, 254, 254, 254},
                              Case{{81, 90, 240}, 0, 0, 254}, Case{{255, 128, 255}, 255, 174, 255},
                              Case{{16, 16, 16}, 0, 134, 0}, Case{{126, 128, 128}, 127, 128, 127}}) {
        // White, 235 with neutral chroma, has a blue sum of 8752 + 8264 - 8862 = 8154. Shifted by
        // 5 that is 254, as the fraction is cut off; this is why white isn't 255 here.
        const RGB ours = Finished(Convert(known.pixel), Exact);
        EXPECT_EQ(ours.b, known.b);
        EXPECT_EQ(ours.g, known.g);
        EXPECT_EQ(ours.r, known.r);
    }
}

TEST(MDConverter, PlanarFormatsAmongEachOther) {
    const MDPixelFormat formats[] = {kMDFormatPlanar420, kMDFormatPlanar422, kMDFormatPlanar444};
    for (MDPixelFormat source : formats) {
        for (MDPixelFormat destination : formats) {
            SCOPED_TRACE(testing::Message() << source << " to " << destination);
            Picture from(source, 22, 6), to(destination, 22, 6);
            from.FillWithNoise(3);
            Straight(from, to);
            for (int plane = 0; plane < 3; ++plane) {
                const MDPlaneDescriptor in = from.layout.GetPlane(plane), out = to.layout.GetPlane(plane);
                // The shift binds more tightly than the comparison: a chroma plane with halved
                // rows has 6 >> 1 = 3 of them.
                for (int row = 0; row < 6 >> out.rowShift; ++row) {
                    for (int column = 0; column < 22 * out.bytesPerPixelPair / 2; ++column) {
                        // Fits the rows before the columns: two are averaged when the destination
                        // has fewer, and one is repeated when it has more.
                        const auto merged = [&](int x) {
                            if (in.rowShift < out.rowShift)
                                return Average(from.At(plane, 2 * row, x), from.At(plane, 2 * row + 1, x));
                            return from.At(plane, in.rowShift > out.rowShift ? row / 2 : row, x);
                        };
                        // Columns work the same way. From 4:2:0 to 4:4:4, chroma row 3, column 5
                        // is a copy of row 1, column 2; in the other direction four samples are
                        // averaged, rows first.
                        const int expected =
                            in.bytesPerPixelPair > out.bytesPerPixelPair
                                ? Average(merged(2 * column), merged(2 * column + 1))
                                : merged(in.bytesPerPixelPair < out.bytesPerPixelPair ? column / 2 : column);
                        ASSERT_EQ(to.At(plane, row, column), expected);
                    }
                }
            }
        }
    }
}

TEST(MDConverter, SameFormatSmallerOrBlended) {
    Picture from(kMDFormatPlanar420, 40, 12), half(kMDFormatPlanar420, 40, 12, true),
        shorter(kMDFormatPlanar420, 40, 6), blended(kMDFormatPlanar420, 40, 12);
    from.FillWithNoise(9);
    shorter.layout.verticalAlignment = from.layout.verticalAlignment = 0;
    blended.layout.outputMode.smallKind = 3;
    Straight(from, half);
    Straight(from, blended);
    // With the width kept and half the rows, each pel has to cover twice the height, so the ratio
    // doubles from 0.9 to 1.8.
    EXPECT_DOUBLE_EQ(MDBasicConverter::Convert(from.layout, shorter.layout), 1.8)
        << "half the rows: higher pels";
    for (int plane = 0; plane < 3; ++plane) {
        const int rows = plane == 0 ? 12 : 6;
        for (int row = 0; row < rows / 2; ++row) {
            const auto merged = [&](int x) {
                return Average(from.At(plane, 2 * row, x), from.At(plane, 2 * row + 1, x));
            };
            ASSERT_EQ(shorter.At(plane, row, 7), merged(7));
            // Rows are merged before columns, and output byte 7 comes from source bytes 14 and 15.
            ASSERT_EQ(half.At(plane, row, 7), Average(merged(14), merged(15)));
        }
        // Each plane is filtered over its own rows, so the chroma edges repeat at row 5 and not at
        // row 11.
        for (int row = 0; row < rows; ++row)
            ASSERT_EQ(blended.At(plane, row, 7),
                      Blended([&](int r) { return from.At(plane, r, 7); }, row, rows));
    }

    Picture packed(kMDFormatPacked422, 64, 16), halfPacked(kMDFormatPacked422, 64, 16, true);
    EXPECT_EQ(MDBasicConverter::Convert(packed.layout, halfPacked.layout), 0)
        << "its bytes aren't neighbours";
    EXPECT_TRUE(halfPacked.IsUntouched());
}

TEST(MDConverter, SizesDecide) {
    const auto convert = [](MDPixelFormat from, int width, int height, MDPixelFormat to, int toWidth,
                            int toHeight) {
        // Neither picture is marked as half size here, so the converter has only the dimensions
        // and formats to go by.
        Picture source(from, width, height), destination(to, toWidth, toHeight);
        return MDBasicConverter::Convert(source.layout, destination.layout);
    };
    // Exactly half in both directions is still possible, while 336 of 720 columns in the next case
    // is too narrow.
    EXPECT_EQ(convert(kMDFormatPlanar420, 720, 480, kMDFormatXRGB32, 360, 240), 0.9);
    EXPECT_EQ(convert(kMDFormatPlanar420, 720, 480, kMDFormatXRGB32, 336, 240), 0) << "less than half";
    // 300 of 480 rows isn't an exact half, and the ratio stays as it was.
    EXPECT_EQ(convert(kMDFormatPlanar420, 720, 480, kMDFormatXRGB32, 720, 300), 0.9) << "only less high";
    EXPECT_EQ(convert(kMDFormatPacked422, 720, 480, kMDFormatXRGB32, 360, 240), 0);
    EXPECT_EQ(convert(kMDFormatXRGB32, 64, 64, kMDFormatPlanar420, 64, 64), 0);
    // Conversion between the two RGB formats works, whereas the case before shows that RGB can't
    // become YCbCr.
    EXPECT_EQ(convert(kMDFormatRGB565, 64, 64, kMDFormatXRGB32, 64, 64), 0.9);
    EXPECT_EQ(convert(kMDFormatNone, 64, 64, kMDFormatXRGB32, 64, 64), 0);
}

TEST(MDConverter, CropsAndTurnsOver) {
    Picture from(kMDFormatPlanar420, 64, 32), to(kMDFormatPacked422, 32, 16);
    from.FillWithNoise(5);
    // Crops of 16 on both sides and of 6 and 10 rows leave 32 by 16 of the 64 by 32 pixels, just
    // the size of the destination. The memory still holds the full picture.
    from.layout.cropLeft = from.layout.cropRight = 16;
    from.layout.cropTop = 6;
    from.layout.cropBottom = 10;
    to.layout.isBottomUp = true;
    Straight(from, to);
    const int last = to.layout.GetRows(0) - 1;
    // The first visible source row is row 6, and it must land in the last row in memory. Byte 1 is
    // the luma of the first packed pixel, which comes from source column 16.
    for (int row = 0; row < 16; ++row) ASSERT_EQ(to.At(0, last - row, 1), from.At(0, 6 + row, 16)) << row;
}

TEST(MDConverter, DuplicatesAField) {
    for (bool keepSecond : {false, true}) {
        // The call works in place, so a second picture with the same seed keeps the original rows
        // for comparison.
        Picture picture(kMDFormatPlanar420, 32, 16), before(kMDFormatPlanar420, 32, 16);
        picture.FillWithNoise(2);
        before.FillWithNoise(2);
        MDBasicConverter::DuplicateField(picture.layout, keepSecond);
        for (int plane = 0; plane < 3; ++plane)
            for (int row = 0; row < (plane ? 8 : 16); ++row)
                ASSERT_EQ(picture.At(plane, row, 9), before.At(plane, (row & ~1) + keepSecond, 9));
    }
}

}  // namespace

}  // namespace av
