#include "Lib/AV/core/input/AVMoviePacketSourceTS.h"

#include <utility>

namespace av {
namespace {

constexpr size_t kConfirmingPackets = 2;

/// Payload holds sync bytes too, but hardly at the same place in three packets.
bool StartsGrid(std::span<const uint8_t> bytes) {
    for (size_t i = 0; i <= kConfirmingPackets && i * kTSPacketSize < bytes.size(); ++i) {
        if (bytes[i * kTSPacketSize] != kTSSyncByte) return false;
    }
    return true;
}

}  // namespace

AVTransportPacketFinder::Packets AVTransportPacketFinder::Read(AVMovieDataSource& source, int64_t position,
                                                               size_t length, std::vector<uint8_t>& bytes) {
    const size_t wanted = length + kConfirmingPackets * kTSPacketSize;
    if (bytes.size() < wanted) bytes.resize(wanted);
    const std::span<const uint8_t> read(bytes.data(), source.Read(position, std::span(bytes).first(wanted)));

    packets_.clear();
    bool isSynced = syncedPosition_ == position;
    size_t offset = 0;
    while (offset < length && offset + kTSPacketSize <= read.size()) {
        isSynced = isSynced ? read[offset] == kTSSyncByte : StartsGrid(read.subspan(offset));
        if (isSynced) packets_.push_back({&read[offset]});
        offset += isSynced ? kTSPacketSize : 1;
    }
    syncedPosition_ = isSynced ? std::optional(position + int64_t(offset)) : std::nullopt;
    return {packets_, offset};
}

size_t AVMoviePacketSourceTS::ReadPackets(const AVReadRequest& request, AVMoviePacketBuffer& buffer) {
    buffer.packets.clear();
    const auto [packets, consumed] =
        finder_.Read(dataSource_, request.position, request.length, buffer.bytes);
    if (std::exchange(nextPosition_, request.position + int64_t(consumed)) != request.position)
        filter_.Jump(request);
    filter_.Demux(packets, request, buffer);
    return consumed;
}

}  // namespace av
