#include "media/mpeg/timestamps/GuessedClock.h"

#include "core/MediaTime.h"
#include "media/mpeg/timestamps/StreamTimeline.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int64_t kMostApart = 10 * kTicksPerSecond;  // the streams are sent together, but for some seconds

int64_t GetDistance(int64_t a, int64_t b) {
    return std::abs(GetTimestampStep(a, b));
}

}  // namespace

SourceClock GuessedClock::Follow(int32_t streamID, int64_t timestamp, SourceClock told) {
    if (told.time == silent_) told.time = -1;
    Stream& stream = streams_.try_emplace(streamID, Stream{newest_.breaks}).first->second;
    if (timestamp != 0) Follow(stream, {streamID, timestamp, told.time});
    const bool isTold = told.time >= 0 && told.time != silent_;
    const int64_t guess = stream.breaks == newest_.breaks ? newest_.time : stream.last.timestamp;
    return {isTold ? told.time : std::max<int64_t>(guess, 0), told.breaks + stream.breaks};
}

void GuessedClock::Follow(Stream& stream, const Moment& now) {
    const int64_t last = stream.last.timestamp, distance = last != 0 ? GetDistance(last, now.timestamp) : 0,
                  distanceToOthers = GetDistance(newest_.time, now.timestamp);
    const bool comesLate = last == 0 && distanceToOthers > kMostApart;
    if (comesLate && newest_.breaks > 0) stream.breaks = newest_.breaks - 1;
    if (stream.breaks < newest_.breaks) {
        if (distanceToOthers < distance) stream.breaks = newest_.breaks;
    } else if (distance > kTicksPerSecond) {
        const int64_t sinceDoubt = GetDistance(doubtful_.timestamp, now.timestamp);
        if (doubtful_.timestamp == 0 || sinceDoubt > std::min(distance, kMostApart)) {
            doubtful_ = now;
            return;
        }
        const bool isSilent = now.told == doubtful_.told;
        if (IsJump(stream) && (isSilent || stream.last.told < 0)) {
            if (isSilent && now.told >= 0) {
                // The source tells its clock some packets behind the place where that has jumped.
                if (now.streamID != doubtful_.streamID || sinceDoubt < kTicksPerSecond) return;
                silent_ = now.told;
            }
            newest_ = {now.timestamp, ++stream.breaks};
        }
    }
    stream.last = now;
    if (stream.breaks == newest_.breaks &&
        (newest_.time < 0 || GetTimestampStep(newest_.time, now.timestamp) > 0))
        newest_.time = now.timestamp;
}

/// Else the stream has paused, and maybe all others, too.
bool GuessedClock::IsJump(const Stream& stream) const {
    const int64_t step = GetTimestampStep(stream.last.timestamp, doubtful_.timestamp);
    return step < -kTicksPerSecond ||
           (step > kMostApart && GetTimestampStep(newest_.time, doubtful_.timestamp) > kMostApart);
}
