#include "media/mpeg/timestamps/GuessedClock.h"

#include "media/mpeg/timestamps/Timestamp.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr int64_t kMostApart = 10 * kTicksPerSecond;  // the streams are sent together, but for some seconds

int64_t GetDistance(int64_t a, int64_t b) {
    return std::abs(GetTimestampStep(a, b));
}

bool IsNewer(const SourceClock& clock, const SourceClock& other) {
    if (clock.time < 0 || other.time < 0) return clock.time >= 0;
    return clock.breaks > other.breaks ||
           (clock.breaks == other.breaks && GetTimestampStep(other.time, clock.time) > 0);
}

}  // namespace

SourceClock GuessedClock::Follow(int32_t streamID, int64_t timestamp, const SourceClock& told) {
    Stream& stream = streams_.try_emplace(streamID, Stream{newest_.breaks}).first->second;
    const bool isNews = IsNewer(told, lastTold_);
    if (isNews && isSilent_) HearAgain(stream, timestamp, told);
    if (isNews && !isSilent_) stream.breaks = told.breaks + moreBreaks_;
    if (timestamp != 0) Follow(stream, timestamp, told, isNews && !isSilent_);
    if (isNews && !isSilent_) return {told.time, stream.breaks};
    const SourceClock& guess = stream.breaks == newest_.breaks ? newest_ : stream.last;
    return {std::max<int64_t>(guess.time, 0), stream.breaks};
}

/// A stream that has gone by the timestamps goes on from there, or shows that this is another clock.
void GuessedClock::HearAgain(const Stream& stream, int64_t timestamp, const SourceClock& told) {
    const bool canTell = timestamp != 0 && stream.last.time >= 0 && stream.last.breaks == newest_.breaks;
    if (!canTell && newest_.time >= 0) return;
    isSilent_ = false;
    moreBreaks_ = newest_.breaks + IsJump(stream, timestamp) - told.breaks;
}

void GuessedClock::Follow(Stream& stream, int64_t timestamp, const SourceClock& told, bool isHeard) {
    const bool isFirst = stream.last.time < 0;
    const int64_t distance = isFirst ? kMostApart : GetDistance(stream.last.time, timestamp);
    if (isFirst && !isHeard && newest_.breaks > 0) stream.breaks = newest_.breaks - 1;
    if (!isHeard && stream.breaks < newest_.breaks) {
        const int64_t farthest = std::max(distance, IsJump(stream, timestamp) ? kMostApart : 0);
        if (GetDistance(newest_.time, timestamp) < farthest) stream.breaks = newest_.breaks;
    } else if (stream.breaks == stream.last.breaks && IsJump(stream, timestamp)) {
        const int64_t sinceDoubt = GetDistance(doubtful_.timestamp, timestamp);
        if (doubtful_.timestamp == 0 || sinceDoubt > std::min(distance, kMostApart)) {
            doubtful_ = {timestamp, told.time};
            return;
        }
        // Else the source says that there is none.
        if (told.time == doubtful_.told || GetDistance(told.time, timestamp) > kFarthestAhead) {
            isSilent_ = true;
            lastTold_ = told;
            ++stream.breaks;
        }
    }
    stream.last = {timestamp, stream.breaks};
    if (IsNewer(stream.last, newest_)) newest_ = stream.last;
}

/// Else the stream has paused, and maybe all others, too.
bool GuessedClock::IsJump(const Stream& stream, int64_t timestamp) const {
    const auto getStep = [&](const SourceClock& last) {
        return last.time >= 0 ? GetTimestampStep(last.time, timestamp) : 0;
    };
    return getStep(stream.last) < -kTicksPerSecond ||
           std::min(getStep(stream.last), getStep(newest_)) > kMostApart;
}
