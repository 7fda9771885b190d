#include "Lib/AV/core/input/AVTimeStampSplicer.h"

#include "Lib/AV/core/frames/AVStreamFormatTable.h"
#include "core/MediaTime.h"

#include <algorithm>
#include <utility>

namespace av {
namespace {

constexpr int64_t kMaxStepForward = 10 * kTicksPerSecond;
constexpr int64_t kMaxUsualStep = 2 * kTicksPerSecond;

}  // namespace

/// The stamp's offset, changed by whole turns so that the PTS comes nearest to it.
int64_t AVTimeStampSplicer::Unwrap(int64_t pts, const Stamp& near) {
    return near.pts + PTSDifference(pts + near.offset, near.pts) - pts;
}

void AVTimeStampSplicer::Lane::Add(const Stamp& stamp) {
    if (last && last->offset == stamp.offset && stamp.pts - last->pts < kMaxUsualStep) {
        longestStep = std::max(longestStep, stamp.pts - last->pts);
    }
    highest = highest - stamp.pts > kMaxUsualStep ? stamp.pts : std::max(highest, stamp.pts);
    previous = std::exchange(last, stamp);
}

int64_t AVTimeStampSplicer::FindOffset(const Lane& lane, const Lane& other, int64_t pts) {
    const int64_t others = other.last ? Unwrap(pts, *other.last) : 0;
    if (!lane.last) return others;
    // B pictures go back by less than the step before them.
    const int64_t maxStepBack = std::max(lane.longestStep, kTicksPerSecond / 2);
    const auto continues = [&](const Stamp& stamp) {
        const int64_t step = PTSDifference(pts + stamp.offset, stamp.pts);
        return step >= -maxStepBack && step <= kMaxStepForward;
    };
    if (continues(*lane.last)) return Unwrap(pts, *lane.last);
    // The last stamp was damaged.
    if (lane.previous && continues(*lane.previous)) return Unwrap(pts, *lane.previous);
    if (!other.last) return lane.GetEnd() - pts;

    // The other stream has passed the splice already, or it went on while this one rested.
    const bool isBesideOther = std::abs(pts + others - other.last->pts) <= kMaxStepForward;
    const bool hasOtherPassed = others != Unwrap(pts, *lane.last);
    if (isBesideOther && (hasOtherPassed || pts + others > lane.last->pts)) return others;
    return std::clamp(other.GetEnd(), lane.GetEnd(), lane.GetEnd() + kMaxUsualStep) - pts;
}

void AVTimeStampSplicer::Splice(AVFeedPacket& packet) {
    if (packet.pts <= 0) return;
    int64_t offset = 0;
    if (const AVStreamFormatRow* row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind)) {
        const bool isVideo = row->videoIndex != kVideoNone;
        Lane& lane = isVideo ? video_ : audio_;
        offset = FindOffset(lane, isVideo ? audio_ : video_, packet.pts);
        lane.Add({packet.pts + offset, offset});
    } else if (const std::optional<Stamp>& near = video_.last ? video_.last : audio_.last) {
        offset = Unwrap(packet.pts, *near);
    }
    packet.pts = std::max<int64_t>(packet.pts + offset, 1);
}

void AVTimeStampSplicer::SpliceReverse(AVFeedPacket& packet) {
    const AVStreamFormatRow* row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind);
    const bool isVideo = row && row->videoIndex != kVideoNone;
    if (isVideo && packet.flags & AVFeedPacket::kSegmentStart) isSegmentNew_ = true;
    if (packet.pts <= 0) return;
    if (isVideo && std::exchange(isSegmentNew_, false)) {
        const int64_t lead = packet.pts - packet.indexTime;
        // At first with room to go back to the start.
        int64_t offset = video_.last ? video_.last->offset : std::max<int64_t>(kTicksPerSecond - lead, 0);
        if (lastLead_ && std::abs(lead - *lastLead_) > kTicksPerSecond / 2) offset -= lead - *lastLead_;
        lastLead_ = lead;
        video_.last = {packet.pts + offset, offset};
    }
    if (video_.last) packet.pts = std::max<int64_t>(packet.pts + Unwrap(packet.pts, *video_.last), 1);
}

}  // namespace av
