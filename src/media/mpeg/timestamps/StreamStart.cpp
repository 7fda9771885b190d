#include "media/mpeg/timestamps/StreamStart.h"

#include "core/MediaTime.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "media/mpeg/timestamps/AccessUnitTimestamper.h"
#include "media/mpeg/timestamps/StreamTimeline.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <utility>

namespace {

struct FirstTimestamps {
    int64_t chosen = 0, video = 0;  // 0 none
    int64_t offset = 0;             // of the video's: where it lies on the common line
    int32_t videoID = 0;
    int64_t earlySound = 0;  // of a source whose pictures begin much later
};

// Recordings begin anywhere, and some sound comes before their first picture. More of it belongs to the film.
constexpr int64_t kMostSoundBeforePictures = 3 * kTicksPerSecond;

/// The packets that have timestamps, with these on one line: recordings may have been joined in the first
/// seconds.
class StampedPackets {
public:
    explicit StampedPackets(CMPSDemuxer& demuxer) : demuxer_(demuxer) {}

    bool ReadNext(MPSPacket& packet) {
        std::optional<int64_t> offset;  // none for a false timestamp
        while (!offset) {
            while (!timeline_.PrepareNext()) {
                if (!demuxer_.ReadNextPacket(packet)) {
                    if (packets_.empty()) return false;
                    timeline_.Finish();
                } else if (packet.pts != 0) {
                    Add(packet);
                }
            }
            packet = packets_.front();
            packets_.pop_front();
            offset = timeline_.TakeNextOffset();
        }
        offset_ = *offset;
        packet.pts += offset_;
        return true;
    }
    int64_t GetOffset() const { return offset_; }  // of the last one

private:
    void Add(MPSPacket packet) {
        using enum StreamTimeline::Unit::Kind;
        const int64_t timestamp = packet.dts != 0 ? packet.dts : packet.pts;
        if (!std::exchange(hasBegun_, true)) timeline_.Begin(timestamp, timestamp);
        timeline_.Add({.streamID = packet.streamID,
                       .kind = packet.IsVideo() ? kPictures : kSound,
                       .timestamp = timestamp,
                       .hasDecodingTime = !packet.IsVideo() || packet.dts != 0,
                       .clock = packet.clock});
        packet.payload = {};
        packets_.push_back(packet);
    }

    CMPSDemuxer& demuxer_;
    StreamTimeline timeline_;
    bool hasBegun_ = false;
    int64_t offset_ = 0;
    std::deque<MPSPacket> packets_;  // until the line is known there
};

FirstTimestamps FindTimestamps(const std::shared_ptr<CBigFile>& file, int64_t position,
                               const std::vector<CMPSProvider::Stream>& chosen,
                               const TimestampRepair& repair) {
    constexpr int64_t kFarthest = 8 << 20;
    const bool isVideoChosen = std::any_of(chosen.begin(), chosen.end(), [](const auto& stream) {
        return IsVideoCodec(stream.codec) || stream.codec == FourCC("c608");
    });
    FirstTimestamps timestamps;
    CMPSDemuxer demuxer(file);
    demuxer.RepairTimestamps(repair);
    demuxer.SetEnd(position + kFarthest);
    demuxer.Seek(position);
    int64_t firstSound = 0, soundPackets = 0;
    StampedPackets packets(demuxer);
    MPSPacket packet;
    while (packets.ReadNext(packet)) {
        if (!packet.IsVideo() && soundPackets++ == 0) firstSound = packet.pts;
        const bool isChosen = std::any_of(chosen.begin(), chosen.end(), [&](const auto& stream) {
            return stream.streamID == packet.streamID && !IsSubtitleCodec(stream.codec);
        });
        if (packet.IsVideo() && (isChosen || timestamps.video == 0)) {
            timestamps.video = packet.pts;
            timestamps.videoID = packet.streamID;
            timestamps.offset = packets.GetOffset();
            const int64_t lead = GetTimestampStep(firstSound, packet.pts);
            if (lead > kMostSoundBeforePictures && lead < soundPackets * kTicksPerSecond)
                timestamps.earlySound = firstSound;
            if (isChosen) return timestamps;
        }
        if (isChosen && timestamps.chosen == 0) timestamps.chosen = packet.pts;
        if (timestamps.chosen != 0 && timestamps.video != 0 && !isVideoChosen) break;
    }
    // Another program's pictures may go by another clock.
    constexpr int64_t kTogether = 10 * kTicksPerSecond;
    if (timestamps.chosen != 0 && std::abs(timestamps.video - timestamps.chosen) > kTogether)
        timestamps.video = 0;
    return timestamps;
}

/// The first timestamp of sound; 0 when there is none nearby.
int64_t FindSound(CMPSDemuxer& demuxer) {
    MPSPacket packet;
    while (demuxer.ReadNextPacket(packet))
        if (!packet.IsVideo() && packet.pts != 0) return packet.pts;
    return 0;
}

/// The pictures that the demuxer delivers from its place on, with times around the first timestamp.
std::deque<TimedUnit> ReadPictures(CMPSDemuxer& demuxer, const CMPSProvider::Stream& video,
                                   int64_t firstTimestamp, size_t most) {
    AccessUnitQueue queue;
    queue.Begin(firstTimestamp, 0);
    std::deque<TimedUnit> pictures;
    const std::unique_ptr<AccessUnitSplitter> splitter = AccessUnitSplitter::Create(video.codec);
    AccessUnitTimestamper timer(video.codec, video.streamID, pictures);
    const auto takeUnits = [&] {
        while (splitter->HasUnit()) queue.Add(timer, video.codec, splitter->TakeUnit());
    };
    MPSPacket packet;
    while (pictures.size() < most && demuxer.ReadNextPacket(packet)) {
        splitter->Add(packet);
        takeUnits();
    }
    if (pictures.size() < most) {
        splitter->Finish();
        takeUnits();
        queue.Finish();
        timer.Finish();
    }
    return pictures;
}

/// Of the timestamps at this place, where the clock may have jumped since the start.
int64_t FindOffset(const std::shared_ptr<CBigFile>& file, int64_t start, int64_t position,
                   const TimestampRepair& repair) {
    CMPSDemuxer demuxer(file);
    demuxer.RepairTimestamps(repair);
    demuxer.Seek(start);
    StampedPackets packets(demuxer);
    MPSPacket packet;
    while (packets.ReadNext(packet) && packet.position < position) {
    }
    return packets.GetOffset();
}

struct FirstPicture {
    int64_t timestamp = 0;
    int64_t position = 0;
    bool followsBreak = false;
};

FirstPicture FindFirstPicture(CMPSDemuxer& demuxer, const CMPSProvider::Stream& video,
                              int64_t firstTimestamp) {
    constexpr size_t kEnough = 12;
    const std::deque<TimedUnit> pictures = ReadPictures(demuxer, video, firstTimestamp, kEnough);
    if (pictures.empty()) return {.timestamp = firstTimestamp};
    int64_t earliest = INT64_MAX;
    for (const TimedUnit& timed : pictures) {
        // Those that need a picture from before the start can't be shown.
        const CodedPictureInfo& picture = timed.unit.picture;
        if (picture.frameType != 3 || picture.isGroupClosed) earliest = std::min(earliest, timed.time);
    }
    const auto stamped =
        std::ranges::find_if(pictures, [](const TimedUnit& timed) { return timed.unit.GetTimestamp() != 0; });
    const AccessUnit& first = (stamped != pictures.end() ? *stamped : pictures.front()).unit;
    // The clock may be told only behind it.
    const bool followsBreak = first.clock.breaks > 0 || GetDistance(first.offset, -firstTimestamp) != 0;
    return {earliest - first.offset, first.position, followsBreak};
}

}  // namespace

TimestampRepair MeasureTimestamps(const std::shared_ptr<CBigFile>& file,
                                  const std::vector<CMPSProvider::Stream>& streams) {
    std::vector<int32_t> measured;
    for (const CMPSProvider::Stream& stream : streams) measured.push_back(stream.streamID);
    return {file, measured};
}

int64_t FindStartTimestamp(const std::shared_ptr<CBigFile>& file,
                           const std::vector<CMPSProvider::Stream>& chosen, const TimestampRepair& repair) {
    const int64_t position = FindContent(*file);
    const FirstTimestamps timestamps = FindTimestamps(file, position, chosen, repair);
    if (timestamps.video == 0) return timestamps.chosen;
    if (timestamps.earlySound != 0) return timestamps.earlySound;
    CMPSDemuxer demuxer(file);
    demuxer.RepairTimestamps(repair);
    demuxer.SelectStreams({&timestamps.videoID, 1});
    demuxer.SetEnd(position + kFarthestKeyPicture);
    demuxer.Seek(position);

    const auto known = std::find_if(chosen.begin(), chosen.end(), [&](const auto& stream) {
        return stream.streamID == timestamps.videoID && IsVideoCodec(stream.codec);
    });
    const OSType codec = known != chosen.end() ? known->codec : DetectVideoCodec(demuxer);
    if (codec == 0) return timestamps.video;
    demuxer.Seek(position);
    const int64_t timestamp = timestamps.video - timestamps.offset;
    const FirstPicture first = FindFirstPicture(demuxer, {codec, timestamps.videoID}, timestamp);
    const int64_t lead = first.followsBreak ? 0 : GetTimestampStep(timestamp, first.timestamp);
    if (lead > kMostSoundBeforePictures) {  // no key picture came in all that time
        CMPSDemuxer whole(file);
        whole.RepairTimestamps(repair);
        whole.SetEnd(position + kFarthestKeyPicture);
        whole.Seek(position);
        const int64_t sound = FindSound(whole);
        if (sound != 0 && std::abs(GetTimestampStep(timestamps.video, sound)) < lead) return sound;
    }
    const int64_t offset =
        first.followsBreak ? FindOffset(file, position, first.position, repair) : timestamps.offset;
    return (first.timestamp + offset) & kTimestampMask;
}

int64_t MeasureFromTimestamp(const std::shared_ptr<CBigFile>& file, int64_t position, int64_t timestamp,
                             const CMPSProvider::Stream& video, const TimestampRepair& repair) {
    CMPSDemuxer demuxer(file);
    demuxer.RepairTimestamps(repair);
    demuxer.SelectStreams({&video.streamID, 1});
    demuxer.Seek(position);
    int64_t end = 0;
    for (const TimedUnit& timed : ReadPictures(demuxer, video, timestamp, SIZE_MAX))
        end = std::max<int64_t>(end, timed.time + std::llround(timed.unit.duration));
    return end;
}
