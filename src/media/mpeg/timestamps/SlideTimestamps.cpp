#include "media/mpeg/timestamps/SlideTimestamps.h"

#include "core/MediaTime.h"
#include "media/mpeg/timestamps/Timestamp.h"

#include <algorithm>
#include <utility>

static void SetDecodeTime(AccessUnit& picture, int64_t time) {
    picture.dts = std::max<int64_t>((time - picture.offset) & kTimestampMask, 1);  // 0 is none
}

std::vector<AccessUnit> SlideTimestamps::Add(AccessUnit picture, bool isH264) {
    constexpr size_t kMaxWaiting = 250;
    if (!isH264) FollowReference(picture);
    std::vector<AccessUnit> ready;
    if (const int64_t timestamp = picture.GetTimestamp(); timestamp != 0) {
        const int64_t step = MeasureStep(picture), usual = GetStep();
        Spread(usual > 0 ? std::min(usual, step) : step);
        ready = std::exchange(waiting_, {});
        if (time_) stepBefore_ = std::exchange(lastStep_, step);
        time_ = timestamp + picture.offset;
        clockBreaks_ = picture.clock.breaks;
        counted_ = 0;
    } else {
        if (waiting_.size() == kMaxWaiting) ready = Finish();
        if (time_ && lastStep_ != 0) {
            waiting_.push_back(std::move(picture));
            return ready;
        }
        ++counted_;
    }
    ready.push_back(std::move(picture));
    return ready;
}

std::vector<AccessUnit> SlideTimestamps::Finish() {
    lastStep_ = lastStep_.value_or(0);
    Spread(GetStep());
    counted_ += int64_t(waiting_.size());
    return std::exchange(waiting_, {});
}

int64_t SlideTimestamps::GetStep() const {
    const int64_t last = lastStep_.value_or(0);
    return std::min(last, stepBefore_.value_or(last));
}

/// Pictures that others refer to are decoded when the one before them is shown. (In H.264 they may be decoded
/// earlier.)
void SlideTimestamps::FollowReference(AccessUnit& picture) {
    if (!picture.IsReference()) return;
    const bool isTimed = picture.dts != 0 && !picture.areTimestampsDoubtful;
    const std::optional<int64_t> shown = isTimed ? std::optional(picture.pts + picture.offset) : std::nullopt,
                                 decodeTime = std::exchange(referenceShown_, shown);
    const bool goesOn = clockBreaks_ == picture.clock.breaks && !picture.followsGap;
    if (picture.GetTimestamp() == 0 && decodeTime && goesOn) SetDecodeTime(picture, *decodeTime);
}

/// From picture to picture since the last timestamp; 0 when they come about as often as the stream says.
int64_t SlideTimestamps::MeasureStep(const AccessUnit& stamped) const {
    constexpr double kMostFrames = 4;
    if (!time_) return 0;
    const int64_t way = stamped.GetTimestamp() + stamped.offset - *time_;
    const int64_t step = way / (counted_ + int64_t(waiting_.size()) + 1);
    return way <= kLongestPause && double(step) > kMostFrames * stamped.duration ? step : 0;
}

void SlideTimestamps::Spread(int64_t step) {
    if (step == 0) return;
    int64_t time = *time_ + counted_ * step;
    for (AccessUnit& picture : waiting_) SetDecodeTime(picture, time += step);
}
