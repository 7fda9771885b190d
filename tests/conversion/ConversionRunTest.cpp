#include "conversion/items/SourceAdder.h"
#include "conversion/run/ConversionRun.h"
#include "conversion/run/RoomCheck.h"
#include "core/AppPreferences.h"
#include "core/ByteWriter.h"
#include "core/Texts.h"
#include "platform/base/FileCalls.h"
#include "platform/base/Files.h"
#include "platform/base/MainLoop.h"
#include "support/FaultyDisk.h"
#include "support/OwnAudioDecoders.h"
#include "support/Servers.h"
#include "support/Tools.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/inotify.h>

using testing::ElementsAre;

namespace {

/// Notes what the run says.
struct Client : ConversionRunClient {
    std::vector<std::string> messages;
    std::vector<std::string> outputs;
    std::optional<OSStatus> ended;
    std::vector<bool> areRowsDone;
    bool goesOn = false;
    int questions = 0, runEnds = 0;
    std::string lastReported;                    // the file
    std::function<void()> whileWaiting = [] {};  // for a disk
    std::function<void(const ConversionProgress&)> progressChanged = [](const auto&) {};

    void Report(const ConversionReport& report) override {
        lastReported = report.file.GetNameBytes();
        Note(report.text.message + report.text.explanation);
    }
    bool AskWhetherToGoOn(const TCFString& message, const TCFString&) override {
        ++questions;
        Note(message);
        return goesOn;
    }
    void ProgressChanged(const ConversionProgress& progress) override { progressChanged(progress); }
    void JobEnded(size_t, const TFSSpec& output, OSStatus status) override {
        if (status == noErr) outputs.push_back(output.GetNameBytes());
    }
    void WaitingForDisk(const TCFString&) override { whileWaiting(); }
    void RunEnded(OSStatus status, const std::vector<bool>& areDone) override {
        ended = status, areRowsDone = areDone, ++runEnds;
    }

private:
    void Note(const TCFString& message) {
        messages.push_back(message.GetUTF8CString());
        for (int i = 0; i < 5; ++i) platform::RunMainLoopSlice(0.02);  // as a modal alert does
    }
};

class ConversionRunTest : public testing::Test {
protected:
    ConversionRunTest() {
        MakeClip(folder / "a.mp4", "-c:v libx264 -c:a aac", 1);
        for (const char* name : {"b.mp4", "c.mp4"}) std::filesystem::copy(folder / "a.mp4", folder / name);
        std::filesystem::create_directory(folder / "out");
        const std::vector<TFSSpec> files = {TFSSpec(folder / "a.mp4"), TFSSpec(folder / "b.mp4"),
                                            TFSSpec(folder / "c.mp4")};
        EXPECT_EQ(SourceAdder().AddFiles(files, rows), noErr);
        EXPECT_EQ(rows.size(), 3u);
        for (auto& row : rows) row->GetAsset(0)->SetOutputSpec(TFSSpec(folder / "out"));
        // Instead of encoding: the job ends at once with the next of these.
        world.startJob = [this](KavelEncoderJob job) {
            job.progressProc(nullptr, movieProgressUpdatePercent, 0, kMovieProgressDone / 2,
                             job.progressRefCon);
            const OSStatus result = results.empty() ? noErr : results.front();
            if (!results.empty()) results.erase(results.begin());
            if (result == noErr) WriteWholeFile(job.output.GetPOSIXPath(), {1, 2, 3});
            jobs.push_back(std::move(job));
            jobs.back().result->store(result);
            jobs.back().running->store(false);
        };
    }

    void Run(ConversionRun& run) {
        client.ended.reset();
        client.messages.clear();
        run.StartEncoding();
        while (!client.ended) platform::RunMainLoopSlice(0.01);
    }

    const ScratchFolder folder;
    SourceAdder::Rows rows;
    Client client;
    ConversionWorld world;
    std::vector<KavelEncoderJob> jobs;
    std::vector<OSStatus> results;
};

}  // namespace

TEST_F(ConversionRunTest, ConvertsRowAfterRow) {
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_EQ(*client.ended, noErr);
    EXPECT_THAT(client.areRowsDone, ElementsAre(true, true, true));
    EXPECT_EQ(client.outputs, (std::vector<std::string>{"a.mp4", "b.mp4", "c.mp4"}));
    EXPECT_TRUE(client.messages.empty());

    // Once more: what exists stays, unless it is to be replaced; a source never is.
    client.outputs.clear();
    rows[1]->GetAsset(0)->SetReplaceOutput(true);
    rows[2]->GetAsset(0)->SetReplaceOutput(true);
    rows[2]->GetAsset(0)->SetOutputSpec(TFSSpec(folder.GetPath().string()));
    ConversionRun again(rows, client, world);
    Run(again);
    EXPECT_EQ(client.outputs, (std::vector<std::string>{"a[1].mp4", "b.mp4", "c[1].mp4"}));
}

TEST_F(ConversionRunTest, TheTimeLeftIsThatOfAllRowsInEveryRun) {
    double now = 1000;
    bool isFirstMissing = false;
    world.now = [&] { return now; };
    world.startJob = [&](KavelEncoderJob job) {
        if (std::exchange(isFirstMissing, false)) {
            job.result->store(kErrNotFound);
            return job.running->store(false);
        }
        now += 1000;  // until the disk is awake
        job.previewProc.callback(nullptr, 0, 0, 0, 0, 1, job.previewProc.refCon, 1, 1);
        job.progressProc(nullptr, movieProgressUpdatePercent, 0, kMovieProgressDone / 2, job.progressRefCon);
        now += 10;
        jobs.push_back(std::move(job));
    };
    std::vector<long> secondsLeft;
    client.progressChanged = [&](const ConversionProgress& progress) {
        secondsLeft.push_back(std::lround(progress.secondsLeft.value_or(-1)));
        now += 10;
        WriteWholeFile(jobs.back().output.GetPOSIXPath(), {1, 2, 3});
        jobs.back().result->store(noErr);
        jobs.back().running->store(false);
    };
    ConversionRun run(rows, client, world);
    Run(run);
    now += 1000;
    Run(run);
    now += 1000;
    isFirstMissing = true;
    Run(run);
    EXPECT_THAT(secondsLeft, ElementsAre(50, 33, 11, 50, 33, 11, 30, 11));
}

TEST_F(ConversionRunTest, ARowNeverShowsThePictureOfTheOneBefore) {
    world.startJob = [&](KavelEncoderJob job) { jobs.push_back(std::move(job)); };
    client.progressChanged = [&](const ConversionProgress& progress) {
        EXPECT_FALSE(progress.preview);
        // The film's last picture comes when nobody asks for it any more.
        const uint32_t pixel = 0;
        const KavelPreviewProc& preview = jobs.back().previewProc;
        preview.callback(&pixel, 32, 1, 1, sizeof pixel, 1, preview.refCon, 0, 1);
        WriteWholeFile(jobs.back().output.GetPOSIXPath(), {1, 2, 3});
        jobs.back().result->store(noErr);
        jobs.back().running->store(false);
    };
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_EQ(jobs.size(), 3u);
}

TEST_F(ConversionRunTest, UploadsNothingWhereNoServiceIsSetUp) {
    for (const KavelSettings& preset : GetEncoderPresets())
        if (IsVideoSharingPreset(preset)) rows[0]->GetAsset(0)->SetSettings(preset, false);
    ASSERT_TRUE(rows[0]->GetAsset(0)->WantsYouTubeUpload());
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_THAT(client.areRowsDone, ElementsAre(false, true, true));
    EXPECT_EQ(client.messages,
              (std::vector{
                  (GetText(texts::kNotUploaded, "a") + GetText(texts::kServiceNotSetUp)).GetUTF8CString()}));
}

TEST_F(ConversionRunTest, SparesSourcesThatAreAddedMeanwhile) {
    std::unique_ptr<KavelAssetGroup> late = std::move(rows[1]);
    rows.erase(rows.begin() + 1);
    rows[1]->GetAsset(0)->SetOutputSpec(TFSSpec(folder / "b.mp4"));
    rows[1]->GetAsset(0)->SetReplaceOutput(true);
    world.startJob = [&, start = world.startJob](KavelEncoderJob job) {
        if (late) rows.push_back(std::move(late));
        start(std::move(job));
    };
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_EQ(client.outputs, (std::vector<std::string>{"a.mp4", "b[1].mp4", "b.mp4"}));
}

// While others are converted somebody writes a longer title into it, and every sample lies elsewhere. Another
// one loses its audio.
TEST_F(ConversionRunTest, AFilmThatChangesWhileItWaitsIsOpenedAnew) {
    MakeClip(folder / "new.mp4", "-c:v mpeg4 -c:a aac", 2);
    std::filesystem::rename(folder / "new.mp4", folder / "b.mp4");
    MakeClip(folder / "silent.mp4", "-an", 1);
    std::filesystem::rename(folder / "silent.mp4", folder / "c.mp4");
    ConversionRun run(rows, client, ConversionWorld());
    run.StartEncoding();
    while (!client.ended) platform::RunMainLoopSlice(0.01);
    EXPECT_THAT(client.messages, ElementsAre(testing::HasSubstr("the chosen tracks are gone")));
    ASSERT_EQ(client.outputs.size(), 2u);
    EXPECT_EQ(Probe(folder / "out/b.mp4", "-select_streams v:0 -show_packets").size(), 50u);
}

TEST_F(ConversionRunTest, NamesTheFilesThatChangeWhileTheyAreRead) {
    const struct {
        const char *change, *changed;  // made while the first film is read
    } cases[] = {{"touch -a a.mp4; ln a.mp4 link; chmod 600 a.mp4; cp a.mp4 new; mv new a.mp4", ""},
                 {"printf x >>a.mp4", "a.mp4"},
                 {"cp a.mp4 new; mv new b.mp4", "b.mp4"},
                 {"printf x | dd of=c.mp4 conv=notrunc status=none", "c.mp4"}};
    for (const auto& [change, changed] : cases) {
        world.startJob = [&, command = change](KavelEncoderJob job) {
            job.frameProc = [&, command, isDone = false, next = std::move(job.frameProc)](
                                const ReaderStream* stream, const ReaderItem* item) mutable {
                if (!std::exchange(isDone, true))
                    RunCommand("cd " + Quoted(folder.GetPath()) + "; " + command);
                return next && next(stream, item);
            };
            LXThreadRunner::Start(std::make_unique<KavelEncoderThread>(std::move(job)));
        };
        client.messages.clear();
        client.ended.reset();
        ConversionRun run(rows, client, world);
        run.joinMode = true;
        run.StartEncoding();
        while (!client.ended) platform::RunMainLoopSlice(0.01);
        EXPECT_EQ(*client.ended, noErr) << change;
        std::vector<std::string> messages;
        if (*changed)
            messages.push_back(
                (GetText(texts::kChangedMeanwhile, changed) + GetText(texts::kChangedMeanwhileAdvice))
                    .GetUTF8CString());
        EXPECT_EQ(client.messages, messages) << change;
    }
}

TEST_F(ConversionRunTest, AScratchedDiscCostsTheFilmOnlyItsBadPlaces) {
    const std::string film = MakeClip(folder / "film.avi", "-c:v mjpeg -q:v 2 -c:a pcm_s16le", 4);
    rows.clear();
    SourceAdder headerIsGone, adder;
    SetBadPlace(100);
    headerIsGone.AddFiles({TFSSpec(film)}, rows);
    ASSERT_EQ(headerIsGone.GetNotAdded().size(), 1u);
    EXPECT_EQ(headerIsGone.GetNotAdded()[0].status, kErrRead);
    SetBadPlace(int64_t(std::filesystem::file_size(film) / 2));
    EXPECT_EQ(adder.AddFiles({TFSSpec(film)}, rows), noErr);
    ASSERT_EQ(rows.size(), 1u);
    rows[0]->GetAsset(0)->SetOutputSpec(TFSSpec(folder / "out"));
    ConversionRun run(rows, client, ConversionWorld());
    run.StartEncoding();
    while (!client.ended) platform::RunMainLoopSlice(0.01);
    SetBadPlace(-1);
    EXPECT_THAT(client.messages, testing::Contains(testing::HasSubstr("“film.avi” can’t be fully read")));
    ASSERT_EQ(client.outputs.size(), 1u);
    EXPECT_GT(Probe(folder / "out/film.mp4", "-select_streams v:0 -show_packets").size(), 90u);
}

TEST_F(ConversionRunTest, AScratchedDVDKeepsItsTitlesApart) {
    for (const char* name : {"film.mpg", "other.mpg"})
        MakeClip(folder / name, "-target pal-dvd -s 352x288", 4);
    RunCommand("cd " + Quoted(folder.GetPath()) + R"sh( && echo '<dvdauthor><vmgm/><titleset><titles>
        <pgc><vob file="film.mpg"/></pgc><pgc><vob file="other.mpg"/></pgc></titles></titleset></dvdauthor>' >a.xml &&
        VIDEO_FORMAT=PAL dvdauthor -o DVD -x a.xml 2>log)sh");
    rows.clear();
    SourceAdder adder;
    SetBadPlace(40960);  // in the film; the tables are smaller
    adder.AddFiles({TFSSpec(folder / "DVD")}, rows);
    SetBadPlace(-1);
    EXPECT_EQ(rows.size(), 2u);
}

// A slow disk takes seconds for each time.
TEST_F(ConversionRunTest, AFilmIsOpenedOnceWhileItIsAdded) {
    const int watch = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    for (const char* name : {"film.mp4", "film.mkv", "film.avi", "film.ts", "film.mpg"}) {
        const std::string film = MakeClip(folder / name, "-c:v mpeg2video -c:a mp2", 4);
        inotify_add_watch(watch, film.c_str(), IN_OPEN | IN_CLOSE_NOWRITE);
        EXPECT_EQ(SourceAdder().AddFiles({TFSSpec(film)}, rows), noErr) << name;
        std::array<inotify_event, 100> events;
        EXPECT_EQ(read(watch, events.data(), sizeof events) / ssize_t(sizeof events[0]), 2) << name;
    }
    close(watch);
}

TEST(KeptFiles, AreKnownByNumberAndByPath) {
    const ScratchFolder folder;
    for (const char* name : {"film", "copy", "other"}) WriteWholeFile(folder / name, {1, 2, 3});
    std::filesystem::create_hard_link(folder / "film", folder / "link");
    KeptFiles kept;
    kept.Add(TFSSpec(folder / "film"));
    EXPECT_TRUE(kept.Contains(TFSSpec(folder / "link")));
    EXPECT_FALSE(kept.Contains(TFSSpec(folder / "other")));
    // Memory cards give a file another number after a while.
    std::filesystem::rename(folder / "copy", folder / "film");
    EXPECT_TRUE(kept.Contains(TFSSpec(folder / "film")));
    // A slow disk doesn't tell the main thread of a new result.
    platform::SetOtherDisk(folder / "other");
    std::optional<StalledDisk> disk(std::in_place, folder / "other", false);
    kept.Add(TFSSpec(folder / "other"));
    disk.reset();
    platform::SetOtherDisk("");
    EXPECT_TRUE(kept.Contains(TFSSpec(folder / "other")));
}

TEST(KeptFiles, AreAllInAFolderThatWasSilent) {
    const ScratchFolder folder;
    KeptFiles kept;
    kept.AddSilent(TFSSpec(folder / "films"));
    std::filesystem::create_directories(folder / "films/tapes");
    for (const char* path : {"films/tapes/film", "films too"}) WriteWholeFile(folder / path, {1, 2, 3});
    EXPECT_TRUE(kept.Contains(TFSSpec(folder / "films/tapes/film")));
    EXPECT_FALSE(kept.Contains(TFSSpec(folder / "films too")));
}

// Red, then the given color around second 2, then blue.
TEST_F(ConversionRunTest, TheCoverShowsTheFrameAtSecondTwoUnlessThatIsDark) {
    enum { kGreen = 1, kBlue };
    const struct {
        std::string name, color;
        int expected;
    } cases[] = {{"green.mp4", "lime", kGreen}, {"stream.ts", "lime", kGreen}, {"dark.mp4", "black", kBlue}};
    for (const auto& [name, color, expected] : cases) {
        RunFFmpeg("-f lavfi -i \"color=blue:s=176x144:d=5,drawbox=t=fill:c=" + color +
                  ":enable='lt(t,2.2)',drawbox=t=fill:c=red:enable='lt(t,1.9)'\" -c:v libx264 " +
                  Quoted(folder / name));
        rows.clear();
        ASSERT_EQ(SourceAdder().AddFiles(std::vector{TFSSpec(folder / name)}, rows), noErr);
        rows[0]->GetAsset(0)->SetOutputSpec(TFSSpec(folder / "out"));
        client.ended.reset();
        ConversionRun run(rows, client, ConversionWorld());
        run.StartEncoding();
        while (!client.ended) platform::RunMainLoopSlice(0.01);
        ASSERT_EQ(*client.ended, noErr);
        RunFFmpeg("-i " + Quoted(folder / ("out/" + client.outputs.back())) +
                  " -map 0:v:1 -vf crop=2:2 -pix_fmt rgb24 -f rawvideo " + Quoted(folder / "center"));
        const std::vector<uint8_t> center = ReadWholeFile(folder / "center");
        ASSERT_EQ(center.size(), 12u) << name;
        EXPECT_EQ(std::max_element(center.begin(), center.begin() + 3) - center.begin(), expected) << name;
    }
}

TEST_F(ConversionRunTest, AFilmThatFailsKeepsNoOtherWaiting) {
    GorimMarkers everything;
    everything.Add({0, 5 * 90'000});
    const auto break_ = [&](int step) {
        KavelAsset& item = *rows[0]->GetAsset(0);
        switch (step) {
            case 0:
                return results.push_back(kErrRead);
            case 1:
                return item.SetCutRanges(everything);
            case 2: {
                item.SetCutRanges({});
                std::filesystem::create_directory(folder / "gone");
                platform::SetOtherDisk(folder / "gone");
                std::optional<StalledDisk> silent(std::in_place, folder / "gone", false);
                item.SetOutputSpec(TFSSpec(folder / "gone"));
                silent.reset();
                platform::SetOtherDisk("");
                std::filesystem::remove(folder / "gone");
                return;
            }
            case 3:
                std::filesystem::remove(folder / "a.mp4");
        }
    };
    const std::pair<const char*, OSStatus> expected[] = {
        {"“a” could not be converted", kErrRead},
        {"The cuts leave nothing of “a”", kErrNoUsableStream},
        {"There is no folder", kErrNotFound},
        {"no longer where it was", kErrNotFound}};
    for (int step = 0; step < 4; ++step) {
        break_(step);
        ConversionRun run(rows, client, world);
        Run(run);
        EXPECT_THAT(client.messages, ElementsAre(testing::HasSubstr(expected[step].first)));
        EXPECT_EQ(*client.ended, expected[step].second) << step;
        EXPECT_THAT(client.areRowsDone, ElementsAre(false, true, true)) << step;
    }
}

TEST_F(ConversionRunTest, ADiskWithoutAnyRoomCostsOnlyWhatGoesThere) {
    ASSERT_EQ(SourceAdder().AddFiles({TFSSpec(folder / "a.mp4")}, rows), noErr);
    rows[3]->GetAsset(0)->SetOutputSpec(TFSSpec("/dev/shm"));  // another disk
    for (const int64_t left : {0, 10'000'000}) {
        results = {noErr, kErrDiskFull};
        client.goesOn = true;
        world.getFreeBytes = [left](const TFSSpec&) { return left; };
        ConversionRun run(rows, client, world);
        Run(run);
        EXPECT_EQ(*client.ended, kErrDiskFull);
        EXPECT_THAT(client.areRowsDone, ElementsAre(true, false, left > 0, true));
        EXPECT_THAT(client.messages.back(), testing::HasSubstr(left > 0 ? "“b” could not" : "“c” could not"));
        std::filesystem::remove(jobs.back().output.GetPOSIXPath());
    }
}

TEST_F(ConversionRunTest, ADiskThatDoesNotAnswerHoldsNeitherTheOtherFilmsNorAStop) {
    std::optional<StalledDisk> disk(std::in_place, folder / "b.mp4", false);
    world.diskPatience = {0.2, 0.2};
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_THAT(client.messages, ElementsAre(testing::HasSubstr("“b” could not be converted")));
    EXPECT_THAT(client.areRowsDone, ElementsAre(true, false, true));

    world.diskPatience.last = 1e9;
    ConversionRun endless(rows, client, world);
    client.whileWaiting = [&] { endless.StopEncoding(false); };
    Run(endless);
    EXPECT_EQ(*client.ended, kErrCancelled);
    EXPECT_THAT(client.areRowsDone, ElementsAre(true, false, true));

    client.whileWaiting = [&] { disk.reset(); };
    ConversionRun patient(rows, client, world);
    Run(patient);
    EXPECT_THAT(client.areRowsDone, ElementsAre(true, true, true));
    LXThread::WaitForAll();
}

TEST_F(ConversionRunTest, ADiskThatDiesUnderAFilmFailsThatFilmAloneUnlessItComesBack) {
    const struct {
        bool isSource, comesBack;
    } cases[] = {{true, true}, {true, false}, {false, true}, {false, false}};
    for (const auto& [isSource, comesBack] : cases) {
        std::optional<StalledDisk> disk;
        int count = 0;
        world.diskPatience = {0.2, 0.2};
        ConversionWorld dying = world;
        dying.startJob = [&, isOfSource = isSource, dyingJob = comesBack ? 2 : 3](KavelEncoderJob job) {
            disk.reset();
            if (++count != dyingJob) return world.startJob(std::move(job));
            const std::string file =
                isOfSource ? job.sources[0].source.GetPOSIXPath() : job.output.GetPOSIXPath();
            disk.emplace(file, false);
            const BackgroundTask<bool> held("held", [job, file](const IsCancelled&) {
                platform::FileInfo info;
                platform::GetFileInfo(file, info);
                job.result->store(
                    job.progressProc(nullptr, movieProgressUpdatePercent, 0, 0, job.progressRefCon));
                job.running->store(false);
                return true;
            });
        };
        ConversionRun run(rows, client, dying);
        Run(run);
        EXPECT_THAT(client.areRowsDone, ElementsAre(true, true, comesBack));
        EXPECT_EQ(client.messages.size(), comesBack ? 0u : 1u);
        EXPECT_THAT(client.messages,
                    testing::Each(AllOf(
                        testing::HasSubstr("“c” could not be converted"),
                        testing::HasSubstr(isSource ? "The disk doesn’t answer" : folder / "out doesn"))));
        disk.reset();
        LXThread::WaitForAll();  // the thread that was left behind finds all that it needs
    }
}

TEST_F(ConversionRunTest, EarlierResultsAreReplacedAlsoWhenTheirDiskHasToWakeUp) {
    std::optional<StalledDisk> disk;
    platform::SetOtherDisk(folder / "out");
    client.whileWaiting = [&] { disk.reset(); };
    for (const bool sleeps : {false, true}) {
        if (sleeps) disk.emplace(folder / "out");
        for (auto& row : rows) row->GetAsset(0)->SetReplaceOutput(true);
        client.outputs.clear();
        ConversionRun run(rows, client, world);
        Run(run);
        EXPECT_THAT(client.outputs, ElementsAre("a.mp4", "b.mp4", "c.mp4"));
    }
    platform::SetOtherDisk("");
}

TEST_F(ConversionRunTest, AFilmThatAnotherDiskFailsHasASecondTurnBehindTheOthers) {
    platform::SetOtherDisk(folder.GetPath().string());
    for (const OSStatus failure : {kErrNoSuchVolume, kErrRead, kErrWrite}) {
        results = {failure, noErr, failure, noErr, failure};
        client.outputs.clear();
        ConversionRun run(rows, client, world);
        Run(run);
        EXPECT_THAT(client.outputs, ElementsAre("b.mp4", "a.mp4"));
        EXPECT_THAT(client.messages, ElementsAre(testing::HasSubstr("“c” could not be converted")));
        EXPECT_EQ(*client.ended, failure);
        for (const std::string& name : client.outputs) std::filesystem::remove(folder / ("out/" + name));
    }
    results = {kErrRead};
    ConversionRun joined(rows, client, world);
    joined.joinMode = true;
    Run(joined);
    EXPECT_EQ(*client.ended, noErr);
    EXPECT_EQ(jobs.back().sources.size(), rows.size());
    platform::SetOtherDisk("");
}

TEST_F(ConversionRunTest, AFolderForResultsStaysOneWhateverItsDiskAnswers) {
    const std::string out = folder / "out";
    awayError = EIO;
    awayPlace = out.c_str();
    EXPECT_EQ(NameOutput({rows[0]->GetAsset(0)}, {}).location.GetPOSIXPath(), out + "/a.mp4");
    awayPlace = nullptr;
    awayError = EHOSTDOWN;
}

TEST_F(ConversionRunTest, AServerThatSaysThatItIsAwayIsWaitedForLikeASilentOne) {
    const std::string film = folder / "b.mp4";
    platform::SetOtherDisk(film);
    awayPlace = film.c_str();
    world.diskPatience = {1, 1e9};
    const auto doBehindOtherFilms = [&](const std::function<void()>& act) {
        client.outputs.clear();
        client.whileWaiting = [&, act] {
            if (client.outputs.size() == 2) act();
        };
    };
    doBehindOtherFilms([] { awayPlace = nullptr; });
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_THAT(client.outputs, ElementsAre("a.mp4", "c.mp4", "b.mp4"));
    EXPECT_THAT(client.messages, testing::IsEmpty());

    awayPlace = film.c_str();
    {
        ConversionRun stopped(rows, client, world);
        doBehindOtherFilms([&] { stopped.StopEncoding(false); });
        Run(stopped);
    }
    constexpr LXTime kPatienceOfShells = 4'000'000'000;
    EXPECT_TRUE(LXThread::WaitForAll(GetCurrentLXTime() + kPatienceOfShells));

    awayPlace = film.c_str();
    awayError = EIO;
    SourceAdder adder;
    SourceAdder::Rows added;
    EXPECT_NE(adder.AddFiles({TFSSpec(film)}, added), noErr);
    EXPECT_THAT(adder.TakeSilentSources(), ElementsAre(TFSSpec(film)));
    adder.waitingForDisk = [](bool) { awayPlace = nullptr; };
    EXPECT_EQ(adder.AddFiles(adder.FindReachable({TFSSpec(film)}), added), noErr);

    const std::string disk = folder.GetPath().string();
    platform::SetOtherDisk(disk);
    awayPlace = disk.c_str();
    EXPECT_TRUE(platform::HasDiskFailed(film));
    listsFoldersWhileAway = true;
    EXPECT_FALSE(platform::HasDiskFailed(film)) << "it only doesn't tell its size";
    listsFoldersWhileAway = false;
    awayPlace = nullptr;
    awayError = EHOSTDOWN;
    platform::SetOtherDisk("");
}

TEST_F(ConversionRunTest, AFolderLosesNoFilmsWhileItsServerIsAway) {
    const std::string disk = folder / "disk", elsewhere = disk + "/deep/b";
    std::filesystem::create_directories(disk + "/deep");
    for (const char* name : {"/a.mp4", "/deep/b1.mp4", "/deep/b2.mp4", "/deep/c.mp4"})
        std::filesystem::copy(folder / "a.mp4", disk + name);
    SourceAdder adder;
    SourceAdder::Rows added;
    // The server has a disk of its own, or is a folder of one that always answers.
    for (const std::string& root : {folder.GetPath().string(), disk}) {
        platform::SetOtherDisk(root);
        std::optional<StalledDisk> search(std::in_place, disk + "/deep");
        adder.waitingForDisk = [&, hasGone = false](bool isWaiting) mutable {
            if (!isWaiting)
                hasGone = true;
            else if (hasGone)
                awayPlace = nullptr;
            else
                awayPlace = disk.c_str(), search.reset();
        };
        added.clear();
        EXPECT_EQ(adder.AddFiles({TFSSpec(disk)}, added), noErr);
        EXPECT_EQ(added.size(), 4u);
    }
    adder.waitingForDisk = [](bool) {};

    // Those that a disk at work can't tell of are named, and hold no others.
    awayPlace = elsewhere.c_str();
    adder.diskPatience = 1;
    for (const int error : {EHOSTDOWN, EIO}) {
        awayError = error;
        added.clear();
        EXPECT_NE(adder.AddFiles({TFSSpec(disk)}, added), noErr);
        EXPECT_EQ(added.size(), 2u);
        ASSERT_EQ(adder.GetNotAdded().size(), 2u);
        EXPECT_EQ(adder.GetNotAdded()[0].source.GetPOSIXPath(), elsewhere + "1.mp4");
        EXPECT_EQ(adder.GetNotAdded()[0].reason, SourceNotAdded::kCannotOpen);
    }
    awayError = EHOSTDOWN;
    platform::SetOtherDisk("");

    // Nor does a link to a server that is down.
    std::filesystem::remove_all(disk + "/deep");
    std::filesystem::create_directory_symlink("/dev/shm", disk + "/server");
    awayPlace = "/dev/shm";
    adder.waitingForDisk = [](bool) {
        ADD_FAILURE() << "the search waits for the link's server";
        awayPlace = nullptr;
    };
    EXPECT_EQ(adder.AddFiles({TFSSpec(disk)}, added), noErr);
    EXPECT_EQ(added.size(), 3u);
    awayPlace = nullptr;

    // The folder's own listing breaks off.
    breaksListingsOff = true;
    EXPECT_NE(adder.AddFiles({TFSSpec(disk)}, added), noErr);
    breaksListingsOff = false;
    EXPECT_EQ(added.size(), 4u);
    ASSERT_EQ(ComposeMessages(adder.GetNotAdded()).size(), 1u);
    EXPECT_THAT(ComposeMessages(adder.GetNotAdded())[0].message.GetUTF8CString(),
                testing::HasSubstr("“disk” can’t be fully read"));
}

TEST_F(ConversionRunTest, AFilmGetsAsMuchTimeForItsDiskAsItsWorkWouldTakeAgain) {
    std::optional<StalledDisk> disk;
    std::atomic<double> work = 0;
    int begun = 0;
    world.diskPatience = {0.2, 1e9};
    world.now = [&] { return GetCurrentAbsoluteTime() + work; };
    world.startJob = [&, startJob = world.startJob](KavelEncoderJob job) {
        if (++begun != 2) return startJob(std::move(job));
        work = 1e6;
        const std::string file = job.sources[0].source.GetPOSIXPath();
        disk.emplace(file, false);
        const BackgroundTask<bool> held("held", [job, file](const IsCancelled&) {
            platform::FileInfo info;
            job.result->store(platform::GetFileInfo(file, info));
            job.running->store(false);
            return true;
        });
    };
    client.whileWaiting = [&] { disk.reset(); };
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_THAT(client.areRowsDone, ElementsAre(true, true, true));
    EXPECT_EQ(begun, 3) << "none began anew";
}

TEST_F(ConversionRunTest, FilmsOfADeadDiskAreNotAddedAndHoldNoOthers) {
    const std::string disk = folder / "disk";
    std::filesystem::create_directory(disk);
    for (const char* name : {"x.mp4", "y.mp4"}) std::filesystem::copy(folder / "a.mp4", disk + "/" + name);
    const std::vector<TFSSpec> files = {TFSSpec(disk + "/x.mp4"), TFSSpec(folder / "a.mp4"),
                                        TFSSpec(disk + "/y.mp4")};
    platform::SetOtherDisk(disk);
    // One that just takes long doesn't lose what a worker has seen there.
    BackgroundTask<bool>("look", [seen = files[2]](const IsCancelled&) { return seen.Exists(); })
        .GetResult()
        .wait();
    std::optional<StalledDisk> stalled(std::in_place, disk, false);
    EXPECT_TRUE(files[2].Exists());
    EXPECT_EQ(platform::FindOtherDisk(files[0].GetPOSIXPath()), disk);
    EXPECT_EQ(platform::FindOtherDisk(files[1].GetPOSIXPath()), "");
    EXPECT_EQ(platform::FindOtherDisk("/dev/shm/x"), "/dev/shm");  // not what holds that disk and others
    SourceAdder adder;
    adder.diskPatience = 2;
    SourceAdder::Rows added;
    EXPECT_NE(adder.AddFiles(adder.FindReachable(files), added), noErr);
    EXPECT_EQ(added.size(), 1u) << ComposeMessages(adder.GetNotAdded())[0].explanation.GetUTF8CString();
    ASSERT_EQ(ComposeMessages(adder.GetNotAdded()).size(), 1u);
    EXPECT_THAT(ComposeMessages(adder.GetNotAdded())[0].explanation.GetUTF8CString(),
                testing::HasSubstr("disk doesn’t answer"));
    std::vector<SourceNotAdded> various = adder.GetNotAdded();
    various.push_back({TFSSpec(folder / "notes.txt"), SourceNotAdded::kUnrecognised});
    EXPECT_THAT(ComposeMessages(various)[0].explanation.GetUTF8CString(),
                testing::HasSubstr("• x.mp4: The disk doesn’t answer"));

    // Nobody waits for it anew.
    const double before = GetCurrentAbsoluteTime();
    EXPECT_THAT(adder.FindReachable({files[0]}), testing::IsEmpty());
    EXPECT_LT(GetCurrentAbsoluteTime() - before, adder.diskPatience / 2);

    // A folder that holds it gives all that lies beside it.
    EXPECT_NE(adder.AddFiles(adder.FindReachable({TFSSpec(folder.GetPath().string())}), added), noErr);
    EXPECT_EQ(added.size(), 4u);
    ASSERT_EQ(adder.GetNotAdded().size(), 1u);
    EXPECT_EQ(adder.GetNotAdded()[0].source.GetPOSIXPath(), disk);
    EXPECT_EQ(adder.GetNotAdded()[0].status, kErrNoSuchVolume);

    // The main thread gets an answer all the same, and a right one as soon as there is one.
    EXPECT_FALSE(files[0].Exists());
    stalled.reset();
    while (!files[0].Exists()) LXThread::SleepMilliseconds(10);
    LXThread::WaitForAll();
    platform::SetOtherDisk("");
}

TEST_F(ConversionRunTest, LinksToADeadDiskCostAFolderOnlyTheirFilms) {
    const std::string links = folder / "links";
    std::filesystem::create_directory(links);
    std::filesystem::copy(folder / "a.mp4", links + "/a.mp4");
    std::filesystem::create_symlink("/dev/shm", links + "/server");
    for (const char* name : {"/server1.mp4", "/server2.mp4"})
        std::filesystem::create_symlink("/dev/shm/film.mp4", links + name);
    std::optional<StalledDisk> stalled(std::in_place, links + "/server", false);
    SourceAdder adder;
    adder.diskPatience = 2;
    SourceAdder::Rows added;
    const double before = GetCurrentAbsoluteTime();
    EXPECT_NE(adder.AddFiles(adder.FindReachable({TFSSpec(links)}), added), noErr);
    EXPECT_LT(GetCurrentAbsoluteTime() - before, 2 * adder.diskPatience) << "each link is waited for";
    EXPECT_EQ(added.size(), 1u);
    const std::vector<TFSSpec> silent = adder.TakeSilentSources();
    EXPECT_THAT(silent, ElementsAre(TFSSpec(links + "/server1.mp4"), TFSSpec(links + "/server2.mp4")));
    EXPECT_THAT(adder.GetNotAdded(), testing::IsEmpty());
    stalled.reset();
    LXThread::WaitForAll();
}

TEST_F(ConversionRunTest, ADiskThatDiesWhileItsFilmsAreAddedIsWaitedForOnce) {
    constexpr int kFilms = 12;
    const std::string disk = folder / "disk";
    std::filesystem::create_directory(disk);
    std::vector<TFSSpec> films;
    for (int i = 0; i < kFilms; ++i) {
        films.emplace_back(disk + "/" + std::to_string(i) + ".mp4");
        std::filesystem::copy(folder / "a.mp4", films.back().GetPOSIXPath());
    }
    platform::SetOtherDisk(disk);
    std::optional<StalledDisk> stalled;
    SourceAdder adder;
    adder.diskPatience = 4;
    adder.itemAdded = [&](const KavelAsset&) {
        if (!stalled) stalled.emplace(disk, false);
    };
    SourceAdder::Rows added;
    const double before = GetCurrentAbsoluteTime();
    EXPECT_NE(adder.AddFiles(films, added), noErr);
    EXPECT_LT(GetCurrentAbsoluteTime() - before, 2 * adder.diskPatience);
    EXPECT_EQ(added.size(), 1u);
    EXPECT_LT(stalled->CountReaders(), kFilms / 2);

    adder.diskPatience = 60;
    adder.itemAdded = [](const KavelAsset&) {};
    const std::vector<TFSSpec> silent = adder.TakeSilentSources();
    EXPECT_THAT(adder.GetNotAdded(), testing::IsEmpty());
    stalled.reset();
    EXPECT_EQ(adder.AddFiles(adder.FindReachable(silent), added), noErr);
    EXPECT_EQ(added.size(), size_t(kFilms));
    LXThread::WaitForAll();
    platform::SetOtherDisk("");
}

// The row's server is one that nobody has set up.
TEST_F(ConversionRunTest, WhatWasNotUploadedIsOnlySentAgainUntilSomethingChanges) {
    KavelSettings settings = rows[0]->GetSettings();
    settings.params.uploadDestinationID = 77;
    rows[0]->GetAsset(0)->SetSettings(settings);
    ConversionRun run(rows, client, world);
    const auto countNewJobs = [&] {
        const size_t before = jobs.size();
        Run(run);
        EXPECT_THAT(client.messages,
                    ElementsAre(testing::HasSubstr("“a” is finished, but could not be sent")));
        EXPECT_NE(*client.ended, noErr);
        EXPECT_FALSE(client.areRowsDone[0]);
        return jobs.size() - before;
    };
    EXPECT_EQ(countNewJobs(), 3u);
    rows.resize(1);
    EXPECT_EQ(countNewJobs(), 0u);
    settings.params.uploadDestinationID = 78;
    rows[0]->GetAsset(0)->SetSettings(settings);
    EXPECT_EQ(countNewJobs(), 0u) << "another server gets the same film";
    settings.params.width /= 2;
    rows[0]->GetAsset(0)->SetSettings(settings);
    EXPECT_EQ(countNewJobs(), 1u);
    for (int cover = 0; cover < 2; ++cover) {
        rows[0]->GetAsset(0)->SetCustomThumbnail({});
        std::shared_ptr<uint8_t[]> pixels(new uint8_t[64]{});  // likely where the last cover was
        rows[0]->GetAsset(0)->SetCustomThumbnail(
            TCGImage({std::move(pixels), platform::PixelLayout::BGRX, 4, 4, 16}));
        EXPECT_EQ(countNewJobs(), 1u) << "another cover";
    }
    WriteWholeFile(folder / ("out/" + client.outputs.back()), {1});
    EXPECT_EQ(countNewJobs(), 1u) << "the result isn't what it was";
    RunCommand("printf x >>" + Quoted(folder / "a.mp4"));
    EXPECT_EQ(countNewJobs(), 1u) << "the source isn't what it was";
}

TEST_F(ConversionRunTest, AnUploadWaitsForTheDiskWithItsFilm) {
    for (const char* name : {"served", "Kavel"}) std::filesystem::create_directory(folder / name);
    const Server server(kFTPServer, folder);
    const std::string destinations = R"(<plist><dict><key>UploadDestinations</key><array><dict>
        <key>Host</key><string>127.0.0.1</string><key>User</key><string>anonymous</string>
        <key>Port</key><integer>)" + std::to_string(server.port) +
                                     "</integer></dict></array></dict></plist>";
    WriteWholeFile(folder / "Kavel/com.ostrev.Kavel.encoder.plist",
                   {destinations.begin(), destinations.end()});
    setenv("XDG_CONFIG_HOME", folder.GetPath().c_str(), 1);
    KavelSettings settings = rows[0]->GetSettings();
    settings.params.uploadDestinationID = 1;
    rows[0]->GetAsset(0)->SetSettings(settings);

    std::optional<StalledDisk> disk;
    platform::SetOtherDisk(folder / "out");
    world.diskPatience = {0.2, 1e9};
    world.startJob = [&, start = world.startJob](KavelEncoderJob job) {
        start(std::move(job));
        if (jobs.size() == 1) disk.emplace(folder / "out", false);
    };
    client.whileWaiting = [&] { disk.reset(); };
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_THAT(client.messages, testing::IsEmpty());
    EXPECT_THAT(client.areRowsDone, ElementsAre(true, true, true));
    EXPECT_EQ(ReadWholeFile(folder / "served/a.mp4"), (std::vector<uint8_t>{1, 2, 3}));
    platform::SetOtherDisk("");
    unsetenv("XDG_CONFIG_HOME");
}

TEST_F(ConversionRunTest, AFolderForResultsThatVanishesIsNamed) {
    rows.resize(1);
    rows[0]->GetAsset(0)->SetOutputSpec({});
    results = {kErrWrite};
    world.startJob = [&, start = world.startJob](KavelEncoderJob job) {
        std::filesystem::remove(folder / "out");
        start(std::move(job));
    };
    world.getOutputPreferences = [&] { return OutputPreferences{OSType(-1), TFSSpec(folder / "out")}; };
    ConversionRun run(rows, client, world);
    Run(run);
    ASSERT_EQ(client.messages.size(), 1u);
    EXPECT_THAT(client.messages[0], testing::HasSubstr("There is no folder " + (folder / "out")));
}

TEST_F(ConversionRunTest, AFilmIsNamedAndCutAsItsRowSays) {
    rows.clear();
    MakeClip(folder / "wide.mpg", "-c:v mpeg2video", 1, "640x360");
    ASSERT_EQ(SourceAdder().AddFiles({TFSSpec(folder / "wide.mpg")}, rows), noErr);
    rows[0]->GetAsset(0)->SetOutputSpec(TFSSpec(folder / "out"));
    rows[0]->SetDisplayName("The sea", true);
    rows[0]->SetCustomAspect(0.4);
    ConversionRun run(rows, client, world);
    Run(run);
    ASSERT_EQ(jobs.size(), 1u);
    EXPECT_EQ(jobs[0].settings.params.aspectRatio, 0.4);
    EXPECT_THAT(client.outputs, ElementsAre("The sea.mp4"));
}

TEST_F(ConversionRunTest, WithoutAFolderForResultsNothingBegins) {
    const std::string folders = "XDG_VIDEOS_DIR=\"/proc/none\"\n";
    WriteWholeFile(folder / "user-dirs.dirs", {folders.begin(), folders.end()});
    setenv("XDG_CONFIG_HOME", folder.GetPath().c_str(), 1);
    rows.resize(1);
    rows[0]->GetAsset(0)->SetOutputSpec({});
    world.getOutputPreferences = [] { return OutputPreferences{FourCC("mdoc"), {}}; };
    ConversionRun run(rows, client, world);
    Run(run);
    unsetenv("XDG_CONFIG_HOME");
    EXPECT_TRUE(jobs.empty());
    EXPECT_THAT(client.messages, ElementsAre(testing::HasSubstr("There is no folder /proc/none")));
}

TEST_F(ConversionRunTest, ARecordingThatACameraSplitIsOneRow) {
    std::filesystem::create_directories(folder / "AVCHD/BDMV/STREAM");
    const std::vector<uint8_t> film =
        ReadWholeFile(MakeClip(folder / "film.m2ts", "-c:v libx264 -g 12 -c:a ac3 -mpegts_m2ts_mode 1", 6));
    const auto middle = film.begin() + ptrdiff_t(film.size() / 192 * 3 / 4 * 192);
    WriteWholeFile(folder / "AVCHD/BDMV/STREAM/00000.MTS", {film.begin(), middle});
    WriteWholeFile(folder / "AVCHD/BDMV/STREAM/00001.MTS", {middle, film.end()});
    WriteWholeFile(folder / "AVCHD/BDMV/STREAM/00002.MTS", film);  // another recording
    rows.clear();
    ASSERT_EQ(SourceAdder().AddFiles({TFSSpec(folder / "AVCHD")}, rows), noErr);
    const auto countClips = [&] {
        std::vector<int32_t> counts;
        for (const auto& row : rows) counts.push_back(row->GetCount());
        return counts;
    };
    EXPECT_EQ(countClips(), (std::vector{2, 1}));
    RegroupAssets(rows, true);
    EXPECT_EQ(countClips(), std::vector{3});
    RegroupAssets(rows, false);
    EXPECT_EQ(countClips(), (std::vector{2, 1}));
}

TEST_F(ConversionRunTest, ATitleOfSeveralClipsIsOneRow) {
    const std::string bdmv = folder / "Disc/BDMV/";
    const auto makeClip = [&](const char* name, double seconds) {
        MakeClip(bdmv + "STREAM/" + name, "-c:v libx264 -c:a ac3 -mpegts_m2ts_mode 1 -map 0 -map 1 -map 1",
                 seconds, "160x120");
    };
    std::filesystem::create_directories(bdmv + "STREAM");
    std::filesystem::create_directories(bdmv + "PLAYLIST");
    makeClip("00001.m2ts", 4);
    makeClip("00002.m2ts", 57);
    makeClip("00003.m2ts", 4);
    ByteWriter list;
    list.Text("MPLS0200").BE32(40).Zeros(32).BE16(0).BE16(2).BE16(0);
    for (const char* clip : {"00002", "00001"}) list.BE16(20).Text(clip).Text("M2TS").Zeros(11);
    WriteWholeFile(bdmv + "PLAYLIST/00000.mpls", list.Take());

    rows.clear();
    SourceAdder adder;
    ASSERT_EQ(adder.AddFiles({TFSSpec(folder / "Disc")}, rows), noErr);
    ASSERT_EQ(rows.size(), 1u);
    ASSERT_EQ(rows[0]->GetCount(), 2);
    ASSERT_EQ(adder.GetNotAdded().size(), 1u);
    EXPECT_EQ(adder.GetNotAdded()[0].reason, SourceNotAdded::kShortTitles);
    rows[0]->GetAsset(0)->SelectAudioTrack(1, false);
    rows[0]->ShareTracks(*rows[0]->GetAsset(0));
    EXPECT_EQ(rows[0]->GetAsset(1)->GetSelectedAudioTrack(), 1);

    // It waits whole when the disk falls silent behind its first clip.
    rows.clear();
    adder.diskPatience = 2;
    std::optional<StalledDisk> disk(bdmv + "STREAM/00001.m2ts");
    EXPECT_NE(adder.AddFiles({TFSSpec(folder / "Disc")}, rows), noErr);
    EXPECT_THAT(rows, testing::IsEmpty());
    disk.reset();
    adder.diskPatience = 60;
    EXPECT_EQ(adder.AddFiles(adder.TakeSilentSources(), rows), noErr);
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(rows[0]->GetCount(), 2);

    // Also when it does so before the disc's tables are read.
    adder.itemAdded = [&](const KavelAsset&) { awayPlace = bdmv.c_str(); };
    EXPECT_NE(adder.AddFiles({TFSSpec(folder / "a.mp4"), TFSSpec(folder / "Disc")}, rows), noErr);
    awayPlace = nullptr;
    EXPECT_THAT(adder.TakeSilentSources(), testing::Contains(TFSSpec(bdmv + "STREAM/00002.m2ts")));

    // Whoever takes everything out of the disc's folder means the disc.
    std::vector<TFSSpec> inside = {TFSSpec(bdmv + "STREAM")};
    for (const char* tables : {"index.bdmv", "MovieObject.bdmv"}) {
        WriteWholeFile(bdmv + tables, {0});
        inside.emplace_back(bdmv + tables);
    }
    rows.clear();
    EXPECT_EQ(SourceAdder().AddFiles(inside, rows), noErr);
    ASSERT_EQ(rows.size(), 1u);
    EXPECT_EQ(rows[0]->GetCount(), 2);

    // Asked for by its name, a clip is just that.
    rows.clear();
    std::filesystem::rename(bdmv + "STREAM", bdmv + "stream");
    ASSERT_EQ(SourceAdder().AddFiles({TFSSpec(bdmv + "stream/00002.m2ts")}, rows), noErr);
    EXPECT_EQ(rows[0]->GetCount(), 1);
    EXPECT_EQ(ChooseOutputFolder(*rows[0]->GetAsset(0), {kBesideSource, {}}).folder,
              TFSSpec(folder / "Disc"));

    std::filesystem::create_directories(folder / "DVD/VIDEO_TS");
    MakeClip(folder / "DVD/VIDEO_TS/VTS_01_1.VOB", "-c:v mpeg2video -c:a ac3 -f vob", 4);
    rows.clear();
    ASSERT_EQ(SourceAdder().AddFiles({TFSSpec(folder / "DVD")}, rows), noErr);
    EXPECT_EQ(ChooseOutputFolder(*rows[0]->GetAsset(0), {kBesideSource, {}}).folder, TFSSpec(folder / "DVD"));

    // A disc that is taken out meanwhile costs no other film.
    adder.itemAdded = [&](const KavelAsset&) { std::filesystem::remove_all(folder / "DVD"); };
    rows.clear();
    EXPECT_NO_THROW(adder.AddFiles({TFSSpec(folder / "DVD"), TFSSpec(folder / "a.mp4")}, rows));
    EXPECT_THAT(rows, testing::Not(testing::IsEmpty()));
}

TEST_F(ConversionRunTest, WhatAFileWasCutIntoIsOneRow) {
    const auto countPieces = [&](const std::string& name, const std::vector<uint8_t>& film, size_t joint,
                                 const std::string& next) {
        const auto middle = film.begin() + ptrdiff_t(joint);
        WriteWholeFile(folder / name, {film.begin(), middle});
        WriteWholeFile(folder / next, {middle, film.end()});
        rows.clear();
        EXPECT_EQ(SourceAdder().AddFiles({TFSSpec(folder / name), TFSSpec(folder / next)}, rows), noErr);
        return rows.front()->GetCount();
    };
    const std::vector<uint8_t> packs =
        ReadWholeFile(MakeClip(folder / "film.mpg", "-c:v mpeg2video -c:a mp2", 6));
    EXPECT_EQ(countPieces("a.mpg", packs, packs.size() / 2, "b.mpg"), 2);

    const std::vector<uint8_t> packets =
        ReadWholeFile(MakeClip(folder / "film.ts", "-c:v mpeg2video -c:a mp2", 6));
    const auto findPacket = [&](uint8_t high, uint8_t low) {
        size_t at = packets.size() / 188 / 2 * 188;
        while (packets[at + 1] != high || packets[at + 2] != low) at += 188;
        return at;
    };
    const size_t inPicture = findPacket(0x01, 0x00), atTables = findPacket(0x40, 0x00);
    EXPECT_EQ(countPieces("film.9.ts", packets, inPicture, "film.10.ts"), 2);
    EXPECT_EQ(countPieces("first.ts", packets, inPicture, "first001.ts"), 2);
    EXPECT_EQ(countPieces("first.ts", packets, inPicture, "first.ts.001"), 2);
    EXPECT_EQ(countPieces("at 2015.ts", packets, inPicture, "at 2115.ts"), 1) << "may be two programs";
    EXPECT_EQ(countPieces("part 1.ts", packets, atTables, "part 2.ts"), 1) << "may be two recordings";
}

TEST_F(ConversionRunTest, JoinedRowsAreOneJob) {
    ConversionRun run(rows, client, world);
    run.joinMode = true;
    Run(run);
    EXPECT_THAT(client.areRowsDone, ElementsAre(true, true, true));
    ASSERT_EQ(jobs.size(), 1u);
    EXPECT_EQ(jobs[0].sources.size(), 3u);

    std::filesystem::remove(folder / "c.mp4");
    Run(run);
    EXPECT_EQ(*client.ended, kErrNotFound);
    EXPECT_EQ(client.lastReported, "c.mp4");
    EXPECT_THAT(client.areRowsDone, ElementsAre(false, false, false));
    EXPECT_EQ(jobs.size(), 1u);
}

TEST_F(ConversionRunTest, TheJoinedSourceThatVanishesMeanwhileIsNamed) {
    results = {kErrNotFound};
    world.startJob = [&, start = world.startJob](KavelEncoderJob job) {
        std::filesystem::remove(folder / "b.mp4");
        start(std::move(job));
    };
    ConversionRun run(rows, client, world);
    run.joinMode = true;
    Run(run);
    EXPECT_EQ(client.lastReported, "b.mp4");
}

TEST_F(ConversionRunTest, JoinedRowsShowTheirOwnSubtitles) {
    const char kSubtitle[] = "1\n00:00:00,000 --> 00:00:01,000\nMMMMMMMM\n";
    WriteWholeFile(folder / "black.srt", {std::begin(kSubtitle), std::end(kSubtitle) - 1});
    rows.resize(1);
    for (const char* name : {"black.mp4", "black.ts"}) {
        RunFFmpeg("-f lavfi -i color=black:s=320x240:d=1 -c:v libx264 " + Quoted(folder / name));
        ASSERT_EQ(SourceAdder().AddFiles(std::vector{TFSSpec(folder / name)}, rows), noErr);
        rows.back()->GetAsset(0)->SelectSubtitle(0, false);
    }
    ConversionRun run(rows, client, ConversionWorld());
    run.joinMode = true;
    run.StartEncoding();
    while (!client.ended) platform::RunMainLoopSlice(0.01);
    ASSERT_EQ(client.outputs.size(), 1u);
    for (const char* time : {"1.5", "2.5"}) {
        RunFFmpeg(std::string("-ss ") + time + " -i " + Quoted(folder / ("out/" + client.outputs[0])) +
                  " -map 0:v:0 -frames:v 1 -pix_fmt gray -f rawvideo " + Quoted(folder / "picture"));
        EXPECT_GT(std::ranges::max(ReadWholeFile(folder / "picture")), 200) << time;
    }
}

TEST_F(ConversionRunTest, ThePersonDecidesBeforehandWhetherTheFilmsMayFillTheVolume) {
    // Enough for each, but not for all.
    world.getFreeBytes = [&](const TFSSpec&) {
        return int64_t(rows[0]->GetAsset(0)->GetEstimatedSize() * 2);
    };
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_EQ(*client.ended, kErrCancelled);
    EXPECT_EQ(client.questions, 1);
    EXPECT_TRUE(jobs.empty());
    EXPECT_EQ(client.runEnds, 1);

    client.goesOn = true;
    Run(run);
    EXPECT_THAT(client.areRowsDone, ElementsAre(true, true, true));
    EXPECT_EQ(client.questions, 2);

    // Volumes of memory cards take no file of 4 GiB.
    world.getFreeBytes = [](const TFSSpec&) { return int64_t(1) << 40; };
    for (const bool isCard : {false, true}) {
        world.hasFileSizeLimit = [&](const TFSSpec&) { return isCard; };
        EXPECT_EQ(FindLackOfRoom({{rows[0]->GetAsset(0), 5e9}}, world).size(), isCard ? 1u : 0u);
    }
}

TEST_F(ConversionRunTest, RoomIsNeededForTheFirstRowsPresetAndBesideWhatIsReplaced) {
    KavelAsset& first = *rows[0]->GetAsset(0);
    first.SelectPreset(int32_t(FourCC("H180")));
    for (size_t row : {1, 2}) rows[row]->SelectPreset(int32_t(FourCC("IpdS")));
    first.SetReplaceOutput(true);
    WriteWholeFile(folder / "out/a.mp4", std::vector<uint8_t>(100'000));
    for (const int margin : {-10, 10}) {
        world.getFreeBytes = [&](const TFSSpec&) { return int64_t(3 * first.GetEstimatedSize()) + margin; };
        ConversionRun run(rows, client, world);
        run.joinMode = true;
        Run(run);
        EXPECT_EQ(jobs.size(), margin > 0 ? 1u : 0u);
    }
}

TEST_F(ConversionRunTest, ACutToTheEndTakesTheSoundBehindTheLastPicture) {
    // An index stands for the time line on which a person marks the end.
    auto index = std::make_unique<MPEGStreamInfo>();
    index->AddEntry({.byteOffset = 0, .time = 0, .flags = MPEGStreamInfoEntry::kAccessPoint});
    index->SetEnd(1000, 90'000);
    KavelAsset& item = *rows[0]->GetAsset(0);
    item.SetStreamInfo(std::move(index));
    GorimMarkers cuts;
    cuts.Add({10'000, 20'000});
    cuts.Add({45'000, 90'000});
    item.SetCutRanges(cuts);
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_EQ(jobs.at(0).sources.at(0).cutRanges,
              (std::vector<GorimMarker>{{10'000, 20'000}, {45'000, GorimMarkers::kBehindAnyEnd}}));
}

TEST_F(ConversionRunTest, CutsThatLeaveNoPicturesAreNoDamage) {
    GorimMarkers cuts;
    cuts.Add({0, 45'000});
    rows[0]->GetAsset(0)->SetCutRanges(cuts);
    results = {kErrNoUsableStream};
    ConversionRun run(rows, client, world);
    Run(run);
    EXPECT_EQ(client.messages,
              std::vector<std::string>{"Outside the cuts “a” holds no pictures that can be converted"});
}

TEST_F(ConversionRunTest, AStopIsNoFailureUnlessItLosesWhatWasToBeKept) {
    std::optional<KavelEncoderJob> running;
    world.startJob = [&](KavelEncoderJob job) { running = std::move(job); };
    for (const bool isLost : {false, true}) {
        client.ended.reset();
        running.reset();
        ConversionRun run(rows, client, world);
        run.StartEncoding();
        while (!running) platform::RunMainLoopSlice(0.01);
        platform::RunMainLoopSlice(0.05);
        EXPECT_FALSE(client.ended);
        run.StopEncoding(true);
        const OSErr answer =
            running->progressProc(nullptr, movieProgressUpdatePercent, 0, 1, running->progressRefCon);
        EXPECT_EQ(answer, kErrEndOfFile);
        running->result->store(isLost ? kErrWrite : answer);
        running->running->store(false);
        while (!client.ended) platform::RunMainLoopSlice(0.01);
        EXPECT_EQ(*client.ended, kErrCancelled);
        EXPECT_THAT(client.areRowsDone, ElementsAre(false, false, false));
        EXPECT_EQ(client.messages.size(), isLost ? 1u : 0u);
    }
}

TEST(EncodingSpeed, SaysNothingBeforeItKnows) {
    EncodingSpeed speed;
    EXPECT_EQ(speed.GetFramesPerSecond(), 0);
    for (int second = 1; second <= 40; ++second) speed.Note(second, second * 25);
    EXPECT_EQ(speed.GetFramesPerSecond(), 25);
    EXPECT_EQ(EstimateTimeLeft(0, 100, 5), std::nullopt);
    EXPECT_EQ(EstimateTimeLeft(25, 100, 5), 15);
}
