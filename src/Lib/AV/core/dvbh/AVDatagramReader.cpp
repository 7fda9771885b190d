/*
 * Unwraps a section in layers: the section header, then IPv4 or IPv6, then UDP, each layer
 * narrowing a span and giving nothing when a check fails. IPv4 payloads are copied into
 * fragments_, even those in one piece, and the result points there; an IPv6 result points into the
 * section itself. Fragments must therefore come to the same reader, in order.
 */
#include "Lib/AV/core/dvbh/AVDatagramReader.h"

#include "core/ByteReader.h"

namespace av {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint8_t kProtocolUDP = 17;

/// RFC 1071: bytes that hold their own checksum add up to 0xFFFF.
uint32_t AddWords(Bytes bytes, uint32_t sum = 0) {
    // Even offsets are high bytes, so an odd last byte counts as if a zero followed. Carries are
    // folded back in: 0x1FFFE becomes 0xFFFF. A sum can be carried on from another range if that
    // one had an even length.
    for (size_t i = 0; i < bytes.size(); ++i) sum += i % 2 ? bytes[i] : uint32_t(bytes[i]) << 8;
    while (sum > 0xFFFF) sum = (sum & 0xFFFF) + (sum >> 16);
    return sum;
}

std::optional<AVUDPPacket> ReadUDP(Bytes addresses, Bytes packet) {
    constexpr size_t kHeaderSize = 8;
    ByteReader in(packet);
    in.Skip(2);  // source port
    const uint16_t port = in.BE16(), length = in.BE16(), checksum = in.BE16();
    if (length <= kHeaderSize || length > packet.size()) return {};
    packet = packet.first(length);
    // The checksum also covers the IP addresses, the protocol number and the length; 0 means that
    // the sender gave none.
    if (checksum != 0 && AddWords(packet, AddWords(addresses, kProtocolUDP + length)) != 0xFFFF) return {};
    return AVUDPPacket{port, packet.subspan(kHeaderSize)};
}

std::optional<AVUDPPacket> ReadIPv6(Bytes datagram) {
    ByteReader in(datagram);
    in.Skip(4);  // version, traffic class, flow label
    const uint16_t length = in.BE16();
    if (in.U8() != kProtocolUDP) return {};
    in.Skip(1);  // hop limit
    const Bytes addresses = in.Bytes(32);
    return ReadUDP(addresses, in.Bytes(length));
}

}  // namespace

std::optional<AVUDPPacket> AVDatagramReader::Read(Bytes section) {
    constexpr uint8_t kDatagramSection = 0x3E, kScrambledOrLLCSNAP = 0x32;
    constexpr size_t kHeaderSize = 12, kCRCSize = 4;
    // The size check comes first: it makes section[5] readable and leaves at least one datagram
    // byte for the version test.
    if (section.size() <= kHeaderSize + kCRCSize || section[0] != kDatagramSection ||
        section[5] & kScrambledOrLLCSNAP)
        return {};
    const Bytes datagram = section.subspan(kHeaderSize, section.size() - kHeaderSize - kCRCSize);
    if (datagram[0] == 0x45) return ReadIPv4(datagram);  // without options
    return datagram[0] >> 4 == 6 ? ReadIPv6(datagram) : std::nullopt;
}

std::optional<AVUDPPacket> AVDatagramReader::ReadIPv4(Bytes datagram) {
    constexpr size_t kHeaderSize = 20, kMaxSize = 65536;
    constexpr uint16_t kMoreFragments = 0x2000, kOffsetMask = 0x1FFF;
    ByteReader in(datagram);
    in.Skip(2);  // version, type of service
    const uint16_t totalLength = in.BE16(), identification = in.BE16(), fragment = in.BE16();
    in.Skip(1);  // time to live
    const uint8_t protocol = in.U8();
    const uint16_t checksum = in.BE16();
    // Taking the payload by total length leaves out whatever fills the section behind the
    // datagram.
    const Bytes addresses = in.Bytes(8), payload = in.Bytes(totalLength - kHeaderSize);
    if (!in.IsGood() || protocol != kProtocolUDP ||
        (checksum != 0 && AddWords(datagram.first(kHeaderSize)) != 0xFFFF))
        return {};

    // The offset field counts units of 8 bytes: 185 means byte 1480.
    const size_t offset = size_t(fragment & kOffsetMask) * 8;
    if (offset == 0) {
        fragments_.clear();
        identification_ = identification;
    }
    // A fragment must begin exactly where the joined bytes end. After a gap or a repeat
    // identification_ is empty, so the remaining fragments fail too, until one with offset 0
    // begins anew.
    const bool fits = identification_ == identification && offset == fragments_.size() &&
                      offset + payload.size() <= kMaxSize;
    if (fits) fragments_.insert(fragments_.end(), payload.begin(), payload.end());
    if (fits && fragment & kMoreFragments) return {};
    identification_.reset();
    return fits ? ReadUDP(addresses, fragments_) : std::nullopt;
}

}  // namespace av
