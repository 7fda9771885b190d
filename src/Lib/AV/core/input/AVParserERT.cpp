#include "Lib/AV/core/input/AVParserERT.h"

#include "core/BitStream.h"
#include "core/ByteReader.h"

#include <utility>

namespace av {

std::optional<RecordingInformation> AVParserERT::Push(const TSPacketRef& packet, bool resync, bool joinMode) {
    constexpr size_t kMaxSection = 4096, kMinSection = 9;
    // The section that lost a packet is given up; the next one is as good.
    if (!resync && expectedCounter_ && *expectedCounter_ != packet.GetContinuityCounter()) bytes_.clear();
    expectedCounter_ = (packet.GetContinuityCounter() + 1) % 16;

    std::span<const uint8_t> payload = TSPacketGetPayload(packet);
    if (payload.empty() || (!packet.StartsUnit() && bytes_.empty())) {
        ResetERT();
        return std::nullopt;
    }
    if (packet.StartsUnit() && (!joinMode || bytes_.empty())) {
        bytes_.clear();
        payload = payload.subspan(std::min<size_t>(1 + payload[0], payload.size()));  // pointer_field
    }
    bytes_.insert(bytes_.end(), payload.begin(), payload.end());
    if (bytes_.size() > kMaxSection) bytes_.clear();
    if (bytes_.size() < kMinSection) return std::nullopt;

    // The recorder's section_length is one short, and its CRC isn't checked.
    const size_t size = (ByteReader(bytes_).At(1).BE16() & 0xFFF) + 4;
    if (bytes_.size() < size) return std::nullopt;
    const std::vector<uint8_t> section = std::exchange(bytes_, {});
    return TakeSection(std::span(section).first(size));
}

std::optional<RecordingInformation> AVParserERT::TakeSection(std::span<const uint8_t> section) {
    // Over a section with its own CRC every CRC comes out alike, so that is left out.
    const uint32_t crc = CalcMPEGCRC32(section.first(section.size() - std::min<size_t>(section.size(), 5)));
    if (std::exchange(lastCRC_, crc) == crc) return std::nullopt;
    return ReadRecordingInformation(section);
}

}  // namespace av
