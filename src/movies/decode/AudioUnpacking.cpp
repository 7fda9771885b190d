#include "movies/decode/AudioUnpacking.h"

#include "core/ByteReader.h"
#include "core/ByteWriter.h"

#include <algorithm>

using platform::Packet;

Packet RestoreWavPackBlocks(const Packet& sample) {
    constexpr uint32_t kFirstAndLast = 0x1800, kVersion = 0x410, kRestOfHeader = 24;
    ByteReader in(sample.Data());
    const uint32_t blockSamples = in.LE32();
    ByteWriter out;
    while (in.GetLeft() > 0) {
        const uint32_t flags = in.LE32(), crc = in.LE32();
        const auto data = (flags & kFirstAndLast) == kFirstAndLast ? in.Rest() : in.Bytes(in.LE32());
        if (!in.IsGood()) break;
        out.Text("wvpk").LE32(uint32_t(data.size()) + kRestOfHeader).LE16(kVersion);
        out.Zeros(10);  // track and index numbers, total_samples, block_index
        out.LE32(blockSamples).LE32(flags).LE32(crc).Bytes(data);
    }
    return sample.WithBytes(out.Get());
}

Packet PadTrueAudioFrame(const Packet& sample, const platform::CodecParameters& codec) {
    // A frame lasts a little more than a second, and silence takes less than four bits a sample.
    const size_t zeros =
        size_t(std::min(codec.sampleRate, 768'000)) * size_t(std::min(codec.channels, 16)) / 2;
    return sample.WithBytes(ByteWriter().Bytes(sample.Data()).Zeros(zeros).Get());
}

std::vector<Packet> VorbisUnpacker::Convert(const Packet& sample) {
    constexpr size_t kMaxPrefix = 8;
    const std::span<const uint8_t> bytes = sample.Data();
    hasPages_ |= IsOggPage(bytes) || IsOggPage(bytes.subspan(std::min(kMaxPrefix, bytes.size())));
    if (!hasPages_) return {sample};
    if (!pages_.AwaitsMore()) pageStart_ = sample;
    std::vector<Packet> packets;
    for (const OggPacketReader::Packet& packet : pages_.Add(bytes)) {
        if (packet.bytes.empty() || packet.bytes[0] & 1) continue;  // the decoder has the headers
        packets.push_back(pageStart_.WithBytes(packet.bytes));
    }
    if (!packets.empty()) pageStart_ = sample;
    return packets;
}
