#include "Lib/AV/core/input/AVPESRouter.h"

#include "Lib/AV/core/input/AVTimeStampSplicer.h"

#include <cstdlib>
#include <utility>

namespace av {
namespace {

bool AreApart(int64_t a, int64_t b, int64_t limit) {
    return a > 0 && b > 0 && std::abs(GetTimestampStep(a, b)) > limit;
}

/// The last transport packet of a PES packet is filled up in its adaptation field.
bool IsStuffed(const TSPacketRef& packet) {
    const uint8_t* const bytes = packet.packet;
    const int length = bytes[4];  // of a packet with payload: below 183
    return bytes[3] & 0x20 && (length == 0 || bytes[5] == 0 || bytes[4 + length] == 0xFF);
}

}  // namespace

/// A key picture may begin within a PES packet, and so may reading.
void AVPESRouter::Jump() {
    for (Stream& stream : streams_) {
        stream.reader.Jump(true);
        stream.losses = 0;
    }
}

bool AVPESRouter::Read(const TSPacketRef& packet, AVStreamSlot slot, AVFeedPacket& record) {
    Stream& stream = streams_[slot];
    if (stream.pid != packet.GetPID()) {
        stream = {packet.GetPID(), {}, 0};
        stream.reader.Jump(true);
    }
    std::optional<PESPiece> piece = stream.reader.Add(packet);
    if (!piece) return false;
    repair_.Repair(packet.GetPID(), record.clock.time, *piece);
    record.payload = piece->payload;
    if (std::exchange(stream.losses, piece->losses) != piece->losses)
        record.flags |= AVFeedPacket::kFollowsLoss;
    if (piece->startsUnit) {
        record.flags |= AVFeedPacket::kPESStart;
        record.streamID = piece->pesStreamID;
        record.extensionStreamID = piece->extensionID;
        record.remainingPESLength = piece->payloadLength;
        record.pts = piece->pts;
        record.dts = piece->dts;
        if (slot == kSlotVBI) record.pts = RepairVBITime(record.pts);
        if (slot == kSlotVideo && record.pts > 0) {
            MeasureDataRate(record.pts);
            lastVideoPTS_ = record.pts;
        }
    }
    if (IsStuffed(packet)) record.flags |= AVFeedPacket::kPESEnd;
    if (slot == kSlotVideo) videoBytes_ += int64_t(record.payload.size());
    return true;
}

int64_t AVPESRouter::RepairVBITime(int64_t pts) {
    if (pts == 0) return lastVBIPTS_ == 0 ? lastVideoPTS_ : 0;
    if (AreApart(pts, lastVideoPTS_, kTicksPerSecond)) isVBIClockOff_ = true;
    lastVBIPTS_ = isVBIClockOff_ ? std::max(lastVideoPTS_, lastVBIPTS_) : pts;
    return lastVBIPTS_;
}

void AVPESRouter::MeasureDataRate(int64_t pts) {
    constexpr int64_t kMinStep = 3001;
    if (std::abs(pts - lastSamplePTS_) < kMinStep) return;
    lastSamplePTS_ = pts;
    if (monitor_.AddSample(std::exchange(videoBytes_, 0), pts) > AVDataRateMonitor::kWindow)
        hasTimeJump_ = true;
}

}  // namespace av
