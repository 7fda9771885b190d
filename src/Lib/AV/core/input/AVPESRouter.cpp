#include "Lib/AV/core/input/AVPESRouter.h"

#include "Lib/AV/core/input/AVTimeStampSplicer.h"
#include "media/mpeg/PESHeaders.h"

#include <cstdlib>
#include <utility>

namespace av {
namespace {

bool AreApart(int64_t a, int64_t b, int64_t limit) {
    return a > 0 && b > 0 && std::abs(PTSDifference(a, b)) > limit;
}

/// The last transport packet of a PES packet is filled up in its adaptation field.
bool IsStuffed(const TSPacketRef& packet) {
    const uint8_t* const bytes = packet.packet;
    const int length = bytes[4];  // of a packet with payload: below 183
    return bytes[3] & 0x20 && (length == 0 || bytes[5] == 0 || bytes[4 + length] == 0xFF);
}

constexpr int64_t kMaxAudioDistance = 60 * kTicksPerSecond;

}  // namespace

void AVPESRouter::NotePCR(const TSPacketRef& packet) {
    if (const int64_t pcr = TSPacketGetPCR(packet); pcr > 0) lastPCR_ = pcr;
}

bool AVPESRouter::Read(const TSPacketRef& packet, AVStreamSlot slot, AVFeedPacket& record) {
    record.payload = TSPacketGetPayload(packet);
    record.continuityCounter = packet.GetContinuityCounter();
    if (record.payload.empty()) return false;
    if (packet.StartsUnit()) {
        if (!ReadPESHeader(record)) return false;
        record.pts = shifts_.Apply(packet.GetPID(), record.pts);
        if (slot == kSlotVBI) record.pts = RepairVBITime(record.pts);
        if (slot == kSlotVideo && record.pts > 0) {
            NotePCR(packet);
            MeasureDataRate(record.pts);
            record.pts = RepairVideoTime(record.pts);
        }
        if (slot == kSlotAudio && record.pts > 0) {
            lastAudioPTS_ = record.pts;
            isAudioApart_ = AreApart(lastAudioPTS_, lastVideoPTS_, kMaxAudioDistance);
        }
    }
    if (IsStuffed(packet)) record.flags |= AVFeedPacket::kPESEnd;
    if (slot == kSlotVideo) videoBytes_ += int64_t(record.payload.size());
    return true;
}

bool AVPESRouter::ReadPESHeader(AVFeedPacket& record) {
    constexpr size_t kPacketStart = 6;
    constexpr int32_t kExtendedStream = 0xFD, kPrivateStream2 = 0xBF;
    const std::span<const uint8_t> bytes = record.payload;
    if (bytes.size() < kPacketStart || GetBE24(bytes.data()) != 1) return false;
    record.streamID = bytes[3];
    CBitStream in(bytes);
    in.SetBytePosition(kPacketStart);
    const PESHeader header =
        record.streamID == kPrivateStream2 ? PESHeader{kPacketStart} : ParsePESHeaderBits(in);
    if (header.payloadOffset < int32_t(kPacketStart) || size_t(header.payloadOffset) > bytes.size())
        return false;

    if (record.streamID == kExtendedStream) record.extensionStreamID = GetPESExtendedStreamId(bytes);
    record.flags = AVFeedPacket::kPESStart;
    record.pts = header.pts;
    record.remainingPESLength =
        std::max(GetBE16(&bytes[4]) + int32_t(kPacketStart) - header.payloadOffset, 0);
    record.payload = bytes.subspan(size_t(header.payloadOffset));
    return true;
}

/// Video whose stamps have nothing to do with the audio's follows the program clock. At a splice the two are
/// apart too, but only until both have passed it.
int64_t AVPESRouter::RepairVideoTime(int64_t pts) {
    lastVideoPTS_ = pts;
    const bool isApart = isAudioApart_ && AreApart(pts, lastAudioPTS_, kMaxAudioDistance);
    return isApart ? lastPCR_.value_or(pts) : pts;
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
