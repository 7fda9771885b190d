// The packet source of transport streams.
#pragma once

#include "Lib/AV/core/input/AVPIDFilter.h"

namespace av {

/// Finds the grid of packets wherever it is asked to read, and again behind damage. The answer of Read stays
/// valid until the next.
class AVTransportPacketFinder {
public:
    struct Packets {
        std::span<const TSPacketRef> packets;
        size_t consumed;
    };
    /// The packets that begin within so many bytes of the position; they point into the bytes.
    Packets Read(AVMovieDataSource& source, int64_t position, size_t length, std::vector<uint8_t>& bytes);

private:
    std::vector<TSPacketRef> packets_;
    std::optional<int64_t> syncedPosition_;  // where the next packet is expected
};

class AVMoviePacketSourceTS : public AVMoviePacketSource {
public:
    AVMoviePacketSourceTS(const AVStreamOpenParams& params, AVContainerKind container, int32_t streamKinds)
        : AVMoviePacketSource(*params.dataSource),
          filter_(*params.player, *params.dataSource, container, streamKinds) {}

    AVPIDInterface& GetPIDInterface() override { return filter_; }
    size_t ReadPackets(const AVReadRequest& request, AVMoviePacketBuffer& buffer) override;
    void GetStatus(AVPlayerStatus& status) override { filter_.GetStatus(status); }
    void Reset() override { filter_.Reset(); }

private:
    AVTransportPacketFinder finder_;
    AVPIDFilter filter_;
    int64_t nextPosition_ = -1;  // where a read goes on from the last
};

}  // namespace av
