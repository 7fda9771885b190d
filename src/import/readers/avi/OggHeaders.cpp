#include "import/readers/avi/OggHeaders.h"

#include "core/ByteReader.h"
#include "core/Status.h"
#include "media/bitstream/OggPages.h"

#include <algorithm>

namespace {

bool IsVorbisHeader(std::span<const uint8_t> packet) {
    constexpr std::string_view kName = "vorbis";
    return packet.size() >= 8 && std::ranges::equal(packet.subspan(1, kName.size()), kName);
}

std::vector<uint8_t> MakeCookieFromPages(std::span<const uint8_t> bytes) {
    constexpr size_t kMaxPackets = 16;
    OggPacketReader ogg;
    const std::vector<OggPacketReader::Packet> packets = ogg.Add(bytes);
    PacketList headers;
    uint32_t firstDataPage = 0;
    for (size_t i = 0; i < std::min(packets.size(), kMaxPackets); ++i) {
        if (!IsVorbisHeader(packets[i].bytes)) {
            firstDataPage = packets[i].page;
            break;
        }
        headers.emplace_back(packets[i].bytes);
    }
    return MakeVorbisCookie(headers, ogg.GetSerial(), firstDataPage);
}

// Three packets, each behind its length.
PacketList SplitBehindLengths(std::span<const uint8_t> bytes) {
    PacketList packets;
    ByteReader in(bytes);
    for (int i = 0; i < 3; ++i) {
        packets.push_back(in.Bytes(in.BE16()));
        if (packets.back().empty()) return {};
    }
    return packets;
}

// Three lengths, then the packets.
PacketList SplitBehindTable(std::span<const uint8_t> bytes) {
    PacketList packets;
    ByteReader lengths(bytes), in = lengths.At(12);
    for (int i = 0; i < 3; ++i) {
        packets.push_back(in.Bytes(lengths.LE32()));
        if (packets.back().empty()) return {};
    }
    return packets;
}

}  // namespace

std::optional<uint32_t> GetOggSerial(std::span<const uint8_t> bytes) {
    return IsOggPage(bytes) ? std::optional(ByteReader(bytes).At(14).LE32()) : std::nullopt;
}

std::vector<uint8_t> MakeVorbisCookieOfAnyForm(std::span<const uint8_t> bytes, uint32_t serial) {
    if (bytes.size() < 16) return {};
    if (IsOggPage(bytes)) return MakeCookieFromPages(bytes);
    if (IsOggPage(bytes.subspan(8))) return MakeCookieFromPages(bytes.subspan(8));
    PacketList packets;
    if (bytes[0] == 0) {
        packets = SplitBehindLengths(bytes);
    } else if (bytes[0] == 2) {
        packets = SplitXiphPackets(bytes);
    } else if (bytes[1] == 0 && bytes[2] == 0 && bytes[3] == 0) {
        packets = SplitBehindTable(bytes);
    }
    std::erase_if(packets, [](const auto& packet) { return !IsVorbisHeader(packet); });
    return MakeVorbisCookie(packets, serial);
}
