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
const std::string kPlayList =
    R"(printf '#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n%s\n#EXT-X-ENDLIST\n' )";
constexpr const char* kAboutAThird = "Only (0\\.[5-9]|1\\.[0-4]) of the 3\\.[01] seconds";

std::string CutOff(const std::string& coding, const std::string& file) {
    return "ff $V $A " + coding + " " + file + "; edit " + file + " 'del d[len(d) // 3:]'";
}
std::string Zeroed(const std::string& coding, const std::string& file, const std::string& end = "len(d)") {
    return "ff $V $A " + coding + " " + file + "; edit " + file + " 'a = len(d) // 3; b = " + end +
           "; d[a:b] = bytes(b - a)'";
}
/// The audio's samples are said to lie at that address.
std::string Referring(const std::string& address) {
    return "ff $V $A -c:a pcm_u8 in.mov; edit in.mov \"u = b'" + address + R"sh(\0'
at = d.rindex(b'dref') + 12
d[at:at + 12] = struct.pack('>I4sI', 12 + len(u), b'url ', 0) + u
for name in b'dref', b'dinf', b'minf', b'mdia', b'trak', b'moov':
    p = d.rindex(name, 0, at) - 4
    struct.pack_into('>I', d, p, struct.unpack_from('>I', d, p)[0] + len(u))")sh";
}

const Case kCases[] = {
    {"ReferenceToAPrivateFile", "seq 99999 >diary; " + Referring("file://$PWD/diary"), 1,
     "from another file"},
    {"ReferenceToAFileWithAnEndingOfPictures",
     "seq 99999 | head -c 64000 >keys.bin; " + Referring("keys.bin"), 1, "from another file"},
    {"ReferenceToAFilmElsewhere",
     "mkdir x; ff $V x/own.mov; ln -s x/own.mov link.mov; " + Referring("link.mov"), 1, "from another file"},
    {"ReferenceToAFilmBeside", "ff $V $A -c:a pcm_u8 data.mov; " + Referring("file://$PWD/data.mov"), 0, ""},
    {"PlayList", "ff $V own.ts; " + kPlayList + "$PWD/own.ts >in.mkv", 1, "is not a film"},
    {"PlayListOfAPipe", "mkfifo own.ts; " + kPlayList + "$PWD/own.ts >in.mkv", 1, "is not a film"},
    {"ConcatList", R"(ff $V own.avi; printf 'ffconcat version 1.0\nfile own.avi\n' >in.mp4)", 1,
     "is not a film"},

    {"CutMP4", CutOff("-movflags faststart", "in.mp4"), 0, kAboutAThird},
    {"CutMatroska", CutOff("-c:a aac", "in.mkv"), 0, kAboutAThird},
    {"CutAVI", CutOff("-c:v mjpeg -q 2", "in.avi"), 0, kAboutAThird},
    {"CutFLV", CutOff("-q 2 -c:a aac", "in.flv"), 0, kAboutAThird},
    {"CutASF", CutOff("-q 2", "in.wmv"), 0, "Only [01]\\.. of the 3"},
    {"CutMXF", CutOff("-c:v mpeg2video", "in.mxf"), 0, kAboutAThird},
    {"ZeroedMP4", Zeroed("-movflags faststart", "in.mp4"), 0, kAboutAThird},
    {"ZeroedMatroska", Zeroed("-c:a aac", "in.mkv"), 0, kAboutAThird},
    {"ZeroedAVI", Zeroed("-c:v mjpeg -q 2", "in.avi"), 0, kAboutAThird},
    {"ZeroedTransportStream", Zeroed("-q 2", "in.ts"), 0, "Only [01]\\.. of the [23]"},
    {"HoleInMOV", Zeroed("-c:v mpeg2video -q 2", "in.mov", "2 * a"), 0, "Only [12]\\.. of the 3"},
    {"HoleInFLV", Zeroed("-q 2 -c:a aac", "in.flv", "2 * a"), 0, "Only [12]\\.. of the 3"},
    {"HoleInTransportStream", Zeroed("-q 2", "in.ts", "2 * a"), 0, "Only [12]\\.. of the [23]"},
    {"TouchingStartCodes",
     "touch in.m2v; edit in.m2v \"d += bytes.fromhex('000001B303004013FFFFE018000001000001B3')\"", 1,
     "is not a film"},
    {"NoFrameDecodes",
     kMP4 + R"sh(edit in.mp4 "d[d.index(b'avcC') + 12:d.index(b'avcC') + 40] = bytes(28)")sh", 1,
     "holds no pictures|no decoder"},
    {"NoAudioDecodes", "ff $V $A -c:a ac3 -bsf:a noise=1 in.mkv", 0, "no decoder for some of the sound"},

    {"HEVCInTransportStream", "ff $V $A -t 0.2 -c:v libx265 -x265-params log-level=none in.ts", 1,
     "pictures of .* \\(HEVC\\)"},
    {"OpusInMatroska", "ff $V $A -c:a libopus in.mkv", 1, "sound of .* \\(Opus\\)"},
    {"OpusAsSecondAudio",
     "ff $V $A -map 0 -map 1 -map 1 -c:a:0 aac -c:a:1 libopus -metadata:s:a:1 language=eng in.mkv", 0,
     "\\(Opus\\)"},
    {"G711InFLV", "ff $V $A -c:a pcm_mulaw -ar 8000 in.flv", 0, "without that sound"},
    {"EncryptedFragments",
     "K=$(printf %032d 7); ff $V -movflags frag_keyframe+empty_moov -encryption_scheme cenc-aes-ctr "
     "-encryption_key $K -encryption_kid $K in.mp4",
     1, "is protected"},

    {"MillionsOfSamples",
     kMP4 + R"sh(edit in.mp4 "struct.pack_into('>II', d, d.index(b'stsz') + 8, 1, 16000000)")sh", 1,
     "is not a film"},
    {"GigahertzAudio",
     "ff $V $A -c:a libvorbis in.avi; "
     R"sh(edit in.avi "struct.pack_into('<I', d, d.index(b'\1vorbis') + 12, 1744838464)")sh",
     0, "some of the sound"},
    {"EditOf49Days",
     kMP4 + R"sh(edit in.mp4 "struct.pack_into('>I', d, d.index(b'elst') + 12, 0xFFFFFFF0)")sh", 0, ""},
};

class DamagedSource : public testing::TestWithParam<Case> {};

}  // namespace

TEST_P(DamagedSource, IsToldAndCostsLittle) {
    const ScratchFolder folder;
    const Case& row = GetParam();
    const Outcome outcome =
        RunScript(folder, row.recipe + "\nmkdir out; kavel-convert --encoder QT --to out in.*");
    EXPECT_EQ(outcome.status, row.status) << outcome.errors;
    EXPECT_THAT(outcome.errors, testing::ContainsRegex(*row.sentence ? row.sentence : "^$"));
    if (row.status == 0)
        EXPECT_LT(std::filesystem::file_size(folder / "out/in.mp4"), 400'000u);
    else
        EXPECT_TRUE(std::filesystem::is_empty(folder / "out"));
}

INSTANTIATE_TEST_SUITE_P(, DamagedSource, testing::ValuesIn(kCases), kRowName);
