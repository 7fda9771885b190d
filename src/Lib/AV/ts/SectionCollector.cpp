/*
 * Joins packet payloads into whole sections: Add finds where units start, and Append buffers the
 * bytes and hands on what is complete. Packets must arrive in their order, as bytes_ carries an
 * unfinished section from one call to the next.
 */
#include "Lib/AV/ts/SectionCollector.h"

#include "Lib/AV/ts/SectionFields.h"
#include "core/ByteReader.h"

#include <algorithm>

namespace av {

void SectionCollector::Add(const TSPacketRef& packet,
                           const std::function<void(std::span<const uint8_t> section)>& take) {
    std::span<const uint8_t> payload = TSPacketGetPayload(packet);
    if (payload.empty()) return;
    if (packet.StartsUnit()) {
        const size_t pointer = std::min<size_t>(payload[0], payload.size() - 1);
        // The bytes before the pointer's target finish the section that is still pending.
        if (!bytes_.empty()) Append(payload.subspan(1, pointer), take);
        bytes_.clear();
        payload = payload.subspan(1 + pointer);
        isInSection_ = true;
    }
    if (isInSection_) Append(payload, take);
}

void SectionCollector::Append(std::span<const uint8_t> bytes,
                              const std::function<void(std::span<const uint8_t> section)>& take) {
    constexpr uint8_t kStuffing = 0xFF;
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    ByteReader in(bytes_);
    while (in.GetLeft() >= 3) {
        // A copy reads the header, so an incomplete section stays in the buffer from its first
        // byte.
        ByteReader header = in;
        const uint8_t tableID = header.U8();
        const size_t length = 3u + (header.BE16() & 0xFFF);
        if (tableID == kStuffing || length > in.GetLeft()) break;
        const std::span<const uint8_t> section = in.Bytes(length);
        // A CRC taken over the section with its own CRC field gives zero.
        if (!GetSectionKind(tableID).hasCRC || CalcMPEGCRC32(section) == 0) take(section);
    }
    bytes_.erase(bytes_.begin(), bytes_.begin() + ptrdiff_t(in.GetPosition()));
    if (!bytes_.empty() && bytes_[0] == kStuffing) {  // up to the next unit
        bytes_.clear();
        isInSection_ = false;
    }
}

}  // namespace av
