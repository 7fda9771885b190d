// Conversions judged by foreign tools: the right pictures at the right time, in step with the audio.
#include "encoder/ExportJob.h"
#include "encoder/presets/BitRates.h"
#include "import/MovieInspection.h"
#include "media/BasicMovieInfo.h"
#include "media/mp4/MP4MetadataAtom.h"
#include "support/NumberedClip.h"
#include "support/OwnAudioDecoders.h"

#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <csignal>
#include <thread>

namespace {

TEST(Export, KeepsEveryPictureAndTheAudioInStep) {
    struct Case {
        const char* name;
        const char* coding;
        const char* rate;
        double audioDelay = 0;  // that the encoder makes and the file doesn't tell
    };
    const Case cases[] = {
        {"a.mp4", "-c:v libx264 -bf 3 -c:a aac", "30000/1001"},
        {"b.mkv", "-c:v libx264 -c:a ac3", "24000/1001"},
        {"c.mov", "-c:v mjpeg -q:v 3 -pix_fmt yuvj420p -c:a pcm_s16le", "25"},
        {"d.avi", "-c:v mpeg4 -bf 2 -q:v 3 -c:a libmp3lame", "25", 0.023},
        {"e.mp4", "-c:v libx264 -c:a aac", "50"},
        {"f.mkv", "-c:v libx264 -preset ultrafast -c:a aac", "30"},
        {"g.webm", "-c:v libvpx -deadline realtime -cpu-used 8 -b:v 1M -c:a libvorbis", "30"},
        {"h.flv", "-c:v libx264 -bf 2 -ar 44100 -c:a aac", "25"},
    };
    ScratchFolder folder;
    for (const Case& c : cases) {
        const std::string source = MakeNumberedClip(folder / c.name, c.coding, 3, c.rate, "320x180");
        const std::string output = folder / "output.mp4";
        ASSERT_EQ(ExportJob().ExportMovie(source, output), noErr) << c.name;
        EXPECT_EQ(ReadNumbers(output), Count(0, int(ReadNumbers(source).size()))) << c.name;
        ExpectBeeps(output, {c.audioDelay, 1 + c.audioDelay, 2 + c.audioDelay});

        const ProbeRow picture = Probe(output, "-select_streams v -show_streams").at(0);
        EXPECT_EQ(picture.at("avg_frame_rate"), c.rate + std::string(std::strchr(c.rate, '/') ? "" : "/1"))
            << c.name;
        EXPECT_EQ(picture.at("start_time"), "0.000000") << c.name;
    }
}

TEST(Export, LoudAndDamagedAudioStaysInsideWhatPlayersPlay) {
    ScratchFolder folder;
    // Six loud channels, and one sample that is no number.
    const std::string tone = "0.9*sin(2*PI*440*t)", source = folder / "loud.mov";
    RunFFmpeg("-f lavfi -i testsrc2=size=160x120:duration=2 -f lavfi -i \"aevalsrc='if(eq(n,50000),0/0," +
              tone + ")|" + tone + "|" + tone + "|0|" + tone + "|" + tone +
              "':c=5.1:s=48000:d=2\" -c:v mjpeg -c:a pcm_f32le " + source);
    const std::string output = folder / "output.mp4";
    ASSERT_EQ(ExportJob().ExportMovie(source, output), noErr);
    const std::string levels =
        RunCommand("ffmpeg -hide_banner -i " + output +
                   " -map 0:a -af astats -f null - 2>&1 | grep 'Peak level' | tail -1");
    const double peak = std::stod(levels.substr(levels.find("dB:") + 3));
    EXPECT_LT(peak, 2) << "mixed down, the channels reach 7 dB";
    EXPECT_GT(peak, -1.5);
}

TEST(Export, KeepsTheTexturesOfStereo) {
    const ScratchFolder folder;
    const std::string source = folder / "noise.mov", output = folder / "output.mp4";
    RunFFmpeg(
        "-f lavfi -i testsrc2=size=160x120:duration=2 -f lavfi -i \"anoisesrc=c=pink:a=0.4:r=48000:seed=1[a];"
        "anoisesrc=c=pink:a=0.4:r=48000:seed=2,[a]amerge\" -t 2 -c:v mjpeg -c:a pcm_s16le " +
        source);
    ASSERT_EQ(ExportJob().ExportMovie(source, output), noErr);
    const std::string band = "highpass=f=4000,highpass=f=4000,lowpass=f=14000,aformat=fltp";
    const std::string ratios =
        RunCommand("ffmpeg -hide_banner -nostdin -i " + source + " -i " + output + " -lavfi '[0:a]" + band +
                   "[a];[1:a]" + band + "[b];[a][b]asdr' -f null - 2>&1 | grep SDR");
    // Made up or merged it's 2.5 dB, else 11. Older filters state both twice as high.
    for (const std::string channel : {"ch0: ", "ch1: "})
        EXPECT_GT(std::stod(ratios.substr(ratios.find(channel) + 5)), 8) << "made up or merged";
}

TEST(Export, ShowsEveryKindOfPictureInItsShape) {
    struct Case {
        const char* what;
        const char* coding;
        const char* size;
        const char (&preset)[5];
        int width, height;
    };
    const Case cases[] = {
        {"anamorphic", "-vf setsar=64/45 -c:v mpeg2video -q:v 2", "720x576", "H180", 1024, 576},
        {"interlaced", "-vf setsar=16/15,setfield=tff -c:v mpeg2video -q:v 2 -flags +ilme+ildct", "720x576",
         "H180", 768, 576},
        {"scaled down", "-c:v libx264", "1280x720", "iPhn", 480, 270},
        {"ten bits", "-c:v libx264 -pix_fmt yuv422p10le", "640x360", "H180", 640, 360},
    };
    ScratchFolder folder;
    for (const Case& c : cases) {
        const std::string source = MakeNumberedClip(folder / "source.mov", c.coding, 1, "25", c.size);
        const std::string output = folder / "output.mp4";
        ExportJob job;
        job.params = GetPreset(c.preset);
        ASSERT_EQ(job.ExportMovie(source, output), noErr) << c.what;
        const ProbeRow picture = Probe(output, "-select_streams v -show_streams").at(0);
        EXPECT_EQ(picture.at("width"), std::to_string(c.width)) << c.what;
        EXPECT_EQ(picture.at("height"), std::to_string(c.height)) << c.what;
        EXPECT_EQ(picture.at("sample_aspect_ratio"), "1:1") << c.what;
        EXPECT_EQ(picture.at("field_order"), "progressive") << c.what;
        EXPECT_EQ(picture.at("pix_fmt"), "yuv420p") << c.what;
        EXPECT_EQ(ReadNumbers(output), Count(0, 25)) << c.what;
    }
}

TEST(Export, StopsAndCancels) {
    ScratchFolder folder;
    const std::string source = MakeNumberedClip(folder / "source.mp4", "-c:v libx264 -c:a aac", 20);
    const std::string output = folder / "output.mp4";
    const std::vector<uint8_t> older = {1, 2, 3};
    WriteWholeFile(output, older);

    using Clock = std::chrono::steady_clock;
    Clock::time_point asked;
    ExportJob job;
    job.progress = [&](int16_t, double done) -> OSErr {
        if (done < 0.2) return noErr;
        if (asked == Clock::time_point()) asked = Clock::now();
        return kErrCancelled;
    };
    const Clock::time_point start = Clock::now();
    EXPECT_EQ(job.ExportMovie(source, output), kErrCancelled);
    EXPECT_LT(Clock::now() - asked, 2 * (asked - start)) << "the rest would have taken four times as long";
    EXPECT_EQ(ReadWholeFile(output), older) << "what was there before";
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.GetPath()), {}), 2)
        << "a partial file";

    job.progress = [&](int16_t, double done) -> OSErr { return done < 0.2 ? noErr : kErrEndOfFile; };
    EXPECT_EQ(job.ExportMovie(source, output), kErrEndOfFile);
    const std::vector<int> numbers = ReadNumbers(output);
    EXPECT_GE(numbers.size(), 100u);
    EXPECT_LT(numbers.size(), 400u);
    EXPECT_EQ(numbers, Count(0, int(numbers.size())));
    EXPECT_NEAR(double(ReadBeeps(output).size()), double(numbers.size()) / 25, 1.5);
}

TEST(Export, ReportsHowFarItIsAndShowsPictures) {
    ScratchFolder folder;
    const std::string source = MakeNumberedClip(folder / "source.mp4", "-c:v libx264 -c:a aac", 4);
    std::vector<int16_t> messages;
    std::vector<double> steps;
    ExportJob job;
    job.progress = [&](int16_t message, double done) -> OSErr {
        if (messages.empty() || messages.back() != message) messages.push_back(message);
        steps.push_back(done);
        return noErr;
    };
    struct Seen {
        int32_t pictures = 0, frames = 0;
        bool isBlackAndWhite = true;
    } seen;
    job.previewProc = {
        [](const void* picture, OSType format, int32_t width, int32_t height, int32_t rowBytes,
           double pixelRatio, void* refCon, int32_t, int32_t frames) {
            Seen& seen = *static_cast<Seen*>(refCon);
            EXPECT_EQ(frames, ++seen.frames);
            if (!picture) return;
            ++seen.pictures;
            EXPECT_EQ(format, 32u);
            EXPECT_EQ(pixelRatio, 1.0);
            EXPECT_NEAR(double(width) / height, 16 / 9., 0.02);
            const auto* pixel = static_cast<const uint8_t*>(picture) + rowBytes * (height / 2) + 4 * 8;
            seen.isBlackAndWhite &= std::abs(pixel[1] - pixel[2]) < 8 && std::abs(pixel[2] - pixel[3]) < 8;
        },
        &seen};
    ASSERT_EQ(job.ExportMovie(source, folder / "output.mp4"), noErr);
    EXPECT_EQ(messages,
              (std::vector<int16_t>{movieProgressOpen, movieProgressUpdatePercent, movieProgressClose}));
    EXPECT_TRUE(std::ranges::is_sorted(steps));
    EXPECT_EQ(steps.front(), 0);
    EXPECT_EQ(steps.back(), 1);
    EXPECT_GE(steps.size(), 100u) << "at least one for every picture";
    EXPECT_EQ(seen.frames, 100);
    EXPECT_GE(seen.pictures, 1);
    EXPECT_TRUE(seen.isBlackAndWhite);
}

TEST(Export, CarriesMetadata) {
    ScratchFolder folder;
    const std::string source = MakeNumberedClip(folder / "source.mp4", "-c:v libx264 -c:a aac", 1);
    const std::string cover = folder / "cover.png";
    RunFFmpeg("-f lavfi -i color=red:size=600x600 -frames:v 1 " + Quoted(cover));

    MP4MetadataAtom atom;
    atom.SetMediaKind(10);
    atom.SetStringTag("\251nam", "Überraschung 東京");
    atom.SetTVShow("The Show");
    atom.SetEpisodeNumber(7);
    atom.SetCoverArt(ReadWholeFile(cover));
    atom.SetRating("us-tv|TV-PG|400|");
    ExportJob job;
    job.metadata.assign(atom.GetAtom().begin(), atom.GetAtom().end());
    const std::string output = folder / "output.m4v";
    ASSERT_EQ(job.ExportMovie(source, output), noErr);
    const std::string tags = RunCommand(
        std::string(kPython) + " -c " +
        Quoted("import sys, mutagen.mp4; t = mutagen.mp4.MP4(sys.argv[1]).tags; "
               "print(t['\\xa9nam'][0], t['tvsh'][0], t['tves'][0], t['stik'][0], len(t['covr'][0]), "
               "t['----:com.apple.iTunes:iTunEXTC'][0].decode(), sep='/')") +
        " " + Quoted(output));
    EXPECT_EQ(tags, "Überraschung 東京/The Show/7/10/" + std::to_string(std::filesystem::file_size(cover)) +
                        "/us-tv|TV-PG|400|\n");
    EXPECT_EQ(Probe(output, "-show_format").at(0).at("TAG:title"), "Überraschung 東京");

    // Without an atom the item's name is the title.
    ASSERT_EQ(ExportJob().ExportMovie(source, output), noErr);
    EXPECT_EQ(Probe(output, "-show_format").at(0).at("TAG:title"), "Clip");
}

TEST(Export, LeavesNoBrokenFile) {
    ScratchFolder folder;
    const std::string source = MakeNumberedClip(folder / "source.mp4", "-c:v libx264 -c:a aac", 4);
    const auto countFiles = [&] {
        return std::distance(std::filesystem::directory_iterator(folder.GetPath()), {});
    };

    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    getrlimit(RLIMIT_FSIZE, &before);
    rlimit small = before;
    small.rlim_cur = 10'000;
    setrlimit(RLIMIT_FSIZE, &small);
    const OSStatus limited = ExportJob().ExportMovie(source, folder / "output.mp4");
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(limited, kErrFileTooLarge);
    EXPECT_EQ(countFiles(), 1);

    EXPECT_EQ(ExportJob().ExportFile(folder / "missing.mpg", folder / "output.mp4"), kErrNotFound);
    EXPECT_EQ(ExportJob().ExportMovie(source, folder / "no folder/output.mp4"), kErrNotFound);
    WriteWholeFile(folder / "noise", std::vector<uint8_t>(100'000, 0x5A));
    EXPECT_NE(ExportJob().ExportFile(folder / "noise", folder / "output.mp4"), noErr);
    EXPECT_EQ(countFiles(), 2);
}

TEST(Export, HonoursTheEstimate) {
    ScratchFolder folder;
    const std::string source = folder / "busy.mp4", output = folder / "output.mp4";
    RunFFmpeg(
        "-f lavfi -i \"testsrc2=s=320x240:r=10:d=90,noise=alls=40:allf=t\" -f lavfi -i anoisesrc=d=90"
        " -c:v mpeg4 -q:v 4 -c:a aac " +
        Quoted(source));
    BasicMovieInfo info;
    ASSERT_EQ(InspectMovie(*OpenMovie(source), info, true), noErr);
    ExportJob job;
    job.params = GetPreset("IpdS");
    ASSERT_EQ(job.ExportMovie(source, output), noErr);
    const double estimated = EstimateBitRate(job.params, info) * info.duration / 8;
    EXPECT_NEAR(double(std::filesystem::file_size(output)) / estimated, 1, 0.1);
}

TEST(Export, RunsSeveralAtOnce) {
    ScratchFolder folder;
    const std::string source =
        MakeNumberedClip(folder / "source.mp4", "-c:v libx264 -c:a aac", 2, "25", "320x180");
    std::vector<std::thread> threads;
    std::array<OSStatus, 4> results;
    for (size_t i = 0; i < results.size(); ++i) {
        threads.emplace_back(
            [&, i] { results[i] = ExportJob().ExportMovie(source, folder / std::to_string(i) + ".mp4"); });
    }
    for (std::thread& thread : threads) thread.join();
    for (size_t i = 0; i < results.size(); ++i) {
        EXPECT_EQ(results[i], noErr);
        EXPECT_EQ(ReadNumbers(folder / std::to_string(i) + ".mp4"), Count(0, 50));
    }
}

TEST(Export, PutsAThumbnailBesideFilmsForPortables) {
    ScratchFolder folder;
    const std::string source = MakeNumberedClip(folder / "source.mp4", "-c:v libx264", 1);
    ExportJob job;
    job.params = GetPreset("PspH");
    ASSERT_EQ(job.ExportMovie(source, folder / "film.mp4"), noErr);
    const ProbeRow picture = Probe(folder / "film.jpg", "-show_streams").at(0);
    EXPECT_EQ(picture.at("width") + "x" + picture.at("height"), "160x120");

    // A picture of the person's own stays.
    WriteWholeFile(folder / "film.jpg", {1, 2, 3});
    ASSERT_EQ(job.ExportMovie(source, folder / "film.mp4"), noErr);
    EXPECT_EQ(ReadWholeFile(folder / "film.jpg").size(), 3u);
}

}  // namespace
