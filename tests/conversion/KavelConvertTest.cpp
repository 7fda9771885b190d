// The program as a person runs it.
#include "core/SystemInfo.h"
#include "support/Tools.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <string_view>
#include <thread>

namespace {

struct Outcome {
    int status;
    std::string output, errors;
};

Outcome Convert(const ScratchFolder& folder, const std::string& arguments) {
    const std::string program =
        CBundle::GetMain()->GetFolder().GetPOSIXPath() + "/Contents/Linux/kavel-convert";
    const std::string command =
        "cd " + Quoted(folder.GetPath().string()) + " && " + Quoted(program) + " " + arguments;
    const int status =
        std::system(("( " + command + " ) >" + (folder / "stdout") + " 2>" + (folder / "stderr")).c_str());
    const auto read = [&](const char* name) {
        const std::vector<uint8_t> bytes = ReadWholeFile(folder / name);
        return std::string(bytes.begin(), bytes.end());
    };
    return {WEXITSTATUS(status), read("stdout"), read("stderr")};
}

double Duration(const std::string& file) {
    return std::stod(
        RunCommand("ffprobe -v error -show_entries format=duration -of csv=p=0 " + Quoted(file)));
}

}  // namespace

TEST(KavelConvert, ConvertsWhatItCanAndSaysWhatItCant) {
    const ScratchFolder folder;
    MakeClip(folder / "film one.mkv", "-c:v libx264 -c:a aac", 2);
    MakeClip(folder / "clip.mpg", "-c:v mpeg2video -c:a mp2", 2);
    WriteWholeFile(folder / "broken.mp4", std::vector<uint8_t>(5000, 7));
    std::filesystem::create_directory(folder / "out");
    const Outcome outcome = Convert(folder, "--to out 'film one.mkv' broken.mp4 clip.mpg missing.mov");
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(outcome.output, (folder / "out/film one.mp4") + "\n" + (folder / "out/clip.mp4") + "\n");
    EXPECT_NE(outcome.errors.find("broken.mp4"), std::string::npos) << outcome.errors;
    EXPECT_NE(outcome.errors.find("missing.mov"), std::string::npos) << outcome.errors;
    for (const char* name : {"out/film one.mp4", "out/clip.mp4"}) {
        EXPECT_NEAR(Duration(folder / name), 2, 0.1);
        EXPECT_EQ(Probe(folder / name, "-select_streams v:0 -show_streams")[0].at("codec_name"), "h264");
        EXPECT_EQ(Probe(folder / name, "-select_streams a:0 -show_streams")[0].at("codec_name"), "aac");
    }
}

TEST(KavelConvert, LeavesOutAudioThatNobodyDecodes) {
    const ScratchFolder folder;
    MakeClip(folder / "film.mkv", "-c:v libx264 -c:a tta", 1);
    const Outcome outcome = Convert(folder, "film.mkv");
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_NE(outcome.errors.find("without that sound"), std::string::npos) << outcome.errors;
    EXPECT_NEAR(Duration(folder / "film.mp4"), 1, 0.1);
    EXPECT_TRUE(Probe(folder / "film.mp4", "-select_streams a -show_streams").empty());
}

TEST(KavelConvert, CutsJoinsAndChoosesTracks) {
    const ScratchFolder folder;
    RunFFmpeg(
        "-f lavfi -i testsrc2=size=320x240:rate=25:duration=4 -f lavfi -i sine=frequency=440:duration=4 "
        "-f lavfi -i sine=frequency=2000:duration=4 -map 0 -map 1 -map 2 -metadata:s:a:0 language=eng "
        "-metadata:s:a:1 language=ger -c:v libx264 -g 25 -c:a aac " +
        (folder / "two.mkv"));
    const Outcome info = Convert(folder, "--info two.mkv");
    EXPECT_EQ(info.status, 0);
    EXPECT_NE(info.output.find("audio 2: German"), std::string::npos) << info.output;

    const Outcome cut = Convert(folder, "--encoder QT --audio de --cut 0:01-2.5 two.mkv");
    ASSERT_EQ(cut.status, 0) << cut.errors;
    const std::vector<uint8_t> file = ReadWholeFile(folder / "two.mp4");
    constexpr std::string_view kFast = "subme=2";  // the encoder notes its settings in the movie
    EXPECT_FALSE(std::ranges::search(file, kFast).empty()) << "the thorough encoder was at work";
    EXPECT_NEAR(Duration(folder / "two.mp4"), 2.5, 0.06);
    // The German track is the high tone: nothing is left of it below 1 kHz.
    const std::string volume =
        RunCommand("ffmpeg -hide_banner -i " + (folder / "two.mp4") +
                   " -af highpass=f=1500,volumedetect -vn -f null - 2>&1 | grep max_volume");
    EXPECT_GT(std::stod(volume.substr(volume.find("max_volume:") + 11)), -30) << volume;

    MakeClip(folder / "second.mpg", "-c:v mpeg2video -c:a mp2", 2, "640x360");
    const Outcome joined = Convert(folder, "--join --to . two.mkv second.mpg");
    ASSERT_EQ(joined.status, 0) << joined.errors;
    EXPECT_EQ(joined.output, (folder / "two[1].mp4") + "\n");
    EXPECT_NEAR(Duration(folder / "two[1].mp4"), 6, 0.1);
    const Outcome incomplete = Convert(folder, "--join two.mkv missing.mpg");
    EXPECT_EQ(incomplete.status, 1);
    EXPECT_EQ(incomplete.output, "") << "a film without one of its parts";
}

TEST(KavelConvert, TwoAtOnceKeepBothResults) {
    const ScratchFolder one, two, results;
    MakeClip(one / "film.mp4", "-c:v libx264", 3);
    MakeClip(two / "film.mp4", "-c:v libx264", 6);
    const std::string arguments = "--to " + results.GetPath().string() + " film.mp4";
    std::thread other([&] { EXPECT_EQ(Convert(one, arguments).status, 0); });
    EXPECT_EQ(Convert(two, arguments).status, 0);
    other.join();
    EXPECT_NEAR(Duration(results / "film.mp4") + Duration(results / "film[1].mp4"), 9, 0.1);
}

TEST(KavelConvert, TakesTheTitlesOfADiscFolder) {
    const ScratchFolder folder;
    std::filesystem::create_directories(folder / "Holiday/VIDEO_TS");
    std::filesystem::create_directories(folder / "Empty/VIDEO_TS");
    const std::string coding = "-c:v mpeg2video -c:a ac3 -f vob";
    MakeClip(folder / "Holiday/VIDEO_TS/VTS_01_1.VOB", coding, 4);
    const Outcome shortOnly = Convert(folder, "Holiday");
    EXPECT_EQ(shortOnly.output, (folder / "Holiday #1.mp4") + "\n") << shortOnly.errors;
    MakeClip(folder / "Holiday/VIDEO_TS/VTS_02_1.VOB", coding, 61, "160x128");
    const Outcome withFilm = Convert(folder, "--info Holiday");
    EXPECT_EQ(withFilm.output.find("VTS_01_1"), std::string::npos);
    EXPECT_NE(withFilm.output.find("VTS_02_1"), std::string::npos);
    EXPECT_EQ(Convert(folder, "--info Empty").status, 1);
}

TEST(KavelConvert, WrongUsageSaysWhatIsWrong) {
    const ScratchFolder folder;
    for (const char* arguments :
         {"", "--nonsense a.mp4", "--to nowhere a.mp4", "--cut 5 a.mp4", "--cut 5-2 a.mp4",
          "--preset Nothing a.mp4", "--encoder X a.mp4", "--audio"}) {
        const Outcome outcome = Convert(folder, arguments);
        EXPECT_EQ(outcome.status, 2) << arguments;
        EXPECT_NE(outcome.errors, "") << arguments;
    }
}

TEST(KavelConvert, AnInterruptLeavesNothingBehind) {
    const ScratchFolder folder;
    MakeClip(folder / "long.mp4", "-c:v libx264 -preset ultrafast -c:a aac", 60, "1280x720");
    std::filesystem::create_directory(folder / "out");
    const auto started = std::chrono::steady_clock::now();
    const Outcome outcome = Convert(folder, "--to out long.mp4 & sleep 1.5; kill -INT $!; wait $!");
    EXPECT_EQ(outcome.status, 1);
    EXPECT_LT(std::chrono::steady_clock::now() - started, std::chrono::seconds(10));
    EXPECT_TRUE(std::filesystem::is_empty(folder / "out"));
}
