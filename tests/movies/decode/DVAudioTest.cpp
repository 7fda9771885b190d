#include "core/ByteReader.h"
#include "movies/decode/DVAudio.h"
#include "support/Frames.h"

#include <gmock/gmock.h>

namespace {

std::vector<uint8_t> ReadAll(const std::vector<uint8_t>& file, size_t frameSize) {
    std::vector<uint8_t> audio;
    for (size_t at = 0; at + frameSize <= file.size(); at += frameSize) {
        std::ranges::copy(ReadDVAudio(std::span(file).subspan(at, frameSize)), std::back_inserter(audio));
    }
    return audio;
}

/// Marks the audio as 32 kHz with 12 bits in the AAUX source pack of every sequence that has one.
void MarkAs12Bit(std::vector<uint8_t>& file) {
    for (size_t block = 6 * 80; block + 80 <= file.size(); block += 80) {
        uint8_t* pack = &file[block + 3];
        if (file[block] >> 5 == 3 && pack[0] == 0x50) pack[4] = uint8_t((pack[4] & 0xC0) | 2 << 3 | 1);
    }
}

}  // namespace

TEST(DVAudio, EqualsThatOfFFmpeg) {
    ScratchFolder folder;
    for (auto [system, frameSize] : {std::pair("pal", 144000), {"ntsc", 120000}}) {
        SCOPED_TRACE(system);
        const std::string path = folder / "a.dv";
        RunFFmpeg(
            "-f lavfi -i testsrc2=duration=0.5 -f lavfi -i "
            "sine=440:duration=0.6,aeval='val(0)|random(0)-0.5' "
            "-target " +
            std::string(system) + "-dv " + Quoted(path));
        std::vector<uint8_t> file = ReadWholeFile(path);
        const std::string judge = "-i " + Quoted(path) + " -map 0:a:0 -f s16le";
        EXPECT_TRUE(SameBytes(ReadAll(file, size_t(frameSize)), FFmpegBytes(judge)));

        MarkAs12Bit(file);
        WriteWholeFile(path, file);
        EXPECT_TRUE(SameBytes(ReadAll(file, size_t(frameSize)), FFmpegBytes(judge)));
    }
    EXPECT_TRUE(ReadDVAudio(std::vector<uint8_t>(1000)).empty());
    EXPECT_TRUE(ReadDVAudio(std::vector<uint8_t>(144000)).empty());
}

TEST(DVAudio, KeepsTheRateOfItsTrack) {
    constexpr size_t kFrame = 144000;
    const ScratchFolder folder;
    const std::string path = folder / "a.dv";
    RunFFmpeg(
        "-f lavfi -i testsrc2=d=0.4:s=720x576 -f lavfi -i sine=440:d=0.4 -pix_fmt yuv420p -ac 2 -ar 32000 " +
        Quoted(path));
    std::vector<uint8_t> file = ReadWholeFile(path);
    ASSERT_EQ(file.size(), 10 * kFrame);
    for (size_t block = 0; block < kFrame; block += 80)  // nothing was recorded there
        if (file[block] >> 5 == 3) std::fill_n(&file[block + 3], 77, uint8_t(0xFF));

    platform::CodecParameters track;
    track.sampleRate = 48000;
    const auto adapter = MakeDVAudioAdapter(track);
    std::vector<int16_t> left;
    for (size_t at = 0; at < file.size(); at += kFrame) {
        const auto packets = adapter->Convert(platform::Packet(std::span(file).subspan(at, kFrame)));
        ASSERT_EQ(packets.size(), 1u);
        for (ByteReader in(packets[0].Data()); in.GetLeft() > 0; in.Skip(2))
            left.push_back(int16_t(in.LE16()));
        EXPECT_NEAR(double(left.size()), 1920.0 * double(at / kFrame + 1), 2);
    }
    int rises = 0, largestStep = 0;
    for (size_t i = 1920 + 3; i < left.size(); ++i) {
        rises += left[i - 1] < 0 && left[i] >= 0;
        largestStep = std::max(largestStep, std::abs(left[i] - left[i - 1]));
    }
    EXPECT_NEAR(rises, 440 * 0.36, 1);
    EXPECT_LE(largestStep, 4096 * 2 * 3.1416 * 440 / 48000 + 2) << "the frames join without a click";
}
