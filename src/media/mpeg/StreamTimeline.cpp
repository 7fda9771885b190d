#include "media/mpeg/StreamTimeline.h"

#include "core/MediaTime.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr int64_t kHour = 3600 * kTicksPerSecond;
constexpr int64_t kRange = int64_t(1) << 33;
constexpr size_t kMaxCounts = 4;

/// The value that differs from this one by whole ranges of the timestamps and lies nearest to the time.
int64_t Unwrap(int64_t value, int64_t time) {
    const int64_t ranges = (time - value + (time >= value ? kRange / 2 : -kRange / 2)) / kRange;
    return value + ranges * kRange;
}

constexpr int64_t kMostBetweenStarts = 30 * kTicksPerSecond;  // of streams whose pictures last for seconds
constexpr int64_t kMostAhead =
    10 * kTicksPerSecond;  // of the clock: data comes some time before it is needed

}  // namespace

int64_t GetTimestampStep(int64_t from, int64_t to) {
    return Unwrap(to - from, 0);
}

bool KeepsStep(int64_t timestamp, const SourceClock& clock) {
    const int64_t lead = GetTimestampStep(clock.time, timestamp);
    return clock.time >= 0 && lead >= -kTicksPerSecond && lead <= kMostAhead;
}

int64_t GetTimeInPiece(int64_t timestamp, int64_t estimate) {
    return std::abs(timestamp - estimate) < estimate / 2 ? timestamp : estimate;
}

void StreamTimeline::Begin(int64_t timestamp, int64_t time) {
    offsets_ = {time - timestamp};
    latest_ = lastEnd_ = time;
    steady_.reset();
    hole_.reset();
}

bool StreamTimeline::IsAheadOfClock(int64_t timestamp, const SourceClock& clock) const {
    const int64_t lead = GetTimestampStep(clock.time, timestamp);
    return steady_ && steady_->clockBreaks == clock.breaks && lead > kMostAhead && lead < kHour;
}

int64_t StreamTimeline::Find(int64_t timestamp, int64_t time) const {
    int64_t nearest = Unwrap(timestamp + offsets_.back(), time);
    for (const int64_t offset : offsets_) {
        const int64_t candidate = Unwrap(timestamp + offset, time);
        if (std::abs(candidate - time) < std::abs(nearest - time)) nearest = candidate;
    }
    return nearest;
}

int64_t StreamTimeline::Map(int64_t timestamp, const SourceClock& clock, int64_t expected,
                            bool clockHasJumped, bool isSlideShow, int64_t reordering) {
    const bool keepsStep = KeepsStep(timestamp, clock);
    const bool isSteady = keepsStep && steady_ && steady_->clockBreaks == clock.breaks;
    // A stream may begin, or go on, only in a recording that was joined on: there the others go on as well.
    // Where the clock never jumped, the others just came early, as the music of a slide show does.
    const bool isJoined = clock.time < 0 || clock.breaks > 0;
    const bool isBehindBreak = keepsStep && steady_ && clock.breaks > steady_->clockBreaks;
    const int64_t earliest = latest_ - (isBehindBreak ? kTicksPerSecond : kMostBetweenStarts);
    const bool isAwaited = expected != kNoTime && (!isBehindBreak || expected >= earliest);
    if (isJoined && !isAwaited && Find(timestamp, latest_) < earliest)
        expected = std::clamp(lastEnd_, latest_, latest_ + kTicksPerSecond);
    int64_t time;
    bool goesOn = true;
    if (isSteady && !clockHasJumped) {
        time = Unwrap(timestamp + steady_->offset, latest_);
    } else if (expected == kNoTime) {
        time = Find(timestamp, latest_);
    } else {
        time = isSteady ? Unwrap(timestamp + steady_->offset, latest_) : Find(timestamp, expected);
        const int64_t step = time - expected;
        const int64_t mostBack = clockHasJumped ? kTicksPerSecond / 10 : kTicksPerSecond;
        const int64_t mostAhead = isSlideShow      ? 60 * kTicksPerSecond
                                  : clockHasJumped ? kTicksPerSecond / 4
                                                   : 10 * kTicksPerSecond;
        // Where other streams already are, or have passed, it is only this one that paused. None goes back.
        const bool isPause = isSteady || time <= latest_ + kTicksPerSecond;
        goesOn = step >= -mostBack - reordering && (step <= mostAhead + reordering || isPause);
        if (!goesOn) {
            if (offsets_.size() == kMaxCounts) offsets_.erase(offsets_.begin());
            time = expected;
            if (const std::optional<Hole> hole = std::exchange(hole_, std::nullopt)) {
                time = std::max(time, hole->pieceStart + GetTimeInPiece(timestamp, hole->timeInPiece));
            }
            offsets_.push_back(time - timestamp);
        }
    }
    // A picture before a pause comes late: only the next one tells that it is whole.
    latest_ = goesOn ? std::max(latest_, time) : time;
    if (keepsStep && (!goesOn || !steady_ || clock.breaks > steady_->clockBreaks))
        steady_ = {clock.breaks, time - timestamp};
    return time;
}
