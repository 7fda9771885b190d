/*
 * Finds the payload and the clock by the two adaptation field control bits: the lower one
 * announces a payload, the upper one an adaptation field before it.
 */
#include "Lib/AV/ts/TSPacket.h"

#include "core/BitStream.h"

namespace av {

static constexpr int kHeaderSize = 4;

std::span<const uint8_t> TSPacketGetPayload(const TSPacketRef& packet) {
    const int control = packet.packet[3] >> 4 & 3;
    if (!(control & 1)) return {};
    // The length byte doesn't count itself: with 7 in it, the payload starts at 4 + 7 + 1 = 12.
    const int start = kHeaderSize + (control == 3 ? packet.packet[4] + 1 : 0);
    if (start >= packet.length) return {};
    return {packet.packet + start, size_t(packet.length - start)};
}

int64_t TSPacketGetPCR(const TSPacketRef& packet, bool* discontinuity) {
    if (!(packet.packet[3] & 0x20)) return -1;
    CBitStream reader(packet.packet + kHeaderSize, size_t(packet.length - kHeaderSize));
    const uint32_t adaptationFieldLength = reader.GetByte();
    if (adaptationFieldLength == 0) return -1;
    const uint32_t flags = reader.GetByte();
    if (discontinuity) *discontinuity = flags & 0x80;
    if (!(flags & 0x10)) return -1;
    const int64_t high = reader.GetBits(32);
    // The base has 33 bits, one more than the read before delivers.
    return high << 1 | reader.GetBit();
}

}  // namespace av
