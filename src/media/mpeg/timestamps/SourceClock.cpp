#include "media/mpeg/timestamps/SourceClock.h"

#include "core/MediaTime.h"

#include <algorithm>
#include <utility>

void SourceClockWatch::NoteSound() {
    hasSound_ = true;
    ++soundPackets_;
}

void SourceClockWatch::Note(int64_t time, int64_t longestHole) {
    Follow(time, longestHole, false);
}

bool SourceClockWatch::Note(const av::TSPacketRef& packet, int64_t longestHole) {
    const int pid = packet.GetPID(), counter = packet.GetContinuityCounter();
    const std::optional<Packet> last = std::exchange(lastPacket_, Packet{pid, counter});
    const bool goesOn =
        !last || last->pid != pid || counter == last->counter || counter == (last->counter + 1) % 16;
    bool isJumpAnnounced = false;
    const int64_t time = av::TSPacketGetPCR(packet, &isJumpAnnounced);
    if (time < 0) return false;
    if (isJumpAnnounced) ++clock_.breaks, clock_.time = -1;
    Follow(time, longestHole, !goesOn);
    return true;
}

/// Nobody may tell it while the pictures stand still: then sound goes on, or there is none in the source, and
/// nothing is missing. Else a long step is a jump.
void SourceClockWatch::Follow(int64_t time, int64_t longestHole, bool followsLoss) {
    const int64_t step = clock_.time < 0 ? 0 : (time - clock_.time) & 0x1FFFFFFFF;  // wraps with 33 bits
    const bool mayPause = hasSound_ ? soundPackets_ * kTicksPerSecond > step : !followsLoss;
    if (step > std::max((mayPause ? 3600 : 10) * kTicksPerSecond, longestHole)) ++clock_.breaks;
    clock_.time = time;
    soundPackets_ = 0;
}
