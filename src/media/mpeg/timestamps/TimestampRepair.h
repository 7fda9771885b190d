// Some recordings give picture and sound timestamps that lie far apart, and single ones may be false. Data
// still comes when it is due, so the source's clock tells what belongs together and what is true.
//
// Sound was stamped an hour late, and the third timestamp of the pictures is false (in seconds):
//
//     clock             10     10.1   10.2   10.3
//     pictures          10.5   10.6    3.1   10.8      3.1 is past, and doesn't go on from 10.6
//     repaired          10.5   10.6   none   10.8
//     sound           3610.4 3610.5 3610.6 3610.7
//     repaired          10.5   10.6   10.7   10.8      its first timestamp becomes that of the pictures
#pragma once

#include "core/files/CBigFile.h"
#include "media/mpeg/demuxing/PESReader.h"

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <span>

/// Conversion and preview both send all that they read through one.
class TimestampRepair {
public:
    /// Believes everything.
    TimestampRepair() = default;
    /// Measures at the start of the source. The first streams lead.
    TimestampRepair(const std::shared_ptr<CBigFile>& file, std::span<const int32_t> streamIDs);

    bool HasMeasured() const { return !clockPIDs_.empty(); }
    /// Whether a transport stream's packets with this PID may carry the clock that the streams go by.
    bool TellsClock(int32_t pid) const { return clockPIDs_.contains(pid); }
    /// What the source's clock says; before the packets behind it.
    void NoteClock(int64_t time) { clock_ = time; }
    /// Reading goes on elsewhere.
    void Jump();
    /// A timestamp stays that goes on from the last one, or that isn't past when its data come. A false one
    /// is taken out: the unit's place among the others tells its time.
    void Repair(int32_t streamID, PESPiece& piece);

private:
    struct Stream {
        int64_t usualLead;      // how much earlier than they are due the data come; some are always late
        int64_t shift = 0;      // to the other streams
        int64_t last = 0;       // timestamp, as it came
        bool hasFalse = false;  // for the log
    };

    std::map<int32_t, Stream> streams_;  // that keep to the clock
    std::set<int32_t> clockPIDs_;
    int64_t clock_ = 0;  // 0 unknown
};
