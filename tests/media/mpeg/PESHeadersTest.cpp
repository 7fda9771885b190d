#include "media/mpeg/PESHeaders.h"
#include "media/mpeg/demuxing/PESReader.h"
#include "support/Tools.h"

#include <algorithm>
#include <set>

namespace {

using Bytes = std::vector<uint8_t>;

}  // namespace

// What the packets hold, put together, is the stream that ffmpeg takes out of them; and it knows each time
// timestamp.
TEST(PESHeaders, AgreeWithFFmpeg) {
    ScratchFolder scratch;
    const std::pair<std::string, int32_t> formats[] = {
        {"mpeg", 0}, {"vob", 2048}, {"vcd -packetsize 2324", 2324}};
    for (const auto& [format, packSize] : formats) {
        SCOPED_TRACE(format);
        const std::string path = scratch / "clip.mpg", stream = scratch / "clip.m2v";
        RunFFmpeg(
            "-f lavfi -i testsrc2=size=352x288 -f lavfi -i sine -t 2 -c:v mpeg1video -bf 2 -b:v 1M -c:a mp2 "
            "-f " +
            format + " " + path);
        RunFFmpeg("-i " + path + " -map 0:v -c copy -f mpeg1video " + stream);
        std::set<std::pair<std::string, std::string>> timestamps;
        for (const ProbeRow& packet : Probe(path, "-select_streams v -show_packets")) {
            if (packet.contains("pts")) timestamps.emplace(packet.at("pts"), packet.at("dts"));
        }

        const Bytes file = ReadWholeFile(path);
        EXPECT_EQ(DetectProgramStreamPackSize(file), packSize);
        Bytes payloads;
        int stamped = 0;
        for (size_t at = FastFindStartCodePrefix(file); at + 6 < file.size();
             at = FastFindStartCodePrefix(file, at)) {
            if (file[at + 3] < 0xBB) {
                at += 4;
                continue;
            }
            const auto packet = std::span(file).subspan(at, 6 + GetBE16(&file[at + 4]));
            at += packet.size();
            if (packet[3] != 0xE0) continue;
            const PESHeader header = ParsePESHeaderBytes(packet);
            ASSERT_GE(header.payloadOffset, 7);
            payloads.insert(payloads.end(), packet.begin() + header.payloadOffset, packet.end());
            if (header.pts == 0) continue;
            ++stamped;
            const int64_t dts = header.dts ? header.dts : header.pts;
            EXPECT_TRUE(timestamps.contains({std::to_string(header.pts), std::to_string(dts)}))
                << header.pts << " " << dts;
        }
        EXPECT_GT(stamped, 5);
        EXPECT_EQ(payloads, ReadWholeFile(stream));
    }
}

TEST(PESHeaders, ExtensionsAndCutOffHeaders) {
    // With PTS and an extension that holds a buffer size and the stream id 0x72.
    const Bytes packet = {0, 0, 1, 0xFD, 0,    20, 0x80, 0x81, 10,   0x21, 0,
                          1, 0, 3, 0x11, 0x40, 0,  0x81, 0x72, 0x0B, 0x77};
    EXPECT_EQ(GetPESExtendedStreamId(packet), 0x72);
    EXPECT_EQ(ParsePESHeaderBytes(packet).payloadOffset, 19);
    EXPECT_EQ(ParsePESHeaderBytes(packet).pts, 1);
    for (size_t length = 0; length < 19; ++length) {
        const Bytes cut(packet.begin(), packet.begin() + ptrdiff_t(length));
        EXPECT_EQ(GetPESExtendedStreamId(cut), -2) << length;
        EXPECT_LT(ParsePESHeaderBytes(cut).payloadOffset, 6) << length;
    }
}

TEST(PESHeaders, ProgramStreamMap) {
    const Bytes bytes = {0,    0,    1, 0xBC, 0,    22, 0x81, 0xFF, 0, 2, 5, 0, 0, 10,
                         0x81, 0xBD, 0, 2,    0x0A, 0,  0x1B, 0xE0, 0, 0, 1, 2, 3, 4};
    ProgramStreamMap map;
    ASSERT_EQ(ParseProgramStreamMap(bytes, map), noErr);
    EXPECT_EQ(map.videoKey, 13);
    ASSERT_EQ(map.streams.size(), 2u);
    EXPECT_EQ(map.streams[0].streamId, 0xBD);
    EXPECT_NE(ParseProgramStreamMap(std::span(bytes).first(20), map), noErr);
}

// In MPEG-1's form the byte that tells the header's length is another, and seems to tell of one that goes on
// in the next packet.
TEST(PESReader, TakesNothingFromBeforeAPacket) {
    Bytes packets(2 * av::kTSPacketSize);
    std::ranges::copy(Bytes{0x47, 0x41, 0, 0x10, 0, 0, 1, 0xC0, 0, 0, 0x0F, 0xFF, 0xFD}, packets.begin());
    std::ranges::copy(Bytes{0x47, 0x01, 0, 0x11}, packets.begin() + av::kTSPacketSize);
    PESReader reader;
    EXPECT_FALSE(reader.Add({packets.data()}));
    EXPECT_FALSE(reader.Add({&packets[av::kTSPacketSize]}));
}
