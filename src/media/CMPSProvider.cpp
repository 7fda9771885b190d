#include "media/CMPSProvider.h"

#include "media/StreamKinds.h"
#include "media/StreamTimeline.h"
#include "media/UnitCutter.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <utility>

namespace {

constexpr int64_t kTicksPerSecond = 90000;
constexpr int64_t kStampRange = int64_t(1) << 33;

/// A unit with its place in time.
struct TimedUnit {
    CutUnit unit;
    int32_t streamID = 0;
    int64_t time = MPSAccessUnit::kNoTime, decodeTime = MPSAccessUnit::kNoTime;
};

/// One chosen stream.
struct StreamState {
    OSType codec = 0;
    int32_t streamID = 0;
    std::unique_ptr<UnitCutter> cutter = {};

    // Where the next unit's decoding time is expected.
    bool hasTime = false;
    double nextTime = 0;
    uint32_t clockBreaks = 0;
    // Pictures that are predicted from are shown when the next such one is decoded.
    std::deque<TimedUnit> waiting = {};  // the first one's time isn't known yet
    double referenceDuration = 0;        // of the last such picture
    bool reorders = true;
    // H.264: a picture whose time is known, and its place in the order of showing.
    int64_t knownTime = MPSAccessUnit::kNoTime;
    int32_t knownOrder = 0;
};

}  // namespace

struct CMPSProvider::Reader {
    explicit Reader(CMPSProvider& provider) : provider(provider) {}

    void Restart();
    void FindStart();
    int64_t FindFirstStamp(int64_t position);
    void SetTimeline(int64_t position);
    void Accept(StreamState& stream, CutUnit unit);
    void SetDecodeTime(StreamState& stream, TimedUnit& timed);
    void SetPresentationTime(StreamState& stream, TimedUnit timed);
    void Release(StreamState& stream, int64_t time);
    double MeasureTicksPerByte();
    int64_t FindTimeAt(int64_t position);
    const MPSAccessUnit* ReadMainUnit();
    bool Fill();
    bool IsElementary() const { return provider.GetLayout() == Layout::kElementaryStream; }

    CMPSProvider& provider;
    CFileRangeList ranges;
    std::vector<StreamState> streams;
    StreamTimeline timeline;
    std::vector<int64_t> firstStamps;  // of each range, -1 not looked for yet, 0 none
    std::deque<TimedUnit> ready;
    TimedUnit current;
    MPSAccessUnit answer;
    bool isFinished = false;

    // An elementary stream has no stamps; its pictures are counted.
    double startTime = 0;       // of the first one that is read
    bool startIsExact = false;  // it is its decoding time
    double ticksPerByte = 0;    // 0 not measured yet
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
    reader.streams.clear();
    std::vector<int32_t> ids;
    for (const Stream& stream : streams) {
        auto cutter = UnitCutter::Create(stream.codec);
        if (!cutter) return kErrBadParameter;
        reader.streams.push_back({stream.codec, stream.streamID, std::move(cutter)});
        ids.push_back(stream.streamID);
    }
    if (const OSStatus status = Open(source, ranges, std::move(openFile))) return status;
    reader.ranges = ranges;
    reader.firstStamps.assign(GetRangeStarts().size(), -1);
    // An elementary stream is the one that was asked for, whatever its number.
    if (GetLayout() == Layout::kElementaryStream) ids = {kElementaryStreamID};
    SelectStreams(ids);
    Seek(0);
    return noErr;
}

void CMPSProvider::Seek(int64_t position) {
    reader_->Restart();
    reader_->SetTimeline(position);
    CMPSDemuxer::Seek(position);
}

const MPSAccessUnit* CMPSProvider::ReadNextFrame() {
    Reader& reader = *reader_;
    while (reader.ready.empty())
        if (!reader.Fill()) return nullptr;
    reader.current = std::move(reader.ready.front());
    reader.ready.pop_front();

    const TimedUnit& timed = reader.current;
    const CutUnit& unit = timed.unit;
    MPSAccessUnit& answer = reader.answer;
    answer.streamID = timed.streamID;
    answer.bytes = unit.bytes;
    answer.pts = unit.pts;
    answer.dts = unit.dts;
    answer.time = timed.time;
    answer.decodeTime = timed.decodeTime;
    answer.duration = unit.duration;
    answer.position = unit.position;
    answer.frameType = unit.picture.frameType;
    answer.width = unit.picture.width;
    answer.height = unit.picture.height;
    answer.pixelRatio = unit.picture.pixelRatio;
    answer.frameRate =
        unit.picture.sequenceDuration > 0 ? kTicksPerSecond / unit.picture.sequenceDuration : 0;
    return &answer;
}

int64_t CMPSProvider::GetReadPosition() const {
    const Reader& reader = *reader_;
    if (!reader.ready.empty()) return reader.ready.front().unit.position;
    int64_t position = GetPosition();
    for (const StreamState& stream : reader.streams) {
        if (!stream.waiting.empty()) position = std::min(position, stream.waiting.front().unit.position);
        if (const int64_t next = stream.cutter->GetNextPosition(); next >= 0)
            position = std::min(position, next);
    }
    return std::min(position, GetFileSize());
}

void CMPSProvider::Reader::Restart() {
    ready.clear();
    isFinished = false;
    for (StreamState& stream : streams) {
        stream.cutter->Restart();
        stream.hasTime = false;
        stream.waiting.clear();
        stream.referenceDuration = 0;
        stream.reorders = true;
        stream.knownTime = MPSAccessUnit::kNoTime;
    }
}

/// The first time stamp of a picture from the position on, else that of a chosen stream; 0 when there is
/// none.
int64_t CMPSProvider::Reader::FindFirstStamp(int64_t position) {
    constexpr int64_t kFarthest = 8 << 20;
    CMPSDemuxer demuxer;
    if (demuxer.Open({}, {}, provider.GetFile()) != noErr) return 0;
    demuxer.SetEnd(position + kFarthest);
    demuxer.Seek(position);
    int64_t chosen = 0, video = 0;
    bool isVideoChosen = false;
    for (const StreamState& stream : streams) isVideoChosen |= IsVideoCodec(stream.codec);
    MPSPacket packet;
    while (demuxer.ReadNextPacket(packet)) {
        if (packet.pts == 0) continue;
        const bool isChosen = std::any_of(streams.begin(), streams.end(), [&](const StreamState& stream) {
            return stream.streamID == packet.streamID && !IsSubtitleCodec(stream.codec);
        });
        if (isChosen && packet.IsVideo()) return packet.pts;
        if (isChosen && chosen == 0) chosen = packet.pts;
        if (packet.IsVideo() && video == 0) video = packet.pts;
        if (chosen != 0 && video != 0 && !isVideoChosen) break;
    }
    // Another program's pictures may go by another clock.
    const bool belongsTogether = chosen == 0 || std::abs(video - chosen) < 10 * kTicksPerSecond;
    return video != 0 && belongsTogether ? video : chosen;
}

/// Makes the time stamps from the position on mean what they do when everything before is read, too.
void CMPSProvider::Reader::SetTimeline(int64_t position) {
    if (IsElementary()) {
        startIsExact = false;
        startTime = position > 0 ? double(position) * MeasureTicksPerByte() : 0;
        return;
    }
    const std::vector<int64_t>& starts = provider.GetRangeStarts();
    // Without playing times one count goes on from the start.
    size_t range = 0;
    if (ranges.GetDuration() > 0)
        while (range + 1 < starts.size() && starts[range + 1] <= position) ++range;
    int64_t time = 0;
    for (size_t i = 0; i < range; ++i) time += ranges[i].duration;
    if (firstStamps[range] < 0) firstStamps[range] = FindFirstStamp(starts[range]);
    timeline.Begin(firstStamps[range], time);
    if (position > starts[range]) timeline.Continue();
}

/// By the pictures at the beginning of an elementary stream.
double CMPSProvider::Reader::MeasureTicksPerByte() {
    constexpr int64_t kEnough = 4 << 20;
    if (ticksPerByte > 0 || streams.empty()) return ticksPerByte;
    CMPSProvider other;
    if (other.OpenStreams({}, {{streams[0].codec, kElementaryStreamID}}, {}, provider.GetFile()) != noErr)
        return 0;
    double ticks = 0;
    while (other.GetPosition() < kEnough) {
        const MPSAccessUnit* unit = other.ReadNextFrame();
        if (!unit) break;
        ticks += unit->duration;
    }
    return ticksPerByte = ticks / double(std::max<int64_t>(other.GetPosition(), 1));
}

/// The time of the first stamp from a position on; kNoTime when none follows soon.
int64_t CMPSProvider::Reader::FindTimeAt(int64_t position) {
    const int64_t stamp = FindFirstStamp(position);
    if (stamp == 0) return MPSAccessUnit::kNoTime;
    SetTimeline(position);
    return timeline.Map(stamp, MPSAccessUnit::kNoTime, false);
}

/// The next picture; without video the next unit.
const MPSAccessUnit* CMPSProvider::Reader::ReadMainUnit() {
    const bool hasVideo = std::any_of(streams.begin(), streams.end(),
                                      [](const StreamState& stream) { return IsVideoCodec(stream.codec); });
    const MPSAccessUnit* unit = provider.ReadNextFrame();
    while (unit && hasVideo && unit->frameType == 0) unit = provider.ReadNextFrame();
    return unit;
}

void CMPSProvider::SeekToTime(int64_t time) {
    Reader& reader = *reader_;
    if (reader.IsElementary()) {
        // Exact by counting, which costs no more than reading.
        Seek(0);
        int64_t position = 0, decodeTime = 0;
        for (const MPSAccessUnit* unit = ReadNextFrame(); unit && unit->time <= time;
             unit = ReadNextFrame()) {
            if (unit->frameType != 1) continue;
            position = unit->position;
            decodeTime = unit->decodeTime;
        }
        Seek(position);
        if (position > 0) {
            reader.startTime = double(decodeTime);
            reader.startIsExact = true;
        }
        return;
    }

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
        return;
    }
}

/// Reads until another unit may be ready; false at the end.
bool CMPSProvider::Reader::Fill() {
    if (isFinished) return false;
    MPSPacket packet;
    if (provider.ReadNextPacket(packet)) {
        for (StreamState& stream : streams) {
            if (stream.streamID != packet.streamID && !IsElementary()) continue;
            stream.cutter->Add(packet);
            while (stream.cutter->HasUnit()) Accept(stream, stream.cutter->TakeUnit());
        }
        return true;
    }
    isFinished = true;
    for (StreamState& stream : streams) {
        stream.cutter->Finish();
        while (stream.cutter->HasUnit()) Accept(stream, stream.cutter->TakeUnit());
        Release(stream, std::llround(stream.nextTime));
    }
    return true;
}

void CMPSProvider::Reader::Accept(StreamState& stream, CutUnit unit) {
    TimedUnit timed{std::move(unit), stream.streamID};
    if (IsSubtitleCodec(stream.codec)) {
        if (timed.unit.pts != 0) timed.time = timed.decodeTime = timeline.MapSparse(timed.unit.pts);
        ready.push_back(std::move(timed));
        return;
    }
    SetDecodeTime(stream, timed);
    SetPresentationTime(stream, std::move(timed));
}

void CMPSProvider::Reader::SetDecodeTime(StreamState& stream, TimedUnit& timed) {
    const CutUnit& unit = timed.unit;
    if (!stream.hasTime && IsElementary()) {
        // Counted so that the first picture is shown at 0.
        stream.nextTime = startTime - (startIsExact || stream.codec == FourCC("h264") ? 0 : unit.duration);
        stream.hasTime = true;
    }
    const int64_t expected = stream.hasTime ? std::llround(stream.nextTime) : MPSAccessUnit::kNoTime;
    const int64_t stamp = unit.dts != 0 ? unit.dts : unit.pts;
    if (stamp != 0) {
        const bool hasJumped = stream.clockBreaks != unit.clockBreaks;
        timed.decodeTime = timeline.Map(stamp, expected, hasJumped);
        stream.clockBreaks = unit.clockBreaks;
        // Stamps are rounded; a count that agrees with them is more exact.
        if (!stream.hasTime || std::abs(timed.decodeTime - stream.nextTime) > 1.5)
            stream.nextTime = double(timed.decodeTime);
        stream.hasTime = true;
    } else if (stream.hasTime) {
        timed.decodeTime = expected;
    }
    // While a picture that others are predicted from is decoded, the one before it is shown.
    double duration = unit.duration;
    if (unit.picture.frameType != 0 && unit.picture.frameType != 3 && stream.codec != FourCC("h264"))
        if (const double before = std::exchange(stream.referenceDuration, unit.duration); before > 0)
            duration = before;
    stream.nextTime += duration;
}

void CMPSProvider::Reader::SetPresentationTime(StreamState& stream, TimedUnit timed) {
    const CutUnit& unit = timed.unit;
    const bool isVideo = unit.picture.frameType != 0;
    const bool isReference = isVideo && unit.picture.frameType != 3;
    if (isReference && stream.codec != FourCC("h264") && timed.decodeTime != MPSAccessUnit::kNoTime)
        Release(stream, timed.decodeTime);

    if (unit.pts != 0) {
        int64_t delay = unit.dts != 0 ? (unit.pts - unit.dts) & (kStampRange - 1) : 0;
        if (delay > kStampRange / 2) delay -= kStampRange;
        timed.time = timed.decodeTime + delay;
        if (isReference) stream.reorders = delay != 0;
    } else if (!isVideo || !stream.reorders) {
        timed.time = timed.decodeTime;
    } else if (stream.codec == FourCC("h264")) {
        // Each frame counts two in the order of showing.
        if (unit.picture.startsDisplayOrder || stream.knownTime == MPSAccessUnit::kNoTime)
            timed.time = timed.decodeTime;
        else
            timed.time = stream.knownTime + std::llround((unit.picture.displayOrder - stream.knownOrder) /
                                                         2.0 * unit.picture.sequenceDuration);
    } else if (!isReference) {
        timed.time = timed.decodeTime;
    }
    if (timed.time != MPSAccessUnit::kNoTime) {
        stream.knownTime = timed.time;
        stream.knownOrder = unit.picture.displayOrder;
    }

    const bool mustWait =
        isReference && timed.time == MPSAccessUnit::kNoTime && timed.decodeTime != MPSAccessUnit::kNoTime;
    if (mustWait || !stream.waiting.empty())
        stream.waiting.push_back(std::move(timed));
    else
        ready.push_back(std::move(timed));
}

/// The picture that waits is shown at this time; it and those behind it are ready.
void CMPSProvider::Reader::Release(StreamState& stream, int64_t time) {
    if (stream.waiting.empty()) return;
    stream.waiting.front().time = time;
    for (TimedUnit& timed : stream.waiting) ready.push_back(std::move(timed));
    stream.waiting.clear();
}
