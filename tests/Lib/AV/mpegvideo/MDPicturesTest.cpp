// The decoded pictures against those of another decoder.
#include "Lib/AV/mpegvideo/MDDecoding.h"
#include "Lib/AV/mpegvideo/MDRandomStream.h"
#include "Lib/AV/mpegvideo/convert/MDBasicConverter.h"
#include "Lib/AV/mpegvideo/kernels/MDPackedOutput.h"

#include <cmath>
#include <span>

namespace av {

namespace {

Bytes JoinPictures(const std::vector<ShownPicture>& pictures) {
    Bytes all;
    for (const ShownPicture& picture : pictures)
        all.insert(all.end(), picture.bytes.begin(), picture.bytes.end());
    return all;
}

struct Difference {
    int largest = 0;
    double decibels = 99;
};
Difference Compare(std::span<const uint8_t> ours, std::span<const uint8_t> theirs) {
    EXPECT_EQ(ours.size(), theirs.size());
    Difference difference;
    double sum = 0;
    for (size_t i = 0; i < std::min(ours.size(), theirs.size()); ++i) {
        const int off = std::abs(ours[i] - theirs[i]);
        difference.largest = std::max(difference.largest, off);
        sum += off * off;
    }
    if (sum > 0) difference.decibels = 10 * std::log10(255.0 * 255 * double(ours.size()) / sum);
    return difference;
}

struct Clip {
    const char* name;
    const char* source;
    const char* coding;
};
class DecodedPictures : public testing::TestWithParam<Clip> {};

TEST_P(DecodedPictures, AreThoseOfAnotherDecoder) {
    ScratchFolder scratch;
    const std::string path = scratch / "clip.m2v", raw = scratch / "clip.yuv";
    RunFFmpeg(std::string("-f lavfi -i ") + GetParam().source + " -frames:v 15 " + GetParam().coding + " " +
              path);
    RunFFmpeg("-idct faani -i " + path + " -fps_mode passthrough -f rawvideo " + raw);
    const Difference difference =
        Compare(JoinPictures(DecodeFrames(ReadWholeStream(path))), ReadWholeFile(raw));
    EXPECT_GT(difference.decibels, 48) << difference.largest;
}

constexpr char kProgressive[] = "testsrc2=s=176x144";
constexpr char kInterlaced[] = "testsrc2=s=176x144:r=50,tinterlace=interleave_top";
constexpr char kNoise[] = "testsrc2=s=176x144,noise=alls=60:allf=t";

INSTANTIATE_TEST_SUITE_P(
    , DecodedPictures,
    testing::Values(
        Clip{"MPEG1", kProgressive, "-c:v mpeg1video -f mpeg1video -bf 2 -g 15 -q:v 2"},
        // Levels that need the longer escape codes, and one slice for the whole picture.
        Clip{"MPEG1Noise", kNoise, "-c:v mpeg1video -f mpeg1video -threads 1 -bf 2 -q:v 1 -qmin 1"},
        Clip{"MPEG2", kProgressive, "-c:v mpeg2video -bf 2 -g 15 -q:v 2"},
        Clip{"Interlaced", kInterlaced,
             "-c:v mpeg2video -flags +ildct+ilme -vf setfield=tff -bf 2 -g 15 -q:v 2"},
        Clip{"AllTables", kNoise,
             "-c:v mpeg2video -bf 2 -q:v 1 -qmin 1 -qmax 28 -alternate_scan 1 -intra_vlc 1 -non_linear_quant "
             "1 -dc 10"},
        Clip{"OtherTables", kNoise, "-c:v mpeg2video -flags +ildct+ilme -bf 1 -q:v 2 -intra_vlc 1 -dc 9"},
        Clip{"Chroma422", kInterlaced,
             "-c:v mpeg2video -pix_fmt yuv422p -flags +ildct+ilme -vf setfield=tff -bf 2 -g 15 -q:v 2"},
        // An interlaced picture's macroblock rows come in pairs: here there is one more than lines need.
        Clip{"OddRows", "testsrc2=s=352x240:r=60,tinterlace=interleave_top",
             "-c:v mpeg2video -flags +ildct+ilme -vf setfield=tff -bf 2 -g 15 -q:v 2"},
        // Skipped slices are a few bytes long, the last one of a picture too.
        Clip{"Still", "smptebars=s=352x288,fade=in:0:3", "-c:v mpeg2video -g 15 -q:v 2"}),
    [](const auto& info) { return std::string(info.param.name); });

struct Syntax {
    const char* name;
    RandomStreamOptions options;
};
class RandomSyntax : public testing::TestWithParam<Syntax> {};

/// One stream behind the other.
void WriteRandomStreams(const RandomStreamOptions& options, size_t seeds, const std::string& path) {
    Bytes streams;
    for (size_t seed = 1; seed <= seeds; ++seed) {
        const Bytes stream = MDRandomStream(options, uint32_t(seed)).GetBytes();
        streams.insert(streams.end(), stream.begin(), stream.end());
    }
    WriteWholeFile(path, streams);
}

/// KAVEL_SEEDS=500 tries more of them.
TEST_P(RandomSyntax, DecodesLikeAnotherDecoder) {
    ScratchFolder scratch;
    const std::string path = scratch / "random.m2v", raw = scratch / "random.yuv";
    const RandomStreamOptions& options = GetParam().options;
    const char* const wanted = std::getenv("KAVEL_SEEDS");
    const size_t seeds = wanted ? size_t(std::atoi(wanted)) : 24;
    WriteRandomStreams(options, seeds, path);
    RunFFmpeg("-idct faani -flags2 +showall -i " + path + " -fps_mode passthrough -f rawvideo " + raw);
    const CodedFrames frames = ReadCodedFrames(path);
    const Bytes ours = JoinPictures(DecodeFrames(frames)), theirs = ReadWholeFile(raw);
    ASSERT_EQ(ours.size(), theirs.size());
    EXPECT_TRUE(JoinPictures(DecodeFrames(frames, {.threadCount = 4})) == ours);
    const size_t size = ours.size() / seeds;
    for (size_t seed = 1; seed <= seeds; ++seed) {
        const size_t first = (seed - 1) * size;
        const Difference difference =
            Compare(std::span(ours).subspan(first, size), std::span(theirs).subspan(first, size));
        EXPECT_GT(difference.decibels, options.hasCoefficients ? 55 : 98)
            << "seed " << seed << ", off by " << difference.largest;
    }
}

INSTANTIATE_TEST_SUITE_P(
    , RandomSyntax,
    testing::Values(Syntax{"MPEG1", {.isMPEG2 = false, .width = 250, .height = 150}},
                    Syntax{"MPEG1Coefficients", {.isMPEG2 = false, .hasCoefficients = true}},
                    Syntax{"Progressive", {.isProgressive = true, .width = 640, .height = 40}},
                    Syntax{"Interlaced", {}}, Syntax{"Chroma422", {.chromaFormat = 2}},
                    Syntax{"Chroma444", {.chromaFormat = 3}},
                    Syntax{"Coefficients", {.hasCoefficients = true, .width = 100, .height = 72}},
                    Syntax{"Coefficients422", {.chromaFormat = 2, .hasCoefficients = true}}),
    [](const auto& info) { return std::string(info.param.name); });

// ---- Output pictures: what the slices write must be what a later conversion would give. ----

/// A moving interlaced clip with all kinds of pictures.
CodedFrames MakeInterlacedClip(const std::string& size, const std::string& coding = "") {
    ScratchFolder scratch;
    const std::string path = scratch / "clip.m2v";
    RunFFmpeg("-f lavfi -i testsrc2=r=50:s=" + size +
              " -vf tinterlace=interleave_top -frames:v 8 -c:v mpeg2video " +
              "-flags +ildct+ilme -bf 2 -g 8 -q:v 3 " + coding + " " + path);
    return ReadWholeStream(path);
}

/// The decoded pictures, converted one by one.
std::vector<Bytes> ConvertLater(const CodedFrames& frames, const MDOutputGeometry& geometry = {}) {
    // Planes of their own memory are what a caller without an output format gets.
    class Converter : public PictureCollector {
    public:
        explicit Converter(const MDOutputGeometry& geometry) : geometry_(geometry) {}
        std::vector<Bytes> converted;

    private:
        void OutputPicture(const MDOutputPicture& shown) override {
            MDPlaneLayout output = shown.picture;
            static_cast<MDOutputGeometry&>(output) = geometry_;
            output.format = kMDFormatPacked422;
            output.planeRowLengths = {};
            output.isCropValid = true;
            PictureMemory memory(output);
            output.planes = {memory.GetPlaneAddress(0)};
            MDPlaneLayout source = shown.picture;
            source.cropLeft = source.cropRight = output.GetRemovedColumns();
            source.cropTop = source.cropBottom = output.GetRemovedRows();
            EXPECT_GT(MDBasicConverter::Convert(source, output), 0);
            converted.push_back(Collect(output));
        }
        const MDOutputGeometry geometry_;
    };
    CodedFrameSource source(frames);
    Converter pictures(geometry);
    MDProcessor(source, pictures).Decode(false);
    return pictures.converted;
}

TEST(MDPackedOutput, IsTheConvertedPicture) {
    MDOutputGeometry cropped;
    cropped.cropLeft = cropped.cropRight = 32;
    cropped.cropTop = cropped.cropBottom = 16;
    // The last ones hold field pictures, too. (In 4:2:0 these have chroma lines of their own.)
    for (const CodedFrames& frames :
         {MakeInterlacedClip("176x144"), MakeInterlacedClip("176x144", "-pix_fmt yuv422p"),
          CodedFrames{MakeCodedFrame(MDRandomStream({.chromaFormat = 2}, 1).GetBytes())},
          CodedFrames{MakeCodedFrame(MDRandomStream({.chromaFormat = 3}, 2).GetBytes())}}) {
        for (const MDOutputGeometry& geometry : {MDOutputGeometry(), cropped}) {
            const std::vector<Bytes> expected = ConvertLater(frames, geometry);
            for (int threads : {1, 4}) {
                const std::vector<ShownPicture> pictures = DecodeFrames(
                    frames,
                    {.outputFormat = kMDFormatPacked422, .geometry = geometry, .threadCount = threads});
                ASSERT_EQ(pictures.size(), expected.size());
                for (size_t i = 0; i < pictures.size(); ++i) EXPECT_EQ(pictures[i].bytes, expected[i]) << i;
            }
        }
    }
}

int Average(int a, int b) {
    return (a + b + 1) >> 1;
}

constexpr int kWidth = 176, kHeight = 144, kChromaWidth = kWidth / 2;

/// A decoded 4:2:0 picture of that size.
struct Planes {
    const Bytes& bytes;
    int Luma(int row, int x) const { return bytes[size_t(row * kWidth + x)]; }
    int Chroma(int plane, int row, int x) const {
        const int before = kWidth * kHeight + (plane - 1) * kChromaWidth * kHeight / 2;
        return bytes[size_t(before + row * kChromaWidth + x)];
    }
};

/// Field pictures give their lines the colors of the same field.
TEST(MDPackedOutput, KeepsFieldsApart) {
    ScratchFolder scratch;
    WriteRandomStreams({.width = kWidth, .height = kHeight}, 6, scratch / "random.m2v");
    const CodedFrames frames = ReadCodedFrames(scratch / "random.m2v");
    const std::vector<ShownPicture> decoded = DecodeFrames(frames);
    for (int threads : {1, 4}) {
        const std::vector<ShownPicture> pictures =
            DecodeFrames(frames, {.outputFormat = kMDFormatPacked422, .threadCount = threads});
        ASSERT_EQ(pictures.size(), decoded.size());
        int kinds[2] = {};
        for (size_t i = 0; i < pictures.size(); ++i) {
            const Planes planes = {decoded[i].bytes};
            const auto pack = [&](bool isFieldPicture) {
                Bytes packed;
                for (int row = 0; row < kHeight; ++row) {
                    const int chromaRow = isFieldPicture ? row / 4 * 2 + row % 2 : row / 2;
                    for (int x = 0; x < kWidth; ++x) {
                        packed.push_back(uint8_t(planes.Chroma(1 + x % 2, chromaRow, x / 2)));
                        packed.push_back(uint8_t(planes.Luma(row, x)));
                    }
                }
                return packed;
            };
            const bool isFieldPicture = pictures[i].bytes != pack(false);
            EXPECT_TRUE(!isFieldPicture || pictures[i].bytes == pack(true)) << i;
            ++kinds[isFieldPicture];
        }
        EXPECT_GT(kinds[0], 0);
        EXPECT_GT(kinds[1], 0);
    }
}

TEST(MDFrameSlot, BlendsConvertedPicturesByTheKindOfTheirSize) {
    const CodedFrames small = MakeInterlacedClip("176x144"), large = MakeInterlacedClip("736x64");
    const std::tuple<const CodedFrames&, MDOutputMode, bool> kCases[] = {{small, {5, 4}, false},
                                                                         {small, {2, 1}, false},
                                                                         {small, {3, 1}, true},
                                                                         {large, {1, 4}, true},
                                                                         {large, {3, 5}, false}};
    for (const auto& [frames, mode, isBlended] : kCases) {
        const Bytes converted =
            DecodeFrames(frames, {.outputFormat = kMDFormatPlanar420, .outputMode = mode}).at(0).bytes;
        EXPECT_EQ(converted != DecodeFrames(frames).at(0).bytes, isBlended)
            << mode.smallKind << ", " << mode.largeKind;
    }
}

TEST(MDFrameSlot, LosesOnlyThePictureWhosePlanesAreRefused) {
    struct Stingy : PictureCollector {
        void* AllocatePlaneMemory(int32_t width, int32_t height, size_t bytes) override {
            return requests++ == 2 ? nullptr : PictureCollector::AllocatePlaneMemory(width, height, bytes);
        }
        int requests = 0;
    } emitter;
    CodedFrameSource source(MakeInterlacedClip("176x144"));
    MDProcessor(source, emitter, {.outputFormat = kMDFormatPlanar420}).Decode(false);
    EXPECT_EQ(std::ranges::count_if(emitter.pictures, &ShownPicture::IsDecoded), 7);
}

TEST(MDPackedOutput, AtHalfTheSizeShowsTheTopField) {
    const CodedFrames frames = MakeInterlacedClip("176x144");
    const std::vector<ShownPicture> decoded = DecodeFrames(frames);
    for (int threads : {1, 4}) {
        MDProcessorSettings settings = {.outputFormat = kMDFormatPacked422, .threadCount = threads};
        settings.geometry.isHalfSize = true;
        const std::vector<ShownPicture> pictures = DecodeFrames(frames, settings);
        ASSERT_EQ(pictures.size(), decoded.size());
        for (size_t i = 0; i < pictures.size(); ++i) {
            const Planes planes = {decoded[i].bytes};
            ASSERT_EQ(pictures[i].bytes.size(), size_t(kWidth * kHeight / 2));
            for (int row = 0; row < kHeight / 2; ++row) {
                const uint8_t* out = &pictures[i].bytes[size_t(row * kWidth)];
                for (int x = 0; x < kWidth / 4; ++x) {
                    const auto luma = [&](int at) {
                        return Average(planes.Luma(2 * row, at), planes.Luma(2 * row, at + 1));
                    };
                    const auto chroma = [&](int plane) {
                        return Average(planes.Chroma(plane, row, 2 * x),
                                       planes.Chroma(plane, row, 2 * x + 1));
                    };
                    ASSERT_EQ(out[4 * x], chroma(1));
                    ASSERT_EQ(out[4 * x + 1], luma(4 * x));
                    ASSERT_EQ(out[4 * x + 2], chroma(2));
                    ASSERT_EQ(out[4 * x + 3], luma(4 * x + 2));
                }
            }
        }
    }
}

TEST(MDPackedOutput, BlendsFieldsLineByLine) {
    const CodedFrames frames = MakeInterlacedClip("176x144");
    const std::vector<ShownPicture> decoded = DecodeFrames(frames);
    MDProcessorSettings settings = {.outputFormat = kMDFormatPacked422, .threadCount = 4};
    settings.outputMode.smallKind = 3;
    settings.outputMode.threshold = -1;  // every macroblock
    const std::vector<ShownPicture> pictures = DecodeFrames(frames, settings);
    ASSERT_EQ(pictures.size(), decoded.size());
    for (size_t i = 0; i < pictures.size(); ++i) {
        const Planes planes = {decoded[i].bytes};
        const bool isB = decoded[i].GetType() == 'B';
        const auto blend = [](int above, int middle, int below) {
            return Average(Average(above, below), middle);
        };
        for (int row = 0; row < kHeight; ++row) {
            const uint8_t* out = &pictures[i].bytes[size_t(row * kWidth * 2)];
            for (int x = 0; x < kWidth; ++x) {
                // Over the whole picture, mirrored at the top; the last line stays.
                const int above = planes.Luma(row ? row - 1 : 1, x), middle = planes.Luma(row, x);
                const int luma = row + 1 < kHeight ? blend(above, middle, planes.Luma(row + 1, x)) : middle;
                ASSERT_EQ(out[2 * x + 1], luma) << i << ": " << row << ", " << x;
                // Mirrored at the bottom of each macroblock, and at its top in B pictures.
                const int line = row / 2, plane = 1 + x % 2;
                const bool mirrors = line == 0 || (isB && line % 8 == 0);
                const auto chroma = [&](int at) { return planes.Chroma(plane, at, x / 2); };
                ASSERT_EQ(out[2 * x], blend(chroma(mirrors ? line + 1 : line - 1), chroma(line),
                                            chroma(line % 8 == 7 ? line - 1 : line + 1)))
                    << i << ": " << row << ", " << x;
            }
        }
    }
}

TEST(MDPackedOutput, BlendsOnlyWhatMoves) {
    const auto isBlended = [](float factor, auto line) {
        MDPictureContext context;
        context.blendFactor = factor;
        context.blendThreshold = 327;
        MDBlendDecision decision(context);
        decision.Begin();
        int16_t samples[64];
        for (int i = 0; i < 64; ++i) samples[i] = int16_t(line(i / 8));
        decision.AddLines(samples);
        return decision.IsBlended(false);
    };
    for (float factor : {0.25f, 0.265f, 1.0f}) {
        EXPECT_FALSE(isBlended(factor, [](int) { return 90; })) << "flat";
        EXPECT_FALSE(isBlended(factor, [](int row) { return row % 2 * 100; })) << "two still fields";
        EXPECT_TRUE(isBlended(factor, [](int row) { return row * 10; })) << "a slope";
    }

    MDPictureContext context;
    context.blendThreshold = 327;
    const auto hasActivity = [&](int position, int16_t value) {
        MDBlendDecision decision(context);
        decision.Begin();
        int16_t coefficients[64] = {};
        coefficients[position] = value;
        decision.AddCoefficients({coefficients, 8, false});
        return decision.IsBlended(false);
    };
    EXPECT_TRUE(hasActivity(7, -82));
    EXPECT_FALSE(hasActivity(14, 81));
    EXPECT_FALSE(hasActivity(15, 2047));
    EXPECT_FALSE(hasActivity(6, 2047));
    MDBlendDecision fields(context);
    fields.Begin();
    EXPECT_TRUE(fields.IsBlended(true));
}

}  // namespace

}  // namespace av
