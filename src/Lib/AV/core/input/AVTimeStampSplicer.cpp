#include "Lib/AV/core/input/AVTimeStampSplicer.h"

#include "Lib/AV/core/frames/AVStreamFormatTable.h"
#include "core/MediaTime.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <utility>

namespace av {
void AVTimeStampSplicer::Add(const AVFeedPacket& packet) {
    using enum StreamTimeline::Unit::Kind;
    if (packet.pts <= 0) return;
    const int64_t timestamp = packet.dts > 0 ? packet.dts : packet.pts;
    if (!std::exchange(hasBegun_, true)) timeline_.Begin(timestamp, timestamp);
    timeline_.GoOn();
    const AVStreamFormatRow* const row = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind);
    const StreamTimeline::Unit::Kind kind = !row                            ? kSubtitles
                                            : row->videoIndex != kVideoNone ? kPictures
                                                                            : kSound;
    const std::string_view contents(reinterpret_cast<const char*>(packet.payload.data()),
                                    packet.payload.size());
    timeline_.Add({.streamID = int32_t(kind),  // others may stand in where recordings were joined
                   .kind = kind,
                   .timestamp = timestamp,
                   .hasDecodingTime = kind == kSound || packet.dts > 0,
                   .clock = packet.clock,
                   .contents = std::hash<std::string_view>()(contents)});
}

bool AVTimeStampSplicer::SpliceNext(AVFeedPacket& packet) {
    if (packet.pts <= 0) return true;
    if (!timeline_.PrepareNext()) return false;
    const std::optional<int64_t> offset = timeline_.TakeNextOffset();
    const int64_t timestamp = packet.dts > 0 ? packet.dts : packet.pts;
    const int64_t time = timestamp + offset.value_or(0) + GetTimestampStep(timestamp, packet.pts);
    packet.pts = offset ? std::max<int64_t>(time, 1) : 0;
    return true;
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
    packet.pts = std::max<int64_t>(near + GetTimestampStep(near, packet.pts + offset), 1);
}

}  // namespace av
