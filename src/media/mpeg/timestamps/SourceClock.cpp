#include "media/mpeg/timestamps/SourceClock.h"

#include "core/MediaTime.h"
#include "media/mpeg/PESHeaders.h"
#include "media/mpeg/timestamps/Timestamp.h"

#include <algorithm>
#include <utility>

void SourceClockWatch::NoteSound() {
    hasSound_ = true;
    ++soundPackets_;
}

void SourceClockWatch::Jump() {
    clock_ = {};
    counters_.clear();
    lacksPackets_ = hasPaused_ = hasEnded_ = false;
}

/// A clock that is only made of timestamps goes to and fro with those of the pictures.
void SourceClockWatch::Note(std::span<const uint8_t> pack, int64_t longestHole) {
    constexpr int64_t kFarthest = 10 * kTicksPerSecond;
    const int64_t time = ReadPackClock(pack), back = (clock_.time - time) & kTimestampMask;
    if (clock_.time >= 0 && !hasEnded_ && back > 0 && back <= kFarthest && RepeatsTimestamp(pack))
        clock_.time = time;
    else
        Follow(time, longestHole);
}

bool SourceClockWatch::Note(const av::TSPacketRef& packet, int64_t longestHole) {
    NoteCounter(packet);
    bool isJumpAnnounced = false;
    const int64_t time = av::TSPacketGetPCR(packet, &isJumpAnnounced);
    if (time < 0) return false;
    if (isJumpAnnounced) ++clock_.breaks, clock_.time = -1;
    Follow(time, longestHole);
    return true;
}

/// The clock may be told before the first packet behind a hole.
void SourceClockWatch::NoteCounter(const av::TSPacketRef& packet) {
    const int counter = packet.GetContinuityCounter();
    const auto [last, isFirst] = counters_.try_emplace(packet.GetPID(), counter);
    const bool goesOn = counter == last->second || counter == (last->second + 1) % 16;
    last->second = counter;
    if (goesOn) return;
    lacksPackets_ = true;
    if (std::exchange(hasPaused_, false)) ++clock_.breaks;
}

/// That a packet may hold. Some sources tell their clock so seldom that many come in between.
int64_t SourceClockWatch::GetLongestSound() const {
    constexpr int64_t kLongest = kTicksPerSecond;
    return heardPackets_ > 0 ? std::min(4 * heardTime_ / heardPackets_, kLongest) : kLongest;
}

/// Nobody may tell it while the pictures stand still: then sound goes on, or there is none in the source, and
/// nothing is missing. Else a long step is a jump.
void SourceClockWatch::Follow(int64_t time, int64_t longestHole) {
    const int64_t step = clock_.time < 0 ? 0 : (time - clock_.time) & kTimestampMask;
    const bool mayPause = hasSound_ ? soundPackets_ * GetLongestSound() > step : !lacksPackets_;
    const bool isLong = step > std::max(10 * kTicksPerSecond, longestHole);
    const bool isBreak = isLong && (!mayPause || hasEnded_ || step > 3600 * kTicksPerSecond);
    clock_.breaks += isBreak;
    hasPaused_ = isLong && !isBreak && !hasSound_;
    if (hasSound_ && !isBreak) {
        heardTime_ += step;
        heardPackets_ += soundPackets_;
    }
    clock_.time = time;
    soundPackets_ = 0;
    lacksPackets_ = hasEnded_ = false;
}
