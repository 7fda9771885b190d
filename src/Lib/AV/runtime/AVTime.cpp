/*
 * Reads the steady clock and keeps what a stream's timestamps have shown: the last one, the
 * largest step forward and where the index begins.
 */
#include "Lib/AV/runtime/AVTime.h"

#include "core/MediaTime.h"

#include <algorithm>
#include <chrono>

namespace av {

int64_t AVMicroseconds() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

void AVTimeStampTracker::Reset() {
    const auto indexStart = indexStart_;
    const bool isStartKnown = isStartKnown_;
    *this = {};
    indexStart_ = indexStart;
    isStartKnown_ = isStartKnown;
}

void AVTimeStampTracker::NoteAudioTime(int64_t time, int64_t indexTime) {
    // Time 95000 at index 5000 gives 90000 as a guess. Later guesses are ignored, but a timestamp
    // at index 0 replaces it and is final.
    if (isStartKnown_ || (indexStart_ && indexTime != 0)) return;
    indexStart_ = time - indexTime;
    isStartKnown_ = indexTime == 0;
}

void AVTimeStampTracker::NoteTime(int64_t time) {
    if (lastTime_ != 0) largestStep_ = std::max(largestStep_, time - lastTime_);
    lastTime_ = time;
}

bool AVTimeStampTracker::IsPlausibleStep(int64_t delta) const {
    // Without a measured step any is accepted. Otherwise the limit is twice the largest, kept
    // within 6 to 60 seconds: a largest step of 5 seconds allows 10 either way.
    if (largestStep_ < 0) return true;
    const int64_t limit = std::clamp(2 * largestStep_, 6 * kTicksPerSecond, 60 * kTicksPerSecond);
    return -limit <= delta && delta <= limit;
}

}  // namespace av
