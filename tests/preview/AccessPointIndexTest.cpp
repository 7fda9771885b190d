#include "conversion/items/KavelAsset.h"
#include "preview/index/GorimMPEGParserBase.h"
#include "support/NumberedClip.h"

#include <set>

namespace {

std::unique_ptr<MPEGStreamInfo> BuildIndex(const std::string& path) {
    GorimMPEGParserBase parser;
    parser.Begin(TFSSpec(path), AnalyzeMPEGStreams(TFSSpec(path)).info);
    while (parser.ParseNextBlock()) {
    }
    EXPECT_EQ(parser.GetProgress(), 1);
    return parser.Finish();
}

TEST(AccessPointIndex, AgreesWithFFprobesKeyPacketsAndReachesTheEnd) {
    const ScratchFolder folder;
    const struct {
        const char *name, *coding;
        int packetSize;  // in the file; 0 for packs
    } cases[] = {
        {"open-gop.ts", "-c:v mpeg2video -g 12 -bf 2 -b:v 4M -c:a mp2", 188},
        {"h264.ts", "-c:v libx264 -g 20 -bf 2 -sc_threshold 0 -c:a aac", 188},
        {"h264.m2ts", "-c:v libx264 -g 20 -sc_threshold 0 -c:a ac3 -mpegts_m2ts_mode 1", 192},
        {"mpeg4.ts", "-c:v mpeg4 -g 15 -c:a mp2", 188},
        {"dvd.vob", "-c:v mpeg2video -g 15 -bf 2 -b:v 3M -c:a ac3 -f dvd", 0},
        {"svcd.mpg", "-c:v mpeg2video -g 15 -b:v 2M -c:a mp2 -f svcd -packetsize 2324", 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        const std::string path = MakeClip(folder / test.name, test.coding, 4);
        const auto index = BuildIndex(path);
        const std::vector<MPEGStreamInfoEntry>& entries = index->GetEntries();

        std::vector<ProbeRow> keys = Probe(path, "-fflags +genpts -select_streams v:0 -show_packets");
        std::erase_if(keys, [](const ProbeRow& packet) { return packet.at("flags")[0] != 'K'; });
        ASSERT_EQ(entries.size(), keys.size() + 1);
        for (size_t i = 1; i < keys.size(); ++i) {
            EXPECT_EQ(entries[i].time, std::stoll(keys[i]["pts"]) - std::stoll(keys[0]["pts"]));
            if (test.packetSize == 0) continue;
            EXPECT_EQ(entries[i].byteOffset / 188, std::stoll(keys[i]["pos"]) / test.packetSize);
            EXPECT_GE(entries[i].firstPictureSize, std::stoi(keys[i]["size"]));
        }
        EXPECT_EQ(index->GetDuration(), 4 * 90000);
        const auto size = int64_t(std::filesystem::file_size(path));
        EXPECT_EQ(entries.back().byteOffset, test.packetSize == 192 ? size / 192 * 188 : size);
    }
}

TEST(AccessPointIndex, TimesGoOnAcrossJoinedRecordings) {
    const ScratchFolder folder;
    const std::string coding = "-c:v mpeg2video -g 25 -sc_threshold 1000000000 -c:a mp2";
    MakeClip(folder / "a.ts", coding + " -output_ts_offset 500");
    MakeClip(folder / "b.ts", coding);
    RunCommand("cd " + Quoted(folder.GetPath()) + " && cat a.ts b.ts > joined.ts");
    std::vector<int64_t> times;
    const auto index = BuildIndex(folder / "joined.ts");
    for (const MPEGStreamInfoEntry& entry : index->GetEntries()) times.push_back(entry.time);
    EXPECT_EQ(times, (std::vector<int64_t>{0, 90000, 180000, 270000, 360000}));
}

TEST(AccessPointIndex, KeyPicturesWithoutTimestampsOrWithDamagedOnes) {
    const ScratchFolder folder;
    const std::string coding = "-an -c:v libx264 -g 25 -sc_threshold 0 -bf 3";
    const auto getTimes = [](const std::string& path) {
        std::vector<int64_t> times;
        const auto index = BuildIndex(path);
        for (const MPEGStreamInfoEntry& entry : index->GetEntries()) times.push_back(entry.time);
        return times;
    };
    // So few bytes that several pictures share a pack.
    for (const char* variant :
         {"-f vob", "-f mpeg -b-pyramid none", "-f vob -b_strategy 0 -x264-params open-gop=1"}) {
        const std::vector<int64_t> thin =
            getTimes(MakeNumberedClip(folder / "thin.mpg", coding + " " + variant, 8, "25", "160x96"));
        EXPECT_GT(thin.size(), 3u) << variant;
        for (const int64_t time : thin) EXPECT_EQ(time % 90000, 0) << variant;
    }

    const std::string path = MakeClip(folder / "damaged.ts", coding, 3);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    const auto packet = bytes.begin() + std::stoll(Probe(path, "-show_packets")[25].at("pos"));
    const uint8_t videoPES[] = {0, 0, 1, 0xE0};
    std::search(packet, bytes.end(), std::begin(videoPES), std::end(videoPES))[9] |= 2;  // three hours later
    WriteWholeFile(path, bytes);
    EXPECT_EQ(getTimes(path), (std::vector<int64_t>{0, 90000, 180000, 270000}));
}

TEST(AccessPointIndex, ProgressMovesInAStretchWithoutPackets) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "a.ts", "-c:v mpeg2video -c:a mp2");
    std::filesystem::resize_file(path, 50'000'000);
    GorimMPEGParserBase parser;
    parser.Begin(TFSSpec(path), AnalyzeMPEGStreams(TFSSpec(path)).info);
    std::set<int> tenths;
    parser.SetProgressObserver([&] { tenths.insert(int(parser.GetProgress() * 10)); });
    while (parser.ParseNextBlock()) continue;
    EXPECT_GE(tenths.size(), 10u);
}

TEST(AccessPointIndex, RadioHasOneEveryHalfSecond) {
    const ScratchFolder folder;
    const auto index = BuildIndex(MakeClip(folder / "radio.ts", "-vn -c:a mp2", 4));
    EXPECT_EQ(index->GetEntryCount(), 9);
    EXPECT_NEAR(double(index->GetDuration()), 4 * 90000, 3000);
}

TEST(AccessPointIndex, TheRecordersOwnEndsWithItsLastAccessPoint) {
    const ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "Show.ts", "-c:v mpeg2video -g 25 -sc_threshold 1000000000 -c:a mp2", 4);
    const auto whole = BuildIndex(path);
    MPEGStreamInfo recorders;
    recorders.SetFile(TFSSpec(folder / "Show.gorimi"));
    for (const MPEGStreamInfoEntry& entry : whole->GetEntries())
        if (&entry != &whole->GetEntries().back()) recorders.AddEntry(entry);
    ASSERT_EQ(recorders.Save(), noErr);
    // Cut from the third second to what the recorder took for the end.
    RunCommand(
        "python3 -c 'import plistlib, sys; plistlib.dump({\"markers\": [180000, 270000]}, "
        "open(sys.argv[1], \"wb\"))' " +
        Quoted(folder / "Show.gorimr"));

    KavelAsset item;
    ASSERT_EQ(item.AnalyzeSource(TFSSpec(path)), noErr);
    EXPECT_EQ(item.GetStreamInfo().GetEntryCount(), whole->GetEntryCount());
    EXPECT_EQ(item.GetEffectiveDuration(), 2);
}

}  // namespace
