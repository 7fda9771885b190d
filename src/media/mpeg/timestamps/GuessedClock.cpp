#include "media/mpeg/timestamps/GuessedClock.h"

#include <algorithm>

namespace {

bool IsNewer(const ClockReading& reading, const ClockReading& other) {
    if (reading.time == 0 || other.time == 0) return reading.time != 0;
    return reading.breaks > other.breaks ||
           (reading.breaks == other.breaks && GetTimestampStep(other.time, reading.time) > 0);
}

}  // namespace

ClockReading GuessedClock::Read(int32_t streamID, int64_t timestamp, bool hasDecodingTime,
                                const ClockReading& told) {
    Stream& stream = streams_.try_emplace(streamID, Stream{newest_.breaks}).first->second;
    if (isSilent_ && IsNewer(told, lastTold_)) EndSilence(stream, timestamp, told);
    // Where no clock speaks against it, a step back is taken for a jump.
    stream.isOrdered |= hasDecodingTime || !IsHeard(told);
    if (IsHeard(told)) stream.breaks = told.breaks + moreBreaks_;
    if (timestamp != 0) NoteTimestamp(stream, timestamp, told);
    if (IsHeard(told)) return {told.time, stream.breaks, told.isLoss && moreBreaks_ == 0};
    return {stream.breaks == newest_.breaks ? newest_.time : stream.last.time, stream.breaks};
}

bool GuessedClock::IsHeard(const ClockReading& told) const {
    return !isSilent_ && IsNewer(told, lastTold_);
}

/// A stream that has gone by the timestamps goes on from there, or shows that this is another clock.
void GuessedClock::EndSilence(const Stream& stream, int64_t timestamp, const ClockReading& told) {
    const bool canTell = timestamp != 0 && stream.last.time != 0 && stream.last.breaks == newest_.breaks;
    if (!canTell && newest_.time != 0) return;
    isSilent_ = false;
    moreBreaks_ = newest_.breaks + IsJump(stream, timestamp) - told.breaks;
}

void GuessedClock::NoteTimestamp(Stream& stream, int64_t timestamp, const ClockReading& told) {
    const bool isFirst = stream.last.time == 0, isHeard = IsHeard(told);
    const int64_t distance = isFirst ? kMostApart : GetDistance(stream.last.time, timestamp);
    // Units of the old recording may come behind the jump that the source has told.
    const int64_t fromClock = GetDistance(told.time, timestamp);
    const int64_t lastFromClock = GetDistance(told.time, stream.last.time);
    // But where all had left the clock, they jump once more when they come back to it.
    const bool hadLeft = haveAllLeft_ && lastFromClock > kMostApart;
    const bool isBack = isHeard && !hadLeft && fromClock <= kMostApart && fromClock < lastFromClock;
    if (isHeard) stream.followed = fromClock <= kMostApart ? told.time : 0;
    if (isFirst && !isHeard && newest_.breaks > 0) stream.breaks = newest_.breaks - 1;
    if (!isHeard && stream.breaks < newest_.breaks) {
        const int64_t farthest = std::max(distance, IsJump(stream, timestamp) ? kMostApart : 0);
        if (GetDistance(newest_.time, timestamp) < farthest) stream.breaks = newest_.breaks;
    } else if (stream.breaks == stream.last.breaks && !isBack && IsJump(stream, timestamp)) {
        const int64_t sinceDoubt = GetTimestampStep(doubt_.timestamp, timestamp);
        if (doubt_.timestamp == 0 || sinceDoubt < -kTicksPerSecond ||
            sinceDoubt > std::min(distance, kMostApart)) {
            doubt_ = {timestamp, told.time};
            return;
        }
        // A clock that was told since then, near this timestamp, says that there is no jump. Where others are
        // still near it, there may be one: they tell with their next timestamps.
        const bool isTold = told.time != doubt_.told;
        const bool speaksForJump = GetDistance(told.time, timestamp) > kFarthestAhead;
        if (isTold && speaksForJump && IsFollowed(told.time, doubt_.told)) return;
        if (!isTold || speaksForJump || hadLeft) {
            haveAllLeft_ = !IsFollowed(told.time, told.time - kTicksPerSecond);
            isSilent_ = true;
            lastTold_ = told;
            ++stream.breaks;
        }
    }
    stream.last = {timestamp, stream.breaks};
    if (IsNewer(stream.last, newest_)) newest_ = stream.last;
}

/// Whether a stream has been near the clock since then, and still is. It may also have ended.
bool GuessedClock::IsFollowed(int64_t told, int64_t since) const {
    return std::ranges::any_of(streams_, [&](const auto& stream) {
        const int64_t followed = stream.second.followed;
        return followed != 0 && GetTimestampStep(since, followed) >= 0 &&
               GetTimestampStep(followed, told) <= kTicksPerSecond;
    });
}

/// Long slides lie far apart, but not from the music that has gone on.
bool GuessedClock::IsJump(const Stream& stream, int64_t timestamp) const {
    const int64_t step = stream.last.time != 0 ? GetTimestampStep(stream.last.time, timestamp) : 0;
    return step < (stream.isOrdered ? -kTicksPerSecond : -kMostApart) ||
           std::min(step, GetTimestampStep(newest_.time, timestamp)) > kMostApart;
}
