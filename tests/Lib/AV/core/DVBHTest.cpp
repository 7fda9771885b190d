#include "Lib/AV/core/dvbh/AVMoviePacketSourceDVBH.h"
#include "support/DVBHWriter.h"

#include <random>

namespace av {
namespace {

using Bytes = std::vector<uint8_t>;

class Recording : public DVBHWriter, public AVMovieDataSource, public AVInputOwner {
public:
    using DVBHWriter::DVBHWriter;

    struct Stream {
        Bytes bytes;
        std::vector<int64_t> times;
        int discontinuities = 0;
    };
    std::map<int32_t, Stream> Play() {
        std::map<int32_t, Stream> streams;
        AVMoviePacketBuffer buffer;
        AVReadRequest request = {.length = 20 * kTSPacketSize};
        for (size_t step; (step = source.ReadPackets(request, buffer)) > 0;
             request.position += int64_t(step)) {
            for (const AVFeedPacket& packet : buffer.packets) {
                Stream& stream = streams[packet.kind];
                stream.bytes.insert(stream.bytes.end(), packet.payload.begin(), packet.payload.end());
                if (stream.times.empty() || stream.times.back() != packet.pts)
                    stream.times.push_back(packet.pts);
                stream.discontinuities += (packet.flags & AVFeedPacket::kDiscontinuity) != 0;
            }
        }
        return streams;
    }

    AVMoviePacketSourceDVBH source{{.player = this, .dataSource = this}};
    AVContainerKind container = kContainerDVBH;

private:
    size_t Read(int64_t position, std::span<uint8_t> buffer) override {
        const auto rest = GetBytes().subspan(size_t(position));
        return size_t(
            std::ranges::copy(rest.first(std::min(rest.size(), buffer.size())), buffer.begin()).out -
            buffer.begin());
    }
    int64_t GetEnd() override { return int64_t(GetBytes().size()); }
    bool IsTransportStream() const override { return true; }
    AVPublicInterface& GetPublicInterface() override { throw std::logic_error("not needed"); }
    void SetContainerKind(AVContainerKind kind) override { container = kind; }
};

class DVBH : public testing::Test {
protected:
    std::vector<std::string> Hashes(const Bytes& stream, const std::string& name) {
        WriteWholeFile(folder / name, stream);
        return FrameHashes(folder / name, "-fps_mode passthrough");
    }
    const ScratchFolder folder;
    Recording recording;
};

TEST_F(DVBH, GivesBackWhatFFmpegPutIntoRTP) {
    const std::string video = MakeClip(folder / "video.ts", "-an -c:v libx264 -bf 0 -g 10", 1);
    RunFFmpeg("-f lavfi -i anoisesrc=d=1:r=24000:seed=1 -ac 2 -c:a aac -b:a 96k " +
              Quoted(folder / "audio.m4a"));
    const std::vector<Bytes> audio = Packetize(folder / "audio.m4a", 97, "-rtpflags latm");
    for (const Bytes& packet : Packetize(video, 96)) {
        recording.AddUDP(5001, packet);
        recording.AddUDP(5003, packet);         // another service
        recording.AddUDP(5001, packet, false);  // damaged
    }
    for (const Bytes& packet : audio) recording.AddUDP(5002, packet);

    auto streams = recording.Play();
    const Recording::Stream &h264 = streams[AVRTPOutput::kH264], &adts = streams[AVRTPOutput::kADTS];
    EXPECT_EQ(Hashes(h264.bytes, "out.h264"), FrameHashes(video, ""));
    ASSERT_EQ(h264.times.size(), 25u);
    EXPECT_EQ(uint32_t(h264.times[24] - h264.times[0]), 24u * 3600);
    EXPECT_EQ(h264.discontinuities + adts.discontinuities, 0);
    RunFFmpeg("-i " + Quoted(folder / "audio.m4a") + " -c copy " + Quoted(folder / "audio.aac"));
    EXPECT_EQ(Hashes(adts.bytes, "out.aac"), FrameHashes(folder / "audio.aac", ""));
    EXPECT_EQ(adts.times.at(2) - h264.times.back(), 2 * 1024 * 90000 / 24000);
    EXPECT_EQ(recording.source.GetPIDInterface().GetStream(kSlotAudio).key, kStreamADTS);
    EXPECT_EQ(recording.container, kContainerDVBH);
}

TEST_F(DVBH, ReadsH263AndTellsLostPackets) {
    const std::string video = MakeClip(folder / "video.3gp", "-an -c:v h263 -q:v 3", 1, "176x144");
    const std::vector<Bytes> packets = Packetize(video, 96);
    for (const Bytes& packet : packets) recording.AddUDP(5000, packet);
    EXPECT_EQ(Hashes(recording.Play()[AVRTPOutput::kH263].bytes, "out.h263"), FrameHashes(video, ""));

    Recording lossy;
    for (size_t i = 0; i < packets.size(); ++i) lossy.AddUDP(5000, packets[i], i != 12);
    EXPECT_EQ(lossy.Play()[AVRTPOutput::kH263].discontinuities, 1);
}

TEST_F(DVBH, SuppliesParameterSetsAndFramesAudioUnits) {
    uint32_t number = 0;
    const auto add = [&](uint32_t payloadType, const Bytes& payload) {
        ++number;
        recording.AddUDP(uint16_t(payloadType), ByteWriter()
                                                    .U8(0x80)
                                                    .U8(payloadType)
                                                    .BE16(number)
                                                    .BE32(1000 * number)
                                                    .BE32(1)
                                                    .Bytes(payload)
                                                    .Take());
    };
    add(96, {0x65, 0x88, 0x80});
    add(96, {0x65, 0x88, 0x80});
    add(97, ByteWriter().BE16(32).BE16(186 << 3).BE16(5 << 3).Zeros(191).Take());
    add(97, ByteWriter().U8(0xF0).U8(0xC4).U8(0x04).Zeros(60 + 17).Take());
    auto streams = recording.Play();
    const Bytes& h264 = streams[AVRTPOutput::kH264].bytes;
    EXPECT_EQ(Bytes(h264.begin(), h264.begin() + 12),
              (Bytes{0, 0, 0, 1, 0x65, 0x88, 0x80, 0, 0, 0, 1, 0x67}));
    EXPECT_EQ(streams[AVRTPOutput::kADTS].times, (std::vector<int64_t>{2000, 4090}));  // 44.1 kHz
    EXPECT_EQ(streams[AVRTPOutput::kADTS].bytes.size(), 191u + 14);
    EXPECT_EQ(streams[AVRTPOutput::kAMR].bytes,
              ByteWriter().Text("AMRW\x44").Zeros(60).Text("AMRW\x04").Zeros(17).Take());
}

TEST_F(DVBH, HandsOtherRecordingsOverAndSurvivesDamage) {
    Recording ordinary(kStreamMPEGVideo);
    EXPECT_TRUE(ordinary.Play().empty());
    EXPECT_EQ(ordinary.container, kContainerRecording);

    std::mt19937 random(5);
    for (int round = 0; round < 20000; ++round) {
        Bytes bytes(1 + random() % 60);
        for (uint8_t& byte : bytes) byte = uint8_t(random() % 3 ? random() % 30 : random());
        bytes[0] = std::array<uint8_t, 5>{0x45, 0x60, 0x80, 0x90, 0xA1}[size_t(round % 5)];
        if (bytes.size() > 9) bytes[1] = uint8_t(96 + random() % 2), bytes[6] = bytes[9] = 17;
        round % 5 < 2 ? recording.AddDatagram(bytes) : recording.AddUDP(5000, bytes);
    }
    EXPECT_FALSE(recording.Play().empty());
}

}  // namespace
}  // namespace av
