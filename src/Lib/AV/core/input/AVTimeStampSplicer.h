// Makes one time line of the stamps of a movie, where they wrap around and where recordings are joined. The
// clock runs in that time: without it, the pictures behind a jump would all count as late, or be waited for
// in vain.
#pragma once

#include "Lib/AV/core/input/AVFeedPacket.h"

#include <optional>

namespace av {

constexpr int64_t kPTSRange = int64_t(1) << 33;

/// a - b, the short way round.
constexpr int64_t PTSDifference(int64_t a, int64_t b) {
    return ((a - b + kPTSRange / 2) & (kPTSRange - 1)) - kPTSRange / 2;
}

/// Stamps stay as they are up to the first jump.
class AVTimeStampSplicer {
public:
    void Splice(AVFeedPacket& packet);
    /// Segments of an exact index that come in falling order: they are held to their index times.
    void SpliceReverse(AVFeedPacket& packet);

private:
    /// Video and audio pass a splice one after the other.
    struct Stamp {
        int64_t pts, offset;  // the PTS includes the offset
    };
    struct Lane {
        std::optional<Stamp> last, previous;
        int64_t highest = 0, longestStep = 0;

        void Add(const Stamp& stamp);
        /// Where the stream ends at the latest, if it ends now: not every frame has a stamp.
        int64_t GetEnd() const { return highest + longestStep; }
    };

    static int64_t Unwrap(int64_t pts, const Stamp& near);
    static int64_t FindOffset(const Lane& lane, const Lane& other, int64_t pts);

    Lane video_, audio_;
    std::optional<int64_t> lastLead_;  // PTS - index time, in reverse
    bool isSegmentNew_ = true;
};

}  // namespace av
