#include "media/mpeg/StreamStart.h"

#include "core/MediaTime.h"
#include "media/mpeg/AccessUnitTimestamper.h"
#include "media/mpeg/ContainerDetection.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/StreamTimeline.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

constexpr int64_t kTimestampRange = int64_t(1) << 33;

struct FirstTimestamps {
    int64_t chosen = 0, video = 0;  // 0 none
    int32_t videoID = 0;
    int64_t earlySound = 0;  // of a source whose pictures begin much later
};

// Recordings begin anywhere, and some sound comes before their first picture. More of it belongs to the film.
constexpr int64_t kMostSoundBeforePictures = 3 * kTicksPerSecond;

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
    MPSPacket packet;
    while (demuxer.ReadNextPacket(packet)) {
        if (packet.pts == 0) continue;
        if (!packet.IsVideo() && soundPackets++ == 0) firstSound = packet.pts;
        const bool isChosen = std::any_of(chosen.begin(), chosen.end(), [&](const auto& stream) {
            return stream.streamID == packet.streamID && !IsSubtitleCodec(stream.codec);
        });
        if (packet.IsVideo() && (isChosen || timestamps.video == 0)) {
            timestamps.video = packet.pts;
            timestamps.videoID = packet.streamID;
            const int64_t lead = GetTimestampStep(firstSound, packet.pts);
            if (lead > kMostSoundBeforePictures && lead < soundPackets * kTicksPerSecond)
                timestamps.earlySound = firstSound;
            if (isChosen) return {packet.pts, packet.pts, packet.streamID, timestamps.earlySound};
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
    StreamTimeline timeline;
    timeline.Begin(firstTimestamp, 0);
    std::deque<TimedUnit> pictures;
    const std::unique_ptr<AccessUnitSplitter> splitter = AccessUnitSplitter::Create(video.codec);
    AccessUnitTimestamper timer(video.codec, video.streamID, timeline, pictures);
    const auto takeUnits = [&] {
        while (splitter->HasUnit()) timer.Add(splitter->TakeUnit());
    };
    MPSPacket packet;
    while (pictures.size() < most && demuxer.ReadNextPacket(packet)) {
        splitter->Add(packet);
        takeUnits();
    }
    if (pictures.size() < most) {
        splitter->Finish();
        takeUnits();
        timer.Finish();
    }
    return pictures;
}

/// How much earlier than the timestamp the first picture is shown.
int64_t FindLead(CMPSDemuxer& demuxer, const CMPSProvider::Stream& video, int64_t firstTimestamp) {
    constexpr size_t kEnough = 12;
    const std::deque<TimedUnit> pictures = ReadPictures(demuxer, video, firstTimestamp, kEnough);
    int64_t earliest = pictures.empty() ? 0 : INT64_MAX;
    for (const TimedUnit& timed : pictures) {
        // Those that need a picture from before the start can't be shown.
        const CodedPictureInfo& picture = timed.unit.picture;
        if (picture.frameType != 3 || picture.isGroupClosed) earliest = std::min(earliest, timed.time);
    }
    return earliest;
}

}  // namespace

TimestampRepair MeasureTimestamps(const std::shared_ptr<CBigFile>& file,
                                  const std::vector<CMPSProvider::Stream>& streams) {
    using enum TimestampRepair::Kind;
    std::vector<TimestampRepair::Stream> measured;
    for (const auto& [codec, id, frameRate, falseDuration] : streams) {
        const bool hasPictures = IsVideoCodec(codec) || codec == FourCC("c608");
        measured.push_back({id, hasPictures ? kPictures : IsSubtitleCodec(codec) ? kSubtitles : kSound});
    }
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
    const int64_t lead = FindLead(demuxer, {codec, timestamps.videoID}, timestamps.video);
    if (lead > kMostSoundBeforePictures) {  // no key picture came in all that time
        CMPSDemuxer whole(file);
        whole.RepairTimestamps(repair);
        whole.SetEnd(position + kFarthestKeyPicture);
        whole.Seek(position);
        const int64_t sound = FindSound(whole);
        if (sound != 0 && std::abs(GetTimestampStep(timestamps.video, sound)) < lead) return sound;
    }
    return (timestamps.video + lead) & (kTimestampRange - 1);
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
