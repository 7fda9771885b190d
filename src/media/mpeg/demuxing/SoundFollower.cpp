#include "media/mpeg/demuxing/SoundFollower.h"

#include "core/MediaTime.h"
#include "media/mpeg/CMPSDemuxer.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "media/mpeg/timestamps/Timestamp.h"

#include <algorithm>
#include <utility>

namespace {

/// The streams of a kind in the next seconds, no farther than the clock goes on; up to the awaited one.
/// Nothing where the clock jumps all the time.
std::set<int32_t> ReadNext(const std::shared_ptr<CBigFile>& file, int64_t position,
                           SoundFollower::IsOfKind isOfKind, int32_t awaited) {
    constexpr int64_t kEnough = 5 * kTicksPerSecond, kLeast = kTicksPerSecond / 2, kFarthest = 16 << 20;
    CMPSDemuxer demuxer(file);
    demuxer.SetEnd(position + kFarthest);
    demuxer.Seek(position);
    std::set<int32_t> found;
    MPSPacket packet;
    ClockReading first, last;
    while (demuxer.ReadNextPacket(packet)) {
        if (first.time == 0) first = last = packet.clock;
        if (packet.clock.breaks != first.breaks) break;
        last = packet.clock;
        if (isOfKind(packet.streamID)) found.insert(packet.streamID);
        if (packet.streamID == awaited || ((last.time - first.time) & kTimestampMask) > kEnough) break;
    }
    const bool isLong = ((last.time - first.time) & kTimestampMask) >= kLeast;
    return isLong || found.contains(awaited) ? found : std::set<int32_t>();
}

}  // namespace

void SoundFollower::Choose(int32_t streamID) {
    *this = SoundFollower(isOfKind_);
    chosen_ = streamID;
    mayChange_ = true;
}

void SoundFollower::Jump(int64_t position) {
    standIn_ = clock_ = -1;
    searches_ = nextSearch_ = 0;
    mayChange_ = position > 0;
}

void SoundFollower::NoteClock(int64_t time) {
    const int64_t last = std::exchange(clock_, time);
    mayChange_ |= last >= 0 && ((time - last) & kTimestampMask) > kTicksPerSecond;
}

int32_t SoundFollower::Follow(int32_t streamID, int64_t position, const std::shared_ptr<CBigFile>& file) {
    if (chosen_ < 0) return -1;
    const bool mayChange = std::exchange(mayChange_, false);
    hasChosen_ = streamID == chosen_ || (hasChosen_ && !mayChange);
    if (streamID == chosen_) {
        standIn_ = -1;
    } else if (mayChange && streamID != standIn_ && position < nextSearch_) {
        mayChange_ = true;
    } else if (mayChange && streamID != standIn_) {
        standIn_ = beside_.contains(streamID) ? -1 : FindStandIn(position, file);
        if (standIn_ >= 0) {
            standIns_.insert(standIn_);
            searches_ = nextSearch_ = 0;
        }
    } else if (hasChosen_) {
        beside_.insert(streamID);
    }
    return standIn_;
}

/// Tracks may pause, or begin later than others. So it must be one that the film didn't begin with, in place
/// of one that it did.
int32_t SoundFollower::FindStandIn(int64_t position, const std::shared_ptr<CBigFile>& file) {
    constexpr int64_t kRest = 4 << 10, kLongest = 256 << 10;  // some clocks jump all the time
    nextSearch_ = position + std::min(kRest * searches_++, kLongest);
    const std::set<int32_t> here = ReadNext(file, position, isOfKind_, chosen_);
    if (here.contains(chosen_)) beside_.insert(here.begin(), here.end());
    if (here.empty() || here.contains(chosen_)) return -1;
    const std::set<int32_t> first = ReadNext(file, FindContent(*file), isOfKind_, -1);
    if (!first.contains(chosen_)) return -1;
    const auto isNew = [&](int32_t id) { return !first.contains(id) && !beside_.contains(id); };
    const auto found = std::ranges::find_if(here, isNew);
    return found == here.end() ? -1 : *found;
}
