// The packet source of program streams.
#pragma once

#include "Lib/AV/core/input/AVPSPIDInterface.h"
#include "media/mpeg/demuxing/ProgramPacketReader.h"
#include "media/mpeg/demuxing/SoundFollower.h"
#include "media/mpeg/timestamps/TimestampRepair.h"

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
        int32_t key;
    };

    void MeasureTimestamps();
    size_t Walk(std::span<const uint8_t> bytes, const AVReadRequest& request,
                std::vector<AVFeedPacket>& records);
    void NotePackHeader(std::span<const uint8_t> bytes);
    void TakePacket(std::span<const uint8_t> packet, AVFeedPacket record, const AVReadRequest& request,
                    std::vector<AVFeedPacket>& records);
    std::optional<Stream> Identify(const ProgramPacketReader::Piece& piece);
    std::optional<Stream> IdentifySubstream(uint8_t id, std::span<const uint8_t> payload);
    int32_t GetVideoKey(uint8_t streamID);
    bool StandsIn(AVStreamSlot slot, int32_t streamID, int64_t position);
    int64_t GetIndexTime(AVStreamSlot slot, int64_t pts, const AVReadRequest& request);

    AVInputOwner* const player_;
    const int32_t streamKinds_;
    AVPSPIDInterface streams_;
    ProgramPacketReader packetReader_;

    std::optional<int32_t> mappedVideoKey_;
    bool hasDVDRate_ = false, hasHighRate_ = false;
    std::array<OSType, 16> probedCodecs_{};  // of the sub-streams from 0xC0 on
    std::array<int32_t, kSlotCount> lastIdentifiers_{};
    std::optional<int64_t> estimatedTime_;
    std::optional<TimestampRepair> repair_;
    SourceClock clock_;
    SoundFollower soundFollower_, pictureFollower_{SoundFollower::IsVideo};
    int64_t nextPosition_ = -1;  // where a read goes on from the last
};

}  // namespace av
