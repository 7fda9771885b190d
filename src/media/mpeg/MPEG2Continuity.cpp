#include "media/mpeg/MPEG2Continuity.h"

#include "core/MediaTime.h"

#include <algorithm>
#include <cmath>
#include <utility>

constexpr int kIntra = 1, kBidirectional = 3;  // picture_coding_type

/// Slices go down the picture, mostly without leaving out a row. The first frame shows how they lie.
void MPEG2Continuity::AddSlice(const MPEG2SequenceInfo& info, int row) {
    constexpr int kMaxHeight = 2800;  // above it the code is only a part of the row
    const int step = row - std::exchange(row_, row);
    if (frames_ <= 1) rowStep_ = std::max(rowStep_, step);
    const bool isTorn = info.height <= kMaxHeight && (step < 0 || step > rowStep_);
    gap_.isOutOfStep |= isTorn;
    lacksFrames_ |= isTorn;
}

/// If they counted the frames before, they tell how many are missing.
void MPEG2Continuity::AddTimeCode(const MPEG2SequenceInfo& info) {
    constexpr double kRounding = kTicksPerSecond / 5.0;
    const int seconds = (info.time_code_hours * 60 + info.time_code_minutes) * 60 + info.time_code_seconds;
    const double timeCode =
        double(seconds) * kTicksPerSecond + info.time_code_pictures * info.framePeriod27MHz / 300.0;
    const double step = timeCode - std::exchange(timeCode_, timeCode);
    if (!std::exchange(lacksFrames_, false))
        hasTimeCodes_ = std::abs(step) < kRounding;
    else if (hasTimeCodes_ && step > kRounding)
        gap_.missingTime = step;
    reference_ = -1;
}

StreamGap MPEG2Continuity::AddFrame(const MPEG2SequenceInfo& info, double duration) {
    ++frames_;
    timeCode_ += duration;
    if (info.picture_coding_type != kBidirectional) {
        // Within a group they are numbered in the order of showing.
        constexpr int kMaxStep = 4, kRange = 1024;
        const int step = (info.temporal_reference - reference_) & (kRange - 1);
        if (reference_ >= 0) gap_.isOutOfStep |= step == 0 || step > kMaxStep;
        reference_ = info.temporal_reference;
    }
    // Editors go on with an intra picture, too.
    lacksFrames_ |= gap_.isOutOfStep && info.picture_coding_type != kIntra;
    return std::exchange(gap_, {});
}
