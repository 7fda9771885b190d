// The packet source of program streams.
#pragma once

#include "Lib/AV/core/input/AVPSPIDInterface.h"

namespace av {

class AVMoviePacketSourcePS : public AVMoviePacketSource {
public:
    /// The player may be none.
    AVMoviePacketSourcePS(AVMovieDataSource& dataSource, AVInputOwner* player, int32_t streamKinds = -1);

    AVPIDInterface& GetPIDInterface() override { return streams_; }
    size_t ReadPackets(const AVReadRequest& request, AVMoviePacketBuffer& buffer) override;
    void GetStatus(AVPlayerStatus& status) override;
    void Reset() override { estimatedTime_.reset(); }

private:
    struct Stream {
        AVStreamSlot slot;
        int32_t identifier, key;
        size_t headerLength = 0;  // of a sub-stream
    };

    size_t Walk(std::span<const uint8_t> bytes, const AVReadRequest& request,
                std::vector<AVFeedPacket>& records);
    void NotePackHeader(std::span<const uint8_t> bytes);
    void TakePacket(std::span<const uint8_t> packet, AVFeedPacket record, const AVReadRequest& request,
                    std::vector<AVFeedPacket>& records);
    std::optional<Stream> Identify(uint8_t streamID, std::span<const uint8_t> payload);
    std::optional<Stream> IdentifySubstream(std::span<const uint8_t> payload);
    int32_t GetVideoKey(uint8_t streamID);
    int64_t GetIndexTime(const Stream& stream, int64_t pts, const AVReadRequest& request);

    AVInputOwner* const player_;
    const int32_t streamKinds_;
    AVPSPIDInterface streams_;

    std::optional<int32_t> mappedVideoKey_;
    bool hasDVDRate_ = false, hasHighRate_ = false;
    size_t mlpHeaderLength_ = 6;
    std::array<OSType, 16> probedCodecs_{};  // of the sub-streams from 0xC0 on
    std::array<int32_t, kSlotCount> counters_{}, lastIdentifiers_{};
    std::optional<int64_t> estimatedTime_;
};

}  // namespace av
