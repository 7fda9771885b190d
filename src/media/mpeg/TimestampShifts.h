// Some recordings give picture and sound timestamps that lie far apart. Data still comes when it is due, so
// the source's clock tells what belongs together.
#pragma once

#include "core/files/CBigFile.h"

#include <cstdint>
#include <map>
#include <memory>
#include <span>

class TimestampShifts {
public:
    TimestampShifts() = default;
    /// Measures at the start of the source; the first streams lead. Up to ten seconds apart timestamps are
    /// believed.
    TimestampShifts(const std::shared_ptr<CBigFile>& file, std::span<const int32_t> streamIDs);

    /// 0, none, stays.
    int64_t Apply(int32_t streamID, int64_t timestamp) const;

private:
    std::map<int32_t, int64_t> shifts_;  // by stream id; of those that are changed
};
