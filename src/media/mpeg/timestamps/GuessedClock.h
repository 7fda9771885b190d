// Where a source doesn't tell its clock, or not any more, the timestamps of its streams stand for it.
//
// A stream that goes on far from where it was breaks the clock if a second timestamp agrees, as a single one
// may be false, and if the source has told no clock between the two that it or another stream is near.
// Other streams follow once their timestamps are nearer to the new place. What the source tells later holds
// again, and breaks the clock once more only where the timestamps don't go on.
//
// Two recordings were joined, and the second tells no clock (in seconds, with the breaks before each):
//
//     told        100/0  101/0  101/0  101/0   101/0
//     pictures    101    102    7001   7002    7003
//     Read        100/0  101/0  101/0  7002/1  7003/1
#pragma once

#include "core/MediaTime.h"
#include "media/mpeg/timestamps/Timestamp.h"

#include <map>

/// How early data may come: slides come before those that refer to them.
constexpr int64_t kFarthestAhead = 60 * kTicksPerSecond;

class GuessedClock {
public:
    /// When a unit came that has this timestamp, or 0, and `told` is what the source has said last.
    ClockReading Read(int32_t streamID, int64_t timestamp, bool hasDecodingTime, const ClockReading& told);

private:
    struct Stream {
        uint32_t breaks;         // before its next unit
        ClockReading last{};     // its last timestamp
        int64_t followed = 0;    // what the source told at that, if near it
        bool isOrdered = false;  // by its timestamps; pictures without those of decoding may not be
    };

    bool IsHeard(const ClockReading& told) const;
    void EndSilence(const Stream& stream, int64_t timestamp, const ClockReading& told);
    void NoteTimestamp(Stream& stream, int64_t timestamp, const ClockReading& told);
    bool IsFollowed(int64_t told, int64_t since) const;
    bool IsJump(const Stream& stream, int64_t timestamp) const;

    std::map<int32_t, Stream> streams_;
    ClockReading newest_;  // of their last timestamps
    struct {
        int64_t timestamp = 0, told = 0;
    } doubt_;                   // the last timestamp that lay far from the one before it in its stream
    bool haveAllLeft_ = false;  // the told clock, when a stream broke it last
    bool isSilent_ = true;      // the source doesn't tell its clock now
    ClockReading lastTold_;     // before that
    uint32_t moreBreaks_ = 0;   // than the source has told
};
