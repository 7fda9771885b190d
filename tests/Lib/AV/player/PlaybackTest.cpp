#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/captions/overlay/AVCCOverlayController.h"
#include "Lib/AV/captions/overlay/KavelSubtitlesOverlay.h"
#include "core/BitStream.h"
#include "support/PlayerRig.h"
#include "support/SoundServer.h"

#include <fstream>
#include <random>

namespace av {
namespace {

constexpr int64_t kFrame = 3600;
const std::string kMPEG2 = "-c:v mpeg2video -g 12 -bf 2 -b:v 1M -sc_threshold 1000000000";
const std::string kH264 = "-c:v libx264 -preset veryfast -g 20 -bf 3 -sc_threshold 0 -pix_fmt yuv420p";

/// Gives an MPEG-2 video stream a pop-on caption: two characters a picture from the start, shown behind the
/// last of them and erased at a later picture.
std::string AddCaption(const std::string& path, const std::string& text, size_t erasedAt) {
    std::string pairs = "\x14\x20\x14\x70" + text + "\x14\x2F";
    pairs.resize(erasedAt * 2);
    pairs += "\x14\x2C";
    const auto byteAt = [&](size_t i) {
        const auto byte = uint8_t(i < pairs.size() ? pairs[i] : 0);
        return uint8_t(std::popcount(byte) % 2 ? byte : byte | 0x80);
    };
    const std::vector<uint8_t> plain = ReadWholeFile(path);
    std::vector<uint8_t> marked;
    size_t count = 0, groupStart = 0, number = 0;
    for (size_t i = 0; i < plain.size(); marked.push_back(plain[i++])) {
        const uint32_t code = i + 6 < plain.size() ? GetBE32(&plain[i]) : 0;
        if (code == 0x1B8) groupStart = count;
        if (code == 0x100) number = groupStart + (GetBE16(&plain[i + 4]) >> 6);
        if (code != 0x101) continue;
        marked.insert(marked.end(), {0, 0, 1, 0xB2, 'G', 'A', '9', '4', 3, 0x41, 0xFF, 0xFC,
                                     byteAt(number * 2), byteAt(number * 2 + 1), 0xFF});
        ++count;
    }
    WriteWholeFile(path, marked);
    return path;
}

class Playback : public testing::Test {
protected:
    std::string Make(const std::string& name, const std::string& coding, double seconds, int first = 0,
                     const std::string& size = "320x240") {
        return MakeNumberedClip(folder_ / name, coding, seconds, "25", size, first);
    }
    std::string Join(const std::string& name, const std::string& first, const std::string& second) {
        RunCommand("cat " + Quoted(first) + " " + Quoted(second) + " > " + Quoted(folder_ / name));
        return folder_ / name;
    }

    /// On a machine that keeps up, no picture is dropped.
    static void ExpectPlaysAll(const IndexedClip& clip, const std::vector<int>& expected,
                               const std::function<void(PlayerRig::Movie&)>& change = nullptr) {
        ExpectOneGoodAttempt([&] {
            PlayerRig player(clip, change);
            player.Seek(0);
            const std::vector<int> numbers = player.PlayToEnd();
            EXPECT_TRUE(RunUntil([&] { return player.screen->GetLast() == expected.front(); }))
                << "no rewind";
            return numbers == expected ? ""
                                       : testing::PrintToString(numbers.size()) +
                                             testing::PrintToString(Missing(expected, numbers));
        });
    }
    static std::vector<int> Missing(std::vector<int> expected, const std::vector<int>& shown) {
        std::erase_if(expected, [&](int number) { return std::ranges::count(shown, number) == 1; });
        return expected;
    }
    static void RunPostedCalls() {
        bool isThrough = false;
        platform::CallOnMainLoop([&] { isThrough = true; });
        RunUntil([&] { return isThrough; });
    }

    ScratchFolder folder_;
    SoundDevices noDevices_{""};
};

TEST_F(Playback, PlaysFromTheFirstPictureToTheLastAndStops) {
    const struct {
        std::string name, coding;
    } cases[] = {
        {"mpeg2.ts", kMPEG2 + " -c:a mp2"},
        {"h264.ts", kH264 + " -c:a aac"},
        {"mpeg4.ts", "-c:v mpeg4 -g 15 -bf 2 -c:a ac3"},
        {"silent.ts", kMPEG2 + " -an"},
        {"interlaced.vob", kMPEG2 + " -flags +ildct+ilme -vf setfield=tff -c:a ac3 -f dvd"},
        {"h264.vob", kH264 + " -c:a mp2 -f vob"},
        {"mpeg4.vob", "-c:v mpeg4 -g 15 -bf 2 -c:a mp2 -f vob"},
        {"silent.mpg", "-c:v mpeg1video -bf 2 -an -f mpeg"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        ExpectPlaysAll(IndexedClip(Make(test.name, test.coding, 1.2)), Count(0, 30));
    }
    ExpectPlaysAll(IndexedClip(Make("one.ts", kMPEG2 + " -c:a mp2", 0.04)), {0});
}

TEST_F(Playback, ADVDTitleSetPlaysAcrossItsFilesWithoutBeingPositioned) {
    const IndexedClip clip(Make("whole.vob", kMPEG2 + " -c:a ac3 -f dvd", 1.2));
    const auto partSize = int64_t(std::filesystem::file_size(clip.path) / 2048 / 3 + 1) * 2048;
    RunCommand("cd " + Quoted(folder_.GetPath()) +
               " && split -a1 --numeric-suffixes=1 --additional-suffix=.VOB -b" + std::to_string(partSize) +
               " whole.vob VTS_01_");
    ExpectOneGoodAttempt([&] {
        PlayerRig player(clip, [&](PlayerRig::Movie& movie) {
            const auto parts = std::make_shared<CVOBFile>(TFSSpec(folder_ / "VTS_01_1.VOB"), partSize);
            movie.dataSource = std::make_unique<AVMovieBigFileDataSource>(parts, false);
        });
        EXPECT_TRUE(RunUntil([&] { return player.screen->GetLast() == 0; }));
        const std::vector<int> numbers = player.PlayToEnd();
        return numbers == Count(0, 30) ? "" : testing::PrintToString(numbers);
    });
}

TEST_F(Playback, PlaysAcrossWrappingStampsJoinsAndChangesOfSize) {
    const std::string ts = kMPEG2 + " -c:a mp2";
    const std::string clips[] = {
        Make("wrap.ts", ts + " -output_ts_offset 95441", 2),
        Join("back.ts", Make("a.ts", ts + " -output_ts_offset 500", 1), Make("b.ts", ts, 1, 25)),
        Join("forward.ts", Make("c.ts", kH264 + " -x264-params b-adapt=0 -an", 1),
             Make("d.ts", kH264 + " -an -output_ts_offset 500", 1, 25)),
        Join("size.vob", Make("a.vob", ts + " -f dvd -output_ts_offset 9", 1),
             Make("b.vob", ts + " -f dvd", 1, 25, "480x272")),
    };
    for (const std::string& path : clips) {
        SCOPED_TRACE(path);
        ExpectPlaysAll(IndexedClip(path), Count(0, 50));
    }
    const std::string fast = MakeNumberedClip(folder_ / "e.ts", kH264 + " -c:a mp2", 2, "50", "320x240");
    ExpectPlaysAll(IndexedClip(Join("slower.ts", fast, Make("f.ts", ts, 1, 100))), Count(0, 125));
}

TEST_F(Playback, PicturesGoOnWhereAudioIsMissing) {
    for (const std::string kept : {"not(between(t,0.5,1.1))", "not(between(t,0.4,2.2))", "gte(t,1.5)"}) {
        SCOPED_TRACE(kept);
        const IndexedClip clip(
            Make("a.ts", kMPEG2 + " -c:a mp2 -pes_payload_size 0 -af \"aselect='" + kept + "'\"", 3));
        ExpectPlaysAll(clip, Count(0, 75));
    }
}

TEST_F(Playback, PicturesThatReferAcrossAGapAreLeftOutAndNoOthers) {
    const std::string even = " -g 12 -bf 2 -c:a mp2";
    for (const std::string& coding : {kMPEG2 + even, kH264 + " -x264-params open-gop=1:b-adapt=0" + even}) {
        SCOPED_TRACE(coding);
        const IndexedClip whole(Make("whole.ts", coding, 2.4));
        std::vector<uint8_t> bytes = ReadWholeFile(whole.path);
        bytes.erase(bytes.begin() + whole.entries[2].position, bytes.begin() + whole.entries[3].position);
        WriteWholeFile(folder_ / "gap.ts", bytes);
        std::vector<int> expected = Count(0, 60);
        expected.erase(expected.begin() + 22, expected.begin() + 36);
        ExpectPlaysAll(IndexedClip(folder_ / "gap.ts"), expected);
    }
}

TEST_F(Playback, AudioThatOnlyTheAnalysisRecognizesIsHeard) {
    const std::tuple<const char*, const char*, AVAudioCodec> cases[] = {
        {"no-dvd-rate.vob", " -c:a pcm_s16be -f vob -v fatal", kAudioCodecDVDLPCM},
        {"unregistered.ts", " -c:a dca -strict -2", kAudioCodecDTS}};
    for (const auto& [name, coding, codec] : cases) {
        PlayerRig player(IndexedClip(Make(name, kMPEG2 + coding, 0.6)));
        player.PlayToEnd();
        EXPECT_EQ(player.screen->audioCodec, codec);
    }
}

TEST_F(Playback, ASubtitleThatBeganBeforeASeeksTargetIsShown) {
    Make("plain.mpg", "-target pal-dvd", 8, 0, "720x576");
    RunFFmpeg("-f lavfi -i color=white:size=120x40,format=rgb24 -frames:v 1 " + Quoted(folder_ / "box.png"));
    std::ofstream(folder_ / "list.xml")
        << "<subpictures format='PAL'><stream><spu start='0:00:01' end='0:00:06' image='box.png' "
           "xoffset='300' yoffset='480'/></stream></subpictures>";
    RunCommand("cd " + Quoted(folder_.GetPath()) + " && spumux -m dvd list.xml < plain.mpg > a.vob");
    RunFFmpeg("-i " + Quoted(folder_ / "a.vob") + " -map 0:v -map 0:a -map 0:s -c copy -c:s dvbsub " +
              Quoted(folder_ / "a.ts"));

    for (const IndexedClip& clip : {IndexedClip(folder_ / "a.vob"), IndexedClip(folder_ / "a.ts")}) {
        SCOPED_TRACE(clip.path);
        PlayerRig player(clip);
        player->GetPIDInterface().SetStream(kSlotSubtitles, PlayerRig::EntryOf(clip.info.subtitles.at(0)));
        player->GetPIDInterface().ApplyStreams(false);
        const auto clock = [&] { return AVOverlayTimes{player->GetCurrentTime(), player->GetClockTime()}; };
        KavelSubtitlesOverlay subtitles(AVWindow::Create({}, false), clock);
        subtitles.SetVideoSize(720, 576);
        subtitles.SetEnabled(true);
        player->GetPublicInterface().GetVBIInterface().SetSubtitleClient(&subtitles);
        for (const auto& [number, isShown] : {std::pair(130, true), {175, false}, {80, true}, {10, false}}) {
            EXPECT_EQ(player.Seek(number * kFrame), number);
            RunPostedCalls();
            subtitles.SetTimes(clock());
            EXPECT_EQ(subtitles.IsShowing(), isShown) << number;
        }
    }
}

TEST_F(Playback, ACaptionThatBeganBeforeASeeksTargetIsShown) {
    // The text runs across several groups of pictures, and gets out of order with their B pictures.
    const std::string text = "The quick brown fox jumps over";
    const std::string video = AddCaption(Make("a.m2v", kMPEG2 + " -g 7 -an", 6), text, 100);
    for (const std::string name : {"mpeg2.ts", "mpeg2.vob", "h264.ts"}) {
        SCOPED_TRACE(name);
        RunFFmpeg("-fflags +genpts -i " + Quoted(video) + " -f lavfi -i sine=d=6 -c:a mp2 " +
                  (name == "h264.ts" ? kH264 + " -g 7 -a53cc 1 " : "-c:v copy ") + Quoted(folder_ / name));
        PlayerRig player((IndexedClip(folder_ / name)));
        AVCCOverlayController captions(AVWindow::Create({}, false), [&] {
            return AVOverlayTimes{player->GetCurrentTime(), player->GetClockTime()};
        });
        player->GetPublicInterface().GetVBIInterface().SetEventReference(captions.GetReference());
        for (const auto& [number, isShown] :
             {std::pair(90, true), {134, false}, {22, true}, {16, false}, {45, true}}) {
            EXPECT_EQ(player.Seek(number * kFrame), number);
            RunPostedCalls();
            std::string shown;
            for (const CaptionRun& run : captions.GetScreen().GetRuns())
                for (const CaptionCell& cell : run.cells) shown += char(cell.character);
            EXPECT_EQ(shown, isShown ? text : "") << number;
        }
    }
}

TEST_F(Playback, PlaysAndSeeksWithAProbedIndex) {
    const std::string even = kMPEG2 + " -minrate 1M -maxrate 1M -bufsize 100k -c:a mp2";
    for (const IndexedClip& clip :
         {IndexedClip(Make("a.ts", even, 2)), IndexedClip(Make("a.vob", even + " -f dvd", 2))}) {
        SCOPED_TRACE(clip.path);
        const auto probe = [&](PlayerRig::Movie& movie) {
            movie.metaData = std::make_shared<AVPSMetaData>(*movie.dataSource);
            if (clip.IsTransportStream())
                movie.metaData = std::make_shared<AVTSMetaData>(*movie.dataSource, clip.info.video.streamID);
        };
        ExpectPlaysAll(clip, Count(0, 50), probe);
        EXPECT_NEAR(PlayerRig(clip, probe).Seek(25 * kFrame), 25, 18);
    }
}

TEST_F(Playback, APausedSeekShowsExactlyThePictureOfThatTime) {
    const std::string ts = kMPEG2 + " -c:a mp2";
    const std::string clips[] = {
        Make("open-gop.ts", ts + " -output_ts_offset 36000", 4),
        Make("h264.ts", kH264 + " -x264-params open-gop=1 -c:a aac", 4),
        Make("mpeg4.ts", "-c:v mpeg4 -g 15 -bf 2 -c:a mp2", 4),
        Make("wrap.ts", ts + " -output_ts_offset 95440", 4),
        Join("joined.ts", Make("a.ts", ts + " -output_ts_offset 500", 2), Make("b.ts", ts, 2, 50)),
        Make("interlaced.vob", kMPEG2 + " -flags +ildct+ilme -vf setfield=tff -c:a ac3 -f dvd", 4),
        Make("shared-packs.vob", ts + " -f vob", 4),
        Make("h264.vob", kH264 + " -b:v 1M -maxrate 1M -bufsize 100k -nal-hrd cbr -c:a mp2 -f vob", 4),
    };
    std::mt19937 random(3);
    for (const std::string& path : clips) {
        SCOPED_TRACE(path);
        ASSERT_EQ(ReadNumbers(path), Count(0, 100));
        PlayerRig player((IndexedClip(path)));
        std::vector<int> numbers = Count(0, 100);
        std::ranges::shuffle(numbers, random);
        for (const int number : numbers) {
            // Between two pictures the later one counts.
            EXPECT_EQ(player.Seek(number * kFrame - (number % 2) * kFrame / 2), number);
            EXPECT_NEAR(player->GetCurrentTime(), number * kFrame, 1);
        }
        EXPECT_EQ(player.Seek(player->GetEndTime() + 5), 99);
        EXPECT_EQ(player.Seek(-5), 0);
    }
}

TEST_F(Playback, ASeekLeadsIntoTheRecordingOfAnotherRecorder) {
    const std::string first = Make("a.ts", kMPEG2 + " -c:a mp2", 2);
    const std::string second =
        Make("b.ts", kMPEG2 + " -c:a ac3 -output_ts_offset 500 -mpegts_start_pid 0x120 -mpegts_service_id 7",
             2, 50);
    PlayerRig player(IndexedClip(Join("joined.ts", first, second)));
    for (const int number : {75, 25, 60, 10}) EXPECT_EQ(player.Seek(number * kFrame), number);
}

/// The pictures before the other coding are shown first, however few they are.
TEST_F(Playback, BeginsShortlyBeforeAnotherCoding) {
    const std::string first = Make("a.ts", kH264 + " -c:a ac3", 2);
    PlayerRig player(IndexedClip(Join("joined.ts", first, Make("b.ts", kMPEG2 + " -c:a mp2", 1, 50))));
    player.Seek(42 * kFrame);
    EXPECT_EQ(player.PlayToEnd().back(), 74);
}

TEST_F(Playback, ASeekIntoAGradualRefreshBeginsEarlier) {
    PlayerRig player(IndexedClip(Make("a.ts", kH264 + " -bf 0 -x264-params intra-refresh=1 -an", 4)));
    ExpectOneGoodAttempt([&] {
        const std::vector numbers = {player.Seek(42 * kFrame), player.Seek(21 * kFrame)};
        return numbers == std::vector{42, 21} ? "" : testing::PrintToString(numbers);
    });
}

TEST_F(Playback, BeginsAnywhereThoughTheOnlySequenceHeaderStandsAtTheStart) {
    const std::string film = Make("a.mpg", "-c:v mpeg1video -g 12 -bf 2 -c:a mp2", 4);
    std::vector<uint8_t> bytes = ReadWholeFile(film);
    constexpr uint8_t kHeader[] = {0, 0, 1, 0xB3};
    std::span<uint8_t> rest(std::ranges::search(bytes, kHeader).end(), bytes.end());
    for (auto next = std::ranges::search(rest, kHeader); !next.empty();
         next = std::ranges::search(rest, kHeader)) {
        std::ranges::fill_n(next.begin(), 12, uint8_t());
        rest = {next.begin(), rest.end()};
    }
    WriteWholeFile(film, bytes);
    PlayerRig player((IndexedClip(film)));
    for (const int number : {60, 80, 5}) EXPECT_EQ(player.Seek(number * kFrame), number);
}

TEST_F(Playback, StepsReversesAndGoesOnFromWhereItIs) {
    for (const IndexedClip& clip : {IndexedClip(Make("a.ts", kMPEG2 + " -c:a mp2", 3)),
                                    IndexedClip(Make("b.ts", kH264 + " -c:a aac", 3)),
                                    IndexedClip(Make("a.vob", kMPEG2 + " -c:a ac3 -f dvd", 3))}) {
        SCOPED_TRACE(clip.path);
        PlayerRig player(clip);
        player.Seek(45 * kFrame);
        EXPECT_FALSE(player->StepFrame(-1));
        EXPECT_TRUE(RunUntil([&] { return !player->IsSeeking(); }));
        for (int number = 46; number < 52; ++number) {
            ASSERT_TRUE(
                RunUntil([&] { return player.screen->GetLast() >= number || !player->StepFrame(1); }));
            EXPECT_EQ(player.screen->GetLast(), number);
        }

        ExpectOneGoodAttempt([&]() -> std::string {
            player.Seek(60 * kFrame);
            player.screen->Clear();
            player->SetRate(-2);
            const std::vector<int> numbers = player.PlayToEnd();
            EXPECT_EQ(player->GetRate(), 1);
            const auto reversed = std::ranges::find(numbers, 0);
            const bool isGood = reversed != numbers.end() && reversed - numbers.begin() >= 14 &&
                                numbers[0] <= 60 && numbers[0] >= 56 &&
                                std::is_sorted(numbers.begin(), reversed, std::greater());
            return isGood ? "" : testing::PrintToString(numbers);
        });
    }
}

// Every second field is white; the others grow brighter from frame to frame.
/// Keeps a pixel of each field.
struct FieldScreen : AVChunkClient {
    using AVChunkClient::ReceiveChunk;
    void ReceiveChunk(const AVDecodedVideoChunk& chunk) override {
        if (!chunk.frame) return;
        AVImageBuffer& image = *chunk.frame->GetImageBuffer();
        for (const int row : {0, 1})
            luma[row] = image.GetBaseAddress()[(60 + row) * image.GetRowBytes() + 201];
    }
    std::atomic<int> luma[2] = {};
};

TEST_F(Playback, ASeekShowsOnlyTheFirstFieldOfAnInterlacedFrame) {
    for (const std::string size : {"320x128", "1280x128"}) {  // woven and blended while they play
        RunFFmpeg("-f lavfi -i \"color=size=" + size + ":rate=50:duration=1,geq=cb=128:cr=128:" +
                  "lum='if(mod(N,2),235,30+2*N)',interlace=lowpass=0\" -flags +ildct+ilme -vf setfield=tff " +
                  kMPEG2 + " " + Quoted(folder_ / "fields.ts"));
        PlayerRig player(IndexedClip(folder_ / "fields.ts"));
        const auto screen = std::make_shared<FieldScreen>();
        player->SetChunkClient(screen);
        for (const int frame : {17, 0, 12, 9}) {
            if (frame == 12) player->SetRate(4);  // too fast to weave
            player.Seek(frame * kFrame);
            for (const int luma : screen->luma) EXPECT_NEAR(luma, 30 + 4 * frame, 2) << size;
        }
    }
}

TEST_F(Playback, ASeekKeepsBothFieldsOfWhatStandsStill) {
    const struct {
        int bPictures, largeKind;
        std::vector<int> frames;
    } cases[] = {{2, kDeinterlaceByBlend, {17, 15, 4, 1}},
                 {0, kDeinterlaceByWeave, {12}}};  // 12 begins a group
    for (const auto& test : cases) {
        RunFFmpeg("-f lavfi -i \"color=size=320x128:duration=1,geq=cb=128:cr=128:lum='100+20*mod(Y,2)'\" " +
                  kMPEG2 + " -flags +ildct+ilme -vf setfield=tff -bf " + std::to_string(test.bPictures) +
                  " " + Quoted(folder_ / "lines.ts"));
        PlayerRig player(IndexedClip(folder_ / "lines.ts"));
        const auto screen = std::make_shared<FieldScreen>();
        player->SetChunkClient(screen);
        player->SetVideoSettings({kDeinterlaceByWeave, test.largeKind});
        player.Seek(0);
        for (const int frame : test.frames) {
            player.Seek(frame * kFrame);
            EXPECT_EQ(player->GetCurrentTime(), frame * kFrame);
            EXPECT_NEAR(screen->luma[1] - screen->luma[0], 20, 5) << frame;
        }
    }
}

TEST_F(Playback, ASeekTellsWhatItPassedOverAndEndsFastPlayAtTheEnd) {
    PlayerRig player(IndexedClip(Make("a.ts", kMPEG2 + " -c:a mp2", 2)));
    player.Seek(17 * kFrame);
    EXPECT_EQ(player->GetResultTime(), 16 * kFrame);
    player.Seek(0);
    EXPECT_EQ(player->GetResultTime(), -1);

    player->SetRate(8);
    EXPECT_EQ(player.Seek(player->GetEndTime()), 49);
    EXPECT_EQ(player->GetRate(), 1);
    player->SetRate(-2);
    EXPECT_EQ(player->GetRate(), -2);
}

TEST_F(Playback, ReversesToTheStartWithAProbedIndex) {
    const IndexedClip clip(Make("a.ts", kMPEG2 + " -c:a mp2", 3));
    PlayerRig player(clip, [&](PlayerRig::Movie& movie) {
        movie.metaData = std::make_shared<AVTSMetaData>(*movie.dataSource, clip.info.video.streamID);
    });
    player.Seek(55 * kFrame);
    player->SetRate(-2);
    const std::vector<int> numbers = player.PlayToEnd();
    EXPECT_GT(numbers.front(), 40);
    EXPECT_LT(std::ranges::min(numbers), 12) << testing::PrintToString(numbers);
}

TEST_F(Playback, AnotherAudioTrackGoesOnAtTheSamePlace) {
    for (const char* container : {"mpegts", "dvd"}) {
        const IndexedClip clip(Make(container == std::string("dvd") ? "a.vob" : "a.ts",
                                    kMPEG2 + " -map 0 -map 1 -map 1 -c:a:0 mp2 -c:a:1 ac3 -f " + container,
                                    3));
        ASSERT_EQ(clip.info.audio.size(), 2u);
        PlayerRig player(clip);
        player.Seek(30 * kFrame);
        ASSERT_TRUE(RunUntil([&] { return player.screen->audioCodec != 0; }));
        const int firstCodec = player.screen->audioCodec;
        player.screen->Clear();
        player->GetPIDInterface().SetStream(kSlotAudio, PlayerRig::EntryOf(clip.info.audio[1]));
        player->GetPIDInterface().ApplyStreams(false);
        EXPECT_TRUE(RunUntil(
            [&] { return player.screen->audioCodec != firstCodec && player.screen->GetLast() >= 0; }));
        EXPECT_EQ(player.screen->GetLast(), 30);
        EXPECT_EQ(player->GetStatus().audioID, clip.info.audio[1].streamID);
    }
}

TEST_F(Playback, AudioWithoutVideoPlaysToItsEnd) {
    PlayerRig player(IndexedClip(Make("a.ts", "-vn -c:a mp2", 2)));
    player.Seek(0);
    player->SetPaused(false);
    int64_t latest = 0;
    EXPECT_TRUE(RunUntil([&] {
        latest = std::max(latest, player->GetCurrentTime());
        return player->IsPaused();
    }));
    EXPECT_NEAR(latest, 180'000, 9000);
    EXPECT_FALSE(player->GetStatus().videoPresent);
}

TEST_F(Playback, AudioBehindTheLastPictureIsHeardAndSought) {
    const std::string firstSecond = " -vf trim=end_frame=25 ";
    for (const auto& [name, coding] : {std::pair("a.ts", kH264 + firstSecond + "-c:a mp2"),
                                       {"a.mpg", kMPEG2 + firstSecond + "-c:a ac3 -f dvd"}}) {
        SCOPED_TRACE(name);
        const IndexedClip clip(Make(name, coding, 3));
        EXPECT_EQ(std::ranges::count(clip.entries, kTicksPerSecond, &AVMovieIndexEntry::time), 1);
        EXPECT_NEAR(double(clip.entries.back().time), 3 * kTicksPerSecond, 3000);
        ExpectPlaysAll(clip, Count(0, 25));

        PlayerRig player(clip);
        EXPECT_EQ(player.Seek(2 * kTicksPerSecond), 24);
        EXPECT_EQ(player->GetCurrentTime(), 2 * kTicksPerSecond);
        const int64_t start = AVMicroseconds();
        player->SetPaused(false);
        EXPECT_TRUE(RunUntil([&] { return player->GetCurrentTime() > 2.7 * kTicksPerSecond; }));
        EXPECT_GT(AVMicroseconds() - start, 500'000);
    }
}

TEST_F(Playback, AGrowingFilePlaysOn) {
    for (const IndexedClip& clip : {IndexedClip(Make("a.ts", kMPEG2 + " -c:a mp2", 3)),
                                    IndexedClip(Make("a.vob", kMPEG2 + " -c:a mp2 -f dvd", 3))}) {
        const auto index = std::make_shared<AVMovieMetaData>(true);
        for (const AVMovieIndexEntry& entry : std::span(clip.entries).first(3)) index->Append(entry);
        PlayerRig player(clip, [&](PlayerRig::Movie& movie) {
            movie.metaData = index;
            static_cast<ThrottledFile&>(*movie.dataSource).length = clip.entries[3].position + 777;
        });
        player.Seek(0);
        player->SetPaused(false);
        ASSERT_TRUE(RunUntil([&] { return player->IsAtEndOfData() && player.screen->GetLast() > 5; }));
        EXPECT_LT(player.screen->GetLast(), 40);
        for (const AVMovieIndexEntry& entry : std::span(clip.entries).subspan(3)) index->Append(entry);
        player.file->length = INT64_MAX;
        EXPECT_TRUE(RunUntil([&] { return player.screen->GetLast() > 55; }));
        EXPECT_FALSE(player->IsPaused());
    }
}

TEST_F(Playback, DamagedStreamsPlayOnBehindTheDamage) {
    std::mt19937 random(5);
    for (const std::string& path :
         {Make("a.ts", kMPEG2 + " -c:a mp2", 4), Make("b.ts", kH264 + " -c:a ac3", 4),
          Make("a.vob", kMPEG2 + " -c:a ac3 -f dvd", 4)}) {
        SCOPED_TRACE(path);
        std::vector<uint8_t> bytes = ReadWholeFile(path);
        const auto third = bytes.begin() + ptrdiff_t(bytes.size() / 3);
        for (int i = 0; i < 300; ++i) third[random() % 8000] = uint8_t(random());
        bytes.erase(third + 3000, third + 4001);
        WriteWholeFile(path, bytes);
        const IndexedClip clip(path);
        ExpectOneGoodAttempt([&] {
            PlayerRig player(clip);
            player.Seek(0);
            const std::vector<int> numbers = player.PlayToEnd();
            return Missing(Count(65, 100), numbers).empty() ? "" : testing::PrintToString(numbers);
        });
    }
}

}  // namespace
}  // namespace av
