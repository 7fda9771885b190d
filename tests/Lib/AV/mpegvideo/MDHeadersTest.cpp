#include "Lib/AV/mpegvideo/MDDecoding.h"
#include "Lib/AV/mpegvideo/headers/MDHeaderParsers.h"
#include "Lib/AV/mpegvideo/records/MDScanTables.h"
#include "support/BitWriter.h"
#include "support/CodedPictures.h"

namespace av {

namespace {

/// A reader that stands behind the start code of these bits.
class HeaderSource {
public:
    explicit HeaderSource(const BitWriter& bits) : source_({MakeCodedFrame(WithStartCode(bits))}) {
        in_.FindNextStartCode(false);
    }
    CBitSource& In() { return in_; }

private:
    static Bytes WithStartCode(const BitWriter& bits) {
        Bytes bytes = {0, 0, 1, 0x00};
        bytes.insert(bytes.end(), bits.GetBytes().begin(), bits.GetBytes().end());
        if (bytes.size() < 5) bytes.resize(5);
        return bytes;
    }
    CodedFrameSource source_;
    CBitSource in_{new CBitSourceBufferManager(source_)};
};

struct SequenceFields {
    uint32_t width = 720, height = 576, aspect = 2, rate = 3, bitRate = 1000, marker = 1;
};

BitWriter WriteSequence(const SequenceFields& fields) {
    return BitWriter()
        .Bits(12, fields.width)
        .Bits(12, fields.height)
        .Bits(4, fields.aspect)
        .Bits(4, fields.rate)
        .Bits(18, fields.bitRate)
        .Bits(1, fields.marker)
        .Bits(10, 112)
        .Bits(3, 0);
}

bool ParseSequence(MDSequenceHeader& sequence, const BitWriter& bits) {
    return MDParseSequenceHeader(sequence, HeaderSource(bits).In());
}

struct ExtensionFields {
    uint32_t profile = 0x48, chroma = 1, widthHigh = 0, heightHigh = 0, rateN = 0, rateD = 0;
    bool progressive = false;
};

bool ParseExtension(MDSequenceHeader& sequence, const ExtensionFields& fields) {
    return MDParseSequenceExtension(sequence, HeaderSource(BitWriter()
                                                               .Bits(8, fields.profile)
                                                               .Bits(1, fields.progressive)
                                                               .Bits(2, fields.chroma)
                                                               .Bits(2, fields.widthHigh)
                                                               .Bits(2, fields.heightHigh)
                                                               .Bits(12, 1)
                                                               .Bits(1, 1)
                                                               .Bits(8, 1)
                                                               .Bits(1, 1)
                                                               .Bits(2, fields.rateN)
                                                               .Bits(5, fields.rateD))
                                                  .In());
}

TEST(MPEGVideoHeaders, AgreeWithFFprobe) {
    ScratchFolder scratch;
    const std::string path = scratch / "clip.m2v";
    for (const char* coding :
         {"-s 720x576 -r 25 -aspect 16:9 -c:v mpeg2video -b:v 5M -maxrate 5M -bufsize 1835008",
          "-s 352x240 -r 30000/1001 -aspect 4:3 -c:v mpeg2video -pix_fmt yuv422p -flags +ildct",
          "-s 1920x1080 -r 24 -c:v mpeg2video -b:v 30M -maxrate 30M -bufsize 9781248 -vf "
          "setparams=color_primaries=bt709",
          "-s 352x288 -r 25 -c:v mpeg1video -f mpeg1video"}) {
        RunFFmpeg(std::string("-f lavfi -i testsrc2 -frames:v 1 ") + coding + " " + path);
        CodedFrameSource source(ReadWholeStream(path));
        PictureCollector pictures;
        MDProcessor processor(source, pictures);
        processor.Decode(false);
        const MDSequenceHeader* sequence = processor.GetSequenceHeader();
        ASSERT_TRUE(sequence);

        const ProbeRow stream = Probe(path, "-show_streams").at(0);
        const auto ratio = [&](const char* name, char divider) {
            const std::string& text = stream.at(name);
            return std::stod(text) / std::stod(text.substr(text.find(divider) + 1));
        };
        EXPECT_EQ(sequence->isMPEG2, stream.at("codec_name") == "mpeg2video");
        EXPECT_EQ(std::to_string(sequence->width), stream.at("width"));
        EXPECT_EQ(std::to_string(sequence->height), stream.at("height"));
        EXPECT_NEAR(sequence->frameRate, ProbeFrameRate(path), 1e-9);
        EXPECT_NEAR(1 / sequence->pelAspectRatio, ratio("sample_aspect_ratio", ':'), 0.02) << coding;
        EXPECT_EQ(sequence->chromaFormat, stream.at("pix_fmt") == "yuv422p" ? 2 : 1);
        EXPECT_EQ(sequence->colorPrimaries == 1,
                  stream.contains("color_primaries") && stream.at("color_primaries") == "bt709");
    }
}

TEST(MPEGVideoHeaders, SequenceHeader) {
    MDSequenceHeader sequence;
    ASSERT_TRUE(ParseSequence(sequence, WriteSequence({.height = 1088})));
    EXPECT_EQ(sequence.height, 1080);
    EXPECT_EQ(sequence.bitRate, 400000);
    EXPECT_FALSE(sequence.isMPEG2);
    EXPECT_TRUE(sequence.progressiveSequence);

    ASSERT_TRUE(ParseSequence(sequence,
                              WriteSequence({.width = 352, .height = 240, .aspect = 2, .bitRate = 0x3FFFF})));
    EXPECT_DOUBLE_EQ(sequence.pelAspectRatio, 1.1);
    EXPECT_EQ(sequence.bitRate, 0);
    ASSERT_TRUE(ParseSequence(sequence, WriteSequence({.aspect = 8})));
    EXPECT_DOUBLE_EQ(sequence.pelAspectRatio, 0.9157);

    for (const SequenceFields& refused :
         {SequenceFields{.width = 0}, SequenceFields{.height = 0}, SequenceFields{.aspect = 0},
          SequenceFields{.aspect = 15}, SequenceFields{.rate = 0}, SequenceFields{.rate = 9},
          SequenceFields{.marker = 0}})
        EXPECT_FALSE(ParseSequence(sequence, WriteSequence(refused)));
    EXPECT_FALSE(ParseSequence(sequence, BitWriter().Bits(24, 0x2D0240))) << "cut short";
}

TEST(MPEGVideoHeaders, SequenceExtension) {
    MDSequenceHeader sequence;
    const auto parse = [&](const SequenceFields& fields, const ExtensionFields& extension) {
        return ParseSequence(sequence, WriteSequence(fields)) && ParseExtension(sequence, extension);
    };
    ASSERT_TRUE(parse({.height = 1088, .rate = 4}, {.heightHigh = 1, .rateN = 1}));
    EXPECT_EQ(sequence.height, 1080 + 4096);
    EXPECT_DOUBLE_EQ(sequence.frameRate, 60000 / 1001.0);
    EXPECT_EQ(sequence.bitRate, 400.0 * (1000 + (1 << 18)));
    EXPECT_EQ(sequence.vbvBufferSize, 112 + 1024);
    EXPECT_TRUE(ParseExtension(sequence, {.heightHigh = 3}));
    EXPECT_EQ(sequence.height, 1080 + 4096) << "a repeated extension adds nothing";

    EXPECT_TRUE(parse({}, {.profile = 0x85, .chroma = 2})) << "4:2:2 profile";
    EXPECT_FALSE(parse({}, {.profile = 0x14})) << "High profile";
    EXPECT_FALSE(parse({}, {.chroma = 0}));
    EXPECT_FALSE(parse({.width = 1920}, {.heightHigh = 3})) << "more pixels than any real stream has";
    EXPECT_FALSE(parse({.aspect = 5}, {}));

    const auto display = [&](uint32_t width, uint32_t marker, uint32_t height) {
        return MDParseSequenceDisplayExtension(
            sequence,
            HeaderSource(BitWriter().Bits(3, 7).Bits(1, 0).Bits(14, width).Bits(1, marker).Bits(14, height))
                .In());
    };
    ASSERT_TRUE(parse({.aspect = 3}, {}));
    EXPECT_TRUE(display(704, 1, 576));
    EXPECT_DOUBLE_EQ(sequence.pelAspectRatio, 0.6875);
    EXPECT_EQ(sequence.videoFormat, 5);
    EXPECT_TRUE(display(8, 1, 8));
    EXPECT_DOUBLE_EQ(sequence.pelAspectRatio, 720 / 576.0 * 0.5625);
    EXPECT_TRUE(display(1024, 1, 576));
    EXPECT_EQ(sequence.displayWidth, 720);
    EXPECT_FALSE(display(704, 0, 576));
}

TEST(MPEGVideoHeaders, QuantiserMatricesInAllOrders) {
    const auto appendMatrix = [](BitWriter& bits, uint32_t first) {
        for (uint32_t i = 0; i < 64; ++i) bits.Bits(8, first + i);
    };
    BitWriter bits = WriteSequence({});
    BitWriter loaded;
    for (size_t i = 0; i < 7; ++i) loaded.Bits(8, bits.GetBytes()[i]);
    loaded.Bits(6, 0).Bits(1, 1);
    appendMatrix(loaded, 10);
    loaded.Bits(1, 1);
    appendMatrix(loaded, 100);
    MDSequenceHeader sequence;
    ASSERT_TRUE(ParseSequence(sequence, loaded));
    for (size_t i = 0; i < 64; ++i) {
        EXPECT_EQ(sequence.rasterMatrices.intra[kMDScans[0][i]], 10 + i);
        EXPECT_EQ(sequence.scanMatrices[0].chromaIntra[i], 10 + i);
        EXPECT_EQ(sequence.scanMatrices[1].nonIntra[i], sequence.rasterMatrices.nonIntra[kMDScans[1][i]]);
    }

    BitWriter extension;
    extension.Bits(3, 0b001);
    appendMatrix(extension, 50);
    extension.Bits(1, 0);
    ASSERT_TRUE(MDParseQuantMatrixExtension(sequence, HeaderSource(extension).In()));
    EXPECT_EQ(sequence.scanMatrices[0].chromaIntra[5], 55);
    EXPECT_EQ(sequence.scanMatrices[0].intra[5], 15);

    ASSERT_TRUE(ParseSequence(sequence, WriteSequence({}))) << "the defaults come back";
    EXPECT_EQ(sequence.scanMatrices[0].intra[0], 8);
    EXPECT_EQ(sequence.scanMatrices[1].chromaIntra[63], 83);
    EXPECT_EQ(sequence.scanMatrices[0].chromaNonIntra[5], 16);
}

struct PictureFields {
    uint32_t type = kMDIntra;
    uint32_t forward = 3, backward = 15;  // f_code, both ways
    uint32_t structure = kMDFrame;
    bool topFieldFirst = false, framePredFrameDCT = true, concealment = false, qScaleType = false,
         repeatFirstField = false, progressiveFrame = false;
};

class PictureHeaders : public testing::Test {
protected:
    PictureHeaders() { gop_.sequence = &sequence_, picture_.gop = &gop_; }

    bool ParseHeader(uint32_t type, uint32_t fCode) {
        BitWriter bits;
        bits.Bits(10, 5).Bits(3, type).Bits(16, 0xFFFF);
        if (type > 1) bits.Bits(1, 1).Bits(3, fCode);
        if (type > 2) bits.Bits(1, 0).Bits(3, 2);
        bits.Bits(9, 0x1AA).Bits(1, 0);  // one byte of extra information
        return MDParsePictureHeader(picture_, HeaderSource(bits).In(), 0);
    }
    bool Parse(const PictureFields& fields) {
        return ParseHeader(fields.type, 1) &&
               MDParsePictureCodingExtension(picture_, HeaderSource(BitWriter()
                                                                        .Bits(4, fields.forward)
                                                                        .Bits(4, fields.forward)
                                                                        .Bits(4, fields.backward)
                                                                        .Bits(4, fields.backward)
                                                                        .Bits(2, 1)
                                                                        .Bits(2, fields.structure)
                                                                        .Bits(1, fields.topFieldFirst)
                                                                        .Bits(1, fields.framePredFrameDCT)
                                                                        .Bits(1, fields.concealment)
                                                                        .Bits(1, fields.qScaleType)
                                                                        .Bits(2, 0)
                                                                        .Bits(1, fields.repeatFirstField)
                                                                        .Bits(1, 0)
                                                                        .Bits(1, fields.progressiveFrame)
                                                                        .Bits(1, 0))
                                                           .In());
    }

    MDSequenceHeader sequence_;
    MDGOPHeader gop_;
    MDPictureHeader picture_;
};

TEST_F(PictureHeaders, OfMPEG1) {
    EXPECT_TRUE(ParseHeader(kMDBidirectional, 3));
    EXPECT_EQ(picture_.fCode[0][1], 3);
    EXPECT_EQ(picture_.fCode[1][0], 2);
    EXPECT_TRUE(picture_.fullPelVector[0]);
    EXPECT_FALSE(picture_.isReference);
    EXPECT_TRUE(picture_.progressiveFrame);
    EXPECT_TRUE(ParseHeader(kMDIntra, 0));
    EXPECT_FALSE(ParseHeader(kMDPredicted, 0));
    for (uint32_t type : {0, 4, 5}) EXPECT_FALSE(ParseHeader(type, 1)) << type;
}

TEST_F(PictureHeaders, CodingExtension) {
    EXPECT_TRUE(Parse({}));
    EXPECT_EQ(picture_.fCode[0][0], 15);
    EXPECT_TRUE(Parse({.concealment = true}));
    EXPECT_EQ(picture_.fCode[0][0], 3);
    EXPECT_FALSE(Parse({.forward = 0, .concealment = true})) << "vectors without a range";
    EXPECT_TRUE(Parse({.type = kMDPredicted, .forward = 15}));
    EXPECT_EQ(picture_.fCode[0][1], 1);
    for (uint32_t code : {0, 10, 14}) {
        EXPECT_FALSE(Parse({.type = kMDPredicted, .forward = code})) << code;
        EXPECT_FALSE(Parse({.type = kMDBidirectional, .backward = code})) << code;
    }

    EXPECT_FALSE(Parse({.structure = 0}));
    EXPECT_FALSE(Parse({.repeatFirstField = true})) << "of an interlaced frame";
    EXPECT_FALSE(Parse({.structure = kMDTopField, .progressiveFrame = true}));
    EXPECT_TRUE(Parse({.repeatFirstField = true, .progressiveFrame = true}));
    EXPECT_EQ(picture_.displayCount, 1);

    sequence_.progressiveSequence = true;
    EXPECT_FALSE(Parse({.structure = kMDTopField}));
    EXPECT_FALSE(Parse({.framePredFrameDCT = false, .progressiveFrame = true}));
    for (bool topFieldFirst : {false, true}) {
        EXPECT_TRUE(
            Parse({.topFieldFirst = topFieldFirst, .repeatFirstField = true, .progressiveFrame = true}));
        EXPECT_EQ(picture_.displayCount, topFieldFirst ? 3 : 2);
    }
}

TEST_F(PictureHeaders, OfSlices) {
    MDSliceHeader slice;
    const auto parse = [&](uint32_t code) {
        HeaderSource source(BitWriter().Bits(5, code).Bits(9, 0x1AA).Bits(1, 0).Bits(1, 1));
        const bool isGood = MDParseSliceHeader(slice, picture_, source.In(), 7);
        EXPECT_TRUE(!isGood || source.In().bitPosition == 32 + 15);
        return isGood;
    };
    EXPECT_TRUE(parse(31));
    EXPECT_EQ(slice.quantiserScale, 62);
    EXPECT_EQ(slice.verticalPosition, 7);
    EXPECT_FALSE(parse(0));
    EXPECT_TRUE(Parse({.qScaleType = true}));
    EXPECT_TRUE(parse(31));
    EXPECT_EQ(slice.quantiserScale, 112);
}

}  // namespace

}  // namespace av
