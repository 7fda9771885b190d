#include "import/SourceOpening.h"
#include "movies/player/FrameTimes.h"
#include "movies/player/MoviePlayer.h"
#include "support/NumberedClip.h"
#include "support/TurnedMovie.h"

#include <random>

namespace {

using namespace std::chrono_literals;

constexpr int64_t kFrame = kReaderTimeScale / 25;

std::unique_ptr<Movie> Open(const std::string& path) {
    std::unique_ptr<Movie> movie;
    EXPECT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
    return movie;
}

template <class Condition>
bool Eventually(Condition condition) {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    while (!condition() && std::chrono::steady_clock::now() < deadline) std::this_thread::sleep_for(10ms);
    return condition();
}

/// A player without a sound card, and what it has shown.
class Watched {
public:
    explicit Watched(const Movie& movie)
        : player((setenv("ALSA_CONFIG_PATH", "/dev/null", 1), movie), [this](const PlaybackFrame& frame) {
              const std::lock_guard lock(mutex_);
              numbers_.push_back(ReadNumber(frame.picture));
              last_ = frame;
          }) {}

    int Seek(int64_t time) {
        player.SetTime(time);
        EXPECT_TRUE(player.WaitForFrame(kPatience));
        return GetNumbers().back();
    }
    std::vector<int> GetNumbers() {
        const std::lock_guard lock(mutex_);
        return numbers_;
    }
    PlaybackFrame GetLast() {
        const std::lock_guard lock(mutex_);
        return last_;
    }

private:
    static int ReadNumber(const platform::VideoFrame& picture) {
        const uint8_t* const row = picture.planes[0] + picture.height / 2 * picture.rowBytes[0];
        int number = 0;
        for (int bit = 0; bit < kNumberBits; ++bit)
            number |= (row[picture.width * (2 * bit + 1) / (2 * kNumberBits)] > 127) << bit;
        return number;
    }

    std::mutex mutex_;
    std::vector<int> numbers_;
    PlaybackFrame last_;

public:
    MoviePlayer player;
};

TEST(MoviePlayer, APausedSeekShowsThatVeryFrame) {
    const ScratchFolder folder;
    for (const auto& [name, coding] : {std::pair("a.mp4", "-c:v libx264 -g 30 -bf 3 -an"),
                                       {"a.mkv", "-c:v libx264 -g 30 -bf 3 -flags +ildct -an"},
                                       {"a.avi", "-c:v mpeg4 -g 30 -c:a pcm_s16le"},
                                       {"a.wmv", "-c:v wmv2 -g 30 -an"}}) {
        SCOPED_TRACE(name);
        Watched watched(*Open(MakeNumberedClip(folder / name, coding, 4, "25", "160x96")));
        for (const int number : {2, 0, 29, 50, 51, 52, 49, 60, 0, 99, 29, 30, 31, 7})
            EXPECT_EQ(watched.Seek(number * kFrame + (number % 2 ? kFrame / 2 : 0)), number);
        EXPECT_EQ(watched.Seek(4 * kReaderTimeScale), 99);
    }
}

/// Their pictures have times that rise in the order of decoding.
TEST(MoviePlayer, FilmsCopiedOutOfAVIFilesShowThatVeryFrameToo) {
    const ScratchFolder folder;
    const std::string source =
        MakeNumberedClip(folder / "a.avi", "-c:v libx264 -g 30 -bf 3 -an", 4, "25", "160x96");
    for (const auto& [name, start] : {std::pair("a.mp4", kFrame), {"a.nut", 0}}) {
        SCOPED_TRACE(name);
        RunFFmpeg("-fflags +genpts -i " + source + " -c copy " + folder / name);
        Watched watched(*Open(folder / name));
        for (const int number : {29, 2, 0, 50, 51, 49, 31, 7})
            EXPECT_EQ(watched.Seek(start + number * kFrame), number);
    }
}

TEST(MoviePlayer, ShowsNothingBeforeItIsTold) {
    const ScratchFolder folder;
    const auto movie = Open(MakeNumberedClip(folder / "a.mp4", "-c:v libx264 -an", 1, "25", "160x96"));
    Watched sought(*movie), played(*movie);
    EXPECT_FALSE(sought.player.WaitForFrame(200ms));
    sought.Seek(10 * kFrame);
    EXPECT_EQ(sought.GetNumbers(), std::vector{10});
    played.player.SetPaused(false);
    EXPECT_TRUE(Eventually([&] { return !played.GetNumbers().empty(); }));
}

TEST(PlaybackReader, ASeekGoesStraightIntoTheTrackInWhichFramesGoOn) {
    const ScratchFolder folder;
    const std::string clip = MakeNumberedClip(folder / "a.mov", "-c:v libx264 -an", 1, "25", "160x96");
    RunFFmpeg("-i " + clip + " -itsoffset 1 -i " + clip + " -map 0 -map 1 -c copy " + folder / "b.mov");
    PlaybackReader reader(*Open(folder / "b.mov"));
    reader.Seek(35 * kFrame);
    PlaybackReader::Batch batch;
    while ((batch = reader.Read()).frames.empty()) ASSERT_FALSE(batch.isLast);
    EXPECT_EQ(batch.frames[0].time, 35 * kFrame);
}

TEST(PlaybackReader, FramesHaveTheShapeThatOnlyTheirCodecTells) {
    const ScratchFolder folder;
    PlaybackReader reader(*Open(MakeNumberedClip(
        folder / "a.avi", "-vf setsar=0 -c:v libx264 -x264-params sar=2/1 -an", 0.2, "25", "160x96")));
    reader.Seek(0);
    PlaybackReader::Batch batch;
    while ((batch = reader.Read()).frames.empty()) ASSERT_FALSE(batch.isLast);
    EXPECT_DOUBLE_EQ(batch.frames[0].ratio, 96 / 320.0);
}

TEST(MoviePlayer, OvertakenSeeksAreDropped) {
    const ScratchFolder folder;
    Watched watched(
        *Open(MakeNumberedClip(folder / "a.mp4", "-c:v libx264 -g 100 -c:a aac", 4, "25", "160x96")));
    for (int number = 99; number > 10; --number) watched.player.SetTime(number * kFrame);
    EXPECT_EQ(watched.Seek(10 * kFrame), 10);
    EXPECT_LT(watched.GetNumbers().size(), 45u);
}

TEST(MoviePlayer, PlaysInOrderAtItsSpeedAndStopsAtTheEnd) {
    const ScratchFolder folder;
    for (const char* audio : {"-c:a aac", "-an"}) {
        Watched watched(*Open(MakeNumberedClip(folder / "a.mp4", audio, 2, "25", "160x96")));
        EXPECT_EQ(watched.Seek(20 * kFrame), 20);
        const auto start = std::chrono::steady_clock::now();
        watched.player.SetPaused(false);
        ASSERT_TRUE(Eventually([&] { return watched.player.IsPaused(); }));
        EXPECT_GE(std::chrono::steady_clock::now() - start, 1150ms);
        const std::vector<int> numbers = watched.GetNumbers();
        EXPECT_EQ(std::ranges::adjacent_find(numbers, std::greater_equal()), numbers.end());
        EXPECT_EQ(numbers.back(), 49);
        EXPECT_NEAR(double(watched.player.GetTime()) / kReaderTimeScale, 2, 0.03);
    }
}

TEST(MoviePlayer, APauseInAudioBehindTheLastFrameStaysWhereItIs) {
    const ScratchFolder folder;
    RunFFmpeg(NumberedInputs(1, "25", "160x96") + " -f lavfi -i sine=d=30 -map 0 -map 2 -c:a pcm_s16le " +
              Quoted(folder / "a.mov"));
    Watched watched(*Open(folder / "a.mov"));
    EXPECT_EQ(watched.Seek(10 * kReaderTimeScale), 24);
    watched.player.SetPaused(false);
    ASSERT_TRUE(Eventually([&] { return watched.player.GetTime() > 10 * kReaderTimeScale + kFrame; }));
    watched.player.SetPaused(true);
    EXPECT_GT(watched.player.GetTime(), 10 * kReaderTimeScale);
}

TEST(PlaybackReader, ASeekReadsNoAudioBeforeItsFrameHoweverLongThatStands) {
    const ScratchFolder folder;
    const struct {
        const char *name, *rate, *coding;
        double videoSeconds, frameStart;
    } cases[] = {{"tail.mov", "25", "-c:a aac", 1, 0.96},
                 {"slides.mp4", "1/40", "-c:a aac", 120, 40},
                 {"tail.wmv", "25", "-c:v wmv2 -c:a wmav2", 1, 0.96}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        RunFFmpeg(NumberedInputs(test.videoSeconds, test.rate, "160x96") +
                  " -f lavfi -i sine=d=120:r=8000 -map 0 -map 2 " + test.coding + " " +
                  Quoted(folder / test.name));
        PlaybackReader reader(*Open(folder / test.name));
        reader.Seek(50 * kReaderTimeScale);
        PlaybackReader::Batch batch;
        while ((batch = reader.Read()).frames.empty()) ASSERT_TRUE(batch.samples.empty() && !batch.isLast);
        EXPECT_NEAR(double(batch.frames[0].time) / kReaderTimeScale, test.frameStart, 0.1);

        size_t samples = 0;
        while ((batch = reader.Read()).time < 52 * kReaderTimeScale && !batch.isLast)
            samples += batch.samples.size();
        EXPECT_NEAR(double(samples) / PlaybackReader::kChannels / PlaybackReader::kSampleRate, 2, 0.2);
    }
}

TEST(MoviePlayer, ShowsRotatedMoviesUprightAndSubtitlesThatAreSwitchedOn) {
    const ScratchFolder folder;
    std::ofstream(folder / "turned.srt") << "1\n00:00:01,000 --> 00:00:02,000\nHello\n";
    TurnMovie(MakeClip(folder / "turned.mp4", "-an", 3), 90);
    const auto movie = Open(folder / "turned.mp4");
    Watched watched(*movie);
    watched.Seek(35 * kFrame);
    EXPECT_EQ(watched.GetLast().picture.width, 240);
    EXPECT_FALSE(watched.GetLast().subtitle);

    movie->GetTrack(1).SetEnabled(true);
    watched.player.SetMovie(*movie);
    ASSERT_TRUE(watched.player.WaitForFrame(kPatience));
    EXPECT_EQ(watched.GetLast().time, 35 * kFrame);
    EXPECT_TRUE(watched.GetLast().subtitle);
    watched.Seek(51 * kFrame);
    EXPECT_FALSE(watched.GetLast().subtitle);
}

TEST(MoviePlayer, ASeekShowsTheCaptionThatWasBuiltUpBeforeIt) {
    const ScratchFolder folder;
    std::ofstream(folder / "a.scc") << "Scenarist_SCC V1.0\n\n00:00:00:05\t9420 9420 9470 9470 c8e9\n\n"
                                       "00:00:01:00\t942f 942f\n\n00:00:02:00\t942c 942c\n";
    const auto movie = Open(MakeClip(folder / "a.mp4", "-an", 3));
    movie->GetTrack(1).SetEnabled(true);
    Watched watched(*movie);
    for (const auto& [frame, isShown] : {std::pair(65, false), {40, true}, {15, false}}) {
        watched.Seek(frame * kFrame);
        EXPECT_EQ(watched.GetLast().subtitle != nullptr, isShown) << frame;
    }
}

TEST(MoviePlayer, SurvivesAnyOrderOfCallsAndASourceThatVanishes) {
    const ScratchFolder folder;
    const auto movie =
        Open(MakeNumberedClip(folder / "a.mp4", "-c:v libx264 -g 12 -c:a aac", 4, "25", "160x96"));
    Watched watched(*movie);
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        const int number = int(random() % 100), action = int(random() % 8);
        if (action < 3) watched.player.SetPaused(action == 0);
        if (action == 3) watched.player.SetMovie(*movie);
        if (action == 4) watched.player.SetTime(number * kFrame);
        if (action == 5) std::this_thread::sleep_for(30ms);
        if (action != 6) continue;
        watched.player.SetPaused(true);
        ASSERT_EQ(watched.Seek(number * kFrame), number);
    }
    std::filesystem::remove(folder / "a.mp4");
    watched.player.SetMovie(*movie);
    watched.player.SetPaused(false);
    EXPECT_TRUE(
        Eventually([&] { return watched.player.GetStatus() == kErrNotFound && watched.player.IsPaused(); }));
}

TEST(MoviePlayer, TellsWhenItStopsLongBeforeTheEnd) {
    const ScratchFolder folder;
    const std::string path = MakeNumberedClip(
        folder / "a.mp4", "-c:v libx264 -g 25 -c:a aac -movflags +faststart", 4, "25", "160x96");
    for (const OSStatus expected : {OSStatus(noErr), OSStatus(kErrNoUsableStream)}) {
        const auto movie = Open(path);
        Watched watched(*movie);
        watched.Seek(expected ? 0 : 75 * kFrame);
        watched.player.SetPaused(false);
        EXPECT_TRUE(Eventually([&] { return watched.player.IsPaused(); }));
        EXPECT_EQ(watched.player.GetStatus(), expected);

        std::vector<uint8_t> bytes = ReadWholeFile(path);  // as a download that broke off leaves it
        std::fill(bytes.begin() + std::ssize(bytes) / 2, bytes.end(), 0);
        WriteWholeFile(path, bytes);
    }
}

TEST(FrameTimes, AreThoseThatFFprobeFinds) {
    const ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "uneven.mp4", "-vf \"select='lt(mod(n,10),4)'\" -fps_mode vfr -bf 2 -an");
    const auto movie = Open(path);
    for (const ProbeRow& frame : Probe(path, "-show_frames")) {
        const int64_t start = std::llround(std::stod(frame.at("pts_time")) * 25) * kFrame;
        EXPECT_EQ(FindFrameStart(movie->GetTrack(0), start + kFrame - 1), start);
    }
}

}  // namespace
