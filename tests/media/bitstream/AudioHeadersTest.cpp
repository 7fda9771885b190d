// The frame headers of every kind of audio that ffmpeg writes, against the frames that it counts.
#include "media/bitstream/AACHeaders.h"
#include "media/bitstream/DRAHeaders.h"
#include "media/bitstream/DTSHeaders.h"
#include "media/bitstream/LPCMHeaders.h"
#include "media/bitstream/MLPHeaders.h"
#include "media/bitstream/MPEGAudioHeaders.h"
#include "support/BitWriter.h"
#include "support/Tools.h"

#include <algorithm>
#include <cmath>
#include <functional>

namespace {

using ByteSpan = std::span<const uint8_t>;

struct Frame {
    int length = 0, samples = 0, sampleRate = 0, channels = 0;
    bool operator==(const Frame&) const = default;
    friend void PrintTo(const Frame& f, std::ostream* out) {
        *out << f.length << " bytes, " << f.samples << " samples, " << f.sampleRate << " Hz, " << f.channels
             << " channels";
    }
};
using Parser = std::function<Frame(ByteSpan)>;

/// For the parsers that answer a status.
template <class Info, class State, class Parse>
Parser WithState(Parse parse, int32_t Info::*length) {
    return [=, state = State()](ByteSpan bytes) mutable {
        Info info;
        EXPECT_EQ(parse(bytes, info, state), noErr);
        return Frame{info.*length, info.samplesPerFrame, info.sampleRate, info.channels};
    };
}

template <class Parse>
Parser FromReader(Parse parse) {
    return [=](ByteSpan bytes) {
        const MPEGAudioHeaderInfo info = parse(CBitStream(bytes));
        EXPECT_TRUE(info);
        EXPECT_EQ(info.duration, int64_t(info.samplesPerFrame) * 90000 / std::max(info.sampleRate, 1));
        return Frame{info.frameLength, info.samplesPerFrame, info.sampleRate, info.channels};
    };
}

struct AudioCase {
    std::string codec;
    int sampleRate, channels;
    std::string extension;  // "data" for LPCM, which has no file format of its own
    Parser parse;
};

/// What ffmpeg says of each frame (in its framecrc format).
std::vector<Frame> ReadFrameList(const std::string& text, const AudioCase& test) {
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
    const auto parse = [](ByteSpan bytes, DTSFrameInfo& info, DTSSubstreamLBRInfo& lbr) {
        return ParseDTSFrameHeader(bytes, info, true, lbr);
    };
    return WithState<DTSFrameInfo, DTSSubstreamLBRInfo>(parse, &DTSFrameInfo::frameSize);
}
Parser ADTS() {
    const auto parse = [](ByteSpan bytes, AACFrameInfo& info, int) {
        return ParseADTSFrameInfo(bytes, info);
    };
    return WithState<AACFrameInfo, int>(parse, &AACFrameInfo::frameLength);
}
Parser LOAS() {
    return WithState<AACFrameInfo, LATMState>(ParseLOASFrameInfo, &AACFrameInfo::frameLength);
}

}  // namespace

TEST(AudioHeaders, AgreeWithFFmpegFrameByFrame) {
    const AudioCase cases[] = {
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
    for (const AudioCase& test : cases) {
        SCOPED_TRACE(test.codec + " " + test.extension);
        const bool isRaw = test.extension == "data";
        const std::string path = scratch / ("sound." + test.extension);
        const std::string coding = " -map 0:a -ar " + std::to_string(test.sampleRate) + " -ac " +
                                   std::to_string(test.channels) + " -c:a " + test.codec + " ";
        std::string list = RunCommand("ffmpeg -v error -y -f lavfi -i anoisesrc=d=0.51:a=0.1:seed=1" +
                                      coding + (isRaw ? "-f data " : "") + path + coding + "-f framecrc -");
        if (!isRaw) list = RunCommand("ffmpeg -v error -i " + path + " -c copy -f framecrc -");
        const std::vector<Frame> expected = ReadFrameList(list, test);
        ASSERT_GT(expected.size(), 4u);

        const std::vector<uint8_t> file = ReadWholeFile(path);
        ByteSpan rest = file;
        for (const Frame& frame : expected) {
            // Only the payload's length tells the length of a DVD frame.
            const Frame seen = test.parse(test.codec == "pcm_dvd" ? rest.first(size_t(frame.length)) : rest);
            ASSERT_EQ(seen, frame) << "at " << file.size() - rest.size();
            rest = rest.subspan(size_t(frame.length));
        }
    }
}

TEST(AudioHeaders, SearchesPassFalseSyncWords) {
    ScratchFolder scratch;
    for (const std::string extension : {"mp2", "ac3", "eac3"}) {
        SCOPED_TRACE(extension);
        const std::string path = scratch / ("sound." + extension);
        RunFFmpeg("-f lavfi -i sine=sample_rate=48000 -t 0.3 -b:a 192k " + path);
        std::vector<uint8_t> bytes = ReadWholeFile(path);
        // What looks like headers, then the end of a frame.
        std::vector<uint8_t> before = {0xFF, 0xFD, 0x84, 0x04, 0x0B, 0x77, 0, 0,
                                       0x14, 0x40, 0x43, 0,    1,    2,    3};
        bytes.insert(bytes.begin(), before.begin(), before.end());
        const MPEGAudioHeaderInfo found = extension == "mp2" ? ParseMPEGAudioHeader(CBitStream(bytes), true)
                                                             : ParseAC3Header(CBitStream(bytes), true);
        EXPECT_TRUE(found);
        EXPECT_EQ(found.headerOffset, int32_t(before.size()));
    }
}

TEST(AudioHeaders, AC3WithDependentFrames) {
    // 5.1 channels in an AC-3 frame, and a frame behind it that adds a pair at the back: 7.1 as on Blu-ray
    // discs.
    const BitWriter core = BitWriter()
                               .Bits(16, 0x0B77)
                               .Bits(16, 0)
                               .Bits(2, 0)
                               .Bits(6, 28)
                               .Bits(5, 8)
                               .Bits(3, 0)
                               .Bits(8, 0b111'0000'1);
    const BitWriter more = BitWriter()
                               .Bits(16, 0x0B77)
                               .Bits(2, 1)
                               .Bits(3, 0)
                               .Bits(11, 127)
                               .Bits(4, 3)
                               .Bits(4, 0b1100)
                               .Bits(5, 16)
                               .Bits(6, 0)
                               .Bits(1, 1)
                               .Bits(16, 0x1A00);
    std::vector<uint8_t> bytes(1536 + 256);
    std::ranges::copy(core.GetBytes(), bytes.begin());
    std::ranges::copy(more.GetBytes(), bytes.begin() + 1536);
    const AC3HeaderInfo header = ParseAC3Header(CBitStream(bytes), false);
    EXPECT_EQ(header.frameLength, 1792);
    EXPECT_EQ(header.codec, FourCC("ec-3"));
    EXPECT_EQ(header.channels, 8);
    EXPECT_EQ(header.duration, 2880);
    EXPECT_FALSE(ParseAC3Header(CBitStream(ByteSpan(bytes).subspan(1536)), false)) << "no frame of its own";

    for (size_t i = 0; i < 1536; i += 2) std::swap(bytes[i], bytes[i + 1]);
    EXPECT_EQ(ParseAC3Header(CBitStream(ByteSpan(bytes).first(1536)), false).bitRate, 384)
        << "each pair swapped";
}

TEST(AudioHeaders, ADTSThatIsRefused) {
    const uint8_t good[] = {0xFF, 0xF1, 0x4C, 0x80, 0x01, 0x9F, 0xFC, 0};
    AACFrameInfo info;
    EXPECT_EQ(ParseADTSFrameInfo(good, info), noErr);
    EXPECT_EQ(ParseADTSFrameInfo(std::span(good).first(6), info), kErrBadParameter);
    const std::pair<size_t, uint8_t> changes[] = {{1, 0xF3}, {2, 0x74}, {6, 0xFD}, {1, 0xF0}};
    for (const auto& [place, value] :
         changes) {  // a layer, a reserved rate, two blocks, too short for its CRC
        uint8_t bad[8];
        std::copy(std::begin(good), std::end(good), bad);
        bad[place] = value;
        EXPECT_EQ(ParseADTSFrameInfo(bad, info), kErrNoUsableStream) << place;
        EXPECT_EQ(info.channels, 0);
    }
}

TEST(AudioHeaders, LOASWithoutItsConfigurationIsRefused) {
    ScratchFolder scratch;
    const std::string path = scratch / "sound.latm";
    RunFFmpeg("-f lavfi -i sine=sample_rate=48000 -t 0.5 -c:a aac " + path);
    const std::vector<uint8_t> bytes = ReadWholeFile(path);
    AACFrameInfo info;
    LATMState state;
    int repeated = 0;
    for (ByteSpan rest = bytes; rest.size() > 4; rest = rest.subspan(size_t(info.frameLength))) {
        const bool useSameStreamMux = rest[3] & 0x80;
        repeated += useSameStreamMux;
        LATMState fresh;
        const bool readsAlone = ParseLOASFrameInfo(rest, info, fresh) == noErr;
        EXPECT_EQ(readsAlone, !useSameStreamMux);
        ASSERT_EQ(ParseLOASFrameInfo(rest, info, state), noErr);
        ASSERT_EQ(state.errors, 0u);
    }
    EXPECT_GT(repeated, 0);
}

TEST(AudioHeaders, DTSExpressNeedsItsInitialisation) {
    // A substream of 512 bytes with a header of 32: 5.1 channels at 48 kHz, 49,152 bit/s.
    std::vector<uint8_t> frame(512);
    const BitWriter start = BitWriter().Bits(32, 0x64582025).Bits(11, 0).Bits(8, 31).Bits(16, 511);
    const uint8_t asset[] = {0x0A, 0x80, 0x19, 0x21, 2, 12, 0x0F, 0, 0, 8, 2, 0, 0x00, 0xC0, 0, 0};
    std::ranges::copy(start.GetBytes(), frame.begin());
    std::ranges::copy(asset, frame.begin() + 32);
    std::vector<uint8_t> later = frame;
    later[36] = 1;

    DTSFrameInfo info;
    DTSSubstreamLBRInfo lbr;
    EXPECT_EQ(ParseDTSFrameHeader(later, info, false, lbr), kErrNoUsableStream);
    for (const auto& bytes : {frame, later}) {
        ASSERT_EQ(ParseDTSFrameHeader(bytes, info, false, lbr), noErr);
        EXPECT_EQ(info.variant, FourCC("LBR "));
        EXPECT_EQ(info.frameSize, 512);
        EXPECT_EQ(info.channels, 6);
        EXPECT_EQ(info.sampleRate, 48000);
        EXPECT_EQ(info.samplesPerFrame, 4096);
        EXPECT_EQ(info.bitRate, 49152);
        EXPECT_EQ(info.arrangement, 9);
    }
    EXPECT_EQ(ParseDTSFrameHeader(std::span(frame).first(40), info, false, lbr), kErrNeedMoreBytes);

    // Behind a core frame a substream belongs to it.
    std::vector<uint8_t> both = BitWriter()
                                    .Bits(32, 0x7FFE8001)
                                    .Bits(7, 0)
                                    .Bits(7, 15)
                                    .Bits(14, 1023)
                                    .Bits(6, 9)
                                    .Bits(4, 13)
                                    .Bits(5, 15)
                                    .Bits(10, 0)
                                    .Bits(2, 1)
                                    .Bits(9, 0)
                                    .GetBytes();
    both.resize(1024);
    both.insert(both.end(), frame.begin(), frame.end());
    EXPECT_EQ(ParseDTSFrameHeader(both, info, false, lbr), noErr);
    EXPECT_EQ(info.frameSize, 1024);
    EXPECT_EQ(ParseDTSFrameHeader(both, info, true, lbr), noErr);
    EXPECT_EQ(info.frameSize, 1024 + 512);
}

TEST(AudioHeaders, DRA) {
    const auto header = [](uint32_t extended, uint32_t blocksCode) {
        return BitWriter()
            .Bits(16, 0x7FFF)
            .Bits(1, extended)
            .Bits(10, 256)
            .Bits(2, blocksCode)
            .Bits(4, 8)
            .Bits(3, 4)
            .Bits(1, 1)
            .Bits(11, 0)
            .GetBytes();
    };
    DRAFrameInfo info;
    ASSERT_EQ(ParseDRAFrameHeader(header(0, 3), info), noErr);
    EXPECT_EQ(info.channels, 6);
    EXPECT_EQ(info.sampleRate, 48000);
    EXPECT_EQ(info.frameLength, 1024);
    EXPECT_EQ(info.bitRate, 384000);
    EXPECT_EQ(ParseDRAFrameHeader(header(1, 3), info), kErrNoUsableStream);
    EXPECT_EQ(ParseDRAFrameHeader(header(0, 2), info), kErrNoUsableStream);
}

TEST(AudioHeaders, MLPWaitsForAMajorSync) {
    ScratchFolder scratch;
    const std::string path = scratch / "sound.thd";
    RunFFmpeg("-f lavfi -i sine=sample_rate=48000 -t 0.5 -ac 2 -c:a truehd -strict -2 " + path);
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    MLPFrameInfo info;
    MLPSyncState state;
    bytes[12] ^= 1;  // the first block's checksum no longer matches
    int refused = 0;
    for (size_t at = 0; at + 32 < bytes.size(); at += size_t(GetBE16(&bytes[at]) & 0xFFF) * 2) {
        const OSStatus status = ParseMLPFrameInfo(std::span(bytes).subspan(at), info, state);
        if (status != noErr) {
            EXPECT_EQ(status, kErrNoUsableStream);
            EXPECT_EQ(state.syncWord, 0u) << "only before the first good block";
            ++refused;
        }
    }
    EXPECT_GT(refused, 1);
    EXPECT_NE(state.syncWord, 0u);
}
