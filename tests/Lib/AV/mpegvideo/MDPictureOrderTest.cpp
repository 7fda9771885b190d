// Which pictures come out, in which order and with which marks: judged by ffprobe.
#include "Lib/AV/mpegvideo/MDDecoding.h"
#include "Lib/AV/mpegvideo/MDStreamWriter.h"

namespace av {

namespace {

struct Shown {
    int64_t position;
    char type;
    int width, height;
    bool isInterlaced, topFieldFirst;
    int repeatedFields;

    bool operator==(const Shown&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Shown& picture) {
        return out << picture.type << '@' << picture.position << ' ' << picture.width << 'x' << picture.height
                   << (picture.isInterlaced ? " interlaced" : "") << (picture.topFieldFirst ? " top" : "")
                   << '+' << picture.repeatedFields;
    }
};

std::vector<Shown> ListPictures(const std::vector<ShownPicture>& pictures) {
    std::vector<Shown> list;
    for (const ShownPicture& picture : pictures) {
        const MDPictureInfo& info = picture.info;
        const int repeatedFields = info.displayCount > 1 ? 2 * info.displayCount - 2 : info.repeatFirstField;
        list.push_back({picture.position, picture.GetType(), picture.width, picture.height,
                        !info.progressiveFrame, !info.progressiveFrame && info.topFieldFirst,
                        repeatedFields});
    }
    return list;
}

std::vector<Shown> ProbePictures(const std::string& path) {
    std::vector<Shown> list;
    for (const ProbeRow& frame : Probe(path, "-select_streams v:0 -show_frames")) {
        const auto number = [&](const char* name) { return std::stoll(frame.at(name)); };
        const bool isInterlaced = number("interlaced_frame") != 0;
        list.push_back({number("pkt_pos"), frame.at("pict_type")[0], int(number("width")),
                        int(number("height")), isInterlaced, isInterlaced && number("top_field_first") != 0,
                        int(number("repeat_pict"))});
    }
    return list;
}

/// What ffprobe sees in a stream must be what we show.
void ExpectSamePictures(const Bytes& stream, size_t count) {
    ScratchFolder scratch;
    const std::string path = scratch / "stream.m2v";
    WriteWholeFile(path, stream);
    const std::vector<Shown> expected = ProbePictures(path);
    EXPECT_EQ(expected.size(), count);
    EXPECT_EQ(ListPictures(DecodeFrames(ReadCodedFrames(path))), expected);
}

struct OrderedClip {
    const char* name;
    const char* source;
    const char* coding;
};

class PictureOrderOfClips : public testing::TestWithParam<OrderedClip> {};

TEST_P(PictureOrderOfClips, IsThatOfAnotherDecoder) {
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
    , PictureOrderOfClips,
    testing::Values(OrderedClip{"B", "testsrc2=s=176x144", "-c:v mpeg2video -bf 2 -g 9"},
                    OrderedClip{"MPEG1", "testsrc2=s=176x144", "-c:v mpeg1video -bf 2 -g 9 -f mpeg1video"},
                    OrderedClip{"Interlaced", "testsrc2=s=176x144:r=50,tinterlace=interleave_top",
                                "-c:v mpeg2video -flags +ildct+ilme -vf setfield=tff -bf 2 -g 9"},
                    OrderedClip{"BottomFirst", "testsrc2=s=176x144:r=50,tinterlace=interleave_bottom",
                                "-c:v mpeg2video -flags +ildct+ilme -vf setfield=bff -bf 2 -g 9"}),
    [](const auto& info) { return std::string(info.param.name); });

/// Frames of an I field and a P field, then of two P fields, with two B fields between them.
Bytes MakeFieldPairs(bool topFirst) {
    const int first = topFirst ? kMDTopField : kMDBottomField, second = kMDFrame - first;
    const int firstParity = first - 1;
    MDStreamWriter stream(64);
    for (int group = 0; group < 3; ++group) {
        const int time = group * 2;
        stream
            .Picture({.structure = first,
                      .type = group == 0 ? kMDIntra : kMDPredicted,
                      .temporalReference = time,
                      .dcDifference = 1,
                      .fieldSelect = firstParity})
            .Picture({.structure = second,
                      .type = kMDPredicted,
                      .temporalReference = time,
                      .fieldSelect = firstParity});
        if (group == 0) continue;
        for (int field : {first, second})
            stream.Picture({.structure = field,
                            .type = kMDBidirectional,
                            .temporalReference = time - 1,
                            .fieldSelect = field - 1});
    }
    return stream.GetBytes();
}

TEST(PictureOrder, HoldsFieldPairs) {
    ExpectSamePictures(MakeFieldPairs(true), 5);
    ExpectSamePictures(MakeFieldPairs(false), 5);
}

TEST(PictureOrder, CountsRepeatedFields) {
    MDStreamWriter film(64);
    MDStreamWriter progressive(64, true);
    for (int i = 0; i < 8; ++i) {
        PictureToWrite picture = {.type = i % 4 ? kMDPredicted : kMDIntra, .temporalReference = i};
        picture.progressiveFrame = true;
        picture.repeatFirstField = i % 2 == 0;
        picture.topFieldFirst = i % 4 < 2;
        film.Picture(picture);
        progressive.Picture(picture);
    }
    ExpectSamePictures(film.GetBytes(), 8);
    ExpectSamePictures(progressive.GetBytes(), 8);
}

/// Sizes and structures one behind the other in one stream.
TEST(PictureOrder, FollowsNewSequences) {
    ScratchFolder scratch;
    const std::string path = scratch / "stream.m2v";
    Bytes stream;
    std::vector<Shown> expected;
    for (const char* arguments : {"-s 176x144 -bf 2", "-s 240x128 -bf 1", "-s 176x144 -flags +ildct+ilme"}) {
        RunFFmpeg(std::string("-f lavfi -i testsrc2 -frames:v 7 -c:v mpeg2video ") + arguments + " " + path);
        for (Shown picture : ProbePictures(path)) {
            picture.position += int64_t(stream.size());
            expected.push_back(picture);
        }
        const Bytes part = ReadWholeFile(path);
        stream.insert(stream.end(), part.begin(), part.end());
    }
    WriteWholeFile(path, stream);
    EXPECT_EQ(expected.size(), 21u);
    EXPECT_EQ(ListPictures(DecodeFrames(ReadCodedFrames(path))), expected);
}

/// An open group in the middle: its first B pictures need the group before.
class SeekingTest : public testing::Test {
protected:
    void SetUp() override {
        RunFFmpeg("-f lavfi -i testsrc2=s=176x144 -frames:v 30 -c:v mpeg2video -bf 2 -g 12 " + path_);
        frames_ = ReadCodedFrames(path_);
        for (size_t i = 1; i < frames_.size() && second_ == 0; ++i)
            if (frames_[i]->bytes[3] == 0xB3 || frames_[i]->bytes[3] == 0xB8) second_ = i;
        ASSERT_GT(second_, 0u);
    }
    CodedFrames From(size_t first) const { return {frames_.begin() + ptrdiff_t(first), frames_.end()}; }

    ScratchFolder scratch_;
    const std::string path_ = scratch_ / "clip.m2v";
    CodedFrames frames_;
    size_t second_ = 0;  // the second group
};

TEST_F(SeekingTest, ShowsNothingWithoutItsReferences) {
    const std::string tail = scratch_ / "tail.m2v";
    const Bytes file = ReadWholeFile(path_);
    WriteWholeFile(tail, {file.begin() + frames_[second_]->position, file.end()});
    std::vector<Shown> expected = ProbePictures(tail);
    for (Shown& picture : expected) picture.position += frames_[second_]->position;

    for (size_t before : {0, 1, 2, 3, 8}) {  // where the seek comes
        CodedFrameSource source(CodedFrames(frames_.begin(), frames_.begin() + ptrdiff_t(before)));
        PictureCollector pictures;
        MDProcessor processor(source, pictures);
        processor.DecodeStream(false, true);
        processor.Flush(MDEmitStatus::None);
        EXPECT_EQ(pictures.pictures.size(), before < 2 ? 0 : before - 1);
        pictures.pictures.clear();
        source.Add(From(second_));
        processor.Decode(false);
        EXPECT_EQ(ListPictures(pictures.GetDecoded()), expected) << before;
    }
}

TEST_F(SeekingTest, FlushDecidesAboutTheHeldPicture) {
    // A P picture without its lower half waits for its turn.
    const Bytes& whole = frames_[1]->bytes;
    const CodedFrames frames = {frames_[0],
                                MakeCodedFrame({whole.begin(), whole.begin() + ptrdiff_t(whole.size() / 2)})};
    for (bool codedOrder : {false, true}) {
        for (MDEmitStatus status :
             {MDEmitStatus::All, MDEmitStatus::Complete, MDEmitStatus::One, MDEmitStatus::None}) {
            CodedFrameSource source(frames);
            PictureCollector pictures;
            MDProcessor processor(source, pictures, {.codedOrder = codedOrder});
            processor.DecodeStream(false, true);
            EXPECT_EQ(pictures.pictures.size(), codedOrder ? 2 : 1);
            EXPECT_TRUE(processor.HasHeldPicture());
            processor.Flush(status);
            const bool isShown = codedOrder || status == MDEmitStatus::All || status == MDEmitStatus::One;
            EXPECT_EQ(pictures.pictures.size(), isShown ? 2 : 1) << int(status);
            EXPECT_FALSE(processor.HasHeldPicture());
        }
    }
}

}  // namespace

}  // namespace av
