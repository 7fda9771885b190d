#include "Lib/AV/ts/SectionCollector.h"

#include "Lib/AV/ts/SectionFields.h"

#include <algorithm>

namespace av {

void SectionCollector::Add(const TSPacketRef& packet,
                           const std::function<void(std::span<const uint8_t> section)>& take) {
    std::span<const uint8_t> payload = TSPacketGetPayload(packet);
    if (payload.empty()) return;
    if (packet.StartsUnit()) {
        const size_t pointer = std::min<size_t>(payload[0], payload.size() - 1);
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
    size_t start = 0;
    while (bytes_.size() - start >= 3 && bytes_[start] != kStuffing) {
        const size_t length = 3u + (GetBE16(&bytes_[start + 1]) & 0xFFF);
        if (bytes_.size() - start < length) break;
        const std::span<const uint8_t> section(&bytes_[start], length);
        if (!GetSectionKind(section[0]).hasCRC || CalcMPEGCRC32(section) == 0) take(section);
        start += length;
    }
    bytes_.erase(bytes_.begin(), bytes_.begin() + ptrdiff_t(start));
    if (!bytes_.empty() && bytes_[0] == kStuffing) {  // up to the next unit
        bytes_.clear();
        isInSection_ = false;
    }
}

}  // namespace av
