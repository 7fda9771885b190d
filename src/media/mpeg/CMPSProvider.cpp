#include "media/mpeg/CMPSProvider.h"

#include "core/MediaTime.h"
#include "media/mpeg/AccessUnitTimestamper.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/StreamSplitter.h"
#include "media/mpeg/StreamStart.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

namespace {

constexpr int64_t kMegabyte = 1 << 20;

struct ChosenStream {
    OSType codec;  // as it was asked for
    int32_t streamID;
    StreamSplitter splitter;
    AccessUnitTimestamper timer;
};

}  // namespace

struct CMPSProvider::Reader {
    explicit Reader(CMPSProvider& provider) : provider(provider) {}

    OSStatus Choose();
    void Restart(int64_t position);
    void SetTimeline(int64_t position);
    void FindClockStarts();
    void NoteClockStart(int64_t before, int64_t behind, int64_t time);
    double MeasureTicksPerByte();
    int64_t MeasureLead();
    int64_t FindTimeAt(int64_t position);
    const MPSAccessUnit* ReadMainUnit();
    void SeekByCounting(int64_t time);
    bool Fill();
    bool IsElementary() const { return provider.GetLayout() == Layout::kElementaryStream; }

    CMPSProvider& provider;
    CFileRangeList ranges;
    std::vector<Stream> wanted;
    std::deque<ChosenStream> streams;
    StreamTimeline timeline;
    std::vector<int64_t> firstTimestamps;  // of each range, -1 not looked for yet, 0 none
    struct ClockStart {
        int64_t position;  // right behind the last picture before it
        int64_t timestamp, time;
    };
    std::optional<std::vector<ClockStart>> clockStarts;  // behind the first; null: not looked for yet
    std::deque<TimedUnit> ready;
    TimedUnit current;
    MPSAccessUnit answer;
    bool isFinished = false;
    double ticksPerByte = 0;  // of an elementary stream, which has no timestamps; 0 not measured yet
    int64_t lead = 0;         // when its first picture is shown
};

CMPSProvider::CMPSProvider() : reader_(std::make_unique<Reader>(*this)) {}
CMPSProvider::~CMPSProvider() = default;

OSStatus CMPSProvider::OpenStream(const TFSSpec& source, OSType codec, int32_t, int32_t streamID,
                                  const CFileRangeList& ranges, std::shared_ptr<CBigFile> openFile) {
    return OpenStreams(source, {{codec, streamID}}, ranges, std::move(openFile));
}

OSStatus CMPSProvider::OpenStreams(const TFSSpec& source, const std::vector<Stream>& streams,
                                   const CFileRangeList& ranges, std::shared_ptr<CBigFile> openFile) {
    Reader& reader = *reader_;
    for (const Stream& stream : streams)
        if (stream.codec != FourCC("c608") && !AccessUnitSplitter::Create(stream.codec))
            return kErrBadParameter;
    if (const OSStatus status = Open(source, ranges, std::move(openFile))) return status;
    reader.ranges = ranges;
    reader.firstTimestamps.assign(GetRangeStarts().size(), -1);
    reader.clockStarts.reset();
    reader.wanted = streams;
    try {
        if (const OSStatus status = reader.Choose()) return status;
        reader.lead = 0;
        Seek(0);
        if (reader.IsElementary() && !streams.empty() && streams[0].codec == FourCC("h264")) {
            reader.lead = reader.MeasureLead();
            Seek(0);
        }
    } catch (const LException& error) {
        return error.GetCode();
    }
    return noErr;
}

/// B pictures behind the first IDR picture may be shown before it.
int64_t CMPSProvider::Reader::MeasureLead() {
    constexpr int kEnough = 12;
    int64_t earliest = 0;
    for (int i = 0; i < kEnough && provider.ReadNextFrame(); ++i)
        if (current.unit.picture.isGroupClosed) earliest = std::min(earliest, current.time);
    return -earliest;
}

/// Captions lie in the pictures, so the two are read together.
OSStatus CMPSProvider::Reader::Choose() {
    streams.clear();
    std::vector<int32_t> ids;
    const auto add = [&](OSType codec, int32_t id) {
        streams.push_back(
            {codec, id, StreamSplitter(codec), AccessUnitTimestamper(codec, id, timeline, ready)});
        ids.push_back(id);
    };
    for (const Stream& stream : wanted)
        if (stream.codec != FourCC("c608")) add(stream.codec, stream.streamID);
    for (const Stream& stream : wanted) {
        if (stream.codec != FourCC("c608")) continue;
        const auto video = std::find_if(streams.begin(), streams.end(), [&](const ChosenStream& other) {
            return other.streamID == stream.streamID && IsVideoCodec(other.codec);
        });
        if (video != streams.end()) {
            video->timer.SetWanted(true, true);
            continue;
        }
        const int32_t id = IsElementary() ? kElementaryStreamID : stream.streamID;
        provider.SelectStreams({&id, 1});
        provider.CMPSDemuxer::Seek(0);
        const OSType codec = DetectVideoCodec(provider);
        if (codec == 0) return kErrNoUsableStream;
        add(codec, stream.streamID);
        streams.back().timer.SetWanted(false, true);
    }
    // An elementary stream is the one that was asked for, whatever its number.
    if (IsElementary()) ids = {kElementaryStreamID};
    provider.SelectStreams(ids);
    return noErr;
}

void CMPSProvider::Seek(int64_t position) {
    reader_->Restart(position);
    CMPSDemuxer::Seek(position);
}

const MPSAccessUnit* CMPSProvider::ReadNextFrame() {
    Reader& reader = *reader_;
    while (reader.ready.empty())
        if (!reader.Fill()) return nullptr;
    reader.current = std::move(reader.ready.front());
    reader.ready.pop_front();

    const TimedUnit& timed = reader.current;
    const AccessUnit& unit = timed.unit;
    MPSAccessUnit& answer = reader.answer;
    answer.streamID = timed.streamID;
    answer.codec = timed.codec;
    answer.bytes = unit.bytes;
    answer.pts = unit.pts;
    answer.dts = unit.dts;
    answer.time = timed.time;
    answer.decodeTime = timed.decodeTime;
    answer.duration = unit.duration;
    answer.position = unit.position;
    answer.frameType = unit.picture.frameType;
    answer.canStart = unit.picture.canStart;
    answer.followsGap = unit.followsGap;
    answer.mayFollowGap = unit.picture.gap.isDoubtful;
    answer.missingTime = unit.picture.gap.missingTime;
    answer.width = unit.picture.width;
    answer.height = unit.picture.height;
    answer.pixelRatio = unit.picture.pixelRatio;
    answer.frameRate =
        unit.picture.sequenceDuration > 0 ? kTicksPerSecond / unit.picture.sequenceDuration : 0;
    return &answer;
}

int64_t CMPSProvider::GetUnknownBytes(int32_t streamID) const {
    const auto stream = std::ranges::find(reader_->streams, streamID, &ChosenStream::streamID);
    return stream == reader_->streams.end() ? 0 : stream->splitter.GetUnknownBytes();
}

bool CMPSProvider::EndsTorn(int32_t streamID) const {
    const auto stream = std::ranges::find(reader_->streams, streamID, &ChosenStream::streamID);
    return stream != reader_->streams.end() &&
           (stream->splitter.EndsTorn() || CMPSDemuxer::EndsInGarbage(streamID));
}

int64_t CMPSProvider::GetReadPosition() const {
    const Reader& reader = *reader_;
    if (!reader.ready.empty()) return reader.ready.front().unit.position;
    int64_t position = GetPosition();
    for (const ChosenStream& stream : reader.streams)
        for (const int64_t next : {stream.timer.GetWaitingPosition(), stream.splitter.GetNextPosition()})
            if (next >= 0) position = std::min(position, next);
    return std::min(position, GetFileSize());
}

void CMPSProvider::Reader::Restart(int64_t position) {
    ready.clear();
    isFinished = false;
    for (ChosenStream& stream : streams) {
        stream.splitter.Restart();
        if (IsElementary())
            stream.timer.RestartAt(position > 0 ? double(position) * MeasureTicksPerByte() : double(lead),
                                   false);
        else
            stream.timer.Restart();
    }
    if (!IsElementary()) SetTimeline(position);
}

/// Makes the timestamps from the position on mean what they do when everything before is read, too.
void CMPSProvider::Reader::SetTimeline(int64_t position) {
    const std::vector<int64_t>& starts = provider.GetRangeStarts();
    // Without playing times one count goes on from the start.
    size_t range = 0;
    if (ranges.GetDuration() > 0)
        while (range + 1 < starts.size() && starts[range + 1] <= position) ++range;
    int64_t time = 0;
    for (size_t i = 0; i < range; ++i) time += ranges[i].duration;
    if (firstTimestamps[range] < 0)
        firstTimestamps[range] = FindStartTimestamp(provider.GetFile(), starts[range], wanted);
    ClockStart start{starts[range], firstTimestamps[range], time};
    if (clockStarts)
        for (const ClockStart& next : *clockStarts)
            if (next.position <= position) start = next;
    timeline.Begin(start.timestamp, start.time);
    if (position > start.position) timeline.Continue();
}

/// In recordings that were joined the clock starts again. Only who has read the place knows what time it is
/// behind it.
void CMPSProvider::Reader::FindClockStarts() {
    clockStarts.emplace();
    if (ranges.GetDuration() > 0) return;  // they tell
    // The first recording may be much shorter than the next, so there the places lie closer together.
    const int64_t size = provider.GetFileSize(), step = std::max<int64_t>(size / 16, 1);
    int64_t before = 0, time = 0;
    for (int64_t position = std::min(kMegabyte / 4, step); position < size;
         position += std::min(position / 2 + 1, step)) {
        int64_t there = FindTimeAt(position);
        if (there == MPSAccessUnit::kNoTime) continue;
        if (there < time - kTicksPerSecond / 2) {
            NoteClockStart(before, position, time);
            there = FindTimeAt(position);
        }
        before = position;
        time = there;
    }
}

/// Reads over the place where the clock starts again. `time` is that of `before`.
void CMPSProvider::Reader::NoteClockStart(int64_t before, int64_t behind, int64_t time) {
    constexpr int64_t kGroup = 4 * kMegabyte;  // of pictures: reading begins with a key frame
    while (behind - before > kGroup) {
        const int64_t middle = before + (behind - before) / 2;
        (FindTimeAt(middle) >= time ? before : behind) = middle;
    }
    provider.Seek(
        std::max<int64_t>(before - kGroup, clockStarts->empty() ? 0 : clockStarts->back().position));
    std::optional<ClockStart> last;
    int64_t position = 0;
    for (const MPSAccessUnit* unit = ReadMainUnit(); unit; unit = ReadMainUnit()) {
        if (unit->pts == 0 || unit->time == MPSAccessUnit::kNoTime) continue;
        const ClockStart here{std::exchange(position, unit->position + 1), unit->pts, unit->time};
        const bool goesOn =
            last && std::abs((here.time - here.timestamp) - (last->time - last->timestamp)) < kTicksPerSecond;
        if (!goesOn) last = here;
        if (unit->position >= behind) break;
    }
    if (last && last->position > 0) clockStarts->push_back(*last);
}

/// By the pictures at the beginning of an elementary stream.
double CMPSProvider::Reader::MeasureTicksPerByte() {
    constexpr int64_t kEnough = 4 * kMegabyte;
    if (ticksPerByte > 0 || streams.empty()) return ticksPerByte;
    CMPSProvider other;
    if (const OSStatus status =
            other.OpenStreams({}, {{streams[0].codec, kElementaryStreamID}}, {}, provider.GetFile()))
        ThrowLException(status);
    double ticks = 0;
    while (other.GetPosition() < kEnough) {
        const MPSAccessUnit* unit = other.ReadNextFrame();
        if (!unit) break;
        ticks += unit->duration;
    }
    return ticksPerByte = ticks / double(std::max<int64_t>(other.GetPosition(), 1));
}

/// The time of the first timestamp from a position on; kNoTime when none follows soon.
int64_t CMPSProvider::Reader::FindTimeAt(int64_t position) {
    const int64_t timestamp = FindFirstTimestamp(provider.GetFile(), position, wanted);
    if (timestamp == 0) return MPSAccessUnit::kNoTime;
    SetTimeline(position);
    return timeline.Map(timestamp, {}, MPSAccessUnit::kNoTime, false);
}

/// The next picture; without video the next unit.
const MPSAccessUnit* CMPSProvider::Reader::ReadMainUnit() {
    const bool hasVideo = std::any_of(streams.begin(), streams.end(),
                                      [](const ChosenStream& stream) { return IsVideoCodec(stream.codec); });
    const MPSAccessUnit* unit = provider.ReadNextFrame();
    while (unit && hasVideo && unit->frameType == 0) unit = provider.ReadNextFrame();
    return unit;
}

/// Costs no more than reading, and is exact.
void CMPSProvider::Reader::SeekByCounting(int64_t time) {
    provider.Seek(0);
    int64_t position = 0, decodeTime = 0;
    for (const MPSAccessUnit* unit = provider.ReadNextFrame(); unit && unit->time <= time;
         unit = provider.ReadNextFrame()) {
        if (unit->frameType != 1) continue;
        position = unit->position;
        decodeTime = unit->decodeTime;
    }
    provider.Seek(position);
    if (position == 0) return;
    for (ChosenStream& stream : streams) stream.timer.RestartAt(double(decodeTime), true);
}

void CMPSProvider::SeekToTime(int64_t time) {
    Reader& reader = *reader_;
    if (reader.IsElementary()) {
        reader.SeekByCounting(time);
        return;
    }
    if (!reader.clockStarts) reader.FindClockStarts();
    constexpr int64_t kCloseEnough = 128 << 10;
    int64_t before = 0, behind = GetFileSize();
    while (behind - before > kCloseEnough) {
        const int64_t middle = before + (behind - before) / 2;
        const int64_t there = reader.FindTimeAt(middle);
        (there != MPSAccessUnit::kNoTime && there <= time ? before : behind) = middle;
    }
    // The key frame that the picture needs may come some way earlier.
    for (int64_t back = 0;; back = std::max(back * 4, 4 * kCloseEnough)) {
        const int64_t start = std::max<int64_t>(before - back, 0);
        Seek(start);
        const MPSAccessUnit* unit = reader.ReadMainUnit();
        if (start > 0 && (!unit || unit->time == MPSAccessUnit::kNoTime || unit->time > time)) continue;
        Seek(start);
        break;
    }
    // Pictures go on from a key frame that is there. Audio may be missing at this place.
    std::vector<int32_t> audio;
    for (const ChosenStream& stream : reader.streams)
        if (!IsVideoCodec(stream.codec) && !IsSubtitleCodec(stream.codec)) audio.push_back(stream.streamID);
    RecallPackets(audio);
}

/// Reads until another unit may be ready; false at the end.
bool CMPSProvider::Reader::Fill() {
    if (isFinished) return false;
    const auto takeUnits = [](ChosenStream& stream) {
        while (stream.splitter.HasUnit()) {
            stream.timer.SetCodec(stream.splitter.GetCodec());
            stream.timer.Add(stream.splitter.TakeUnit());
        }
    };
    MPSPacket packet;
    if (provider.ReadNextPacket(packet)) {
        for (ChosenStream& stream : streams) {
            if (stream.streamID != packet.streamID && !IsElementary()) continue;
            stream.splitter.Add(packet);
            takeUnits(stream);
        }
        return true;
    }
    isFinished = true;
    for (ChosenStream& stream : streams) {
        stream.splitter.Finish();
        takeUnits(stream);
        stream.timer.Finish();
    }
    return true;
}
