// Which pictures come out, in which order and with which marks: judged by ffprobe.
#include "Lib/AV/mpegvideo/MDDecoding.h"

namespace {

struct Shown {
    int64_t position;
    char type;
    bool isInterlaced, topFieldFirst;

    bool operator==(const Shown&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Shown& picture) {
        return out << picture.type << '@' << picture.position << (picture.isInterlaced ? " interlaced" : "")
                   << (picture.topFieldFirst ? " top" : "");
    }
};

std::vector<Shown> ListPictures(const std::vector<ShownPicture>& pictures) {
    std::vector<Shown> list;
    for (const ShownPicture& picture : pictures) {
        const MDPictureInfo& info = picture.info;
        list.push_back({picture.position, picture.GetType(), !info.progressiveFrame,
                        !info.progressiveFrame && info.topFieldFirst});
    }
    return list;
}

std::vector<Shown> ProbePictures(const std::string& path) {
    std::vector<Shown> list;
    for (const ProbeRow& frame : Probe(path, "-select_streams v:0 -show_frames")) {
        const bool isInterlaced = frame.at("interlaced_frame") == "1";
        list.push_back({std::stoll(frame.at("pkt_pos")), frame.at("pict_type")[0], isInterlaced,
                        isInterlaced && frame.at("top_field_first") == "1"});
    }
    return list;
}

struct Clip {
    const char* name;
    const char* source;
    const char* coding;
};

class PictureOrder : public testing::TestWithParam<Clip> {};

TEST_P(PictureOrder, IsThatOfAnotherDecoder) {
    ScratchFolder scratch;
    const std::string path = scratch / "clip.m2v";
    RunFFmpeg(std::string("-f lavfi -i ") + GetParam().source + " -t 1 -an " + GetParam().coding + " " +
              path);
    const CodedFrames frames = ReadCodedFrames(path);
    const std::vector<Shown> expected = ProbePictures(path);
    ASSERT_GT(expected.size(), 20u);
    for (int threads : {1, 4})
        EXPECT_EQ(ListPictures(DecodeFrames(frames, {.threadCount = threads})), expected) << threads;
}

INSTANTIATE_TEST_SUITE_P(
    , PictureOrder,
    testing::Values(Clip{"IntraOnly", "testsrc2=s=176x144", "-c:v mpeg2video -g 1"},
                    Clip{"B", "testsrc2=s=176x144", "-c:v mpeg2video -bf 2 -g 9"},
                    Clip{"MPEG1", "testsrc2=s=176x144", "-c:v mpeg1video -bf 2 -g 9 -f mpeg1video"},
                    Clip{"LowDelay", "testsrc2=s=176x144", "-c:v mpeg2video -flags +low_delay"},
                    Clip{"Interlaced", "testsrc2=s=176x144:r=50,tinterlace=interleave_top",
                         "-c:v mpeg2video -flags +ildct+ilme -top 1 -bf 2 -g 9"},
                    Clip{"BottomFirst", "testsrc2=s=176x144:r=50,tinterlace=interleave_bottom",
                         "-c:v mpeg2video -flags +ildct+ilme -top 0 -bf 2 -g 9"}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
