// The engine around the slices: settings, controllers, user data, damage and memory.
#include "Lib/AV/mpegvideo/MDDecoding.h"
#include "Lib/AV/mpegvideo/MDStreamWriter.h"

#include <gmock/gmock.h>

namespace av {

namespace {

using testing::ElementsAre;

/// Slices that paint their macroblocks' lines, and stop early where the test wants it.
struct PaintingKernel {
    // The kernels are plain functions without a place for test data, so the row to damage is
    // static. It keeps its value from one decoding to the next; set it before the decoding starts,
    // since several threads may read it. 0 matches no row.
    static inline int32_t damagedRow = 0;  // 1 is the first

    // Writes no samples and just reports the address after the last macroblock done. With four
    // macroblocks to a row, a good row 2 returns 8 with the ended flag; as the damaged row it
    // returns 5 without the flag, so that macroblocks 5 to 7 count as missing.
    static MDSliceStatus Paint(const MDPictureContext& context, MDSliceJob& slice) {
        if (slice.verticalPosition > context.GetPictureRows()) return kMDSliceEmpty;
        const int32_t first = (slice.verticalPosition - 1) * context.macroblockWidth;
        return slice.verticalPosition == damagedRow
                   ? MDSliceStatus(first + 1)
                   : MDSliceStatus(first + context.macroblockWidth) | kMDSliceEnded;
    }
    static constexpr MDSliceKernels kKernels = {Paint, Paint};
};

/// 64 x 64: four rows of four macroblocks.
CodedFrames MakeStill() {
    ScratchFolder scratch;
    const std::string path = scratch / "still.m2v";
    RunFFmpeg("-f lavfi -i color=white:s=64x64 -frames:v 1 -c:v mpeg2video " + path);
    return ReadWholeStream(path);
}

TEST(MDProcessor, PaintsMissingMacroblocksBlack) {
    const CodedFrames still = MakeStill();
    // Returns one character for each macroblock row: x where the second macroblock is black, a dot
    // where it isn't. The settings come by value, so what is set here doesn't reach the caller's
    // copy.
    const auto rowsPainted = [&](MDProcessorSettings settings) {
        settings.outputFormat = kMDFormatPacked422;
        settings.kernels = &PaintingKernel::kKernels;
        std::string painted;
        const std::vector<ShownPicture> pictures = DecodeFrames(still, settings);
        EXPECT_EQ(pictures.size(), 1u);
        const int lines = settings.geometry.isHalfSize ? 8 : 16;
        // 64 lines of 64 pixels at two bytes make 8192 bytes, so a row has 128; at half the size
        // 2048 bytes on 32 lines give 64. The second macroblock then starts at byte 32 or 16, and
        // the byte after that is compared with black luma.
        const size_t rowBytes = pictures[0].bytes.size() / size_t(4 * lines);
        for (int row = 0; row < 4; ++row) {
            // The second macroblock of the row, in its first and in its last line.
            const size_t column = rowBytes / 4 + 1;
            const bool first = pictures[0].bytes[size_t(row * lines) * rowBytes + column] == 0x10;
            const bool last = pictures[0].bytes[size_t(row * lines + lines - 1) * rowBytes + column] == 0x10;
            EXPECT_EQ(first, last);
            painted += first ? 'x' : '.';
        }
        return painted;
    };
    for (int threads : {1, 4}) {
        MDProcessorSettings settings = {.threadCount = threads};
        PaintingKernel::damagedRow = 2;
        EXPECT_EQ(rowsPainted(settings), "....") << "left as it was, in the middle of a picture";
        settings.fillsBetweenSlices = true;
        EXPECT_EQ(rowsPainted(settings), ".x..");
        settings.geometry.isHalfSize = true;
        EXPECT_EQ(rowsPainted(settings), ".x..");
        PaintingKernel::damagedRow = 4;
        EXPECT_EQ(rowsPainted({.threadCount = threads}), "...x") << "at its end always";
    }
}

TEST(MDProcessor, HandsUserDataOutWithItsPicture) {
    MDStreamWriter stream(32);
    stream.UserData({1, 2, 3});
    // An item this long is dropped whole: below, only the one with three bytes arrives.
    const Bytes tooMuch(40000, 7);
    stream.UserData(tooMuch);
    CodedFrameSource source({
        MakeCodedFrame(stream.GetBytes()),
    });
    // Each picture's own data, between its headers and its slices.
    const auto makePicture = [](int structure, uint8_t data) {
        // What the new writer holds before the picture is cut off, so that the pictures can follow
        // the headers already in the source.
        MDStreamWriter writer(32);
        const size_t before = writer.GetBytes().size();
        writer.Picture({.structure = structure});
        Bytes bytes(writer.GetBytes().begin() + ptrdiff_t(before), writer.GetBytes().end());
        // The first slice's start code ends the headers. The user data goes in just before it, so
        // the item handed out ends with 0, 0, 1, 1.
        const uint8_t slice[] = {0, 0, 1, 1}, user[] = {0, 0, 1, 0xB2, data};
        bytes.insert(std::search(bytes.begin(), bytes.end(), slice, slice + 4), user, user + 5);
        return MakeCodedFrame(bytes);
    };
    source.Add({makePicture(kMDFrame, 50), makePicture(kMDTopField, 60), makePicture(kMDBottomField, 61)});
    PictureCollector pictures;
    MDProcessor(source, pictures).Decode(false);

    // An item ends with the start code that ended it.
    ASSERT_EQ(pictures.streamUserData.size(), 1u);
    EXPECT_THAT(pictures.streamUserData[0], ElementsAre(1, 2, 3, 0, 0, 1, 0xB2));
    ASSERT_EQ(pictures.pictures.size(), 2u);
    EXPECT_THAT(pictures.pictures[0].userData, ElementsAre(ElementsAre(50, 0, 0, 1, 1)));
    EXPECT_THAT(pictures.pictures[1].userData,
                ElementsAre(ElementsAre(60, 0, 0, 1, 1), ElementsAre(61, 0, 0, 1, 1)));
}

// Logs the calls as letters, in their order, and lets the test choose the picture to skip by its
// temporal reference; -1 matches none.
struct Controller : MDGenericPerformanceController {
    using MDGenericPerformanceController::MDGenericPerformanceController;
    void OnSequenceHeader(bool isInvalid) override { events += isInvalid ? 'x' : 'h'; }
    void OnSequenceStart() override { events += 's'; }
    void BeforeReferencePicture() override { events += 'r'; }
    bool ShouldSkipPicture(const MDPictureInfo& picture, const TCounted<MDExternalRef>&, bool) override {
        return picture.temporalReference == skipped;
    }
    bool ShouldStop() override { return stops; }
    std::string events;
    int skipped = -1;
    bool stops = false;
};

// Numbers the pictures in coded order, whatever their types, and puts them into a single coded
// frame.
CodedFrames MakeFrames(std::initializer_list<int> types) {
    MDStreamWriter stream(32);
    int time = 0;
    for (int type : types) stream.Picture({.type = type, .temporalReference = time++});
    return {MakeCodedFrame(stream.GetBytes())};
}

TEST(MDProcessor, ControllersSkipAndStop) {
    const auto decode = [](int skipped, bool stops) {
        CodedFrameSource source(MakeFrames({kMDIntra, kMDPredicted, kMDPredicted, kMDIntra, kMDPredicted}));
        PictureCollector pictures;
        MDProcessor processor(source, pictures);
        std::string decoded;
        {
            // Lives in a block of its own so that it is destroyed before the second Decode, which
            // must not call it any more.
            Controller controller(&processor);
            controller.skipped = skipped;
            controller.stops = stops;
            processor.Decode(false);
            // One header, one start and five references, even when a picture is skipped: the call
            // before a reference comes regardless. A controller that stops does so before the
            // header is reported.
            EXPECT_EQ(controller.events, stops ? "" : "hsrrrrr");
        }
        for (const ShownPicture& picture : pictures.pictures) decoded += picture.IsDecoded() ? 'd' : '-';
        source.Add(MakeFrames({kMDIntra}));
        processor.Decode(false);  // the controller is gone
        return decoded;
    };
    EXPECT_EQ(decode(-1, false), "ddddd");
    EXPECT_EQ(decode(1, false), "d--dd") << "what was predicted from it can't be decoded either";
    EXPECT_EQ(decode(-1, true), "");
}

TEST(MDProcessor, GoesOnWithoutMemory) {
    struct Poor : PictureCollector {
        // Refuses the second request alone. The picture it was for is lost, and so is the one
        // predicted from it; the intra picture after them is decoded again.
        void* AllocatePlaneMemory(int32_t width, int32_t height, size_t bytes) override {
            return ++asked == 2 ? nullptr : PictureCollector::AllocatePlaneMemory(width, height, bytes);
        }
        int asked = 0;
    } pictures;
    pictures.keepsBytes = false;
    CodedFrameSource source(MakeFrames({kMDIntra, kMDPredicted, kMDPredicted, kMDIntra}));
    MDProcessor(source, pictures).Decode(false);
    std::vector<bool> decoded;
    for (const ShownPicture& picture : pictures.pictures) decoded.push_back(picture.IsDecoded());
    EXPECT_THAT(decoded, ElementsAre(true, false, false, true));
}

/// What an emitter may want of the planes changes nothing in the output.
TEST(MDProcessor, PlanesComeAndGoAsTheEmitterLikes) {
    struct Choosy : PictureCollector {
        void* AllocatePlanes(MDFrameSlot& slot, MDPlaneOptions& options) override {
            // The options are set after the base class has done its work, so nothing it writes
            // there can undo them.
            void* block = MDEmitter::AllocatePlanes(slot, options);
            options.showsMargins = options.isReturnedBetweenPictures = true;
            ++allocations;
            return block;
        }
        bool PictureDecoded(const MDOutputPicture&, void*) override { return false; }
        int allocations = 0;
    };
    const CodedFrames frames = MakeFrames({kMDIntra, kMDPredicted, kMDBidirectional, kMDPredicted});
    for (int format : {kMDFormatPacked422, kMDFormatXRGB32}) {
        const std::vector<ShownPicture> expected = DecodeFrames(frames, {.outputFormat = format});
        CodedFrameSource source(frames);
        Choosy pictures;
        MDProcessor(source, pictures, {.outputFormat = format}).Decode(false);
        EXPECT_EQ(pictures.allocations, 4);
        ASSERT_EQ(pictures.pictures.size(), expected.size());
        for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(pictures.pictures[i].bytes, expected[i].bytes);
    }
}

TEST(MDProcessor, AnswersQuestionsAboutTheStream) {
    CodedFrameSource source(MakeFrames({kMDIntra}));
    PictureCollector pictures;
    MDProcessor processor(source, pictures, {.outputMode = {.smallKind = 5, .largeKind = 5}});
    EXPECT_EQ(processor.GetSequenceHeader(), nullptr);
    EXPECT_EQ(processor.GetRequiredBufferSize(), 0);
    EXPECT_EQ(processor.GetStartupDelay(1), 0);
    processor.Decode(false);
    ASSERT_NE(processor.GetSequenceHeader(), nullptr);
    // 48128 bytes. At 400000 bits a second they take 0.96 s, the delay for an argument of 0; 0.5
    // comes back as it is.
    EXPECT_EQ(processor.GetRequiredBufferSize(), 20 * 2048 + 7168);
    EXPECT_DOUBLE_EQ(processor.GetStartupDelay(0), (20 * 2048 + 7168) * 8 / 400000.0);
    EXPECT_EQ(processor.GetStartupDelay(0.5), 0.5);
    processor.SetReducedQuality(true);
    EXPECT_EQ(processor.GetOutputMode().smallKind, 3);
    EXPECT_EQ(processor.GetOutputMode().largeKind, 5);
}

TEST(MDProcessor, FindsTheBlackBorders) {
    ScratchFolder scratch;
    const std::string path = scratch / "letterbox.m2v";
    for (const char* flags : {"", "-flags +ildct+ilme"}) {
        RunFFmpeg(
            std::string("-f lavfi -i testsrc2=s=320x160 -vf pad=384:288:32:48 -frames:v 3 -c:v mpeg2video ") +
            flags + " " + path);
        for (int threads : {1, 4}) {
            CodedFrameSource source(ReadWholeStream(path));
            PictureCollector pictures;
            MDProcessor processor(source, pictures, {.samplingInterval = 1, .threadCount = threads});
            EXPECT_EQ(processor.MeasureActiveArea(0, 0, false), MDActiveArea());
            processor.Decode(false);
            // In macroblocks: left, top, right, bottom. The picture has 24 x 18 of them, with 32 /
            // 16 = 2 on the left, 48 / 16 = 3 above, (384 - 320 - 32) / 16 = 2 on the right and
            // (288 - 160 - 48) / 16 = 5 below.
            EXPECT_EQ(processor.MeasureActiveArea(0, 0, false), (MDActiveArea{2, 3, 2, 5}));
            processor.RestartBrightnessSampling();
            // With no bright macroblock on record the borders meet in the middle: 24 / 2 and 18 /
            // 2.
            EXPECT_EQ(processor.MeasureActiveArea(0, 0, false), (MDActiveArea{12, 9, 12, 9}));
        }
    }
}

TEST(MDActiveArea, IgnoresASmallObjectInTheLastRow) {
    MDBrightnessMap map(20, 10);
    const auto markRow = [&](int row, int first, int end) {
        for (int column = first; column < end; ++column) map.Mark(row * 20 + column);
    };
    // Rows 2 to 6 and columns 1 to 18 are bright, which leaves one column on both sides, two rows
    // above and three below.
    for (int row = 2; row < 7; ++row) markRow(row, 1, 19);
    markRow(9, 5, 14);
    // Nine of the 20 columns are bright in the last row. Without the last argument set they count
    // as picture and the bottom border is 0; with it they are ignored.
    EXPECT_EQ(MDMeasureActiveArea(map, 0, 0, false).bottom, 0);
    EXPECT_EQ(MDMeasureActiveArea(map, 0, 0, true), (MDActiveArea{1, 2, 1, 3}));
    markRow(9, 5, 18);
    EXPECT_EQ(MDMeasureActiveArea(map, 0, 0, true).bottom, 0) << "too wide for a logo";
    map.Mark(1000);  // coded rows below the picture
}

}  // namespace

}  // namespace av
