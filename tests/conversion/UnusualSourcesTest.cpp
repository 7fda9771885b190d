// Sources as phones, cameras, broadcasts and other programs write them: the result has all their frames at
// their times, and their audio, and nothing needs to be said.
#include "conversion/ConvertProgram.h"

#include <algorithm>
#include <cmath>

namespace {

struct Case {
    const char* name;
    std::string recipe;        // makes one file called in.*
    const char* info = "";     // is in what --info prints
    const char* judge = "";    // a file with the same frames and audio, where ffmpeg misreads the source
    double seconds = 0;        // of the result's video, where its last frames stay long
    double audioSlack = 0.06;  // seconds
};
void PrintTo(const Case& row, std::ostream* out) {
    *out << row.name;
}

const std::string kUneven =
    "ff -f lavfi -i testsrc2=s=176x144:r=60:d=3 -vf "
    "\"select='not(mod(n,30)-2*min(floor(mod(n,30)/2),5))+not(mod(n,14))'\" -fps_mode vfr -c:v libx264 ";
const std::string kPausing = "ff $V $A -vf \"select='lt(t,1)+gt(t,2)'\" -fps_mode vfr ";
const std::string kClicks =
    "-f lavfi -i 'aevalsrc=0.3*sin(2*PI*(200+20*t)*t)+(random(0)-0.5)*lt(mod(t\\,0.37)\\,0.01):d=3:s=44100' ";
const std::string kLateTone = "-f lavfi -i 'aevalsrc=(random(0)-0.5)*gte(t\\,2):d=3:s=44100' ";
/// Its packets begin when it does.
const std::string kLateAudio = "ff $V " + kLateTone +
                               "-c:v mpeg4 -bf 2 good.mov; ff $V -itsoffset 2 -f lavfi -i "
                               "'aevalsrc=random(0)-0.5:d=1:s=44100' -c:v mpeg4 -bf 2 ";
const std::string kStill = "ff $V -f lavfi -i sine=d=3 -fps_mode vfr -c:v mjpeg -c:a pcm_s16le -vf ";

/// Another stream type in every program map.
std::string Retyped(const std::string& from, const std::string& to) {
    return "ff $V $A -c:v libx264 -c:a aac good.ts; cp good.ts in.ts; edit in.ts \"remap(bytes.fromhex('" +
           from + "'), bytes.fromhex('" + to + "'))\"";
}

std::string WithPCMConfig(const std::string& codec, const std::string& form,
                          const std::string& code = "ipcm") {
    return "ff $V $A -c:a " + codec +
           " good.mov; cp good.mov in.mp4; edit in.mp4 \""
           R"(
at = d.rindex(b'stsd') + 16; d[at:at + 4] = b')" +
           code + R"('
at = d.rindex(b'chan'); d[at:at + 10] = b'pcmC' + bytes([0, 0, 0, 0, )" +
           form + "])\"";
}

/// Behind so many pictures all that the clock says is so much later, and so are the timestamps.
std::string WithJumpOfClock(int picture, int ticks) {
    return R"sh(
ff $film -c:v mpeg2video -bf 2 -g 12 in.ts; edit in.ts "
pictures, ticks = 0, )sh" +
           std::to_string(ticks) + R"sh(
for p in range(0, len(d), 188):
    hasField, begins = d[p + 3] & 0x20, d[p + 1] & 0x5F == 0x41 and d[p + 2] == 0
    pictures += begins
    if pictures <= )sh" +
           std::to_string(picture) + R"sh(: continue
    if hasField and d[p + 4] and d[p + 5] & 0x10:
        struct.pack_into('>I', d, p + 6, struct.unpack_from('>I', d, p + 6)[0] + ticks // 2)
    pes = p + 4 + (hasField and 1 + d[p + 4])
    for at in range(pes + 9, pes + 9 + d[pes + 8], 5) if begins else ():
        low = (d[at + 3] << 8 | d[at + 4]) + ticks * 2
        high = (d[at + 1] << 8 | d[at + 2]) + (low >> 16) * 2
        struct.pack_into('>HH', d, at + 1, high, low & 0xFFFF | 1)")sh";
}

/// The places of their first packets in a transport stream.
const std::string kPictures =
    "[p for p in range(0, len(d), 188) if d[p + 1] & 0x5F == 0x41 and d[p + 2] == 0]";

/// The places of the tables of programs.
const std::string kTables = "[p for p in range(0, len(d), 188) if d[p + 1] & 0x1F == 0 and d[p + 2] == 0]";

/// Of all streams from this packet on. The clock is told behind it.
std::string WithLaterClock(const std::string& place, double seconds) {
    return "edit in.ts \"\nplace, steps = " + place + ", " +
           std::to_string(std::lround(seconds * 90'000 / (1 << 14))) + R"sh(
for p in range(place, len(d), 188):
    begins, hasField = d[p + 1] & 0x5F == 0x41, d[p + 3] & 0x20
    if p > place and hasField and d[p + 4] and d[p + 5] & 0x10:
        struct.pack_into('>I', d, p + 6, struct.unpack_from('>I', d, p + 6)[0] + (steps << 13))
    pes = p + 4 + (hasField and 1 + d[p + 4])
    for at in range(pes + 9, pes + 9 + d[pes + 8], 5) if begins else ():
        struct.pack_into('>H', d, at + 1, struct.unpack_from('>H', d, at + 1)[0] + steps)")sh";
}

/// In the timestamp of the packet of sound at this place: it lies six minutes later.
std::string WithAWrongBit(const std::string& place) {
    return "ff $V $A -c:v libx264 -c:a mp2 good.ts; cp good.ts in.ts; edit in.ts \"d[d." + place +
           " + 10] ^= 8\"";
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

/// A good file, and a copy with a header changed.
std::string Lying(const std::string& coding, const std::string& ending, const std::string& change) {
    return "ff $V $A " + coding + " good." + ending + "; cp good." + ending + " in." + ending + "; edit in." +
           ending + " \"" + change + '"';
}

/// As camcorders write it: two B pictures are shown before the first picture, and no header announces any.
const std::string kLeadingBPictures = R"sh(touch v.264; edit v.264 "
ue = lambda n: f'{n + 1:b}'.zfill(2 * (n + 1).bit_length() - 1)
def nal(head, bits):
    bits += '1' + '0' * (-(len(bits) + 1) % 8)
    d.extend(b'\0\0\0\1' + bytes([head]) + int(bits, 2).to_bytes(len(bits) // 8, 'big'))
nal(0x67, f'{77:08b}{30:016b}111' + ue(4) + ue(2) + '0' + ue(3) + ue(2) + '1100')
nal(0x68, '1100111000111000')
for group in range(25):  # an I picture of uncoded macroblocks, two B pictures of skipped ones
    idr = group == 0
    bits = '1' + ue(7) + f'1{group % 16:04b}' + '1' * idr + f'{6 * group:08b}' + '0' * idr + '01'
    for block in range(12):
        bits += ue(25)
        bits += '0' * (-len(bits) % 8) + f'{60 + 5 * group:08b}' * 384
    nal(0x65 if idr else 0x61, bits)
    for order in 6 * group - 4, 6 * group - 2:
        nal(1, '1' + ue(6) + f'1{(group + 1) % 16:04b}{order % 256:08b}10001' + ue(12))"
ff -i v.264 $A -c:v copy -c:a ac3 -bsf:v 'setts=dts=N*3600:pts=(N+3*not(mod(N\,3)))*3600' )sh";

/// No free encoder makes RealAudio, but its decoders take any bits, and some sound steady. `frame` makes one
/// of `size` bytes; a packet has `count`, and `group` packets are shuffled together.
std::string WithRealAudio(const std::string& values, const std::string& muxing = "") {
    return R"sh(ff $V v.mp4; touch a.rm; edit a.rm "
from random import Random, randbytes, seed
seed(1)
flavor, extra = 0, b''
)sh" + values +
           R"sh(
head = struct.pack('>4sHH4s10xHI12xHHH8xH2xHH8s4xI', b'.ra\xfd', 5, 0, b'.ra5', flavor, coded, group, size * count, size, rate, 16, 1, codes, len(extra)) + extra
step = 1000 * samples * count / rate
packets = [struct.pack('>2xH2xIxB', 12 + size * count, int(i * step), 2 * (i % group == 0)) + b''.join(frame() for _ in range(count))
           for i in range(int(3000 / step) // group * group)]
chunk = lambda name, body: name + struct.pack('>IH', 10 + len(body), 0) + body
d += chunk(b'.RMF', bytes(8)) + chunk(b'PROP', bytes(36) + b'\0\1\0\0')
d += chunk(b'MDPR', bytes(31) + b'\x14audio/x-pn-realaudio' + struct.pack('>I', len(head)) + head)
d += chunk(b'DATA', struct.pack('>II', len(packets), 0) + b''.join(packets))"
mkvmerge -q -o in.mkv v.mp4 )sh" +
           muxing + " a.rm";
}

const Case kCases[] = {
    {"AMRIn3GP",
     R"sh(touch s.amr; edit s.amr "import random; random.seed(1); d += b'#!AMR\n' + (b'\x3c' + random.randbytes(31)) * 150"
        ff $V -i s.amr -c:v h263 -c:a copy in.3gp)sh",
     "Mono, 8 kHz"},
    {"SecondsOfPCMInAVI",
     "ff -f lavfi -i testsrc2=s=176x144:d=2.8 -f lavfi -i sine=d=2.81 -af asetnsamples=44100:p=0 -c:v mjpeg "
     "-c:a pcm_s16le in.avi"},
    {"H264WithoutTiming",
     R"sh(ff $V -profile:v baseline in.264; ff -i in.264 -r 30000/1001 -vf settb=1001/30000,setpts=N good.mp4
        edit in.264 "d[4:d.index(b'\0\0\0\1\x68')] = bytes.fromhex('6742C00BD902C4E4')")sh",
     "29.97 fps", "good.mp4"},
    {"UnevenMatroska", kUneven + "in.mkv"},
    {"SVQ1InMatroska", "ff $V -c:v svq1 good.mov; ff -i good.mov -c copy in.mkv", "", "good.mov"},
    {"UnevenFLV", kUneven + "in.flv"},
    {"PausingOgg", kPausing + "-c:v libtheora -c:a libvorbis good.mkv; ff -i good.mkv -c copy in.ogv", "",
     "good.mkv"},
    {"PausingMPEG4InAVI",
     kPausing + "-c:v mpeg4 -bf 2 -c:a libmp3lame good.mov; ff -i good.mov -c copy in.avi", "", "good.mov"},
    {"H264ThatReordersMoreThanItSays", Lying("-c:v libx264", "mp4", R"sh(
at = d.index(b'avcC') + 10; end = at + 2 + struct.unpack_from('>H', d, at)[0]
header = int.from_bytes(d[at + 2:end], 'big')  # ends with 2 pictures, 4 frames, and a bit
d[at + 2:end] = (header ^ (header & -header) << 6).to_bytes(end - at - 2, 'big'))sh"),
     "", "good.mp4"},
    {"PausingH264InAVI", kPausing + "-c:v libx264 -c:a libmp3lame good.mov; ff -i good.mov -c copy in.avi",
     "", "good.mov"},
    {"FragmentsOfUnknownLength",
     "ff $V -movflags frag_keyframe+empty_moov -g 25 good.mp4; cp good.mp4 in.mp4; "
     R"(edit in.mp4 "at = d.index(b'mdhd') + 20; d[at:at + 4] = b'\xff' * 4")",
     "duration: 3.0", "good.mp4"},
    {"FragmentsWithTheirHeaderTwice",
     "ff $V $A -bf 0 -g 25 -movflags frag_keyframe+empty_moov+default_base_moof good.mp4; cp good.mp4 "
     "in.mp4; "
     "edit in.mp4 \"a = d.index(b'moof') - 4; b = d.index(b'moof', a + 8) - 4; d[b:b] = d[:a]\"",
     "duration: 3.0", "good.mp4"},
    {"FragmentsWithAnAdvertisement",
     R"sh(for i in 'a medium' 'b ultrafast'; do set -- $i
            ff $V $A -c:v libx264 -preset $2 -bf 0 -g 25 -hls_time 1 -hls_segment_type fmp4 \
               -hls_fmp4_init_filename $1 -hls_segment_filename $1%d $1.m3u8
        done
        cat a a0 b b1 a a2 >in.mp4; ff $V $A good.mp4)sh",
     "duration: 3.0", "good.mp4"},
    {"FragmentsOfFalseLength",
     Lying("-movflags frag_keyframe+empty_moov -g 25 -bf 0", "mp4",
           "for at in d.index(b'mdhd'), d.rindex(b'mdhd'): struct.pack_into('>I', d, at + 20, 0x10FFFFF0)"),
     "duration: 3.", "good.mp4"},
    {"ASFOfFalseLength",
     Lying("", "wmv", R"(struct.pack_into('<Q', d, d.index(b'\xA1\xDC\xAB\x8C') + 64, 10**12))"),
     "duration: 3.", "good.wmv"},
    {"AVIOfFalseLength",
     Lying("-c:a pcm_u8", "avi", "struct.pack_into('<I', d, d.index(b'avih') + 24, 10**7)"), "duration: 3.",
     "good.avi"},
    {"AVIWithFalseCodes", Lying("-c:v mpeg4 -c:a ac3", "avi", R"(d[:400] = d[:400].replace(b'FMP4', b'DIV3')
struct.pack_into('<H', d, d.index(b'strf', d.index(b'auds')) + 8, 0x55))"),
     "Dolby Digital", "good.avi"},
    {"DivX3CalledMPEG4",
     Lying("-c:v msmpeg4 -c:a pcm_u8", "avi", "d[:400] = d[:400].replace(b'MP43', b'DIVX')"), "", "good.avi"},
    {"H264OfFalseSize", Lying("", "mp4", "struct.pack_into('>HH', d, d.rindex(b'avc1') + 28, 640, 240)"),
     "176 x 144", "good.mp4"},
    {"MPEG4OfFalseSize",
     Lying("-c:v mpeg4", "mp4", "struct.pack_into('>HH', d, d.rindex(b'mp4v') + 28, 640, 240)"), "176 x 144",
     "good.mp4"},
    {"MotionJPEGOfFalseSize",
     Lying("-c:v mjpeg -c:a pcm_u8", "avi", R"(for name, place in (b'avih', 40), (b'strf', 12):
    struct.pack_into('<II', d, d.index(name) + place, 640, 480))"),
     "176 x 144", "good.avi"},
    {"MotionJPEGOfFalseSizeInMOV",
     Lying("-c:v mjpeg -c:a pcm_u8", "mov",
           "struct.pack_into('>HH', d, d.index(b'jpeg', d.index(b'stsd')) + 28, 640, 480)"),
     "176 x 144", "good.mov"},
    {"ChainedOgg", R"sh(ff $V $A -t 1 -c:v libtheora -c:a libvorbis a.ogv
        ff $V $A -t 1 -s 352x288 -ar 32000 -c:v libtheora -c:a libvorbis b.ogv
        cat a.ogv a.ogv b.ogv >in.ogv; ff $V $A good.mp4)sh",
     "duration: 3.0", "good.mp4"},
    {"ChainedOggThatBeginsSilent", R"sh(ff $V -t 1 -c:v libtheora a.ogv
        ff $V $A -t 2 -c:v libtheora -c:a libvorbis b.ogv; cat a.ogv b.ogv >in.ogv
        ff $V $A -af "volume=0:enable='lt(t,1)'" good.mp4)sh",
     "duration: 3.0", "good.mp4"},
    {"MP4WithTheSendersClock", "ff $V $A -bf 0 -output_ts_offset 1000 in.mp4", "duration: 3."},
    {"LeadingBPictures", kLeadingBPictures + "in.mts"},
    {"LeadingBPicturesWithoutContainer",
     kLeadingBPictures +
         "a.mts; ff -i a.mts -an -vf settb=1001/30000,setpts=N -r 30000/1001 good.mp4; mv v.264 in.264",
     "", "good.mp4"},
    {"H264Clock",
     "ff $V $A -c:v libx264 -bsf:v h264_metadata=tick_rate=2000000000:fixed_frame_rate_flag=0 in.ts",
     " 25 fps"},
    {"H264SlowClock",
     "ff $V $A -c:v libx264 -bsf:v h264_metadata=tick_rate=200:fixed_frame_rate_flag=0 in.ts", " 25 fps"},
    {"LacedVorbis", "ff $V " + kClicks + "-c:a libvorbis good.mkv; mkvmerge -q -o in.mkv good.mkv"},
    {"EmptyChunksInAVI", kStill + "\"select='lt(t,1)+eq(n,74)'\" in.avi", "", "", 3},
    {"EmptyChunksAtTheEnd",
     kStill + "\"select='lt(t,1)'\" good.avi; " + kStill +
         "\"select='lt(t,1)+eq(n,74)'\" in.avi; "
         R"sh(edit in.avi "struct.pack_into('<I', d, d.rindex(b'00dc') + 12, 0)")sh",
     "", "good.avi", 3},
    {"LittleEndianIPCM", WithPCMConfig("pcm_s16le", "1, 16"), "", "good.mov"},
    {"WideIPCM", WithPCMConfig("pcm_s24be", "0, 24"), "", "good.mov"},
    {"FloatPCM", WithPCMConfig("pcm_f32le", "1, 32", "fpcm"), "", "good.mov"},
    {"SpatialSoundBesideStereo",
     "ff $V $A -map 0 -map 1 -map 1 -c:a aac in.mp4; edit in.mp4 \"at = d.rindex(b'mp4a'); d[at:at + 4] = "
     "b'apac'\""},
    {"StreamWithoutPackets",
     "ff $V $A good.wmv; ff $V $V $A -map 0 -map 1 -map 2 -filter:v:0 select=0 in.wmv", "", "good.wmv"},
    {"AACCalledMPEGAudio", Retyped("0FE101", "04E101"), "AAC", "good.ts"},
    {"H264CalledMPEG2", Retyped("1BE100", "02E100"), "H.264", "good.ts"},
    {"BroadcastWithOtherPIDs",
     "ff $V $A -c:v libx264 -bf 0 -g 25 good.ts; ff -i good.ts -t 1 -c copy a.ts; "
     "ff -ss 1 -i good.ts -c copy -output_ts_offset 1 -mpegts_start_pid 0x200 b.ts; cat a.ts b.ts >in.ts",
     "", "good.ts"},
    {"RecordersThatSwapPIDs",
     "ff $V $A -c:v libx264 -bf 0 -g 25 good.ts; ff -i good.ts -t 1 -c copy a.ts; "
     "ff -ss 1 -i good.ts -t 1 -map 0:a -map 0:v -c copy -output_ts_offset 1 -mpegts_service_id 7 "
     "-mpegts_pmt_start_pid 0x300 b.ts; ff -ss 2 -i good.ts -c copy -output_ts_offset 2 c.ts; "
     "cat a.ts b.ts c.ts >in.ts",
     "", "good.ts"},
    {"RecordersWithOtherDataRates",
     "ff $V $A -c:v libx264 -bf 0 a.ts; ff -i a.ts -c copy -muxrate 4M b.ts; cat a.ts b.ts >in.ts; "
     "ff -f lavfi -i testsrc2=s=176x144:r=25:d=6 good.mov",
     "duration: 6.", "good.mov"},
    {"FilmInTheRhythmOfTelevision",
     "ff -f lavfi -i testsrc2=s=208x160:r=24000/1001:d=3 -pix_fmt yuv420p good.mov; "
     "ff -i good.mov -f yuv4mpegpipe - | mpeg2enc -v 0 -f 3 -b 2000 -F 1 -p -o v.m2v; "
     "mplex -v 0 -f 3 -o in.mpg v.m2v",
     " 23.98 fps", "good.mov"},
    {"FirstTimestampZero", "ff $V $A -c:v mpeg1video -bf 2 -muxpreload 0 -muxdelay 0 in.mpg 2>log"},
    {"GapInFLVAudio", "ff $V $A -af \"aselect='not(between(t,0.7,2.2))'\" -c:v libx264 -c:a aac in.flv"},
    {"GapInSmoothStreamingAudio",
     "ff $V $A -af \"aselect='not(between(t,0.7,2.2))'\" -c:v libx264 -bf 0 -g 25 -c:a aac in.ismv"},
    {"LateAudioInSmoothStreaming", kLateAudio + "-c:v libx264 -bf 0 -g 25 -c:a aac in.ismv", "", "good.mov"},
    {"FLVFromTransportStream", "ff $V $A -c:v libx264 -c:a aac good.ts; ff -i good.ts -c copy in.flv"},
    {"LateAudioInASF", kLateAudio + "-c:a pcm_s16le in.wmv", "duration: 3.0", "good.mov"},
    {"ASFWhosePicturesBeginAt1000Hours",
     "ff $V $A good.wmv; ff -itsoffset 3600000 -i good.wmv -i good.wmv -map 0:v -map 1:a -c copy in.wmv; "
     R"sh(edit in.wmv "struct.pack_into('<Q', d, d.index(b'\xA1\xDC\xAB\x8C') + 64, 61 * 10**6)")sh",
     "duration: 3.", "good.wmv"},
    {"SlowPicturesInTransportStream", "ff -f lavfi -i testsrc2=s=176x144:r=5:d=2 -c:v libx264 in.ts"},
    {"ASFWhoseClockRunsOver",
     "ff $V $A good.wmv; ff -i good.wmv -c copy -output_ts_offset 4294965.5 in.wmv; "
     R"sh(edit in.wmv "struct.pack_into('<Q', d, d.index(b'\xA1\xDC\xAB\x8C') + 64, 61 * 10**6)")sh",
     "duration: 3.", "good.wmv"},
    {"OnePacketOfAudio", "ff $V -t 0.04 good.wmv; ff $V $A -t 0.04 in.wmv", "", "good.wmv"},
    {"PictureTrimmedByAnEdit",
     "ff -f lavfi -i testsrc2=s=176x144:r=1/10:d=10 -c:v mpeg4 in.mov; edit in.mov \"struct.pack_into('>I', "
     "d, d.index(b'elst') + 12, 3000)\"",
     "", "", 3},
    {"SlideShowInTransportStream", "ff -f lavfi -i testsrc2=s=176x144:r=1/20:d=100 -c:v libx264 in.ts"},
    {"SlideShowWithMusicInTransportStream",
     "ff -f lavfi -i testsrc2=s=176x144:r=1/11:d=33 -f lavfi -i sine=d=33 -fps_mode passthrough "
     "-enc_time_base:v 1/25 -c:v mpeg2video in.ts"},
    {"SlideShowWhoseMusicComesFirst",
     "ff -f lavfi -i testsrc2=s=176x144:r=1/5:d=35 -f lavfi -i sine=d=34 -c:v libx264 in.ts"},
    {"SlideShowOfLongSlidesWhoseMusicComesFirst",
     "ff -f lavfi -i testsrc2=s=176x144:r=1/12:d=36 -f lavfi -i sine=d=35 -c:v libx264 in.ts"},
    {"JoinedTransportStreamsWhoseSoundComesFirst",
     "s=\"-f lavfi -i aevalsrc='sin(2000*t)*(lt(t,2)+gt(t,2.5))/5:d=3:s=48000'\"; "
     "ff $V -itsoffset -1.5 $s -c:v libx264 a.ts; cat a.ts a.ts >in.ts; "
     "ff -f lavfi -i testsrc2=s=176x144:r=25:d=6 $s $s -filter_complex "
     "'[1]atrim=1.5,asetpts=PTS-STARTPTS[a];[a][2]concat=v=0:a=1' good.mov",
     "", "good.mov"},
    {"ClockThatJumpsBeforeABPicture",  // which is shown before the jump all the same
     R"sh(film="-f lavfi -i testsrc2=s=176x144:r=25:d=7"
ff $film -vf "settb=1/100,setpts='PTS+gte(N,121)*80'" -fps_mode passthrough -enc_time_base 1/100 -c:v mpeg4 -bsf:v setts=duration=4 good.mov)sh" +
         WithJumpOfClock(120, 72'000),
     "", "good.mov"},
    {"ClockThatGoesBackBehindABPicture",  // but is told behind the next one
     R"sh(film="-f lavfi -i testsrc2=s=176x144:r=25:d=7"
ff $film -c:v mpeg4 good.mov)sh" +
         WithJumpOfClock(121, -63'000),
     "", "good.mov"},
    {"ClockThatJumpsWhileTheTimestampsGoOn",
     R"sh(ff $V $A -af "aselect='not(between(t,1.7,2.2))'" -c:v libx264 -c:a aac good.ts; cp good.ts in.ts; edit in.ts "
for p in range(len(d) // 376 * 188, len(d), 188):
    if d[p + 3] & 0x20 and d[p + 4] and d[p + 5] & 0x10:
        struct.pack_into('>I', d, p + 6, struct.unpack_from('>I', d, p + 6)[0] + 180000000)")sh",
     "", "good.ts"},
    {"ClockThatStepsOn",  // and no packet is missing
     "ff $V $A -c:v mpeg2video -c:a mp2 good.ts; cp good.ts in.ts; " +
         WithLaterClock("len(d) // 376 * 188", 0.75),
     "duration: 3.0", "good.ts"},
    {"ClockThatStepsOnWithoutDecodingTimes",
     "ff $V $A -c:v libx264 -bf 0 -c:a mp2 good.ts; cp good.ts in.ts; " +
         WithLaterClock("len(d) // 376 * 188", 0.36),
     "duration: 3.0", "good.ts"},
    {"ClockThatJumpsAtTheFirstKeyPicture",
     "ff $V $A -c:v mpeg2video -g 12 -c:a mp2 in.ts; edit in.ts \"del d[:" + kPictures + "[3]]\"; " +
         WithLaterClock(kPictures + "[9]", 900) +
         "; ff -f lavfi -i testsrc2=s=176x144:r=25:d=2.52 -f lavfi -i sine=d=2.52 good.mov",
     "duration: 2.5", "good.mov"},
    {"FalseClockBehindALostPacket",  // isn't another recording's
     "ff $V $A -c:v mpeg2video -g 99 -sc_threshold 1000000000 -c:a mp2 good.ts; cp good.ts in.ts; edit in.ts "
     "\"\ntables = " +
         kTables +
         R"sh(
clock = next(p for p in range(tables[9], len(d), 188) if d[p + 3] & 0x20 and d[p + 4] and d[p + 5] & 0x10)
d[clock + 6] ^= 8; del d[tables[8]:tables[8] + 188]")sh",
     "duration: 3.0", "good.ts"},
    {"SilentPauseBehindALostPacket",
     R"sh(ff $V -vf "setpts='PTS+gte(N,30)*3000/TB'" -fps_mode passthrough -c:v libx264 -bf 0 -g 99 good.ts; cp good.ts in.ts; edit in.ts "
place = )sh" +
         kPictures + "[30]; table = max(p for p in " + kTables +
         R"sh( if p < place); del d[table:table + 188]")sh",
     "duration: 3003.0", "good.ts"},
    {"ProgramStreamWhoseClockJumps",  // between two key pictures, and nothing is missing
     R"sh(ff $V $A -c:v mpeg2video -g 50 -c:a mp2 -f vob good.mpg; cp good.mpg in.mpg; edit in.mpg "
for pack in range(len(d) // 4096 * 2048, len(d), 2048):
    struct.pack_into('>I', d, pack + 4, struct.unpack_from('>I', d, pack + 4)[0] + (9000 << 11))
    at = pack + 14
    while at < pack + 2048:
        stamps = (0, 0, 1, 2)[d[at + 7] >> 6] if d[at + 3] in (0xC0, 0xE0) else 0
        for stamp in range(at + 10, at + 10 + 5 * stamps, 5):
            struct.pack_into('>H', d, stamp, struct.unpack_from('>H', d, stamp)[0] + 18000)
        at += 6 + (d[at + 4] << 8 | d[at + 5])")sh",
     "duration: 3.0", "good.mpg"},
    {"FirstTimestampWithAWrongBit", WithAWrongBit(R"(index(b'\0\0\1\xC0'))"), "duration: 3.0", "good.ts"},
    {"TimestampWithAWrongBit", WithAWrongBit(R"(index(b'\0\0\1\xC0', len(d) // 2))"), "duration: 3.0",
     "good.ts"},
    {"LastTimestampWithAWrongBit", WithAWrongBit(R"(rindex(b'\0\0\1\xC0'))"), "duration: 3.0", "good.ts"},
    {"LastPicturesWithTheTimeOfTheFirst",
     R"sh(ff $V $A -c:v mpeg2video -bf 0 -bsf:v setts=pts=PTS+1 -c:a mp2 good.ts; cp good.ts in.ts; edit in.ts "
stamps = [s for s in (d.index(b'\0\0\1\xE0', p) + 9 for p in )sh" +
         kPictures + R"sh() if d[s - 2] >> 6 == 3]
for s in stamps[-9:]: d[s:s + 5] = d[stamps[0]:stamps[0] + 5]")sh",
     "duration: 3.0", "good.ts"},
    {"LastPacketsWithTheTimeOfTheFirst",  // most of their pictures have no timestamps
     R"sh(ff $V $A -c:v mpeg2video -bf 2 -c:a mp2 -f vob good.mpg; cp good.mpg in.mpg; edit in.mpg "
stamps = [s for s in range(9, len(d)) if d[s - 9:s - 5] == b'\0\0\1\xE0' and d[s - 2] >> 6 == 3]
for s in stamps[-4:]: d[s:s + 5] = d[stamps[0]:stamps[0] + 5]")sh",
     "duration: 3.0", "good.mpg"},
    {"JoinedRecordingsWhoseSoundIsAMomentLonger",  // but their pictures go on evenly
     "ff $V $A -c:v libx264 -c:a aac a.ts; cat a.ts a.ts >in.ts; "
     "ff -f lavfi -i testsrc2=s=176x144:r=25:d=6 good.mov",
     "duration: 6.0", "good.mov"},
    {"JoinedRecordingsWithTornSound",  // whose packets' counter goes on by chance
     R"sh(ff $V -t 1.5 $A -c:v mpeg2video -c:a ac3 a.ts; ff $V $A -c:v mpeg2video -c:a ac3 -output_ts_offset 2000 b.ts; edit a.ts "
sound = [p for p in range(0, len(d), 188) if d[p + 1] & 0x1F == 1 and d[p + 2] == 1]
for p in sound[:len(sound) // 16 * 16 - 1:-1]: del d[p:p + 188]"; cat a.ts b.ts >in.ts
ff -f lavfi -i testsrc2=s=176x144:r=25:d=6 -f lavfi -i sine=d=6:r=48000 -af "volume=0:enable='between(t,1.4,3)'" good.mov)sh",
     "", "good.mov"},
    {"JoinedRecordingsOfTwoCodecs",  // the second one begins behind a key picture
     R"sh(ff $V $A -c:v libx264 -c:a mp2 a.ts; ff $V $A -c:v mpeg2video -g 12 -c:a mp2 b.ts; edit b.ts "
del d[:[p for p in range(0, len(d), 188) if d[p + 1] & 0x5F == 0x41 and d[p + 2] == 0][1]]"; cat a.ts b.ts >in.ts
ff -f lavfi -i testsrc2=s=176x144:r=25:d=6 -f lavfi -i sine=d=6 -vf "select='lt(n,75)+gte(n,87)'" -fps_mode vfr good.mov)sh",
     "", "good.mov"},
    {"JoinedRecordingsThatOverlap",  // by two seconds; sound goes on, and pictures with the next key picture
     R"sh(coding="-c:v libx264 -bf 0 -g 40 -sc_threshold 0 -c:a mp2"; ff $V $A $coding a.ts; ff $V $A $coding -output_ts_offset 1 b.ts; edit b.ts "del d[:)sh" +
         kPictures + R"sh([1]]"; cat a.ts b.ts >in.ts
ff -f lavfi -i testsrc2=s=176x144:r=25:d=6 -f lavfi -i sine=d=6 -vf "select='lt(n,75)+between(n,114,148)',settb=1/1000,setpts='PTS-gte(N,75)*8'" -fps_mode passthrough -enc_time_base 1/1000 -c:v mpeg4 -bsf:v setts=duration=40 good.mov)sh",
     "", "good.mov"},
    {"H264CutWhereItsOrderGoesBack",  // at a key picture that doesn't begin it anew
     R"sh(film="-f lavfi -i testsrc2=s=176x144:r=25:d=6"
ff $film -vf "select='lt(n,22)+gte(n,100)'" -fps_mode passthrough -c:v mpeg4 good.mov
ff $film -c:v libx264 -bf 16 -x264-params open-gop=1:keyint=25:scenecut=0:b-bias=-100 in.ts; edit in.ts "
whole, d = d, bytearray()
pictures = kept = 0
for p in range(0, len(whole), 188):
    packet = whole[p:p + 188]
    if packet[1] & 0x1F == 1 and packet[2] == 0:
        pictures += packet[1] >> 6 & 1
        if 22 < pictures <= 100: continue
        packet[3] = packet[3] & 0xF0 | kept & 15
        kept += 1
    d += packet")sh",
     "", "good.mov"},
    {"TransportStreamOfTwoAspects",
     "ff $V -aspect 4:3 -c:v mpeg2video a.ts; ff $V -aspect 16:9 -c:v mpeg2video b.ts; cat a.ts b.ts >in.ts; "
     "ff $V $V -filter_complex concat good.mov",
     "", "good.mov"},
    {"ProResInASF", "ff $V good.mov; ff $V -c:v prores in.wmv", "ProRes", "good.mov"},
    {"MPEG2InASF", "ff $V good.mov; ff $V -c:v mpeg2video in.wmv", "", "good.mov"},
    {"SlideShowInASF", "ff -f lavfi -i testsrc2=s=176x144:r=1/5:d=25 in.wmv"},
    {"SlideShowInNUTWithoutIndex", "ff -f lavfi -i testsrc2=s=176x144:r=1/60:d=1200 -write_index 0 in.nut"},
    {"LateAudioInAVI",
     kLateAudio +
         R"sh(-c:a pcm_s16le in.avi; edit in.avi "struct.pack_into('<I', d, d.index(b'auds') + 28, 2 * 44100)")sh",
     "", "good.mov"},
    {"LateAudioInNUT", kLateAudio + "in.nut", "duration: 3.0", "good.mov"},
    {"LateAudioUnderOnePicture",
     kLateAudio + "-frames:v 1 -c:v libx264 -c:a aac in.mkv; ff -i good.mov -an -frames:v 1 -c copy one.mov",
     "", "one.mov"},
    {"MusicBehindTheLastPicture", "ff $V -f lavfi -i sine=d=4.5 -c:v libx264 -c:a aac in.mkv"},
    {"SpeechThatPausesBehindTheLastPicture",
     "ff $V -f lavfi -i sine=d=9 -af \"aselect='lt(t,4)+gt(t,7)'\" -c:v libx264 -c:a aac in.mkv"},
    {"MusicUnderOnePicture", "ff $V $A -vf trim=end_frame=1 -c:v libx264 -c:a aac in.mkv"},
    {"FLVWhoseClockStartsAgain", R"sh(ff $V -t 1.6 -g 20 -an a.flv; ff -stream_loop 1 -i a.flv good.mp4
        cp a.flv in.flv; tail -c +14 a.flv >>in.flv)sh",
     "", "good.mp4"},
    {"MPEG2PiecesWithClocksOfTheirOwn",
     "ff $V -c:v mpeg2video -bf 2 -g 10 good.ts; ff -i good.ts -c copy -f segment -segment_time 0.8 "
     "-reset_timestamps 1 %d.ts; cat ?.ts >in.ts",
     "", "good.ts"},
    {"MPEG2OfOneMacroblock", "ff $V -s 16x16 -c:v mpeg2video -q:v 31 -qmax 31 good.ts; cp good.ts in.ts", "",
     "good.ts"},
    {"ProgramWhoseMapSharesItsPIDWithAnother",
     R"sh(ff $V $A -c:v libx264 -c:a aac good.ts; cp good.ts in.ts; edit in.ts "
first = bytes(d)
remap(b'\0\1\xC1', b'\0\2\xC1'); remap(b'\xE1', b'\xE2')
second = bytes(d); d.clear(); maps = 0
for p in range(0, len(first), 188):
    isMap = first[p + 1:p + 3] == b'\x50\0'
    for stream in (first, second)[:1 + isMap]:
        d += stream[p:p + 188]
        if isMap: d[-185] = 16 | maps % 16; maps += 1")sh",
     "", "good.ts"},
    {"LATMFromTheMiddleOfAPacket",
     "ff $V $A -c:v libx264 -c:a aac -mpegts_flags latm good.ts; { tail -c 99 good.ts; cat good.ts; } >in.ts",
     "AAC, "},
    {"TrueHDInTransportStream", "ff $V $A -strict -2 -c:a truehd in.ts", "Dolby Lossless"},
    {"LostAC3Frame",
     "ff $V " + kLateTone +
         "-ar 48000 -c:a ac3 good.ts; ff -i good.ts -c copy -pes_payload_size 0 -bsf:a "
         "'noise=drop=eq(n\\,20)' in.ts",
     "", "good.ts", 0, 0.015},
    {"VorbisInAVI",
     "ff $V " + kLateTone + "-c:a libvorbis -avoid_negative_ts disabled in.avi; ff -i in.avi " + kLateTone +
         "-map 0:v -map 1 -c:v copy good.mov",
     "", "good.mov"},
    {"OggPagesInAVI",
     "tone=\"-f lavfi -i aevalsrc='(random(0)-0.5)*not(between(t,1,2)):d=3:s=44100'\"; ff $V $tone good.mov; "
     R"sh(ff $tone -page_duration 500000 a.ogg
        ff $V -f u8 -ar $(($(stat -c%s a.ogg) / 3 + 1)) -i a.ogg -af asetnsamples=4500:p=0 -c:a pcm_u8 in.avi
        edit in.avi "struct.pack_into('<HHI', d, d.index(b'strf', d.index(b'auds')) + 8, 0x674F, 1, 44100)")sh",
     "Vorbis", "good.mov"},
    {"StillBesideTheFilm",
     "ff $V $A good.mov; ff -f lavfi -i testsrc2=r=25:d=0.04 -i good.mov -map 0 -map 1 -c:v:0 mpeg2video "
     "-c:v:1 libx264 in.ts",
     "", "good.mov"},
    {"LargerSecondVideo",
     "ff $V -s 352x288 good.mov; ff $V -t 1 small.mov; ff -i small.mov -i good.mov -map 0 -map 1 -c copy "
     "-disposition:v default in.mov",
     "352 x 288", "good.mov"},
    {"TheoraInAVI", "ff $V -c:v libtheora in.avi"},
    {"TrueAudio", "ff $V $A -c:a tta in.mkv"},
    {"WavPack", "ff $V $A -c:a wavpack -ac 6 in.mkv"},
    {"RealAudio", "ff $V $A -c:a real_144 -ar 8000 in.mkv"},
    {"RealAudio288",
     WithRealAudio("codes, coded, size, count, group, rate, samples = b'Int428_8', 38, 38, 6, 12, 8000, 160\n"
                   "frame = lambda: bytes(byte & 0x11 for byte in randbytes(size))"),
     "28.8"},
    {"Sipro",
     WithRealAudio(
         "codes, coded, size, count, group, rate, samples = b'siprsipr', 320, 20, 16, 6, 16000, 160\n"
         "flavor, frame = 3, lambda: Random(11).randbytes(size)"),
     "Sipro"},
    {"LateCook",
     WithRealAudio(
         "codes, coded, size, count, group, rate, samples = b'genrcook', 372, 93, 4, 8, 22050, 512\n"
         "extra, frame = struct.pack('>IHH', 0x1000001, 512, 20), lambda: Random(2).randbytes(size)",
         "--sync 0:700") +
         "; ff -i in.mkv -c:v copy -af aresample=async=1:first_pts=0 -c:a pcm_s16le good.mov",
     "Cook", "good.mov"},
    {"ATRAC3",
     WithRealAudio(
         "codes, coded, size, count, group, rate, samples = b'genratrc', 768, 192, 4, 8, 44100, 1024\n"
         "extra = struct.pack('>IHHH', 4, 1024, 0x88E, 2)\n"
         "frame = lambda: bytes.fromhex('F37F7EFCBBDDEB03') + randbytes(size - 8)"),
     "ATRAC3"},
    {"RealAudioLossless", R"sh(touch a.raw a.rm; edit a.raw "import random; random.seed(1)
for packet in range(6): d += struct.pack('>HHx', 15, 4092 << 2) + random.randbytes(4091)"
        H="head = b'LSD:' + struct.pack('>IHHII4x', 0x1030000, 1, 16, 8000, 4096)"
        ff $V -f u8 -ar 8000 -i a.raw -af asetnsamples=4096 -c:a pcm_u8 -metadata:s:a title=$(printf %024d 0) in.mkv
        edit in.mkv "$H
d[:] = d.replace(b'A_PCM/INT/LIT', b'A_REAL/RALF\0\0').replace(b'\x53\x6E\x98' + b'0' * 24, b'\x63\xA2\x98' + head)"
        edit a.rm "$H; raw = open('a.raw', 'rb').read()
chunk = lambda name, body: name + struct.pack('>IH', 10 + len(body), 0) + body
d += chunk(b'.RMF', bytes(8)) + chunk(b'MDPR', bytes(32) + struct.pack('>I', 24) + head)
d += chunk(b'DATA', struct.pack('>II', 6, 0) + b''.join(struct.pack('>2xH2xIxB', 4108, 512 * i, 2) + raw[4096 * i:][:4096] for i in range(6)))"
        ff $V -i a.rm -t 3 -c:a pcm_s16le good.mov)sh",
     "Lossless", "good.mov"},
    {"TapeWithThreeRecordings",  // of which the first has no audio, and the others differ in it
     "long='-f lavfi -i smptebars=r=25:d='; ff ${long}5 -s 720x576 -pix_fmt yuv420p -an in.dv; "
     "for rate in 48000 32000; do "
     "ff $V $A -t 1 -s 720x576 -pix_fmt yuv420p -ac 2 -ar $rate part.dv; cat part.dv >>in.dv; done; "
     "ff ${long}7 -f lavfi -i sine=d=7 -af \"volume=0:enable='lt(t,5)'\" good.mov",
     "Stereo, 48 kHz", "good.mov"},
    {"OnePackHeader", R"sh(ff $V $A -b:v 1M -f vob good.mpg; cp good.mpg in.mpg
        edit in.mpg "import re; d[14:] = re.sub(rb'(?s)\x00\x00\x01\xBA.{10}', b'', d[14:])")sh",
     "", "good.mpg"},
    {"BPicturesInMXF",
     "ff $V $A good.mov; ff -i good.mov -pix_fmt yuv420p -c:v libx264 -c:a pcm_s16le -ar 48000 in.mxf", "",
     "good.mov"},
    {"DNxHDInMXF",
     "ff $V $A -s 256x144 -c:v dnxhd -profile:v dnxhr_sq -pix_fmt yuv422p -c:a pcm_s16le -ar 48000 in.mxf",
     "VC3/DNxHD"},
    {"AvidMeridien", "ff $V $A -s 720x576 -strict -2 -c:v avui in.mov", "Avid Meridien"},
    {"OggThatWasCut",
     "ff $V -f lavfi -i \"sine=d=3,volume=0:enable='gt(mod(t,2),0.5)'\" -c:v libtheora -c:a libvorbis a.ogv; "
     "ff -ss 2.04 -i a.ogv -c copy in.ogv 2>log; ff -i a.ogv -ss 2.04 good.mov",
     "", "good.mov"},
    {"OggPiecesInAChain",
     "ff $V -f lavfi -i \"sine=d=3,volume=0:enable='gt(mod(t,2),0.5)'\" -c:v libtheora -c:a libvorbis a.ogv; "
     "ff -ss 2.04 -i a.ogv -c copy b.ogv 2>log; cat b.ogv b.ogv >in.ogv; "
     "ff -i a.ogv -ss 2.04 b.mov; ff -i b.mov -i b.mov -filter_complex concat=a=1 good.mov",
     "", "good.mov"},
    {"OggWhosePagesTellOneTime",
     R"sh(ff $V $A good.mov; ff $V $A -c:v libtheora -g 5 -c:a libvorbis -page_duration 1 in.ogv; edit in.ogv "
serial, stuck, at = d[14:18], 30 << 6, 0
while at < len(d):
    data = at + 27 + d[at + 26]
    end = data + sum(d[at + 27:data])
    if d[at + 14:at + 18] == serial and struct.unpack_from('<q', d, at + 6)[0] > stuck:
        struct.pack_into('<q', d, at + 6, stuck)
        d[at + 22:at + 26] = bytes(4)
        crc = 0
        for byte in d[at:end]:
            crc ^= byte << 24
            for _ in range(8): crc = (crc << 1 ^ (0x104C11DB7 if crc >> 31 else 0))
        struct.pack_into('<I', d, at + 22, crc)
    at = end")sh",
     "", "good.mov"},
    {"SpeexOfSeveralFramesAPacket",
     "ff $V $A -ar 16000 good.mov; ff -i good.mov -c:v copy -c:a libspeex -frames_per_packet 5 in.mkv", "",
     "good.mov"},
    {"FineClockOfSoundInMP4", R"sh(
ff $V $A -ar 48000 good.mp4; cp good.mp4 in.mp4; edit in.mp4 "
for atom, fields in (b'mdhd', [16, 20]), (b'stts', [16, 24]), (b'elst', [16]):
    for at in (d.rindex(atom) + field for field in fields):
        struct.pack_into('>I', d, at, struct.unpack_from('>I', d, at)[0] * 4)")sh",
     "Mono, 48 kHz", "good.mp4"},
    {"HighRateInOgg", "ff $V $A -c:v libtheora -c:a flac -ar 96000 in.ogv", "96 kHz"},
    {"OggWithoutAverageRate", "ff $V $A -c:v libtheora -c:a flac in.ogv", " 25 fps"},
    {"HighRateInMP4", "ff $V $A -ar 96000 in.mp4", "Mono, 96 kHz"},
    {"HighRateOfPCMInMP4", R"sh(
ff $V $A -ar 96000 -c:a pcm_s16le good.mov; cp good.mov in.mp4; edit in.mp4 "
at = d.rindex(b'stsd') + 12; size = struct.unpack_from('>I', d, at)[0]
d[at:at + size] = struct.pack('>I4s6x2H6x4H2H', size, b'ipcm', 1, 1, 1, 16, 0, 0, 48000, 0) + struct.pack(
    '>I4sxxxxI I4sxxxxBB I4s', 16, b'srat', 96000, 14, b'pcmC', 1, 16, size - 66, b'free') + bytes(size - 74)")sh",
     "Mono, 96 kHz", "good.mov"},
    {"P2Card",  // the sound in a file of its own
     "card=in.card/CONTENTS; mkdir -p $card/VIDEO $card/AUDIO; ff $V $A -ar 48000 -s 720x576 -pix_fmt "
     "yuv420p "
     "-c:v dvvideo -c:a pcm_s16le good.mov; ff -i good.mov -an -c copy -f mxf_opatom $card/VIDEO/P2Card.MXF; "
     "ff -i good.mov -vn -c copy -f mxf_opatom $card/AUDIO/P2Card00.MXF",
     "audio 1", "good.mov"},
    {"MasksOf32Bits", WithMasks("bgra", "0xFF0000, 0xFF00, 0xFF"), "", "good.avi"},
    {"MasksOf16Bits", WithMasks("rgb555le", "0x7C00, 0x3E0, 0x1F"), "", "good.avi"},
};

/// What foreign tools see and hear in a file.
struct Contents {
    std::vector<ProbeRow> streams;
    std::vector<double> frameTimes;  // of the first video, from its first frame on
    std::vector<double> silences;    // start, end, start … where the audio is silent, its end included
    double loudness = 0;
};

bool IsAudio(const ProbeRow& stream) {
    return stream.at("codec_type") == "audio";
}

void Listen(const std::string& file, Contents& contents) {
    std::istringstream lines(RunCommand(
        "ffmpeg -nostdin -i " + Quoted(file) +
        " -vn -af volumedetect,aresample=async=1:min_hard_comp=0.05,apad=whole_dur=36,"
        "silencedetect=n=-45dB:d=0.01 -f null - 2>&1 |"
        " sed -n 's/.*\\(silence_start\\|silence_end\\|mean_volume\\): \\([-0-9.e]*\\).*/\\1 \\2/p'"));
    std::vector<double>& silences = contents.silences;
    std::string name;
    for (double value, start = 0; lines >> name >> value;) {
        if (name == "silence_start") start = value;
        if (name == "silence_end" && value > 0.08)  // encoders begin with a little of their own
            silences.insert(silences.end(), {start, value});
        if (name == "mean_volume") contents.loudness = value;
    }
    if (!silences.empty()) silences.pop_back();
}

Contents GetContents(const std::string& file) {
    Contents contents;
    std::vector<ProbeRow> frames;
    for (ProbeRow& row : Probe(file, "-show_frames -show_streams"))
        (row.contains("codec_type") ? contents.streams : frames).push_back(std::move(row));
    const auto video =
        std::ranges::find(contents.streams, "video", [](auto& row) { return row.at("codec_type"); });
    std::vector<double>& times = contents.frameTimes;
    for (const ProbeRow& frame : frames) {
        if (!frame.contains("stream_index") || frame.at("stream_index") != video->at("index")) continue;
        const std::string& time = frame.at("best_effort_timestamp_time");
        times.push_back(time == "N/A" ? times.back() + 0.04 : std::stod(time));
    }
    for (size_t i = times.size(); i-- > 0;) times[i] -= times[0];
    if (std::ranges::any_of(contents.streams, IsAudio)) Listen(file, contents);
    return contents;
}

class UnusualSource : public FilmTest<Case> {
protected:
    static void SetUpTestSuite() {
        ConvertAll(kCases, R"sh(kavel-convert --info $films
            kavel-convert --preset H720 --encoder QT --to out $films >log
            for film in $films; do ln -sr $film ${film%/*}/judge; done)sh");
    }
};

}  // namespace

TEST_P(UnusualSource, ConvertsWhole) {
    using testing::DoubleNear;
    using testing::Pointwise;
    const Case& row = GetParam();
    const std::string name = row.name, converted = *folder / ("out/" + name + ".mp4");
    EXPECT_EQ(Select(outcome.errors, name), "");
    EXPECT_THAT(Select(outcome.output, name, "\n\n"), testing::HasSubstr(row.info));
    ASSERT_TRUE(std::filesystem::exists(converted)) << outcome.errors;

    const Contents source = GetContents(*folder / (name + "/" + (*row.judge ? row.judge : "judge"))),
                   result = GetContents(converted);
    EXPECT_THAT(result.frameTimes, Pointwise(DoubleNear(0.003), source.frameTimes));
    EXPECT_EQ(result.streams.back().at("codec_name"), "mjpeg") << "the cover, made of a preview picture";
    EXPECT_LT(std::filesystem::file_size(converted), 600'000u);
    if (row.seconds > 0) {
        EXPECT_NEAR(std::stod(result.streams[0].at("duration")), row.seconds, 0.01);
    }
    if (std::ranges::none_of(source.streams, IsAudio)) return;
    ASSERT_TRUE(IsAudio(result.streams[1]));
    EXPECT_THAT(result.silences, Pointwise(DoubleNear(row.audioSlack), source.silences));
    EXPECT_NEAR(result.loudness, source.loudness, 6);
}

INSTANTIATE_TEST_SUITE_P(, UnusualSource, testing::ValuesIn(kCases), kRowName);
