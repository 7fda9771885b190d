// The decoded pictures against those of another decoder.
#include "Lib/AV/mpegvideo/MDDecoding.h"
#include "Lib/AV/mpegvideo/MDStreamWriter.h"

#include <cmath>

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
Difference Compare(const Bytes& ours, const Bytes& theirs) {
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
    RunFFmpeg("-idct faani -i " + path + " -vsync 0 -f rawvideo " + raw);
    const Difference difference =
        Compare(JoinPictures(DecodeFrames(ReadCodedFrames(path))), ReadWholeFile(raw));
    EXPECT_GT(difference.decibels, 48) << difference.largest;
    RecordProperty("decibels", std::to_string(difference.decibels));
    printf("%s: %.1f dB, %d\n", GetParam().name, difference.decibels, difference.largest);
}

INSTANTIATE_TEST_SUITE_P(
    , DecodedPictures,
    testing::Values(Clip{"Intra", "testsrc2=s=176x144", "-c:v mpeg2video -g 1 -q:v 2"},
                    Clip{"Intra1", "testsrc2=s=176x144", "-c:v mpeg1video -f mpeg1video -g 1 -q:v 2"},
                    Clip{"P", "testsrc2=s=176x144", "-c:v mpeg2video -g 15 -q:v 2"},
                    Clip{"P1", "testsrc2=s=176x144", "-c:v mpeg1video -f mpeg1video -g 15 -q:v 2"},
                    Clip{"B", "testsrc2=s=176x144", "-c:v mpeg2video -bf 2 -g 15 -q:v 2"},
                    Clip{"B1", "testsrc2=s=176x144", "-c:v mpeg1video -f mpeg1video -bf 2 -g 15 -q:v 2"},
                    Clip{"Interlaced", "testsrc2=s=176x144:r=50,tinterlace=interleave_top",
                         "-c:v mpeg2video -flags +ildct+ilme -top 1 -bf 2 -g 15 -q:v 2"}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
