// Time values of the AV library. Deadlines are those of core/threads/LXTime.h: nanoseconds since 1970 by the
// wall clock.
#pragma once

#include "core/threads/LXTime.h"

#include <optional>

namespace av {

constexpr LXTime kAVTimeNow = kLXTimeNow;          // do not wait at all
constexpr LXTime kAVTimeForever = kLXTimeForever;  // wait without a limit
constexpr int64_t kAVTimeNone = -1;                // no media timestamp

inline LXTime AVNowNanoseconds() {
    return GetCurrentLXTime();
}
/// Microseconds of the host's steady clock, for clocks and audio.
int64_t AVMicroseconds();

/// Notes the 90 kHz timestamps of a stream and tells steps that are plausible from jumps.
class AVTimeStampTracker {
public:
    void Reset();
    void SetBaseTime(int64_t time) { baseTime_ = time, baseSet_ = true; }
    void SetBaseSet(bool set) { baseSet_ = set; }
    void NoteTime(int64_t time);
    bool HasBaseTime() const { return baseTime_ != kAVTimeNone; }
    bool IsBaseSet() const { return baseSet_; }
    int64_t GetBaseTime() const { return baseTime_; }
    int64_t GetLastTime() const { return lastTime_; }  // 0: none noted
    bool IsPlausibleStep(int64_t delta) const;

    /// Pictures without timestamps are placed by the movie's index, on the line of the audio's timestamps.
    /// Both begin together, so the first timestamp tells; it stays known across a reset.
    void NoteAudioTime(int64_t time, int64_t indexTime);
    int64_t GetTimeAt(int64_t indexTime) const { return indexTime + indexStart_.value_or(1); }

private:
    int64_t baseTime_ = kAVTimeNone;
    bool baseSet_ = false;
    int64_t lastTime_ = 0;
    int64_t largestStep_ = -1;
    std::optional<int64_t> indexStart_;  // the timestamp at index time 0
    bool isStartKnown_ = false;          // else it is a guess from elsewhere
};

}  // namespace av
