#include "media/mpeg/splitting/MPEG2Continuity.h"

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
    if (info.height <= kMaxHeight && (step < 0 || step > rowStep_)) NoteGap();
}

/// If they counted the frames before, they tell how many are missing.
void MPEG2Continuity::AddTimeCode(const MPEG2SequenceInfo& info) {
    constexpr double kRounding = kTicksPerSecond / 5.0;
    const int seconds = (info.time_code_hours * 60 + info.time_code_minutes) * 60 + info.time_code_seconds;
    const double timeCode =
        double(seconds) * kTicksPerSecond + info.time_code_pictures * info.framePeriod27MHz / 300.0;
    const double step = timeCode - std::exchange(timeCode_, timeCode);
    const bool isEven = std::abs(step) < kRounding;
    if (hasTimeCodes_ && (isEven || step > 0)) gap_.missingTime = isEven ? 0 : step;
    hasTimeCodes_ = isEven || gap_.missingTime;
}

StreamGap MPEG2Continuity::AddFrame(const MPEG2SequenceInfo& info, double duration) {
    ++frames_;
    timeCode_ += duration;
    FollowNumbers(info.temporal_reference, info.picture_coding_type);
    return std::exchange(gap_, {});
}

/// Frames are numbered in the order of showing. With an intra picture the numbers may begin anew, and
/// editors go on with one, too. Some encoders count otherwise, or also what they skip.
void MPEG2Continuity::FollowNumbers(int number, int type) {
    constexpr int kRange = 1024, kMostBPictures = 3;  // in a row
    constexpr int kMinInStep = 4;                     // for each number that isn't
    const std::optional<int> shown = type == kBidirectional ? number : std::exchange(waiting_, number);
    const std::optional<int> expected = std::exchange(next_, std::nullopt);
    if (type == kIntra || !shown) return;
    const int between = type == kBidirectional ? 0 : (number - *shown - 1) & (kRange - 1);
    const bool isInStep = shown == expected.value_or(*shown) && between <= kMostBPictures;
    ++(isInStep ? inStep_ : outOfStep_);
    if (isInStep || outOfStep_ * kMinInStep > inStep_)
        next_ = (*shown + 1) % kRange;
    else
        NoteGap();
}

/// What follows is compared with itself only.
void MPEG2Continuity::NoteGap() {
    gap_.isOutOfStep = true;
    waiting_.reset();
    next_.reset();
}
