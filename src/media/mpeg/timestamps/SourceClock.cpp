#include "media/mpeg/timestamps/SourceClock.h"

#include "core/MediaTime.h"
#include "media/mpeg/PESHeaders.h"

#include <algorithm>
#include <utility>

void SourceClock::NoteSound() {
    hasSound_ = true;
    ++soundPackets_;
}

void SourceClock::Jump() {
    last_ = {};
    counters_.clear();
    lacksPackets_ = hasEnded_ = false;
    doubt_ = 0;
}

/// A clock that is only made of timestamps goes to and fro with those of the pictures.
void SourceClock::Note(std::span<const uint8_t> pack, int64_t longestHole) {
    const int64_t time = std::max<int64_t>(ReadPackClock(pack), 1),
                  back = (last_.time - time) & kTimestampMask;
    if (last_.time != 0 && !hasEnded_ && back > 0 && back <= kMostApart && RepeatsTimestamp(pack))
        last_.time = time;
    else
        Follow(time, longestHole);
}

bool SourceClock::Note(const av::TSPacketRef& packet, int64_t longestHole) {
    countsPackets_ = true;
    if (LosesPackets(packet)) {
        lacksPackets_ = true;
        last_.isLoss |= doubt_ != 0;
    }
    counters_[packet.GetPID()] = packet.GetContinuityCounter();
    bool isJumpAnnounced = false;
    const int64_t time = av::TSPacketGetPCR(packet, &isJumpAnnounced);
    if (time < 0) return false;
    if (isJumpAnnounced) last_ = {0, last_.breaks + 1};
    Follow(std::max<int64_t>(time, 1), longestHole);
    return true;
}

bool SourceClock::LosesPackets(const av::TSPacketRef& packet) const {
    const auto last = counters_.find(packet.GetPID());
    if (lacksPackets_ || last == counters_.end()) return false;
    const int step = (packet.GetContinuityCounter() - last->second) & 15;
    return step > 1;
}

/// Some sources tell their clock so seldom that many come in between.
int64_t SourceClock::GetLongestPacketOfSound() const {
    constexpr int64_t kLongest = kTicksPerSecond;
    return heardPackets_ > 0 ? std::min(4 * heardTime_ / heardPackets_, kLongest) : kLongest;
}

void SourceClock::Follow(int64_t time, int64_t longestHole) {
    constexpr int64_t kLongestLoss = 10 * kTicksPerSecond;
    const int64_t step = last_.time == 0 ? 0 : (time - last_.time) & kTimestampMask;
    // A single packet of sound may come where the clock jumps.
    const bool hasGoneOn = soundPackets_ > 1 && soundPackets_ * GetLongestPacketOfSound() > step;
    const bool mayPause = hasSound_ ? hasGoneOn : !lacksPackets_;
    const bool isPause = mayPause && !hasEnded_ && step <= kLongestPause;
    // Sound that is there doesn't pause.
    const bool mayLack = lacksPackets_ || !countsPackets_ || silence_ > kTicksPerSecond;
    const int64_t longest =
        mayLack ? kLongestLoss : std::clamp(4 * lastStep_, kTicksPerSecond / 4, kLongestLoss);
    const bool isBreak = step > std::max(longest, longestHole) && !isPause;
    if (step > 0) lastStep_ = step;
    if (hasSound_ && !isBreak) {
        heardTime_ += step;
        heardPackets_ += soundPackets_;
    }
    silence_ = soundPackets_ > 0 ? 0 : silence_ + (isBreak ? 0 : step);
    last_ = {time, last_.breaks + isBreak, last_.isLoss && !isBreak};
    // Behind a loss the clock may come before the packets that show it.
    if (isBreak)
        doubt_ = step <= kLongestLoss ? time : 0;
    else if (GetDistance(doubt_, time) > kTicksPerSecond / 10)
        doubt_ = 0;
    soundPackets_ = 0;
    lacksPackets_ = hasEnded_ = false;
}
