// Some recordings give pictures and sound timestamps that lie far apart. Data still come when they are due,
// so the source's clock tells which belong together: such a stream is moved by a fixed time to the others.
//
// Sound was stamped an hour late (in seconds):
//
//     clock             10     10.1   10.2
//     pictures          10.5   10.6   10.7
//     sound           3610.4 3610.5 3610.6
//     sound moved       10.5   10.6   10.7      its first timestamp becomes that of the pictures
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
    /// Moves nothing.
    TimestampRepair() = default;
    /// Measures at the start of the source. Later streams are moved to the first ones.
    TimestampRepair(const std::shared_ptr<CBigFile>& file, std::span<const int32_t> streamIDs);

    bool HasMeasured() const { return !clockPIDs_.empty(); }
    /// Whether a transport stream's packets with this PID may carry the clock that the streams go by.
    bool TellsClock(int32_t pid) const { return clockPIDs_.contains(pid); }
    /// `clock` is what the source has said last, or 0.
    void Repair(int32_t streamID, int64_t clock, PESPiece& piece) const;

private:
    std::map<int32_t, int64_t> shifts_;
    std::set<int32_t> clockPIDs_;
};
