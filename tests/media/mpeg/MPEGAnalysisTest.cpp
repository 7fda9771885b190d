// What the analysis says of a source is what ffprobe says of it.
#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "core/MediaTime.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/mpeg/demuxing/SoundFollower.h"
#include "media/sources/Probes.h"
#include "support/CodedPictures.h"
#include "support/Tools.h"

#include <cmath>
#include <set>

namespace {

struct CodecName {
    const char* ffprobe;
    OSType codec, subCode;
};
constexpr CodecName kCodecNames[] = {
    {"mpeg1video", FourCC("mpv "), 0},
    {"mpeg2video", FourCC("mpv "), 0},
    {"mpeg4", FourCC("mp4v"), 0},
    {"h264", FourCC("h264"), 0},
    {"mp1", FourCC("mpa "), 0},
    {"mp2", FourCC("mpa "), 0},
    {"mp3", FourCC("mpa "), 0},
    {"ac3", FourCC("ac-3"), 0},
    {"eac3", FourCC("ec-3"), 0},
    {"dts", FourCC("dts "), 0},
    {"aac", FourCC("aac "), 0},
    {"aac_latm", FourCC("loas"), 0},
    {"truehd", FourCC("mlp "), 0},
    {"pcm_dvd", FourCC("lpcm"), FourCC("pcmd")},
    {"pcm_bluray", FourCC("lpcm"), FourCC("pcmv")},
    {"s302m", FourCC("lpcm"), FourCC("pcms")},
    {"dvb_subtitle", FourCC("dvbs"), 0},
    {"dvd_subtitle", FourCC("SPU "), 0},
};
const CodecName& NameOf(const ProbeRow& stream) {
    for (const CodecName& name : kCodecNames)
        if (stream.at("codec_name") == name.ffprobe) return name;
    ADD_FAILURE() << "ffprobe knows a codec that the test doesn't: " << stream.at("codec_name");
    return kCodecNames[0];
}

double Ratio(const std::string& text) {
    const double numerator = std::atof(text.c_str());
    const size_t bar = text.find_first_of("/:");
    return bar == std::string::npos ? numerator : numerator / std::atof(text.c_str() + bar + 1);
}

std::string Field(const ProbeRow& row, const std::string& name) {
    const auto field = row.find(name);
    return field == row.end() ? std::string() : field->second;
}

int32_t Language(const ProbeRow& stream) {
    int32_t code = 0;
    for (const char c : Field(stream, "TAG:language").substr(0, 3)) code = code << 8 | uint8_t(c);
    return code;
}

/// ffprobe numbers a program stream's by their start codes and sub-streams.
int32_t StreamID(const ProbeRow& stream, const MPSFileInfo& info) {
    const int32_t id = int32_t(std::strtol(stream.at("id").c_str(), nullptr, 16));
    if (info.IsTransportStream()) return id;
    return id < 0x100 ? 0x100 + id : id & 0xFF;
}

void ExpectVideo(const std::string& path, const ProbeRow& stream, const MPSVideoInfo& video) {
    EXPECT_EQ(video.codec, NameOf(stream).codec);
    EXPECT_EQ(video.width, std::stoi(stream.at("width")));
    EXPECT_EQ(video.height, std::stoi(stream.at("height")));
    const double sampleAspect = Ratio(Field(stream, "sample_aspect_ratio"));
    if (sampleAspect > 0) {
        EXPECT_NEAR(video.pixelRatio, 1 / sampleAspect, 0.001);
    }
    EXPECT_NEAR(video.frameRate, ProbeFrameRate(path), 0.001);
    const std::string order = Field(stream, "field_order");
    if (order != "unknown") {
        EXPECT_EQ(video.interlaced, order != "progressive") << order;
    }
    if (video.interlaced) {
        EXPECT_EQ(video.topFieldFirst, order[0] == 't') << order;
    }
    EXPECT_EQ(video.hasColorDescription, Field(stream, "color_primaries") != "unknown");
}

void ExpectAgreesWithFFprobe(const std::string& path, int32_t program = 0) {
    SCOPED_TRACE(path);
    const MPSAnalysis analysis = AnalyzeMPEGStreams(TFSSpec(path), program);
    ASSERT_EQ(analysis.status, noErr);
    const MPSFileInfo& info = analysis.info;
    const std::string selection =
        program == 0 ? "-show_streams" : "-select_streams p:" + std::to_string(program) + " -show_streams";

    size_t audio = 0, subtitles = 0;
    std::set<int32_t> seen;
    for (const ProbeRow& stream : Probe(path, selection)) {
        const std::string type = Field(stream, "codec_type");
        if (type != "video" && type != "audio" && type != "subtitle") continue;
        const CodecName& name = NameOf(stream);
        const int32_t id = Field(stream, "id") == "N/A" ? 0xE0 : StreamID(stream, info);
        if (!seen.insert(id).second) continue;  // streams of programs come twice
        SCOPED_TRACE(name.ffprobe);
        if (type == "video") {
            EXPECT_EQ(info.video.streamID, id);
            ExpectVideo(path, stream, info.video);
        } else if (type == "audio") {
            ++audio;
            const auto entry = std::find_if(info.audio.begin(), info.audio.end(),
                                            [id](const MPSAudioInfo& entry) { return entry.streamID == id; });
            ASSERT_NE(entry, info.audio.end()) << id;
            EXPECT_EQ(entry->codec, name.codec);
            EXPECT_EQ(entry->subCode, name.subCode);
            EXPECT_EQ(entry->sampleRate, std::stoi(stream.at("sample_rate")));
            EXPECT_EQ(entry->channels, std::stoi(stream.at("channels")));
            EXPECT_EQ(entry->language, Language(stream));
        } else if (type == "subtitle") {
            ++subtitles;
            const auto entry =
                std::find_if(info.subtitles.begin(), info.subtitles.end(),
                             [id](const MPSSubtitleInfo& entry) { return entry.streamID == id; });
            ASSERT_NE(entry, info.subtitles.end()) << id;
            EXPECT_EQ(entry->codec, name.codec);
            EXPECT_EQ(entry->language, Language(stream));
        }
    }
    EXPECT_EQ(info.audio.size(), audio);
    EXPECT_EQ(info.subtitles.size(), subtitles);

    const std::vector<ProbeRow> format = Probe(path, "-show_format");
    EXPECT_EQ(info.byteSize, std::stoll(format[0].at("size")));
    const std::string duration = format[0].at("duration");
    if (duration != "N/A" && info.startTime != 0) {
        EXPECT_NEAR(double(info.duration) / 90000, std::stod(duration), 0.5);
    }
}

double MeasureSeconds(const std::string& path) {
    return double(AnalyzeMPEGStreams(TFSSpec(path)).info.duration) / 90000;
}

/// Counts what is read of a file.
class CountingFile : public CBigFile {
public:
    using CBigFile::CBigFile;
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override {
        const size_t read = CBigFile::ReadAtMost(buffer, count, position);
        bytesRead += int64_t(read);
        return read;
    }
    int64_t bytesRead = 0;
};

template <class Function>
void ForEachPacket(std::vector<uint8_t>& stream, const Function& function) {
    for (size_t at = 0; at + 188 <= stream.size(); at += 188)
        function(&stream[at], (stream[at + 1] & 0x1F) << 8 | stream[at + 2]);
}

/// Calls the function with each start code's place behind 00 00 01.
template <class Function>
void ForEachStartCode(std::vector<uint8_t>& bytes, const Function& function) {
    for (size_t i = 0; i + 12 < bytes.size(); ++i)
        if (bytes[i] == 0 && bytes[i + 1] == 0 && bytes[i + 2] == 1) function(i + 3);
}

}  // namespace

TEST(MPEGAnalysis, ProgramStreams) {
    const ScratchFolder folder;
    const char* const kCodings[][2] = {
        {"dvd.vob", "-c:v mpeg2video -bf 2 -aspect 16:9 -c:a ac3 -ac 2 -f dvd"},
        {"plain.mpg", "-c:v mpeg1video -c:a mp2 -f mpeg"},
        {"sound.vob",
         "-map 0 -map 1 -map 1 -map 1 -c:v mpeg2video -c:a:0 mp2 -c:a:1 ac3 -c:a:2 pcm_dvd -f vob"},
        {"vcd.mpg", "-target pal-vcd"},
        {"svcd.mpg", "-target ntsc-svcd"},
        {"interlaced.mpg", "-c:v mpeg2video -flags +ilme+ildct -vf setfield=tff -c:a mp2 -f vob"},
        {"h264.mpg", "-c:v libx264 -c:a mp2 -f vob"},
        {"dts.vob", "-c:v mpeg2video -c:a dca -strict -2 -f vob"},
    };
    for (const auto& [name, coding] : kCodings)
        ExpectAgreesWithFFprobe(MakeClip(folder / name, coding, 2, "352x288"));
}

TEST(MPEGAnalysis, TheDataRateOfAnHDDVDTellsItsLPCM) {
    const ScratchFolder folder;
    for (const auto& [rate, kind] : {std::pair("30240k", FourCC("pcmh")), {"30000k", FourCC("pcmd")}}) {
        const std::string coding = std::string("-c:v mpeg2video -c:a pcm_dvd -ac 2 -f vob -muxrate ") + rate;
        const std::string path = MakeClip(folder / "a.evo", coding, 0.5, "352x288");
        EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(path)).info.audio.at(0).subCode, kind) << rate;
    }
}

TEST(MPEGAnalysis, TransportStreams) {
    const ScratchFolder folder;
    const char* const kCodings[][2] = {
        {"h264.ts", "-c:v libx264 -aspect 16:9 -c:a aac"},
        {"field.ts", "-c:v libx264 -flags +ilme+ildct -vf setfield=tff -c:a mp2"},
        {"mpeg4.ts", "-c:v mpeg4 -bf 2 -c:a libmp3lame"},
        {"mpeg2.m2ts", "-c:v mpeg2video -bf 2 -c:a ac3 -mpegts_m2ts_mode 1"},
        {"bluray.m2ts",
         "-map 0 -map 1 -map 1 -c:v libx264 -vf "
         "setparams=colorspace=bt709:color_primaries=bt709:color_trc=bt709 "
         "-c:a:0 pcm_bluray -c:a:1 truehd -strict -2 -ac 2 -mpegts_m2ts_mode 1"},
        {"latm.ts", "-c:v libx264 -c:a aac -mpegts_flags latm"},
        {"enhanced.ts",
         "-c:v libx264 -map 0 -map 1 -map 1 -c:a:0 eac3 -c:a:1 dca -strict -2 -metadata:s:a:0 language=deu "
         "-metadata:s:a:1 language=fre"},
        {"smpte.ts", "-c:v libx264 -c:a s302m -ac 2 -strict -2"},
    };
    for (const auto& [name, coding] : kCodings)
        ExpectAgreesWithFFprobe(MakeClip(folder / name, coding, 2, "352x288"));
}

TEST(MPEGAnalysis, ElementaryStreams) {
    const ScratchFolder folder;
    const char* const kCodings[][2] = {
        {"a.m1v", "-map 0 -c:v mpeg1video"},
        {"a.m2v", "-map 0 -c:v mpeg2video -bf 2 -aspect 4:3"},
        {"a.mpeg4", "-map 0 -c:v mpeg4 -f m4v"},
        {"a.264", "-map 0 -c:v libx264"},
    };
    for (const auto& [name, coding] : kCodings) {
        const std::string path = MakeClip(folder / name, coding, 5, "352x288", "30000/1001");
        ExpectAgreesWithFFprobe(path);
        EXPECT_NEAR(double(AnalyzeMPEGStreams(TFSSpec(path)).info.duration) / 90000, 5, 0.05) << name;
    }
}

TEST(MPEGAnalysis, EmptyPicturesBehindPackedOnesTakeNoTime) {
    const ScratchFolder folder;
    MakeClip(folder / "a.avi", "-map 0 -c:v libxvid -bf 2", 8);
    RunFFmpeg("-i " + Quoted(folder / "a.avi") + " -c copy -f m4v " + Quoted(folder / "a.m4v"));
    EXPECT_NEAR(double(AnalyzeMPEGStreams(TFSSpec(folder / "a.m4v")).info.duration) / 90000, 8, 0.1);
}

TEST(MPEGAnalysis, SeveralProgramsWithNames) {
    const ScratchFolder folder;
    const std::string path = MakeClip(
        folder / "two.ts",
        "-map 0 -map 1 -map 0 -map 1 -c:v libx264 -c:a mp2 -metadata:s:a:1 language=fre "
        "-program title=News:program_num=5:st=0:st=1 -program title=Service02:program_num=7:st=2:st=3");
    ExpectAgreesWithFFprobe(path, 5);
    ExpectAgreesWithFFprobe(path, 7);
    const MPSAnalysis analysis = AnalyzeMPEGStreams(TFSSpec(path), 99);  // no such program
    EXPECT_EQ(analysis.info.titleOrProgram, 5);
    EXPECT_EQ(analysis.name, TCFString("News"));
    ASSERT_EQ(analysis.programs.size(), 2u);
    EXPECT_TRUE(analysis.programs[0].usable && analysis.programs[1].usable);
    EXPECT_EQ(analysis.programs[1].number, 7);
    EXPECT_EQ(analysis.programs[1].streams.size(), 2u);
    EXPECT_TRUE(AnalyzeMPEGStreams(TFSSpec(path), 7).name.IsEmpty());  // a multiplexer's own
}

TEST(MPEGAnalysis, ScrambledProgramsAreNotUsableAndScrambledAudioIsNoted) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "two.ts",
                                      "-map 0 -map 1 -map 0 -map 1 -c:v mpeg2video -c:a mp2 "
                                      "-program program_num=5:st=0:st=1 -program program_num=7:st=2:st=3",
                                      1);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    const auto scramble = [&](std::set<int> pids) {
        ForEachPacket(bytes, [&](uint8_t* packet, int pid) {
            if (!pids.contains(pid)) return;
            packet[3] |= 0x80;
            for (int i = packet[3] & 0x20 ? 5 + packet[4] : 4; i < 188; ++i) packet[i] ^= 0x5A;
        });
        WriteWholeFile(path, bytes);
    };
    scramble({0x100, 0x103});
    const MPSAnalysis analysis = AnalyzeMPEGStreams(TFSSpec(path));
    ASSERT_EQ(analysis.programs.size(), 2u);
    EXPECT_FALSE(analysis.programs[0].usable);
    EXPECT_EQ(analysis.info.titleOrProgram, 7);
    EXPECT_EQ(analysis.info.video.streamID, 0x102);
    EXPECT_EQ(analysis.refusedAudioCodecs, std::vector<OSType>{FourCC("mpa ")});
    scramble({0x101, 0x102});
    EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(path)).status, kErrSourceProtected);
}

TEST(MPEGAnalysis, StreamsWithoutTables) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "clip.ts", "-c:v libx264 -c:a ac3", 2);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    ForEachPacket(bytes, [](uint8_t* packet, int pid) {
        if (pid == 0 || pid == 0x1000 || pid == 0x11) packet[1] = packet[2] = 0x1F;  // an empty packet
    });
    WriteWholeFile(path, bytes);
    MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(path)).info;
    EXPECT_EQ(info.video.codec, FourCC("h264"));  // found by their data
    ASSERT_EQ(info.audio.size(), 1u);
    EXPECT_EQ(info.audio[0].codec, FourCC("ac-3"));
    EXPECT_EQ(info.audio[0].language, 0);

    // The recorder's own section lists them, with languages.
    ByteWriter section, packet;
    section.U8(0xFE).BE16(0xB000 | 45).BE16(0).U8(0xC1).BE16(0).Text("Gorm").BE16(7).BE16(0xF000 | 28);
    section.U8(0xFE).U8(26).U8(4).U8(2).BE32(13).BE32(0x100).BE32(0).BE32(6).BE32(0x101).BE32(0x676572);
    section.BE32(CalcMPEGCRC32(section.Get()));
    packet.U8(0x47).BE16(0x5FFE).U8(0x10).U8(0).Bytes(section.Get());
    std::vector<uint8_t> recording = packet.Take();
    recording.resize(188, 0xFF);
    recording.insert(recording.end(), bytes.begin(), bytes.end());
    WriteWholeFile(path, recording);
    EXPECT_TRUE(ProbeTransportStream(TFSSpec(path))->isRecording);
    info = AnalyzeMPEGStreams(TFSSpec(path)).info;
    EXPECT_EQ(info.video.streamID, 0x100);
    ASSERT_EQ(info.audio.size(), 1u);
    EXPECT_EQ(info.audio[0].language, 0x646575);  // "ger" is "deu"
}

TEST(MPEGAnalysis, TablesThatTellLittle) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "clip.ts", "-c:v libx264 -c:a ac3", 2);
    const std::vector<uint8_t> original = ReadWholeFile(path);
    const auto expectStreams = [&](const std::string& what, const auto& changeMap) {
        std::vector<uint8_t> bytes = original;
        ForEachPacket(bytes, [&](uint8_t* packet, int pid) {
            if (pid != 0x1000) return;
            std::vector<uint8_t> map(packet + 5, packet + 8 + packet[7]);
            map.resize(map.size() - 4);
            changeMap(map);
            map[2] = uint8_t(map.size() + 1);
            ByteWriter section;
            section.Bytes(map).BE32(CalcMPEGCRC32(map));
            std::fill(std::ranges::copy(section.Get(), packet + 5).out, packet + 188, 0xFF);
        });
        WriteWholeFile(path, bytes);
        const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(path)).info;
        EXPECT_EQ(info.video.codec, FourCC("h264")) << what;
        ASSERT_EQ(info.audio.size(), 1u) << what;
        EXPECT_EQ(info.audio[0].codec, FourCC("ac-3")) << what;
    };
    constexpr size_t kVideo = 12, kAudio = 17;
    expectStreams("the video is private data", [](auto& map) { map[kVideo] = 6; });
    expectStreams("no audio is named", [](auto& map) { map.resize(kAudio); });
}

TEST(MPEGAnalysis, DurationsOverWrapsAndRestarts) {
    const ScratchFolder folder;
    // Timestamps have 33 bits: 95,443.7 seconds.
    ExpectAgreesWithFFprobe(MakeClip(folder / "wrap.ts", "-c:v libx264 -c:a mp2 -output_ts_offset 95440", 6));
    for (const char* name : {"clip.ts", "clip.vob"}) {
        const std::vector<uint8_t> clip =
            ReadWholeFile(MakeClip(folder / name,
                                   "-c:v mpeg2video -threads 8 -b:v 8M -minrate 8M -maxrate 8M "
                                   "-bufsize 2M -c:a mp2",
                                   5));
        std::vector<uint8_t> film;
        for (int i = 0; i < 6; ++i) film.insert(film.end(), clip.begin(), clip.end());
        WriteWholeFile(folder / "film", film);
        EXPECT_NEAR(MeasureSeconds(folder / "film"), 30, 0.5) << name;
        // It broke off, and the room for the rest remained.
        std::filesystem::resize_file(folder / "film", film.size() + (uintmax_t(3) << 30));
        EXPECT_NEAR(MeasureSeconds(folder / "film"), 30, 0.5) << name;
    }
    // This one is read in one piece.
    const std::string clip = MakeClip(folder / "small.mpg", "-c:v mpeg1video -b:v 300k -c:a mp2", 3);
    RunCommand("cat " + Quoted(clip) + " " + Quoted(clip) + " > " + Quoted(folder / "twice.mpg"));
    EXPECT_NEAR(MeasureSeconds(folder / "twice.mpg"), 6, 0.1);
    // Pieces of a second look the same wherever one looks.
    for (const char* const rate : {"300k", "16M -minrate 16M -maxrate 16M -bufsize 2M"}) {
        const std::string coding = std::string(" -c:v mpeg2video -threads 8 -c:a mp2 -b:v ") + rate;
        const std::string pair = Quoted(MakeClip(folder / "a.ts", coding, 1)) + " " +
                                 Quoted(MakeClip(folder / "b.ts", "-vf negate" + coding, 1));
        RunCommand("for i in 1 2 3 4 5 6; do cat " + pair + "; done > " + Quoted(folder / "film"));
        EXPECT_NEAR(MeasureSeconds(folder / "film"), 12, 0.1);
    }
    // Where the clock is told seldom, that of the second recording may be the first that is read.
    const std::string seldom =
        "-c:v mpeg2video -threads 8 -g 300 -sc_threshold 1000000000 -b:v 8M -minrate 8M -maxrate 8M "
        "-bufsize 2M -c:a mp2 -pcr_period 1000 -output_ts_offset ";
    RunCommand("cat " + Quoted(MakeClip(folder / "a.ts", seldom + "0", 9)) + " " +
               Quoted(MakeClip(folder / "b.ts", seldom + "3600", 9)) + " > " + Quoted(folder / "film"));
    EXPECT_NEAR(MeasureSeconds(folder / "film"), 18, 0.5);
    // Adverts were cut out, and the clock goes on. Large key pictures leave long ways without a timestamp.
    for (const char* const coding :
         {"-b:v 2M -minrate 2M -maxrate 2M -bufsize 500k", "-vf noise=alls=100,loop=-1:1 -q:v 2 -g 25"}) {
        std::vector<uint8_t> show = ReadWholeFile(
            MakeClip(folder / "show.ts", "-c:v mpeg2video -threads 8 -c:a mp2 -t 90 " + std::string(coding),
                     90, "960x544"));
        const auto third = ptrdiff_t(show.size() / 188 / 3 * 188);
        show.erase(show.begin() + third, show.begin() + third / 2 * 3 / 188 * 188);
        WriteWholeFile(folder / "film", show);
        EXPECT_NEAR(MeasureSeconds(folder / "film"), 75, 0.5) << coding;
    }
    // A film may have as much data for each second, and isn't read whole for that.
    const std::string heavy = MakeClip(folder / "heavy.ts", "-c:v libx264 -c:a mp2 -muxrate 120M", 6);
    const auto file = std::make_shared<CountingFile>(TFSSpec(heavy));
    EXPECT_NEAR(double(AnalyzeMPEGStreams(TFSSpec(heavy), 0, {}, file).info.duration) / 90000, 6, 0.3);
    EXPECT_LT(file->bytesRead, file->GetLength());
    // With a picture a second, those that are coded out of order go back by seconds.
    const std::string slow = MakeClip(folder / "slow.ts", "-c:v libx264 -c:a mp2", 20, "320x240", "1");
    EXPECT_NEAR(MeasureSeconds(slow), 20, 0.1);
}

TEST(MPEGAnalysis, AJoinedFilmThatRepeatsTimesIsNoFaster) {
    const ScratchFolder folder;
    const std::string first = MakeClip(folder / "a.ts", "-c:v libx264 -c:a mp2", 1),
                      second = MakeClip(folder / "b.ts", "-c:v libx264 -c:a mp2", 2);
    RunCommand("cat " + Quoted(first) + " " + Quoted(second) + " > " + Quoted(folder / "film.ts"));
    EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(folder / "film.ts")).info.video.frameRate, 25);
}

TEST(MPEGAnalysis, DurationsOfFilmsThatStandStill) {
    const ScratchFolder folder;
    // Some seconds of snow take more room than the minutes of black around them.
    const std::string path = MakeClip(folder / "film.ts",
                                      "-vf \"drawbox=color=black:t=fill,noise=alls=100:allf=t:enable="
                                      "'between(t,100,110)'\" -c:v mpeg2video -q:v 2 -c:a mp2",
                                      200);
    ExpectAgreesWithFFprobe(path);
    // Two recordings in one file, the second one from an hour later.
    RunFFmpeg("-i " + Quoted(path) + " -c copy -output_ts_offset 3600 " + Quoted(folder / "later.ts"));
    RunCommand("cat " + Quoted(folder / "later.ts") + " >> " + Quoted(path));
    EXPECT_NEAR(MeasureSeconds(path), 400, 0.5);
    // The clock goes on behind a picture that stays for half a minute, without sound.
    const std::string still =
        MakeClip(folder / "still.ts",
                 "-an -vf \"select='not(between(t,3.1,33.1))'\" -fps_mode vfr -c:v mpeg2video "
                 "-threads 2 -g 50 -b:v 8M -minrate 8M -maxrate 8M -bufsize 1M -pcr_period 95",
                 48.75);
    EXPECT_NEAR(MeasureSeconds(still), 48.75, 0.1);
}

/// Slices have the codes of other codecs' headers, and here they come before the first sequence header.
TEST(MPEGAnalysis, RecordingsBeginAnywhere) {
    const ScratchFolder folder;
    const std::string path =
        MakeClip(folder / "a.ts", "-c:v mpeg2video -g 25 -sc_threshold 1000000000 -s 720x576 -c:a mp2", 4);
    const std::vector<uint8_t> bytes = ReadWholeFile(path);
    for (size_t tenths = 1; tenths < 6; ++tenths) {
        const size_t start = bytes.size() / 188 * tenths / 10 * 188;
        WriteWholeFile(folder / "b.ts", {bytes.begin() + ptrdiff_t(start), bytes.end()});
        const MPSVideoInfo video = AnalyzeMPEGStreams(TFSSpec(folder / "b.ts")).info.video;
        EXPECT_EQ(video.codec, FourCC("mpv ")) << tenths;
        EXPECT_EQ(video.height, 576) << tenths;
    }
}

/// At the rates of discs and cameras, megabytes come before it.
TEST(MPEGAnalysis, TheFirstKeyPictureMayComeLate) {
    const ScratchFolder folder;
    for (const char* name : {"a.m2v", "a.mpg", "a.ts"}) {
        const std::string path = MakeClip(
            folder / name,
            "-c:v mpeg2video -q:v 2 -g 25 -sc_threshold 1000000000 -vf scale=1280:720,noise=alls=12:allf=t "
            "-bsf:v 'noise=drop=not(n)' -c:a mp2",
            2);
        EXPECT_TRUE(ProbeMPEGSource(TFSSpec(path))) << name;
        EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(path)).info.video.height, 720) << name;
    }
}

TEST(MPEGAnalysis, FilmWithPulldownIsNotInterlaced) {
    const ScratchFolder folder;
    const std::string plain =
        MakeClip(folder / "plain.m2v", "-map 0 -c:v mpeg2video -bf 0", 4, "352x288", "30000/1001");
    std::vector<uint8_t> bytes = ReadWholeFile(plain);
    int pictures = 0;
    ForEachStartCode(bytes, [&](size_t at) {
        if (bytes[at] != 0xB5) return;
        if (bytes[at + 1] >> 4 == 1) bytes[at + 2] &= 0xF7;  // no progressive_sequence
        if (bytes[at + 1] >> 4 != 8) return;
        // 3 fields, 2, 3, 2: top_field_first and repeat_first_field of movie on 60 fields.
        constexpr uint8_t kFlags[] = {0x82, 0x00, 0x02, 0x80};
        bytes[at + 4] = uint8_t((bytes[at + 4] & 0x7D) | kFlags[pictures++ % 4]);
        bytes[at + 5] |= 0x80;  // progressive_frame
    });
    WriteWholeFile(folder / "film.m2v", bytes);
    RunFFmpeg("-i " + Quoted(folder / "film.m2v") + " -c copy -f vob " + Quoted(folder / "film.vob"));
    for (const char* name : {"film.m2v", "film.vob"}) {
        const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(folder / name)).info;
        EXPECT_EQ(info.pulldown, 1) << name;
        EXPECT_FALSE(info.video.interlaced) << name;
        EXPECT_NEAR(info.video.frameRate, 29.97, 0.001) << name;
    }
    EXPECT_NEAR(MeasureSeconds(folder / "film.m2v"), 5, 0.05);
    EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(plain)).info.pulldown, 0);
}

TEST(MPEGAnalysis, ClosedCaptionsAreASubtitleOfTheVideo) {
    const ScratchFolder folder;
    const std::vector<uint8_t> plain =
        ReadWholeFile(MakeClip(folder / "plain.m2v", "-map 0 -c:v mpeg2video", 1, "352x288", "30000/1001"));
    std::vector<uint8_t> captioned;
    constexpr uint8_t kUserData[] = {0, 0,    1,    0xB2, 'G',  'A',  '9', '4',
                                     3, 0xC1, 0xFF, 0xFC, 0x94, 0x2C, 0xFF};
    for (size_t i = 0; i < plain.size(); ++i) {
        const bool isFirstSlice = i + 4 < plain.size() && plain[i] == 0 && plain[i + 1] == 0 &&
                                  plain[i + 2] == 1 && plain[i + 3] == 1;
        if (isFirstSlice) captioned.insert(captioned.end(), std::begin(kUserData), std::end(kUserData));
        captioned.push_back(plain[i]);
    }
    WriteWholeFile(folder / "captioned.m2v", captioned);
    const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(folder / "captioned.m2v")).info;
    ASSERT_EQ(info.subtitles.size(), 1u);
    EXPECT_EQ(info.subtitles[0].codec, FourCC("c608"));
    EXPECT_EQ(info.subtitles[0].streamID, info.video.streamID);
    EXPECT_TRUE(AnalyzeMPEGStreams(TFSSpec(folder / "plain.m2v")).info.subtitles.empty());
}

TEST(MPEGAnalysis, LargeFilesAreReadInPieces) {
    const ScratchFolder folder;
    for (const char* name : {"large.ts", "large.vob"}) {
        const std::string path = MakeClip(folder / name, "-c:v mpeg2video -c:a mp2", 4);
        const std::vector<uint8_t> clip = ReadWholeFile(path);
        constexpr int64_t kSize = int64_t(20) << 30;
        const int64_t end = (kSize - int64_t(clip.size())) / (188 * 2048) * (188 * 2048);
        std::filesystem::resize_file(path, uintmax_t(end));  // a hole
        std::ofstream(path, std::ios::binary | std::ios::app)
            .write(reinterpret_cast<const char*>(clip.data()), std::streamsize(clip.size()));

        const auto file = std::make_shared<CountingFile>(TFSSpec(path));
        const MPSAnalysis analysis = AnalyzeMPEGStreams(TFSSpec(path), 0, {}, file);
        EXPECT_EQ(analysis.status, noErr);
        EXPECT_EQ(analysis.info.audio.size(), 1u);
        EXPECT_GT(analysis.info.byteSize, end);
        EXPECT_LT(file->bytesRead, int64_t(512) << 20) << name;
    }
}

TEST(MPEGAnalysis, MissingPacketsDoNotMakeItReadMore) {
    const ScratchFolder folder;
    const std::string radio = MakeClip(folder / "radio.ts", "-map 1 -c:a mp2", 60);
    const auto countBytes = [&] {
        const auto file = std::make_shared<CountingFile>(TFSSpec(radio));
        AnalyzeMPEGStreams(TFSSpec(radio), 0, {}, file);
        return double(file->bytesRead) / double(file->GetLength());
    };
    const double whole = countBytes();
    std::vector<uint8_t> bytes = ReadWholeFile(radio);
    size_t kept = 0;
    for (size_t at = 0; at < bytes.size(); at += 188)
        if (at / 188 % 100 != 99) kept += size_t(std::copy_n(&bytes[at], 188, &bytes[kept]) - &bytes[kept]);
    bytes.resize(kept);
    WriteWholeFile(radio, bytes);
    EXPECT_LT(countBytes(), 2 * whole);
}

TEST(SoundFollower, SearchesSeldomWhereTheClockJumpsAllTheTime) {
    const ScratchFolder folder;
    const TFSSpec film(MakeClip(folder / "film.vob", "-c:v mpeg2video -c:a mp2"));
    const auto file = std::make_shared<CountingFile>(film);
    file->OpenDataFork();
    constexpr int kJumps = 1000;
    SoundFollower follower;
    follower.Choose(0xC1);
    for (int i = 0; i < kJumps; ++i) {
        follower.NoteClock(2 * i * kTicksPerSecond);
        follower.Follow(0xC0, file->GetLength() * i / kJumps, file);
    }
    EXPECT_LT(file->bytesRead, file->GetLength() * kJumps / 10);
}

TEST(SoundFollower, FindsTheSoundOfEachOfManyShortRecordings) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "film.vob", "-c:v mpeg2video -c:a mp2");
    std::vector<uint8_t> film = ReadWholeFile(path);
    const size_t joint = film.size();
    for (size_t i = 0; i < joint; ++i) film.push_back(film[i]);
    for (size_t i = joint; i + 4 <= film.size(); ++i)
        if (GetBE32(&film[i]) == 0x1C0) film[i + 3] = 0xC1;
    WriteWholeFile(path, film);
    const auto file = std::make_shared<CBigFile>(TFSSpec(path));
    file->OpenDataFork();
    SoundFollower follower;
    follower.Choose(0xC0);
    for (int i = 0; i < 10; ++i) {
        follower.NoteClock(4 * i * kTicksPerSecond);
        EXPECT_EQ(follower.Follow(0xC0, 0, file), -1);
        follower.NoteClock((4 * i + 2) * kTicksPerSecond);
        EXPECT_EQ(follower.Follow(0xC1, int64_t(joint), file), 0xC1) << i;
    }
}

TEST(MPEGAnalysis, FindsAudioThatBeginsLate) {
    const ScratchFolder folder;
    for (const std::string name : {"late.ts", "late.vob"}) {
        const std::string path = MakeClip(folder / name, "-map 0 -c:v mpeg2video");
        const std::string later = MakeClip(folder / ("later-" + name),
                                           "-c:v mpeg2video -c:a ac3 -metadata:s:a:0 language=deu -b:v 6M "
                                           "-minrate 6M -maxrate 6M -bufsize 1M",
                                           8);
        std::filesystem::resize_file(path, 188 * 2048 * 30);
        RunCommand("cat " + Quoted(later) + " >>" + Quoted(path));
        const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(path)).info;
        ASSERT_EQ(info.audio.size(), 1u) << name;
        EXPECT_EQ(info.audio[0].codec, FourCC("ac-3"));
        EXPECT_EQ(info.audio[0].language, info.IsTransportStream() ? 0x646575 : 0);
    }
    const std::string small = MakeClip(folder / "small.ts", "-map 0 -c:v mpeg2video"),
                      later = MakeClip(folder / "later.ts", "-c:v mpeg2video -c:a mp2");
    RunCommand("cat " + Quoted(later) + " >>" + Quoted(small));
    EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(small)).info.audio.size(), 1u) << "whatever the file's size";
}

TEST(MPEGAnalysis, FindsSubtitlesThatBeginLateInFilesOfDVDs) {
    const ScratchFolder folder;
    const std::string film = folder / "film.vob";
    const std::string list =
        "<subpictures format=\"PAL\"><stream><spu start=\"00:00:00.20\" "
        "image=\"box.png\"/></stream></subpictures>";
    WriteWholeFile(folder / "list.xml", {list.begin(), list.end()});
    RunFFmpeg("-f lavfi -i testsrc2=s=64x32 -frames:v 1 -pix_fmt monob " + Quoted(folder / "box.png"));
    RunFFmpeg("-f lavfi -i testsrc2=d=1 -f lavfi -i sine=d=1 -target pal-dvd " + Quoted(film));
    RunCommand("cd " + Quoted(folder.GetPath()) + " && spumux -m dvd list.xml <film.vob >later.vob");
    EXPECT_TRUE(AnalyzeMPEGStreams(TFSSpec(film)).info.subtitles.empty());
    std::filesystem::resize_file(film, 2048 * 10'000);
    RunCommand("cat " + Quoted(folder / "later.vob") + " >>" + Quoted(film));
    std::filesystem::resize_file(film, 2048 * 20'000);
    EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(film)).info.subtitles.size(), 1u);
}

TEST(MPEGAnalysis, OffersASecondAudioThatBeginsLate) {
    const ScratchFolder folder;
    const std::string path = folder / "a.ts";
    RunFFmpeg(
        "-f lavfi -i color=s=64x64:d=10 -f lavfi -i sine=d=10 -itsoffset 8 -f lavfi -i sine=d=2 -map 0 "
        "-map 1 -map 2 -c:v mpeg2video -c:a:0 mp2 -c:a:1 ac3 -muxrate 40M " +
        Quoted(path));
    const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(path)).info;
    ASSERT_EQ(info.audio.size(), 2u);
    EXPECT_EQ(info.audio[1].codec, FourCC("ac-3"));
    EXPECT_TRUE(info.audio[1].beginsLate);
}

TEST(MPEGAnalysis, FollowsAFileThatChangesInItsPlace) {
    ScratchFolder folder;
    const std::string first = folder / "first.ts", second = folder / "second.ts", both = folder / "both.ts";
    RunFFmpeg("-f lavfi -i testsrc2=s=320x240:d=1 -c:v mpeg2video " + Quoted(first));
    RunFFmpeg("-f lavfi -i testsrc2=s=160x120:d=1 -c:v mpeg2video " + Quoted(second));
    const auto size = std::max(std::filesystem::file_size(first), std::filesystem::file_size(second));
    for (const auto& [path, width] : {std::pair(first, 320), std::pair(second, 160), std::pair(first, 320)}) {
        std::vector<uint8_t> bytes = ReadWholeFile(path);
        bytes.resize(size);
        WriteWholeFile(both, bytes);
        for (int time = 0; time < 2; ++time)
            EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(both.c_str())).info.video.width, width);
    }
}

TEST(MPEGAnalysis, ErrorsAndSourcesWithoutVideo) {
    const ScratchFolder folder;
    EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(folder / "missing.ts")).status, kErrNotFound);
    WriteWholeFile(folder / "noise", std::vector<uint8_t>(100000, 0x5A));
    EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(folder / "noise")).status, kErrNoUsableStream);
    WriteWholeFile(folder / "empty", {});
    EXPECT_EQ(AnalyzeMPEGStreams(TFSSpec(folder / "empty")).status, kErrNoUsableStream);
    ExpectAgreesWithFFprobe(MakeClip(folder / "radio.ts", "-map 1 -c:a mp2", 6));
}
