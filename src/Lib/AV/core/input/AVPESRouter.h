// Turns the transport packets of the chosen streams into feed packets, and repairs their time stamps.
#pragma once

#include "Lib/AV/core/input/AVDataRateMonitor.h"
#include "Lib/AV/core/input/AVFeedPacket.h"
#include "Lib/AV/core/input/AVPIDInterface.h"
#include "media/mpeg/demuxing/PESReader.h"
#include "media/mpeg/timestamps/TimestampRepair.h"

#include <array>
#include <optional>

namespace av {

class AVPESRouter {
public:
    /// Fills in payload, flags, ids and PTS. False for a packet that adds nothing.
    bool Read(const TSPacketRef& packet, AVStreamSlot slot, AVFeedPacket& record);
    /// By PID.
    void RepairTimestamps(const TimestampRepair& repair) { repair_ = repair; }
    /// Reading goes on elsewhere.
    void Jump();
    int64_t GetVideoDataRate() const { return monitor_.GetRate(); }
    bool HasTimeJump() const { return hasTimeJump_; }

private:
    int64_t RepairVBITime(int64_t pts);
    void MeasureDataRate(int64_t pts);

    struct Stream {
        int pid = kNoPID;
        PESReader reader;
        uint32_t losses = 0;
    };
    std::array<Stream, kSlotCount> streams_;
    TimestampRepair repair_;

    int64_t lastVideoPTS_ = 0, lastVBIPTS_ = 0;
    bool isVBIClockOff_ = false;

    AVDataRateMonitor monitor_;
    int64_t videoBytes_ = 0, lastSamplePTS_ = 0;
    bool hasTimeJump_ = false;
};

}  // namespace av
