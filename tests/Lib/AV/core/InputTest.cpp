#include "Lib/AV/core/input/AVHeuristicMetaData.h"
#include "Lib/AV/core/input/AVTimeStampSplicer.h"
#include "core/text/Languages.h"
#include "support/StreamInput.h"
#include "support/Tools.h"

namespace av {
namespace {

std::vector<uint8_t> Join(const std::vector<TCounted<AVFrame>>& frames) {
    std::vector<uint8_t> bytes;
    for (const auto& frame : frames)
        bytes.insert(bytes.end(), frame->GetPayload().begin(), frame->GetPayload().end());
    return bytes;
}

std::vector<uint8_t> Extract(const std::string& path, const std::string& stream) {
    const std::string bytes =
        RunCommand("ffmpeg -v error -i " + Quoted(path) + " -map 0:" + stream + " -c copy -f data -");
    return {bytes.begin(), bytes.end()};
}

int32_t Language(const char (&code)[4]) {
    return int32_t(NormalizeLanguageCode(uint32_t(code[0] << 16 | code[1] << 8 | code[2])));
}

/// PIDs from 0x100 on: MPEG-2 with English and German audio, then MPEG-4 with French audio.
std::string MakeTwoPrograms(const ScratchFolder& folder) {
    return MakeClip(
        folder / "two.ts",
        "-map 0 -map 1 -map 1 -map 0 -map 1 -c:v:0 mpeg2video -c:v:1 mpeg4 -c:a:0 mp2 -c:a:1 ac3 -c:a:2 aac "
        "-metadata:s:a:0 language=eng -metadata:s:a:1 language=deu -metadata:s:a:2 language=fra "
        "-program program_num=7:st=0:st=1:st=2 -program program_num=9:st=3:st=4",
        1);
}

TEST(TransportStream, ProgramAndLanguageChooseTheStreams) {
    const ScratchFolder folder;
    const std::string path = MakeTwoPrograms(folder);
    const struct {
        int32_t program, language;
        const char *video, *audio;
    } cases[] = {{-1, Language("eng"), "v:0", "a:0"},
                 {7, Language("ger"), "v:0", "a:1"},
                 {9, Language("eng"), "v:1", "a:2"}};
    for (const auto& test : cases) {
        StreamInput input(ReadWholeFile(path), kContainerTransportStream, test.program);
        input.GetStreams().SetPreference(kSlotAudio, {kNoPID, kStreamUnspecified, test.language});
        input.Read();
        EXPECT_EQ(input.GetStreams().GetProgramNumbers(), (std::vector{7, 9}));
        EXPECT_EQ(Join(input.video), Extract(path, test.video));
        EXPECT_EQ(Join(input.audio), Extract(path, test.audio));
    }

    // With no program the host's choice stands, also across a seek; in fast play without its audio.
    StreamInput input(ReadWholeFile(path), kContainerTransportStream, 0);
    input.GetStreams().SetStream(kSlotVideo, {0x103, kStreamMPEG4Video});
    input.GetStreams().SetStream(kSlotAudio, {0x102, kStreamAC3});
    EXPECT_TRUE(input.GetStreams().ApplyStreams(false));
    EXPECT_FALSE(input.GetStreams().ApplyStreams(false));
    input.rate = 2;
    input.source->Reset();
    input.Read();
    EXPECT_EQ(Join(input.video), Extract(path, "v:1"));
    EXPECT_TRUE(input.audio.empty());
}

// Joined recordings: the second recorder gave other PIDs and coded otherwise.
TEST(TransportStream, TheHostsChoiceIsFollowedIntoAnotherRecording) {
    const ScratchFolder folder;
    const std::string first = MakeClip(folder / "a.ts", "-c:v mpeg2video -c:a mp2", 1);
    const std::string second = MakeClip(
        folder / "b.ts", "-map 1 -map 0 -c:v mpeg4 -c:a ac3 -mpegts_start_pid 0x120 -mpegts_service_id 7", 1);
    std::vector<uint8_t> bytes = ReadWholeFile(first);
    const size_t joint = bytes.size();
    std::ranges::copy(ReadWholeFile(second), std::back_inserter(bytes));

    StreamInput input(bytes, kContainerTransportStream, 0);
    input.GetStreams().SetStream(kSlotVideo, {0x100, kStreamMPEGVideo});
    input.GetStreams().SetStream(kSlotAudio, {0x101, kStreamMPEGAudio});
    input.GetStreams().ApplyStreams(false);
    const auto readFrom = [&](size_t position) {
        input.video.clear();
        input.audio.clear();
        input.source->Reset();
        input.Read(int64_t(position));
    };
    readFrom(joint);
    EXPECT_EQ(Join(input.video), Extract(second, "v"));
    EXPECT_EQ(Join(input.audio), Extract(second, "a"));
    readFrom(0);
    EXPECT_EQ(input.video.front()->GetType(), kFrameMPEG12);
    EXPECT_EQ(input.audio.front()->GetType(), kFrameMPEGAudio);
    EXPECT_EQ(input.audio.back()->GetType(), kFrameAC3);
}

TEST(TransportStream, FindsItsPacketsAnywhereAndMeasuresTheDataRate) {
    const ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "a.ts", "-c:v mpeg2video -b:v 2M -minrate 2M -maxrate 2M -bufsize 100k -c:a mp2");
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    bytes.insert(bytes.begin() + 500 * kTSPacketSize, 77, 0);
    bytes.insert(bytes.begin(), {1, 2, kTSSyncByte, 3, 4});
    StreamInput input(bytes, kContainerTransportStream);
    input.Read(0, 1000);
    EXPECT_EQ(Join(input.video), Extract(path, "v"));
    AVPlayerStatus status;
    input.source->GetStatus(status);
    EXPECT_NEAR(status.dataRate, 250'000, 15'000);
    EXPECT_EQ(status.videoID, 0x100);
    EXPECT_FALSE(status.hasTimeJump);
}

std::vector<uint8_t> MakeRecordingInformation(uint16_t seed,
                                              std::initializer_list<AVStreamPIDEntry> streams) {
    std::vector<uint8_t> loop = {0xFE,
                                 5,
                                 2,
                                 0xB6,
                                 0x75,
                                 0x79,
                                 0x64,
                                 0xFE,
                                 uint8_t(2 + 8 * streams.size()),
                                 1,
                                 uint8_t(streams.size())};
    for (const AVStreamPIDEntry& stream : streams) {
        loop.insert(loop.end(),
                    {0, 0, 0, uint8_t(stream.key), 0, 0, uint8_t(stream.pid >> 8), uint8_t(stream.pid)});
    }
    std::vector<uint8_t> packet = {kTSSyncByte,
                                   0x5F,
                                   0xFE,
                                   uint8_t(0x10 | seed),
                                   0,
                                   0xFE,
                                   0xB0,
                                   uint8_t(17 + loop.size()),
                                   0,
                                   0,
                                   0xC1,
                                   0,
                                   0,
                                   'G',
                                   'o',
                                   'r',
                                   'm',
                                   0,
                                   uint8_t(seed),
                                   0,
                                   uint8_t(loop.size())};
    std::ranges::copy(loop, std::back_inserter(packet));
    packet.resize(kTSPacketSize, 0xFF);
    return packet;
}

TEST(TransportStream, ARecordingNamesItsStreamsItself) {
    const ScratchFolder folder;
    const std::string path = MakeTwoPrograms(folder);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    const auto first = MakeRecordingInformation(1, {{0x103, kStreamMPEG4Video}, {0x102, kStreamAC3}});
    const auto second = MakeRecordingInformation(2, {{0x103, kStreamMPEG4Video}, {0x101, kStreamMPEGAudio}});
    bytes.insert(bytes.begin() + ptrdiff_t(bytes.size() / kTSPacketSize * 2 / 3 * kTSPacketSize),
                 second.begin(), second.end());
    bytes.insert(bytes.begin(), first.begin(), first.end());

    StreamInput input(bytes, kContainerRecording, 0);
    input.Read(0, 20 * kTSPacketSize);
    EXPECT_EQ(Join(input.video), Extract(path, "v:1"));
    EXPECT_EQ(input.audio.front()->GetType(), kFrameAC3);
    EXPECT_EQ(input.audio.back()->GetType(), kFrameMPEGAudio);
    EXPECT_EQ(input.recordingTime, 0xB6757964 - 3'061'152'000);
}

TEST(ProgramStream, ListsItsStreamsAndDeliversTheChosenOnes) {
    const ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "a.vob",
                 "-map 0 -map 1 -map 1 -map 1 -c:v mpeg2video -c:a:0 ac3 -c:a:1 dca -c:a:2 mp2 "
                 "-ac 2 -strict -2 -f dvd",
                 1);
    const std::vector<AVStreamPIDEntry> streams = {
        {0xE0, kStreamMPEGVideo}, {0xC0, kStreamMPEGAudio}, {0x180, kStreamAC3}, {0x188, kStreamDTS}};
    for (const auto& [entry, name] : {std::pair(streams[1], "i:0x1c0"), std::pair(streams[2], "i:0x80"),
                                      std::pair(streams[3], "i:0x88")}) {
        StreamInput input(ReadWholeFile(path));
        input.GetStreams().SetStream(kSlotAudio, entry);
        input.Read(0, 3000);
        EXPECT_EQ(input.GetStreams().GetStreamList(), streams);
        EXPECT_EQ(Join(input.video), Extract(path, "v"));
        EXPECT_EQ(Join(input.audio), Extract(path, name));
    }

    AVPSPIDInterface choice(nullptr);
    choice.SetStreamList(std::array<AVStreamPIDEntry, 3>{{{0x182, kStreamAC3, Language("fra")},
                                                          {0x180, kStreamAC3, Language("eng")},
                                                          {0x189, kStreamDTS, Language("fra")}}});
    EXPECT_EQ(choice.GetStream(kSlotAudio).pid, 0x180);
    choice.SetPreference(kSlotAudio, {kNoPID, kStreamDTS, Language("fra")});
    EXPECT_EQ(choice.GetStream(kSlotAudio).pid, 0x189);
    choice.SetPreference(kSlotAudio, {0x180, kStreamDTS, Language("fra")});
    EXPECT_EQ(choice.GetStream(kSlotAudio).pid, 0x180);
}

TEST(SeekIndex, FindsTheEntryAtOrBeforeAKeyAndMendsItsEnds) {
    const AVMovieIndexEntry entries[] = {{0, -5}, {100, 10}, {200, 20}, {300, 30}, {400, 25}, {500, 50}};
    AVMovieMetaData index(entries, 500);
    EXPECT_EQ(index.GetFirst(), (AVMovieIndexEntry{0, 0}));
    EXPECT_EQ(index.GetLast(), entries[3]);
    for (const auto [time, number, position] :
         {std::array{-1, -1, 0}, {0, 0, 0}, {19, 1, 100}, {20, 2, 200}, {30, -1, 300}}) {
        const AVIndexLookup found = index.Lookup(time, kIndexTime, false);
        EXPECT_EQ(found.number, number) << time;
        EXPECT_EQ(found.entry.position, position) << time;
    }
    index.DropBefore(101);
    EXPECT_EQ(index.Lookup(250, kIndexPosition, false).number, 0);
    index.DropBefore(301);
    EXPECT_EQ(index.Lookup(250, kIndexPosition, false).entry, AVMovieIndexEntry());
}

TEST(SeekIndex, ProbedDurationsAreRightAlsoAcrossTheWrap) {
    const ScratchFolder folder;
    for (const std::string offset :
         {" -output_ts_offset 0", " -output_ts_offset 36000", " -output_ts_offset 95439"}) {
        const std::string video = "-c:v mpeg2video -bf 2 -b:v 1M -c:a mp2" + offset;
        MemorySource ts(ReadWholeFile(MakeClip(folder / "a.ts", video, 6, "160x120")));
        MemorySource audio(ReadWholeFile(MakeClip(folder / "b.ts", "-vn -c:a mp2" + offset, 6)));
        MemorySource ps(ReadWholeFile(MakeClip(folder / "a.vob", video + " -f vob", 6, "160x120")));
        EXPECT_NEAR(AVTSMetaData(ts, 0x100).GetLast().time, 540'000, 45'000) << offset;
        EXPECT_NEAR(AVTSMetaData(audio, 0x100).GetLast().time, 540'000, 45'000) << offset;
        EXPECT_NEAR(AVPSMetaData(ps).GetLast().time, 540'000, 45'000) << offset;
        EXPECT_EQ(AVTSMetaData(ts, 0x555).GetLast(), (AVMovieIndexEntry{ts.GetEnd(), 0}));
    }

    MemorySource ps(ReadWholeFile(folder / "a.vob"));
    ps.SetDuration(900'000);
    AVPSMetaData index(ps);
    EXPECT_EQ(index.GetEntry(20), (AVMovieIndexEntry{ps.GetEnd(), 900'000}));
    // A precise look-up lands on the pack of a key picture.
    const int64_t position = index.Lookup(ps.GetEnd() / 2, kIndexPosition, true).entry.position;
    std::array<uint8_t, 2048> pack{};
    ps.Read(position, pack);
    EXPECT_FALSE(std::ranges::search(pack, std::array<uint8_t, 4>{0, 0, 1, 0xB3}).empty());
    EXPECT_GT(position, ps.GetEnd() / 3);
    EXPECT_LT(position, ps.GetEnd() / 2);
}

TEST(TimeStampSplicer, KeepsVideoAndAudioTogether) {
    constexpr int32_t V = 1, A = 6, S = kFeedDVBSubtitles;
    struct Stamp {
        int32_t kind;
        int64_t in, out;     // in seconds / 10
        int64_t clock = -1;  // none
    };
    constexpr int64_t kUnit = 9000, kWrap = kTimestampRange / kUnit;
    const std::vector<std::vector<Stamp>> cases = {
        // A join; old audio is still coming behind it.
        {{V, 500, 500},
         {A, 499, 499},
         {V, 501, 501},
         {V, 10, 502},
         {A, 500, 500},
         {A, 9, 501},
         {S, 12, 504},
         {V, 11, 503}},
        // Damaged stamps, near and far. That one is left out: its packet goes on where the last one ended.
        {{V, 500, 500},
         {A, 500, 500},
         {V, 590, 590},
         {V, 502, 502},
         {V, 70000, 0},
         {V, 504, 504},
         {A, 504, 504}},
        // A clock that is made of the pictures' stamps, which aren't in their order.
        {{V, 10, 10, 10},
         {A, 10, 10, 10},
         {A, 20, 20, 20},
         {V, 50, 50, 20},
         {V, 30, 30, 30},
         {V, 20, 20, 20},
         {V, 40, 40, 40},
         {A, 50, 50, 50}},
        // A clock that the stamps don't go by jumps nowhere with them.
        {{V, 10, 10, 9},
         {A, 10, 10, 10},
         {V, 14, 14, 13},
         {A, 14, 14, 14},
         {V, 7000, 18, 17},
         {A, 7000, 18, 18},
         {V, 7004, 22, 21},
         {A, 7004, 22, 22}},
        // The first picture is whole only behind a jump, which the clock tells late.
        {{A, 10, 10, 10},
         {A, 14, 14, 10},
         {A, 7000, 18, 10},
         {A, 7004, 22, 10},
         {A, 7008, 26, 7008},
         {V, 16, 16, 10},
         {A, 7012, 30, 7008}},
        // Without a clock, all goes back by less than the pictures are sent before their audio.
        {{A, 100, 100},
         {V, 117, 117},
         {A, 104, 104},
         {V, 121, 121},
         {A, 88, 108},
         {A, 89, 109},
         {V, 105, 125},
         {V, 109, 129},
         {A, 92, 112}},
        // Audio that rests for a while.
        {{V, 10, 10}, {A, 10, 10}, {V, 100, 100}, {V, 190, 190}, {A, 189, 189}},
    };
    const auto expectTimes = [](const std::vector<Stamp>& stamps) {
        AVTimeStampSplicer splicer;
        std::vector<AVFeedPacket> packets;
        for (const Stamp& stamp : stamps)
            packets.push_back({.kind = stamp.kind,
                               .pts = stamp.in * kUnit % kTimestampRange,
                               .clock = {stamp.clock < 0 ? 0 : stamp.clock * kUnit}});
        for (const AVFeedPacket& packet : packets) splicer.Add(packet);
        splicer.Finish();
        for (size_t i = 0; i < stamps.size(); ++i) {
            ASSERT_TRUE(splicer.SpliceNext(packets[i]));
            EXPECT_EQ(packets[i].pts, stamps[i].out * kUnit) << stamps[i].in;
        }
    };
    for (const auto& stamps : cases) expectTimes(stamps);
    expectTimes({{V, kWrap, kWrap},
                 {V, kWrap + 3, kWrap + 3},
                 {A, kWrap - 1, kWrap - 1},
                 {V, kWrap, kWrap},
                 {A, kWrap + 1, kWrap + 1}});
}

TEST(TimeStampSplicer, GoesOnWaitingBehindWhatItHadToLetThrough) {
    AVTimeStampSplicer splicer;
    const auto makePacket = [](int64_t seconds) {
        return AVFeedPacket{.kind = 1, .pts = seconds * kTicksPerSecond};
    };
    AVFeedPacket first = makePacket(50), far = makePacket(7000), farther = makePacket(9000);
    splicer.Add(first);
    EXPECT_TRUE(splicer.SpliceNext(first));
    splicer.Add(far);
    EXPECT_FALSE(splicer.SpliceNext(far));
    splicer.Finish();
    EXPECT_TRUE(splicer.SpliceNext(far));
    splicer.Add(farther);
    EXPECT_FALSE(splicer.SpliceNext(farther));
}

}  // namespace
}  // namespace av
