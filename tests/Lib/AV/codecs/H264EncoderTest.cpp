#include "CodedClip.h"
#include "Lib/AV/codecs/encoders/CICMH264Encoder.h"
#include "Lib/AV/codecs/encoders/CMCH264Encoder.h"
#include "media/bitstream/H264AnnexB.h"

namespace av {
namespace {

constexpr int kFrames = 24;

CodecDescription Describe(int32_t width, int32_t height, float frameRate, int32_t bitRate) {
    return {
        .codecKind = kCodecH264Encoder,
        .pictureFormat = kPicturePlanar420,
        .width = width,
        .height = height,
        .frameRate = frameRate,
        .encoder = {
            .averageBitRate = bitRate, .keyFrameInterval = 8, .bFrameCount = -1, .keepsKeyFrameInterval = 1}};
}

/// Encodes a test pattern, checks the result against it, and answers what ffprobe says of the stream.
ProbeRow EncodeAndProbe(H264Encoder& encoder, const CodecDescription& description) {
    EXPECT_EQ(encoder.Open(description), noErr);
    const bool isPacked = description.pictureFormat == kPicture2vuy;
    const ptrdiff_t width = description.width, area = width * description.height;
    const std::string pattern = "-f lavfi -i testsrc2=size=" + std::to_string(width) + "x" +
                                std::to_string(description.height) + " -frames:v " + std::to_string(kFrames) +
                                " -f rawvideo -pix_fmt ";
    const Bytes planar = FFmpegBytes(pattern + "yuv420p"),
                source = isPacked ? FFmpegBytes(pattern + "uyvy422") : planar;
    for (const uint8_t* y = source.data(); y < source.data() + source.size(); y += source.size() / kFrames)
        encoder.Encode({y, y + area, y + area * 5 / 4, isPacked ? 2 * width : width, width / 2, width / 2});
    encoder.Finish();

    Bytes stream;
    std::string keys;
    int64_t lastTime = 0;
    for (EncodedFrame& frame : encoder.TakeOutput()) {
        if (description.bitstreamForm == kBitstreamLengthPrefixed)
            frame.bytes = ConvertLengthPrefixedNALs(frame.bytes, 4);
        stream.insert(stream.end(), frame.bytes.begin(), frame.bytes.end());
        keys += frame.isKeyFrame ? "K" : ".";
        lastTime = std::max(lastTime, frame.presentationTime);
    }
    EXPECT_EQ(keys, "K.......K.......K.......");
    EXPECT_NEAR(double(lastTime), (kFrames - 1) * 90000 / description.frameRate, 2);

    const ScratchFolder folder;
    WriteWholeFile(folder / "out.h264", stream);
    EXPECT_GE(GetPSNR(FFmpegBytes("-i " + Quoted(folder / "out.h264") + " -fps_mode passthrough -f rawvideo"),
                      planar),
              30);
    ProbeRow row = Probe(folder / "out.h264", "-show_streams").at(0);
    row["rate"] = std::to_string(ProbeFrameRate(folder / "out.h264"));
    return row;
}

std::string Pick(const ProbeRow& row, std::initializer_list<const char*> keys) {
    std::string values;
    for (const char* key : keys) values += row.at(key) + ";";
    return values;
}

TEST(H264Encoder, SettingsReachThePlatformsEncoder) {
    const auto keys = {"profile", "level", "has_b_frames", "rate", "sample_aspect_ratio", "color_space"};
    CodecDescription small = Describe(320, 240, 29.97f, 1200000);
    small.pictureFormat = kPicture2vuy;
    small.inversePixelRatio = 10.f / 11;
    EXPECT_EQ(Pick(EncodeAndProbe(*std::make_unique<CICMH264Encoder>(), small), keys),
              "Constrained Baseline;22;0;29.970030;10:11;smpte170m;");
    CodecDescription wide = Describe(736, 96, 25, 1200000);
    wide.bitstreamForm = kBitstreamLengthPrefixed;
    EXPECT_EQ(Pick(EncodeAndProbe(*std::make_unique<CICMH264Encoder>(), wide), keys),
              "Main;31;2;25.000000;1:1;bt709;");
}

TEST(H264Encoder, SettingsReachTheVendorsEncoder) {
    const auto keys = {"profile", "level", "has_b_frames", "rate", "field_order"};
    EXPECT_EQ(
        Pick(EncodeAndProbe(*std::make_unique<CMCH264Encoder>(), Describe(320, 240, 25, 1200000)), keys),
        "Constrained Baseline;30;0;25.000000;progressive;");

    CodecDescription fields = Describe(320, 240, 25, 25000000);
    fields.pictureFormat = kPicture2vuy;
    fields.fields.interlaced = 2;
    fields.encoder.hasTimingInfo = 1;
    fields.encoder.numUnitsInTick = 1001;
    fields.encoder.timeScale = 48000;
    CMCH264Encoder encoder;
    EXPECT_EQ(Pick(EncodeAndProbe(encoder, fields), keys), "Main;41;2;23.976024;tt;");
    H264StreamInfo info;
    EXPECT_EQ(ParseH264AccessUnit(ConvertAVCCToAnnexB(encoder.GetDecoderConfiguration()), info), noErr);
    EXPECT_EQ(info.sps.time_scale, 48000u);

    CodecInstance codec;
    EXPECT_EQ(CodecInstanceOpen(codec, Describe(320, 240, 25, 0)), kErrBadParameter);
    EXPECT_TRUE(dynamic_cast<CMCH264Encoder*>(CodecInstanceGetEncoder(codec)));
}

}  // namespace
}  // namespace av
