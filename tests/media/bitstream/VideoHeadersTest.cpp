// ffprobe judges what the video headers say: about the stream, and about each picture in coding order.
#include "media/bitstream/DVHeaders.h"
#include "media/bitstream/H264Headers.h"
#include "media/bitstream/MPEG2VideoHeaders.h"
#include "media/bitstream/MPEG4VideoHeaders.h"
#include "support/CodedPictures.h"
#include "support/FieldVideo.h"
#include "support/Tools.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <tuple>

namespace {

struct StreamProperties {
    std::string stream;  // "320x240 pixel 1.00 rate 25.000 color 1 1 1"
    std::string
        pictures;  // "Ipt0 Ppt0 …": type, interlaced or progressive, top or bottom field first, extra fields

    void AddPicture(char type, bool interlaced, bool topFirst, int extraFields = 0) {
        pictures +=
            {type, interlaced ? 'i' : 'p', interlaced && !topFirst ? 'b' : 't', char('0' + extraFields), ' '};
    }
};

std::string StreamText(int width, int height, double pixelRatio, double frameRate, int primaries,
                       int transfer, int matrix) {
    char text[200];
    snprintf(text, sizeof text, "%dx%d pixel %.2f rate %.3f colour %d %d %d", width, height, pixelRatio,
             frameRate, primaries, transfer, matrix);
    return text;
}

int ColorNumber(const std::string& name) {
    static const std::map<std::string, int> numbers = {{"bt709", 1}, {"bt470bg", 5}, {"smpte170m", 6}};
    const auto found = numbers.find(name);
    return found == numbers.end() ? 2 : found->second;  // 2 is "unspecified"
}

double Quotient(const std::string& text, double ifNone) {
    double above = 0, below = 0;
    return sscanf(text.c_str(), "%lf%*c%lf", &above, &below) == 2 && above > 0 && below > 0 ? above / below
                                                                                            : ifNone;
}

StreamProperties ProbeProperties(const std::string& path) {
    StreamProperties properties;
    const ProbeRow stream = Probe(path, "-show_streams").at(0);
    properties.stream =
        StreamText(std::stoi(stream.at("width")), std::stoi(stream.at("height")),
                   1 / Quotient(stream.at("sample_aspect_ratio"), 1), ProbeFrameRate(path),
                   ColorNumber(stream.at("color_primaries")), ColorNumber(stream.at("color_transfer")),
                   ColorNumber(stream.at("color_space")));
    std::vector<ProbeRow> frames = ProbeCodedPictures(path);
    std::ranges::sort(frames, {}, [](const ProbeRow& row) { return std::stoi(row.at("packet")); });
    for (const ProbeRow& frame : frames) {
        properties.AddPicture(frame.at("pict_type")[0], frame.at("interlaced_frame") == "1",
                              frame.at("top_field_first") == "1", std::stoi(frame.at("repeat_pict")));
    }
    return properties;
}

/// Calls the visitor with the code of every unit and a reader behind it; it answers whether the unit parsed.
template <class Visitor>
void ForEachStartCode(const std::vector<uint8_t>& bytes, Visitor visit) {
    for (size_t start = FastFindStartCodePrefix(bytes); start + 4 < bytes.size();
         start = FastFindStartCodePrefix(bytes, start + 3)) {
        CBitStream in(bytes);
        in.SetBytePosition(int64_t(start) + 4);
        EXPECT_TRUE(visit(bytes[start + 3], in)) << "at " << start;
    }
}

StreamProperties ReadMPEG2(const std::vector<uint8_t>& bytes) {
    StreamProperties properties;
    MPEG2SequenceInfo info;
    bool secondField = false;
    const auto add = [&](bool isField, int extraFields) {
        if (isField) secondField = !secondField;
        if (isField && !secondField) return;
        properties.AddPicture("?IPB"[info.picture_coding_type], !info.progressive_frame,
                              isField ? info.picture_structure == 1 : info.top_field_first, extraFields);
    };
    ForEachStartCode(bytes, [&](uint8_t code, CBitStream& in) {
        if (code == 0xB3) return ParseMPEG2SequenceHeader(in, info);
        if (code == 0x00) {
            const bool parsed = ParseMPEG2PictureHeader(in, info);
            if (!info.isMPEG2) properties.AddPicture("?IPB"[info.picture_coding_type], false, true);
            return parsed;
        }
        if (code == 0xB5 && ParseMPEG2Extension(in, info) == 8) {
            const int extra = !info.repeat_first_field     ? 0
                              : !info.progressive_sequence ? 1
                              : info.top_field_first       ? 4
                                                           : 2;
            add(info.picture_structure != 3, extra);
        }
        return true;
    });
    properties.stream =
        StreamText(info.width, info.height, GetMPEG2PixelAspect(info), GetMPEG2FrameRate(info),
                   info.colour_description ? info.colour_primaries : 2,
                   info.colour_description ? info.transfer_characteristics : 2,
                   info.colour_description ? info.matrix_coefficients : 2);
    return properties;
}

StreamProperties ReadMPEG4(const std::vector<uint8_t>& bytes) {
    StreamProperties properties;
    MPEG4StreamInfo info;
    ForEachStartCode(bytes, [&](uint8_t code, CBitStream& in) {
        if (code == 0xB5) return ParseMPEG4VisualObject(in, info);
        if (code == 0x20) return ParseMPEG4VOL(in, info);
        if (code == 0xB3) return ParseMPEG4GOVHeader(in, info);
        if (code != 0xB6) return true;
        if (!ParseMPEG4VOPHeader(in, info)) return false;
        ComputeMPEG4VOPTiming(info);
        EXPECT_GT(info.frameDuration, 0);
        properties.AddPicture("IPBS"[info.vop_coding_type], info.interlaced, info.top_field_first);
        return true;
    });
    properties.stream =
        StreamText(info.width, info.height, info.pixelRatio, 90000 / info.sequenceFrameDuration,
                   info.colour_description ? info.colour_primaries : 2,
                   info.colour_description ? info.transfer_characteristics : 2,
                   info.colour_description ? info.matrix_coefficients : 2);
    return properties;
}

StreamProperties ReadH264(const std::vector<uint8_t>& bytes) {
    StreamProperties properties;
    H264StreamInfo info;
    ForEachStartCode(bytes, [&](uint8_t header, CBitStream& in) {
        const size_t begin = in.GetBytePosition();
        const std::span<const uint8_t> unit(bytes.data() + begin,
                                            FastFindStartCodePrefix(bytes, begin) - begin);
        const int type = header & 0x1F;
        if (type == 7) return ParseH264SPS(unit, info);
        if (type == 8) return ParseH264PPS(unit, info);
        if (type == 6) return ParseH264SEI(unit, info);
        if (type != 1 && type != 5) return true;
        if (!ParseH264SliceHeader(unit, header, info)) return false;
        if (!info.isFirstSlice || info.isSecondField) return true;
        if (info.flags & H264StreamInfo::kPictureTiming) {
            properties.AddPicture("PBIPI"[info.slice.slice_type],
                                  info.pic_struct >= 1 && info.pic_struct <= 4,
                                  info.pic_struct != 4 && info.pic_struct != 2);
        } else {
            properties.AddPicture("PBIPI"[info.slice.slice_type], info.slice.field_pic_flag,
                                  !info.slice.bottom_field_flag);
        }
        return true;
    });
    const H264SequenceParameterSet& sps = info.sps;
    properties.stream =
        StreamText(info.width, info.height, info.pixelRatio, 90000 / info.sequenceFrameDuration,
                   sps.colour_primaries, sps.transfer_characteristics, sps.matrix_coefficients);
    return properties;
}

/// Calls the visitor behind the first slice of each picture.
template <class Visitor>
void ForEachH264Picture(const std::vector<uint8_t>& bytes, Visitor visit) {
    H264StreamInfo info;
    NALUnitWalker units(bytes);
    while (const auto unit = units.Next()) {
        info.isFirstSlice = false;
        ParseH264AccessUnit({unit->data() - 3, unit->size() + 3}, info);  // with its start code
        if (info.isFirstSlice) visit(info);
    }
}

struct Case {
    std::string extension, size, rate, coding;
    StreamProperties (*read)(const std::vector<uint8_t>& bytes);
};

const std::string kColor709 = " -vf setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709";
const std::string kColor601 =
    " -vf setparams=color_primaries=smpte170m:color_trc=smpte170m:colorspace=smpte170m";

const Case kCases[] = {
    {"m1v", "352x288", "25", "-c:v mpeg1video -bf 2 -aspect 4:3", ReadMPEG2},
    {"m1v", "352x240", "30000/1001", "-c:v mpeg1video", ReadMPEG2},
    {"m2v", "720x576", "25",
     "-c:v mpeg2video -bf 2 -flags +ilme+ildct -aspect 4:3" + kColor601 + ":field_mode=tff", ReadMPEG2},
    {"m2v", "720x480", "30000/1001", "-c:v mpeg2video -flags +ilme+ildct -vf setfield=bff -aspect 16:9",
     ReadMPEG2},
    {"m2v", "1440x1080", "24000/1001", "-c:v mpeg2video -aspect 16:9" + kColor709, ReadMPEG2},
    {"m2v", "4224x64", "50", "-c:v mpeg2video -b:v 5M", ReadMPEG2},
    {"m2v", "1280x720", "60", "-c:v mpeg2video", ReadMPEG2},
    {"m4v", "322x242", "25", "-c:v mpeg4 -f m4v -bf 2", ReadMPEG4},
    {"m4v", "720x576", "25", "-c:v mpeg4 -f m4v -flags +ilme+ildct -vf setsar=16/11,setfield=tff", ReadMPEG4},
    {"m4v", "640x480", "30000/1001", "-c:v mpeg4 -f m4v -bf 1 -vf setsar=11/13 -g 7", ReadMPEG4},
    {"264", "1920x1080", "24000/1001", "-c:v libx264 -preset ultrafast -bf 3" + kColor709, ReadH264},
    {"264", "318x242", "50", "-c:v libx264 -preset fast -slices 4 -vf setsar=64/45", ReadH264},
    {"264", "720x576", "25",
     "-c:v libx264 -preset fast -flags +ilme+ildct -x264-params bff=1 -aspect 16:9" + kColor601, ReadH264},
    {"264", "323x243", "60000/1001",
     "-c:v libx264 -preset fast -pix_fmt yuv444p -x264-params nal-hrd=vbr:vbv-maxrate=900:vbv-bufsize=900",
     ReadH264},
    {"264", "322x240", "30", "-c:v libx264 -preset fast -pix_fmt yuv422p10 -x264-params cqm=jvt", ReadH264},
    {"264", "320x240", "25", "-c:v libx264 -profile:v baseline -g 1", ReadH264},
};

}  // namespace

TEST(VideoHeaders, AgreeWithFFprobe) {
    ScratchFolder scratch;
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.coding + " " + test.size);
        const std::string path = scratch / ("clip." + test.extension);
        RunFFmpeg("-f lavfi -i testsrc2=size=" + test.size + ":rate=" + test.rate + " -frames:v 20 " +
                  test.coding + " " + path);
        const StreamProperties expected = ProbeProperties(path), seen = test.read(ReadWholeFile(path));
        EXPECT_EQ(seen.stream, expected.stream);
        EXPECT_EQ(seen.pictures, expected.pictures);
    }
}

TEST(VideoHeaders, MPEG2PixelShapeBelongsToTheDisplaySize) {
    const std::tuple<int, int, int, int, int, double> cases[] = {
        {1920, 1088, 3, 1920, 1080, 1.0},
        {720, 576, 2, 0, 0, 0.9375},
        {720, 576, 2, 540, 576, 0.703125},  // the middle of a 16:9 picture, for 4:3 screens
        {720, 576, 3, 540, 576, 0.703125},  // a display size that can't be right
    };
    for (const auto& [width, height, aspect, displayWidth, displayHeight, expected] : cases) {
        MPEG2SequenceInfo info;
        info.isMPEG2 = true;
        info.width = width;
        info.height = height;
        info.aspect_ratio_information = aspect;
        info.display_horizontal_size = displayWidth;
        info.display_vertical_size = displayHeight;
        EXPECT_DOUBLE_EQ(GetMPEG2PixelAspect(info), expected);
    }
}

TEST(VideoHeaders, MPEG1HasPixelShapesOfItsOwn) {
    const std::tuple<int, int, int, double> cases[] = {
        {352, 288, 1, 1},      {352, 288, 2, 11 / 16.},  // what encoders take for 16:9
        {640, 480, 4, 3 / 4.}, {352, 288, 8, 11 / 12.}, {352, 240, 12, 11 / 10.},
        {640, 352, 8, 0.9157}, {352, 240, 2, 11 / 10.},  // the code of MPEG-2 for 4:3
    };
    for (const auto& [width, height, aspect, expected] : cases) {
        MPEG2SequenceInfo info;
        info.width = width;
        info.height = height;
        info.aspect_ratio_information = aspect;
        EXPECT_DOUBLE_EQ(GetMPEG2PixelAspect(info), expected) << width << " " << aspect;
    }
}

TEST(VideoHeaders, MPEG4VisualObjectTellsColors) {
    ScratchFolder scratch;
    const std::string path = scratch / "clip.m4v";
    RunFFmpeg("-f lavfi -i testsrc2=size=320x240 -frames:v 10 -c:v mpeg4 -f m4v " + path);
    const BitWriter header =
        BitWriter().Bits(5, 1).Bits(1, 1).Bits(3, 2).Bits(2, 1).Bits(8, 1).Bits(8, 6).Bits(8, 5).Bits(5, 15);
    // In place of ffmpeg's own, which tells nothing.
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    constexpr uint8_t kStart[] = {0, 0, 1, 0xB5};
    const auto own = std::ranges::search(bytes, kStart).end();
    const auto next = std::search(own, bytes.end(), kStart, kStart + 3);
    bytes.insert(bytes.erase(own, next), header.GetBytes().begin(), header.GetBytes().end());
    WriteWholeFile(path, bytes);
    EXPECT_EQ(ReadMPEG4(bytes).stream, ProbeProperties(path).stream);
    EXPECT_TRUE(ReadMPEG4(bytes).stream.ends_with("colour 1 6 5"));
}

TEST(VideoHeaders, PulldownFlags) {
    ScratchFolder scratch;
    const std::string path = scratch / "clip.m2v";
    RunCommand(
        "ffmpeg -v error -f lavfi -i testsrc2=size=720x480:rate=24000/1001 -frames:v 20 -pix_fmt yuv420p "
        "-f yuv4mpegpipe - | mpeg2enc -v 0 -f 3 -b 4000 -p -F 1 -o " +
        path);
    const std::string pictures = ReadMPEG2(ReadWholeFile(path)).pictures;
    EXPECT_NE(pictures.find('1'), std::string::npos);
    EXPECT_EQ(pictures, ProbeProperties(path).pictures);
}

TEST(VideoHeaders, TwoFieldPicturesAreOneFrame) {
    ScratchFolder scratch;
    for (const bool topFirst : {true, false}) {
        const std::string mpeg2 = scratch / "fields.m2v", h264 = scratch / "fields.264";
        WriteWholeFile(mpeg2, field_video::MakeMPEG2(5, topFirst));
        WriteWholeFile(h264, field_video::MakeH264(5, topFirst));
        EXPECT_EQ(ReadMPEG2(ReadWholeFile(mpeg2)).pictures, ProbeProperties(mpeg2).pictures);
        EXPECT_EQ(ReadH264(ReadWholeFile(h264)).pictures, ProbeProperties(h264).pictures);
        EXPECT_EQ(ReadH264(field_video::MakeH264(5, topFirst, true)).pictures,
                  ReadH264(ReadWholeFile(h264)).pictures);
    }
}

/// Recordings may begin between the fields of a frame. The one that is there has the number of the key frame
/// behind it.
TEST(VideoHeaders, AFieldWhoseOtherOneIsMissingTakesNoKeyPicture) {
    std::vector<uint8_t> stream = field_video::MakeH264(1, true);
    constexpr struct {
        uint8_t nalHeader;
        uint32_t type;
        bool isBottom;
    } kFields[] = {{0x01, 6, true}, {0x61, 7, false}, {0x61, 7, true}};
    for (const auto& [nalHeader, type, isBottom] : kFields) {
        BitWriter slice;
        slice.UE(0).UE(type).UE(0).Bits(4, 1).Bits(1, 1).Bits(1, isBottom).Bits(4, 2).Bits(8, 0);
        field_video::AppendH264Macroblock(slice);
        AppendUnit(stream, nalHeader, slice);
    }
    EXPECT_EQ(ReadH264(stream).pictures, "Iit0 Bib0 Iit0 ");
}

TEST(VideoHeaders, H264PictureOrderIsTheOneOnScreen) {
    ScratchFolder scratch;
    const std::string path = scratch / "clip.264";
    for (const std::string coding :
         {"-bf 4 -b_strategy 0 -x264-params b-pyramid=normal:keyint=17", "-bf 0 -g 9",
          "-bf 3 -flags +ilme+ildct -x264-params keyint=20:open-gop=1", "by hand"}) {
        SCOPED_TRACE(coding);
        if (coding == "by hand") {
            WriteWholeFile(path, field_video::MakeH264OrderedByFrameNumber(20));
        } else {
            RunFFmpeg("-f lavfi -i testsrc2=size=64x64 -frames:v 50 -c:v libx264 " + coding + " " + path);
        }
        int keyFrames = 0;
        std::vector<std::array<int, 3>> pictures;  // key frames before it, order count, place in the stream
        ForEachH264Picture(ReadWholeFile(path), [&](const H264StreamInfo& info) {
            keyFrames += info.slice.IsIDR();
            pictures.push_back({keyFrames, info.pictureOrderCount, int(pictures.size())});
        });
        std::ranges::sort(pictures);
        std::vector<int> seen, expected;
        for (const auto& picture : pictures) seen.push_back(picture[2]);
        for (const ProbeRow& frame : ProbeCodedPictures(path))
            expected.push_back(std::stoi(frame.at("packet")));
        EXPECT_EQ(seen, expected);
    }
}

TEST(VideoHeaders, H264RepeatsFollowThePictureTiming) {
    ScratchFolder scratch;
    const std::string path = scratch / "clip.264";
    RunFFmpeg("-f lavfi -i testsrc2=size=64x64 -frames:v 8 -c:v libx264 -bf 0 -x264-params pic-struct=1 " +
              path);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    // Messages of one byte: pic_struct, no timestamps, stuffing. Movie as it goes on discs, then doubled,
    // tripled.
    const uint8_t timings[] = {0x51, 0x32, 0x61, 0x42, 0x72, 0x81, 0x04, 0x04};
    size_t next = 0;
    const uint8_t message[] = {0, 0, 1, 6, 1, 1};
    for (auto at = bytes.begin(); next < std::size(timings); at += 6) {
        at = std::search(at, bytes.end(), std::begin(message), std::end(message));
        ASSERT_NE(at, bytes.end());
        at[6] = timings[next++];
    }
    WriteWholeFile(path, bytes);

    std::string seen, expected;
    ForEachH264Picture(bytes, [&](const H264StreamInfo& info) {
        seen += std::to_string(int(2 * info.frameDuration / info.sequenceFrameDuration - 2)) + " ";
    });
    for (const ProbeRow& frame : Probe(path, "-show_frames")) {
        if (frame.contains("repeat_pict")) expected += frame.at("repeat_pict") + " ";
    }
    EXPECT_EQ(seen, expected);
    EXPECT_EQ(seen, "1 0 1 0 2 4 0 0 ");
}

TEST(VideoHeaders, DVFramesAreKnownByTheirBlocks) {
    ScratchFolder folder;
    for (const char* kind : {"-s 720x576 -pix_fmt yuv420p", "-s 720x480 -pix_fmt yuv411p -r 30000/1001",
                             "-s 720x576 -pix_fmt yuv422p", "-s 1440x1080 -pix_fmt yuv422p"}) {
        SCOPED_TRACE(kind);
        auto frame = ReadWholeFile(
            MakeClip(folder / "frame.dv", std::string("-an -c:v dvvideo -frames:v 1 -f rawvideo ") + kind));
        ASSERT_GE(frame.size(), 120'000u);
        EXPECT_TRUE(IsDVFrame(frame));
        for (const uint8_t byte : {0x00, 0xFF}) {
            std::ranges::fill(frame, byte);
            EXPECT_FALSE(IsDVFrame(frame));
        }
    }
}
