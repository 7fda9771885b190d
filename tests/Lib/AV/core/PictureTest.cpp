/*
 * Feeds generated and hand-made pictures to the field weaver, the packed 4:2:2 converter, the
 * overscan controller and the performance controller, and checks what comes out. MakeFrames turns
 * an ffmpeg filter chain into Frames, Weave makes two pictures from a current and a previous
 * Frame, and GetLumaPSNR scores them against the pictures that existed before interlacing. The
 * overscan tests use a fake client that stores the crop, so one step can read back what the last
 * one set. The performance test changes global settings for its cases and resets them at the end.
 */
#include "Lib/AV/core/picture/AVWeaveBase.h"
#include "Lib/AV/core/picture/CQT422ToARGBConverter.h"
#include "Lib/AV/core/picture/MDOverscanController.h"
#include "Lib/AV/core/picture/MDPerformanceController.h"
#include "Lib/AV/mpegvideo/engine/MDProcessor.h"
#include "support/Frames.h"

#include <cmath>
#include <random>
#include <utility>

namespace av {
namespace {

using Bytes = std::vector<uint8_t>;

// Holds one picture in a single zero-filled buffer, planar 4:2:0 or packed 4:2:2. At 320x240 that
// makes 115200 bytes planar and 153600 packed.
struct Frame {
    int width, height;
    bool isPlanar;
    Bytes bytes = Bytes(size_t(isPlanar ? width * height * 3 / 2 : width * height * 2));

    // The pointers lead into this Frame's own buffer, so they are good only while it lives and
    // bytes keeps its size. At 16x8 the planar chroma starts at bytes 128 and 160, with 8 bytes a
    // line.
    AVWeavePlane GetPlanes() {
        uint8_t* base = bytes.data();
        if (!isPlanar) return {.base = base, .rowBytes = width * 2};
        return {base, base + width * height, base + width * height * 5 / 4, width, width / 2};
    }
    // Packed luma sits in the odd bytes: pixel (3, 0) is byte 7.
    int GetLuma(int x, int y) const {
        return bytes[size_t(isPlanar ? y * width + x : (y * width + x) * 2 + 1)];
    }
};

// The inputs are copies because GetPlanes isn't const, so callers may pass const Frames and even
// the same one twice.
std::array<Frame, 2> Weave(Frame current, Frame previous, const AVWeaveOptions& options) {
    std::array<Frame, 2> out = {{{current.width, current.height, current.isPlanar},
                                 {current.width, current.height, current.isPlanar}}};
    AVWeaveBase().Weave(out[0].GetPlanes(), out[1].GetPlanes(), current.GetPlanes(), previous.GetPlanes(),
                        current.width, current.height, options);
    return out;
}

// The filters must yield 320x240, the size assumed below. Passthrough keeps ffmpeg from repeating
// or dropping frames, so an index stands for a known moment.
std::vector<Frame> MakeFrames(const std::string& filters, bool isPlanar) {
    const Bytes all =
        FFmpegBytes("-f lavfi -i " + Quoted(filters) + " -fps_mode passthrough -f rawvideo -pix_fmt " +
                    (isPlanar ? "yuv420p" : "uyvy422"));
    std::vector<Frame> frames;
    // The step runs after the body, when frames has an element to measure. The output must be a
    // whole number of frames, as copy_n takes a full one each time.
    for (auto next = all.begin(); next != all.end(); next += std::ssize(frames.back().bytes)) {
        Bytes& bytes = frames.emplace_back(320, 240, isPlanar).bytes;
        std::copy_n(next, bytes.size(), bytes.begin());
    }
    return frames;
}

// Higher means nearer: an error of 1 in every pixel gives about 48 dB, and identical pictures give
// infinity. Luma is a callable, so a rival method can be computed per pixel without building a
// Frame.
template <class Luma>
double GetLumaPSNR(const Frame& original, Luma luma) {
    double squares = 0;
    for (int y = 0; y < original.height; ++y)
        for (int x = 0; x < original.width; ++x) squares += std::pow(original.GetLuma(x, y) - luma(x, y), 2);
    return 10 * std::log10(255.0 * 255 * original.width * original.height / squares);
}

TEST(AVWeaveBase, ComesNearerToTheOriginalThanWeavingOrDoublingLines) {
    const std::string source =
        "testsrc2=size=320x240:rate=50:duration=0.12,noise=c0s=12";  // the grain stands still
    for (const bool isPlanar : {false, true}) {
        const std::vector<Frame> originals = MakeFrames(source, isPlanar);
        for (const bool topFirst : {true, false}) {
            const std::vector<Frame> frames =
                MakeFrames(source + ",interlace=lowpass=off:scan=" + (topFirst ? "tff" : "bff"), isPlanar);
            // Six pictures at 50 a second interlace into three frames, so frame 2 carries lines
            // from originals 4 and 5.
            const Frame& frame = frames.at(2);
            const std::array<Frame, 2> fields = Weave(frame, frames[1], {.topFieldFirst = topFirst});
            for (const size_t field : {0, 1}) {
                const Frame& original = originals.at(4 + field);
                // The line parity this field really contains: with the top field first, field 0
                // has the even lines (0) and field 1 the odd ones (1); otherwise the reverse.
                const int parity = topFirst == (field == 1);
                const double ours =
                    GetLumaPSNR(original, [&](int x, int y) { return fields[field].GetLuma(x, y); });
                // The result must win by 2 dB, first against showing both fields together, then
                // against repeating the field's own lines, where parity 1 makes rows 4 and 5 both
                // read row 5.
                EXPECT_GT(ours, 2 + GetLumaPSNR(original, [&](int x, int y) { return frame.GetLuma(x, y); }));
                EXPECT_GT(ours, 2 + GetLumaPSNR(original, [&](int x, int y) {
                                    return frame.GetLuma(x, (y & ~1) + parity);
                                }));
            }
        }
    }
}

TEST(AVWeaveBase, LeavesAStillPictureAsItIs) {
    for (const bool isPlanar : {false, true}) {
        const Frame still = MakeFrames("testsrc2=size=320x240:duration=0.04,gblur=3", isPlanar).at(0);
        for (const Frame& field : Weave(still, still, {}))
            for (int i = 0; i < 320 * 240; ++i)
                ASSERT_NEAR(field.GetLuma(i % 320, i / 320), still.GetLuma(i % 320, i / 320), 1) << i;
        EXPECT_EQ(Weave(still, still, {.mapView = true})[1].GetLuma(100, 100), isPlanar ? 0 : 8);
    }
}

TEST(AVWeaveBase, KeepsFieldsThatDifferApartInEveryPlane) {
    Frame current = {16, 8, true}, black = current;
    for (size_t i = 0; i < current.bytes.size(); ++i) {
        // Chroma lines are 8 bytes wide, and both chroma planes start on an even count (128 / 8 =
        // 16, 160 / 8 = 20), so the stripes begin with 60 in all three planes.
        const size_t line = i < 16 * 8 ? i / 16 : i / 8;
        current.bytes[i] = line % 2 ? 200 : 60;
    }
    // The all-zero previous picture differs everywhere, so nothing may pass as still and mix the
    // two values.
    const std::array<Frame, 2> fields = Weave(current, black, {});
    for (const size_t field : {0, 1})
        for (const uint8_t byte : fields[field].bytes) ASSERT_NEAR(byte, field ? 200 : 60, 2);
}

TEST(AVWeaveBase, VectorCodeEqualsPlainCodeAtAnySize) {
    std::mt19937 random(4);
    for (int round = 0; round < 400; ++round) {
        // Widths run from 2 to 60 and stay even, since two packed pixels share their chroma;
        // heights run from 1 to 18, odd ones included. The fixed seed repeats the same pictures on
        // each run.
        Frame current = {2 + 2 * int(random() % 30), 1 + int(random() % 18), false}, previous = current;
        // Spreads go from 2 to 256. With 2 the bytes are 128 or 129; with 256 the sum wraps around
        // and covers all byte values.
        const unsigned spread =
            2u << round % 8;  // from calm to wild, so that scores fall between the limits too
        for (Frame* frame : {&current, &previous})
            for (uint8_t& byte : frame->bytes) byte = uint8_t(128 + random() % spread);
        const auto vector = Weave(current, previous, {}), plain = Weave(current, previous, {.scalar = true});
        ASSERT_TRUE(SameBytes(vector[0].bytes, plain[0].bytes));
        ASSERT_TRUE(SameBytes(vector[1].bytes, plain[1].bytes));
    }
}

TEST(CQT422ToARGBConverter, ScalesTheVisibleAreaOnly) {
    // Red over blue, inside a green border.
    Bytes packed = FFmpegBytes(
        "-f lavfi -i color=blue:64x32,format=yuv422p,drawbox=h=16:c=red:t=fill,pad=96:48:6:10:lime -frames:v "
        "1 -pix_fmt "
        "uyvy422 -f rawvideo");
    MDPlaneLayout source, destination;
    source.format = kMDFormatPacked422;
    source.width = 96, source.height = 48, source.pelAspectRatio = 0.75;
    // The crop leaves 64x32 of 96x48, the size of the picture inside the border. Lime showing up
    // at a corner would mean that the crop was misread.
    source.cropLeft = 7, source.cropRight = 25, source.cropTop = 10, source.cropBottom = 6;
    source.planes[0] = packed.data();
    Bytes pixels(26 * 20 * 4);
    destination.rowLength = 26;
    destination.planes[0] = pixels.data();
    CQT422ToARGBConverter converter(20, 20);
    // Without a destination format the conversion reports 0; with one it returns the visible
    // height over width times the pixel aspect, 32 / 64 * 0.75 = 0.375.
    EXPECT_EQ(converter.Convert(source, destination), 0);
    destination.format = kMDFormatXRGB32;
    EXPECT_DOUBLE_EQ(converter.Convert(source, destination), 0.375);
    // Rows are 26 pixels long but just 20 are written, so pixel 20 must keep its zeros, while 19 *
    // 26 + 19 is the last pixel of the output.
    const std::pair<size_t, Bytes> kCorners[] = {
        {0, {255, 255, 0, 0}}, {19, {255, 255, 0, 0}}, {19 * 26 + 19, {255, 0, 0, 255}}, {20, {0, 0, 0, 0}}};
    for (const auto& [pixel, argb] : kCorners)
        for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(pixels[pixel * 4 + i], argb[i], 4) << pixel;
}

struct OverscanClient : MDOverscanClient {
    MDActiveArea ReadActiveArea() override { return area; }
    bool GetOverscanInfo(MDOverscanInfo& out) override { return out = info, true; }
    MDOutputGeometry GetCrop() override { return crop; }
    void SetCrop(const MDOutputGeometry& geometry) override { crop = geometry; }

    MDOverscanInfo info;
    MDActiveArea area;
    MDOutputGeometry crop;
};

TEST(MDOverscanController, CropsTheMarginAndKeepsTheShape) {
    const MDOverscanSettings kOverscan = {.followsCaller = true};
    const MDOverscanInfo kPAL = {3, 720, 576, 2, 2, 0.9375, 0.75};
    // The expected crop is per side. Following the caller takes equal shares both ways, 16 / 720 =
    // 12.8 / 576, which keeps the shape. The fixed ratio takes 576 * (1 - 0.5625 / 0.75) / 2 = 72
    // rows and no columns.
    const std::tuple<MDOverscanInfo, MDOverscanSettings, double, double> kCases[] = {
        {kPAL, {}, 0, 0},
        {kPAL, kOverscan, 16, 12.8},
        {{3, 480, 576, 2, 2, 0.625, 0.75}, kOverscan, 8, 9.6},
        {kPAL, {.ratioMode = MDOverscanSettings::kFixedRatio, .fixedRatio = 0.5625}, 0, 72},
        {{3, 176, 144, 2, 3, 1, 144 / 176.0}, kOverscan, 0, 0},
        {{3, 48, 32, 2, 2, 1, 32 / 48.0}, kOverscan, 0, 0},
    };
    for (const auto& [info, settings, columns, rows] : kCases) {
        OverscanClient client;
        client.info = info;
        MDOverscanController controller;
        controller.Attach(client, false, settings, 5);
        controller.StepCrop();
        EXPECT_NEAR(client.crop.cropRight, columns, 1e-6) << info.width;
        EXPECT_NEAR(client.crop.cropTop, rows, 1e-6) << info.width;
    }
}

TEST(MDOverscanController, TakesSideBarsOffSlowlyAndGivesThemBackAtOnce) {
    OverscanClient client;
    client.info = {4, 1920, 1080, 3, 2, 1, 0.5625};
    MDOverscanController controller;
    controller.Attach(client, false, {.ratioMode = MDOverscanSettings::kDetectRatio}, 3);
    // The rows are successive samples of one controller, so their order matters. Bars of 15 must
    // be seen three times, the count given to Attach, before 240 columns go, which leaves
    // 1440x1080. Wider bars don't crop further, and the first reading of 13 restores the full
    // width.
    for (const auto& [bars, columns] :
         {std::pair(0, 0), {15, 0}, {15, 0}, {15, 240}, {40, 240}, {40, 240}, {40, 240}, {13, 0}}) {
        client.area = {bars, 0, bars, 0};
        controller.Sample();
        controller.StepCrop();
        EXPECT_EQ(client.crop.cropLeft, columns) << bars;
    }
}

TEST(MDPerformanceController, ReducesForSmallOutputsAndSingleProcessors) {
    struct Source : CBitBufferSource {
        // Hands the stream out once and an empty buffer from then on, so the decoder meets an end.
        // The bytes stay owned by hd or sd.
        Buffer GetBuffer() override { return std::exchange(buffer, {}); }
        Buffer buffer;
    };
    const Bytes hd = FFmpegBytes("-f lavfi -i color=size=1920x1080 -frames:v 1 -f mpeg2video");
    const Bytes sd = FFmpegBytes("-f lavfi -i color=size=720x576 -frames:v 1 -f mpeg2video");
    const struct {
        const Bytes& stream;
        int outputWidth, processors;
        // Halving for a 480-wide output doesn't count as reducing, but halving for a single
        // processor does. Keeping full size prevents the halving, though quality is still reduced;
        // -1 means that no output size is set.
        bool keepsFullSize, isHalved, isReducing, isLarge;
    } kCases[] = {{hd, 480, 8, false, true, false, false},  {hd, 960, 8, false, false, false, false},
                  {hd, 960, 1, false, true, true, true},    {hd, 960, 1, true, false, false, true},
                  {sd, 360, 1, false, false, false, false}, {hd, -1, 8, false, false, false, false}};
    for (const auto& test : kCases) {
        SCOPED_TRACE(&test - kCases);
        // The settings are global, so they are put in place before the controller of this case is
        // built.
        MDPerformanceController::InitGlobals(test.keepsFullSize, test.processors);
        Source source;
        source.buffer = {test.stream.data(), int32_t(test.stream.size()), nullptr};
        MDEmitter emitter;
        MDProcessor processor(source, emitter);
        MDPerformanceController controller(&processor, false);
        if (test.outputWidth > 0) controller.SetOutputSize(test.outputWidth, test.outputWidth * 9 / 16);
        processor.Decode(false);
        EXPECT_EQ(processor.GetOutputGeometry().isHalfSize, test.isHalved);
        EXPECT_EQ(controller.IsReducing(), test.isReducing);
        EXPECT_EQ(processor.IsReducedQuality(), test.isLarge);
    }
    MDPerformanceController::InitGlobals(false, 0);
}

}  // namespace
}  // namespace av
