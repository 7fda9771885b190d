// Sources that lie, or lack something: the person is told, and nothing else comes of it.
#include "conversion/ConvertProgram.h"

namespace {

struct Case {
    const char* name;
    std::string recipe;  // makes one file called in.*
    int status;
    const char* sentence;  // a regular expression; empty: nothing is said
};
void PrintTo(const Case& row, std::ostream* out) {
    *out << row.name;
}

const std::string kMP4 = "ff $V $A -movflags faststart in.mp4; ";
const std::string kMillionsOfSamples =
    R"sh(edit in.mp4 "struct.pack_into('>II', d, d.index(b'stsz') + 8, 1, 16000000)")sh";
const std::string kPlayList =
    R"(printf '#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n%s\n#EXT-X-ENDLIST\n' )";
constexpr const char* kAboutAThird = "Only (0\\.[5-9]|1\\.[0-4]) of the 3\\.[01] seconds";
constexpr const char* kAboutTwoThirds = "Only (1\\.[5-9]|2\\.[0-2]) of the 3\\.[01] seconds of “";
constexpr const char* kAboutTwoThirdsOfAudio = "Only (1\\.[5-9]|2\\.[0-2]) of the 3\\.[01] seconds of sound";
constexpr const char* kAFewOfManySeconds = "Only 0:00:02 of the 0:0[1-9]:.. hours of “";
constexpr const char* kShowsDamage = "Up to [1-3]\\.[0-9] of the 3\\.[01] seconds of “.*” show damaged";
constexpr const char* kBreaksOff = "breaks off after (0\\.[5-9]|1\\.[0-4]) seconds";
const std::string kOgg = "-c:v libtheora -q:v 10 -c:a libvorbis";
const std::string kFragments = "-q 2 -g 5 -movflags frag_keyframe+empty_moov";
const std::string kShortClusters = "-g 5 -c:a aac -cluster_time_limit 100";

std::string CutOff(const std::string& coding, const std::string& file) {
    return "ff $V $A " + coding + " " + file + "; edit " + file + " 'del d[len(d) // 3:]'";
}
std::string Zeroed(const std::string& coding, const std::string& file, const std::string& end = "len(d)") {
    return "ff $V $A " + coding + " " + file + "; edit " + file + " 'a = len(d) // 3; b = " + end +
           "; d[a:b] = bytes(b - a)'";
}
std::string Holed(const std::string& coding, const std::string& file) {
    return Zeroed(coding, file, "2 * a");
}
/// Longer than any look for the first pictures.
std::string EmptyBeginning(const std::string& file) {
    return "ff $V $A -q 2 " + file + "; edit " + file + " 'd[:len(d) // 3] = bytes(40 << 20)'";
}
std::string Garbled(const std::string& coding, const std::string& file) {
    return "ff $V $A " + coding + " " + file + "; edit " + file +
           " 'import random; random.seed(1); a = len(d) // 3; d[a:2 * a] = random.randbytes(a)'";
}
/// An eighth of each picture, in its middle.
std::string GarbledInside(const std::string& coding) {
    return "ff $V " + coding +
           " in.avi; edit in.avi \"import random, re; random.seed(1)\n"
           "for m in re.finditer(b'00dc', d[:d.rindex(b'idx1')]):\n"
           "    size = struct.unpack_from('<I', d, m.end())[0]; a = m.end() + 4 + size // 2\n"
           "    d[a:a + size // 8] = random.randbytes(size // 8)\"";
}
/// `t` holds the places of the tags, `n` a third of their number.
std::string FLVWithoutTags(const std::string& tags) {
    return "ff $V $A -q 2 -c:a aac in.flv; edit in.flv \"t = [13]\n"
           "while t[-1] < len(d): t.append(t[-1] + 15 + int.from_bytes(d[t[-1] + 1:t[-1] + 4], 'big'))\n"
           "n = len(t) // 3; del d[" +
           tags + "]\"";
}
/// A third of the packets of one kind is gone; the others stay.
std::string TransportStreamWithout(int pid, const std::string& coding, const std::string& gone = "n:2 * n") {
    return "ff $V $A " + coding +
           " in.ts; edit in.ts 'p = [p for p in range(0, len(d), 188) if d[p + 1] & 1 and d[p + 2] == " +
           std::to_string(pid) + "]; n = len(p) // 3\nfor a in reversed(p[" + gone + "]): del d[a:a + 188]'";
}
/// The same of an Ogg film.
std::string OggWithoutSomeAudio(const std::string& coding, const std::string& gone = "n:2 * n") {
    return "ff $V $A -c:v libtheora -page_duration 100000 -c:a " + coding +
           " in.ogv; edit in.ogv \"import re; p = [m.start() for m in re.finditer(b'OggS', d)]\n"
           "t = [(a, b) for a, b in zip(p, p[1:] + [len(d)]) if d[a + 14:a + 18] == d[p[1] + 14:p[1] + 18]]\n"
           "n = len(t) // 3\nfor a, b in reversed(t[" +
           gone + "]): del d[a:b]\"";
}
/// Few frames at irregular times, the last one long before the end of the audio, which has a gap itself.
std::string Irregular(const std::string& coding, const std::string& file) {
    return "ff $V $A -vf \"select='lt(n,5)+eq(n,20)+between(n,44,46)'\" -fps_mode vfr "
           "-af \"aselect='not(between(t,1,2))'\" " +
           coding + " " + file;
}
/// The audio's samples are said to lie at that address; as an alias, at that path.
std::string Referring(const std::string& address, const std::string& type = "url ") {
    const std::string entry =
        type == "alis" ? R"(b'KvAl\1' + bytes(27) + struct.pack('<I', len(u)) + u)" : "u + bytes(1)";
    return "ff $V $A -c:a pcm_u8 in.mov; edit in.mov \"u = b'" + address + "'; u = " + entry + "; t = b'" +
           type + R"sh('
at = d.rindex(b'dref') + 12
d[at:at + 12] = struct.pack('>I4sI', 12 + len(u), t, 0) + u
for name in b'dref', b'dinf', b'minf', b'mdia', b'trak', b'moov':
    p = d.rindex(name, 0, at) - 4
    struct.pack_into('>I', d, p, struct.unpack_from('>I', d, p)[0] + len(u))")sh";
}

const Case kCases[] = {
    {"ReferenceToAPrivateFile", "seq 99999 >diary; " + Referring("file://$PWD/diary"), 1,
     "from another file"},
    {"ReferenceToAFileWithAnEndingOfPictures",
     "seq 99999 | head -c 64000 >keys.bin; " + Referring("keys.bin"), 1, "from another file"},
    {"ReferenceToAnAnimatedPicture", "ff $V own.gif; mv own.gif own; " + Referring("own"), 1,
     "from another file"},
    {"AliasOfAPrivateFile", "seq 99999 >diary; " + Referring("$PWD/diary", "alis"), 1, "from another file"},
    {"AliasOfAFilmBeside", "ff $V $A -c:a pcm_u8 data.mov; " + Referring("$PWD/data.mov", "alis"), 0, ""},
    {"ReferenceToAFilmElsewhere",
     "mkdir x; ff $V x/own.mov; ln -s x/own.mov link.mov; " + Referring("link.mov"), 1, "from another file"},
    {"ReferenceToAFilmBeside", "ff $V $A -c:a pcm_u8 data.mov; " + Referring("file://$PWD/data.mov"), 0, ""},
    {"PlayList", "ff $V own.ts; " + kPlayList + "$PWD/own.ts >in.mkv", 1, "is not a film"},
    {"PlayListOfAPipe", "mkfifo own.ts; " + kPlayList + "$PWD/own.ts >in.mkv", 1, "is not a film"},
    {"ConcatList", R"(ff $V own.avi; printf 'ffconcat version 1.0\nfile own.avi\n' >in.mp4)", 1,
     "is not a film"},
    {"PhotoNamedLikeAFilm", "ff $V -frames:v 1 in.jpg; mv in.jpg in.mov", 1, "is not a film"},
    {"TextNamedLikeAFilm", "seq 99999 >in.h261", 1, "is not a film"},

    {"CutMP4", CutOff("-movflags faststart", "in.mp4"), 0, kAboutAThird},
    {"CutMatroska", CutOff("-c:a aac", "in.mkv"), 0, kAboutAThird},
    {"CutAVI", CutOff("-c:v mjpeg -q 2", "in.avi"), 0, kAboutAThird},
    {"CutFLV", CutOff("-q 2 -c:a aac", "in.flv"), 0, kAboutAThird},
    {"AVIWithoutSomeAudio",
     "ff $V $A -c:a libmp3lame in.avi; edit in.avi \"import re\n"
     "p = [m.start() for m in re.finditer(b'01wb', d[:d.rindex(b'idx1')])]; n = len(p) // 3\n"
     "for a in p[n:2 * n]: size = struct.unpack_from('<I', d, a + 4)[0]; d[a + 8:a + 8 + size] = "
     "bytes(size)\"",
     0, "Only (1\\.9|2\\.[01]) of the 3\\.[01] seconds of sound"},
    {"AVIWithDamageInsideEachPicture",
     "ff $V in.avi; edit in.avi \"import random, re; random.seed(1)\n"
     "for m in re.finditer(b'00dc', d[:d.rindex(b'idx1')]):\n"
     "    a = m.end() + 64; b = max(a, m.end() + struct.unpack_from('<I', d, m.end())[0])\n"
     "    d[a:b] = random.randbytes(b - a)\"",
     0, kShowsDamage},
    {"MotionJPEGWithDamageInsideEachPicture", GarbledInside("-c:v mjpeg -q 2"), 0, kShowsDamage},
    {"WMV2WithDamageInsideEachPicture", GarbledInside("-s 320x240 -c:v wmv2 -q 2 -g 15"), 0, kShowsDamage},
    {"CinepakWithDamageInsideEachPicture", GarbledInside("-s 128x96 -c:v cinepak"), 0, kShowsDamage},
    {"H265WithDamageInsideEachPicture",
     "ff $V -s 224x176 -b:v 1M -c:v libx265 -x265-params "
     "log-level=none:pools=none:frame-threads=1:keyint=25:bframes=0 in.mp4; edit in.mp4 \"import random\n"
     "random.seed(1); a = d.index(b'mdat') + 4\n"
     "while a < d.rindex(b'moov') - 4:\n"
     "    size = struct.unpack_from('>I', d, a)[0]; b = a + 4 + size // 2; a += 4 + size\n"
     "    if size > 200: d[b:b + size // 4] = random.randbytes(size // 4)\"",
     0, kShowsDamage},
    {"FLVCutAtATag", FLVWithoutTags("t[n]:"), 0, kAboutAThird},
    {"FLVWithTagsMissing", FLVWithoutTags("t[n]:t[2 * n]"), 0, kAboutTwoThirds},
    {"FLVWithDamageThatLooksLikeATag",
     FLVWithoutTags("0:0") + "; edit in.flv \"a = d.index(bytes(4) + b'\\xAF\\1', len(d) // 3) - 7\n"
                             "d[a:a + 11] = struct.pack('>II', 9 << 24 | len(d) // 3, 0xFFFFFF7F) + b'abc'\"",
     0, "^[^\n]*: Only 2\\.9 of the 3\\.[01] seconds of sound[^\n]*\n$"},
    {"FLVCutAtATagOfUnknownSize",
     FLVWithoutTags("t[n]:") + "; edit in.flv \"p = d.index(b'filesize'); d[p + 9:p + 17] = bytes(8)\"", 0,
     ""},
    {"FLVWithoutMetadataAndEverySecondPacketOfAudio",
     "ff $V $A -c:v libx264 -c:a aac a.mkv; "
     "ff -i a.mkv -c copy -bsf:a 'noise=drop=mod(n\\,2)' -flvflags no_metadata in.flv",
     0, "^[^\n]*: Only 1\\.[45] of the 3\\.[01] seconds of sound[^\n]*\n$"},
    {"CutASF", CutOff("-q 2", "in.wmv"), 0, "Only [01]\\.. of the 3"},
    {"CutMXF", CutOff("-c:v mpeg2video", "in.mxf"), 0, kAboutAThird},
    {"ZeroedMP4", Zeroed("-movflags faststart", "in.mp4"), 0, kAboutAThird},
    {"MP4WithoutTheTablesOfItsAudio",
     "ff $V $A in.mp4; edit in.mp4 \"a = d.rindex(b'stsc'); d[a:] = bytes(len(d) - a)\"", 0,
     "Only 0\\.0 of the 3\\.[01] seconds of sound"},
    {"MP4WithAHoleInTheTableOfItsPictures",
     "ff $V $A -g 5 in.mp4; edit in.mp4 \"a = d.index(b'stsz') + 116; d[a:a + 100] = bytes(100)\"", 0,
     kAboutTwoThirds},
    {"MP4WithoutTheNumberOfItsAudioPackets",
     "ff $V $A in.mp4; edit in.mp4 \"a = d.rindex(b'stsz') + 12; d[a:a + 4] = bytes(4)\"", 0,
     "Only 0\\.0 of the 3\\.[01] seconds of sound"},
    {"MOVWithADamagedDurationOfItsSamplesOfAudio",
     "ff $V $A -c:a pcm_s16le in.mov; edit in.mov \"a = d.rindex(b'stts') + 16; d[a:a + 4] = b'odd!'\"", 0,
     ""},
    {"MP4WithAHoleBetweenKeyPictures",
     "ff $V $A -g 75 in.mp4; edit in.mp4 \"a = d.index(b'stsz') + 16 + 4 * 25; d[a:a + 100] = bytes(100)\"",
     0, kAboutTwoThirds},
    {"MOVWithEmptySamplesThatRepeatAPicture",
     "ff $V -c:v mjpeg in.mov; edit in.mov \"z = d.index(b'stsz') + 16; s = struct.unpack_from('>75I', d, "
     "z)\n"
     "m = d.index(b'mdat') - 4; n = sum(s[20:45])\n"
     "d[z + 80:z + 180] = bytes(100); struct.pack_into('>I', d, m, struct.unpack_from('>I', d, m)[0] - n)\n"
     "b = m + 8 + sum(s[:20]); del d[b:b + n]\"",
     0, ""},
    {"ZeroedMatroska", Zeroed("-c:a aac", "in.mkv"), 0, kAboutAThird},
    {"ZeroedAVI", Zeroed("-c:v mjpeg -q 2", "in.avi"), 0, kAboutAThird},
    {"CutTransportStream", CutOff("-q 2", "in.ts") + "; truncate -s -1 in.ts", 0, kBreaksOff},
    {"CutBluRayStream",
     "ff $V $A -q 2 -f mpegts -mpegts_m2ts_mode 1 in.m2ts; edit in.m2ts 'del d[len(d) // 576 * 192 + 99:]'",
     0, kBreaksOff},
    {"CutProgramStream", CutOff("-q 2", "in.mpg") + "; truncate -s -1 in.mpg", 0, kBreaksOff},
    {"CutMPEG2", CutOff("-q 2", "in.m2v"), 0, kBreaksOff},
    {"FFV1WithFalseChecksums",
     "ff $V -c:v ffv1 -level 3 -slicecrc 1 in.avi; edit in.avi \"import re\n"
     "p = [m.end() for m in re.finditer(b'00dc', d[:d.rindex(b'idx1')])]; n = len(p) // 3\n"
     "for a in p[n:2 * n + 2]: d[a + 100] ^= 255\"",
     0, kShowsDamage},
    {"CutH264", CutOff("-c:v libx264", "in.h264"), 0, kBreaksOff},
    {"CutOgg", CutOff(kOgg, "in.ogv"), 0, kBreaksOff},
    {"CutRealMedia", CutOff("-q 2 -c:a ac3", "in.rm"), 0, kAboutAThird},
    {"CutRealMediaFromAPipe", "ff $V $A -q 2 -c:a ac3 -f rm - | cat >in.rm; edit in.rm 'del d[len(d) // 3:]'",
     0, kBreaksOff},
    {"CutFragments", CutOff("-g 12 -movflags frag_keyframe+empty_moov", "in.mp4"), 0,
     "^[^\n]*breaks off after 1\\.[0-4] seconds[^\n]*\n$"},
    {"CutNUT", CutOff("-q 2", "in.nut"), 0, kBreaksOff},
    {"CutDV", CutOff("-vf scale=720:576 -ac 2", "in.dv") + "; truncate -s -1 in.dv", 0, kBreaksOff},
    {"CutDVWithoutAudio",  // which in a long one may come at any moment
     "ff -f lavfi -i color=s=720x576:r=25 -pix_fmt yuv420p -t 1 a.dv; "
     "for i in {1..32}; do cat a.dv; done >in.dv; truncate -s -1 in.dv",
     0, "^[^\n]*breaks off[^\n]*\n$"},
    {"CutLiveMatroska", CutOff("-c:a aac -live 1", "in.mkv"), 0, kBreaksOff},
    {"ZeroedTransportStream", Zeroed("-q 2", "in.ts"), 0, kBreaksOff},
    {"ZeroedDV", Zeroed("-vf scale=720:576 -ac 2 -t 2", "in.dv"), 0, kBreaksOff},
    {"ZeroedProgramStream", Zeroed("-q 2", "in.mpg"), 0, kBreaksOff},
    {"ZeroedElementaryStream", Zeroed("-an -q 1 -g 1", "in.m2v"), 0, kBreaksOff},
    {"CutOggInAChain",
     "ff $V $A " + kOgg + " a.ogv; (head -c $(($(stat -c %s a.ogv) / 2)) a.ogv; cat a.ogv) >in.ogv", 0,
     "damaged or incomplete"},
    {"JoinedMatroska", "ff $V $A -t 1 a.mkv; cat a.mkv a.mkv >in.mkv", 0, kBreaksOff},
    {"JoinedLiveMatroska", "ff $V $A -t 1 -live 1 a.mkv; cat a.mkv a.mkv >in.mkv", 0, kBreaksOff},
    {"JoinedASF", "ff $V $A -t 1 a.wmv; cat a.wmv a.wmv >in.wmv", 0, kBreaksOff},
    {"JoinedAVI", "ff $V $A -t 1 a.avi; cat a.avi a.avi >in.avi", 0, kBreaksOff},
    {"JoinedMP4", "ff $V $A -t 1 a.mp4; cat a.mp4 a.mp4 >in.mp4", 0, kBreaksOff},
    {"ZeroedOgg", Zeroed(kOgg, "in.ogv"), 0, kBreaksOff},
    {"HoleInMOV", Holed("-c:v mpeg2video -q 2", "in.mov"), 0, kAboutTwoThirds},
    {"HoleInFLV", Holed("-q 2 -c:a aac", "in.flv"), 0, kAboutTwoThirds},
    {"FragmentsWhoseClockBeginsAnew",
     "ff $V $A " + kFragments + "+skip_trailer in.mp4; ff $V $A -t 1.3 " + kFragments +
         "+skip_trailer -f mp4 b; edit in.mp4 'b = open(\"b\", \"rb\").read(); d += b[b.index(b\"moof\") - "
         "4:]'",
     0, ""},
    {"HoleInTransportStream", Holed("-q 2", "in.ts"), 0, kAboutTwoThirds},
    {"HoleInProgramStream", Holed("-q 2", "in.mpg"), 0, kAboutTwoThirds},
    {"EmptyBeginningOfProgramStream", EmptyBeginning("in.mpg"), 0, kAFewOfManySeconds},
    {"EmptyBeginningOfTransportStream", EmptyBeginning("in.ts"), 0, kAFewOfManySeconds},
    {"HoleInElementaryStream", Holed("-an -q 1 -g 1", "in.m2v"), 0, "Only 2.0 of the (2.9|3.0) seconds"},
    {"HoleInMotionJPEG", Holed("-an -q 1", "in.mjpeg"), 0, "Only 2.0 of the (2.9|3.[01]) seconds"},
    {"GarbageInMotionJPEG", Garbled("-an -q 1", "in.mjpeg"), 0, "Only (1.9|2.0) of the (2.9|3.[01]) seconds"},
    {"CutMotionJPEG", CutOff("-an -q 1", "in.mjpeg"), 0, kBreaksOff},
    {"TransportStreamWithPacketsMissing",
     "ff $V $A -q 2 in.ts; edit in.ts 'a = len(d) // 564 * 188; del d[a:2 * a]'", 0, kAboutTwoThirds},
    {"TransportStreamWithoutSomeAudio", TransportStreamWithout(1, "-q 2"), 0, kAboutTwoThirdsOfAudio},
    {"TransportStreamWhoseAudioEndsEarly", TransportStreamWithout(1, "-q 2", "n // 2:"), 0,
     "Only 0\\.[3-8] of the (2\\.9|3\\.0) seconds of sound"},
    {"TransportStreamWhosePicturesEndEarly", TransportStreamWithout(0, "-c:v mpeg2video -q 2", "n // 2:"), 0,
     "Only 0\\.[3-8] of the (2\\.9|3\\.0) seconds"},
    {"TransportStreamWithoutSomePictures", TransportStreamWithout(0, "-q 2 -g 1"), 0, kAboutTwoThirds},
    {"ProgramStreamWithoutSomeAudio",
     "ff $V $A -threads 1 -q 2 in.mpg; edit in.mpg \"import re\n"
     "p = [m.start() for m in re.finditer(b'\\0\\0\\1\\xC0', d)]; n = len(p) // 3\n"
     "for a in reversed(p[n:2 * n]): del d[a:a + 6 + int.from_bytes(d[a + 4:a + 6], 'big')]\"",
     0, kAboutTwoThirdsOfAudio},
    {"TransportStreamOfBadReception",
     "ff $V $A -q 2 in.ts; edit in.ts 'n = len(d) // 188 // 12 * 188\n"
     "for i in range(10, 0, -1): del d[i * n:i * n + n // 376 * 188]'",
     0, "Only (1\\.[0-9]|2\\.[0-2]) of the 3\\.0 seconds of “"},
    {"TransportStreamWithSinglePacketsMissing",  // no picture is, but most are scratched
     "ff $V $A -q 2 in.ts; edit in.ts 'for p in range(len(d) // 188 - 50, 0, -50): del d[p * 188:p * 188 + "
     "188]'",
     0, kShowsDamage},
    {"TransportStreamWithEveryTenthPacketMissing",  // the rest is shown, but hardly a picture is whole
     "ff $V $A -q 2 in.ts; edit in.ts 'for p in range(len(d) // 188 - 5, 50, -10): del d[p * 188:p * 188 + "
     "188]'",
     0, "Only 2\\.[0-9] of the 3\\.0 seconds of “[^\n]*\n[^\n]*Up to [12]\\.[0-9] of the 3\\.0 seconds"},
    {"LongRecordingWithAMinuteAndSinglePacketsMissing",
     "ff -f lavfi -i testsrc2=s=48x32:r=1:d=600 -c:v libx264 -preset ultrafast -g 10 in.ts; edit in.ts "
     "'a = len(d) // 1880 * 188; del d[5 * a:6 * a]\n"
     "for p in range(len(d) // 188 - 50, 0, -200): del d[p * 188:p * 188 + 188]'",
     0, "Only 0:08:[345]. of the 0:10:00 hours of “[^\n]*\n[^\n]*Up to 0:0[0-2]:.. of the 0:10:00 hours"},
    {"SilentRecordingWithMinutesMissing",
     "ff -f lavfi -i testsrc2=s=48x32:r=1:d=600 -c:v libx264 -preset ultrafast -g 100 in.ts; edit in.ts "
     "'a = len(d) // 1880 * 188; del d[4 * a:8 * a]'",
     0, "Only 0:0[56]:.. of the 0:10:00 hours of “"},
    {"TransportStreamWithoutKeyPicturesWithAPacketMissing",  // they mend themselves within 5 pictures
     "ff $V $A -c:v libx264 -b:v 1M -bf 0 -g 5 -x264-params intra-refresh=1 in.ts; "
     "edit in.ts 'p = len(d) // 564 * 188\n"
     "while d[p + 1] & 64 or d[p + 2] or not d[p + 1]: p += 188\n"
     "del d[p:p + 188]'",
     0, ""},
    {"HoleInTransportStreamWithErrorCorrection",
     "ff $V $A -q 2 in.ts; edit in.ts \"d[:] = b'F' * 99 + b''.join(d[p:p + 188] + bytes([1] * 16) for p in "
     "range(0, "
     "len(d), 188)); a = len(d) // 3; d[a:2 * a] = bytes(a)\"",
     0, kAboutTwoThirds},
    {"TransportStreamWithADamagedTimestamp",
     "ff $V $A -c:v libx264 in.ts; edit in.ts \"d[d.index(b'\\0\\0\\1\\xE0', len(d) // 2) + 10] ^= 1\"", 0,
     ""},
    {"BluRayStreamWithAPieceMissing",
     "ff $V $A -q 2 -f mpegts -mpegts_m2ts_mode 1 in.m2ts; edit in.m2ts 'a = len(d) // 576 * 192; "
     "del d[a:2 * a + 100]'",
     0, "^[^\n]*: Only (1\\.[5-9]|2\\.[0-2]) of the (2\\.9|3\\.[01]) seconds of “[^\n]*\n$"},
    {"TransportStreamWithOpenGroupsThatWasEdited",
     "ff $V $A -c:v libx264 -x264-params open-gop=1:keyint=10:scenecut=0 in.ts; edit in.ts 'keys = [p for p "
     "in range(0, len(d), 188) if d[p + 2] == 0 and "
     "d[p + 3] & 32 and d[p + 5] & 64]; del d[keys[2]:keys[5]]'",
     0, ""},
    {"LiveStreamWithAPieceMissing",
     "ff $V $A -g 25 -hls_time 1 -hls_list_size 0 a.m3u8; cat a0.ts a2.ts >in.ts", 0, kAboutTwoThirds},
    {"TransportStreamThatWasEdited",
     "ff $V $A -q 2 -g 5 in.ts; edit in.ts 'keys = [p for p in range(0, len(d), 188) if d[p + 2] == 0 and "
     "d[p + 3] & 32 and d[p + 5] & 64]; del d[keys[4]:keys[9]]'",
     0, ""},
    {"ProgramStreamWithPacksMissing",
     "ff $V $A -threads 1 -q 2 in.mpg; edit in.mpg 'a = len(d) // 6144 * 2048; del d[a:2 * a]'", 0,
     kAboutTwoThirds},
    {"ProgramStreamWithManySecondsMissing",
     "ff -f lavfi -i testsrc2=s=96x64:r=25:d=24 -f lavfi -i sine=d=24:r=48000 -threads 1 -q 2 in.mpg; "
     "edit in.mpg \"import re\n"
     "p, q = [[m.end() // 2048 * 2048 + 2048 for m in re.finditer(b'\\0\\0\\1\\0\\1[' + t + b']', d)] "
     "for t in (b'\\x90-\\x97', b'\\xD0-\\xD7')]; del d[p[10]:q[32]]\"",
     0, "Only 1[34]\\.[0-9] of the 2[34]\\.[0-9] seconds of “"},
    {"RubbishBetweenPicturesOfRawStream",
     "ff $V -c:v libx264 -g 5 in.h264; edit in.h264 \"import random; random.seed(1); k = b'\\0\\0\\1\\x67'\n"
     "a = d.index(k, len(d) // 3) - 1; b = d.index(k, 2 * a) - 1; d[a:b] = random.randbytes(b - a)\"",
     0, "Only 1\\.[5-9] of the (2\\.9|3\\.0) seconds"},
    {"ProgramStreamWithAFlippedBit",
     "ff $V $A -q 2 in.vob 2>log; edit in.vob \"d[d.index(b'\\0\\0\\1\\xE0', len(d) // 2) + 6] |= 16\"", 0,
     ""},
    {"ProgramStreamThatWasEdited",
     "ff $V $A -q 2 -g 10 in.mpg; edit in.mpg \"k = b'\\0\\0\\1\\xB3'; n = [d.rindex(b'\\0\\0\\1\\xBA', 0, "
     "d.index(k, len(d) * i "
     "// 3)) for i in (1, 2)]; del d[n[0]:n[1]]\"",
     0, ""},
    {"ElementaryStreamWithAPieceMissing", "ff $V -q 2 in.m2v; edit in.m2v 'a = len(d) // 3; del d[a:2 * a]'",
     0, kAboutTwoThirds},
    {"ElementaryStreamTornWhereItsSlicesAndGroupsSeemToGoOn",
     "ff $V -q 2 in.m2v; edit in.m2v \"import re; p = [m.start() for m in re.finditer(b'\\0\\0\\1\\0', d)]; "
     "del d[p[21] - 30:p[48] - 60]\"",
     0, kAboutTwoThirds},
    {"ElementaryStreamWhosePicturesAreNotCounted",
     "ff $V -q 2 in.m2v; edit in.m2v \"import re\n"
     "for m in re.finditer(b'\\0\\0\\1\\0', d): d[m.end()] = 0; d[m.end() + 1] &= 0x3F\"",
     0, ""},
    {"TransportStreamWhoseNumbersCountSkippedPictures",
     "ff $V -q 2 a.m2v; edit a.m2v \"import re\n"
     "for m in re.finditer(b'\\0\\0\\1\\0', d): e = m.end(); d[e] = d[e] * 4 + (d[e + 1] >> 6); d[e + 1] &= "
     "0x3F\"\n"
     "ff -i a.m2v -c copy -bsf:v 'setts=pts=N*14400:dts=N*14400' in.ts",
     0, ""},
    {"ElementaryStreamWithoutTimeCodesWithAPieceMissing",
     "ff $V -q 2 in.m2v; edit in.m2v \"import re\n"
     "for m in re.finditer(b'\\0\\0\\1\\xB8', d): d[m.end():m.end() + 4] = b'\\0\\x08\\0\\0'\n"
     "a = len(d) // 3; del d[a:2 * a]\"",
     0, "A piece of “.*m2v” is missing after (0\\.[5-9]|1\\.[0-4]) seconds"},
    {"MiddleOfAnElementaryStream", "ff $V -q 2 in.m2v; edit in.m2v 'a = len(d) // 4; d[:] = d[a:3 * a]'", 0,
     "“.*m2v” breaks off after 1\\.[0-9] seconds"},
    {"RawH264WithAPieceMissing",
     "ff $V -c:v libx264 -g 40 in.h264; edit in.h264 'a = len(d) // 3; del d[a:2 * a]'", 0,
     "A piece of “.*h264” is missing after (0\\.[5-9]|1\\.[0-4]) seconds"},
    {"RawH264WithAPieceMissingBetweenKeyPictures",
     "ff $V -c:v libx264 -x264-params scenecut=0 -g 10 in.h264; edit in.h264 \"import re\n"
     "k = [m.end() for m in re.finditer(b'\\0\\0\\1\\x65', d)]; del d[k[2] + 500:k[4] + 900]\"",
     0, "A piece of “.*h264” is missing after 0\\.[89] seconds"},
    {"RawH264WithAPieceMissingWhereTheNumbersNearlyFit",
     "ff $V -c:v libx264 -bf 0 -g 60 in.h264; edit in.h264 \"import re\n"
     "p = [m.end() for m in re.finditer(b'\\0\\0\\1\\x41', d)]; del d[p[20] + 50:p[37] + 90]\"",
     0, "A piece of “.*h264” is missing after 0\\.[89] seconds"},
    {"H263WithAPieceMissing", "ff $V -g 5 -c:v h263 in.h263; edit in.h263 'a = len(d) // 3; del d[a:2 * a]'",
     0, "A piece of “.*h263” is missing after 0\\.4 seconds"},
    {"JoinedH263", "ff $V -c:v h263 a.h263; cat a.h263 a.h263 >in.h263", 0, ""},
    {"RawH265WithAPieceMissing",
     // With threads the encoder writes another film each time, and the piece may end at a key picture.
     "ff $V -c:v libx265 -x265-params log-level=none:pools=none:frame-threads=1:keyint=40 in.hevc; "
     "edit in.hevc 'a = len(d) // 3; del d[a:2 * a]'",
     0, "A piece of “.*hevc” is missing after (0\\.[5-9]|1\\.[0-4]) seconds"},
    {"CutH265", CutOff("-c:v libx265 -x265-params log-level=none:pools=none:frame-threads=1", "in.hevc"), 0,
     kBreaksOff},
    {"H265CutBetweenPictures",
     "ff $V -c:v libx265 -x265-params log-level=none a.hevc; ff -i a.hevc -c copy -frames:v 31 in.hevc", 0,
     ""},
    {"RawMPEG4WithAPieceMissing", "ff $V -q 2 -f m4v in.m4v; edit in.m4v 'a = len(d) // 3; del d[a:2 * a]'",
     0, kAboutTwoThirds},
    {"RawH264WithoutEverySecondPicture",
     "ff $V -c:v libx264 -bf 0 a.h264; ff -i a.h264 -c copy -bsf:v 'noise=drop=mod(n\\,2)' in.h264", 0, ""},
    {"RawH264ThatWasEdited",
     "ff $V -c:v libx264 -g 10 in.h264; edit in.h264 \"import re\n"
     "k = [m.start() for m in re.finditer(b'\\0\\0\\0\\1\\x67', d)]; del d[k[2]:k[3]]\"",
     0, ""},
    {"ElementaryStreamWithOpenGroupsThatWasEdited",
     "ff $V -q 2 -bf 2 in.m2v; edit in.m2v \"del d[d.index(b'\\0\\0\\1\\xB3', len(d) // "
     "3):d.index(b'\\0\\0\\1\\xB3', "
     "len(d) * 2 // 3)]\"",
     0, ""},
    {"ElementaryStreamThatWasEdited",
     "ff $V -q 2 in.m2v; edit in.m2v \"del d[d.index(b'\\0\\0\\1\\xB3', len(d) // "
     "3):d.index(b'\\0\\0\\1\\xB3', "
     "len(d) * 2 // 3)]\"",
     0, ""},
    {"TransportStreamThatChangesItsCoding",
     "ff $V $A -t 1 a.ts; ff $V $A -t 1 -c:v libx265 -x265-params log-level=none -output_ts_offset 1 b.ts; "
     "cat a.ts b.ts >in.ts",
     0, "Only 1.0 of the (1.9|2.0) seconds"},
    {"TransportStreamThatChangesItsCodingForAWhile",
     "ff $V $A -t 1 a.ts; ff $V $A -t 2 -c:v libx265 -x265-params log-level=none -mpegts_start_pid 0x200 "
     "-output_ts_offset 1 b.ts; ff $V $A -t 1 -output_ts_offset 3 c.ts; cat a.ts b.ts c.ts >in.ts",
     0, "Only (1.9|2.0) of the (3.9|4.0) seconds"},
    {"TransportStreamThatChangesItsAudio",
     "ff $V $A -t 1 a.ts; ff $V $A -c:a libopus -b:a 250k -output_ts_offset 1 b.ts; cat a.ts b.ts >in.ts", 0,
     "Only 1.0 of the (3.9|4.0) seconds of sound"},
    {"TransportStreamWithTrueHDBetweenOtherAudio",
     "ff $V $A -t 1 -c:a ac3 -b:a 448k a.ts; ff $V $A -t 1 -strict -2 -c:a truehd -output_ts_offset 1 b.ts; "
     "ff $V $A -t 1 -c:a ac3 -b:a 448k -output_ts_offset 2 c.ts; cat a.ts b.ts c.ts >in.ts",
     0, ""},
    {"TransportStreamThatIsScrambledForAWhile",
     "ff $V $A -q 2 -g 5 in.ts; edit in.ts \"for p in range(len(d) // 564 * 188, len(d) // 282 * 188, 188):\n"
     "    h = p + 4 + (d[p + 3] & 32 and d[p + 4] + 1)\n"
     "    if d[p + 1] & 1: d[p + 3] |= 128; d[h:p + 188] = bytes(b ^ 90 for b in d[h:p + 188])\"",
     0, kAboutTwoThirds},
    {"TransportStreamThatIsFalselyMarkedAsScrambled",
     "ff $V $A in.ts; edit in.ts \"for p in range(0, len(d), 188):\n    if d[p + 1] & 1: d[p + 3] |= 128\"",
     0, ""},
    {"ProgramStreamThatChangesItsAudio",
     "ff $V $A -t 2 -f vob -q 2 -c:a mp2 a.vob; ff $V $A -f vob -q 2 -c:a ac3 -b:a 448k b.vob 2>log; "
     "cat a.vob b.vob >in.vob",
     0, ""},
    {"ProgramStreamWithAnotherTrackInThePauses",
     "ff $V $A $A -map 0 -map 1 -map 2 -c:a dca -strict -2 -b:a 1509k "
     "-filter:a:0 'aselect=between(t\\,1.3\\,1.5)+gt(t\\,2.9)' in.vob",
     0, ""},
    {"AudioLongBeforeThePictures",
     "ff $V -f lavfi -i sine=d=15 -vf setpts=PTS+12/TB -fps_mode passthrough in.ts", 0, ""},
    {"AVIWithItsAudioBeforeThePicturesThatBreakOff",
     "ff $V $A -c:v mjpeg -q 2 in.avi; edit in.avi \"p = d.index(b'movi') + 4; e = d.rindex(b'idx1'); c = "
     "[]\n"
     "while p < e: n = 8 + (struct.unpack_from('<I', d, p + 4)[0] + 1) // 2 * 2; c.append(bytes(d[p:p + "
     "n])); p += n\n"
     "d[d.index(b'movi') + 4:e] = b''.join(sorted(c, key=lambda c: c[:2], reverse=True)); a = len(d) * 4 // "
     "5; "
     "d[-a:] = bytes(a)\"",
     0, "Only 0\\.[3-8] of the 3\\.[01] seconds of “"},
    {"AVIWithAPieceMissing",
     "ff $V $A -c:v mjpeg -q 2 in.avi; edit in.avi 'a = len(d) // 3; del d[a:2 * a + 1]'", 0,
     kAboutTwoThirds},
    {"HoleInASF", Holed("-q 2", "in.wmv"), 0, kAboutTwoThirds},
    {"ASFWithAPieceMissing", "ff $V $A -q 2 in.wmv; edit in.wmv 'a = len(d) // 3; del d[a:2 * a]'", 0,
     kAboutTwoThirds},
    {"CutASFFromAPipe", "ff $V $A -q 2 -f asf - | cat >in.wmv; edit in.wmv 'del d[len(d) // 3:]'", 0,
     kBreaksOff},
    {"ASFFromAPipe", "ff $V $A -f asf - | cat >in.wmv", 0, ""},
    {"ASFWhoseClockBeginsAfterHours", "ff $V $A -output_ts_offset 50000 in.wmv", 0, ""},
    {"CutASFWhoseClockBeginsAfterHours", CutOff("-q 2 -output_ts_offset 50000", "in.wmv"), 0,
     "Only [01]\\.. of the 3\\."},
    {"EndOfASFNeverWritten", "ff $V $A -q 2 in.wmv; edit in.wmv 'a = len(d) // 8; d[-a:] = bytes(a)'", 0,
     "Only 2\\.[5-8] of the 3\\."},
    {"ASFWithBlocksMissing",
     "ff $V $A -q 2 -packet_size 3200 in.wmv; edit in.wmv \"a = d.index(bytes.fromhex('3626b2758e66cf11')) + "
     "50; "
     "n = (len(d) - a) // 9600 * 3200; del d[a + n:a + 2 * n]\"",
     0, kAboutTwoThirds},
    {"RealMediaWithPacketsMissing",
     "ff $V $A -q 2 -c:a ac3 in.rm; edit in.rm \"t = [d.index(b'DATA') + 18]\n"
     "while t[-1] < len(d) - 18: t.append(t[-1] + struct.unpack_from('>H', d, t[-1] + 2)[0])\n"
     "n = len(t) // 3; del d[t[n]:t[2 * n]]\"",
     0, kAboutTwoThirds},
    {"NUTWithPacketsMissing",
     "ff $V $A -q 2 -g 5 in.nut; edit in.nut \"k = bytes.fromhex('4e4be4adeeca4569'); a = len(d) // 3; "
     "del d[d.index(k, a):d.index(k, 2 * a)]\"",
     0, kAboutTwoThirds},
    {"NUTWithASecondRecordingBehindTheFirst",
     "ff $V $A -g 5 in.nut; edit in.nut \"a = d.index(bytes.fromhex('4e4be4adeeca4569')); "
     "b = d.rindex(bytes.fromhex('4e58dd672f23e64e')); d[b:] = d[a:b]\"",
     0, "A piece of “.*nut” is missing after 3\\.[01] seconds"},
    {"HoleInDVInAVI", Holed("-c:v dvvideo -vf scale=720:576 -pix_fmt yuv420p -t 2", "in.avi"), 0,
     "Only 1\\.[34] of the 2\\.[01]"},
    {"HoleInDV", Holed("-vf scale=720:576 -ac 2", "in.dv"), 0, kAboutTwoThirds},
    {"DVWithAPieceMissing",
     "ff $V $A -vf scale=720:576 -ac 2 in.dv; edit in.dv 'a = len(d) // 3; del d[a:2 * a + 1]'", 0,
     "A piece of “.*dv” is missing after 1.0 seconds"},
    {"DVWithFramesMissingAgainAndAgain",
     "ff $V $A -vf scale=720:576 -ac 2 in.dv; edit in.dv 'for i in (50, 30, 10): del d[i * 144000:(i + 12) * "
     "144000]'",
     0, "Only 1\\.6 of the 3\\.0 seconds of “"},
    {"HoleInMXFWithH264",
     "ff -f lavfi -i testsrc2=r=50:d=9:s=96x64 -f lavfi -i sine=r=48000:d=9 -c:v libx264 -g 25 in.mxf; "
     "edit in.mxf 'a = len(d) // 3; d[a:2 * a] = bytes(a)'",
     0, "^[^\n]*: Only [56]\\.[0-9] of the 9\\.0 seconds of “[^\n]*\n$"},
    {"MXFWithoutItsBeginning", "ff $V $A -c:v libx264 -g 10 in.mxf; edit in.mxf 'del d[:len(d) // 3]'", 0,
     "A piece of “.*mxf” is missing after 0.0 seconds"},
    {"OggCutAtAPage", "ff $V $A " + kOgg + " in.ogv; edit in.ogv \"del d[d.index(b'OggS', len(d) // 3):]\"",
     0, kBreaksOff},
    {"HoleInTheIndexOfMXF",
     "ff -f lavfi -i testsrc2=r=50:d=7:s=160x90 -f lavfi -i sine=r=48000:d=7 -c:v mpeg2video in.mxf; "
     "edit in.mxf 'a = len(d) // 20; d[12 * a:16 * a] = bytes(4 * a)'",
     0, "^[^\n]*: Only 5\\.[5-7] of the 7\\.0 seconds of “"},
    {"HoleInOgg", Holed(kOgg, "in.ogv"), 0, kAboutTwoThirds},
    {"OggWithPagesMissing",
     "ff $V $A " + kOgg +
         " in.ogv; edit in.ogv \"a = d.index(b'OggS', len(d) // 3); del d[a:d.index(b'OggS', 2 * a)]\"",
     0, kAboutTwoThirds},
    {"OggWithoutSomeAudio", OggWithoutSomeAudio("libvorbis"), 0, kAboutTwoThirdsOfAudio},
    {"OggWithoutSomeFLAC", OggWithoutSomeAudio("flac"), 0, kAboutTwoThirdsOfAudio},
    {"OggChainWithoutSomeAudio", OggWithoutSomeAudio("libvorbis") + "; mv in.ogv a; cat a a >in.ogv", 0,
     "Only (3\\.[5-9]|4\\.[0-3]) of the (5\\.9|6\\.[01]) seconds of sound"},
    {"OggWhoseAudioEndsEarly", OggWithoutSomeAudio("libvorbis", "n:"), 0,
     "Only (0\\.[5-9]|1\\.[0-4]) of the (2\\.9|3\\.0) seconds of sound"},
    {"HoleOfAFewKilobytes",
     "ff $V $A -b:v 100k -g 100 in.rm; edit in.rm 'a = len(d) // 2; d[a:a + 3000] = bytes(3000)'", 0,
     "Only 2\\.[0-9] of the 3.0 seconds"},
    {"HoleInIVF",
     "ff $V -c:v libvpx -deadline realtime in.ivf; edit in.ivf 'a = len(d) // 3; d[a:] = b\"z\" * 2 * a'", 0,
     kAboutAThird},
    {"HoleInFragments", Holed(kFragments, "in.mp4"), 0, kAboutTwoThirds},
    {"FragmentsWithAPieceMissing",
     "ff $V $A " + kFragments + " in.mp4; edit in.mp4 'a = len(d) // 3; del d[a:2 * a]'", 0, kAboutTwoThirds},
    {"FragmentsWithoutTheFirst",
     "ff $V $A " + kFragments +
         " in.mp4; edit in.mp4 \"del d[d.index(b'moof') - 4:d.index(b'moof', len(d) // 3) - 4]\"",
     0, kAboutTwoThirds},
    {"FragmentsWithoutTheirMiddle",
     "ff $V $A " + kFragments +
         " in.mp4; edit in.mp4 \"a = d.index(b'moof', len(d) // 3); del d[a - 4:d.index(b'moof', 2 * a) - "
         "4]\"",
     0, kAboutTwoThirds},
    {"FragmentsWithoutATable",
     "ff $V $A -q 2 -g 25 -movflags frag_keyframe+empty_moov in.mp4; edit in.mp4 \"a = d.index(b'trun', "
     "len(d) // 3)\nd[a + 4:a - 4 + int.from_bytes(d[a - 4:a], 'big')] = bytes(int.from_bytes(d[a - 4:a], "
     "'big') - 8)\"",
     0, kAboutTwoThirds},
    {"FragmentsWithoutTheFirstTable",
     "ff $V $A -q 2 -g 25 -movflags frag_keyframe+empty_moov in.mp4; edit in.mp4 \"a = d.index(b'trun')\n"
     "d[a + 4:a - 4 + int.from_bytes(d[a - 4:a], 'big')] = bytes(int.from_bytes(d[a - 4:a], 'big') - 8)\"",
     0, kAboutTwoThirds},
    {"SmoothStreamingWithAPieceMissing",
     "ff $V $A -q 2 -g 5 -f ismv in.ismv; edit in.ismv 'a = len(d) // 3; del d[a:2 * a]'", 0,
     kAboutTwoThirds},
    {"FragmentsWithAHoleInPlaceOfTheFirst",
     "ff $V $A " + kFragments +
         " in.mp4; edit in.mp4 \"a = d.index(b'moof') - 4; b = len(d) // 3; d[a:b] = bytes(b - a)\"",
     0, kAboutTwoThirds},
    {"HoleInMatroska", Holed(kShortClusters, "in.mkv"), 0, kAboutTwoThirds},
    {"GarbageInMatroska", Garbled(kShortClusters, "in.mkv"), 0, kAboutTwoThirds},
    {"GarbageInRealMedia", Garbled("-q 2 -c:a ac3", "in.rm"), 0, kAboutTwoThirds},
    {"DamagedAudioAlone", "ff $V $A -c:a ac3 -bsf:a 'noise=amount=gt(n\\,46)' in.mkv", 0,
     "^[^\n]*: Only 1\\.5 of the 3\\.0 seconds of sound[^\n]*\n$"},
    {"DamagedAC3WithItsHeaders",
     "ff $V $A -c:a ac3 in.mkv; edit in.mkv \"import re\n"
     "for m in list(re.finditer(b'\\x0b\\x77', d))[46:]: d[m.start() + 99] ^= 1\"",
     0, "^[^\n]*: Only 1\\.[45] of the 3\\.0 seconds of sound[^\n]*\n$"},
    {"RealMediaWithoutSomeAudio",
     "ff $V $A -q 2 -c:a ac3 in.rm; edit in.rm \"import re\n"
     "for m in list(re.finditer(b'\\x77\\x0b', d))[46:60]: d[m.start():m.start() + 99] = bytes(99)\"",
     0, "Only 2\\.[56] of the 3\\.0 seconds of sound"},
    {"GarbageAtTheEndOfAudioInRealMedia",
     "ff $V $A -q 2 -c:a ac3 -b:a 192k in.rm; edit in.rm \"import random, re; random.seed(1)\n"
     "for m in list(re.finditer(b'\\x77\\x0b', d))[15:]: d[m.start():m.start() + 760] = "
     "random.randbytes(760)\"",
     0, "Only 0\\.[45] of the 3\\.0 seconds of sound"},
    {"GarbageAtTheEndOfAudioInTransportStream",
     "ff $V $A -q 2 in.ts; edit in.ts 'import random; random.seed(1)\n"
     "p = [p for p in range(0, len(d), 188) if d[p + 1] & 1 and d[p + 2] == 1]\n"
     "for a in p[len(p) // 6:]: d[a + 20:a + 188] = random.randbytes(168)'",
     0, "Only 0\\.[3-8] of the (2\\.9|3\\.0) seconds of sound"},
    {"GarbageForPacketsOfAudioInTransportStream",
     "ff $V $A -q 2 -b:a 64k -pes_payload_size 0 in.ts; edit in.ts 'import random; random.seed(1)\n"
     "p = [p for p in range(0, len(d), 188) if d[p + 1] & 1 and d[p + 2] == 1]\n"
     "s = [i for i in range(len(p)) if d[p[i] + 1] & 64]\n"
     "for a in p[s[15]:]: d[a + 4:a + 188] = random.randbytes(184)'",
     0, "Only 0\\.[34] of the (2\\.9|3\\.0) seconds of sound"},
    {"GarbageAtTheEndOfMP3InAVI",
     "ff $V $A -c:a libmp3lame in.avi; edit in.avi \"import random, re; random.seed(1)\n"
     "p = [m.start() for m in re.finditer(b'01wb', d[:d.rindex(b'idx1')])]\n"
     "for a in p[len(p) // 2:]: size = struct.unpack_from('<I', d, a + 4)[0]; d[a + 8:a + 8 + size] = "
     "random.randbytes(size)\"",
     0, "Only 1\\.[456] of the 3\\.[01] seconds of sound"},
    {"UnevenMP3InAVICountedByBytes",
     "ff $V -f lavfi -i anoisesrc=d=3 -af \"volume=between(t\\\\,1\\\\,1.5):eval=frame\" -c:a libmp3lame "
     "-q:a 2 in.avi; edit "
     "in.avi "
     "\"import re\n"
     "sizes = [struct.unpack_from('<I', d, m.end())[0] for m in re.finditer(b'01wb', "
     "d[:d.rindex(b'idx1')])]\n"
     "a = d.index(b'auds'); struct.pack_into('<4I', d, a + 20, 1, sum(sizes) // 3, 0, sum(sizes))\n"
     "struct.pack_into('<I', d, a + 44, 1)\n"
     "f = d.index(b'strf', a); struct.pack_into('<IH', d, f + 16, sum(sizes) // 3, 1)\"",
     0, ""},
    {"DamagedPicturesAlone",
     "ff $V $A -c:v mpeg2video -bf 2 -g 5 -bsf:v 'noise=amount=between(n\\,25\\,49)' in.avi", 0,
     kAboutTwoThirds},
    {"BytesChangedInPictures",
     "ff $V $A -c:v libx264 -g 25 a.mkv; ff -i a.mkv -c copy -bsf:v 'noise=amount=gt(n\\,25)*300' "
     "in.mp4",
     0, kShowsDamage},  // a busy decoder notices some of it
    {"OnePictureDisturbed",
     "ff $V $A -c:v libx264 -g 10 a.mkv; ff -i a.mkv -c copy -bsf:v 'noise=amount=eq(n\\,35)*300' in.mp4", 0,
     ""},
    {"SlidesBeforeAFilm",
     "ff -f lavfi -i testsrc2=s=176x144:r=25:d=12 -f lavfi -i sine=d=12 "
     "-vf 'select=gt(t\\,11)+not(mod(n\\,75))' -fps_mode vfr in.mkv",
     0, ""},
    {"SpeechWithPauses",
     "ff -f lavfi -i testsrc2=s=176x144:r=25:d=12 -f lavfi -i sine=d=12 -c:a aac a.mkv; "
     "ff -i a.mkv -c copy -bsf:a 'noise=drop=gt(n\\,20)*mod(n\\,20)' in.mkv",
     0, ""},
    {"FieldsInPacketsOfTheirOwn",  // 16 x 32 gray pixels without compression
     ": >a.h264; edit a.h264 \"d += b''.join(b'\\0\\0\\0\\1' + bytes.fromhex(h) for h in ("
     "'674d001ee56ca10000030001000003003284', '68ce3c80', '658885002834' + '80' * 385, "
     "'61888602a0d0' + '80' * 385)) * 75\"; ff -r 50 -i a.h264 -c copy in.mp4",
     0, ""},
    {"IrregularASF", Irregular("", "in.wmv"), 0, ""},
    {"ASFWithPaddedBlocks", "ff $V $A -vf \"select='not(mod(n,50))'\" -fps_mode vfr -packet_size 1400 in.wmv",
     0, ""},
    {"IrregularFLV", Irregular("-c:a aac", "in.flv"), 0, ""},
    {"IrregularOgg", Irregular(kOgg, "in.ogv"), 0, ""},
    {"OggThatBeginsBeforeZero", "ff $V $A " + kOgg + " a.ogv; ff -ss 1.1 -i a.ogv -c copy in.ogv 2>log", 0,
     ""},
    {"IrregularNUT", Irregular("-c:v mpeg4", "in.nut"), 0, ""},
    {"IrregularRealMedia", Irregular("-c:a ac3", "in.rm"), 0, ""},
    {"IrregularWTV", Irregular("-c:v mpeg2video", "in.wtv"), 0, ""},
    {"SparseWTVWithLaterTimes",
     "ff $V $A -vf \"select='not(mod(n,20))'\" -fps_mode vfr -c:v mpeg2video -output_ts_offset 20 in.wtv", 0,
     ""},
    {"GXF", "ff $V $A -t 1 -vf scale=720:576 -q 20 -c:a pcm_s16le in.gxf", 0, ""},
    {"RealMediaWithoutAudio", "ff $V in.rm", 0, ""},
    {"FragmentsBeforeATag", "ff $V $A " + kFragments + " in.mp4; printf 'TAG%125s' >>in.mp4", 0, ""},
    {"TransportStreamBeforeNullPackets",
     "ff $V $A in.ts; edit in.ts \"d += (b'G\\x1f\\xff\\x10' + bytes([255]) * 184) * 1000\"", 0, ""},
    {"ProgramStreamBeforePadding",
     "ff $V $A in.mpg; edit in.mpg \"d += (b'\\0\\0\\1\\xbe\\7\\xfa' + bytes([255]) * 2042) * 100\"", 0, ""},
    {"FilmsBeforeEmptySpace",
     "for i in ts mpg wmv nut mp4; do ff $V $A " + kFragments + " in.$i; done; ff $V $A " + kOgg +
         " in.ogv; "
         "for i in m2v mjpeg; do ff $V in.$i; done; ff $V -c:v libvpx -deadline realtime in.ivf; "
         "ff $V $A -vf scale=720:576 -ac 2 -t 1 in.dv; truncate -s +200K in.*",
     0, ""},
    {"NUTWithoutIndex", "ff $V $A -write_index 0 in.nut", 0, ""},
    {"NUTOfFewPictures", "ff $V -frames:v 15 -c:v mjpeg in.nut", 0, ""},
    {"NUTWithLaterTimes", "ff $V $A -output_ts_offset 10 in.nut", 0, ""},
    {"RealMediaFromAPipe", "ff $V $A -c:a ac3 -f rm - | cat >in.rm", 0, ""},
    {"IVFFromAPipe", "ff $V -c:v libvpx -deadline realtime -f ivf - | cat >in.ivf", 0, ""},
    {"IrregularMatroska", Irregular("-c:a aac", "in.mkv"), 0, ""},
    {"IrregularFragments", Irregular("-g 2 -movflags frag_keyframe+empty_moov", "in.mp4"), 0, ""},
    {"IrregularProgramStream", Irregular("-c:v mpeg2video", "in.mpg"), 0, ""},
    {"IrregularTransportStream", Irregular("-c:v libx264", "in.ts"), 0, ""},
    {"RecordingThatBeginsAnywhere", "ff $V $A -c:v libx264 -g 40 a.ts; tail -c +5000 a.ts >in.ts", 0, ""},
    {"RecordingsEndToEnd",
     "ff $V $A -t 0.6 a.ts; ff $V $A -t 0.6 -output_ts_offset 500 b.ts; cat a.ts b.ts a.ts >in.ts", 0, ""},
    {"JoinedRecordingThatBeginsBehindAKeyPicture",
     "ff -t 1.5 $V $A -c:v mpeg2video -g 12 -c:a mp2 a.ts; ff $V $A -c:v mpeg2video -g 12 -c:a mp2 b.ts; "
     "edit b.ts \"del d[:[p for p in range(0, len(d), 188) if d[p + 1] & 95 == 65 and d[p + 2] == 0][1]]\"; "
     "cat a.ts b.ts >in.ts",
     0, ""},
    {"JoinedProgramStreamsWithTornSound",
     "ff $V $A -c:a ac3 -f vob a.vob 2>log; ff $V $A -c:a ac3 -output_ts_offset 2000 -f vob b.vob 2>log; "
     "truncate -s -100K a.vob; cat a.vob b.vob >in.vob",
     0, ""},
    {"JoinedProgramStreamsWithoutTheLastSound",
     "ff $V $A -c:a ac3 -f vob a.vob 2>log; ff $V $A -c:a ac3 -output_ts_offset 2000 -f vob b.vob 2>log; "
     "edit a.vob 'p = [p for p in range(0, len(d), 2048) if d[p + 17] == 0xBD]\n"
     "for a in reversed(p[len(p) // 3:]): del d[a:a + 2048]'; cat a.vob b.vob >in.vob",
     0, "Only [34]\\.[0-9] of the [56]\\.[0-9] seconds of sound"},
    {"JoinedRecordingWhoseCountersOnlyBreakBehindItsKeyPicture",
     R"sh(for i in 'a 0' 'b 19'; do set -- $i
            ff -f lavfi -i smptebars=s=176x144:r=25:d=7 ${A/d=3/d=7} -c:v mpeg2video -g 25 -c:a mp2 \
               -output_ts_offset $2 $1.ts
        done
        cat a.ts b.ts >in.ts; edit in.ts "
start = $(stat -c %s a.ts)
pictures = [p for p in range(0, len(d), 188) if d[p + 1] & 95 == 65 and d[p + 2] == 0]
second = [p for p in pictures if p > start][1]
d[second:second] = d[start:start + 564]  # the tables
del d[start:start + 564]
breaks, counters = {pictures[25], *range(second - 564, second, 188)}, {}
for p in range(0, len(d), 188):
    pid = d[p + 1] & 31, d[p + 2]
    counters[pid] = counters.get(pid, 0) + (d[p + 3] >> 4 & 1) + 3 * (p in breaks)
    d[p + 3] = d[p + 3] & 240 | counters[pid] & 15")sh",
     0, ""},
    {"RecordingWithoutItsAdvertisements",
     "ff $V $A -c:v libx264 -level 1 -x264opts open-gop=1:keyint=8:min-keyint=8 in.ts; edit in.ts \"k = [p "
     "for p in range(0, len(d), 188) if d[p + 1:p + 3] == b'A\\0' and d[p + 3] & 32 and d[p + 5] & 64]\n"
     "del d[k[2]:k[4]]\"",
     0, ""},
    {"NUTThatPausesForHours", "ff $V -vf 'setpts=PTS+gte(T\\,0.4)*7200/TB' -fps_mode vfr -c:v mjpeg in.nut",
     0, "Pauses of 2.0 hours in “.*nut” were left out"},
    {"PiecesWithOpenGroupsJoinedWithoutCodingThemAnew",
     "ff $V -c:v libx264 -x264opts open-gop=1:keyint=10:min-keyint=10 a.mkv; for t in 0.5 1.2 2.1 0.8; do "
     "ff -ss $t -t 0.5 -i a.mkv -c copy $t.mkv; echo file $t.mkv; done >list; ff -f concat -i list -c copy "
     "in.mp4",
     0, ""},
    {"RecordingsWhoseSoundBeginsBeforeTheirPictures",
     "ff ${V/d=3/d=9} ${A/d=3/d=9} -g 25 -bf 2 all.ts; ff -ss 0.4 -to 3 -i all.ts -c copy a.ts; "
     "ff -ss 5.1 -i all.ts -c copy b.ts; cat a.ts b.ts >in.ts",
     0, ""},
    {"MPEG2RecordingThatBeginsInsideAGroupInMatroska",
     "ff $V $A -c:v mpeg2video -g 25 -bf 2 -c:a mp2 a.ts; tail -c +$((188 * 300 + 1)) a.ts >b.ts; "
     "mkvmerge -q -o in.mkv b.ts || true",  // it warns
     0, ""},
    {"TouchingStartCodes",
     "touch in.m2v; edit in.m2v \"d += bytes.fromhex('000001B303004013FFFFE018000001000001B3')\"", 1,
     "is not a film"},
    {"NoFrameDecodes",
     kMP4 + R"sh(edit in.mp4 "d[d.index(b'avcC') + 12:d.index(b'avcC') + 40] = bytes(28)")sh", 1,
     "holds no pictures|can’t read the pictures"},
    {"NoAudioDecodes", "ff $V $A -c:a ac3 -bsf:a noise=1 in.mkv", 0, "has sound that Kavel can’t read"},

    {"HEVCInTransportStream", "ff $V $A -t 0.2 -c:v libx265 -x265-params log-level=none in.ts", 1,
     "pictures of .* \\(HEVC in TS\\)"},
    {"OpusInMatroska", "ff $V $A -c:a libopus in.mkv", 1, "sound of .* \\(Opus\\)"},
    {"OpusAsSecondAudio",
     "ff $V $A -map 0 -map 1 -map 1 -c:a:0 aac -c:a:1 libopus -metadata:s:a:1 language=eng in.mkv", 0,
     "\\(Opus\\)"},
    {"OpusInTransportStream", "ff $V $A -c:a libopus in.ts", 0, "sound that Kavel can’t read \\(Opus\\)"},
    {"NoiseAsAudioInTransportStream", "ff $V $A -bsf:a noise=1 in.ts", 0, "sound that Kavel can’t read"},
    {"G711InFLV", "ff $V $A -c:a pcm_mulaw -ar 8000 in.flv", 0, "the result is silent"},
    {"EncryptedFragments",
     "K=$(printf %032d 7); ff $V -movflags frag_keyframe+empty_moov -encryption_scheme cenc-aes-ctr "
     "-encryption_key $K -encryption_kid $K in.mp4",
     1, "is protected"},

    {"MillionsOfSamples", kMP4 + kMillionsOfSamples, 1, "is not a film"},
    {"MillionsOfSamplesInAPackedHeader", kMP4 + kMillionsOfSamples + R"sh(; edit in.mp4 "import zlib
p = d.index(b'moov') - 4
n, = struct.unpack_from('>I', d, p)
z = zlib.compress(d[p:p + n])
d[p:p + n] = struct.pack('>I4sI4sI4s4sI4sI', len(z) + 40, b'moov', len(z) + 32, b'cmov', 12, b'dcom', b'zlib',
                         len(z) + 12, b'cmvd', n) + z")sh",
     1, "is not a film"},
    {"MillionsOfSamplesInAHiddenHeader",
     kMP4 + kMillionsOfSamples + R"sh(; edit in.mp4 "p = d.index(b'moov') - 4
d[p:p] = struct.pack('>I4s', struct.unpack_from('>I', d, p)[0] + 8, b'mdia')")sh",
     1, "is incomplete"},
    {"MillionsOfSamplesInAFragment",
     "ff $V $A -movflags frag_keyframe+empty_moov in.mp4; "
     R"sh(edit in.mp4 "struct.pack_into('>I', d, d.index(b'trun') + 8, 16000000)")sh",
     1, "is not a film"},
    {"MillionsOfAudioPacketsInAChunk",
     R"sh(ff $V $A -c:a pcm_s16le in.mov; edit in.mov "p = d.index(b'moov') - 4
struct.pack_into('>I', d, d.rindex(b'stsc') + 16, 1 << 31)
struct.pack_into('>I', d, p, struct.unpack_from('>I', d, p)[0] + 16)
d[p + 8:p + 8] = struct.pack('>I4sI4s', 16, b'mvex', 8, b'free')")sh",
     1, "is not a film"},
    {"UncompressedAudioBeforeFragments",
     R"sh(ff $V -f lavfi -i sine=r=48000:d=12 -c:a pcm_u8 in.mov; edit in.mov "p = d.rindex(b'moov') - 4
struct.pack_into('>I', d, p, struct.unpack_from('>I', d, p)[0] + 16)
d[p + 8:p + 8] = struct.pack('>I4sI4s', 16, b'mvex', 8, b'free')")sh",
     0, ""},
    {"GigahertzAudio",
     "ff $V $A -c:a libvorbis in.avi; "
     R"sh(edit in.avi "struct.pack_into('<I', d, d.index(b'\1vorbis') + 12, 1744838464)")sh",
     0, "sound that Kavel can’t read"},
    {"EditOf49Days",
     kMP4 + R"sh(edit in.mp4 "struct.pack_into('>I', d, d.index(b'elst') + 12, 0xFFFFFFF0)")sh", 0, ""},
    {"GapOfHours", "ff $V -vf \"setpts='PTS+gte(N,12)*30000/TB'\" -fps_mode passthrough in.mkv", 0, ""},
};

class DamagedSource : public FilmTest<Case> {
protected:
    static void SetUpTestSuite() { ConvertAll(kCases, "kavel-convert --encoder QT --to out $films"); }
};

}  // namespace

TEST_P(DamagedSource, IsToldAndCostsLittle) {
    const Case& row = GetParam();
    EXPECT_THAT(Select(outcome.errors, row.name),
                testing::ContainsRegex(*row.sentence ? row.sentence : "^$"));
    const std::filesystem::path result = *folder / ("out/" + std::string(row.name) + ".mp4");
    ASSERT_EQ(std::filesystem::exists(result), row.status == 0) << outcome.errors;
    if (row.status == 0) {
        EXPECT_LT(std::filesystem::file_size(result), 500'000u);
    } else {
        EXPECT_EQ(outcome.status, row.status);
    }
}

INSTANTIATE_TEST_SUITE_P(, DamagedSource, testing::ValuesIn(kCases), kRowName);

TEST(DamagedSubtitleFiles, KeepTheirNumbersAndAreToldWhenChosen) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        mkdir out; ff $V in.mkv; ff -i in.mkv in.mp4; ff -i in.mkv in.ts; ln -s gone in.de.srt
        printf '1\n00:00:00,000 --> 00:00:01,000\nA\n\n' | tee in.fr.srt in.ger.srt >in.en.srt; printf '2\n00:0' >>in.en.srt
        for film in in.mkv in.mp4 in.ts; do
            kavel-convert --info $film | grep -o '^subtitle.*,\|(.*)'
            for choice in off 1 2 3 de '2 --cut 1-'; do
                echo $choice: $(kavel-convert --encoder QT --to out --subtitle $choice $film 2>&1 >log | grep -o 'Not .*read\.')
            done
        done)sh");
    const std::string expected = R"(subtitle 1: German,
(“in.de.srt” can’t be fully read)
subtitle 2: English,
(“in.en.srt” can’t be fully read)
subtitle 3: French,
subtitle 4: German,
off:
1: Not all subtitles of “in.de.srt” could be read.
2: Not all subtitles of “in.en.srt” could be read.
3:
de:
2 --cut 1-:
)";
    EXPECT_EQ(outcome.output, expected + expected + expected) << outcome.errors;
}

TEST(ChannelsInOtherFiles, AreToldWhenTheFirstIsMissingOrBreaksOff) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        mkdir -p out CONTENTS/{AUDIO,CLIP,VIDEO}; cd CONTENTS/AUDIO
        ff $V $A -s 720x576 -pix_fmt yuv420p -c:v dvvideo -c:a pcm_s16le ../a.mov
        ff -i ../a.mov -an -c copy -f mxf_opatom ../VIDEO/A.MXF
        ff -i ../a.mov -vn -c copy -f mxf_opatom ../channel.mxf
        echo '<P2Main><ClipContent><EssenceList><Video/><Audio/></EssenceList></ClipContent></P2Main>' >../CLIP/A.XML
        for damage in true 'rm A01*' 'rm A00*' 'rm *' 'ln -sf ../channel.mxf A00.MXF' 'truncate -s 0 A00.MXF' \
                'truncate -s 150K A00.MXF' 'truncate -s 150K A00.MXF; truncate -s 300K A00.MXF'; do
            rm -f *; for channel in A00.MXF A01.MXF; do cp ../channel.mxf $channel; done; eval "$damage"
            echo "$damage:" $(kavel-convert --encoder QT --to ../../out --cut 2.5- ../VIDEO/A.MXF 2>&1 >../log |
                grep -o '“A00.* opened\|Only .* sound')
        done)sh");
    EXPECT_EQ(outcome.output, R"(true:
rm A01*:
rm A00*: “A00.MXF” could not be opened
rm *: “A00.MXF” could not be opened
ln -sf ../channel.mxf A00.MXF: “A00.MXF” could not be opened
truncate -s 0 A00.MXF: “A00.MXF” could not be opened
truncate -s 150K A00.MXF: Only 1.5 of the 2.5 seconds of sound
truncate -s 150K A00.MXF; truncate -s 300K A00.MXF: Only 1.6 of the 2.5 seconds of sound
)") << outcome.errors;
}

// Where all sounds end early, that is how the film was made.
TEST(ChosenAudio, IsToldToEndEarlyWhenAnotherGoesOn) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        for film in a.mkv b.mp4 c.ts d.mpg e.wmv f.nut; do
            ff -f lavfi -i testsrc2=s=96x64:r=25:d=20 -f lavfi -i sine=d=3 -f lavfi -i sine=d=18 -q 9 -c:v mpeg2video \
                -c:a mp2 -map 0 -map 1 -map 2 $film
            ff -i $film -c copy -map 0 -map -0:a:1 -map 0:a:0 short-$film
        done
        mkdir out; kavel-convert --encoder QT --to out *.* 2>&1 >/dev/null | grep -o 'Only .*”'
        for choice in '--audio 2' '--cut 3-'; do kavel-convert --encoder QT --to out $choice ?.* 2>&1 >/dev/null; done)sh");
    EXPECT_THAT(outcome.output,
                testing::MatchesRegex(
                    "(Only 3\\.0 of the (17\\.9|18\\.[01]|19\\.9|20\\.0) seconds of sound in “.[^\n]*\n){6}"))
        << outcome.errors;
}

// A cover, a trailer and versions for other bit rates aren't.
TEST(SecondCamera, IsToldAsLeftOut) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        for film in a.mp4 b.mkv c.avi d.ts e.nut f.wmv; do ff $V $A -map 0 -map 0 -map 1 -q 9 -c:v mpeg4 $film; done
        ff -i b.mkv -map 0:1 -map 0:2 -c copy g.mkv
        ff -i g.mkv $V -map 0 -map 1 -frames:v:1 1 -c copy -c:v:1 mjpeg h.mkv
        ff -i g.mkv $V -map 0 -map 1 -frames:v:1 1 -c copy -c:v:1 mpeg4 i.mp4
        for film in j.mkv k.avi; do ff -i g.mkv ${V/d=3/d=1} -map 0 -map 1 -c copy -c:v:1 mpeg4 $film; done
        kavel-convert --encoder QT *.* 2>&1 >/dev/null | grep -o '“.*several films')sh");
    EXPECT_EQ(outcome.output,
              "“a.mp4” holds several films\n“b.mkv” holds several films\n"
              "“c.avi” holds several films\n“d.ts” holds several films\n"
              "“e.nut” holds several films\n")
        << outcome.errors;
}

// Whatever the order, the size and the marks of the writer: ffmpeg marks only the first video of films that
// come from a transport stream. Nor does a larger film that can't be read. Recorded screens aren't photos,
// nor are the slides of a talk that shows a short film.
TEST(CoverOrPreview, DoesNotTakeThePlaceOfTheFilm) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        mkdir in out; ff $V $A -q 9 -c:v mpeg4 f.mp4; ff $V $A -c:v mpeg2video f.ts; ff $V -frames 1 -s 90x60 small.jpg
        ff $V -frames 1 -s 400x600 large.jpg; ff $V -s 90x60 -c:v mpeg4 preview.mp4
        for cover in small.jpg large.jpg preview.mp4; do
            for film in mkv avi mp4; do ff -i $cover -i f.mp4 -map 0 -map 1 -c copy in/$cover-1.$film; done
        done
        ff -i f.mp4 -i large.jpg -map 0 -map 1 -c copy in/behind.avi
        ff $V -s 400x300 -c:v libvpx-vp9 -deadline realtime unknown.webm
        ff -i f.mp4 -i unknown.webm -map 0 -map 1 -c copy in/unknown.mkv
        for gop in 1 9; do ff -f lavfi -i testsrc2=s=400x300:r=1:d=3 -g $gop -sc_threshold 1000000000 -c:v mpeg4 slides$gop.mov; done
        ff -i f.mp4 -i slides9.mov -map 0 -map 1 -c copy in/screen.mp4
        ff -f lavfi -i testsrc2=s=400x300:r=1:d=9 -g 1 -c:v mpeg4 talk.mov
        ff -i f.mp4 -i talk.mov -map 0 -map 1 -c copy in/talk.mp4
        for film in mov mp4; do
            ff -i large.jpg -i f.ts -map 0 -map 1 -c copy in/from-ts.$film
            ff -i f.mp4 -i slides1.mov -map 0 -map 1 -c copy in/slides.$film
        done
        for film in in/*; do
            rm -f out/*; kavel-convert --encoder QT --to out $film >log 2>&1
            echo $film $(ffprobe -v error -count_packets -select_streams v:0 -of csv=p=0 \
                -show_entries stream=width,height,nb_read_packets out/*)
        done | grep -v ' 176,144,75$')sh");
    EXPECT_EQ(outcome.output, "in/screen.mp4 400,300,3\nin/talk.mp4 400,300,9\n") << outcome.errors;
}

// Other languages and commentaries aren't, and whoever chooses a track gets that one.
TEST(OtherMicrophones, AreToldAsLeftOutAndNoSilentOneIsConverted) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        S='-f lavfi -i anullsrc=r=48000:cl=mono:d=3'; mkdir -p out CONTENTS/{AUDIO,CLIP,VIDEO}
        record() { ff $V $S $A $S -map 0 -map 1 -map 2 -c:v mpeg2video -c:a pcm_s24le "$@"; }
        record -map 3 a.mxf; record b.mov; record -metadata:s:a:1 language=ger c.mov
        record -metadata:s:a:1 title=Commentary d.mov; record -c:a aac e.mov
        for film in g.mkv h.avi; do ff -i a.mxf -map 0 -c copy $film; done
        ff -i g.mkv -map 0 -c copy -metadata:s:a:1 title=Commentary -metadata:s:a:2 language=ger i.mkv
        ff $V -s 720x576 -pix_fmt yuv420p -c:v dvvideo -f mxf_opatom CONTENTS/VIDEO/F.MXF
        ff $S -f mxf_opatom CONTENTS/AUDIO/F00.MXF; ff $A -f mxf_opatom CONTENTS/AUDIO/F01.MXF
        echo '<P2Main><ClipContent><EssenceList><Video/><Audio/></EssenceList></ClipContent></P2Main>' >CONTENTS/CLIP/F.XML
        for film in ?.* CONTENTS/VIDEO/F.MXF 'a.mxf --audio 1' 'b.mov --audio 2'; do
            result=$(kavel-convert --encoder QT --to out $film 2>errors)
            ffmpeg -i $result -af volumedetect -f null - 2>&1 | grep -q 'max_volume: -91' && sound=silent || sound=heard
            echo "$film, $sound:" $(grep -o 'Of the .* converted' errors)
        done)sh");
    EXPECT_EQ(outcome.output,
              R"(a.mxf, heard: Of the 3 mono sound tracks in “a.mxf” only number 2 was converted
b.mov, heard: Of the 2 mono sound tracks in “b.mov” only number 2 was converted
c.mov, silent:
d.mov, silent:
e.mov, silent:
g.mkv, heard: Of the 3 mono sound tracks in “g.mkv” only number 2 was converted
h.avi, heard: Of the 3 mono sound tracks in “h.avi” only number 2 was converted
i.mkv, silent:
CONTENTS/VIDEO/F.MXF, heard: Of the 2 mono sound tracks in “F.MXF” only number 2 was converted
a.mxf --audio 1, silent:
b.mov --audio 2, heard:
)") << outcome.errors;
}

TEST(HugePictures, TakeFewerThreadsAndShorterQueues) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
ffmpeg -v error -f lavfi -i color=s=8192x8192 -frames:v 1 -pix_fmt gray a.png
ffmpeg -v error -loop 1 -framerate 24 -t 0.5 -i a.png -c copy in.mov
python3 -c "
import resource, subprocess
subprocess.run(['kavel-convert', '--encoder', 'QT', 'in.mov'], check=True)
megabytes = resource.getrusage(resource.RUSAGE_CHILDREN).ru_maxrss >> 10
assert megabytes < 900, megabytes")sh");
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
}

// Who cuts off the credits of an unfinished download still misses what lies before them.
TEST(DamagedSourceWithCuts, LacksAnEndThatIsOnlyPartlyCutAway) {
    const ScratchFolder folder;
    const Outcome run = RunScript(folder, R"sh(
        for film in a.mkv b.flv c.wmv; do ff $V $A -g 5 -q 2 -c:a aac $film; edit $film 'del d[len(d) // 2:]'
            for cuts in '0-0.5 --cut 2.8-' 1- 1-2; do kavel-convert --cut $cuts $film; done; done)sh");
    EXPECT_THAT(run.errors,
                testing::MatchesRegex("([^\n]*: Only (0\\.[89]|1\\.[0-4]) of the 2\\.3 seconds[^\n]*\n"
                                      "[^\n]*: Only 1\\.0 of the 2\\.0 seconds[^\n]*\n){3}"));
}

// Of the FLV film only pictures are missing, and the last one before them is to be shown for six seconds. Of
// the RealMedia film it is the audio, which the demuxer gives as one large packet when more comes.
TEST(DamagedSourceWithCuts, TellsOfAHoleThatBeginsInsideACut) {
    const ScratchFolder folder;
    const Outcome run = RunScript(folder, R"sh(
        ff -f lavfi -i testsrc2=s=96x64:d=16 -f lavfi -i sine=r=48000:d=16 -c:v mpeg2video -c:a pcm_s16le a.nut
        ff -i a.nut -c copy b.mxf
        ff -i a.nut -c:v libx264 -g 25 -bf 1 -b_strategy 0 -sc_threshold 0 -c:a aac c.flv
        ff -i a.nut -q 2 -c:a ac3 d.rm
        edit a.nut "k = bytes.fromhex('4e4be4adeeca4569'); a = len(d) // 3; del d[d.index(k, a):d.index(k, 2 * a)]"
        edit b.mxf "k = bytes.fromhex('060e2b34010201010d01030115'); a = len(d) // 3  # where a picture begins
b = d.index(k, 2 * a); d[a:b] = bytes(b - a)"
        edit c.flv "i = 13
while i < len(d):
    size, time = (int.from_bytes(d[i + at:i + at + 3], 'big') for at in (1, 4))
    if d[i] == 9 and 5080 <= time < 11000: d[i:i + size] = bytes(size)
    i += size + 15"
        edit d.rm "i = d.index(b'DATA') + 18
while i + 12 < len(d):
    _, size, stream, time = struct.unpack_from('>HHHI', d, i)
    if stream == 1 and 5080 <= time < 11000: d[i + 12:i + size] = bytes(size - 12)
    i += max(size, 12)"
        for film in a.nut b.mxf c.flv d.rm; do kavel-convert --cut 1-7 --cut 9- $film; done)sh");
    EXPECT_THAT(run.errors,
                testing::MatchesRegex("([^\n]*: Only (0\\.9|1\\.[01]) of the 3\\.0 seconds[^\n]*\n){4}"));
}

TEST(DamagedSourceWithCuts, LacksWhatIsMissingFromAPartThatIsCutAwayOn) {
    const ScratchFolder folder;
    const Outcome run = RunScript(folder, R"sh(
        V=${V/d=3/d=12} A=${A/d=3/d=12}
        ff $V $A -q 2 -c:a ac3 a.vob 2>log; ff $V -q 2 b.mpg; ff $V $A -muxrate 8M c.ts
        edit a.vob "k = b'\0\0\1\xB3'; a = d.index(k, len(d) // 3) // 2048 * 2048 + 8192
del d[a:d.index(k, 2 * a) // 2048 * 2048]"
        edit b.mpg "k = b'\0\0\1\xB3'; p = b'\0\0\1\0'; a = d.index(p, d.index(p, d.index(k, len(d) // 3)) + 9)
b = d.index(k, 2 * a) // 2048 * 2048; d[a:b] = bytes(b - a)"
        edit c.ts 'p = [p for p in range(0, len(d), 188) if d[p + 1] & 1 and d[p + 2] == 1]; n = len(p) // 3
for a in reversed(p[n:2 * n]): del d[a:a + 188]'
        kavel-convert --encoder QT --cut 0-6.2 --cut 8.6- a.vob
        for film in b.mpg c.ts; do kavel-convert --encoder QT --cut 0-7.2 --cut 7.7- $film; done)sh");
    EXPECT_THAT(run.errors,
                testing::MatchesRegex(
                    "[^\n]*: Only 0\\.[0-6] of the 2\\.4 seconds[^\n]*\n[^\n]*holds no pictures[^\n]*\n"
                    "[^\n]*: Only 0\\.[0-6] of the 0\\.5 seconds[^\n]*\n"));
}
