// No free encoder writes VC-1: the headers are put together here, and ffprobe tells what they say.
#include "media/bitstream/VC1Headers.h"
#include "media/mp4/ImageDescription.h"
#include "media/mp4/SampleDescription.h"
#include "support/Tools.h"
#include "support/VC1Video.h"

namespace {

using namespace vc1_video;

std::vector<uint8_t> MakeStream(const Stream& stream, uint32_t flags, const BitWriter& frame) {
    std::vector<uint8_t> bytes;
    AppendUnit(bytes, 0x0F, MakeSequenceHeader(stream, flags));
    AppendUnit(bytes, 0x0E, MakeEntryPoint());
    for (int i = 0; i < 4; ++i) AppendUnit(bytes, 0x0D, frame);
    return bytes;
}

}  // namespace

TEST(VC1Headers, AgreeWithFFprobe) {
    ScratchFolder scratch;
    const std::string path = scratch / "clip.vc1";
    const BitWriter keyFrame = BitWriter().Bits(3, 0b110).Bits(32, 0);
    // Raw streams have no clock, and some versions of ffprobe round the rate or count fields.
    for (const auto& [stream, rate] : {std::pair(Stream{1920, 1080, 1, 1, 2}, 24 / 1.001),
                                       {Stream{720, 576, 2, 2, 1}, 25},
                                       {Stream{720, 480, 15, 5, 2}, 60 / 1.001}}) {
        SCOPED_TRACE(stream.width);
        const std::vector<uint8_t> bytes = MakeStream(stream, 0, keyFrame);
        WriteWholeFile(path, bytes);
        VC1StreamInfo info;
        ASSERT_EQ(ParseVC1Stream(bytes, info), noErr);
        ProbeRow probed = Probe(path, "-show_streams").at(0);
        double width = 0, height = 0;
        sscanf(probed["sample_aspect_ratio"].c_str(), "%lf:%lf", &width, &height);
        EXPECT_EQ(std::to_string(info.width) + "x" + std::to_string(info.height),
                  probed["width"] + "x" + probed["height"]);
        EXPECT_DOUBLE_EQ(info.pixelRatio, height / width);
        EXPECT_NEAR(90000 / info.sequenceFrameDuration, rate, 1e-6);
        EXPECT_EQ(info.color_prim == 1 && info.matrix_coef == 1, probed["color_space"] == "bt709");
    }
}

TEST(VC1Headers, FrameTypesAndRepeats) {
    const Stream stream{1920, 1080, 1, 3, 1};  // 30 frames a second
    struct Case {
        const char* what;
        uint32_t flags, bits, count;
        int32_t type;
        double duration;
    };
    const Case cases[] = {
        {"P", 0, 0b0, 1, 1, 3000},
        {"B", 0, 0b10, 2, 2, 3000},
        {"BI", 0, 0b1110, 4, 3, 3000},
        {"skipped", 0, 0b1111, 4, 4, 3000},
        {"I shown three times", kPulldown, 0b110'10, 5, 0, 9000},
        {"interlaced I with a repeated field", kPulldown | kInterlace, 0b10'110'1'1, 7, 0, 4500},
        {"an I field and a P field", kPulldown | kInterlace, 0b11'001'1'0, 7, 0, 3000},
        {"two B fields", kInterlace, 0b11'100, 5, 2, 3000},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.what);
        const BitWriter frame = BitWriter().Bits(test.count, test.bits).Bits(16, 0);
        std::vector<uint8_t> bytes = MakeStream(stream, test.flags, frame);
        bytes.resize(bytes.size() + 500, 0xFF);  // buffers of configurations are filled up so
        VC1StreamInfo info;
        ASSERT_EQ(ParseVC1Stream(bytes, info), noErr);
        EXPECT_EQ(info.frameType, test.type);
        EXPECT_EQ(info.frameDuration, test.duration);
        EXPECT_EQ(GetVC1FrameType(frame.GetBytes(), info), test.type);
    }
}

TEST(VC1Headers, SimpleAndMainProfile) {
    // 720 x 576 in the private form; main profile with B-frames.
    const std::vector<uint8_t> header = {0, 0, 1, 0x0F, 2, 0xD0, 2, 0x40, 0x40, 0, 0, 0x10};
    VC1StreamInfo info;
    ASSERT_EQ(ParseVC1Stream(header, info), noErr);
    EXPECT_EQ(info.profile, 1);
    EXPECT_EQ(info.width, 720);
    EXPECT_EQ(info.frameDuration, 3600) << "625 lines, and no frame rate anywhere";
    const std::pair<int32_t, std::vector<uint8_t>> frames[] = {{0, {0, 0, 1, 0x0D, 0b00'01'0000, 0}},
                                                               {1, {0b00'1'00000, 0}},
                                                               {2, {0b00'00'0000, 0}},
                                                               {3, {0b00'00'1111, 0xE0}},
                                                               {4, {0}}};
    for (const auto& [type, bytes] : frames) EXPECT_EQ(GetVC1FrameType(bytes, info), type);
    EXPECT_EQ(GetVC1FrameType(frames[0].second, {}), -1);

    const std::vector<uint8_t> description = MakeVC1ImageDescription(info, FourCC("WMV3"), 0);
    const auto strf = SampleDescriptionReader(description).GetImageAtoms().Next();
    ASSERT_TRUE(strf && strf->type == FourCC("strf") && strf->body.size() == 44);
    EXPECT_EQ(GetBE32(&strf->body[16]), FourCC("WMV3"));
    EXPECT_EQ(GetBE32(&strf->body[40]), 0x40000010u);
}
