#include "Lib/AV/core/input/AVTimeStampSplicer.h"

#include "Lib/AV/core/frames/AVStreamFormatTable.h"
#include "core/MediaTime.h"

#include <algorithm>

namespace av {
namespace {

constexpr int64_t kMaxStepForward = 10 * kTicksPerSecond;
constexpr int64_t kMaxReorderedPictures = 8;

/// The offset that brings a stamp nearest to a time, whole turns apart from the given one.
int64_t Unwrap(int64_t pts, int64_t offset, int64_t time) {
    return time + PTSDifference(pts + offset, time) - pts;
}

}  // namespace

bool AVTimeStampSplicer::Lane::Continues(int64_t pts) const {
    const int64_t maxStepBack =
        std::clamp(kMaxReorderedPictures * step, kTicksPerSecond, 4 * kTicksPerSecond);
    return pts - *last >= -maxStepBack && pts - *last <= kMaxStepForward;
}

int64_t AVTimeStampSplicer::FindOffset(const Lane& lane, const Lane& other, int64_t pts) {
    if (!lane.last) return other.last ? Unwrap(pts, other.offset, *other.last) : 0;
    const int64_t own = Unwrap(pts, lane.offset, *lane.last);
    if (lane.Continues(pts + own)) return own;
    if (other.last) {
        // The other stream has passed the splice already, or it went on while this one rested.
        const int64_t others = Unwrap(pts, other.offset, *other.last);
        const bool isBesideOther = std::abs(pts + others - *other.last) <= kMaxStepForward;
        const bool hasPassed =
            others != own && isBesideOther && pts + others > *lane.last - 2 * kTicksPerSecond;
        if (hasPassed || (isBesideOther && pts + others > *lane.last)) return others;
    }
    return lane.highest + lane.step - pts;
}

void AVTimeStampSplicer::Splice(AVFeedPacket& packet) {
    if (packet.pts <= 0) return;
    const AVStreamFormatRow* row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind);
    if (!row) {
        const Lane& lane = video_.last ? video_ : audio_;
        if (lane.last)
            packet.pts = std::max<int64_t>(packet.pts + Unwrap(packet.pts, lane.offset, *lane.last), 1);
        return;
    }
    const bool isVideo = row->videoIndex != kVideoNone;
    Lane& lane = isVideo ? video_ : audio_;
    lane.offset = FindOffset(lane, isVideo ? audio_ : video_, packet.pts);
    const int64_t pts = packet.pts + lane.offset;

    // One picture is the smallest step there is; an audio packet lasts as long as the one before.
    const int64_t step = std::abs(pts - lane.last.value_or(pts));
    if (step > 0 && step < kTicksPerSecond && (!isVideo || lane.step == 0 || step < lane.step))
        lane.step = step;
    lane.highest = std::max(lane.highest, pts);
    lane.last = pts;
    packet.pts = std::max<int64_t>(pts, 1);
}

void AVTimeStampSplicer::SpliceReverse(AVFeedPacket& packet) {
    const AVStreamFormatRow* row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind);
    const bool isVideo = row && row->videoIndex != kVideoNone;
    if (isVideo && packet.flags & AVFeedPacket::kSegmentStart) isSegmentNew_ = true;
    if (packet.pts <= 0) return;
    if (isVideo && std::exchange(isSegmentNew_, false)) {
        const int64_t lead = packet.pts - packet.indexTime;
        if (!lastLead_) {
            video_.offset = std::max<int64_t>(kTicksPerSecond - lead, 0);  // room to go back to the start
        } else if (std::abs(lead - *lastLead_) > kTicksPerSecond / 2) {
            video_.offset -= lead - *lastLead_;
        }
        lastLead_ = lead;
        video_.last = packet.pts + video_.offset;
    }
    if (video_.last)
        packet.pts = std::max<int64_t>(packet.pts + Unwrap(packet.pts, video_.offset, *video_.last), 1);
}

}  // namespace av
