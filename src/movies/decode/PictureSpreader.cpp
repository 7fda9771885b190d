/*
 * Holds back pictures whose times come too soon after the last one that had room, until one comes
 * far enough behind, the clock jumps back or too many wait. They are then spread evenly before it.
 * None waits before a first time is set, so the others can rely on it.
 */
#include "movies/decode/PictureSpreader.h"

#include "movies/SharedTimes.h"
#include "movies/decode/FrameReader.h"

#include <algorithm>
#include <utility>

constexpr int64_t kFarthestBack = kReaderTimeScale / 4;  // beyond it the clock begins again

void PictureSpreader::Add(TimedPicture picture) {
    if (MustWait(picture.time)) {
        waiting_.push_back(std::move(picture.frame));
        return;
    }
    picture.isSqueezed = !waiting_.empty();
    if (picture.isSqueezed) Spread(GetStepTo(picture.time));
    time_ = picture.time;
    ready_.push_back(std::move(picture));
}

bool PictureSpreader::MustWait(int64_t time) const {
    if (!time_ || time - *time_ <= -kFarthestBack || IsFull()) return false;
    // With a usual step of 40 and one picture waiting, the next needs 2 * 16 = 32 behind the last
    // time to end the wait.
    const int64_t leastStep = usualStep_ * 2 / 5;
    return time - *time_ <
           (waiting_.empty() ? GetSharedMoment(kReaderTimeScale) : int64_t(waiting_.size() + 1) * leastStep);
}

bool PictureSpreader::IsFull() const {
    constexpr size_t kMostPictures = 30;        // some timestamps are whole seconds
    constexpr int64_t kMostPixels = 256 << 20;  // as many pictures of 4K
    if (waiting_.empty()) return false;
    const platform::VideoFrame& frame = waiting_[0];
    return waiting_.size() == kMostPictures ||
           int64_t(waiting_.size()) * frame.width * frame.height >= kMostPixels;
}

int64_t PictureSpreader::GetStepTo(int64_t time) const {
    if (time - *time_ <= -kFarthestBack) return usualStep_;
    const int64_t longest = std::max(2 * usualStep_, kReaderTimeScale / 10);  // behind some lies a pause
    // Two waiting and a picture 120 later make steps of 40: they get 40 and 80, and it keeps its
    // 120.
    return std::clamp<int64_t>((time - *time_) / int64_t(waiting_.size() + 1), 0, longest);
}

void PictureSpreader::Spread(int64_t step) {
    for (platform::VideoFrame& frame : std::exchange(waiting_, {}))
        ready_.push_back({std::move(frame), *time_ += step, true});
}

void PictureSpreader::Reset() {
    waiting_.clear();
    ready_.clear();
    time_.reset();
}

std::vector<TimedPicture> PictureSpreader::TakeReady() {
    return std::exchange(ready_, {});
}
