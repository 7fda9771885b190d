#include "core/ByteWriter.h"
#include "import/MovieInspection.h"
#include "import/SourceOpening.h"
#include "media/TrackChoice.h"
#include "movies/decode/FrameReader.h"
#include "support/Tools.h"
#include "support/TurnedMovie.h"

#include <gmock/gmock.h>

#include <cmath>

namespace {

std::unique_ptr<Movie> OpenSource(const std::string& path) {
    std::unique_ptr<Movie> movie;
    EXPECT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
    return movie;
}

BasicMovieInfo Inspect(const std::string& path) {
    BasicMovieInfo info;
    EXPECT_EQ(InspectMovie(*OpenSource(path), info, true), noErr);
    ChooseTracks(info);
    return info;
}

double GetShape(const BasicVideoInfo& video) {
    return video.width / (video.height * video.pixelRatio);
}

uint32_t Letters(const char* code) {
    return uint32_t(code[0]) << 16 | uint32_t(code[1]) << 8 | uint32_t(code[2]);
}

const char kInputs[] =
    "-f lavfi -i testsrc2=size=320x180:duration=1 -f lavfi -i testsrc2=size=640x360:duration=1"
    " -f lavfi -i testsrc2=size=180x320:duration=1 -f lavfi -i sine=duration=1 ";

}  // namespace

TEST(MovieInspection, ShapesAreThoseThatOthersShow) {
    const struct {
        const char *name, *coding;
        double pixelRatio;  // 0: only the shape counts
        bool interlaced = false;
    } cases[] = {
        {"square.mp4", "-c:v libx264", 1},
        {"wide.mp4", "-vf scale=704:480,setsar=40/33 -c:v libx264", 0.825},
        {"odd.mov", "-vf scale=720:480,setsar=10/11 -c:v mpeg4", 1.1},
        {"fields.mov", "-vf scale=720:576,setsar=64/45,setfield=tff -c:v prores", 0, true},
        {"wide dv.mov", "-s 720x576 -aspect 16:9 -pix_fmt yuv420p -c:v dvvideo", 0.703125, true},
        {"dv.mov", "-s 720x480 -aspect 4:3 -r 30000/1001 -pix_fmt yuv411p -c:v dvvideo", 1.125, true},
        {"dv.mxf", "-s 720x576 -aspect 16:9 -pix_fmt yuv420p -c:v dvvideo -an", 0.703125, true},
        {"raw.dv", "-s 720x576 -aspect 16:9 -pix_fmt yuv420p -ar 48000 -ac 2", 0.703125, true},
    };
    ScratchFolder folder;
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const std::string path = MakeClip(folder / row.name, row.coding, 0.4);
        const ProbeRow stream = Probe(path, "-select_streams v:0 -show_streams").at(0);
        const BasicVideoInfo video = Inspect(path).video;
        EXPECT_EQ(std::to_string(video.width), stream.at("width"));
        EXPECT_EQ(std::to_string(video.height), stream.at("height"));
        const std::string shape = stream.at("display_aspect_ratio");
        const double expected = std::stod(shape) / std::stod(shape.substr(shape.find(':') + 1));
        EXPECT_NEAR(GetShape(video), expected, 0.02);
        if (row.pixelRatio > 0) {
            EXPECT_NEAR(video.pixelRatio, row.pixelRatio, 1e-6);
        }
        EXPECT_EQ(video.interlaced, row.interlaced);
    }
}

TEST(MovieInspection, PicturesOfFalseSizeKeepTheirShape) {
    const struct {
        const char *name, *coding, *code;
    } cases[] = {
        {"h264.mp4", "-c:v libx264", "avc1"},  {"mpeg2.mov", "-c:v mpeg2video", "m2v1"},
        {"prores.mov", "-c:v prores", "apcn"}, {"png.mov", "-c:v png", "png "},
        {"jpeg.mov", "-c:v mjpeg", "jpeg"},    {"h265.mp4", "-c:v libx265 -x265-params log-level=0", "hev1"}};
    ScratchFolder folder;
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const std::string path = folder / row.name;
        RunFFmpeg("-f lavfi -i testsrc2=s=320x180:d=0.2 " + std::string(row.coding) + " " +
                  (folder / "square.mov"));
        RunFFmpeg("-i " + (folder / "square.mov") + " -c copy -aspect 64:27 " + path);
        std::vector<uint8_t> file = ReadWholeFile(path);
        const auto table = std::ranges::search(file, std::string_view("stsd")).end();
        const auto entry = std::search(table, file.end(), row.code, row.code + 4);
        ASSERT_NE(entry, file.end());
        std::ranges::copy(ByteWriter().BE16(160).BE16(144).Get(), entry + 28);
        WriteWholeFile(path, file);

        const std::unique_ptr<Movie> movie = OpenSource(path);
        BasicMovieInfo info;
        ASSERT_EQ(InspectMovie(*movie, info, true), noErr);
        EXPECT_EQ(std::tuple(info.video.width, info.video.height), std::tuple(320, 180));
        EXPECT_NEAR(GetShape(info.video), 64. / 27, 0.01);
        EXPECT_NEAR(FrameReader::Open(*movie)->GetVideo()->displayAspect, 64. / 27, 0.01);
    }
}

TEST(MovieInspection, OneOfSeveralPicturesIsTheFilm) {
    ScratchFolder folder;
    const std::string path = folder / "film.mov";
    RunFFmpeg(kInputs + std::string("-map 0 -map 1 -map 0 -disposition:v default -c:v mpeg4 ") + path);
    BasicVideoInfo video = Inspect(path).video;
    EXPECT_EQ(std::tuple(video.width, video.height, video.streamID), std::tuple(640, 360, 2))
        << "the largest";

    RunFFmpeg(kInputs + std::string("-map 1 -map 2 -disposition:v default -c:v mpeg4 ") + path);
    video = Inspect(path).video;
    EXPECT_EQ(std::tuple(video.width, video.height), std::tuple(640, 360)) << "both fit in";

    RunFFmpeg(
        "-f lavfi -i testsrc2=size=320x180:rate=1:duration=3 -f lavfi -i testsrc2=size=320x180:duration=3 "
        "-map 0 -map 1 -disposition:v default -c:v mpeg4 " +
        path);
    EXPECT_EQ(Inspect(path).video.streamID, 2) << "the first are slides";

    RunFFmpeg(kInputs + std::string("-map 0 -c:v mpeg4 ") + path);
    TurnMovie(path, 90);
    video = Inspect(path).video;
    EXPECT_EQ(std::tuple(video.width, video.height, video.pixelRatio), std::tuple(180, 320, 1.0))
        << "upright";

    RunFFmpeg(kInputs + std::string("-map 3 ") + path);
    BasicMovieInfo info;
    EXPECT_EQ(InspectMovie(*OpenSource(path), info, true), kErrNoUsableStream);
    EXPECT_EQ(InspectMovie(*OpenSource(path), info, false), noErr);
}

TEST(MovieInspection, AudioAndSubtitles) {
    ScratchFolder folder;
    WriteWholeFile(folder / "words.srt",
                   ByteWriter().Text("1\n00:00:00,100 --> 00:00:00,900\nHello\n\n").Take());
    WriteWholeFile(folder / "chapters.txt",
                   ByteWriter()
                       .Text(";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/1000\nSTART=0\nEND=500\ntitle=One\n"
                             "[CHAPTER]\nTIMEBASE=1/1000\nSTART=500\nEND=1000\ntitle=Two\n")
                       .Take());
    const std::string path = folder / "film.mov";
    RunFFmpeg(kInputs + ("-i " + folder / "words.srt") + " -i " + folder / "chapters.txt" +
              " -map 0 -map 3 -map 3 -map 4 -map_chapters 5 -c:v mpeg4 -c:a:0 aac -c:a:1 pcm_s24le -ar:a:1 "
              "96000 -ac:a:1 6"
              " -c:s mov_text -metadata:s:a:1 language=fra -metadata:s:s:0 language=ger"
              " -disposition:a:0 0 -disposition:a:1 default -timecode 01:00:00:00 " +
              path);
    const BasicMovieInfo info = Inspect(path);
    EXPECT_NEAR(info.secondTime, 3600, 0.01);
    EXPECT_NEAR(info.duration, 1, 0.05);
    EXPECT_NEAR(info.video.frameRate, 25, 0.01);
    ASSERT_EQ(info.audioCount, 2);
    EXPECT_EQ(info.selectedAudio, 1) << "the one that is switched on";
    EXPECT_EQ(info.audio[0].codec, FourCC("mp4a"));
    EXPECT_EQ(info.audio[1].codec, FourCC("42ni")) << "PCM by its layout";
    EXPECT_EQ(info.audio[1].bitsPerSample, 24);
    EXPECT_EQ(info.audio[1].channels, 6);
    EXPECT_EQ(info.audio[1].language, Letters("fra"));
    ASSERT_EQ(info.subtitleCount, 1) << "chapters are none";
    EXPECT_EQ(info.subtitles[0].codec, FourCC("tx3g")) << "by its description, which is misnamed";
    EXPECT_EQ(info.subtitles[0].language, Letters("deu"));
}

// MP4 files write two channels for all of these.
TEST(MovieInspection, SurroundSoundIsToldFromStereo) {
    const ScratchFolder folder;
    const std::string path = folder / "film.mp4";
    for (const char* codec : {"ac3", "eac3", "dca -strict -2", "aac"}) {
        MakeClip(path, std::string("-c:v mpeg4 -ac 6 -c:a ") + codec, 1);
        if (codec == std::string_view("aac")) {  // HE-AAC has another AudioSpecificConfig
            constexpr uint8_t kPlain[] = {0x11, 0xB0, 0x56, 0xE5, 0x00},
                              kHE[] = {0x2B, 0x31, 0x88, 0x00, 0x00};
            std::vector<uint8_t> film = ReadWholeFile(path);
            const auto config = std::ranges::search(film, kPlain).begin();
            ASSERT_NE(config, film.end());
            std::ranges::copy(kHE, config);
            WriteWholeFile(path, film);
        }
        EXPECT_EQ(Inspect(path).audio[0].channels, 6) << codec;
    }
}

TEST(MovieInspection, TheMainAudioIsChosen) {
    const ScratchFolder folder;
    const std::string inputs = kInputs + std::string("-map 0 -map 3 -map 3 ");
    RunFFmpeg(inputs + "-c:v mpeg2video -c:a pcm_s16le -ar 48000 " + folder / "first.mxf");
    EXPECT_EQ(Inspect(folder / "first.mxf").selectedAudio, 0);
    RunFFmpeg(inputs +
              "-c:v mpeg4 -c:a aac -disposition:a:0 0 -disposition:a:1 default -movflags "
              "frag_keyframe+empty_moov " +
              folder / "second.mp4");
    EXPECT_EQ(Inspect(folder / "second.mp4").selectedAudio, 1);
    RunFFmpeg("-i " + folder / "second.mp4" + " -map 0 -c copy " + folder / "second.mkv");
    EXPECT_EQ(Inspect(folder / "second.mkv").selectedAudio, 1);
    RunFFmpeg(inputs + "-c:v mpeg4 -c:a aac -disposition:a default " + folder / "all.mp4");
    EXPECT_EQ(Inspect(folder / "all.mp4").selectedAudio, 0) << "all are switched on";
    RunFFmpeg("-i " + folder / "all.mp4" + " -itsoffset 1 -i " + folder / "all.mp4" +
              " -map 0:v -map 0:a:0 -map 1:a:0 -c copy -disposition:a default " + folder / "turns.mov");
    EXPECT_EQ(Inspect(folder / "turns.mov").audioCount, 1) << "the second goes on where the first ends";
    std::vector<uint8_t> film = ReadWholeFile(folder / "all.mp4");
    auto at = film.begin();
    for (const std::string_view atom : {"soun", "stts", "stsc", "stsz", "stco"}) {
        at = std::search(at, film.end(), atom.begin(), atom.end()) + 4;
        if (atom != "soun") std::fill_n(at, atom == "stsz" ? 12 : 8, 0);
    }
    WriteWholeFile(folder / "empty.mp4", film);
    EXPECT_EQ(Inspect(folder / "empty.mp4").audioCount, 1) << "the first has no samples";
}

TEST(MovieInspection, ALongTapeWithoutAudioOffersNone) {
    const ScratchFolder folder;
    const std::string tape = folder / "tape.dv";
    RunFFmpeg("-f lavfi -i color=s=720x576:r=25:d=1 -pix_fmt yuv420p " + tape);
    std::filesystem::resize_file(tape, 300 << 20);
    EXPECT_EQ(Inspect(tape).audioCount, 0);
}

TEST(SourceOpening, PicturesThatNobodySwitchedOnAreShown) {
    const ScratchFolder folder;
    const std::string path = folder / "film.mp4";
    RunFFmpeg(kInputs + std::string("-map 0 -c:v mpeg4 ") + path);
    std::vector<uint8_t> film = ReadWholeFile(path);
    const std::string_view atom = "tkhd";
    const auto header = std::ranges::search(film, atom).begin();
    ASSERT_NE(header, film.end());
    EXPECT_EQ(std::exchange(header[7], 0), 3);  // enabled, in the movie
    WriteWholeFile(path, film);
    EXPECT_EQ(Inspect(path).video.width, 320);
}

TEST(SourceOpening, TracksAreTidied) {
    ScratchFolder folder;
    const std::string path = folder / "film.MP4";
    RunFFmpeg(kInputs + std::string("-map 0 -map 3 -map 3 -map 3 -c:v mpeg4 -c:a aac ") + path);
    const auto words = [](const char* end) {
        return ByteWriter().Text("1\n00:00:00,100 --> ").Text(end).Text("\nHello\n\n").Take();
    };
    WriteWholeFile(folder / "film.de.srt", words("00:00:20,000"));
    WriteWholeFile(folder / "film.en.srt", words("00:00:00,500"));
    const auto movie = OpenSource(path);
    ASSERT_EQ(movie->GetTrackCount(), 6u);
    std::vector<int32_t> groups;
    for (size_t i = 0; i < 6; ++i) groups.push_back(movie->GetTrack(i).GetAlternateGroup());
    EXPECT_THAT(groups, testing::ElementsAre(0, groups[1], groups[1], groups[1], groups[4], groups[4]));
    EXPECT_NE(groups[1], 0);
    EXPECT_NE(groups[4], 0);
    EXPECT_NE(groups[1], groups[4]);
    for (size_t i : {4, 5}) {
        EXPECT_FALSE(movie->GetTrack(i).IsEnabled());
        EXPECT_LE(movie->GetTrack(i).GetDuration(), movie->GetTrack(0).GetDuration());
    }
}

TEST(SourceOpening, ByContentWhateverTheName) {
    ScratchFolder folder;
    const std::pair<const char*, const char*> kinds[] = {
        {"flv", "-c:v libx264 -c:a aac"},         {"matroska", "-c:v libx264 -c:a aac"},
        {"avi", "-c:v mpeg4 -c:a mp3"},           {"mov", "-c:v libx264 -c:a aac"},
        {"asf", "-c:v wmv2 -c:a wmav2"},          {"ogg", "-c:v libtheora -c:a libvorbis"},
        {"mxf", "-c:v mpeg2video -c:a pcm_s16le"}};
    for (const auto& [format, coding] : kinds) {
        SCOPED_TRACE(format);
        const std::string path = folder / "film";
        MakeClip(path, std::string(coding) + " -f " + format, 1);
        const auto movie = OpenSource(path);
        ASSERT_TRUE(movie);
        EXPECT_NEAR(movie->GetSeconds(), 1, 0.1);
        EXPECT_EQ(movie->GetTrackCount(), 2u);
    }
    std::unique_ptr<Movie> movie;
    EXPECT_EQ(OpenMovieFromSource(TFSSpec(folder / "missing.mp4"), movie), kErrNotFound);
    WriteWholeFile(folder / "text.mp4", std::vector<uint8_t>(5000, 'x'));
    EXPECT_NE(OpenMovieFromSource(TFSSpec(folder / "text.mp4"), movie), noErr);
    EXPECT_FALSE(movie);
}
