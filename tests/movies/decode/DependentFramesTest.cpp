// E-AC-3 with more than six channels: the further ones come in frames of their own, behind those that they
// belong to.
#include "core/ByteWriter.h"
#include "movies/TimeScale.h"
#include "movies/decode/FrameReader.h"
#include "support/BitWriter.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<uint8_t>;

/// Noise in two rear channels, by exponents alone. Their bits are the only ones that no free encoder writes.
Bytes MakeDependentFrame(unsigned blocks, bool isBroken) {
    constexpr unsigned kWords = 40, kRearChannels = 0x0200, kChannels = 2, kGroups = 24, kSameAgain = 62;
    BitWriter frame;
    frame.Bits(16, 0x0B77).Bits(2, 1).Bits(3, 0).Bits(11, kWords - 1);
    frame.Bits(2, 0).Bits(2, blocks == 6 ? 3 : blocks - 1).Bits(3, kChannels).Bits(1, 0);
    frame.Bits(5, 16).Bits(5, 31).Bits(1, 0).Bits(1, 1).Bits(16, kRearChannels).Bits(3, 0);
    if (blocks == 6) frame.Bits(2, 2);
    frame.Bits(10, 0).Bits(blocks, 0);
    frame.Bits(4, 5).Bits(4 * (blocks - 1), 0);  // exponents in the first block only
    frame.Bits(10, 0).Bits(blocks > 1, 0);
    for (unsigned block = 0; block < blocks; ++block) {
        frame.Bits(block == 0 ? 6 : 3, 0);
        if (block > 0) continue;
        frame.Bits(12, 0);
        for (unsigned channel = 0; channel < kChannels; ++channel) {
            frame.Bits(4, 4);
            for (unsigned group = 0; group < kGroups; ++group) frame.Bits(7, isBroken ? 127 : kSameAgain);
            frame.Bits(2, 0);
        }
    }
    Bytes bytes = frame.GetBytes();
    bytes.resize(2 * kWords);
    return bytes;
}

void AppendPacket(ByteWriter& stream, uint32_t time, const Bytes& frames) {
    stream.BE32(0x1BA).Bytes(Bytes{0x44, 0, 4, 0, 4, 1, 1, 0x89, 0xC3, 0xF8});
    stream.BE32(0x1BD).BE16(uint32_t(frames.size() + 12)).U8(0x84).U8(0x80).U8(5);
    stream.U8(0x21 | time >> 29).BE16(time >> 14 | 1).BE16(time << 1 | 1);
    stream.U8(0xC0).U8(1).BE16(1).Bytes(frames);
}

struct Heard {
    double seconds = 0;
    int channels = 0;  // most of them
};

Heard Hear(const std::string& path) {
    const auto reader = FrameReader::Open(MPEGSource{TFSSpec(path), 0, {}, nullptr}, {.video = -1});
    Heard heard;
    while (const std::optional<ReaderItem> item = reader->Read()) {
        heard.seconds += double(item->duration) / kReaderTimeScale;
        heard.channels = std::max(heard.channels, item->audioFrame.channels);
    }
    return heard;
}

}  // namespace

TEST(DependentFrames, NeverCostTheSoundThatTheyBelongTo) {
    const ScratchFolder folder;
    RunFFmpeg("-f lavfi -i sine=d=4:r=48000 -ac 6 -c:a eac3 " + (folder / "main.eac3"));
    std::vector<Bytes> frames;
    const Bytes all = ReadWholeFile(folder / "main.eac3");
    for (size_t at = 0, size = 0; at < all.size(); at += size) {
        size = ((all[at + 2] & 7u) << 8 | all[at + 3]) * 2 + 2;
        frames.emplace_back(all.begin() + ptrdiff_t(at), all.begin() + ptrdiff_t(at + size));
    }
    const struct {
        const char* name;
        unsigned blocks;
        bool hasOwnPacket, isBroken;
        int channels;
    } kCases[] = {{"in the same packet", 6, false, false, 8},
                  {"in packets of their own", 6, true, false, 8},
                  {"of fewer blocks", 3, false, false, 6},
                  {"of fewer blocks, in packets of their own", 2, true, false, 6},
                  {"that can't be decoded", 6, false, true, 6}};
    for (const auto& c : kCases) {
        const Bytes further = MakeDependentFrame(c.blocks, c.isBroken);
        ByteWriter stream;
        for (size_t i = 0; i < frames.size(); ++i) {
            const auto time = uint32_t(90'000 + i * 2880);
            const bool isJoint = i == frames.size() / 2;  // the second part begins with one
            if (isJoint) AppendPacket(stream, time, further);
            Bytes packet = frames[i];
            for (unsigned blocks = 0; blocks < 6 && !c.hasOwnPacket; blocks += c.blocks)
                packet.insert(packet.end(), further.begin(), further.end());
            AppendPacket(stream, time, packet);
            for (unsigned blocks = 0; blocks < 6 && c.hasOwnPacket; blocks += c.blocks)
                AppendPacket(stream, time, further);
        }
        WriteWholeFile(folder / "film.mpg", {stream.Get().begin(), stream.Get().end()});
        const Heard heard = Hear(folder / "film.mpg");
        EXPECT_NEAR(heard.seconds, double(frames.size()) * 0.032, 0.01) << c.name;
        EXPECT_EQ(heard.channels, c.channels) << c.name;
    }
}
