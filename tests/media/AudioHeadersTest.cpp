// The frame headers of every kind of sound that ffmpeg writes, against the frames that it counts.
#include "media/AACHeaders.h"
#include "media/DRAHeaders.h"
#include "media/DTSHeaders.h"
#include "media/MLPHeaders.h"
#include "media/MPEGAudioHeaders.h"
#include "support/Tools.h"

#include <cmath>
#include <functional>

namespace {

using Bytes = std::span<const uint8_t>;

struct Frame {
    int length = 0, samples = 0, sampleRate = 0, channels = 0;
    bool operator==(const Frame&) const = default;
    friend void PrintTo(const Frame& f, std::ostream* out) {
        *out << f.length << " bytes, " << f.samples << " samples, " << f.sampleRate << " Hz, " << f.channels
             << " channels";
    }
};
using Parser = std::function<Frame(Bytes)>;

/// For the parsers that answer a status.
template <class Info, class State, class Parse>
Parser WithState(Parse parse, int32_t Info::*length) {
    return [=, state = State()](Bytes bytes) mutable {
        Info info;
        EXPECT_EQ(parse(bytes, info, state), noErr);
        return Frame{info.*length, info.samplesPerFrame, info.sampleRate, info.channels};
    };
}

template <class Parse>
Parser FromReader(Parse parse) {
    return [=](Bytes bytes) {
        const MPEGAudioHeaderInfo info = parse(CBitStream(bytes));
        EXPECT_TRUE(info);
        EXPECT_EQ(info.duration, int64_t(info.samplesPerFrame) * 90000 / std::max(info.sampleRate, 1));
        return Frame{info.frameLength, info.samplesPerFrame, info.sampleRate, info.channels};
    };
}

struct Case {
    std::string codec;
    int sampleRate, channels;
    std::string extension;  // "data" for LPCM, which has no file format of its own
    Parser parse;
};

/// What ffmpeg says of each frame (in its framecrc format).
std::vector<Frame> ReadFrameList(const std::string& text, const Case& test) {
    std::istringstream lines(text);
    std::vector<Frame> frames;
    double numerator = 1, denominator = 1;
    for (std::string line; std::getline(lines, line);) {
        long long dts = 0, pts = 0, duration = 0;
        int size = 0;
        sscanf(line.c_str(), "#tb 0: %lf/%lf", &numerator, &denominator);
        if (sscanf(line.c_str(), "0, %lld, %lld, %lld, %d", &dts, &pts, &duration, &size) != 4) continue;
        const long samples = std::lround(double(duration) * numerator / denominator * test.sampleRate);
        frames.push_back({size, int(samples), test.sampleRate, test.channels});
    }
    return frames;
}

Parser MPEGAudio() {
    return FromReader([](const CBitStream& in) { return ParseMPEGAudioHeader(in, false); });
}
Parser AC3() {
    return FromReader([](const CBitStream& in) { return ParseAC3Header(in, false); });
}
Parser MLP() {
    return WithState<MLPFrameInfo, MLPSyncState>(ParseMLPFrameInfo, &MLPFrameInfo::frameLength);
}
Parser DTS() {
    const auto parse = [](Bytes bytes, DTSFrameInfo& info, DTSSubstreamLBRInfo& lbr) {
        return ParseDTSFrameHeader(bytes, info, true, lbr);
    };
    return WithState<DTSFrameInfo, DTSSubstreamLBRInfo>(parse, &DTSFrameInfo::frameSize);
}
Parser ADTS() {
    const auto parse = [](Bytes bytes, AACFrameInfo& info, int) { return ParseADTSFrameInfo(bytes, info); };
    return WithState<AACFrameInfo, int>(parse, &AACFrameInfo::frameLength);
}
Parser LOAS() {
    return WithState<AACFrameInfo, LATMState>(ParseLOASFrameInfo, &AACFrameInfo::frameLength);
}

}  // namespace

TEST(AudioHeaders, AgreeWithFFmpegFrameByFrame) {
    const Case cases[] = {
        {"mp2 -b:a 224k", 48000, 2, "mp2", MPEGAudio()},
        {"mp2 -b:a 64k", 22050, 1, "mp2", MPEGAudio()},
        {"libmp3lame -b:a 128k -write_xing 0 -id3v2_version 0", 44100, 2, "mp3", MPEGAudio()},
        {"libmp3lame -write_xing 0 -id3v2_version 0", 11025, 1, "mp3", MPEGAudio()},
        {"ac3 -b:a 448k", 48000, 6, "ac3", AC3()},
        {"ac3 -b:a 192k", 44100, 2, "ac3", AC3()},
        {"eac3 -b:a 256k", 48000, 6, "eac3", AC3()},
        {"eac3", 32000, 1, "eac3", AC3()},
        {"aac", 48000, 6, "aac", ADTS()},
        {"aac", 22050, 1, "aac", ADTS()},
        {"aac", 44100, 2, "latm", LOAS()},
        {"aac", 48000, 8, "latm", LOAS()},
        {"dca -strict -2", 48000, 6, "dts", DTS()},
        {"dca -strict -2", 44100, 2, "dts", DTS()},
        {"mlp -strict -2", 96000, 2, "mlp", MLP()},
        {"truehd -strict -2", 48000, 6, "thd", MLP()},
        {"pcm_dvd", 48000, 2, "data", FromReader(ParseLPCMHeaderPCMD)},
        {"pcm_bluray", 48000, 1, "data", FromReader(ParseLPCMHeaderPCMV)},
        {"pcm_bluray", 96000, 6, "data", FromReader(ParseLPCMHeaderPCMV)},
        {"s302m -strict -2", 48000, 4, "data", FromReader(ParseLPCMHeaderPCMS)},
    };
    ScratchFolder scratch;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.codec + " " + test.extension);
        const bool isRaw = test.extension == "data";
        const std::string path = scratch / ("sound." + test.extension);
        const std::string coding = " -map 0:a -ar " + std::to_string(test.sampleRate) + " -ac " +
                                   std::to_string(test.channels) + " -c:a " + test.codec + " ";
        std::string list = RunCommand("ffmpeg -v error -y -f lavfi -i anoisesrc=d=0.5:a=0.1" + coding +
                                      (isRaw ? "-f data " : "") + path + coding + "-f framecrc -");
        if (!isRaw) list = RunCommand("ffmpeg -v error -i " + path + " -c copy -f framecrc -");
        const std::vector<Frame> expected = ReadFrameList(list, test);
        ASSERT_GT(expected.size(), 4u);

        const std::vector<uint8_t> file = ReadWholeFile(path);
        Bytes rest = file;
        for (const Frame& frame : expected) {
            // Only the payload's length tells the length of a DVD frame.
            const Frame seen = test.parse(test.codec == "pcm_dvd" ? rest.first(size_t(frame.length)) : rest);
            ASSERT_EQ(seen, frame) << "at " << file.size() - rest.size();
            rest = rest.subspan(size_t(frame.length));
        }
    }
}
