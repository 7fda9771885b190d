#include "CodedClip.h"
#include "Lib/AV/codecs/CodecBundle.h"
#include "Lib/AV/codecs/DecompressorVersions.h"
#include "Lib/AV/codecs/helper/HelperClient.h"
#include "Lib/AV/codecs/library/CVDADecoder.h"
#include "Lib/AV/codecs/library/MPEG4Library.h"
#include "Lib/AV/codecs/library/VC1Decoders.h"
#include "Lib/AV/codecs/mpeg2/CMDXDecoder.h"
#include "Lib/AV/codecs/plugins/CCoreAVCDecoder.h"
#include "Lib/AV/codecs/plugins/CVSSHDecoder.h"
#include "Lib/AV/codecs/plugins/VendorDecoders.h"
#include "support/PropertyLists.h"
#include "support/VC1Clips.h"

#include <algorithm>
#include <random>
#include <set>
#include <typeindex>

namespace av {
namespace {

struct Route {
    const char* name;
    OSType kind;
    CodecBackEndID id;
    bool usesHelper;
    std::type_index backEnd;
    double psnr;
    std::vector<OSType> packedFormats;
};
void PrintTo(const Route& route, std::ostream* out) {
    *out << route.name;
}
const std::vector<OSType> kBothPacked = {kPicture2vuy, kPictureYuvs};
const std::vector<Route> kRoutes = {
    {"M2DX", kCodecMPEG2Video, FourCC("M2DX"), false, typeid(CMDXDecoder), 45, {kPicture2vuy}},
    {"M2DXHelper", kCodecMPEG2Video, FourCC("M2DX"), true, typeid(CMDXHelperClient), 45, {kPicture2vuy}},
    {"M2FF", kCodecMPEG2Video, FourCC("M2FF"), false, typeid(MPEG4LibraryBackEnd), 45, kBothPacked},
    {"M2MC", kCodecMPEG2Video, FourCC("M2MC"), false, typeid(CMCMPEG2Decoder), kExact, kBothPacked},
    {"H2FF", kCodecH264, FourCC("H2FF"), false, typeid(MPEG4LibraryBackEnd), kExact, kBothPacked},
    {"H2CA", kCodecH264, FourCC("H2CA"), false, typeid(CCoreAVCDecoder), kExact, {}},
    {"H2CAHelper", kCodecH264, FourCC("H2CA"), true, typeid(CCoreAVCHelperClient), kExact, {}},
    {"H2MC", kCodecH264, FourCC("H2MC"), false, typeid(CMCH264Decoder), kExact, kBothPacked},
    {"H2VS", kCodecH264, FourCC("H2VS"), false, typeid(CVSSHDecoder), kExact, {}},
    {"H2VA", kCodecH264, FourCC("H2VA"), false, typeid(CVDADecoder), kExact, {kPicture2vuy}},
};

class VideoRoute : public testing::TestWithParam<Route> {
protected:
    void SetUp() override {
        ChooseBackEnd(route.id, route.usesHelper);
        for (int tries = 0; route.usesHelper && tries < 60; ++tries)  // a busy machine starts them slowly
            if (isH264 ? EnsureH264HelperRunning() : EnsureMPEG2HelperRunning()) break;
    }
    const Route& route = GetParam();
    const bool isH264 = route.kind == kCodecH264;
    const std::string coding = isH264 ? kH264 : kMPEG2;
};
INSTANTIATE_TEST_SUITE_P(, VideoRoute, testing::ValuesIn(kRoutes), testing::PrintToStringParamName());

/// Film at 24 frames a second with the flags that stretch it to 30.
std::string MakeMPEG2Pulldown(const ScratchFolder& folder) {
    RunCommand(
        "ffmpeg -v error -f lavfi -i testsrc2=size=208x160:rate=24000/1001 -frames:v 16 -pix_fmt yuv420p "
        "-f yuv4mpegpipe - | mpeg2enc -v 0 -f 3 -b 2000 -n n -a 2 -F 1 -p -I 0 -R 2 -M 0 -o " +
        Quoted(folder / "film.m2v"));
    return folder / "film.m2v";
}

std::string MakeH264Pulldown(const ScratchFolder& folder) {
    Bytes stream = FFmpegBytes(
        "-f lavfi -i testsrc2=size=208x160 -frames:v 16 -c:v libx264 -x264-params pic-struct=1:bframes=0 -f "
        "h264");
    // The picture timing of a plain frame gets pic_struct 5, 4, 6 and 3 in turn.
    const Bytes timing = {0, 0, 1, 6, 1, 1, 0x04};
    for (size_t i = 0; const auto found = std::ranges::search(stream, timing); ++i)
        found.back() = std::array<uint8_t, 4>{0x51, 0x42, 0x61, 0x32}[i % 4];
    WriteWholeFile(folder / "film.h264", stream);
    return folder / "film.h264";
}

TEST_P(VideoRoute, DeliversEachPictureOnceInDisplayOrder) {
    const ScratchFolder folder;
    CodedClip clip;
    clip.Append(coding).Append("-vf setfield=bff -flags +ildct+ilme " + coding, "320x192", 9);
    clip.AppendFile(isH264 ? MakeH264Pulldown(folder) : MakeMPEG2Pulldown(folder));

    TestDecoder decoder(route.kind);
    CodecBackEnd& backEnd = *decoder.codec.backEnd;
    ASSERT_TRUE(route.backEnd == typeid(backEnd)) << typeid(backEnd).name();
    EXPECT_FALSE(decoder.Feed({}));
    decoder.FeedAndDrain(clip.units);
    ASSERT_NO_FATAL_FAILURE(ExpectSamePictures(decoder.pictures, clip.pictures, route.psnr));

    int repeats = 0;
    for (size_t i = 0; i < clip.pictures.size(); ++i) {
        SCOPED_TRACE(i);
        const TestPicture &ours = decoder.pictures[i], &theirs = clip.pictures[i];
        EXPECT_EQ(ours.input, route.id == FourCC("H2VS") ? kUnknownInput : theirs.input);
        EXPECT_EQ(ours.fields.repeatFields, theirs.fields.repeatFields);
        repeats += ours.fields.repeatFields;
        const bool isAtChange = i >= 18 && i < 20, isFilm = i >= 29;
        if (!isFilm && !isAtChange) {
            EXPECT_EQ(ours.fields.interlaced, theirs.fields.interlaced);
        }
        if (theirs.fields.repeatFields || theirs.fields.interlaced) {
            EXPECT_EQ(ours.fields.topFieldFirst, theirs.fields.topFieldFirst);
        }
    }
    EXPECT_EQ(repeats, 8);
}

TEST_P(VideoRoute, WritesPackedPicturesIntoTheCallersRowsOnly) {
    constexpr int kWidth = 176, kHeight = 144, kRowBytes = 2 * kWidth + 16;
    CodedClip clip;
    if (!route.packedFormats.empty()) clip.Append(coding, "176x144", 4).Append(coding, "352x288", 4);
    for (const OSType format : kBothPacked) {
        CodecInstance codec;
        const OSStatus status = CodecInstanceOpen(codec, {.codecKind = route.kind,
                                                          .pictureFormat = format,
                                                          .width = kWidth,
                                                          .height = kHeight,
                                                          .rowBytes = kRowBytes});
        ASSERT_EQ(status, std::ranges::count(route.packedFormats, format) ? noErr : kErrBadParameter);
        Bytes buffer(4 * kRowBytes * kHeight, 0xEE);
        size_t count = 0;
        for (size_t i = 0; i < clip.units.size() + 8; ++i) {
            const int32_t result = CodecInstanceProcessFrame(
                codec, i < clip.units.size() ? clip.units[i] : Bytes(), buffer.data());
            if (result == 0) continue;
            ASSERT_EQ(result, kRowBytes * kHeight);
            const TestPicture& expected = clip.pictures.at(count++);
            Bytes ours, theirs;  // luma and Cb of the even rows of the corner that fits
            for (int y = 0; y < kHeight; y += 2) {
                for (int x = 0; x < kWidth; x += 2) {
                    const uint8_t* pair = &buffer[size_t(y * kRowBytes + x * 2)];
                    ours.insert(ours.end(), {pair[format == kPicture2vuy], pair[format != kPicture2vuy]});
                    theirs.insert(theirs.end(), {expected.pixels[size_t(y * expected.width + x)],
                                                 expected.pixels[size_t(expected.width * expected.height +
                                                                        (y / 2 * expected.width + x) / 2)]});
                }
            }
            EXPECT_GE(GetPSNR(ours, theirs), 35) << count;
        }
        EXPECT_EQ(count, status == noErr ? 8u : 0u);
        EXPECT_EQ(std::count(buffer.begin() + kRowBytes * kHeight, buffer.end(), 0xEE),
                  3 * kRowBytes * kHeight);
    }
}

TEST_P(VideoRoute, GivesALonePictureWhenDrainedAndCallsHDTVs1088Lines1080) {
    TestDecoder decoder(route.kind);
    decoder.FeedAndDrain(std::span(CodedClip().Append(coding, "64x1088", 5).units).first(1));
    ASSERT_EQ(decoder.pictures.size(), 1u);
    EXPECT_EQ(decoder.pictures[0].height, 1080);
}

TEST_P(VideoRoute, RecoversFromDamagedInput) {
    const CodedClip clip = CodedClip().Append(coding);
    std::mt19937 random(1);
    TestDecoder decoder(route.kind);
    for (int round = 0; round < 25; ++round) {
        for (Bytes unit : clip.units) {
            for (int hits = 0; hits < 3; ++hits)
                unit[random() % (random() % 2 ? unit.size() : std::min<size_t>(unit.size(), 80))] ^=
                    uint8_t(1 << random() % 8);
            if (random() % 5 == 0) unit.resize(1 + random() % unit.size());
            decoder.Feed(unit);
        }
        decoder.pictures.clear();
    }
    for (const Bytes& unit : clip.units) decoder.Feed(unit);
    decoder.FeedAndDrain(clip.units);
    ASSERT_GE(decoder.pictures.size(), 10u);
    ExpectSamePictures(std::span(decoder.pictures).last(10), std::span(clip.pictures).last(10), route.psnr);
}

TEST(VideoBackEnds, Hand422PicturesOverByEveryOtherChromaRow) {
    const CodedClip mpeg2 = CodedClip().Append("-pix_fmt yuv422p " + kMPEG2),
                    h264 = CodedClip().Append("-pix_fmt yuv422p " + kH264);
    for (const Route& route : {kRoutes[0], kRoutes[1], kRoutes[3], kRoutes[4], kRoutes[7]}) {
        SCOPED_TRACE(route.name);
        ChooseBackEnd(route.id, route.usesHelper);
        const CodedClip& clip = route.kind == kCodecH264 ? h264 : mpeg2;
        TestDecoder decoder(route.kind);
        decoder.FeedAndDrain(clip.units);
        ExpectSamePictures(decoder.pictures, clip.pictures,
                           route.id == FourCC("H2FF") ? 30 : 45);  // that one scales
    }
}

TEST(VideoBackEnds, KeepPicturesOfOneInputApartAndWriteRGB) {
    const CodedClip clip = CodedClip().Append("-c:v mpeg1video -q:v 4 -bf 2 -f mpeg1video", "176x144", 7);
    Bytes whole;
    for (const Bytes& unit : clip.units) whole.insert(whole.end(), unit.begin(), unit.end());
    for (const bool usesHelper : {false, true}) {
        ChooseBackEnd(FourCC("M2DX"), usesHelper);
        TestDecoder decoder(kCodecMPEG1Video);
        decoder.FeedAndDrain({&whole, 1});
        ExpectSamePictures(decoder.pictures, clip.pictures, 45);

        const CodedClip red = CodedClip().Append("-vf drawbox=c=red:t=fill " + kMPEG2, "32x32", 1);
        ASSERT_EQ(CodecInstanceOpen(
                      decoder.codec,
                      {.codecKind = kCodecMPEG2Video, .pictureFormat = kPictureRGB565, .rowBytes = 64}),
                  noErr);
        std::vector<uint16_t> pixels(32 * 32);
        EXPECT_EQ(CodecInstanceProcessFrame(decoder.codec, red.units[0], pixels.data()), 0);
        EXPECT_EQ(CodecInstanceProcessFrame(decoder.codec, {}, pixels.data()), 64 * 32);
        EXPECT_EQ(pixels.back() & 0xF79E, 0xF000);
    }
}

TEST(VideoBackEnds, CanGiveEachPictureAsItIsCoded) {
    const std::pair<const char*, std::string> kCodings[] = {{"h264", kH264},
                                                            {"mpeg4", "-c:v mpeg4 -bf 2 -f m4v"}};
    for (const auto& [codec, coding] : kCodings) {
        const CodedClip clip = CodedClip().Append(coding, "176x120");
        platform::CodecParameters parameters;
        parameters.codec = codec;
        const auto decoder = platform::OpenVideoDecoder(parameters, {.codedOrder = true});
        for (int64_t input = 0; const Bytes& unit : clip.units) {
            decoder->Send(platform::Packet(unit));
            Bytes ours;
            for (platform::VideoFrame frame; decoder->Receive(frame) == platform::DecodeResult::Done;)
                AppendPicture(ours, frame);
            EXPECT_TRUE(
                SameBytes(ours, std::ranges::find(clip.pictures, input++, &TestPicture::input)->pixels))
                << codec;
        }
    }

    const CodedClip clip = CodedClip().Append(kMPEG2);
    CMDDecoder decoder({}, true, kMDFormatNone);
    for (int64_t input = 0; input < 8; ++input) {
        const CMDDecoder::Picture* picture = decoder.Decode(clip.units[size_t(input)], new MDUserData(input));
        EXPECT_EQ(picture ? picture->GetInputNumber() : -1, input);
    }
    decoder.Reset();
    EXPECT_FALSE(decoder.PeekPicture());
    EXPECT_FALSE(decoder.Decode(clip.units[8], nullptr));
    EXPECT_TRUE(decoder.Decode(clip.units[0], nullptr));
}

TEST(MPEG4Library, DecodesMPEG4AndH263) {
    const CodedClip mpeg4 =
        CodedClip().Append("-c:v mpeg4 -bf 2 -f m4v").Append("-c:v mpeg4 -bf 2 -f m4v", "320x192", 7);
    const CodedClip h263 = CodedClip().Append("-c:v h263 -f h263").Append("-c:v h263 -f h263", "352x288", 7);
    for (const auto& [kind, clip] : {std::pair(kCodecMPEG4Video, &mpeg4), {kCodecH263, &h263}}) {
        TestDecoder decoder(kind);
        decoder.FeedAndDrain(clip->units);
        ExpectSamePictures(decoder.pictures, clip->pictures, kExact);
    }
    CodecInstance codec;
    EXPECT_EQ(CodecInstanceInit(codec), noErr);
    EXPECT_EQ(CodecInstanceOpen(codec, {.codecKind = FourCC("none")}), kErrBadParameter);
    EXPECT_FALSE(CodecInstanceIsOpen(codec));
    EXPECT_EQ(CodecInstanceProcessFrame(codec, mpeg4.units[0], nullptr), 0);
}

// As single pictures are taken: I, drain, P, drain, P, drain, without the B pictures.
TEST(MPEG4Library, LosesNoPictureOfAPyramidWhoseDepthIsNotTold) {
    CodedClip clip = CodedClip().Append(kH264);
    H264StreamInfo info;
    for (Bytes& unit : clip.units) {
        ParseH264AccessUnit(unit, info);
        const auto set = std::ranges::search(unit, info.sps.nalUnit);
        H264SequenceParameterSet sps = info.sps;
        sps.bitstream_restriction_flag = false;
        Bytes shorter = WriteH264SequenceParameterSet(sps);
        shorter.resize(set.size());
        std::ranges::copy(shorter, set.begin());
    }
    ASSERT_EQ(ParseH264AccessUnit(clip.units[0], info), noErr);
    ASSERT_FALSE(info.sps.bitstream_restriction_flag);

    ChooseBackEnd(FourCC("H2FF"), false);
    TestDecoder decoder(kCodecH264);
    decoder.FeedAndDrain(clip.units);
    ExpectSamePictures(decoder.pictures, clip.pictures, kExact);
}

TEST(MPEG4Library, DecodesOnAfterADrain) {
    const std::pair<OSType, std::string> kCodings[] = {{kCodecH264, "-b-pyramid none " + kH264},
                                                       {kCodecMPEG4Video, "-c:v mpeg4 -bf 2 -f m4v"},
                                                       {kCodecMPEG2Video, kMPEG2}};
    for (const auto& [kind, coding] : kCodings) {
        SCOPED_TRACE(coding);
        ChooseBackEnd(FourCC("H2FF"), false);
        ChooseBackEnd(FourCC("M2FF"), false);
        const CodedClip clip = CodedClip().Append(coding);
        TestDecoder decoder(kind);
        std::vector<TestPicture> references;
        for (const TestPicture& picture : clip.pictures) {
            // A picture that is coded before those that are shown before it.
            if (!references.empty() && picture.input > &picture - clip.pictures.data()) continue;
            if (!references.empty() && picture.input == &picture - clip.pictures.data() && kind != kCodecH264)
                continue;
            references.push_back(picture);
            EXPECT_TRUE(decoder.Feed(clip.units[size_t(picture.input)]) || decoder.Feed({}));
        }
        EXPECT_GE(references.size(), 6u);
        ExpectSamePictures(decoder.pictures, references, 45);
    }
}

TEST(MPEG4Library, DecodesVC1AndWMV9AsTheComponentDoes) {
    const ScratchFolder folder;
    VC1Clips clips;
    WriteWholeFile(folder / "vc1", clips.advancedFile.Take());
    WriteWholeFile(folder / "vc1test", clips.mainFile.Take());

    for (const auto& [format, units] : {std::pair("vc1", &clips.advanced), {"vc1test", &clips.main}}) {
        const Bytes theirs = FFmpegBytes(std::string("-v quiet -threads 1 -f ") + format + " -i " +
                                         Quoted(folder / format) + " -fps_mode passthrough -f rawvideo");
        ASSERT_EQ(theirs.size(), 4u * 64 * 48 * 3 / 2) << format;
        EXPECT_GT(std::set(theirs.begin(), theirs.end()).size(), 20u);
        for (const CodecBackEndID id : {FourCC("V1FF"), FourCC("V1QT")}) {
            ChooseBackEnd(id, false);
            TestDecoder decoder(kCodecVC1);
            EXPECT_EQ(dynamic_cast<CQTVC1Decoder*>(decoder.codec.backEnd.get()) != nullptr,
                      id == FourCC("V1QT"));
            for (const Bytes& unit : *units)
                EXPECT_TRUE(decoder.Feed(unit) || (id == FourCC("V1FF") && decoder.Feed({})));
            Bytes ours;
            for (const TestPicture& picture : decoder.pictures)
                ours.insert(ours.end(), picture.pixels.begin(), picture.pixels.end());
            EXPECT_TRUE(SameBytes(ours, theirs))
                << format << (id == FourCC("V1QT") ? " by the component" : "");
        }
    }
}

TEST(MPEG4Library, KeepsTheLastVC1PictureBeforeAChange) {
    const VC1Clips clips;
    ChooseBackEnd(FourCC("V1FF"), false);
    TestDecoder decoder(kCodecVC1);
    for (const Bytes& unit : clips.advanced) decoder.Feed(unit);
    ASSERT_EQ(decoder.pictures.size(), 3u);
    decoder.FeedAndDrain(clips.main);
    std::vector<int64_t> inputs;
    for (const TestPicture& picture : decoder.pictures) inputs.push_back(picture.input);
    EXPECT_EQ(inputs, (std::vector<int64_t>{0, 1, 2, 3, 4, 5, 6, 7}));
}

TEST(CVDADecoder, AnswersWithBlackUntilParameterSetsCome) {
    const CodedClip clip = CodedClip().Append(kH264);
    ChooseBackEnd(FourCC("H2VA"), false);
    TestDecoder decoder(kCodecH264, 176, 144);
    ASSERT_TRUE(decoder.Feed(clip.units[1]));
    Bytes black(176 * 144 * 3 / 2, 128);
    std::fill_n(black.begin(), 176 * 144, 16);
    EXPECT_TRUE(SameBytes(decoder.pictures[0].pixels, black));
    decoder.FeedAndDrain(clip.units);
    ExpectSamePictures(std::span(decoder.pictures).subspan(1), clip.pictures, kExact);
}

TEST(CVDADecoder, OrdersEveryKindOfGroup) {
    ChooseBackEnd(FourCC("H2VA"), false);
    for (const std::string group : {"bframes=0", "bframes=2:b-pyramid=none", "bframes=2", "bframes=7",
                                    "bframes=3:open-gop=1:keyint=10"}) {
        SCOPED_TRACE(group);
        const CodedClip clip =
            CodedClip().Append("-c:v libx264 -x264-params b-adapt=0:scenecut=0:" + group + " -f h264");
        TestDecoder decoder(kCodecH264);
        decoder.FeedAndDrain(clip.units);
        ExpectSamePictures(decoder.pictures, clip.pictures, kExact);
    }
}

TEST(CVDADecoder, RepeatsThePictureBeforeADroppedOne) {
    CodedClip clip = CodedClip().Append(kH264, "176x144", 9);
    const std::vector<TestPicture> pictures = clip.pictures;
    const size_t dropped = size_t(pictures[3].input);  // a B picture that nothing refers to
    clip.units[dropped] = {0,    0,    0,    1,
                           0x01, 0x9C, 0x00, 0x80};  // names a picture parameter set that never came
    ChooseBackEnd(FourCC("H2VA"), false);
    TestDecoder decoder(kCodecH264);
    decoder.FeedAndDrain(clip.units);
    ASSERT_EQ(decoder.pictures.size(), pictures.size());
    const auto stand = std::ranges::find(decoder.pictures, int64_t(dropped), &TestPicture::input);
    EXPECT_TRUE(SameBytes(stand->pixels, stand[-1].pixels));
    ExpectSamePictures(std::span(decoder.pictures).last(5), std::span(pictures).last(5), kExact);
}

TEST(CodecRegistry, ChoosesTheH264DecoderBySettingsElseByRank) {
    const std::pair<platform::PropertyValue, CodecBackEndID> kCases[] = {{"vda", FourCC("H2VA")},
                                                                         {"QT", FourCC("H2QT")},
                                                                         {"Vss", FourCC("H2VS")},
                                                                         {"other", FourCC("H2CA")},
                                                                         {3, FourCC("H2CA")}};
    for (const auto& [value, id] : kCases) {
        const platform::PropertyDictionary settings = {{"h264 decoder", value}};
        EXPECT_EQ(ChooseH264Decoder(&settings), id);
    }
    EXPECT_EQ(ChooseH264Decoder(nullptr), FourCC("H2CA"));
    EXPECT_FALSE(IsCodecBackEndAvailable(FourCC("H3MC")));
    SetMPEG2DecoderID(FourCC("M2MD"));
    SetMPEG2DecoderID(FourCC("M4FF"));
    EXPECT_EQ(GetMPEG2DecoderID(), FourCC("M2MD"));
}

TEST(CodecRegistry, ReadsSettingsOnlyFromDictionariesOfASensibleSize) {
    const ScratchFolder folder;
    const auto reads = [&](const Bytes& bytes) {
        WriteWholeFile(folder / "Settings.plist", bytes);
        return ReadPropertyListFile(folder / "Settings.plist").has_value();
    };
    const platform::PropertyDictionary settings = {{"h264 decoder", "MC"}};
    EXPECT_TRUE(reads(platform::WritePropertyListXML(settings)));
    EXPECT_TRUE(reads(WriteBinaryPropertyList(settings)));
    EXPECT_FALSE(reads(platform::WritePropertyListXML(platform::PropertyArray{1})));
    EXPECT_FALSE(reads(WriteBinaryPropertyList(platform::PropertyDictionary{{"a", Bytes(1 << 20)}})));
}

TEST(DecompressorVersions, PreferTheOldestThatIsNewEnough) {
    EXPECT_EQ(FindDivXDecompressor(), nullptr);
    EXPECT_EQ(GetDivXDecoderVersion(), 0);
    for (const uint32_t version : {0x06110000u, 520u, 510u}) {
        ComponentRecord record;
        record.description = {FourCC("imdc"), FourCC("DX50"), FourCC("DARC")};
        record.version = version;
        RegisterComponent(record);
    }
    EXPECT_EQ(FindDivXDecompressor()->version, 520u);
    EXPECT_EQ(FormatComponentVersion(GetDivXDecoderVersion()), TCFString("6.1.1"));
    EXPECT_EQ(FormatComponentVersion(600), TCFString("6.0"));
}

}  // namespace
}  // namespace av
