#include "media/bitstream/H264AnnexB.h"
#include "media/mp4/ImageDescription.h"
#include "media/mp4/SampleDescription.h"
#include "support/CodedPictures.h"
#include "support/Tools.h"

#include <algorithm>

namespace {

using Bytes = std::vector<uint8_t>;

/// The body of the first atom of that type, wherever it lies.
Bytes FindAtom(const Bytes& file, const std::string& type) {
    const auto place = std::search(file.begin(), file.end(), type.begin(), type.end());
    if (file.end() - place < 4 || place - file.begin() < 4) return {};
    const uint32_t size = GetBE32(&*(place - 4));
    return Bytes(place + 4, place - 4 + size);
}

Bytes Concatenated(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

class H264AnnexB : public testing::TestWithParam<std::string> {};

}  // namespace

INSTANTIATE_TEST_SUITE_P(
    Codings, H264AnnexB,
    testing::Values(
        "-profile:v baseline -slices 3",
        "-preset fast -x264-params aud=1:nal-hrd=cbr:vbv-maxrate=900:vbv-bufsize=900:bitrate=900:filler=1",
        "-pix_fmt yuv444p10 -x264-params cqm=jvt:bff=1 -flags +ilme+ildct -vf setsar=64/45"));

TEST_P(H264AnnexB, GoFromStreamToFileAndBack) {
    ScratchFolder scratch;
    const std::string stream = scratch / "clip.264", copy = scratch / "copy.264",
                      movie = scratch / "clip.mp4";
    RunFFmpeg("-f lavfi -i testsrc2=size=318x242 -frames:v 12 -c:v libx264 " + GetParam() + " " + stream);
    RunFFmpeg("-i " + stream + " -c copy " + movie);
    const Bytes original = ReadWholeFile(stream);
    const std::vector<std::string> pictures = FrameHashes(stream, "");
    ASSERT_EQ(pictures.size(), 12u);

    // The same record as ffmpeg's, also when the sequence parameter set is written again.
    const Bytes avcC = FindAtom(ReadWholeFile(movie), "avcC");
    H264StreamInfo info;
    ASSERT_EQ(ParseH264AccessUnit(original, info), noErr);
    EXPECT_EQ(BuildAVCCFromAnnexB(original), avcC);
    EXPECT_EQ(BuildAVCCFromStreamInfo(info), avcC);

    // Parameter sets and pictures go separate ways in a file, and still play together.
    const Bytes units = ConvertAnnexBToLengthPrefixed(original);
    for (const int prefixSize : {4, 3}) {
        Bytes lengths = units, back;
        if (prefixSize == 4) {
            ASSERT_EQ(ConvertLength4NALsInPlace(lengths), int64_t(lengths.size()));
            back = lengths;
        } else {
            lengths.clear();
            for (size_t at = 0; at < units.size();) {
                const size_t end = at + 4 + GetBE32(&units[at]);
                lengths.insert(lengths.end(), units.begin() + ptrdiff_t(at) + 1,
                               units.begin() + ptrdiff_t(end));
                at = end;
            }
            back = ConvertLengthPrefixedNALs(lengths, prefixSize);
        }
        WriteWholeFile(copy, Concatenated(ConvertAVCCToAnnexB(avcC), back));
        EXPECT_EQ(FrameHashes(copy, ""), pictures);
    }
    Bytes everything = ConvertAnnexBToLengthPrefixedAll(original);
    EXPECT_GE(everything.size(), units.size());
    ASSERT_TRUE(PrepareJvt2Frame(everything));
    EXPECT_EQ(ConvertAnnexBToLengthPrefixed(everything), units);
}

TEST(H264AnnexBOnce, ChangedTimingReachesTheRecord) {
    ScratchFolder scratch;
    const std::string stream = scratch / "clip.264", copy = scratch / "copy.264";
    RunFFmpeg("-f lavfi -i testsrc2=size=320x240:rate=25 -frames:v 5 -c:v libx264 " + stream);
    const Bytes original = ReadWholeFile(stream);
    H264StreamInfo info;
    ASSERT_EQ(ParseH264AccessUnit(original, info), noErr);
    info.sps.num_units_in_tick = 1001;
    info.sps.time_scale = 48000;
    Bytes slices = ConvertAnnexBToLengthPrefixed(original), rest;
    for (size_t at = 0; at < slices.size(); at += 4 + GetBE32(&slices[at])) {
        if ((slices[at + 4] & 0x1F) <= 5)
            rest.insert(rest.end(), &slices[at], &slices[at] + 4 + GetBE32(&slices[at]));
    }
    ASSERT_GT(ConvertLength4NALsInPlace(rest), 0);
    WriteWholeFile(copy, Concatenated(ConvertAVCCToAnnexB(BuildAVCCFromStreamInfo(info)), rest));
    EXPECT_NEAR(ProbeFrameRate(copy), 24000 / 1001., 1e-6);
}

TEST(H264AnnexBOnce, MalformedInputGivesNothing) {
    Bytes lengths = {0, 0, 0, 2, 0x65, 1, 0, 0, 0, 9, 0x61};  // the second unit is cut off
    EXPECT_LE(ConvertLength4NALsInPlace(lengths), 0);
    EXPECT_EQ(lengths[3], 2) << "left as it was";
    EXPECT_TRUE(ConvertLengthPrefixedNALs(lengths, 4).empty());
    EXPECT_FALSE(PrepareJvt2Frame(lengths));
    EXPECT_TRUE(ConvertAnnexBToLengthPrefixedAll(lengths).empty());
    EXPECT_TRUE(BuildAVCCFromAnnexB(lengths).empty());
    EXPECT_TRUE(BuildAVCCFromStreamInfo({}).empty());
    EXPECT_TRUE(ConvertAVCCToAnnexB(Bytes{1, 77, 0, 30, 0xFF, 0xE1, 0, 9, 0x67}).empty());
}

TEST(ImageDescriptions, CarryWhatADecoderNeeds) {
    ScratchFolder scratch;
    const std::string stream = scratch / "clip.m4v", copy = scratch / "copy.m4v";
    RunFFmpeg("-f lavfi -i testsrc2=size=320x240 -frames:v 10 -g 100 -c:v mpeg4 -vf setsar=16/11 -f m4v " +
              stream);
    const Bytes original = ReadWholeFile(stream);
    MPEG4StreamInfo info;
    size_t firstPicture = 0;
    for (size_t start = FastFindStartCodePrefix(original); firstPicture == 0;
         start = FastFindStartCodePrefix(original, start + 3)) {
        CBitStream in(original);
        in.SetBytePosition(int64_t(start) + 4);
        if (original[start + 3] == 0xB5) ParseMPEG4VisualObject(in, info);
        if (original[start + 3] == 0x20) ParseMPEG4VOL(in, info);
        if (original[start + 3] == 0xB6) firstPicture = start;
    }
    const Bytes description = MakeMPEG4ImageDescription(info, FourCC("mp4v"), FourCC("test"), "Name");
    const SampleDescriptionReader reader(description);
    EXPECT_EQ(reader.GetFormat(), FourCC("mp4v"));
    EXPECT_EQ(reader.Get16(ImageField::kWidth), 320);
    const auto esds = reader.GetImageAtoms().Next();
    ASSERT_TRUE(esds && esds->type == FourCC("esds"));
    const auto config = ParseElementaryStreamDescriptor(esds->body)->config;
    WriteWholeFile(copy, Concatenated(Bytes(config.begin(), config.end()),
                                      Bytes(original.begin() + ptrdiff_t(firstPicture), original.end())));
    EXPECT_EQ(FrameHashes(copy, ""), FrameHashes(stream, ""));
    EXPECT_TRUE(MakeMPEG4ImageDescription({}, FourCC("mp4v"), 0).empty());
    EXPECT_TRUE(MakeH264ImageDescription({}, FourCC("avc1"), 0).empty());
}
