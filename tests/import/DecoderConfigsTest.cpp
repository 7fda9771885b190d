#include "core/BitStream.h"
#include "import/atoms/BuiltDescriptions.h"
#include "import/atoms/CodecSettings.h"
#include "import/atoms/PictureSize.h"
#include "import/atoms/SubpictureDescription.h"
#include "media/mp4/SampleDescription.h"

#include <gmock/gmock.h>

#include <random>

using testing::ElementsAre;
using testing::IsEmpty;
using Bytes = std::vector<uint8_t>;

namespace {

Bytes ImageWith(OSType codec, std::initializer_list<std::pair<OSType, Bytes>> atoms) {
    Bytes description = MakeImageDescription({.codec = codec, .width = 320, .height = 240});
    for (const auto& [type, body] : atoms) AddImageDescriptionAtom(description, type, body);
    return description;
}

const Bytes kSPS = {0x67, 0x42, 0xC0, 0x1E, 0xD9, 0x00, 0xA0, 0x47, 0xFE, 0xC8};
const Bytes kPPS = {0x68, 0xCE, 0x3C, 0x80};

Bytes Record() {
    ByteWriter record;
    record.U8(1).U8(0x42).U8(0xC0).U8(0x1E).U8(0xFE).U8(0xE1);
    record.BE16(uint32_t(kSPS.size())).Bytes(kSPS).U8(1).BE16(uint32_t(kPPS.size())).Bytes(kPPS);
    return record.Take();
}

}  // namespace

TEST(DecoderConfigs, H264FromTheRecordOrFromSingleSets) {
    EXPECT_EQ(GetAVCDecoderConfig(ImageWith(FourCC("avc1"), {{FourCC("avcC"), Record()}})), Record());
    const Bytes withSets = ImageWith(FourCC("avc1"), {{FourCC("ppsn"), kPPS}, {FourCC("spsn"), kSPS}});
    EXPECT_EQ(GetAVCDecoderConfig(withSets), ByteWriter().BE32(1).Bytes(kSPS).BE32(1).Bytes(kPPS).Take());
    EXPECT_THAT(GetAVCDecoderConfig(ImageWith(FourCC("avc1"), {{FourCC("spsn"), kSPS}})), IsEmpty());
}

TEST(DecoderConfigs, VC1HasItsHeadersInSeveralPlaces) {
    const Bytes extension = ByteWriter().Zeros(256).BE32(0x4E390001).Text("3VMW").Take();
    EXPECT_THAT(GetVC1DecoderConfig(ImageWith(FourCC("WMV3"), {{FourCC("WMVE"), extension}})),
                ElementsAre(0x4E, 0x39, 0, 1));
    const Bytes format = ByteWriter().Zeros(40).U8(1).BE32(0x10F).Take();
    EXPECT_THAT(GetVC1DecoderConfig(ImageWith(FourCC("WVC1"), {{FourCC("strf"), format}})),
                ElementsAre(1, 0, 0, 1, 0x0F));
}

TEST(DecoderConfigs, FormsThatBeginWithStartCodes) {
    const AVCStartCodeConfig avc =
        GetAVCStartCodeConfig(ImageWith(FourCC("avc1"), {{FourCC("avcC"), Record()}}));
    EXPECT_EQ(avc.parameterSets, ByteWriter().BE32(1).Bytes(kSPS).BE32(1).Bytes(kPPS).Take());
    EXPECT_EQ(avc.nalLengthSize, 3);

    const Bytes layer = ByteWriter().BE32(0x120).Zeros(8).Take();
    const Bytes esds = MakeElementaryStreamDescriptor({ElementaryStreamDescriptor::kVisual, layer}, 0);
    EXPECT_EQ(GetMPEG4VideoConfig(ImageWith(FourCC("mp4v"), {{FourCC("esds"), esds}})),
              ByteWriter().BE32(0x100).Bytes(layer).Take());

    const Bytes format = ByteWriter().Zeros(40).U8(0x25).BE32(0x10F).Take();
    EXPECT_THAT(GetVC1StartCodeConfig(ImageWith(FourCC("WVC1"), {{FourCC("strf"), format}})),
                ElementsAre(0, 0, 1, 15));
    EXPECT_THAT(GetVC1StartCodeConfig(ImageWith(FourCC("WMV3"), {{FourCC("strf"), format}})),
                ElementsAre(0, 0, 1, 15, 1, 64, 0, 240, 0x25, 0, 0, 1, 15));
}

TEST(DecoderConfigs, AACLiesInsideWave) {
    const Bytes config = {0x12, 0x10};
    const ElementaryStreamDescriptor stream = {ElementaryStreamDescriptor::kAudio, config};
    ByteWriter wave;
    AppendAtom(wave, FourCC("frma"), Bytes(4));
    AppendAtom(wave, FourCC("esds"), MakeElementaryStreamDescriptor(stream, 0));
    Bytes description = MakeSoundDescription({.format = FourCC("mp4a"), .channels = 2, .sampleRate = 44100});
    AddSoundDescriptionAtom(description, FourCC("wave"), wave.Get());
    EXPECT_EQ(GetMPEG4AudioConfig(description), config);
}

TEST(DecoderConfigs, PictureProperties) {
    const Handle built = BuildImageDescription(FourCC("2vuy"), 720, 480, 1440, 0.825, {2, 9});
    EXPECT_EQ(built.GetSize(), 86u + 12 + 16 + 10);
    EXPECT_DOUBLE_EQ(GetPixelAspectFromDescription(built.GetBytes()), 0.825);
    EXPECT_EQ(GetFieldInfo(built.GetBytes())->ordering, 9);
    EXPECT_FALSE(GetColorInfo(built.GetBytes()));
    const Bytes color = ByteWriter().Text("nclc").BE16(1).BE16(2).BE16(6).Take();
    EXPECT_EQ(GetColorInfo(ImageWith(FourCC("avc1"), {{FourCC("colr"), color}}))->matrix, 6);
    EXPECT_EQ(LPCMFormatFromFlags(16, 4), FourCC("sowt"));
    EXPECT_EQ(LPCMFormatFromFlags(16, 6), FourCC("twos"));
    EXPECT_EQ(LPCMFormatFromFlags(24, 5), FourCC("lpcm"));
}

TEST(PictureSize, FitsAndCuts) {
    struct {
        int width, height;
        double pixelRatio, shape;
        int largestWidth, fittedWidth, fittedHeight;
    } cases[] = {
        {720, 480, 1.125, 0, 0, 640, 480},      {720, 480, 1.125, 0, 320, 320, 240},
        {720, 576, 1.0, 0.5625, 0, 718, 404},   {1920, 1080, 1.0, 0.75, 0, 1440, 1080},
        {1440, 1080, 0.75, 0, 1280, 1280, 720}, {1, 1, 1.0, 0, 0, 2, 2},
    };
    for (const auto& row : cases) {
        BasicVideoInfo video;
        video.width = row.width;
        video.height = row.height;
        video.pixelRatio = row.pixelRatio;
        const FittedSize size = FitPictureSize(video, row.shape, row.largestWidth, 0);
        EXPECT_EQ(std::pair(size.width, size.height), std::pair(row.fittedWidth, row.fittedHeight))
            << row.width << " x " << row.height;
    }
    const Fraction third = NearestFraction(0.3333, 255, 255);
    EXPECT_EQ(std::pair(third.numerator, third.denominator), std::pair(1, 3));
    EXPECT_FALSE(third.isExact);
}

TEST(SubpictureDescription, ThePaletteComesBack) {
    EXPECT_EQ(YCrCbToRGB(0x108080), 0u);
    EXPECT_EQ(YCrCbToRGB(0xEB8080), 0xFFFFFFu);
    EXPECT_EQ(RGBToYCrCb(0), 0x108080u);
    EXPECT_EQ(RGBToYCrCb(0xFF0000), 0x51F05Au);

    SubpictureInfo info = {.width = 720, .height = 576};
    ByteWriter config;
    for (uint32_t i = 0; i < 16; ++i) config.BE32(info.palette[i] = RGBToYCrCb(i * 0x111111));
    const ElementaryStreamDescriptor stream = {ElementaryStreamDescriptor::kSubpicture, config.Get()};
    ByteWriter stored;  // as an MP4 file has it
    const Bytes descriptor = MakeElementaryStreamDescriptor(stream, 0);
    stored.BE32(uint32_t(16 + 8 + descriptor.size())).Text("mp4s").Zeros(6).BE16(1);
    AppendAtom(stored, FourCC("esds"), descriptor);
    const auto fromMP4 = GetSubpicturePalette(stored.Get());
    ASSERT_TRUE(fromMP4);
    EXPECT_EQ(fromMP4->palette, info.palette);

    const Bytes description = BuildSPUDescription(info);
    const auto fromIndex = GetSubpicturePalette(description);
    ASSERT_TRUE(fromIndex);
    EXPECT_EQ(std::pair(fromIndex->width, fromIndex->height), std::pair(720, 576));
    for (size_t i = 0; i < 16; ++i) {
        EXPECT_NEAR(fromIndex->palette[i] >> 16, info.palette[i] >> 16, 1) << "8 bits of RGB in between";
    }
    EXPECT_EQ(FormatVobSubIdxHeader({.width = 0, .height = 0}).find("palette"), std::string::npos);
}

TEST(DecoderConfigs, DamagedDescriptionsGiveNothing) {
    std::mt19937 random(5);
    const Bytes whole =
        ImageWith(FourCC("avc1"), {{FourCC("esds"), MakeElementaryStreamDescriptor({0x20, kSPS}, 1)},
                                   {FourCC("avcC"), Record()},
                                   {FourCC(".IDX"), Bytes(30, 'a')},
                                   {FourCC("strf"), Bytes(50)}});
    for (int round = 0; round < 20000; ++round) {
        Bytes damaged(whole.begin(), whole.begin() + ptrdiff_t(random() % (whole.size() + 1)));
        for (int i = 0; i < 3 && !damaged.empty(); ++i)
            damaged[random() % damaged.size()] = uint8_t(random());
        GetAVCDecoderConfig(damaged);
        GetVC1DecoderConfig(damaged);
        GetESDSObjectTypeIndication(damaged);
        GetMPEG4AudioConfig(damaged);
        GetSubpicturePalette(damaged);
        GetPixelAspectFromDescription(damaged);
    }
}

TEST(CodecSettings, ParameterSetsOfSessionDescriptions) {
    const auto sets = [](const char* text) { return SpropParameterSetsToAnnexB(text); };
    const Bytes both = {0, 0, 0, 1, 0x67, 0x42, 0, 0x1E, 0, 0, 0, 1, 0x68, 0xCE};
    EXPECT_EQ(sets("a=fmtp:96 packetization-mode=1; sprop-parameter-sets=Z0IAHg==,aM4=\r\na=x"), both);
    EXPECT_EQ(sets("sprop-parameter-sets=Z0 IA Hg,aM4"), both) << "without padding, with blanks";
    EXPECT_THAT(sets("sprop-parameter-sets=;Z0IAHg=="), IsEmpty());
    EXPECT_THAT(sets("parameter-sets=Z0IAHg=="), IsEmpty());
}

TEST(CodecSettings, AreAtomsInAContainer) {
    const std::pair<OSType, uint32_t> settings[] = {{FourCC("sprf"), 77}, {FourCC("slev"), 30}};
    const Handle container = BuildSettingsAtomContainer(settings);
    ASSERT_EQ(container.GetSize(), 32u + 2 * 24);
    AtomWalker atoms(container.GetBytes().subspan(12));
    const auto root = atoms.Next();
    ASSERT_TRUE(root && root->type == FourCC("sean"));
    EXPECT_THAT(atoms.GetRest(), IsEmpty());
    AtomWalker children(root->body.subspan(12));
    for (const auto& [type, value] : settings) {
        const auto child = children.Next();
        ASSERT_TRUE(child);
        EXPECT_EQ(child->type, type);
        EXPECT_EQ(GetBE32(&child->body[12]), value);
    }
}
