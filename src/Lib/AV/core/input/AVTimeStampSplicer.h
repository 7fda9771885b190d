// Makes one time line of the stamps of a movie, where they wrap around and where recordings are joined. The
// clock runs in that time: without it, the pictures behind a jump would all count as late, or be waited for
// in vain.
#pragma once

#include "Lib/AV/core/input/AVFeedPacket.h"
#include "media/mpeg/timestamps/StreamTimeline.h"

#include <optional>

namespace av {

/// Stamps stay as they are up to the first jump.
class AVTimeStampSplicer {
public:
    /// In the order of the source.
    void Add(const AVFeedPacket& packet);
    /// None of what was added waits any longer.
    void Finish() { timeline_.Finish(); }
    /// False as long as others must be added before this one's time is known.
    bool SpliceNext(AVFeedPacket& packet);
    /// Segments of an exact index that come in falling order: they are held to their index times.
    void SpliceReverse(AVFeedPacket& packet);

private:
    StreamTimeline timeline_;
    bool hasBegun_ = false;

    // In reverse
    struct Stamp {
        int64_t pts, offset;  // the PTS includes the offset
    };
    std::optional<Stamp> lastSegment_;
    std::optional<int64_t> lastLead_;  // PTS - index time
    bool isSegmentNew_ = true;
};

}  // namespace av
