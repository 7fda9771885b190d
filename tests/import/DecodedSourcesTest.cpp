// The whole road: files of our own readers become movies, and the movie reader decodes them.
#include "import/SourceOpening.h"
#include "movies/decode/FrameReader.h"
#include "support/Frames.h"
#include "support/Tools.h"

namespace {

struct Clip {
    const char* name;
    const char* coding;
};

class DecodedSourcesTest : public testing::TestWithParam<Clip> {};

TEST_P(DecodedSourcesTest, PicturesComeInTheOrderAndAtTheTimesTheyAreShown) {
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / GetParam().name, GetParam().coding);
    std::unique_ptr<Movie> movie;
    ASSERT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
    const auto reader = FrameReader::Open(*movie, {.audio = -1});
    std::vector<uint8_t> pictures;
    // AVI has no times; the judge takes those at which the decoder is done.
    const double start =
        path.ends_with(".avi")
            ? 0
            : std::stod(Probe(path, "-select_streams v -show_frames")[0].at("best_effort_timestamp_time")) -
                  std::stod(Probe(path, "-show_format")[0].at("start_time"));
    int count = 0;
    while (const std::optional<ReaderItem> item = reader->Read()) {
        EXPECT_NEAR(double(item->time) / kReaderTimeScale, start + count++ / 25.0, 0.0011);
        AppendPicture(pictures, item->picture);
    }
    EXPECT_EQ(count, 50);
    EXPECT_TRUE(SameBytes(pictures, FFmpegBytes("-i " + path + " -map v:0 -vsync 0 -f rawvideo")));
}

INSTANTIATE_TEST_SUITE_P(Clips, DecodedSourcesTest,
                         testing::Values(Clip{"divx.avi", "-c:v mpeg4 -bf 2 -vtag XVID -c:a mp3"},
                                         Clip{"avc.avi", "-c:v libx264 -bf 3 -b_strategy 0 -c:a mp3"},
                                         Clip{"avc.mkv", "-c:v libx264 -bf 3 -b_strategy 0 -c:a aac"},
                                         Clip{"avc.flv", "-c:v libx264 -bf 2 -c:a aac"}),
                         [](const auto& info) {
                             const std::string name = info.param.name;
                             return name.substr(0, name.find('.')) + "_" + name.substr(name.find('.') + 1);
                         });

}  // namespace
