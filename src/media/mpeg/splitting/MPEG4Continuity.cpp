#include "media/mpeg/splitting/MPEG4Continuity.h"

#include "core/MediaTime.h"

#include <algorithm>
#include <cmath>
#include <utility>

constexpr int kIntra = 0, kBidirectional = 2;  // vop_coding_type

/// Predicted pictures tell their times within a second, key pictures behind a time code all of it. So where
/// seconds are missing, the pictures between don't fit to either side. In a pause they do.
StreamGap MPEG4Continuity::AddPicture(const MPEG4StreamInfo& info) {
    constexpr double kRounding = kTicksPerSecond / 200.0, kMinGap = kTicksPerSecond * 0.9;
    constexpr int kMinReferences = 12;  // until their usual steps are known
    if (!info.vop_coded) return {};
    expected_ += info.frameDuration;
    if (info.vop_coding_type == kBidirectional) return {};
    const auto time = double(info.vopTime);
    const double step = time - std::exchange(time_, time);
    StreamGap gap;
    if (info.vop_coding_type == kIntra) {
        const double missing = time - std::exchange(expected_, time);
        gap.isDoubtful = std::exchange(lacksPictures_, false);
        if (hasEvenTimes_ && step > kMinGap && missing > kMinGap)
            gap.missingTime = missing;
        else if (!gap.isDoubtful)
            hasEvenTimes_ = std::abs(missing) < kMinGap;
    } else if (++references_ > kMinReferences) {
        // So short a pause is none.
        const bool isGap =
            info.measure.isEven && step < kMinGap && step > longestStep_ + 4 * info.frameDuration;
        gap.isOutOfStep = step <= 0 || isGap;
        lacksPictures_ |= step <= 0 || step > longestStep_ + kRounding;
    }
    if (!lacksPictures_) longestStep_ = std::max(longestStep_, step);
    return gap;
}
