// A program or transport stream's own clock (SCR, PCR), by which all of its streams go.
#pragma once

#include "Lib/AV/ts/TSPacket.h"

#include <cstdint>
#include <map>
#include <span>

/// What it said last.
struct SourceClock {
    int64_t time = -1;    // 33 bits; -1 unknown
    uint32_t breaks = 0;  // how often it has jumped before
};

class SourceClockWatch {
public:
    const SourceClock& Get() const { return clock_; }
    /// Reading begins elsewhere, and so does the count of breaks.
    void Jump();
    /// In another piece of a disc's title the clock may be any.
    void Break() { ++clock_.breaks; }
    /// The program stream says that it ends. Some do in the midst of a film, where the clock goes on.
    void End() { hasEnded_ = true; }
    /// A packet of sound has begun.
    void NoteSound();
    /// Of a program stream's pack, from its header on. Behind missing data the clock may have gone on for
    /// `longestHole`.
    void Note(std::span<const uint8_t> pack, int64_t longestHole = 0);
    /// Of the transport packets of the streams and tables, and of those in which it comes. False when there
    /// is none in this one.
    bool Note(const av::TSPacketRef& packet, int64_t longestHole = 0);

private:
    void NoteCounter(const av::TSPacketRef& packet);
    int64_t GetLongestSound() const;
    void Follow(int64_t time, int64_t longestHole);

    SourceClock clock_;
    bool hasSound_ = false;
    int64_t soundPackets_ = 0;                  // since the clock was told
    int64_t heardPackets_ = 0, heardTime_ = 0;  // of sound, before that
    std::map<int, int> counters_;               // of the last packets, by PID
    bool lacksPackets_ = false;                 // since the clock was told
    bool hasPaused_ = false;                    // before it was told
    bool hasEnded_ = false;                     // since it was told
};
