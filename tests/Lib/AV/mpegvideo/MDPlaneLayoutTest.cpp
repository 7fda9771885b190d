/*
 * Checks by exact numbers how a picture's size, format, crop and halving turn into rows and row
 * lengths. The first test sets up a layout by hand and asks it directly. The second lets a frame
 * slot fit one picture into outputs of several row lengths and looks at the layout it chose.
 */
#include "Lib/AV/mpegvideo/engine/MDFrameSlot.h"

#include <gtest/gtest.h>

namespace av {

namespace {

AVPictureInfo MakeLayout(int32_t width, int32_t height, MDPixelFormat format = kMDFormatPlanar420) {
    AVPictureInfo layout;
    layout.width = width;
    layout.height = height;
    layout.format = format;
    return layout;
}

TEST(MDPlaneLayout, RowsAndRowLengths) {
    AVPictureInfo layout = MakeLayout(720, 596);
    // 596 lines take 38 macroblock rows, which are 608 lines, and two rows come on top: 610.
    EXPECT_EQ(layout.GetPlaneRows(0), 610);
    EXPECT_EQ(layout.GetPlaneRows(1), 305);
    EXPECT_EQ(layout.GetPlaneRowBytes(2), 360);
    layout.rowLengthTo32 = true;
    EXPECT_EQ(layout.GetRowLength(0), 736);

    // Whole macroblocks, as many on one side as on the other.
    layout = MakeLayout(720, 480);
    // 24.7 holds one whole macroblock and 40 holds two; the smaller number goes for both sides:
    // 720 - 2 * 16 = 688.
    layout.cropLeft = 24.7;
    layout.cropRight = 40;
    EXPECT_EQ(layout.GetRowLength(0), 720);
    layout.isCropValid = true;
    EXPECT_EQ(layout.GetRowLength(0), 688);
    layout.isHalfSize = true;
    EXPECT_EQ(layout.GetRowLength(0), 360) << "by two macroblocks at half the size";
    EXPECT_EQ(layout.GetRows(0), 242);
    layout.cropLeft = layout.cropRight = layout.cropTop = layout.cropBottom = 1000;
    EXPECT_GT(layout.GetRowLength(0), 0) << "something remains";
    EXPECT_GT(layout.GetRows(0), 2);

    layout.planeRowLengths = {100, 50, 50, 0};
    EXPECT_EQ(layout.GetRowLength(1), 50);
    layout.rowLength = 200;
    EXPECT_EQ(layout.GetRowLength(1), 200);
    EXPECT_EQ(MakeLayout(16, 16, kMDFormatNone).GetPlaneCount(), 0);
    EXPECT_EQ(MakeLayout(16, 16, kMDFormatXRGB32).GetPlaneRowBytes(0), 64);
}

/// An output that can't hold the picture gets it at half the size, and then less of it on both sides.
TEST(MDFrameSlot, FitsThePictureIntoTheOutput) {
    const auto prepare = [](int32_t rowLength) {
        MDEmitter emitter;
        MDFrameSlot slot(emitter, {.width = 720, .height = 480, .isCropValid = true});
        MDOutputGeometry geometry;
        geometry.rowLength = rowLength;
        slot.PrepareOutput(kMDFormatPacked422, geometry, {});
        return slot.GetOutputLayout();
    };
    EXPECT_FALSE(prepare(720).isHalfSize);
    EXPECT_TRUE(prepare(400).isHalfSize);
    EXPECT_EQ(prepare(400).cropLeft, 0);
    // Half of 720 is 360, still 59 more than 301. The cut is 29 on the left and 30 on the right,
    // counted in full-size pixels as 58 and 60.
    const MDPlaneLayout narrow = prepare(301);
    EXPECT_TRUE(narrow.isHalfSize);
    EXPECT_EQ(narrow.cropLeft, 58);
    EXPECT_EQ(narrow.cropRight, 60) << "the odd pixel goes to the right";
}

}  // namespace

}  // namespace av
