#include "media/mpeg/demuxing/PESReader.h"

#include "core/ByteReader.h"
#include "media/mpeg/PESHeaders.h"

#include <algorithm>
#include <cstring>
#include <utility>

void PESReader::Jump(bool beginsWithin) {
    isInPacket_ = beginsWithin;
    header_.clear();
    counter_.reset();
    lastPayload_.clear();
    losses_ = 0;
}

std::optional<PESPiece> PESReader::Add(const av::TSPacketRef& packet) {
    isScrambled_ = false;
    if (packet.HasTransportError() || packet.IsScrambled()) return std::nullopt;
    const std::span<const uint8_t> payload = av::TSPacketGetPayload(packet);
    if (payload.empty() || IsRepeated(packet, payload)) return std::nullopt;

    std::vector<uint8_t> header = std::exchange(header_, {});
    if (packet.StartsUnit()) return Start(payload);
    if (header.empty()) {
        PESPiece piece{.payload = payload, .losses = losses_};
        return isInPacket_ ? std::optional(piece) : std::nullopt;
    }
    header.insert(header.end(), payload.begin(), payload.end());
    std::optional<PESPiece> piece = Start(header);
    if (piece) piece->payload = payload.last(piece->payload.size());  // nothing of it came before
    return piece;
}

/// A packet may be sent twice in a row. Counters that mostly don't follow each other say nothing.
bool PESReader::IsRepeated(const av::TSPacketRef& packet, std::span<const uint8_t> payload) {
    constexpr int kMemory = 256;  // counters
    const int counter = packet.GetContinuityCounter();
    const std::optional<int> last = std::exchange(counter_, counter);
    if (last == counter && outOfStep_ <= inStep_ && std::ranges::equal(payload, lastPayload_)) return true;
    lastPayload_.assign(payload.begin(), payload.end());
    if (!last || packet.HasDiscontinuity()) return false;
    const bool isInStep = counter == (*last + 1) % 16;
    ++(isInStep ? inStep_ : outOfStep_);
    if (!isInStep && outOfStep_ <= inStep_) ++losses_;
    if (inStep_ + outOfStep_ == kMemory) inStep_ /= 2, outOfStep_ /= 2;
    return false;
}

std::optional<PESPiece> PESReader::Start(std::span<const uint8_t> bytes) {
    constexpr uint8_t kStart[] = {0, 0, 1};
    isInPacket_ = false;
    isInGarbage_ = std::memcmp(bytes.data(), kStart, std::min<size_t>(bytes.size(), 3)) != 0;
    const size_t headerLength = bytes.size() < 9 ? 9 : 9 + bytes[8];
    if (bytes.size() <= headerLength) {  // its timestamps belong to the payload
        if (!isInGarbage_) header_.assign(bytes.begin(), bytes.end());
        return std::nullopt;
    }
    const PESHeader header = ParsePESHeaderBytes(bytes);
    if (size_t(header.payloadOffset) != headerLength) return std::nullopt;  // damaged, or of MPEG-1's form
    isScrambled_ = bytes[6] & 0x30;
    if (isScrambled_) return std::nullopt;
    isInPacket_ = true;
    const int32_t length = ByteReader(bytes).At(4).BE16();
    return PESPiece{.payload = bytes.subspan(size_t(header.payloadOffset)),
                    .startsUnit = true,
                    .pts = header.pts,
                    .dts = header.dts,
                    .pesStreamID = bytes[3],
                    .extensionID = GetPESExtendedStreamId(bytes),
                    .payloadLength = length > 0 ? std::max(length + 6 - header.payloadOffset, 0) : 0,
                    .losses = losses_};
}
