// Elementary streams cut into access units, with what ffmpeg makes of them, and their way through the
// dispatcher.
#pragma once

#include "Lib/AV/codecs/CodecInstance.h"
#include "Lib/AV/codecs/CodecRegistry.h"
#include "support/CodedPictures.h"
#include "support/Frames.h"

#include <cmath>
#include <utility>

namespace av {

using Bytes = std::vector<uint8_t>;

struct TestPicture {
    int32_t width = 0, height = 0;
    CodecFieldOrder fields;
    int64_t input = kUnknownInput;
    Bytes pixels;  // without padding
};

/// The packets of a file that holds nothing else, as ffprobe cuts them.
inline std::vector<Bytes> ReadPackets(const std::string& path) {
    const Bytes stream = ReadWholeFile(path);
    std::vector<Bytes> packets;
    for (auto next = stream.begin(); const ProbeRow& packet : Probe(path, "-show_entries packet=size")) {
        const auto first = std::exchange(next, next + std::stoi(packet.at("size")));
        packets.emplace_back(first, next);
    }
    return packets;
}

struct CodedClip {
    std::vector<Bytes> units;
    std::vector<TestPicture> pictures;  // in display order, planar 4:2:0

    /// Of 4:2:2 pictures every other chroma row counts.
    CodedClip& AppendFile(const std::string& path) {
        const Bytes raw = FFmpegBytes("-i " + Quoted(path) + " -fps_mode passthrough -f rawvideo");
        for (auto next = raw.begin(); const ProbeRow& frame : ProbeCodedPictures(path)) {
            const auto number = [&](const char* key) { return std::stoi(frame.at(key)); };
            TestPicture& picture = pictures.emplace_back();
            picture = {number("width"),
                       number("height"),
                       {number("interlaced_frame"), number("top_field_first"), number("repeat_pict")},
                       std::ssize(units) + number("packet"),
                       {next, next + number("width") * number("height")}};
            next += std::ssize(picture.pixels);
            const int rowStep = frame.at("pix_fmt") == "yuv422p" ? picture.width : picture.width / 2;
            for (int row = 0; row < picture.height; ++row, next += rowStep)
                picture.pixels.insert(picture.pixels.end(), next, next + picture.width / 2);
        }
        for (Bytes& unit : ReadPackets(path)) units.push_back(std::move(unit));
        return *this;
    }
    CodedClip& Append(const std::string& coding, const std::string& size = "176x144", int frames = 20) {
        const ScratchFolder folder;
        RunFFmpeg("-f lavfi -i testsrc2=size=" + size + " -frames:v " + std::to_string(frames) +
                  " -threads 1 " + coding + " " + Quoted(folder / "clip"));
        return AppendFile(folder / "clip");
    }
};

inline const std::string kMPEG2 = "-c:v mpeg2video -q:v 4 -bf 2 -g 6 -f mpeg2video";
inline const std::string kH264 = "-c:v libx264 -x264-params bframes=3:b-adapt=0:keyint=10:scenecut=0 -f h264";

inline double GetPSNR(const Bytes& a, const Bytes& b) {
    if (a.size() != b.size()) return 0;
    double squares = 0;
    for (size_t i = 0; i < a.size(); ++i) squares += (a[i] - b[i]) * (a[i] - b[i]);
    return 10 * std::log10(255.0 * 255 * double(a.size()) / squares);
}
inline constexpr double kExact = INFINITY;

inline void ChooseBackEnd(CodecBackEndID id, bool usesHelper) {
    GetH264DecoderID();
    SetUseDecoderHelperProcesses(usesHelper);
    for (const auto set : {SetMPEG2DecoderID, SetH264DecoderID, SetVC1DecoderID}) set(id);
}

/// Asks for planar pictures.
class TestDecoder {
public:
    explicit TestDecoder(OSType kind, int32_t width = 0, int32_t height = 0) {
        EXPECT_EQ(
            CodecInstanceOpen(
                codec,
                {.codecKind = kind, .pictureFormat = kPicturePlanar420, .width = width, .height = height}),
            noErr);
    }

    /// True when a picture was added.
    bool Feed(std::span<const uint8_t> input) {
        CodecPicturePlanes planes;
        const int32_t result = CodecInstanceProcessFrame(codec, input, &planes);
        if (result == 0) return false;
        EXPECT_EQ(result, kCodecPlanarResult);
        const CodecDescription& context = *CodecInstanceGetContext(codec);
        TestPicture& picture = pictures.emplace_back(context.width, context.height, context.fields,
                                                     CodecInstanceGetPictureInput(codec));
        const auto copy = [&](const uint8_t* plane, ptrdiff_t rowBytes, int shift) {
            for (int row = 0; row < (context.height + shift) >> shift; ++row, plane += rowBytes)
                picture.pixels.insert(picture.pixels.end(), plane,
                                      plane + ((context.width + shift) >> shift));
        };
        copy(planes.y, planes.yRowBytes, 0);
        copy(planes.cb, planes.cbRowBytes, 1);
        copy(planes.cr, planes.crRowBytes, 1);
        return true;
    }
    void FeedAndDrain(std::span<const Bytes> units) {
        for (const Bytes& unit : units) Feed(unit);
        for (int rest = 100; rest > 0 && Feed({}); --rest) continue;
    }

    CodecInstance codec;
    std::vector<TestPicture> pictures;
};

inline void ExpectSamePictures(std::span<const TestPicture> ours, std::span<const TestPicture> theirs,
                               double psnr) {
    ASSERT_EQ(ours.size(), theirs.size());
    ASSERT_FALSE(ours.empty());
    for (size_t i = 0; i < ours.size(); ++i) {
        ASSERT_EQ(ours[i].width, theirs[i].width) << "picture " << i;
        ASSERT_GE(GetPSNR(ours[i].pixels, theirs[i].pixels), psnr) << "picture " << i;
    }
}

}  // namespace av
