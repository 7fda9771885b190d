// What may go into a conversion: chosen programs, tracks and subtitles, cuts, several sources, odd pictures.
#include "encoder/ExportJob.h"
#include "platform/base/MainLoop.h"
#include "support/Frames.h"
#include "support/NumberedClip.h"
#include "support/TurnedMovie.h"

#include <cmath>

namespace {

std::vector<int> operator+(std::vector<int> a, const std::vector<int>& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

GorimMarker Seconds(double start, double end) {
    return {std::llround(start * 90000), std::llround(end * 90000)};
}

/// The pitch of a steady tone, from its crossings of zero.
double ReadPitch(const std::string& path) {
    const std::string bytes =
        RunCommand("ffmpeg -v error -nostdin -i " + Quoted(path) + " -map 0:a:0 -ac 1 -ar 48000 -f s16le -");
    std::vector<int16_t> audio(bytes.size() / 2);
    std::memcpy(audio.data(), bytes.data(), audio.size() * 2);
    int crossings = 0;
    for (size_t i = 1; i < audio.size(); ++i) crossings += audio[i - 1] < 0 && audio[i] >= 0;
    return crossings * 48000.0 / double(audio.size());
}

/// How alike the output's pictures are to what ffmpeg shows of the source; 1 is the same.
double ReadSimilarity(const std::string& output, const std::string& source, const std::string& filter) {
    const std::string lines = RunCommand("ffmpeg -v error -nostdin -i " + Quoted(output) + " -i " +
                                         Quoted(source) + " -lavfi '[1:v]" + filter +
                                         ",format=yuv420p,settb=1/1000,setpts=N[b];"
                                         "[0:v]settb=1/1000,setpts=N[a];[a][b]ssim=stats_file=-' -f null -");
    double sum = 0;
    int count = 0;
    std::istringstream in(lines);
    for (std::string line; std::getline(in, line); ++count)
        sum += std::stod(line.substr(line.find("All:") + 4));
    return count ? sum / count : 0;
}

TEST(Sources, CutsExactly) {
    ScratchFolder folder;
    const std::string output = folder / "output.mp4";
    ExportJob job;
    job.cuts = {Seconds(3.48, 4), Seconds(1, 2)};
    const std::vector<int> numbers = Count(0, 25) + Count(50, 87) + Count(100, 150);

    const std::string movie = MakeNumberedClip(folder / "source.mp4", "-c:v libx264 -bf 2 -c:a aac", 6);
    ASSERT_EQ(job.ExportMovie(movie, output), noErr);
    EXPECT_EQ(ReadNumbers(output), numbers);
    ExpectBeeps(output, {0, 1, 2, 2.48, 3.48});

    const std::string stream =
        MakeNumberedClip(folder / "source.ts", "-c:v mpeg2video -q:v 2 -bf 2 -c:a mp2", 6);
    ASSERT_EQ(job.ExportFile(stream, output), noErr);
    EXPECT_EQ(ReadNumbers(output), numbers);
    ExpectBeeps(output, {0, 1, 2, 2.48, 3.48});
}

TEST(Sources, JoinsDifferentKinds) {
    ScratchFolder folder;
    std::vector<KavelEncoderSource> sources(3);
    const std::string first =
        MakeNumberedClip(folder / "a.ts", "-c:v mpeg2video -q:v 2 -c:a mp2", 2, "25", "640x360", 0);
    const std::string second =
        MakeNumberedClip(folder / "b.mp4", "-c:v libx264 -c:a aac -ar 44100", 2, "30", "320x180", 100);
    const std::string third =
        MakeNumberedClip(folder / "c.mkv", "-c:v libx264 -c:a ac3", 2, "25", "1280x720", 200);
    sources[0].source = TFSSpec(first);
    sources[1].source = TFSSpec(second);
    sources[1].movie = OpenMovie(second);
    sources[2].source = TFSSpec(third);
    sources[2].cutRanges = {Seconds(0, 1)};

    const std::string output = folder / "output.mp4";
    ASSERT_EQ(ExportJob().ExportJoined(sources, output), noErr);
    EXPECT_EQ(ReadNumbers(output), Count(0, 50) + Count(100, 160) + Count(225, 250));
    const std::vector<double> beeps = ReadBeeps(output);
    ASSERT_EQ(beeps.size(), 5u);
    // A source's audio may end some milliseconds after its picture; the next one begins after both.
    for (size_t i = 0; i < beeps.size(); ++i) EXPECT_NEAR(beeps[i], double(i), 0.08);
    EXPECT_EQ(Probe(output, "-select_streams v -show_streams").at(0).at("width"), "640");
}

/// Three files that begin in the midst of packets and between key pictures.
std::vector<KavelEncoderSource> Split(const std::string& film) {
    const std::vector<uint8_t> bytes = ReadWholeFile(film);
    const size_t ends[] = {0, bytes.size() * 2 / 5 + 1, bytes.size() * 7 / 10, bytes.size()};
    std::vector<KavelEncoderSource> sources(3);
    for (size_t i = 0; i < 3; ++i) {
        const std::string piece = film + std::to_string(i);
        WriteWholeFile(piece, {bytes.begin() + ptrdiff_t(ends[i]), bytes.begin() + ptrdiff_t(ends[i + 1])});
        sources[i].source = TFSSpec(piece);
    }
    return sources;
}

// Some programs leave out the list of key pictures, which says that all are. Others change the film without
// it.
TEST(Sources, KnowsTheKeyPicturesOfMoviesThatMarkTheWrongOnes) {
    const ScratchFolder folder;
    const std::string output = folder / "output.mp4";
    for (const std::string coding : {"-c:v libx264 -bf 2", "-c:v mpeg4"}) {
        const std::string film = MakeNumberedClip(folder / "film.mp4", coding + " -g 50", 5);
        const std::vector<uint8_t> original = ReadWholeFile(film);
        constexpr std::string_view kList = "stss", kNothing = "free";
        const auto list = std::ranges::search(original, kList).begin() - original.begin();
        constexpr ptrdiff_t kSecondRow = 16;
        for (const bool marksAll : {true, false}) {
            SCOPED_TRACE(coding + (marksAll ? ", all" : ", others"));
            std::vector<uint8_t> bytes = original;
            if (marksAll)
                std::ranges::copy(kNothing, bytes.begin() + list);
            else
                bytes[size_t(list + kSecondRow + 3)] += 9;
            WriteWholeFile(film, bytes);
            std::vector<KavelEncoderSource> sources(1);
            sources[0].source = TFSSpec(film);
            sources[0].movie = OpenMovie(film);
            ASSERT_EQ(ExportJob().ExportJoined(sources, output), noErr);
            EXPECT_EQ(ReadNumbers(output), Count(0, 125));
            sources[0].cutRanges = {Seconds(0, 2)};
            ASSERT_EQ(ExportJob().ExportJoined(sources, output), noErr);
            EXPECT_EQ(ReadNumbers(output), Count(50, 125));
        }
    }
}

TEST(Sources, LosesNothingBetweenThePiecesOfARecording) {
    const ScratchFolder folder;
    const std::string output = folder / "output.mp4";
    const std::string openGroups = "-c:v libx264 -x264-params keyint=25:open-gop=1:bframes=3 -c:a ac3";
    for (const auto& [name, coding] :
         {std::pair("film.m2ts", openGroups), {"film.mpg", "-c:v mpeg2video -q:v 2 -g 15 -bf 2 -c:a mp2"}}) {
        std::vector<KavelEncoderSource> sources = Split(MakeNumberedClip(folder / name, coding, 5));
        ASSERT_EQ(ExportJob().ExportJoined(sources, output), noErr);
        EXPECT_EQ(ReadNumbers(output), Count(0, 125)) << name;
        ExpectBeeps(output, {0, 1, 2, 3, 4});

        // Each picture belongs to one piece: what is left without the middle one, and what that has.
        std::vector<int> numbers;
        for (const bool keepsMiddle : {false, true}) {
            for (size_t i = 0; i < 3; ++i)
                sources[i].cutRanges.assign((i == 1) == keepsMiddle ? 0 : 1, Seconds(0, 1000));
            ASSERT_EQ(ExportJob().ExportJoined(sources, output), noErr);
            numbers = numbers + ReadNumbers(output);
        }
        std::ranges::sort(numbers);
        EXPECT_EQ(numbers, Count(0, 125)) << name;
    }
}

TEST(Sources, ShowsNoJoinedPictureOverTheNextSourcesSound) {
    ScratchFolder folder;
    const std::string late = folder / "late.mkv", output = folder / "output.mp4";
    RunFFmpeg("-itsoffset 1 -f lavfi -i testsrc2=s=320x180:r=25:d=1 -f lavfi -i sine=d=2 -c:v libx264 " +
              Quoted(late));
    std::vector<KavelEncoderSource> sources(2);
    for (KavelEncoderSource& source : sources) source.source = TFSSpec(late);
    ASSERT_EQ(ExportJob().ExportJoined(sources, output), noErr);
    const auto pictures = Probe(output, "-select_streams v -show_frames");
    ASSERT_EQ(pictures.size(), 50u);
    EXPECT_NEAR(std::stod(pictures[25].at("pts_time")), 2, 0.05);
    EXPECT_NEAR(std::stod(pictures[26].at("pts_time")), 3.04, 0.05);
}

TEST(Sources, TakesTheChosenProgramAndAudio) {
    ScratchFolder folder;
    const std::string stream = folder / "two programs.ts", output = folder / "output.mp4";
    RunFFmpeg(NumberedInputs(2, "25", "320x180", 0) + " " + NumberedInputs(2, "25", "320x180", 500) +
              " -f lavfi -i sine=440:d=2 -f lavfi -i sine=660:d=2 -f lavfi -i sine=880:d=2"
              " -map 0:v -map 4 -map 5 -map 2:v -map 6 -c:v mpeg2video -q:v 2 -c:a mp2"
              " -program program_num=1:st=0:st=1:st=2 -program program_num=2:st=3:st=4 " +
              Quoted(stream));
    struct Case {
        int32_t program, audioID;
        int firstNumber;
        double pitch;
    };
    for (const Case& c : {Case{1, 0, 0, 440}, Case{1, 0x102, 0, 660}, Case{2, 0x104, 500, 880}}) {
        ExportJob job{.program = c.program, .audioID = c.audioID};
        ASSERT_EQ(job.ExportFile(stream, output), noErr);
        EXPECT_EQ(ReadNumbers(output), Count(c.firstNumber, c.firstNumber + 50));
        EXPECT_NEAR(ReadPitch(output), c.pitch, 20);
    }

    const std::string movie = folder / "two sounds.mp4";
    RunFFmpeg(
        "-f lavfi -i color=gray:s=320x180:d=2 -f lavfi -i sine=440:d=2 -f lavfi -i sine=660:d=2"
        " -map 0 -map 1 -map 2 -c:v libx264 -c:a aac " +
        Quoted(movie));
    for (const auto& [audioID, pitch] : {std::pair(2, 440.), std::pair(3, 660.)}) {
        ExportJob job{.audioID = audioID};
        ASSERT_EQ(job.ExportMovie(movie, output), noErr);
        EXPECT_NEAR(ReadPitch(output), pitch, 20);
    }
}

TEST(Sources, ReadsADiscTitleOverItsFiles) {
    ScratchFolder folder;
    const std::string program =
        MakeNumberedClip(folder / "program.mpg", "-target pal-dvd -vf setsar=64/45", 4, "25", "720x576");
    std::ofstream(folder / "disc.xml")
        << "<dvdauthor><vmgm/><titleset><titles><video format='pal' aspect='16:9'/>"
           "<pgc><vob file='"
        << program << "'/></pgc></titles></titleset></dvdauthor>";
    RunCommand("VIDEO_FORMAT=PAL dvdauthor -o " + Quoted(folder / "disc") + " -x " +
               Quoted(folder / "disc.xml"));
    // Large titles go on in further files; this one does after 100 blocks, too.
    const std::string first = folder / "disc/VIDEO_TS/VTS_01_1.VOB";
    const std::vector<uint8_t> title = ReadWholeFile(first);
    constexpr size_t kPart = 100 * 2048;
    ASSERT_GT(title.size(), 2 * kPart);
    WriteWholeFile(first, {title.begin(), title.begin() + kPart});
    WriteWholeFile(folder / "disc/VIDEO_TS/VTS_01_2.VOB", {title.begin() + kPart, title.begin() + 2 * kPart});
    WriteWholeFile(folder / "disc/VIDEO_TS/VTS_01_3.VOB", {title.begin() + 2 * kPart, title.end()});

    const std::string output = folder / "output.mp4";
    ExportJob job{.program = 1};
    ASSERT_EQ(job.ExportFile(first, output), noErr);
    EXPECT_EQ(ReadNumbers(output), Count(0, 100));
    ExpectBeeps(output, {0, 1, 2, 3});
    EXPECT_EQ(Probe(output, "-select_streams v -show_streams").at(0).at("width"), "1024");
}

/// Whether the lower third of each picture shows something bright.
std::vector<bool> ReadBrightness(const std::string& film, const std::string& filters = "") {
    const std::string lines = RunCommand(
        "ffmpeg -v error -nostdin -i " + Quoted(film) + " -vf " + filters +
        "crop=iw:ih/3:0:ih*2/3,signalstats,metadata=print:key=lavfi.signalstats.YMAX:file=- -f null -");
    std::vector<bool> bright;
    std::istringstream in(lines);
    for (std::string line; std::getline(in, line);) {
        if (const size_t at = line.find("YMAX="); at != std::string::npos)
            bright.push_back(std::stoi(line.substr(at + 5)) > 180);
    }
    return bright;
}

TEST(Sources, DrawsTheChosenSubtitle) {
    platform::EnsureApplication();
    ScratchFolder folder;
    std::ofstream(folder / "a.srt") << "1\n00:00:01,000 --> 00:00:02,000\nHELLO\n";
    const std::string movie = folder / "source.mp4", output = folder / "output.mp4";
    RunFFmpeg("-f lavfi -i color=black:s=640x360:r=10:d=3 -i " + Quoted(folder / "a.srt") +
              " -c:v libx264 -c:s mov_text " + Quoted(movie));
    std::vector<bool> expected(30, false);
    ASSERT_EQ(ExportJob().ExportMovie(movie, output), noErr);
    EXPECT_EQ(ReadBrightness(output), expected);
    std::fill(expected.begin() + 10, expected.begin() + 20, true);
    ExportJob job{.subtitleID = 2};
    ASSERT_EQ(job.ExportMovie(movie, output), noErr);
    EXPECT_EQ(ReadBrightness(output), expected);
    job.params.subtitleTrack = -1;
    ASSERT_EQ(job.ExportMovie(movie, output), noErr);
    EXPECT_EQ(ReadBrightness(output), std::vector<bool>(30, false));
}

/// How wide the bright text in the lower third is at that time.
int ReadTextWidth(const std::string& film, double seconds) {
    constexpr int kWidth = 640;
    const std::string pixels =
        RunCommand("ffmpeg -v error -nostdin -i " + Quoted(film) +
                   " -vf fps=10,crop=iw:ih/3:0:ih*2/3,scale=" + std::to_string(kWidth) + ":120 -ss " +
                   std::to_string(seconds) + " -frames:v 1 -pix_fmt gray -f rawvideo -");
    size_t first = kWidth, last = 0;
    for (size_t i = 0; i < pixels.size(); ++i) {
        if (uint8_t(pixels[i]) <= 180) continue;
        first = std::min(first, i % kWidth);
        last = std::max(last, i % kWidth);
    }
    return int(last) - int(first);
}

TEST(Sources, DrawsAllSubtitlesUnderOneSlideAndBehindTheLastPicture) {
    platform::EnsureApplication();
    ScratchFolder folder;
    std::ofstream(folder / "a.srt") << "1\n00:00:01,000 --> 00:00:02,000\nI\n\n"
                                       "2\n00:00:12,000 --> 00:00:13,000\nMMMM\n\n"
                                       "3\n00:00:32,000 --> 00:00:33,000\nMMMMMMMM\n";
    const std::string movie = folder / "source.mkv", output = folder / "output.mp4";
    std::vector<bool> expected(400, false);
    for (const int second : {1, 12, 32}) std::fill_n(expected.begin() + second * 10, 10, true);
    for (const char* pictures : {"r=1/20:d=40", "r=10:d=5"}) {
        RunFFmpeg("-f lavfi -i color=black:s=640x360:" + std::string(pictures) +
                  " -f lavfi -i sine=d=40 -i " + Quoted(folder / "a.srt") +
                  " -c:v libx264 -c:a flac -c:s copy " + Quoted(movie));
        ExportJob job{.subtitleID = 3};
        ASSERT_EQ(job.ExportMovie(movie, output), noErr);
        std::vector<bool> shown = ReadBrightness(output, "fps=10,");
        shown.resize(expected.size());  // ffmpeg doesn't always repeat the last picture
        EXPECT_EQ(shown, expected) << pictures;
        // Each at its own time: the texts are told apart by their widths.
        const int width = ReadTextWidth(output, 12.5);
        EXPECT_LT(ReadTextWidth(output, 1.5), width / 2) << pictures;
        EXPECT_NEAR(ReadTextWidth(output, 32.5), 2 * width, width / 4) << pictures;
    }
}

TEST(Sources, DrawsSubtitlesInTheirColors) {
    platform::EnsureApplication();
    ScratchFolder folder;
    const std::string movie = folder / "source.mkv", output = folder / "output.mp4";
    std::ofstream(folder / "a.srt")
        << "1\n00:00:00,000 --> 00:00:01,000\n<font color=\"#00ff00\">████</font>\n";
    RunFFmpeg("-f lavfi -i color=black:s=1280x720:r=10:d=1 -i " + Quoted(folder / "a.srt") +
              " -c:v libx264 -c:s copy " + Quoted(movie));
    ExportJob job{.params = GetPreset("H720"), .subtitleID = 2};
    ASSERT_EQ(job.ExportMovie(movie, output), noErr);
    const std::string pixels =
        RunCommand("ffmpeg -v error -nostdin -i " + Quoted(output) +
                   " -frames:v 1 -vf scale=in_color_matrix=bt709 -pix_fmt rgb24 -f rawvideo -");
    int brightest = 0;
    for (size_t i = 1; i < pixels.size(); i += 3) brightest = std::max<int>(brightest, uint8_t(pixels[i]));
    EXPECT_GT(brightest, 245);
}

TEST(Sources, LooksAsInAnotherPlayer) {
    struct Case {
        const char* what;
        const char* coding;
        const char (&preset)[5];
        const char* filter;  // from what ffmpeg shows to the output's size
        double aspectRatio = 0;
        int rotation = 0;
    };
    const Case cases[] = {
        {"at a preset's rate", "-c:v libx264 -crf 12", "IpdB", "scale=640:360"},
        {"smallest preset", "-c:v libx264 -crf 12", "IpdS", "scale=320:180"},
        {"cut to another shape", "-c:v libx264 -crf 12", "H180", "crop=480:360:80:0", 0.75},
        {"turned", "-c:v libx264 -crf 12", "H180", "null", 0, 90},
        {"upside down", "-c:v libx264 -crf 12", "H180", "null", 0, 180},
        {"full range", "-c:v mjpeg -q:v 2 -pix_fmt yuvj420p", "H180", "scale=out_range=tv"},
        {"RGB", "-c:v png", "H180", "scale=out_color_matrix=bt601"},
        {"interlaced",
         "-vf tinterlace=interleave_top,fieldorder=tff -c:v mpeg2video -q:v 2 -flags +ilme+ildct", "H180",
         "bwdif=mode=send_frame"},
    };
    ScratchFolder folder;
    const std::string output = folder / "output.mp4";
    for (const Case& c : cases) {
        const std::string source = MakeClip(folder / "source.mov", c.coding, 2, "640x360", "25");
        if (c.rotation) {
            TurnMovie(source, c.rotation);
            ASSERT_EQ(Probe(source, "-select_streams v -show_streams").at(0).at("rotation"),
                      std::to_string(c.rotation == 180 ? -180 : c.rotation));
        }
        ExportJob job;
        job.params = GetPreset(c.preset);
        job.params.aspectRatio = c.aspectRatio;
        ASSERT_EQ(job.ExportMovie(source, output), noErr) << c.what;
        EXPECT_GT(ReadSimilarity(output, source, c.filter), 0.95) << c.what;
    }
}

TEST(Sources, IsAsLargeAsTheFilmGetsButNotAsAnAdvertisementInIt) {
    struct Piece {
        const char* size;
        int seconds;
    };
    struct Case {
        std::vector<Piece> pieces;
        std::vector<GorimMarker> cuts;
        const char* width;
    };
    const Piece start{"80x60", 1}, half{"160x120", 1}, most{"320x240", 4}, advertisement{"320x240", 1};
    ScratchFolder folder;
    const std::string stream = folder / "film.ts";
    for (const Case& c :
         {Case{{start, half, most}, {}, "320"}, Case{{start, half, most}, {Seconds(2, 6)}, "160"},
          Case{{{"160x120", 3}, advertisement, {"160x120", 3}}, {}, "160"},
          Case{{advertisement, {"160x120", 4}}, {}, "320"}}) {
        int seconds = 0;
        RunCommand("rm -f " + Quoted(stream));
        for (const Piece& piece : c.pieces) {
            RunFFmpeg("-f lavfi -i testsrc2=r=25:s=" + std::string(piece.size) +
                      ":d=" + std::to_string(piece.seconds) + " -c:v libx264 -muxrate 3M -output_ts_offset " +
                      std::to_string(seconds) + " " + Quoted(folder / "piece.ts"));
            RunCommand("cat " + Quoted(folder / "piece.ts") + " >>" + Quoted(stream));
            seconds += piece.seconds;
        }
        for (const std::string name : {"film.ts", "film.mkv", "film.mp4"}) {
            if (name != "film.ts") RunFFmpeg("-i " + Quoted(stream) + " -c copy " + Quoted(folder / name));
            std::vector<KavelEncoderSource> sources(1);
            sources[0].source = TFSSpec(folder / name);
            if (name != "film.ts") sources[0].movie = OpenMovie(folder / name);
            sources[0].cutRanges = c.cuts;
            const std::string output = folder / "output.mp4";
            ASSERT_EQ(ExportJob().ExportJoined(sources, output), noErr);
            EXPECT_EQ(Probe(output, "-select_streams v -show_streams").at(0).at("width"), c.width)
                << name << " of " << c.pieces.size() << " pieces";
        }
    }
}

TEST(Sources, HasTheShapeThatItsContainerCorrects) {
    ScratchFolder folder;
    const std::string wide = MakeClip(folder / "wide.mp4", "-c:v libx264 -aspect 16:9", 1, "720x576");
    const std::string output = folder / "output.mp4", film = folder / "film.mov";
    for (const auto& [turn, width] : {std::pair(0, "768"), std::pair(90, "540")}) {
        RunFFmpeg("-i " + Quoted(wide) + " -c copy -aspect 4:3 " + Quoted(film));
        TurnMovie(film, turn);
        ASSERT_EQ(ExportJob().ExportMovie(film, output), noErr);
        EXPECT_EQ(Probe(output, "-select_streams v -show_streams").at(0).at("width"), width);
    }
}

/// Some encoders tell the shape of MPEG-2 as that of MPEG-1.
TEST(Sources, HasNoBordersWhereTheShapeIsToldInAnUnusualWay) {
    ScratchFolder folder;
    const std::string film = folder / "film.mkv", output = folder / "output.mp4";
    std::vector<uint8_t> bytes = ReadWholeFile(MakeClip(film, "-c:v mpeg2video", 1, "720x480"));
    constexpr uint8_t kSequenceHeader[] = {0, 0, 1, 0xB3};
    for (auto at = bytes.begin(); (at = std::search(at, bytes.end(), std::begin(kSequenceHeader),
                                                    std::end(kSequenceHeader))) != bytes.end();
         at += 8)
        at[7] = uint8_t(12 << 4 | (at[7] & 15));
    WriteWholeFile(film, bytes);
    ASSERT_EQ(ExportJob().ExportMovie(film, output), noErr);
    EXPECT_EQ(Probe(output, "-select_streams v -show_streams").at(0).at("width"), "640");
}

/// Also where the pixels were called square before that.
TEST(Sources, AreAsWideAsTheirHeaderStretchesThem) {
    ScratchFolder folder;
    for (const char* pixels : {"0", "1"}) {
        const std::string film = MakeClip(folder / "film.mov", "-c:v mpeg4 -vf setsar=" + std::string(pixels),
                                          1, "160x120"),
                          output = folder / pixels + ".mp4";
        std::vector<uint8_t> bytes = ReadWholeFile(film);
        constexpr std::string_view kType = "tkhd";
        const auto header = std::search(bytes.begin(), bytes.end(), kType.begin(), kType.end());
        ASSERT_NE(header, bytes.end());
        header[46] = 0x80;  // 1.5 instead of 1
        WriteWholeFile(film, bytes);
        ASSERT_EQ(ExportJob().ExportMovie(film, output), noErr);
        EXPECT_EQ(Probe(output, "-select_streams v -show_streams").at(0).at("width"), "240") << pixels;
    }
}

TEST(Sources, JoinsAreAsLargeAsMostOfTheFilms) {
    ScratchFolder folder;
    const std::string output = folder / "output.mp4";
    const auto film = [&](const std::string& name, const std::string& size, double seconds) {
        return MakeClip(folder / name, "-c:v mpeg4", seconds, size);
    };
    const std::string title = film("title.mp4", "160x120", 1), hd = film("hd.mp4", "640x360", 4),
                      huge = film("huge.mp4", "1280x720", 1), upright = film("upright.mp4", "360x640", 1),
                      clip = film("clip.mp4", "640x360", 1);
    const std::string tape = MakeClip(folder / "tape.mpg", "-c:v mpeg2video -aspect 16:9", 3, "720x576");
    for (const auto& [films, width] : {std::pair(std::vector{title, hd, huge}, "640"),
                                       {{title, tape}, "1024"},
                                       {{hd, title}, "640"},
                                       {{upright, hd}, "640"},
                                       {{clip, clip, upright, clip, clip, clip, clip}, "640"}}) {
        std::vector<KavelEncoderSource> sources(films.size());
        for (size_t i = 0; i < films.size(); ++i) {
            sources[i].source = TFSSpec(films[i]);
            if (films[i] != tape) sources[i].movie = OpenMovie(films[i]);
        }
        ASSERT_EQ(ExportJob().ExportJoined(sources, output), noErr);
        EXPECT_EQ(Probe(output, "-select_streams v -show_streams").at(0).at("width"), width);
    }
}

TEST(Sources, KeepsEachShapeOfABroadcast) {
    struct Case {
        double seconds;  // of pictures in 4:3; as long as the wide ones behind them, or not
        const char* width;
        int narrow, wide;  // brightness of the upper right corner
    };
    ScratchFolder folder;
    const std::string stream = folder / "both.ts", movie = folder / "both.mkv";
    const std::string coding = "-f lavfi -i color=white:s=720x576:r=25:d=3 -c:v mpeg2video -aspect ";
    for (const Case& c : {Case{3, "768", 255, 0}, Case{1, "1024", 0, 255}}) {
        const std::string seconds = std::to_string(c.seconds), rest = std::to_string(4 - c.seconds);
        RunFFmpeg("-t " + seconds + " " + coding + "4:3 " + Quoted(folder / "a.ts"));
        RunFFmpeg("-t " + rest + " " + coding + "16:9 -output_ts_offset " + seconds + " " +
                  Quoted(folder / "b.ts"));
        RunCommand("cat " + Quoted(folder / "a.ts") + " " + Quoted(folder / "b.ts") + " >" + Quoted(stream));
        RunFFmpeg("-i " + Quoted(stream) + " -c copy " + Quoted(movie));
        const auto readCorner = [](const std::string& file, const std::string& time) {
            return FFmpegBytes("-ss " + time + " -i " + Quoted(file) +
                               " -frames:v 1 -vf crop=8:8:iw-8:0,scale=1:1 -pix_fmt gray -f rawvideo")
                .at(0);
        };
        ExportJob fromStream, fromMovie;
        ASSERT_EQ(fromStream.ExportFile(stream, folder / "1.mp4"), noErr);
        ASSERT_EQ(fromMovie.ExportMovie(movie, folder / "2.mp4"), noErr);
        for (const std::string& output : {folder / "1.mp4", folder / "2.mp4"}) {
            EXPECT_EQ(Probe(output, "-select_streams v -show_streams").at(0).at("width"), c.width) << output;
            EXPECT_NEAR(readCorner(output, "0.5"), c.narrow, 4) << output << " " << c.width;
            EXPECT_NEAR(readCorner(output, "3.5"), c.wide, 4) << output << " " << c.width;
        }
    }
}

TEST(Sources, PutsUprightPicturesBetweenCleanBlackBorders) {
    ScratchFolder folder;
    const std::string output = folder / "output.mp4";
    std::vector<KavelEncoderSource> sources(2);
    for (const bool upright : {false, true}) {
        const std::string size = upright ? "360x640" : "640x360", film = folder / size + ".mp4";
        RunFFmpeg("-f lavfi -i color=white:s=" + size + ":r=25:d=1 -c:v libx264 " + Quoted(film));
        sources[upright].source = TFSSpec(film);
        sources[upright].movie = OpenMovie(film);
    }
    ASSERT_EQ(ExportJob().ExportJoined(sources, output), noErr);
    const std::vector<uint8_t> rows = FFmpegBytes(
        "-ss 1.5 -i " + Quoted(output) + " -frames:v 1 -vf crop=iw:2:0:ih/2 -pix_fmt gray -f rawvideo");
    for (const uint8_t brightness : rows) EXPECT_TRUE(brightness < 60 || brightness > 200) << int(brightness);
}

TEST(Sources, BringsBrightColorsIntoRange) {
    // The test picture as movies for HDR screens hold it; shown as it is, it would be grey and dim.
    ScratchFolder folder;
    const std::string source = folder / "hdr.mp4", output = folder / "output.mp4";
    const auto readColors = [](const std::string& input) {
        return RunCommand("ffmpeg -v error -nostdin " + input +
                          " -frames:v 1 -vf scale=6:1:flags=area,format=rgb24 -f rawvideo -");
    };
    const std::string meant = readColors("-f lavfi -i testsrc2=s=640x360");
    struct Row {
        std::string curve;
        bool tellsPrimaries;  // and the matrix
    };
    for (const auto& [curve, tellsPrimaries] :
         {Row{"smpte2084", true}, Row{"arib-std-b67", true}, Row{"smpte2084", false}}) {
        SCOPED_TRACE(curve);
        RunFFmpeg(
            "-f lavfi -i testsrc2=s=640x360:d=1 -vf 'scale=out_color_matrix=bt709:out_range=tv,"
            "format=yuv420p,setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709:range=tv,"
            "zscale=t=linear:npl=203,format=gbrpf32le,zscale=p=bt2020,zscale=t=" +
            curve + ":m=bt2020nc:r=tv:npl=203:agamma=0,format=yuv420p10le" +
            (tellsPrimaries ? "' -color_primaries bt2020 -colorspace bt2020nc"
                            : ",setparams=color_primaries=unknown:colorspace=unknown'") +
            " -c:v libx265 -x265-params log-level=none -tag:v hvc1 -color_trc " + curve + " " +
            Quoted(source));
        ASSERT_EQ(ExportJob().ExportMovie(source, output), noErr);
        EXPECT_EQ(Probe(output, "-select_streams v -show_streams").at(0).at("color_transfer"), "bt709");
        const std::string seen = readColors("-i " + Quoted(output));
        ASSERT_EQ(seen.size(), meant.size());
        for (size_t i = 0; i < seen.size(); ++i) EXPECT_NEAR(uint8_t(seen[i]), uint8_t(meant[i]), 50) << i;
    }
}

TEST(Sources, KeepsUnevenTimes) {
    ScratchFolder folder;
    const std::string source = folder / "source.mp4", output = folder / "output.mp4";
    RunFFmpeg(NumberedInputs(4, "30", "320x180") +
              " -vf \"select='lt(n,30)+not(mod(n,7))'\" -fps_mode vfr"
              " -c:v libx264 -c:a aac " +
              Quoted(source));
    ASSERT_EQ(ExportJob().ExportMovie(source, output), noErr);
    EXPECT_EQ(ReadNumbers(output), ReadNumbers(source));
    const auto given = Probe(source, "-select_streams v -show_frames"),
               made = Probe(output, "-select_streams v -show_frames");
    ASSERT_EQ(given.size(), made.size());
    for (size_t i = 0; i < given.size(); ++i) {
        EXPECT_NEAR(std::stod(made[i].at("pts_time")), std::stod(given[i].at("pts_time")), 0.002) << i;
    }
}

TEST(Sources, KeepsTheChannelsThatABroadcastGetsLater) {
    ScratchFolder folder;
    const std::string mono = folder / "mono.ts", stream = folder / "both.ts", output = folder / "output.mp4";
    const std::string coding = "-f lavfi -i color=s=320x180:d=2 -f lavfi -i \"aevalsrc='";
    for (const auto& [codec, container] :
         {std::pair("mp2", "mkv"), std::pair("aac", "mp4"), std::pair("ac3", "avi")}) {
        const std::string movie = folder / "both." + container, end = std::string("\" -c:a ") + codec + " ";
        RunFFmpeg(coding + "0.5*sin(2000*t)':s=48000:d=2" + end + Quoted(mono));
        RunFFmpeg(coding + "0|0.5*sin(2000*t)':s=48000:d=2" + end + "-output_ts_offset 2 " +
                  Quoted(folder / "stereo.ts"));
        RunCommand("cat " + Quoted(mono) + " " + Quoted(folder / "stereo.ts") + " >" + Quoted(stream));
        RunFFmpeg("-i " + Quoted(stream) + " -c copy " + Quoted(movie));
        for (const std::string& source : {mono, stream, movie}) {
            SCOPED_TRACE(codec + (" in " + source));
            ExportJob job;
            ASSERT_EQ(source == movie ? job.ExportMovie(source, output) : job.ExportFile(source, output),
                      noErr);
            const std::string channels =
                Probe(output, "-select_streams a -show_streams").at(0).at("channels");
            EXPECT_EQ(channels, source == mono ? "1" : "2");
            if (source == mono) continue;
            const auto readPeak = [&](const std::string& time, const std::string& channel) {
                const std::vector<uint8_t> samples =
                    FFmpegBytes("-ss " + time + " -t 1 -i " + Quoted(output) +
                                " -af \"pan=mono|c0=" + channel + "\" -f u8 -c:a pcm_u8");
                return std::ranges::max(samples) - 128;
            };
            EXPECT_NEAR(readPeak("0.5", "FL"), 64, 4);
            EXPECT_NEAR(readPeak("0.5", "FR"), 64, 4);
            EXPECT_NEAR(readPeak("2.5", "FL"), 0, 4);
            EXPECT_NEAR(readPeak("2.5", "FR"), 64, 4);
        }
    }
}

TEST(Sources, PassesSurroundOn) {
    ScratchFolder folder;
    const std::string source = folder / "source.mkv", output = folder / "output.m4v";
    for (const std::string start : {"0", "3"}) {
        SCOPED_TRACE("audio from " + start + " s on");
        RunFFmpeg("-f lavfi -i testsrc2=s=320x180:d=5 -itsoffset " + start +
                  " -f lavfi -i \"sine=440:d=2,aformat=channel_layouts=5.1\" -c:v libx264 -c:a ac3 "
                  "-metadata:s:a language=ger " +
                  Quoted(source));
        ExportJob job;
        job.params = GetPreset("ApTH");
        ASSERT_EQ(job.ExportMovie(source, output), noErr);
        const auto audio = Probe(output, "-select_streams a -show_streams");
        ASSERT_EQ(audio.size(), 2u);
        EXPECT_EQ(audio[0].at("codec_name"), "aac");
        EXPECT_EQ(audio[0].at("channels"), "2");
        EXPECT_EQ(audio[1].at("codec_name"), "ac3");
        EXPECT_EQ(audio[1].at("channels"), "6");
        for (const auto& track : audio) EXPECT_EQ(track.at("TAG:language"), "deu");
        EXPECT_NEAR(std::stod(audio[1].at("start_time")), std::stod(start), 0.02);
        const auto hashAudio = [](const std::string& path, const std::string& track) {
            return RunCommand("ffmpeg -v error -nostdin -i " + Quoted(path) + " -map " + track +
                              " -c copy -f md5 -");
        };
        EXPECT_EQ(hashAudio(output, "0:a:1"), hashAudio(source, "0:a:0"));
        job.params.surroundTrack = -1;
        ASSERT_EQ(job.ExportMovie(source, output), noErr);
        EXPECT_EQ(Probe(output, "-select_streams a -show_streams").size(), 1u);
    }
}

}  // namespace
