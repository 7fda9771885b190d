// A packet of a program stream tells the time of the first picture that begins in it. At the usual rates the
// others are counted from there, but slides last longer than their stream says: the timestamps around them
// tell when they are decoded.
#pragma once

#include "media/mpeg/AccessUnitSplitter.h"

#include <optional>
#include <vector>

class SlideTimestamps {
public:
    /// The pictures whose timestamps are now as complete as they get, in their order.
    std::vector<AccessUnit> Add(AccessUnit picture, bool isH264);
    /// No timestamp follows that those which wait could go up to.
    std::vector<AccessUnit> Finish();
    /// From slide to slide; 0 when the pictures come at the usual rates. One pause makes no slides.
    int64_t GetStep() const;
    int64_t GetWaitingPosition() const { return waiting_.empty() ? -1 : waiting_.front().position; }

private:
    void FollowReference(AccessUnit& picture);
    int64_t MeasureStep(const AccessUnit& stamped) const;
    void Spread(int64_t step);

    std::vector<AccessUnit> waiting_;  // for the next timestamp
    std::optional<int64_t> time_;      // of the last timestamp
    uint32_t clockBreaks_ = 0;         // before it
    int64_t counted_ = 0;              // pictures since then, but for those that wait
    // From picture to picture between the last timestamps; 0 at the usual rates.
    std::optional<int64_t> lastStep_, stepBefore_;
    std::optional<int64_t> referenceShown_;  // when the last picture is shown that others refer to
};
