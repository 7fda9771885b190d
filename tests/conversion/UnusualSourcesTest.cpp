// Sources as phones, cameras, broadcasts and other programs write them: the result has all their frames at
// their times, and their audio, and nothing needs to be said.
#include "conversion/ConvertProgram.h"

#include <algorithm>

namespace {

struct Case {
    const char* name;
    std::string recipe;        // makes one file called in.*
    const char* info = "";     // is in what --info prints
    const char* judge = "";    // a file with the same frames and audio, where ffmpeg misreads the source
    double seconds = 0;        // where ffmpeg doesn't know how long the last frame stays
    double audioSlack = 0.06;  // seconds
};
void PrintTo(const Case& row, std::ostream* out) {
    *out << row.name;
}

const std::string kUneven =
    "ff -f lavfi -i testsrc2=s=176x144:r=60:d=3 -vf "
    "\"select='not(mod(n,30)-2*min(floor(mod(n,30)/2),5))+not(mod(n,14))'\" -vsync vfr -c:v libx264 ";
const std::string kClicks =
    "-f lavfi -i 'aevalsrc=0.3*sin(2*PI*(200+20*t)*t)+(random(0)-0.5)*lt(mod(t\\,0.37)\\,0.01):d=3:s=44100' ";
const std::string kLateTone = "-f lavfi -i 'aevalsrc=(random(0)-0.5)*gte(t\\,2):d=3:s=44100' ";
const std::string kStill = "ff $V -f lavfi -i sine=d=3 -vsync vfr -c:v mjpeg -c:a pcm_s16le -vf ";

/// Another stream type in every program map.
std::string Retyped(const std::string& from, const std::string& to) {
    return "ff $V $A -c:v libx264 -c:a aac good.ts; cp good.ts in.ts; edit in.ts \""
           R"(
for p in range(0, len(d), 188):
    if d[p + 1:p + 3] != b'\x50\0': continue
    end = p + 4 + d[p + 7]
    d[p:end] = d[p:end].replace(bytes.fromhex(')" +
           from + "'), bytes.fromhex('" + to + R"sh('))
    crc = 0xFFFFFFFF
    for byte in d[p + 5:end]:
        crc ^= byte << 24
        for _ in range(8): crc = (crc << 1 ^ (0x104C11DB7 if crc >> 31 else 0))
    struct.pack_into('>I', d, end, crc)")sh";
}

std::string WithPCMConfig(const std::string& codec, const std::string& form) {
    return "ff $V $A -c:a " + codec +
           " good.mov; cp good.mov in.mp4; edit in.mp4 \""
           R"(
at = d.rindex(b'stsd') + 16; d[at:at + 4] = b'ipcm'
at = d.rindex(b'chan'); d[at:at + 10] = b'pcmC' + bytes([0, 0, 0, 0, )" +
           form + "])\"";
}

std::string WithMasks(const std::string& layout, const std::string& masks) {
    return "ff $V -c:v rawvideo -pix_fmt " + layout +
           " good.avi; cp good.avi in.avi; edit in.avi \""
           R"(
at = d.index(b'strf'); junk = d.index(b'JUNK', at)
d[junk:junk + 20] = struct.pack('<III4sI', )" +
           masks + R"sh(, b'JUNK', struct.unpack_from('<I', d, junk + 4)[0] - 12)
struct.pack_into('<I', d, at + 4, 52); struct.pack_into('<I', d, at + 24, 3)")sh";
}

const Case kCases[] = {
    {"AMRIn3GP",
     R"sh(touch s.amr; edit s.amr "import random; random.seed(1); d += b'#!AMR\n' + (b'\x3c' + random.randbytes(31)) * 150"
        ff $V -i s.amr -c:v h263 -c:a copy in.3gp)sh",
     "Mono, 8000 Hz"},
    {"SecondsOfPCMInAVI",
     "ff -f lavfi -i testsrc2=s=176x144:d=2.8 -f lavfi -i sine=d=2.81 -af asetnsamples=44100:p=0 -c:v mjpeg "
     "-c:a pcm_s16le in.avi"},
    {"H264WithoutTiming",
     R"sh(ff $V -profile:v baseline in.264; ff -i in.264 -r 30000/1001 -vf settb=1001/30000,setpts=N good.mp4
        edit in.264 "d[4:d.index(b'\0\0\0\1\x68')] = bytes.fromhex('6742C00BD902C4E4')")sh",
     "29.97 fps", "good.mp4"},
    {"UnevenMatroska", kUneven + "in.mkv"},
    {"UnevenFLV", kUneven + "in.flv"},
    {"FragmentsOfUnknownLength",
     "ff $V -movflags frag_keyframe+empty_moov -g 25 good.mp4; cp good.mp4 in.mp4; "
     R"(edit in.mp4 "at = d.index(b'mdhd') + 20; d[at:at + 4] = b'\xff' * 4")",
     "duration: 3.0", "good.mp4"},
    {"H264Clock",
     "ff $V $A -c:v libx264 -bsf:v h264_metadata=tick_rate=2000000000:fixed_frame_rate_flag=0 in.ts",
     " 25 fps"},
    {"H264SlowClock",
     "ff $V $A -c:v libx264 -bsf:v h264_metadata=tick_rate=200:fixed_frame_rate_flag=0 in.ts", " 25 fps"},
    {"LacedVorbis", "ff $V " + kClicks + "-c:a libvorbis good.mkv; mkvmerge -q -o in.mkv good.mkv"},
    {"EmptyChunksInAVI", kStill + "\"select='lt(t,1)+eq(n,74)'\" in.avi"},
    {"EmptyChunksAtTheEnd",
     kStill + "\"select='lt(t,1)'\" good.avi; " + kStill +
         "\"select='lt(t,1)+eq(n,74)'\" in.avi; "
         R"sh(edit in.avi "struct.pack_into('<I', d, d.rindex(b'00dc') + 12, 0)")sh",
     "", "good.avi", 3},
    {"LittleEndianIPCM", WithPCMConfig("pcm_s16le", "1, 16"), "", "good.mov"},
    {"WideIPCM", WithPCMConfig("pcm_s24be", "0, 24"), "", "good.mov"},
    {"StreamWithoutPackets",
     "ff $V $A good.wmv; ff $V $V $A -map 0 -map 1 -map 2 -filter:v:0 select=0 in.wmv", "", "good.wmv"},
    {"AACCalledMPEGAudio", Retyped("0FE101", "04E101"), "AAC", "good.ts"},
    {"H264CalledMPEG2", Retyped("1BE100", "02E100"), "H.264", "good.ts"},
    {"FirstTimestampZero", "ff $V $A -c:v mpeg1video -bf 2 -muxpreload 0 -muxdelay 0 in.mpg 2>log"},
    {"GapInFLVAudio", "ff $V $A -af \"aselect='not(between(t,0.7,2.2))'\" -c:v libx264 -c:a aac in.flv"},
    {"LostAC3Frame",
     "ff $V " + kLateTone +
         "-ar 48000 -c:a ac3 good.ts; ff -i good.ts -c copy -pes_payload_size 0 -bsf:a "
         "'noise=drop=eq(n\\,20)' in.ts",
     "", "good.ts", 0, 0.015},
    {"VorbisInAVI",
     "ff $V " + kLateTone + "-c:a libvorbis -avoid_negative_ts disabled in.avi; ff -i in.avi " + kLateTone +
         "-map 0:v -map 1 -c:v copy good.mov",
     "", "good.mov"},
    {"OggPagesInAVI", "ff $V " + kLateTone + "good.mov; ff " + kLateTone + R"sh(-page_duration 200000 a.ogg
        ff $V -f u8 -ar $(($(stat -c%s a.ogg) / 3 + 1)) -i a.ogg -af asetnsamples=4500:p=0 -c:a pcm_u8 in.avi
        edit in.avi "struct.pack_into('<HHI', d, d.index(b'strf', d.index(b'auds')) + 8, 0x674F, 1, 44100)")sh",
     "Vorbis", "good.mov"},
    {"LargerSecondVideo",
     "ff $V -s 352x288 good.mov; ff $V -t 1 small.mov; ff -i small.mov -i good.mov -map 0 -map 1 -c copy "
     "-disposition:v default in.mov",
     "352 x 288", "good.mov"},
    {"TheoraInAVI", "ff $V -c:v libtheora in.avi"},
    {"TrueAudio", "ff $V $A -c:a tta in.mkv"},
    {"WavPack", "ff $V $A -c:a wavpack -ac 6 in.mkv"},
    {"RealAudio", "ff $V $A -c:a real_144 -ar 8000 in.mkv"},
    {"HighRateInOgg", "ff $V $A -c:v libtheora -c:a flac -ar 96000 in.ogv", "96000 Hz"},
    {"HighRateInMP4", "ff $V $A -ar 96000 in.mp4", "Mono, 96000 Hz"},
    {"MasksOf32Bits", WithMasks("bgra", "0xFF0000, 0xFF00, 0xFF"), "", "good.avi"},
    {"MasksOf16Bits", WithMasks("rgb555le", "0x7C00, 0x3E0, 0x1F"), "", "good.avi"},
};

/// From the first frame on.
std::vector<double> GetFrameTimes(const std::string& file) {
    std::vector<double> times;
    for (const ProbeRow& frame : Probe(file, "-select_streams v:0 -show_frames")) {
        const std::string& time = frame.at("best_effort_timestamp_time");
        times.push_back(time == "N/A" ? times.back() + 0.04 : std::stod(time));
    }
    for (size_t i = times.size(); i-- > 0;) times[i] -= times[0];
    return times;
}

/// Where the audio is silent, its end included: start, end, start …
std::vector<double> GetSilences(const std::string& file) {
    std::istringstream text(RunCommand(
        "ffmpeg -nostdin -i " + Quoted(file) +
        " -vn -af aresample=async=1:min_hard_comp=0.05,apad=whole_dur=4,silencedetect=n=-45dB:d=0.01 -f null "
        "- 2>&1 | "
        "sed -n 's/.*silence_\\(start\\|end\\): \\([-0-9.e]*\\).*/\\2/p'"));
    std::vector<double> times;
    for (double start, end; text >> start >> end;)
        if (end > 0.08) times.insert(times.end(), {start, end});  // encoders begin with a little of their own
    if (!times.empty()) times.pop_back();
    return times;
}

double GetLoudness(const std::string& file) {
    return std::stod(
        RunCommand("ffmpeg -nostdin -i " + Quoted(file) +
                   " -vn -ac 1 -af volumedetect -f null - 2>&1 | sed -n 's/.*mean_volume: //p'"));
}

class UnusualSource : public testing::TestWithParam<Case> {};

}  // namespace

TEST_P(UnusualSource, ConvertsWhole) {
    using testing::DoubleNear;
    using testing::Pointwise;
    const ScratchFolder folder;
    const Case& row = GetParam();
    const Outcome outcome = RunScript(
        folder,
        row.recipe + "\nmkdir out; ln -s " + (*row.judge ? row.judge : "in.*") +
            " judge; kavel-convert --info in.* && kavel-convert --preset H720 --encoder QT --to out in.*");
    ASSERT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_EQ(outcome.errors, "");
    EXPECT_THAT(outcome.output, testing::HasSubstr(row.info));

    const std::string source = folder / "judge", result = folder / "out/in.mp4";
    const std::vector<ProbeRow> streams = Probe(result, "-show_streams");
    EXPECT_THAT(GetFrameTimes(result), Pointwise(DoubleNear(0.003), GetFrameTimes(source)));
    EXPECT_EQ(streams.back().at("codec_name"), "mjpeg") << "the cover, made of a preview picture";
    EXPECT_LT(std::filesystem::file_size(result), 600'000u);
    if (row.seconds > 0) {
        EXPECT_NEAR(std::stod(streams[0].at("duration")), row.seconds, 0.01);
    }
    if (Probe(source, "-select_streams a -show_streams").empty()) return;
    ASSERT_EQ(streams[1].at("codec_type"), "audio");
    EXPECT_THAT(GetSilences(result), Pointwise(DoubleNear(row.audioSlack), GetSilences(source)));
    EXPECT_NEAR(GetLoudness(result), GetLoudness(source), 6);
}

INSTANTIATE_TEST_SUITE_P(, UnusualSource, testing::ValuesIn(kCases), kRowName);
