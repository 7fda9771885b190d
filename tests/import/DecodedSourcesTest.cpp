// The whole road: files of our own readers become movies, and the movie reader decodes them.
#include "ReaderProof.h"
#include "import/SourceOpening.h"
#include "movies/decode/FrameReader.h"
#include "platform/codecs/Resampler.h"
#include "support/Frames.h"
#include "support/Tools.h"

#include <numbers>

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
                  ProbeStart(path);
    int count = 0;
    while (const std::optional<ReaderItem> item = reader->Read()) {
        EXPECT_NEAR(double(item->time) / kReaderTimeScale, start + count++ / 25.0, 0.0011);
        AppendPicture(pictures, item->picture);
    }
    EXPECT_EQ(count, 50);
    EXPECT_TRUE(
        SameBytes(pictures, FFmpegBytes("-i " + path + " -map v:0 -fps_mode passthrough -f rawvideo")));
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

TEST(DecodedSources, ClocksThatStandStillOrGoWrongLoseNothingInSilence) {
    enum Outcome { kWhole, kTellsPictures, kTellsAudio };
    const struct {
        const char* name;
        const char* clock;
        Outcome outcome;
    } kFilms[] = {
        {"audio.mp4", "-bsf:a setts=ts=N", kWhole},
        {"pictures.mp4", "-bsf:v setts=ts=N", kWhole},
        {"both.mp4", "-bsf:v setts=ts=N -bsf:a setts=ts=N", kWhole},
        {"pictures-in-order-of-decoding.mp4", "-bsf:v setts=pts=DTS+1024", kWhole},
        {"audio.mkv", "-bsf:a setts=ts=0", kWhole},
        {"pictures.mkv", "-bsf:v setts=ts=0", kWhole},
        {"audio.flv", "-bsf:a setts=ts=TS/10", kWhole},
        {"audio.nut", "-bsf:a setts=ts=0", kTellsAudio},
        {"pictures.nut", "-bsf:v setts=ts=0", kTellsPictures},
        {"half-the-audio.flv", "-bsf:a noise=drop='mod(n\\,2)'", kTellsAudio},
    };
    ScratchFolder scratch;
    const std::string whole = MakeClip(scratch / "whole.mp4", "-c:v libx264 -c:a aac", 4);
    for (const auto& [name, clock, outcome] : kFilms) {
        SCOPED_TRACE(name);
        const std::string path = scratch / name;
        RunFFmpeg("-i " + whole + " -c copy -max_interleave_delta 0 " + clock + " " + path);
        std::unique_ptr<Movie> movie;
        ASSERT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
        const auto reader = FrameReader::Open(*movie);
        int pictures = 0;
        double pictureEnd = 0, audioEnd = 0;
        while (const std::optional<ReaderItem> item = reader->Read()) {
            const bool isPicture = item->kind == ReaderItem::Kind::kPicture;
            pictures += isPicture;
            (isPicture ? pictureEnd : audioEnd) = double(item->time + item->duration) / kReaderTimeScale;
        }
        const ReaderLoss loss = reader->GetLoss();
        EXPECT_EQ(loss.video.lostTime > kReaderTimeScale, outcome == kTellsPictures);
        EXPECT_EQ(loss.audio.lostTime > kReaderTimeScale, outcome == kTellsAudio);
        if (outcome != kTellsPictures) {
            EXPECT_EQ(pictures, 100);
            EXPECT_NEAR(pictureEnd, 4, 0.3);
        }
        if (outcome != kTellsAudio) {
            EXPECT_NEAR(audioEnd, 4, 0.1);
        }
    }
}

TEST(DecodedSources, PicturesHaveTheColorsThatOnlyTheContainerTells) {
    ScratchFolder scratch;
    const std::string colors =
        " -color_range pc -vf setparams=range=pc:color_primaries=bt709:color_trc=bt709:colorspace=bt709";
    for (const auto& [name, codec] : {std::pair("film.mkv", "ffv1"), std::pair("film.mp4", "mpeg4")}) {
        std::unique_ptr<Movie> movie;
        ASSERT_EQ(OpenMovieFromSource(
                      TFSSpec(MakeClip(scratch / name, std::string("-an -c:v ") + codec + colors)), movie),
                  noErr);
        const auto item = FrameReader::Open(*movie)->Read();
        ASSERT_TRUE(item);
        EXPECT_EQ(item->picture.color, (platform::ColorDescription{1, 1, 1, true})) << name;
    }
}

TEST(DecodedSources, PicturesHaveTheFieldsThatOnlyTheContainerTells) {
    struct Case {
        const char *name, *coding;
        bool interlaced, topFieldFirst;
    };
    ScratchFolder scratch;
    for (const Case& film : {Case{"film.mov", "-an -vf setfield=bff -c:v v210 -field_order bb", true, false},
                             {"film.mkv", "-an -vf setfield=tff -c:v huffyuv -field_order tt", true, true},
                             {"film.avi", "-an -vf setfield=bff -c:v huffyuv", true, false},
                             {"interleaved.mov", "-an -vf setfield=tff -c:v v210", true, true},
                             {"interleaved.mkv", "-an -vf setfield=bff -c:v huffyuv", true, false},
                             {"whole.mov", "-an -c:v v210", false, false},
                             {"whole.avi", "-an -c:v huffyuv", false, false}}) {
        std::unique_ptr<Movie> movie;
        ASSERT_EQ(OpenMovieFromSource(TFSSpec(MakeClip(scratch / film.name, film.coding)), movie), noErr);
        const auto item = FrameReader::Open(*movie)->Read();
        ASSERT_TRUE(item);
        EXPECT_EQ(item->picture.interlaced, film.interlaced) << film.name;
        EXPECT_EQ(item->picture.topFieldFirst, film.topFieldFirst) << film.name;
    }
}

TEST(DecodedSources, PixelsHaveTheShapeThatAnAVIFileTellsUnlessTheCodecKnowsBetter) {
    ScratchFolder scratch;
    const std::string plain = MakeClip(scratch / "plain.avi", "-an -c:v huffyuv -aspect 16:9"),
                      known = MakeClip(scratch / "known.avi", "-an -c:v mpeg4 -aspect 16:9"),
                      mistold = scratch / "mistold.avi";
    RunFFmpeg("-i " + known + " -c copy -aspect 4:3 " + mistold);
    for (const std::string& path : {plain, mistold}) {
        std::unique_ptr<Movie> movie;
        ASSERT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
        const auto item = FrameReader::Open(*movie)->Read();
        ASSERT_TRUE(item);
        const platform::VideoFrame& picture = item->picture;
        EXPECT_NEAR(picture.pixelAspect.AsDouble() * picture.width / picture.height, 16.0 / 9, 0.01) << path;
    }
}

constexpr char kKeep = 0, kTellsNone = -1;  // layouts

/// Gives the layout of the film's audio another number.
void SetLayoutTag(const std::string& path, char tag) {
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    std::stringstream bytes;
    bytes << file.rdbuf();
    const size_t chan = bytes.str().find("chan");
    if (tag == kTellsNone) {
        if (chan != std::string::npos) file.seekp(std::streamoff(chan)) << "free";
        return;
    }
    ASSERT_NE(chan, std::string::npos);
    file.seekp(std::streamoff(chan + 9));
    file.put(tag);
}

TEST(DecodedSources, EachChannelIsHeardOnItsSide) {
    // Left and right speaker 0.1 and 0.2, centre 0.04, surround 0.02 and 0.01, subwoofer 0.3.
    constexpr double kSide = std::numbers::sqrt2 / 2;
    const struct {
        const char *name, *codec, *channels;
        double centre, surround;
        char tag = kKeep;
    } kFilms[] = {
        {"wave.mov", "pcm_s16le", "0.1|0.2|0.04|0.3|0.02|0.01:c=5.1(side)", 0.04, 0.02},
        {"film.mov", "pcm_s24le", "0.1|0.04|0.2|0.02|0.01|0.3:c=5.1(side)", 0.04, 0.02, 123},
        {"quad.mov", "pcm_s16be", "0.1|0.2|0.02|0.01:c=quad", 0, 0.02},
        {"quad.avi", "pcm_s16le", "0.1|0.2|0.02|0.01:c=quad", 0, 0.02},
        {"quad.mkv", "flac", "0.1|0.2|0.02|0.01:c=quad", 0, 0.02},
        {"masked.mkv", "flac", "0.1|0.2|0.04|0:c=4.0", 0.04, 0},
        {"front.mkv", "pcm_s16le", "0.1|0.2|0.04:c=3.0", 0.04, 0},
        {"ten.mov", "pcm_s16le", "0.1|0.2|0.02|0.01|0|0|0|0|0|0", 0, 0.02, kTellsNone},
    };
    ScratchFolder scratch;
    for (const auto& film : kFilms) {
        SCOPED_TRACE(film.name);
        const std::string path =
            MakeClip(scratch / film.name, "-f lavfi -i " + Quoted(std::string("aevalsrc=") + film.channels) +
                                              " -map 0 -map 2 -c:v mpeg4 -t 1 -c:a " + film.codec);
        if (film.tag != kKeep) SetLayoutTag(path, film.tag);
        std::unique_ptr<Movie> movie;
        ASSERT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
        const auto reader = FrameReader::Open(*movie, {.video = -1});
        platform::Resampler stereo(
            {.format = platform::SampleFormat::F32, .sampleRate = 44100, .channels = 2});
        const platform::AudioFrame heard = stereo.Convert(reader->Read()->audioFrame);
        ASSERT_TRUE(heard);
        const auto* samples = reinterpret_cast<const float*>(heard.Plane(0));
        EXPECT_NEAR(samples[0], 0.1 + kSide * (film.centre + film.surround), 0.001);
        EXPECT_NEAR(samples[1], 0.2 + kSide * (film.centre + film.surround / 2), 0.001);
    }
}

constexpr int64_t kPictureLength = kReaderTimeScale / 25;

/// What cuts leave between two pictures.
std::vector<uint8_t> ReadPictures(const Movie& movie, int first, int last) {
    const auto reader = FrameReader::Open(
        movie, {.audio = -1, .cuts = {{0, first * kPictureLength}, {last * kPictureLength, kMaxReaderTime}}});
    std::vector<uint8_t> pictures;
    int64_t time = 0;
    while (const std::optional<ReaderItem> item = reader->Read()) {
        EXPECT_NEAR(double(item->time - time), 0, kReaderTimeScale * 0.0011);
        AppendPicture(pictures, item->picture);
        time += kPictureLength;
    }
    EXPECT_EQ(reader->GetLoss().video.lostTime, 0);
    return pictures;
}

TEST(DecodedSources, PicturesThatShareTimestampsAreSpreadInTheOrderOfShowing) {
    constexpr char kPyramid[] =
        "-an -c:v libx264 -x264-params b-adapt=0:bframes=7:b-pyramid=normal:keyint=20";
    constexpr char kFourEach[] = "pts='floor(PTS/160)*160':dts='floor(DTS/160)*160'";
    const std::string kFourEachInMP4 = "pts='floor(PTS/2048)*2048':dts='floor(DTS/2048)*2048'";
    const struct {
        const char* name;
        const char* coding;
        std::string clock;
    } kFilms[] = {
        {"pyramid.mkv", kPyramid, kFourEach},
        {"open-groups.mkv", "-an -c:v mpeg2video -bf 2", kFourEach},
        {"pyramid.mp4", kPyramid, kFourEachInMP4},
        {"open-groups.mp4", "-an -c:v mpeg2video -bf 2", kFourEachInMP4},
        {"fragments.mp4", kPyramid, kFourEachInMP4 + " -movflags frag_keyframe+empty_moov+delay_moov"},
        {"pyramid.flv", kPyramid, kFourEach},
        {"still.flv", kPyramid, "ts=0"},
        {"decoding-times.flv", kPyramid, "ts=DTS"},
    };
    constexpr int kPictures = 50, kPiece = 5;
    ScratchFolder scratch;
    for (const auto& [name, coding, clock] : kFilms) {
        SCOPED_TRACE(name);
        // In the same container, and so with the same clock as the copy.
        const std::string path = scratch / name;
        const std::string whole =
            MakeClip(scratch / ("whole-" + std::string(name)), coding, kPictures / 25.0);
        RunFFmpeg("-y -i " + whole + " -c copy -bsf:v setts=" + clock + " " + path);
        const std::vector<uint8_t> expected =
            FFmpegBytes("-i " + whole + " -fps_mode passthrough -f rawvideo");
        const auto pictureSize = ptrdiff_t(expected.size() / kPictures);
        std::unique_ptr<Movie> movie;
        ASSERT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
        EXPECT_TRUE(SameBytes(ReadPictures(*movie, 0, kPictures), expected));
        for (int first = 10; first < 30; ++first) {
            SCOPED_TRACE("from picture " + std::to_string(first));
            const auto start = expected.begin() + first * pictureSize;
            EXPECT_TRUE(SameBytes(ReadPictures(*movie, first, first + kPiece),
                                  std::vector<uint8_t>(start, start + kPiece * pictureSize)));
        }
    }
}

}  // namespace

TEST(DecodedSources, AudioThatWasNeverWrittenIsALossAndNoUnknownFormat) {
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / "film.mp4", "-c:v libx264 -c:a aac", 4);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    for (const auto& packet : Probe(path, "-select_streams a -show_packets"))
        std::fill_n(&bytes[std::stoul(packet.at("pos"))], std::stoul(packet.at("size")), uint8_t(0));
    WriteWholeFile(path, bytes);
    std::unique_ptr<Movie> movie;
    ASSERT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
    const auto reader = FrameReader::Open(*movie);
    while (reader->Read()) continue;
    const ReaderLoss loss = reader->GetLoss();
    EXPECT_FALSE(loss.isAudioUndecodable);
    EXPECT_NEAR(double(loss.audio.lostTime) / kReaderTimeScale, 4, 0.1);
}

TEST(DecodedSources, PicturesSoundAndSubtitlesStayInStepBehindAPauseOfWeeks) {
    constexpr int64_t kPause = 1'000'000;
    ScratchFolder scratch;
    const std::string late = "setpts='PTS+gte(T\\,1)*" + std::to_string(kPause) + "/TB'\"";
    const std::string_view titles = "1\n277:46:41,400 --> 277:46:41,800\nLater\n";
    WriteWholeFile(scratch / "film.srt", {titles.begin(), titles.end()});
    for (const std::string name : {"film.mkv", "other.nut", "other.asf"}) {
        SCOPED_TRACE(name);
        const bool hasTitles = name == "film.mkv";
        // FFmpeg 6.1 loses pictures when it writes reordered ones behind a pause into this format.
        const std::string order = name == "other.nut" ? " -bf 0" : "";
        MakeClip(scratch / name,
                 "-vf \"" + late + " -af \"a" + late + " -fps_mode passthrough -c:v libx264 -c:a mp2" + order,
                 4);
        std::unique_ptr<Movie> movie;
        ASSERT_EQ(OpenMovieFromSource(TFSSpec(scratch / name), movie), noErr);
        const auto reader = FrameReader::Open(*movie, {.subtitle = hasTitles ? 3 : -1});
        const auto seconds = [](int64_t time) { return double(time) / kReaderTimeScale; };
        double pictures = 0, audio = 0, title = 0;
        while (const std::optional<ReaderItem> item = reader->Read()) {
            if (item->kind == ReaderItem::Kind::kPicture) pictures = seconds(item->time + item->duration);
            if (item->kind == ReaderItem::Kind::kAudio) audio = seconds(item->time + item->duration);
            if (item->subtitle) title = seconds(item->time);
        }
        EXPECT_LT(pictures, 10);
        EXPECT_NEAR(audio, pictures, 0.05);
        EXPECT_NEAR(title, hasTitles ? pictures - 2.6 : 0, 0.05);
        EXPECT_NEAR(seconds(reader->GetLoss().pauseTime), kPause, 5);
        EXPECT_EQ(reader->GetLoss().video.lostTime, 0);
    }
}
