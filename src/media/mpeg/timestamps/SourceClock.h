// A program or transport stream's own clock (SCR, PCR), by which all of its streams go.
#pragma once

#include "Lib/AV/ts/TSPacket.h"

#include <cstdint>
#include <optional>

/// What it said last.
struct SourceClock {
    int64_t time = -1;    // 33 bits; -1 unknown
    uint32_t breaks = 0;  // how often it has jumped before
};

class SourceClockWatch {
public:
    const SourceClock& Get() const { return clock_; }
    /// Reading begins elsewhere, and so does the count of breaks.
    void Jump() { clock_ = {}; }
    /// In another piece of a disc's title the clock may be any.
    void Break() { ++clock_.breaks; }
    /// A packet of sound has begun.
    void NoteSound();
    /// Behind missing data the clock may have gone on for `longestHole`.
    void Note(int64_t time, int64_t longestHole = 0);
    /// The same of the transport packets in which it comes. False when there is none in this one.
    bool Note(const av::TSPacketRef& packet, int64_t longestHole = 0);

private:
    void Follow(int64_t time, int64_t longestHole, bool followsLoss);

    SourceClock clock_;
    bool hasSound_ = false;
    int64_t soundPackets_ = 0;  // since the clock was told
    struct Packet {
        int pid, counter;
    };
    std::optional<Packet> lastPacket_;
};
