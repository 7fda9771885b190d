#include "media/mpeg/StreamStart.h"

#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/StreamLayout.h"
#include "media/mpeg/UnitTimer.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {

constexpr int64_t kFarthest = 8 << 20;
constexpr int64_t kStampRange = int64_t(1) << 33;

struct FirstStamps {
    int64_t chosen = 0, video = 0;  // 0 none
    int32_t videoID = 0;
};

FirstStamps FindStamps(const std::shared_ptr<CBigFile>& file, int64_t position,
                       const std::vector<CMPSProvider::Stream>& chosen) {
    const bool isVideoChosen = std::any_of(chosen.begin(), chosen.end(), [](const auto& stream) {
        return IsVideoCodec(stream.codec) || stream.codec == FourCC("c608");
    });
    FirstStamps stamps;
    CMPSDemuxer demuxer;
    if (demuxer.Open({}, {}, file) != noErr) return stamps;
    demuxer.SetEnd(position + kFarthest);
    demuxer.Seek(position);
    MPSPacket packet;
    while (demuxer.ReadNextPacket(packet)) {
        if (packet.pts == 0) continue;
        const bool isChosen = std::any_of(chosen.begin(), chosen.end(), [&](const auto& stream) {
            return stream.streamID == packet.streamID && !IsSubtitleCodec(stream.codec);
        });
        if (packet.IsVideo() && (isChosen || stamps.video == 0)) {
            stamps.video = packet.pts;
            stamps.videoID = packet.streamID;
            if (isChosen) return {packet.pts, packet.pts, packet.streamID};
        }
        if (isChosen && stamps.chosen == 0) stamps.chosen = packet.pts;
        if (stamps.chosen != 0 && stamps.video != 0 && !isVideoChosen) break;
    }
    // Another program's pictures may go by another clock.
    constexpr int64_t kTogether = 10 * 90000;
    if (stamps.chosen != 0 && std::abs(stamps.video - stamps.chosen) > kTogether) stamps.video = 0;
    return stamps;
}

/// The pictures that the demuxer delivers from its place on, with times around the first stamp.
std::deque<TimedUnit> ReadPictures(CMPSDemuxer& demuxer, const CMPSProvider::Stream& video,
                                   int64_t firstStamp, size_t most) {
    StreamTimeline timeline;
    timeline.Begin(firstStamp, 0);
    std::deque<TimedUnit> pictures;
    const std::unique_ptr<UnitCutter> cutter = UnitCutter::Create(video.codec);
    UnitTimer timer(video.codec, video.streamID, timeline, pictures);
    const auto takeUnits = [&] {
        while (cutter->HasUnit()) timer.Add(cutter->TakeUnit());
    };
    MPSPacket packet;
    while (pictures.size() < most && demuxer.ReadNextPacket(packet)) {
        cutter->Add(packet);
        takeUnits();
    }
    if (pictures.size() < most) {
        cutter->Finish();
        takeUnits();
        timer.Finish();
    }
    return pictures;
}

/// How much earlier than the stamp the first picture is shown.
int64_t FindLead(CMPSDemuxer& demuxer, const CMPSProvider::Stream& video, int64_t firstStamp) {
    constexpr size_t kEnough = 12;
    const std::deque<TimedUnit> pictures = ReadPictures(demuxer, video, firstStamp, kEnough);
    int64_t earliest = pictures.empty() ? 0 : INT64_MAX;
    for (const TimedUnit& timed : pictures) {
        // Those that need a picture from before the start can't be shown.
        const PictureFacts& picture = timed.unit.picture;
        if (picture.frameType != 3 || picture.isGroupClosed) earliest = std::min(earliest, timed.time);
    }
    return earliest;
}

}  // namespace

int64_t FindFirstStamp(const std::shared_ptr<CBigFile>& file, int64_t position,
                       const std::vector<CMPSProvider::Stream>& chosen) {
    const FirstStamps stamps = FindStamps(file, position, chosen);
    return stamps.video != 0 ? stamps.video : stamps.chosen;
}

int64_t FindStartStamp(const std::shared_ptr<CBigFile>& file, int64_t position,
                       const std::vector<CMPSProvider::Stream>& chosen) {
    const FirstStamps stamps = FindStamps(file, position, chosen);
    CMPSDemuxer demuxer;
    if (stamps.video == 0 || demuxer.Open({}, {}, file) != noErr) return stamps.chosen;
    demuxer.SelectStreams({&stamps.videoID, 1});
    demuxer.SetEnd(position + kFarthest);
    demuxer.Seek(position);

    const auto known = std::find_if(chosen.begin(), chosen.end(), [&](const auto& stream) {
        return stream.streamID == stamps.videoID && IsVideoCodec(stream.codec);
    });
    const OSType codec = known != chosen.end() ? known->codec : DetectVideoCodec(demuxer);
    if (codec == 0) return stamps.video;
    demuxer.Seek(position);
    return (stamps.video + FindLead(demuxer, {codec, stamps.videoID}, stamps.video)) & (kStampRange - 1);
}

int64_t MeasureFromStamp(const std::shared_ptr<CBigFile>& file, int64_t position, int64_t stamp,
                         const CMPSProvider::Stream& video) {
    CMPSDemuxer demuxer;
    if (demuxer.Open({}, {}, file) != noErr) return 0;
    demuxer.SelectStreams({&video.streamID, 1});
    demuxer.Seek(position);
    int64_t end = 0;
    for (const TimedUnit& timed : ReadPictures(demuxer, video, stamp, SIZE_MAX))
        end = std::max<int64_t>(end, timed.time + std::llround(timed.unit.duration));
    return end;
}
