#include "Lib/AV/ts/TSPacket.h"
#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "media/mpeg/CMPSProvider.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/mpeg/StreamKinds.h"
#include "support/DecodingTimes.h"
#include "support/FieldVideo.h"
#include "support/Tools.h"
#include "support/VC1Video.h"

#include <cmath>
#include <map>
#include <set>

namespace {

struct Unit {
    std::vector<uint8_t> bytes;
    MPSAccessUnit properties;
};

std::vector<CMPSProvider::Stream> AllStreams(const MPSFileInfo& info) {
    std::vector<CMPSProvider::Stream> streams;
    if (info.video.codec != 0) streams.push_back({info.video.codec, info.video.streamID});
    for (const MPSAudioInfo& audio : info.audio)
        streams.push_back({IsLPCMKind(audio.subCode) ? audio.subCode : audio.codec, audio.streamID});
    for (const MPSSubtitleInfo& subtitle : info.subtitles)
        streams.push_back({subtitle.codec, subtitle.streamID});
    return streams;
}

std::vector<Unit> ReadUnits(CMPSProvider& provider, size_t most = SIZE_MAX) {
    std::vector<Unit> units;
    while (units.size() < most) {
        const MPSAccessUnit* unit = provider.ReadNextFrame();
        if (!unit) break;
        units.push_back({{unit->bytes.begin(), unit->bytes.end()}, *unit});
    }
    return units;
}

std::vector<Unit> ReadUnits(const std::string& path, const std::vector<CMPSProvider::Stream>& streams) {
    CMPSProvider provider;
    EXPECT_EQ(provider.OpenStreams(TFSSpec(path), streams), noErr);
    return ReadUnits(provider);
}

double Seconds(int64_t ticks) {
    return double(ticks) / 90000;
}

/// One of its reads fails.
class FailingFile : public CBigFile {
public:
    FailingFile(const TFSSpec& location, int failingRead) : CBigFile(location), readsToGo_(failingRead) {
        OpenDataFork();
    }
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override {
        if (--readsToGo_ == 0) ThrowLException(kErrRead);
        return CBigFile::ReadAtMost(buffer, count, position);
    }
    bool HasFailed() const { return readsToGo_ <= 0; }

private:
    int readsToGo_;
};

/// Each stream, put together from its units, is what ffmpeg extracts; read alone it is the same as with the
/// others.
void ExpectStreamsOfFFmpeg(const std::string& path) {
    SCOPED_TRACE(path);
    const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(path)).info;
    const std::vector<CMPSProvider::Stream> streams = AllStreams(info);
    std::map<int32_t, std::vector<uint8_t>> together;
    for (const Unit& unit : ReadUnits(path, streams)) {
        std::vector<uint8_t>& stream = together[unit.properties.streamID];
        stream.insert(stream.end(), unit.bytes.begin(), unit.bytes.end());
    }
    for (const ProbeRow& row : Probe(path, "-show_streams")) {
        const auto type = row.find("codec_type");
        if (type == row.end() || type->second == "data") continue;
        if (row.count("sample_rate") && row.at("sample_rate") == "0")
            continue;  // goes with TrueHD; isn't there
        int32_t id = row.at("id") == "N/A" ? 0xE0 : int32_t(std::strtol(row.at("id").c_str(), nullptr, 16));
        if (!info.IsTransportStream()) id = id < 0x100 ? 0x100 + id : id & 0xFF;
        if (row.at("id") == "N/A") id = 0xE0;
        const ScratchFolder folder;
        RunFFmpeg("-i " + Quoted(path) + " -map 0:" + row.at("index") + " -c copy -f data " +
                  Quoted(folder / "stream"));
        EXPECT_TRUE(ReadWholeFile(folder / "stream") == together[id]) << row.at("codec_name");
    }
    for (const CMPSProvider::Stream& stream : streams) {
        std::vector<uint8_t> alone;
        for (const Unit& unit : ReadUnits(path, {stream}))
            alone.insert(alone.end(), unit.bytes.begin(), unit.bytes.end());
        EXPECT_TRUE(alone == together[stream.streamID]) << std::hex << stream.streamID;
    }
}

}  // namespace

TEST(CMPSProvider, UnitsPutTogetherAreTheElementaryStreams) {
    const ScratchFolder folder;
    const char* const kCodings[][2] = {
        {"a.vob",
         "-map 0 -map 1 -map 1 -map 1 -map 1 -c:v mpeg2video -bf 2 -c:a:0 mp2 -c:a:1 ac3 -c:a:2 pcm_dvd "
         "-c:a:3 dca -strict -2 -f vob"},
        {"a.mpg", "-c:v mpeg1video -bf 2 -c:a mp2 -f mpeg"},
        {"a.ts",
         "-map 0 -map 1 -map 1 -map 1 -map 1 -c:v libx264 -bf 2 -c:a:0 aac -c:a:1 eac3 -c:a:2 libmp3lame "
         "-c:a:3 s302m -ac:a:3 2 -strict -2"},
        {"latm.ts", "-c:v mpeg4 -bf 2 -c:a aac -mpegts_flags latm"},
        {"a.m2ts",
         "-map 0 -map 1 -map 1 -c:v libx264 -flags +ilme+ildct -c:a:0 pcm_bluray -c:a:1 truehd -strict -2 "
         "-ac 2 -mpegts_m2ts_mode 1"},
        {"a.m2v", "-map 0 -c:v mpeg2video -bf 2"},
        {"a.264", "-map 0 -c:v libx264 -slices 4"},
    };
    for (const auto& [name, coding] : kCodings)
        ExpectStreamsOfFFmpeg(MakeClip(folder / name, coding, 2, "352x288"));
}

TEST(CMPSProvider, ThePrivateStreamMayBePlainAC3) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "a.vob", "-c:v mpeg2video -c:a ac3 -f vob", 2);
    const auto readAudio = [&] {
        std::vector<std::vector<uint8_t>> frames;
        for (const Unit& unit : ReadUnits(path, AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info)))
            if (unit.properties.codec == FourCC("ac-3")) frames.push_back(unit.bytes);
        return frames;
    };
    const auto frames = readAudio();
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    for (size_t i = 0; i + 9 < bytes.size(); ++i) {
        if (GetBE32(&bytes[i]) != 0x1BD) continue;
        constexpr size_t kSubstreamHeader = 4;  // becomes stuffing
        std::fill_n(&bytes[i + 9 + bytes[i + 8]], kSubstreamHeader, 0xFF);
        bytes[i + 8] += kSubstreamHeader;
    }
    WriteWholeFile(path, bytes);
    EXPECT_FALSE(frames.empty());
    EXPECT_TRUE(readAudio() == frames);
}

/// Where packets are missing, what is left of two audio frames doesn't become one that is noise.
TEST(CMPSProvider, AudioIsNotJoinedAcrossMissingPackets) {
    const ScratchFolder folder;
    for (const char* codec : {"mp2", "ac3"}) {
        SCOPED_TRACE(codec);
        const std::string path = MakeClip(
            folder / "a.ts", std::string("-vn -af volume=0.2+t/8:eval=frame -b:a 384k -c:a ") + codec, 4);
        const std::vector<CMPSProvider::Stream> streams = AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info);
        std::set<std::vector<uint8_t>> whole;
        for (const Unit& unit : ReadUnits(path, streams)) whole.insert(unit.bytes);

        const std::vector<uint8_t> file = ReadWholeFile(path);
        std::vector<uint8_t> holed, miscounted = file;
        for (size_t at = 0, count = 0; at < file.size(); at += 188) {
            if ((file[at + 1] & 0x1F) != 1) continue;
            miscounted[at + 3] = uint8_t((file[at + 3] & 0xF0) | (2 * count & 0x0F));
            if (++count % 40 != 0 || file[at + 1] & 0x40)
                holed.insert(holed.end(), &file[at], &file[at] + 188);
        }
        WriteWholeFile(path, holed);
        size_t units = 0;
        for (const Unit& unit : ReadUnits(path, streams)) {
            if (unit.bytes.size() != whole.begin()->size()) continue;  // a short header found by chance
            EXPECT_TRUE(whole.contains(unit.bytes));
            ++units;
        }
        EXPECT_GT(units, whole.size() / 2);
        EXPECT_LT(units, whole.size());
        WriteWholeFile(path, miscounted);
        EXPECT_EQ(ReadUnits(path, streams).size(), whole.size());
    }
}

TEST(CMPSProvider, APacketThatBeginsInASequenceHeaderMayBeStampedForEitherPicture) {
    const ScratchFolder folder;
    const std::vector<uint8_t> video =
        ReadWholeFile(MakeClip(folder / "a.m2v", "-map 0 -c:v mpeg2video -g 6 -bf 2", 0.6, "64x48"));
    size_t cut = 4;
    int64_t key = 0;  // the number of the second key picture, which two B pictures follow
    for (; GetBE32(&video.at(cut)) != 0x1B3; ++cut) key += GetBE32(&video[cut]) == 0x100;
    cut += 6;

    const auto addPack = [](ByteWriter& out, std::span<const uint8_t> data, int64_t decoded, int64_t shown) {
        out.BE32(0x1BA).BE32(0x44000400).BE16(0x0401).BE32(0x0189C3F8);
        out.BE32(0x1E0).BE16(uint32_t(data.size() + 13)).BE16(0x80C0).U8(10);
        for (const auto& [prefix, frame] : {std::pair(0x31, shown), {0x11, decoded}}) {
            const auto time = uint32_t(90000 + frame * 3600);
            out.U8(uint8_t(prefix)).BE16(time >> 14 | 1).BE16((time << 1 | 1) & 0xFFFF);
        }
        out.Bytes(data);
    };
    for (const auto& [decoded, shown] : {std::pair(key, key + 3), {key + 1, key + 1}}) {
        ByteWriter out;
        addPack(out, std::span(video).first(cut), 0, 1);
        addPack(out, std::span(video).subspan(cut), decoded, shown);
        WriteWholeFile(folder / "a.vob", out.Take());
        const std::vector<Unit> units = ReadUnits(folder / "a.vob", {{FourCC("mpv "), 0xE0}});
        ASSERT_EQ(units.size(), 15u);
        EXPECT_EQ(units[size_t(key)].properties.time - units[0].properties.time, (key + 2) * 3600);
        EXPECT_EQ(units[size_t(key + 1)].properties.time - units[0].properties.time, key * 3600);
    }
}

TEST(CMPSProvider, TimesGoOnWhereTimestampsWrapAndStartAgain) {
    const ScratchFolder folder;
    // Timestamps have 33 bits: 95,443.7 seconds.
    const std::string clip =
        MakeClip(folder / "a.ts", "-c:v libx264 -bf 2 -c:a mp2 -output_ts_offset 95441", 3, "352x288");
    std::vector<uint8_t> bytes = ReadWholeFile(clip), twice = bytes;
    twice.insert(twice.end(), bytes.begin(), bytes.end());
    WriteWholeFile(folder / "twice.ts", twice);

    std::vector<ProbeRow> packets = Probe(clip, "-select_streams v -show_packets");
    std::erase_if(packets, [](const ProbeRow& row) { return row.count("pts_time") == 0; });  // side data
    const double start = std::stod(packets[0].at("pts_time"));
    const auto streams = AllStreams(AnalyzeMPEGStreams(TFSSpec(clip)).info);
    size_t pictures = 0;
    double audioEnd = 0;
    for (const Unit& unit : ReadUnits(folder / "twice.ts", streams)) {
        if (unit.properties.frameType == 0) {
            const double time = Seconds(unit.properties.time);
            EXPECT_NEAR(time, audioEnd == 0 ? time : audioEnd, 0.06);
            audioEnd = time + unit.properties.duration / 90000;
            continue;
        }
        const size_t copy = pictures / packets.size();
        const double expected = std::stod(packets[pictures % packets.size()].at("pts_time")) - start;
        EXPECT_NEAR(Seconds(unit.properties.time), expected + double(copy) * 3, copy == 0 ? 0.0001 : 0.05)
            << pictures;
        ++pictures;
    }
    EXPECT_EQ(pictures, packets.size() * 2);
    EXPECT_NEAR(audioEnd, 6, 0.1);
}

/// A joined recording may begin with earlier timestamps than those before it. A receiver that connects once
/// more repeats pictures with theirs.
TEST(CMPSProvider, NewPicturesBehindEarlierTimestampsGoOnAndRepeatedOnesDoNot) {
    const ScratchFolder folder;
    constexpr const char* kCodings[][2] = {{"ts", "-c:v libx264 -g 10 -c:a aac "},
                                           {"vob", "-c:v mpeg2video -g 10 -bf 2 -c:a ac3 "}};
    for (const auto& [type, coding] : kCodings) {
        SCOPED_TRACE(type);
        const std::string first = folder / ("first." + std::string(type)), joined = folder / "joined";
        const std::vector<uint8_t> film = ReadWholeFile(MakeClip(first, coding, 3));
        const auto streams = AllStreams(AnalyzeMPEGStreams(TFSSpec(first)).info);
        const auto readTimes = [&](const std::vector<uint8_t>& next) {
            std::vector<uint8_t> bytes = film;
            bytes.insert(bytes.end(), next.begin(), next.end());
            WriteWholeFile(joined, bytes);
            std::set<int64_t> times;
            for (const Unit& unit : ReadUnits(joined, streams))
                if (unit.properties.frameType != 0) times.insert(unit.properties.time);
            return times;
        };
        for (const char* const offset : {"2.2", "2.7"}) {
            const std::string other = std::string(coding) + "-vf negate -output_ts_offset " + offset;
            const std::set<int64_t> times =
                readTimes(ReadWholeFile(MakeClip(folder / ("second." + std::string(type)), other, 3)));
            EXPECT_EQ(times.size(), 150u) << offset;
            EXPECT_NEAR(Seconds(*times.rbegin()), 5.96, 0.1) << offset;
        }
        const size_t packet = std::string_view(type) == "ts" ? 188 : 2048;
        const size_t lastMoment = film.size() / packet / 12 * packet;
        const std::set<int64_t> times = readTimes({film.end() - ptrdiff_t(lastMoment), film.end()});
        EXPECT_NEAR(double(times.size()), 75, 2);
        EXPECT_NEAR(Seconds(*times.rbegin()), 2.96, 0.1);
    }
}

TEST(CMPSProvider, PicturesWithoutTimestampsGetTimes) {
    const ScratchFolder folder;
    for (const char* coding :
         {"-c:v mpeg2video -bf 2 -f mpeg2video", "-c:v mpeg4 -bf 2 -f m4v", "-c:v libx264 -bf 3 -f h264"}) {
        const std::string path = MakeClip(folder / "stream", std::string("-map 0 ") + coding, 4, "352x288");
        const OSType codec = AnalyzeMPEGStreams(TFSSpec(path)).info.video.codec;
        std::set<int64_t> times;
        for (const Unit& unit : ReadUnits(path, {{codec, 0xE0}})) times.insert(unit.properties.time);
        ASSERT_EQ(times.size(), 100u) << coding;
        int64_t expected = 0;
        for (const int64_t time : times) EXPECT_EQ(time, 3600 * expected++) << coding;
    }
}

TEST(CMPSProvider, PicturesOfAStreamWithoutTimestampsBeginWithTheSource) {
    const ScratchFolder folder;
    const std::string path = folder / "a.mpg";
    RunFFmpeg("-f lavfi -i testsrc2=s=64x48:r=25:d=12 -c:v mpeg2video " + Quoted(folder / "a.m2v"));
    RunFFmpeg("-i " + Quoted(folder / "a.m2v") + " -f lavfi -i sine=d=12 -c:v copy -c:a mp2 " + Quoted(path));
    std::vector<int64_t> times, expected;
    const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(path)).info;
    EXPECT_NEAR(Seconds(info.duration), 12, 0.02);
    for (const Unit& unit : ReadUnits(path, AllStreams(info)))
        if (unit.properties.frameType != 0) times.push_back(unit.properties.time);
    for (int64_t picture = 0; picture < 300; ++picture) expected.push_back(picture * 3600);
    EXPECT_EQ(times, expected);
}

/// Of a PES header: 33 bits in three pieces, each with a marker behind it.
int64_t ReadTimestamp(const uint8_t* field) {
    return int64_t(field[0] >> 1 & 7) << 30 | GetBE16(field + 1) >> 1 << 15 | GetBE16(field + 3) >> 1;
}
void WriteTimestamp(uint8_t* field, int64_t time) {
    const auto bytes = ByteWriter()
                           .U8(0x11 | uint32_t(time >> 30 & 7) << 1)
                           .BE16(uint32_t(time >> 15 & 0x7FFF) << 1 | 1)
                           .BE16(uint32_t(time & 0x7FFF) << 1 | 1)
                           .Take();
    std::ranges::copy(bytes, field);
}

void ForgetTimesBetweenKeyFrames(const std::string& path) {
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    for (size_t at = 0; at + 2048 <= bytes.size(); ++at) {
        if ((GetBE32(&bytes[at]) & ~0xFu) != 0x1E0) continue;
        const auto payload = bytes.begin() + ptrdiff_t(at + 9 + bytes[at + 8]);
        const auto end = bytes.begin() + ptrdiff_t(std::min(at + 6 + GetBE16(&bytes[at + 4]), bytes.size()));
        const auto startsSequence = [&](uint8_t code) {
            const uint8_t start[] = {0, 0, 1, code};
            return std::search(payload, end, std::begin(start), std::end(start)) != end;
        };
        if (startsSequence(0xB3) || startsSequence(0x67)) continue;
        bytes[at + 7] &= 0x3F;
        std::fill(bytes.begin() + ptrdiff_t(at + 9), payload, 0xFF);
    }
    WriteWholeFile(path, bytes);
}

TEST(CMPSProvider, DiscsTimestampOnlyTheirKeyFrames) {
    const ScratchFolder folder;
    // The second doesn't tell how long its pictures last, and the third says twice as long.
    const std::string withTicks = "libx264 -bsf:v h264_metadata=tick_rate=";
    for (const std::string& coding : {std::string("mpeg2video"), withTicks + "90000", withTicks + "25"}) {
        SCOPED_TRACE(coding);
        const std::string path =
            MakeClip(folder / "a.vob", "-c:v " + coding + " -bf 2 -g 15 -c:a mp2 -f vob", 4, "320x240");
        const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(path)).info;
        EXPECT_EQ(info.video.frameRate, 25);
        const CMPSProvider::Stream video{info.video.codec, info.video.streamID, info.video.frameRate,
                                         info.video.falseDuration};
        const std::vector<Unit> stamped = ReadUnits(path, {video});

        ForgetTimesBetweenKeyFrames(path);
        const std::vector<Unit> sparse = ReadUnits(path, {video});
        ASSERT_EQ(sparse.size(), stamped.size());
        EXPECT_TRUE(stamped[1].properties.pts != 0 && sparse[1].properties.pts == 0);
        for (size_t i = 0; i < sparse.size(); ++i)
            EXPECT_NEAR(double(sparse[i].properties.time), double(stamped[i].properties.time), 1) << i;
        EXPECT_NEAR(double(AnalyzeMPEGStreams(TFSSpec(path)).info.duration), double(info.duration), 90);
    }
}

TEST(CMPSProvider, NoPictureIsDecodedAfterItIsShown) {
    constexpr int64_t kLateness = 90000 / 8;
    const ScratchFolder folder;
    const std::string path = folder / "a.vob";
    RunFFmpeg("-i " + MakeClip(folder / "b.vob", "-c:v mpeg2video -g 15 -an -f vob", 4, "352x288") +
              " -c copy -copytb 1 -bsf:v setts=pts=PTS+1 -f vob " + path);  // so that it tells both times
    ForgetTimesBetweenKeyFrames(path);
    const std::vector<Unit> right = ReadUnits(path, {{FourCC("mpv "), 0xE0}});
    // Disc writers may count on with the old rate where another one begins.
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    for (size_t at = bytes.size() / 2; at + 2048 <= bytes.size(); ++at)
        if (GetBE32(&bytes[at]) == 0x1E0 && bytes[at + 7] >> 6 == 3)
            WriteTimestamp(&bytes[at + 14], ReadTimestamp(&bytes[at + 9]) + kLateness);
    WriteWholeFile(path, bytes);
    const std::vector<Unit> late = ReadUnits(path, {{FourCC("mpv "), 0xE0}});
    ASSERT_EQ(late.size(), right.size());
    for (size_t i = 0; i < late.size(); ++i)
        EXPECT_NEAR(double(late[i].properties.time), double(right[i].properties.time), 90000 / 25 + 1) << i;
}

/// Program streams tell the time of one picture in each packet, transport streams that of all.
TEST(CMPSProvider, UnevenPicturesWithoutTimestampsStayInOrder) {
    const ScratchFolder folder;
    std::vector<std::vector<size_t>> orders;
    for (const char* name : {"a.ts", "a.mpg"}) {
        const std::string path = MakeClip(
            folder / name, "-vf 'select=gt(mod(n\\,7)\\,2)' -fps_mode vfr -c:v libx264 -g 25 -c:a mp2", 8);
        const std::vector<Unit> units =
            ReadUnits(path, {AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info)[0]});
        std::map<int64_t, size_t> shown;
        for (size_t i = 0; i < units.size(); ++i) shown.emplace(units[i].properties.time, i);
        EXPECT_EQ(shown.size(), units.size()) << name;
        std::vector<size_t>& order = orders.emplace_back();
        for (const auto& [time, number] : shown) order.push_back(number);
    }
    EXPECT_EQ(orders[0], orders[1]);
}

TEST(CMPSProvider, SlidesNeedNoDecodingTimes) {
    const ScratchFolder folder;
    const std::string h264 = "-c:v libx264 -x264-params b-adapt=0:bframes=3", mpeg2 = "-c:v mpeg2video -bf 2";
    const std::string statedAs25 = " -bsf:v setts=pts=PTS*100:dts=DTS*100";
    const std::tuple<const char*, std::string, const char*, int64_t> kCodings[] = {
        {"a.ts", h264, "1", 1},
        {"a.ts", h264, "1/4", 4},
        {"a.ts", h264 + statedAs25, "25", 4},
        {"a.ts", mpeg2 + statedAs25, "25", 4},
        {"a.vob", mpeg2 + " -q:v 10 -bsf:v setts=pts=PTS*25:dts=DTS*25", "25", 1}};
    for (const auto& [name, coding, rate, seconds] : kCodings) {
        SCOPED_TRACE(name + coding);
        const std::string path = MakeClip(folder / name, "-an -frames:v 12 " + coding, 48, "320x240", rate);
        ForgetDecodingTimes(path);
        if (path.ends_with("vob")) ForgetClock(path);
        std::set<int64_t> times;
        for (const Unit& unit : ReadUnits(path, {AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info)[0]}))
            times.insert(unit.properties.time);
        ASSERT_EQ(times.size(), 12u);
        EXPECT_EQ(*times.rbegin() - *times.begin(), 11 * seconds * 90000);
    }
}

/// Small ones share their packets, which tell the time of the first.
TEST(CMPSProvider, SlidesWithoutTimestampsKeepTheirTimes) {
    const ScratchFolder folder;
    for (const char* coding :
         {"a.mpg -c:v libx264 -bf 0", "a.vob -c:v libx264 -bf 3", "a.mpg -c:v mpeg1video -bf 2",
          "a.vob -c:v mpeg2video -bf 2", "a.vob -c:v mpeg2video -bf 0"}) {
        SCOPED_TRACE(coding);
        const auto [name, options] = std::pair(std::string(coding, 5), std::string(coding + 5));
        RunFFmpeg(
            "-f lavfi -i testsrc2=s=96x64:r=25:d=2.4 -f lavfi -i sine=d=60 -vf setpts=N/TB -fps_mode vfr" +
            options + " " + Quoted(folder / name));
        std::vector<int64_t> times, expected;
        int untimed = 0;
        for (const Unit& unit :
             ReadUnits(folder / name, AllStreams(AnalyzeMPEGStreams(TFSSpec(folder / name)).info))) {
            if (unit.properties.frameType == 0) continue;
            times.push_back(unit.properties.time);
            untimed += unit.properties.pts == 0;
        }
        std::sort(times.begin(), times.end());
        for (int64_t second = 0; second < 60; ++second) expected.push_back(second * 90000);
        EXPECT_EQ(times, expected);
        EXPECT_GE(untimed, 5);
    }
}

TEST(CMPSProvider, PicturesAndAudioMayPauseForLong) {
    const ScratchFolder folder;
    const std::string pausing = "\"select='lt(mod(t,20),1)'\" -fps_mode vfr ";
    const std::tuple<const char*, std::string, bool> kCodings[] = {
        {"a.ts", "-vf " + pausing + "-c:v libx264 -bf 0 -c:a aac", true},
        {"reordered.ts", "-vf " + pausing + "-c:v libx264 -bf 2 -c:a aac", true},
        {"silent.ts", "-vf " + pausing + "-c:v libx264 -bf 2 -an", true},
        {"a.vob", "-vf " + pausing + "-c:v mpeg2video -threads 8 -q:v 1 -s 352x288 -bf 2 -c:a mp2", true},
        // The second picture behind the pause has no timestamp.
        {"untimed.vob",
         "-vf \"select='lt(mod(t,20),1)',scale=176:144,noise=alls=30:allf=t\" -fps_mode vfr -c:v mpeg2video "
         "-q:v 6 -c:a ac3",
         true},
        {"audio.vob", "-af \"aselect='lt(mod(t,20),1)'\" -c:v mpeg2video -c:a mp2", false}};
    for (const auto& [name, coding, picturesPause] : kCodings) {
        SCOPED_TRACE(name);
        // Some versions of ffmpeg else write the sound of ten seconds ahead.
        RunFFmpeg("-f lavfi -i testsrc2=s=64x48:r=25:d=41 -f lavfi -i sine=d=41 " + coding +
                  " -max_interleave_delta 0 " + Quoted(folder / name));
        const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(folder / name)).info;
        EXPECT_NEAR(Seconds(info.duration), 41, 0.2);
        std::vector<int64_t> expected;
        for (int64_t picture = 0; picture < 41 * 25; ++picture)
            if (!picturesPause || picture % 500 < 25) expected.push_back(picture * 3600);
        std::map<int32_t, std::set<int64_t>> times;
        for (const Unit& unit : ReadUnits(folder / name, AllStreams(info)))
            times[unit.properties.streamID].insert(unit.properties.time);
        const std::set<int64_t>& pictures = times[info.video.streamID];
        EXPECT_EQ(std::vector(pictures.begin(), pictures.end()), expected);
        for (const MPSAudioInfo& audio : info.audio)
            EXPECT_NEAR(Seconds(*times[audio.streamID].rbegin()), 41, 0.1);
        if (!info.IsTransportStream()) continue;  // they have pictures long before their time
        std::set<int64_t> alone;
        for (const Unit& unit : ReadUnits(folder / name, {AllStreams(info)[0]}))
            alone.insert(unit.properties.time);
        EXPECT_EQ(alone, pictures);
    }
}

/// However long it was off between them, and wherever the second one was cut.
TEST(CMPSProvider, ClipsOfACameraFollowEachOther) {
    const ScratchFolder folder;
    // Many packets of sound come before some cameras tell their clock again.
    for (const std::string sound : {"-an -g 5", "-c:a mp2 -pes_payload_size 0 -pcr_period 1000 -g 25"}) {
        const std::string coding = sound + " -c:v libx264 -bf 0 ";
        std::vector<uint8_t> first = ReadWholeFile(MakeClip(folder / "a.ts", coding, 3));
        const std::vector<uint8_t> second =
            ReadWholeFile(MakeClip(folder / "b.ts", coding + "-output_ts_offset 20", 3));
        // By chance, the pictures' packets seem to go on in the second. Then its tables tell.
        while (av::TSPacketRef{&first[first.size() - 188]}.GetContinuityCounter() != 15)
            first.resize(first.size() - 188);
        for (const ptrdiff_t packets : {0, 1, 4, 10, 31}) {
            SCOPED_TRACE(sound + ", " + std::to_string(packets));
            std::vector<uint8_t> joined = first;
            joined.insert(joined.end(), second.begin() + packets * 188, second.end());
            WriteWholeFile(folder / "joined.ts", joined);
            const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(folder / "joined.ts")).info;
            EXPECT_NEAR(Seconds(info.duration), 6, 0.5);
            EXPECT_NEAR(Seconds(ReadUnits(folder / "joined.ts", AllStreams(info)).back().properties.time), 6,
                        0.5);
        }
    }
    // A program stream has no counters, but says where it ends.
    const std::string coding = "-an -q:v 10 -g 5 ";
    std::vector<uint8_t> joined = ReadWholeFile(MakeClip(folder / "a.vob", coding, 3));
    const std::vector<uint8_t> second =
        ReadWholeFile(MakeClip(folder / "b.vob", coding + "-output_ts_offset 20", 3));
    joined.insert(joined.end(), {0, 0, 1, 0xB9});
    joined.insert(joined.end(), second.begin(), second.end());
    WriteWholeFile(folder / "joined.vob", joined);
    const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(folder / "joined.vob")).info;
    EXPECT_NEAR(Seconds(info.duration), 6, 0.5);
    EXPECT_NEAR(Seconds(ReadUnits(folder / "joined.vob", AllStreams(info)).back().properties.time), 6, 0.5);
    // Some say so while the clock goes on. Then slides stay as long as they should.
    const std::vector<uint8_t> slides = ReadWholeFile(MakeClip(
        folder / "slides.vob", "-an -vf \"select='not(mod(n,75))'\" -fps_mode vfr -g 1 -q:v 10", 12));
    joined.clear();
    for (size_t i = 0; i < slides.size(); ++i) {
        if (i + 4 <= slides.size() && GetBE32(&slides[i]) == 0x1BA)
            joined.insert(joined.end(), {0, 0, 1, 0xB9});
        joined.push_back(slides[i]);
    }
    WriteWholeFile(folder / "slides.vob", joined);
    std::vector<double> times;
    for (const Unit& unit : ReadUnits(folder / "slides.vob",
                                      AllStreams(AnalyzeMPEGStreams(TFSSpec(folder / "slides.vob")).info)))
        times.push_back(Seconds(unit.properties.time));
    EXPECT_EQ(times, (std::vector<double>{0, 3, 6, 9}));
}

TEST(CMPSProvider, AudioThatBeginsLongBeforeThePicturesBelongsToTheFilm) {
    const ScratchFolder folder;
    for (const char* name : {"a.ts", "a.vob"}) {
        SCOPED_TRACE(name);
        RunFFmpeg(
            "-itsoffset 4 -f lavfi -i testsrc2=s=352x288:r=25:d=2 -f lavfi -i sine=d=6 -fps_mode vfr -c:v "
            "mpeg2video "
            "-c:a mp2 " +
            Quoted(folder / name));
        const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(folder / name)).info;
        EXPECT_NEAR(Seconds(info.duration), 6, 0.1);
        std::map<int32_t, int64_t> starts;
        for (const Unit& unit : ReadUnits(folder / name, AllStreams(info)))
            starts.emplace(unit.properties.streamID, unit.properties.time);
        EXPECT_NEAR(Seconds(starts[info.video.streamID]), 4, 0.1);
        EXPECT_NEAR(Seconds(starts[info.audio.at(0).streamID]), 0, 0.1);
    }
}

/// A packet without data that tells the clock as the given one does.
void AppendClock(std::vector<uint8_t>& bytes, uint8_t pidHigh, uint8_t pidLow, int counter,
                 std::span<const uint8_t> packet) {
    const size_t end = bytes.size() + av::kTSPacketSize;
    bytes.insert(bytes.end(), {0x47, pidHigh, pidLow, uint8_t(0x20 | counter), 183, 0x10});
    bytes.insert(bytes.end(), &packet[6], &packet[12]);
    bytes.resize(end, 0xFF);
}

/// The transport stream tells its clock in packets of their own.
std::vector<uint8_t> WithClockOnItsOwnPID(std::span<const uint8_t> stream) {
    constexpr uint8_t kPID[] = {0x01, 0xF0};
    std::vector<uint8_t> bytes;
    for (size_t at = 0; at < stream.size(); at += av::kTSPacketSize) {
        std::vector<uint8_t> packet(&stream[at], &stream[at] + av::kTSPacketSize);
        const bool isProgramMap = packet[5] == 2 && av::TSPacketRef{&packet[0]}.GetPID() == 0x1000;
        if (isProgramMap) {
            packet[13] = 0xE0 | kPID[0], packet[14] = kPID[1];
            const std::span<const uint8_t> section(&packet[5], packet[7] - 1u);
            const std::vector<uint8_t> crc = ByteWriter().BE32(CalcMPEGCRC32(section)).Take();
            std::ranges::copy(crc, packet.begin() + 5 + ptrdiff_t(section.size()));
        } else if (av::TSPacketGetPCR({&packet[0]}) >= 0) {
            AppendClock(bytes, kPID[0], kPID[1], 0, packet);
            packet[5] &= 0xEF;
        }
        bytes.insert(bytes.end(), packet.begin(), packet.end());
    }
    return bytes;
}

/// The clock comes first behind the hole, before the packets whose counters show it.
TEST(CMPSProvider, NothingMovesWhereReceptionFails) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "a.ts", "-c:v mpeg2video -g 5 -c:a mp2", 3);
    std::vector<uint8_t> bytes = WithClockOnItsOwnPID(ReadWholeFile(path));
    std::vector<ptrdiff_t> clocks;
    for (size_t at = 0; at < bytes.size(); at += av::kTSPacketSize)
        if (av::TSPacketGetPCR({&bytes[at]}) >= 0) clocks.push_back(ptrdiff_t(at));
    const auto readEnd = [&] {
        WriteWholeFile(path, bytes);
        return ReadUnits(path, AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info)).back().properties.time;
    };
    const int64_t end = readEnd();
    bytes.erase(bytes.begin() + clocks[clocks.size() / 3], bytes.begin() + clocks[clocks.size() / 3 * 2]);
    EXPECT_EQ(readEnd(), end);
}

/// Broadcasts change their PIDs at any moment, and recordings begin at any.
TEST(CMPSProvider, PicturesOfAnotherSourceBeginWithAKeyPicture) {
    const struct {
        const char *what, *second;
        bool beginsWithClock = false, hasOtherClock = false;
    } kSources[] = {
        {"other PIDs", "-mpegts_start_pid 512 -output_ts_offset 2"},
        {"another recording", "-output_ts_offset 2000"},
        {"another recording, whose clock comes first", "-output_ts_offset 2000", true},
        {"another recording, whose clock has a PID that isn't known yet", "-output_ts_offset 2000", false,
         true},
    };
    constexpr size_t kPacketSize = av::kTSPacketSize;
    const ScratchFolder folder;
    for (const auto& [what, second, beginsWithClock, hasOtherClock] : kSources) {
        SCOPED_TRACE(what);
        const std::string coding = "-c:v mpeg2video -g 25 -c:a mp2 ", path = folder / "joined.ts";
        std::vector<uint8_t> bytes = ReadWholeFile(MakeClip(folder / "a.ts", coding));
        std::vector<uint8_t> next = ReadWholeFile(MakeClip(folder / "b.ts", coding + second));
        if (hasOtherClock) next = WithClockOnItsOwnPID(next);
        const auto joint = int64_t(bytes.size());
        const size_t begin = next.size() / kPacketSize / 3 * kPacketSize;
        if (beginsWithClock) {  // in a packet without data, whose counter goes on by chance
            size_t clock = begin, last = bytes.size() - kPacketSize;
            while (av::TSPacketGetPCR({&next[clock]}) < 0) clock -= kPacketSize;
            while (av::TSPacketRef{&bytes[last]}.GetPID() != av::TSPacketRef{&next[clock]}.GetPID())
                last -= kPacketSize;
            AppendClock(bytes, next[clock + 1], next[clock + 2], bytes[last + 3] & 15,
                        std::span(next).subspan(clock));
        }
        bytes.insert(bytes.end(), next.begin() + ptrdiff_t(begin), next.end());
        WriteWholeFile(path, bytes);
        const std::vector<Unit> pictures =
            ReadUnits(path, {AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info)[0]});
        const auto first = std::ranges::find_if(
            pictures, [&](const Unit& unit) { return unit.properties.position >= joint; });
        ASSERT_NE(first, pictures.end());
        EXPECT_EQ(first->properties.frameType, 1);
        EXPECT_TRUE(std::prev(first)->properties.mayBeTorn);
    }
}

/// Program streams have no tables, and H.264 has another id there.
TEST(CMPSProvider, PicturesAreWholeWhereProgramStreamsOfTwoCodingsAreJoined) {
    const ScratchFolder folder;
    std::map<std::string, std::string> parts;
    for (const std::string codec : {"mpeg2video", "libx264", "mpeg4"})
        parts[codec] = MakeClip(folder / codec + ".vob", "-c:a mp2 -c:v " + codec);
    for (const auto& [first, second] : {std::pair("mpeg2video", "libx264"),
                                        {"libx264", "mpeg2video"},
                                        {"mpeg2video", "mpeg4"},
                                        {"mpeg4", "libx264"}}) {
        SCOPED_TRACE(std::string(first) + " " + second);
        const std::string joined = folder / "joined.vob";
        RunCommand("cat " + Quoted(parts[first]) + " " + Quoted(parts[second]) + " > " + Quoted(joined));
        const auto count = [](const std::string& path) {
            return ReadUnits(path, {AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info)[0]}).size();
        };
        EXPECT_EQ(count(joined), count(parts[first]) + count(parts[second]));
    }
}

/// Pure tones in DTS are full of what looks like headers of MPEG audio, and PCM has none to look for.
TEST(CMPSProvider, AudioIsWholeWhereRecordingsOfTwoCodecsAreJoined) {
    const ScratchFolder folder;
    const char* const kJoins[][3] = {{"ts", "mp2", "dca"},   {"ts", "s302m", "dca"}, {"ts", "ac3", "s302m"},
                                     {"ts", "s302m", "mp2"}, {"vob", "mp2", "ac3"},  {"vob", "ac3", "mp2"}};
    for (const auto& [extension, first, second] : kJoins) {
        SCOPED_TRACE(std::string(extension) + " " + first + " " + second);
        std::vector<uint8_t> joined;
        std::vector<std::vector<uint8_t>> expected, found;
        CMPSProvider::Stream audio;
        for (const char* codec : {first, second, first}) {
            const std::string path =
                MakeClip(folder / "part." + extension,
                         "-c:v mpeg2video -ac 2 -ar 48000 -strict -2 -c:a " + std::string(codec));
            const std::vector<uint8_t> part = ReadWholeFile(path);
            joined.insert(joined.end(), part.begin(), part.end());
            audio = AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info).at(1);
            for (Unit& unit : ReadUnits(path, {audio})) expected.push_back(std::move(unit.bytes));
        }
        const std::string path = folder / "joined." + extension;
        WriteWholeFile(path, joined);
        for (Unit& unit : ReadUnits(path, {audio})) found.push_back(std::move(unit.bytes));
        EXPECT_EQ(found.size(), expected.size());
        EXPECT_TRUE(found == expected);
        EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(path)).info.audio.size(), 1u);
    }
}

/// One that another track has had beside it stays silent where it pauses.
TEST(CMPSProvider, TracksOfAProgramStreamStayApart) {
    const ScratchFolder folder;
    const std::string video = "-c:v mpeg2video -ar 48000 ";
    const std::string both =
        MakeClip(folder / "both.vob", video + "-map 0 -map 1 -map 1 -c:a:0 mp2 -c:a:1 ac3");
    const std::string one = MakeClip(folder / "one.vob", video + "-c:a ac3"),
                      other = MakeClip(folder / "other.vob", video + "-c:a mp2");
    const std::vector<CMPSProvider::Stream> tracks = AllStreams(AnalyzeMPEGStreams(TFSSpec(both)).info);
    ASSERT_EQ(tracks.size(), 3u);
    const auto count = [](const std::string& path, const CMPSProvider::Stream& track) {
        return ReadUnits(path, {track}).size();
    };
    const std::string joined = folder / "joined.vob";
    for (const auto& [first, second] : {std::pair(both, one), std::pair(other, both)}) {
        RunCommand("cat " + Quoted(first) + " " + Quoted(second) + " > " + Quoted(joined));
        EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(joined)).info.audio.size(), 2u);
        for (size_t i = 1; i < tracks.size(); ++i)
            EXPECT_EQ(count(joined, tracks[i]), count(first, tracks[i]) + count(second, tracks[i]));
    }
}

TEST(CMPSProvider, SeekingBeginsWithAKeyFrameAndKeepsTheTimes) {
    const ScratchFolder folder;
    const char* const kCodings[][2] = {{"a.ts", "-c:v libx264 -g 12 -c:a mp2"},
                                       {"a.vob", "-c:v mpeg2video -bf 2 -g 12 -c:a mp2 -f vob"},
                                       {"a.m2v", "-map 0 -c:v mpeg2video -bf 2 -g 12"},
                                       {"a.h264", "-map 0 -c:v libx264 -g 12 -x264-params open-gop=1"},
                                       {"a.mpg", "-c:v libx264 -g 12 -b:v 300k -c:a mp2"},
                                       {"joined.ts", "-c:v libx264 -g 12 -c:a mp2"}};
    for (const auto& [name, coding] : kCodings) {
        SCOPED_TRACE(name);
        const bool isJoined = std::string_view(name) == "joined.ts";  // the clock starts again and again
        const std::string path = MakeClip(folder / name, coding, isJoined ? 2 : 12, "352x288");
        if (isJoined) {
            const std::vector<uint8_t> part = ReadWholeFile(path);
            std::vector<uint8_t> whole;
            for (int i = 0; i < 30; ++i) whole.insert(whole.end(), part.begin(), part.end());
            WriteWholeFile(path, whole);
        }
        const CMPSProvider::Stream video = AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info)[0];
        std::map<int64_t, Unit> all;
        for (Unit& unit : ReadUnits(path, {video})) all[unit.properties.time] = std::move(unit);
        CMPSProvider provider;
        ASSERT_EQ(provider.OpenStreams(TFSSpec(path), {video}), noErr);

        for (const double seconds : {3.3, 0.0, 7.77, 11.9, 17.7}) {
            const int64_t time = int64_t(seconds * 90000);
            provider.SeekToTime(time);
            const Unit first = ReadUnits(provider, 1).at(0);
            EXPECT_EQ(first.properties.frameType, 1);
            EXPECT_LE(first.properties.time, time);
            ASSERT_TRUE(all.count(first.properties.time)) << seconds;
            EXPECT_EQ(all[first.properties.time].properties.position, first.properties.position) << seconds;
            EXPECT_TRUE(all[first.properties.time].bytes == first.bytes) << seconds;
        }
        // The place that a unit names leads back to it.
        const Unit& key = std::find_if(all.rbegin(), all.rend(), [](const auto& unit) {
                              return unit.second.properties.frameType == 1;
                          })->second;
        provider.Seek(key.properties.position);
        EXPECT_EQ(provider.GetReadPosition(), key.properties.position);
        EXPECT_TRUE(ReadUnits(provider, 1).at(0).bytes == key.bytes);
    }
}

TEST(CMPSProvider, SeekingLosesNoSoundThatLiesBeforeItsPicture) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "slow.ts", "-r 0.2 -c:v libx264 -c:a mp2", 60);
    CMPSProvider provider;
    ASSERT_EQ(provider.OpenStreams(TFSSpec(path), AllStreams(AnalyzeMPEGStreams(TFSSpec(path)).info)), noErr);
    provider.SeekToTime(7 * 90000);
    double firstSound = 60;
    for (const Unit& unit : ReadUnits(provider))
        if (unit.properties.frameType == 0) firstSound = std::min(firstSound, Seconds(unit.properties.time));
    EXPECT_LE(firstSound, 7);
}

TEST(CMPSProvider, BothFieldsOfAPictureAreOneUnit) {
    const ScratchFolder folder;
    const std::string path = folder / "fields";
    for (const bool topFirst : {true, false}) {
        const std::vector<uint8_t> mpeg2 = field_video::MakeMPEG2(5, topFirst),
                                   h264 = field_video::MakeH264(5, topFirst);
        for (const auto& [codec, stream] : {std::pair(FourCC("mpv "), mpeg2), {FourCC("h264"), h264}}) {
            WriteWholeFile(path, stream);
            const std::vector<Unit> units = ReadUnits(path, {{codec, 0xE0}});
            EXPECT_EQ(units.size(), 5u);
            size_t size = 0;
            for (const Unit& unit : units) size += unit.bytes.size();
            EXPECT_EQ(size, stream.size());
            const MPSVideoInfo video = AnalyzeMPEGStreams(TFSSpec(path)).info.video;
            EXPECT_TRUE(video.interlaced);
            EXPECT_EQ(video.topFieldFirst, topFirst);
            EXPECT_NEAR(video.frameRate, 25, 0.001);
        }
    }
}

TEST(CMPSProvider, AFieldThatLostItsFirstOneTakesNoneOfTheNextGroup) {
    const ScratchFolder folder;
    const std::string path = folder / "fields";
    const std::vector<uint8_t> group = field_video::MakeMPEG2(3, false);
    std::vector<uint8_t> stream = group;
    const std::vector<uint8_t> picture = {0, 0, 1, 0x00};
    const auto first = std::ranges::search(stream, picture).begin();
    const auto second = std::search(first + 4, stream.end(), picture.begin(), picture.end());
    stream.erase(first, second);
    stream.insert(stream.end(), group.begin(), group.end());
    WriteWholeFile(path, stream);
    const std::vector<Unit> units = ReadUnits(path, {{FourCC("mpv "), 0xE0}});
    ASSERT_GE(units.size(), 3u);
    std::vector<uint8_t> last;
    for (const Unit& unit : std::span(units).last(3))
        last.insert(last.end(), unit.bytes.begin(), unit.bytes.end());
    last.insert(last.begin(), 0);  // counts as the end of the slice before it
    EXPECT_TRUE(last == group);
}

TEST(CMPSProvider, VC1GoesThroughTransportStreams) {
    std::vector<uint8_t> stream;
    for (int group = 0; group < 4; ++group) {
        AppendUnit(stream, 0x0F, vc1_video::MakeSequenceHeader({720, 576, 2, 2, 1}, 0));
        AppendUnit(stream, 0x0E, vc1_video::MakeEntryPoint());
        for (const auto& [bits, count] : {std::pair(0b110, 3), {0b0, 1}, {0b10, 2}, {0b10, 2}})
            AppendUnit(
                stream, 0x0D,
                BitWriter().Bits(unsigned(count), uint32_t(bits)).Bits(32, 0x12345678).Bits(32, 0x9ABCDEF0));
    }
    const ScratchFolder folder;
    WriteWholeFile(folder / "a.vc1", stream);
    RunFFmpeg("-f vc1 -i " + Quoted(folder / "a.vc1") + " -c copy -f mpegts " + Quoted(folder / "a.ts"));
    for (const char* name : {"a.vc1", "a.ts"}) {
        const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(folder / name)).info;
        EXPECT_EQ(info.video.codec, FourCC("WVC1")) << name;
        EXPECT_EQ(info.video.height, 576) << name;
        const std::vector<Unit> units = ReadUnits(folder / name, {{FourCC("WVC1"), info.video.streamID}});
        ASSERT_EQ(units.size(), 16u) << name;
        std::vector<uint8_t> all;
        for (const Unit& unit : units) all.insert(all.end(), unit.bytes.begin(), unit.bytes.end());
        EXPECT_TRUE(all == stream) << name;
        EXPECT_EQ(units[4].properties.frameType, 1);
        EXPECT_EQ(units[5].properties.frameType, 2);
        EXPECT_EQ(units[6].properties.frameType, 3);
    }
}

TEST(CMPSProvider, CaptionsComeInTheOrderOfShowing) {
    const ScratchFolder folder;
    const std::vector<uint8_t> plain =
        ReadWholeFile(MakeClip(folder / "plain.m2v", "-map 0 -c:v mpeg2video -bf 2", 1));
    std::vector<uint8_t> captioned;
    uint8_t picture = 0;
    for (size_t i = 0; i < plain.size(); ++i) {
        const bool isFirstSlice = i + 4 < plain.size() && plain[i] == 0 && plain[i + 1] == 0 &&
                                  plain[i + 2] == 1 && plain[i + 3] == 1;
        if (isFirstSlice) {
            // One pair for the first field, one that is not valid, one of the newer captions.
            const uint8_t data[] = {0,    0,    1,         0xB2, 'G', 'A', '9',  '4', 3, 0xC3, 0xFF,
                                    0xFC, 0x80, ++picture, 0xF9, 1,   1,   0xFE, 2,   2, 0xFF};
            captioned.insert(captioned.end(), std::begin(data), std::end(data));
        }
        captioned.push_back(plain[i]);
    }
    WriteWholeFile(folder / "captioned.m2v", captioned);
    RunFFmpeg("-i " + Quoted(folder / "captioned.m2v") + " -c copy -f vob " +
              Quoted(folder / "captioned.vob"));

    for (const char* name : {"captioned.m2v", "captioned.vob"}) {
        const std::string path = folder / name;
        std::vector<int64_t> shown;  // pictures by their place in the file
        for (const Unit& unit : ReadUnits(path, {{FourCC("mpv "), 0xE0}}))
            shown.push_back(unit.properties.time);
        for (const bool withPictures : {false, true}) {
            std::vector<CMPSProvider::Stream> streams = {{FourCC("c608"), 0xE0}};
            if (withPictures) streams.push_back({FourCC("mpv "), 0xE0});
            int64_t last = INT64_MIN;
            size_t count = 0;
            for (const Unit& unit : ReadUnits(path, streams)) {
                if (unit.properties.codec != FourCC("c608")) continue;
                ASSERT_EQ(unit.bytes.size(), 3u);
                EXPECT_EQ(unit.properties.time, shown.at(unit.bytes[2] - 1u)) << name;
                EXPECT_GT(unit.properties.time, last);
                last = unit.properties.time;
                ++count;
            }
            EXPECT_EQ(count, shown.size());
        }
    }
}

TEST(CMPSProvider, AReadErrorIsNoEnd) {
    const ScratchFolder folder;
    const char* const kCodings[][2] = {{"a.ts", "-c:v libx264 -bf 2 -c:a mp2"},
                                       {"a.mpg", "-c:v mpeg2video -bf 2 -c:a mp2 -f vob"},
                                       {"a.m2v", "-map 0 -c:v mpeg2video -bf 2"}};
    for (const auto& [name, coding] : kCodings) {
        const TFSSpec source(MakeClip(folder / name, coding, 2, "352x288"));
        const std::vector<CMPSProvider::Stream> streams = AllStreams(AnalyzeMPEGStreams(source).info);
        OSStatus status = kErrRead;
        for (int read = 1; status != noErr; ++read) {
            const auto file = std::make_shared<FailingFile>(source, read);
            CMPSProvider provider;
            status = AnalyzeMPEGStreams(source, 0, {}, file).status;
            if (status == noErr) status = provider.OpenStreams(source, streams, {}, file);
            if (status == noErr) status = CatchStatus("reading", [&] { ReadUnits(provider); });
            ASSERT_EQ(status, file->HasFailed() ? kErrRead : noErr) << name << ", read " << read;
        }
    }
}

TEST(CMPSProvider, RefusesWhatItDoesNotRead) {
    const ScratchFolder folder;
    WriteWholeFile(folder / "a.ts", std::vector<uint8_t>(1880, 0x47));
    CMPSProvider provider;
    EXPECT_EQ(provider.OpenStream(TFSSpec(folder / "a.ts"), FourCC("xyz "), 0, 0x100), kErrBadParameter);
    EXPECT_EQ(provider.OpenStream(TFSSpec(folder / "none.ts"), FourCC("h264"), 0, 0x100), kErrNotFound);
    EXPECT_EQ(provider.OpenStream(TFSSpec(folder / "a.ts"), FourCC("h264"), 0, 0x100), noErr);
    EXPECT_EQ(provider.ReadNextFrame(), nullptr);
}
