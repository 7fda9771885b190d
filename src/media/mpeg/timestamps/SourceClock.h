// Follows a program or transport stream's own clock (SCR, PCR), by which all of its streams go.
//
// It breaks where
// - the source announces it,
// - it goes back,
// - it goes on by more than ten seconds: less may have been lost there,
// - it goes on by more than four times the step before, and nothing can have been lost: sound comes, packets
//   are counted, and none is missing. If the next tenth of a second shows that some are, that was a loss.
//
// A pause of up to an hour is no break, as sources may not tell the clock while their pictures stand still:
// enough sound has come for that time, or there is none and nothing is missing.
//
//     told (s)   10   10.1  50.1 (40 s of sound between)  50.2  7000  7000.1  3
//     breaks     0    0     0                             0     1     1       2
#pragma once

#include "Lib/AV/ts/TSPacket.h"
#include "media/mpeg/timestamps/Timestamp.h"

#include <map>
#include <span>

class SourceClock {
public:
    /// What it said last.
    const ClockReading& Get() const { return last_; }
    /// Reading begins elsewhere, and so does the count of breaks.
    void Jump();
    /// In another piece of a disc's title the clock may be any.
    void Break() {
        last_ = {last_.time, last_.breaks + 1};
        doubt_ = 0;
    }
    /// The program stream says that it ends. Some do in the midst of a film, where the clock goes on.
    void End() { hasEnded_ = true; }
    /// A packet of sound has begun.
    void NoteSound();
    bool HasSound() const { return hasSound_; }
    /// The packet's counter is the first since the clock was told that shows missing ones.
    bool LosesPackets(const av::TSPacketRef& packet) const;
    /// Of a program stream's pack, from its header on. Behind missing data the clock may have gone on for
    /// `longestHole`.
    void Note(std::span<const uint8_t> pack, int64_t longestHole = 0);
    /// Takes all transport packets of the streams, the tables and the clock. False when this one doesn't tell
    /// the clock.
    bool Note(const av::TSPacketRef& packet, int64_t longestHole = 0);

private:
    int64_t GetLongestPacketOfSound() const;
    void Follow(int64_t time, int64_t longestHole);

    ClockReading last_;
    // Since then:
    int64_t soundPackets_ = 0;
    bool lacksPackets_ = false, hasEnded_ = false;
    int64_t doubt_ = 0;  // what it said behind a break that may turn out to be a loss
    // In all:
    bool hasSound_ = false, countsPackets_ = false;
    int64_t lastStep_ = kTicksPerSecond / 4;    // from one reading to the next
    int64_t silence_ = kTimestampRange;         // since the last sound
    int64_t heardPackets_ = 0, heardTime_ = 0;  // of sound, where the clock went on
    std::map<int, int> counters_;               // of the last transport packets, by PID
};
