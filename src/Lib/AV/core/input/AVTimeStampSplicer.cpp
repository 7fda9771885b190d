#include "Lib/AV/core/input/AVTimeStampSplicer.h"

#include "Lib/AV/core/frames/AVStreamFormatTable.h"
#include "core/MediaTime.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace av {
namespace {

constexpr int64_t kMaxUsualStep = 2 * kTicksPerSecond;

}  // namespace

/// Not every frame has a stamp, so the next one may be a longest step away.
void AVTimeStampSplicer::StreamStamps::Add(int64_t time) {
    const int64_t step = time - std::exchange(last, time);
    if (next == kNone || highest - time > kMaxUsualStep)
        highest = time;
    else if (step < kMaxUsualStep)
        longestStep = std::max(longestStep, step);
    highest = std::max(highest, time);
    nextBefore = std::exchange(next, highest + longestStep);
    pause = 0;
}

/// One damaged stamp of the other stream makes no pause.
void AVTimeStampSplicer::StreamStamps::NotePause(int64_t othersStep) {
    pause += std::clamp<int64_t>(othersStep, 0, kMaxUsualStep / 2);
}

/// B pictures go back by less than the step before them.
int64_t AVTimeStampSplicer::StreamStamps::GetMostBack() const {
    return next == kNone ? 0 : next - last + std::max(longestStep, kTicksPerSecond / 2);
}

void AVTimeStampSplicer::Splice(AVFeedPacket& packet) {
    if (packet.pts <= 0) return;
    if (!std::exchange(hasBegun_, true)) timeline_.Begin(packet.pts, packet.pts);
    int64_t time;
    if (const AVStreamFormatRow* row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind)) {
        const bool isVideo = row->videoIndex != kVideoNone;
        StreamStamps &stream = isVideo ? video_ : audio_, &other = isVideo ? audio_ : video_;
        // The last stamp may have been damaged. Then the one before it goes on.
        const auto goesOnFrom = [&](int64_t next) {
            return next != StreamStamps::kNone &&
                   std::abs(timeline_.Find(packet.pts, next) - next) < kMaxUsualStep;
        };
        const bool wasDamaged = !goesOnFrom(stream.next) && goesOnFrom(stream.nextBefore);
        constexpr int64_t kAllowedAnyway = kTicksPerSecond;  // by the time line
        int64_t expected = wasDamaged ? stream.nextBefore : stream.next;
        if (stream.pause > kMaxUsualStep)
            expected = expected == StreamStamps::kNone ? other.highest : expected + stream.pause;
        time = timeline_.Map(packet.pts, {}, expected, false, false, stream.GetMostBack() - kAllowedAnyway);
        const int64_t before = stream.next == StreamStamps::kNone ? time : stream.highest;
        stream.Add(time);
        other.NotePause(stream.highest - before);
    } else {
        time = timeline_.MapSparse(packet.pts);
    }
    packet.pts = std::max<int64_t>(time, 1);
}

void AVTimeStampSplicer::SpliceReverse(AVFeedPacket& packet) {
    const AVStreamFormatRow* row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind);
    const bool isVideo = row && row->videoIndex != kVideoNone;
    if (isVideo && packet.flags & AVFeedPacket::kSegmentStart) isSegmentNew_ = true;
    if (packet.pts <= 0) return;
    if (isVideo && std::exchange(isSegmentNew_, false)) {
        const int64_t lead = packet.pts - packet.indexTime;
        // At first with room to go back to the start.
        int64_t offset = lastSegment_ ? lastSegment_->offset : std::max<int64_t>(kTicksPerSecond - lead, 0);
        if (lastLead_ && std::abs(lead - *lastLead_) > kTicksPerSecond / 2) offset -= lead - *lastLead_;
        lastLead_ = lead;
        lastSegment_ = {packet.pts + offset, offset};
    }
    if (!lastSegment_) return;
    const auto [near, offset] = *lastSegment_;
    packet.pts = std::max<int64_t>(near + PTSDifference(packet.pts + offset, near), 1);
}

}  // namespace av
