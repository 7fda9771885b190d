// The times of ASF films (Windows Media). Those with pictures of the MPEG family only tell when each is
// decoded.
#pragma once

#include "platform/codecs/containers/PacketTimes.h"

#include <deque>
#include <map>

namespace platform {

/// Gives pictures the times at which they are shown, from those at which they are decoded: a decoder shows
/// one when it gets the one that stands `delay` behind it.
class DecodingClock {
public:
    DecodingClock(int delay, int64_t frameDuration);

    void Restart() { *this = DecodingClock(delay_, usualStep_); }
    /// AV_NOPTS_VALUE for a time that was lost: the next one tells about when it was.
    void Add(int64_t time);
    /// What stood behind the last ones is lost, or nothing did: they are shown in the usual steps.
    void EndStretch();

    bool AwaitsMore() const { return shown_.empty(); }
    int64_t TakeShownTime();

private:
    void Push(int64_t time);

    int delay_;
    std::deque<int64_t> shown_;  // from the next picture on
    int waiting_ = 0;            // pictures behind those
    int lost_ = 0;               // and behind these: without a time
    bool hasLast_ = false;
    int64_t last_ = 0, lastStep_, usualStep_;
};

class ASFPacketTimes : public PacketTimes {
public:
    ASFPacketTimes(const AVFormatContext& format, const ByteSource& source);

    bool AwaitsMore(const Packet& next) const override;
    void Complete(Packet& next) override;
    void NoteJump() override;
    bool TellsOnlyDecoding(const AVStream& stream) const override;
    int64_t Unwrap(int64_t time) const override;
    int64_t Wrap(int64_t time) const override { return time - overrun_; }

private:
    struct Pictures {
        DecodingClock clock;
        int64_t place = -1;  // of the last one
        uint8_t number = 0;  // the same, as the file counts them
        int places = 0;      // since a jump
    };

    void Mend(AVPacket& packet) override;
    bool FollowsHole(const AVPacket& packet, Pictures& pictures) const;
    int ReadFirstNumber(int64_t place, int stream) const;

    /// Where the clock runs over, after 49.7 days, the library counts what lies before as negative.
    const int64_t overrun_;
    const size_t packetSize_;
    const ByteSource& source_;
    const bool isTelevision_;           // whose recorders write besides when pictures are shown
    std::map<int, Pictures> pictures_;  // by stream
};

}  // namespace platform
