#include "media/mpeg/CMPSProvider.h"

#include "core/Errors.h"
#include "core/MediaTime.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/splitting/StreamSplitter.h"
#include "media/mpeg/timestamps/AccessUnitTimestamper.h"
#include "media/mpeg/timestamps/StreamStart.h"
#include "platform/base/FileWatch.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int64_t kFewPacks = 64 << 10;

struct ChosenStream {
    OSType codec;  // as it was asked for
    int32_t streamID;
    StreamSplitter splitter;
    AccessUnitTimestamper timer;
};

}  // namespace

struct CMPSProvider::Reader {
    explicit Reader(CMPSProvider& provider) : provider(provider) {}

    /// Where reading can begin, and the times go on as if all before had been read.
    struct Place {
        int64_t position;
        int64_t time;                   // from which on nothing is missing
        int64_t decodeTime, timestamp;  // the same moment
    };

    OSStatus Choose();
    void Restart(int64_t position);
    int64_t MeasureLead();
    bool IsMain(const MPSAccessUnit& unit) const;
    void ReadAhead(int64_t time);
    void NotePlace(const MPSAccessUnit& unit);
    bool CanBegin(const Place& place, int64_t time);
    bool Fill();
    /// Where a position lies in a disc's title, by its tables: which piece begins where and when, and how far
    /// inside of it.
    struct RangePlace {
        int64_t position, start, timeInside;
    };
    RangePlace FindInRanges(int64_t position) const;
    void PassHole(int64_t position);
    int64_t MeasureMissingStart() const;
    bool IsElementary() const { return provider.GetLayout() == Layout::kElementaryStream; }

    CMPSProvider& provider;
    TFSSpec source;
    CFileRangeList ranges;
    std::shared_ptr<CBigFile> openFile;
    std::vector<Stream> wanted;
    std::deque<ChosenStream> streams;
    AccessUnitQueue queue;
    TimestampRepair repair;
    int64_t firstTimestamp = -1;          // not looked for yet
    int64_t startTime = 0;                // of that
    std::vector<Place> places;            // ascending
    std::unique_ptr<CMPSProvider> scout;  // finds them
    int64_t scoutTime = 0, scoutSoundTime = 0;
    int64_t scoutPictureTime = INT64_MIN;  // of the latest one
    std::deque<TimedUnit> ready;
    TimedUnit current;
    MPSAccessUnit answer;
    bool isFinished = false;
    int64_t lastPosition = 0, unreadableBytes = 0;  // of the last packet, and up to there
    int64_t lead = 0;                               // when the first picture of an elementary stream is shown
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
    if (const OSStatus status = Open(source, ranges, openFile)) return status;
    reader.source = source;
    reader.ranges = ranges;
    reader.openFile = openFile;
    reader.firstTimestamp = -1;
    reader.places.clear();
    reader.scout.reset();
    reader.scoutTime = reader.scoutSoundTime = 0;
    reader.scoutPictureTime = INT64_MIN;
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
    const auto add = [&](const Stream& stream) {
        const auto [codec, id, frameRate, falseDuration] = stream;
        streams.push_back({codec, id, StreamSplitter(codec), AccessUnitTimestamper(codec, id, ready)});
        if (frameRate > 0) streams.back().timer.SetUsualDuration(kTicksPerSecond / frameRate, falseDuration);
        ids.push_back(id);
    };
    for (const Stream& stream : wanted)
        if (stream.codec != FourCC("c608")) add(stream);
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
        add({codec, stream.streamID, stream.frameRate, stream.falseDuration});
        streams.back().timer.SetWanted(false, true);
    }
    // An elementary stream is the one that was asked for, whatever its number.
    if (IsElementary()) ids = {kElementaryStreamID};
    provider.SelectStreams(ids);
    repair = IsElementary() ? TimestampRepair() : MeasureTimestamps(provider.GetFile(), wanted);
    provider.RepairTimestamps(repair);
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
    answer.hasSkippedGap = unit.hasSkippedGap;
    answer.lacksReference = unit.lacksReference;
    answer.lacksKey = unit.lacksKey;
    answer.mayBeTorn = unit.mayBeTorn;
    answer.mayFollowGap = unit.picture.gap.isDoubtful;
    answer.missingTime = unit.picture.gap.missingTime;
    answer.skippedTime =
        unit.skippedFrom != 0 && unit.pts != 0 ? GetTimestampStep(unit.skippedFrom, unit.GetTimestamp()) : 0;
    answer.timeInGroup.reset();
    if (unit.picture.displayOrder)
        answer.timeInGroup = *unit.picture.displayOrder * unit.picture.sequenceDuration / 2;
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
    if (const int64_t next = reader.queue.GetWaitingPosition(); next >= 0)
        position = std::min(position, next);
    for (const ChosenStream& stream : reader.streams)
        for (const int64_t next : {stream.timer.GetWaitingPosition(), stream.splitter.GetNextPosition()})
            if (next >= 0) position = std::min(position, next);
    return std::min(position, GetFileSize());
}

void CMPSProvider::Reader::Restart(int64_t position) {
    ready.clear();
    isFinished = false;
    lastPosition = INT64_MAX;
    const auto behind = std::ranges::upper_bound(places, position, {}, &Place::position);
    const Place* const place = behind == places.begin() ? nullptr : &*std::prev(behind);
    for (ChosenStream& stream : streams) {
        stream.splitter.Restart();
        if (!IsElementary())
            stream.timer.Restart();
        else if (place)
            stream.timer.RestartAt(place->decodeTime, place->time);
        else
            stream.timer.RestartAt(double(lead));
    }
    if (IsElementary()) return queue.Begin(0, 0);
    if (firstTimestamp < 0) {
        firstTimestamp = FindStartTimestamp(provider.GetFile(), wanted, repair);
        startTime = MeasureMissingStart();
    }
    if (place)
        queue.Begin(place->timestamp, place->decodeTime);
    else
        queue.Begin(firstTimestamp, startTime);
}

/// A picture; without video any unit.
bool CMPSProvider::Reader::IsMain(const MPSAccessUnit& unit) const {
    return unit.frameType != 0 || std::ranges::none_of(streams, IsVideoCodec, &ChosenStream::codec);
}

/// Recordings may have been joined anywhere, so only who has read all before a place knows its time. That
/// costs little more than reading the bytes.
void CMPSProvider::Reader::ReadAhead(int64_t time) {
    const platform::FileWatch watch;  // what is passed over may lie on a scratch
    if (!scout) {
        scout = std::make_unique<CMPSProvider>();
        if (const OSStatus status = scout->OpenStreams(source, wanted, ranges, openFile))
            ThrowLException(status);
    }
    while (scoutTime <= time) {
        const MPSAccessUnit* unit = scout->ReadNextFrame();
        if (!unit) {
            scoutTime = INT64_MAX;
        } else if (IsMain(*unit)) {
            NotePlace(*unit);
            scoutTime = unit->decodeTime;
        } else if (!IsSubtitleCodec(unit->codec)) {
            scoutSoundTime = std::max(scoutSoundTime, unit->time);
        }
    }
}

/// Pictures that share a timestamp are only told apart together.
void CMPSProvider::Reader::NotePlace(const MPSAccessUnit& unit) {
    constexpr int64_t kLeastDistance = 16 << 10;
    const int64_t last = places.empty() ? 0 : places.back().position;
    const int64_t timestamp = unit.dts != 0 ? unit.dts : unit.pts;
    const bool canStart = unit.canStart || unit.frameType == 0, isTimed = timestamp != 0 || IsElementary();
    const bool isLater = unit.time > std::exchange(scoutPictureTime, std::max(scoutPictureTime, unit.time));
    if (canStart && isTimed && isLater && unit.position >= last + kLeastDistance)
        places.push_back({unit.position, std::max(unit.time, scoutSoundTime), unit.decodeTime, timestamp});
}

/// A jump may lead to a later picture, as program streams go on with the next pack. Or to none before the
/// recording that follows, when that has other PIDs and was read already.
bool CMPSProvider::Reader::CanBegin(const Place& place, int64_t time) {
    provider.Seek(place.position);
    const MPSAccessUnit* unit = provider.ReadNextFrame();
    while (unit && !IsMain(*unit)) unit = provider.ReadNextFrame();
    if (!unit || unit->time > time) return false;
    const auto known = std::ranges::lower_bound(places, unit->position, {}, &Place::position);
    return known != places.end() && known->position == unit->position &&
           known->decodeTime == unit->decodeTime;
}

void CMPSProvider::SeekToTime(int64_t time) {
    Reader& reader = *reader_;
    reader.ReadAhead(time);
    auto place = std::find_if(reader.places.rbegin(), reader.places.rend(),
                              [&](const Reader::Place& place) { return place.time <= time; });
    for (ptrdiff_t back = 1; place != reader.places.rend() && !reader.CanBegin(*place, time); back *= 4)
        place += std::min(back, reader.places.rend() - place);
    Seek(place != reader.places.rend() ? place->position : 0);
    // Pictures go on from a key frame that is there. Audio may be missing at this place.
    std::vector<int32_t> audio;
    for (const ChosenStream& stream : reader.streams)
        if (!IsVideoCodec(stream.codec) && !IsSubtitleCodec(stream.codec)) audio.push_back(stream.streamID);
    RecallPackets(audio);
}

bool CMPSProvider::GoesOnAt(int64_t time) {
    reader_->ReadAhead(time);
    return reader_->scoutTime != INT64_MAX;
}

CMPSProvider::Reader::RangePlace CMPSProvider::Reader::FindInRanges(int64_t position) const {
    const std::vector<int64_t>& starts = provider.GetRangeStarts();
    const auto piece = size_t(std::ranges::upper_bound(starts, position) - starts.begin()) - 1;
    int64_t start = 0;
    for (size_t i = 0; i < piece; ++i) start += ranges[i].duration;
    const double part = double(position - starts[piece]) / double(ranges[piece].length);
    return {starts[piece], start, int64_t(part * double(ranges[piece].duration))};
}

/// When a disc's title goes on whose beginning is missing, by the disc's tables. When the clock showed its
/// first picture is lost, too: usually so long after zero.
int64_t CMPSProvider::Reader::MeasureMissingStart() const {
    constexpr int64_t kUsualLead = kTicksPerSecond * 4 / 10;
    if (ranges.GetDuration() == 0) return 0;
    const int64_t position = FindContent(*provider.GetFile());
    if (position < kFewPacks || position >= provider.GetFileSize()) return 0;
    const RangePlace place = FindInRanges(position);
    return place.start + std::max<int64_t>(GetTimeInPiece(firstTimestamp, place.timeInside) - kUsualLead, 0);
}

/// Of a title's pieces each may have a clock of its own. Where the beginning of one is missing, only the
/// disc's tables tell how much time that is.
void CMPSProvider::Reader::PassHole(int64_t position) {
    const int64_t last = std::exchange(lastPosition, position);
    const int64_t lost = provider.GetUnreadableBytes() - unreadableBytes;
    unreadableBytes += lost;
    if (lost < kFewPacks || ranges.GetDuration() == 0) return;
    const RangePlace place = FindInRanges(position);
    if (last >= place.position) return;
    // Discs' clocks count from zero in each piece, and its first picture comes a moment later.
    const int64_t lead = startTime == 0 && firstTimestamp < kTicksPerSecond ? firstTimestamp : 0;
    queue.PassHole(place.start - lead, place.timeInside);
}

/// Reads until another unit may be ready; false at the end.
bool CMPSProvider::Reader::Fill() {
    if (isFinished) return false;
    const auto takeUnits = [this](ChosenStream& stream) {
        while (stream.splitter.HasUnit()) {
            const OSType codec = stream.splitter.GetCodec();
            queue.Add(stream.timer, codec, stream.splitter.TakeUnit());
        }
    };
    MPSPacket packet;
    if (provider.ReadNextPacket(packet)) {
        if (ranges.size() > 1) PassHole(packet.position);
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
    }
    queue.Finish();
    for (ChosenStream& stream : streams) stream.timer.Finish();
    return true;
}
