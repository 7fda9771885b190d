#include "media/mpeg/analysis/StreamDuration.h"

#include "core/Errors.h"
#include "core/MediaTime.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/timestamps/StreamStart.h"
#include "media/mpeg/timestamps/StreamTimeline.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

namespace {

constexpr int64_t kMegabyte = 1 << 20;
constexpr int64_t kMaxStep = 10 * kTicksPerSecond;  // from one timestamp to the next

/// A picture's decoding time: times of showing go to and fro.
int64_t GetTimestamp(const MPSPacket& packet) {
    return packet.dts != 0 ? packet.dts : packet.pts;
}

struct Point {
    int64_t position, timestamp;
    ClockReading clock;
};

class DurationMeter {
public:
    DurationMeter(const std::shared_ptr<CBigFile>& file, const std::vector<CMPSProvider::Stream>& streams)
        : demuxer_(file), mainStream_(streams.front()) {
        for (const CMPSProvider::Stream& stream : streams) streamIDs_.push_back(stream.streamID);
        repair_ = MeasureTimestamps(demuxer_.GetFile(), streams);
        demuxer_.RepairTimestamps(repair_);
    }

    int64_t Measure() {
        const std::optional<Point> first = FindTimestamp(0, 32 * kMegabyte);
        if (!first) return 0;
        const End end = FindEnd();
        if (!end.from) return 0;
        // The first picture may be shown before the first one that has a timestamp.
        const int64_t start = FindStartTimestamp(demuxer_.GetFile(), {mainStream_}, repair_);
        int64_t length = GetTimestampStep(start, first->timestamp) + end.length;
        // Everything may lie in the last piece that was read.
        if (end.from->position <= first->position)
            return std::max<int64_t>(length + GetTimestampStep(first->timestamp, end.from->timestamp), 0);
        // Places between show jumps that the whole would hide.
        constexpr int64_t kMaxPieces = 16;
        const int64_t way = end.from->position - first->position;
        const int64_t pieces = std::min(way / kMegabyte + 1, kMaxPieces);
        if (pieces == 1) return length + AddUpTimestamps(*first, *end.from);
        std::vector<Point> points = {*first};
        for (int64_t piece = 1; piece < pieces; ++piece) {
            const std::optional<Point> point =
                FindTimestamp(first->position + way / pieces * piece, kMegabyte);
            if (point && point->position < end.from->position) points.push_back(*point);
        }
        points.push_back(*end.from);
        WeighTimestamps(points);
        for (size_t i = 1; i < points.size(); ++i) length += MeasureBetween(points[i - 1], points[i]);
        return length;
    }

    /// Pieces with clocks of their own were joined, and may be shorter than the way from place to place.
    bool StartsAgain() const { return startsAgain_; }

private:
    struct End {
        std::optional<Point> from;  // a timestamp of the main stream near the end
        int64_t length = 0;         // from there to the end of the last stream
    };

    /// The main stream's first timestamp in some bytes.
    std::optional<Point> FindTimestamp(int64_t position, int64_t bytes) {
        const int32_t ids[] = {mainStream_.streamID};
        demuxer_.SelectStreams(ids);
        demuxer_.SetEnd(position + bytes);
        demuxer_.Seek(position);
        MPSPacket packet;
        while (demuxer_.ReadNextPacket(packet))
            if (packet.pts != 0) return Point{packet.position, GetTimestamp(packet), packet.clock};
        return {};
    }

    End FindEnd() {
        for (int64_t bytes = kMegabyte; bytes <= 16 * kMegabyte; bytes *= 4) {
            const int64_t start = std::max<int64_t>(demuxer_.GetFileSize() - bytes, 0);
            const End end = FindEndFrom(start);
            if (end.from || start == 0) return end;
        }
        return {};
    }

    End FindEndFrom(int64_t start) {
        End end;
        end.from = FindTimestamp(start, demuxer_.GetFileSize());
        if (!end.from) return end;
        demuxer_.SelectStreams(streamIDs_);
        demuxer_.SetEnd(INT64_MAX);
        demuxer_.Seek(start);
        constexpr int64_t kMaxReordering = 16;  // pictures
        // Every stream ends one unit behind its last timestamp.
        struct StreamEnd {
            int64_t latest, unit = 0;
            int64_t earlier = 0;  // parts, whose clocks start again
        };
        std::map<int32_t, StreamEnd> ends;
        MPSPacket packet;
        while (demuxer_.ReadNextPacket(packet)) {
            if (packet.pts == 0) continue;
            int64_t at = GetTimestampStep(end.from->timestamp, GetTimestamp(packet));
            if (std::abs(at) > kLongestPause) continue;
            auto& [latest, unit, earlier] = ends.try_emplace(packet.streamID, StreamEnd{at}).first->second;
            at += earlier;
            // Of pictures that are coded out of order the smallest step is the unit.
            if (at != latest)
                unit = unit == 0 ? std::abs(at - latest) : std::min(unit, std::abs(at - latest));
            if (at < latest - std::max(kTicksPerSecond, kMaxReordering * unit))
                earlier += latest + unit - std::exchange(at, latest + unit);
            latest = std::max(latest, at);
        }
        for (const auto& [id, stream] : ends)
            end.length = std::max(end.length, stream.latest + std::min(stream.unit, kTicksPerSecond));
        // The last pictures may have no timestamps.
        if (IsVideoCodec(mainStream_.codec))
            end.length =
                std::max(end.length, MeasureFromTimestamp(demuxer_.GetFile(), end.from->position,
                                                          end.from->timestamp, mainStream_, repair_));
        return end;
    }

    /// Where the timestamps ascend all the way they are right, however uneven the data rate, but for the few
    /// places where adverts were cut out. Where they begin again, only the data rate tells what lies between
    /// two places. Those of pieces that last for a second are all alike, and leave more data for it than
    /// films have, but for a few, which have it everywhere.
    void WeighTimestamps(const std::vector<Point>& points) {
        constexpr int64_t kMostBytesPerSecond = 10'000'000;
        constexpr size_t kSomePlaces = 4;
        int64_t length = 0;
        for (size_t i = 1; i < points.size(); ++i) {
            const int64_t step = GetTimestampStep(points[i - 1].timestamp, points[i].timestamp);
            startsAgain_ |= step < -kTicksPerSecond / 2;
            length += step;
        }
        const int64_t bytes = points.back().position - points[0].position;
        if (bytes / kMostBytesPerSecond > length / kTicksPerSecond) {
            for (size_t i = 0; i < points.size() && !startsAgain_; i += kSomePlaces)
                startsAgain_ = MeasureRate(points[i]) * double(bytes) > 2 * double(length);
        }
        std::vector<double> rates;
        for (size_t i = startsAgain_ ? 0 : 1; i < points.size(); ++i)
            rates.push_back(startsAgain_ ? MeasureRate(points[i]) : GetRate(points[i - 1], points[i]));
        std::nth_element(rates.begin(), rates.begin() + ptrdiff_t(rates.size() / 2), rates.end());
        ticksPerByte_ = rates[rates.size() / 2];
    }

    /// Ticks for a byte.
    static double GetRate(const Point& from, const Point& to) {
        return double(GetTimestampStep(from.timestamp, to.timestamp)) /
               double(std::max<int64_t>(to.position - from.position, 1));
    }

    /// Ticks for a byte in the second behind this place.
    double MeasureRate(const Point& point) {
        FindTimestamp(point.position, 4 * kMegabyte);  // goes there
        int64_t length = 0, position = point.position;
        MPSPacket packet;
        while (length < kTicksPerSecond && demuxer_.ReadNextPacket(packet)) {
            if (packet.pts == 0) continue;
            const int64_t at = GetTimestampStep(point.timestamp, GetTimestamp(packet));
            if (std::abs(at) > 2 * kTicksPerSecond) break;
            if (at <= length) continue;
            length = at;
            position = packet.position;
        }
        return length == 0 ? 0 : double(length) / double(std::max<int64_t>(position - point.position, 1));
    }

    bool IsLikely(int64_t step, int64_t bytes) const {
        const double expected = double(bytes) * ticksPerByte_;
        if (!startsAgain_) return double(step) <= expected * 1.25 + double(kMaxStep);
        return double(step) <= expected * 2 + kTicksPerSecond &&
               double(step) >= expected / 2 - kTicksPerSecond;
    }

    /// Looks closer where the timestamps aren't likely.
    int64_t MeasureBetween(const Point& from, const Point& to) {
        const int64_t step = GetTimestampStep(from.timestamp, to.timestamp),
                      bytes = to.position - from.position;
        if (step >= 0 && IsLikely(step, bytes)) return step;
        constexpr int64_t kClose = kMegabyte / 2;
        if (bytes <= kClose) return AddUpTimestamps(from, to);
        const int64_t expected = std::llround(double(bytes) * ticksPerByte_);
        const int64_t guess = startsAgain_ ? expected : step;
        if (looks_ == 0) return guess;
        --looks_;
        const std::optional<Point> middle =
            FindTimestamp(from.position + bytes / 2, std::min(bytes / 2, 4 * kMegabyte));
        // Large pictures leave no room for one; where more data has none, the picture stands still.
        if (!middle && !startsAgain_ && expected < 2 * kTicksPerSecond) return AddUpTimestamps(from, to);
        if (!middle || middle->position <= from.position || middle->position >= to.position)
            return step >= 0 && step < 30 * kTicksPerSecond ? step : guess;
        const int64_t half = GetTimestampStep(from.timestamp, middle->timestamp);
        const bool isFalse = !startsAgain_ && (half < 0 || half > step);
        // A jump lies in one place; pictures that take next to no data go on for a while.
        const bool isSlow =
            step > expected && std::min(half, step - half) > std::max(step / 10, startsAgain_ ? 0 : expected);
        if (isFalse || isSlow) return step;
        return MeasureBetween(from, *middle) + MeasureBetween(*middle, to);
    }

    /// Timestamp by timestamp; a jump counts as one usual step, unless the source's clock has come as far.
    int64_t AddUpTimestamps(const Point& from, const Point& to) {
        // From some way before, where the clock is told.
        std::optional<Point> start =
            FindTimestamp(std::max<int64_t>(from.position - kMegabyte / 4, 0), 4 * kMegabyte);
        MPSPacket packet;
        while (start && start->position < from.position && demuxer_.ReadNextPacket(packet))
            if (packet.pts != 0) start = Point{packet.position, GetTimestamp(packet), packet.clock};
        ClockReading lastClock = start ? start->clock : ClockReading{};
        int64_t length = 0, last = from.timestamp, usual = 0;
        const auto add = [&](int64_t timestamp, const ClockReading& clock) {
            const int64_t step = GetTimestampStep(last, timestamp);
            last = timestamp;
            const bool isPause = lastClock.time != 0 && lastClock.breaks == clock.breaks;
            lastClock = clock;
            if (step >= -kTicksPerSecond / 2 && (step < kMaxStep || isPause)) {
                length += step;
                if (step > 0) usual = usual == 0 ? step : std::min(usual, step);
            } else {
                length += usual;
            }
        };
        while (demuxer_.ReadNextPacket(packet)) {
            const int64_t timestamp = GetTimestamp(packet);
            // Some pictures come long before their time.
            const int64_t clock = packet.clock.time;
            if (timestamp == 0 || (clock != 0 && GetDistance(clock, timestamp) > kMostApart)) continue;
            add(timestamp, packet.clock);
            if (packet.position >= to.position) break;
        }
        return length - GetTimestampStep(to.timestamp, last);
    }

    CMPSDemuxer demuxer_;
    const CMPSProvider::Stream mainStream_;
    std::vector<int32_t> streamIDs_;
    TimestampRepair repair_;
    bool startsAgain_ = false;
    double ticksPerByte_ = 0;
    int looks_ = 200;
};

bool IsEmptyAt(CBigFile& file, int64_t position) {
    std::vector<uint8_t> bytes(65536);
    const size_t count = file.ReadAtMost(bytes.data(), bytes.size(), position);
    return std::all_of(bytes.begin(), bytes.begin() + ptrdiff_t(count),
                       [](uint8_t byte) { return byte == 0; });
}

/// A recording or download that broke off may leave the room that was kept for the rest. Null when the file
/// doesn't end so.
std::shared_ptr<CBigFile> WithoutEmptyEnd(const std::shared_ptr<CBigFile>& file) {
    int64_t data = 0, empty = std::max<int64_t>(file->GetLength() - 65536, 0);
    if (!IsEmptyAt(*file, empty)) return {};
    while (empty - data > 65536) {
        const int64_t middle = data + (empty - data) / 2;
        (IsEmptyAt(*file, middle) ? empty : data) = middle;
    }
    return std::make_shared<CVectoredFile>(file, std::vector<CVectoredFile::Extent>{{0, empty}});
}

/// Exactly, wherever recordings were joined.
int64_t ReadDuration(const std::shared_ptr<CBigFile>& file,
                     const std::vector<CMPSProvider::Stream>& streams) {
    CMPSProvider provider;
    const OSStatus status = provider.OpenStreams({}, streams, {}, file);
    if (status == kErrBadParameter) return 0;  // one of them can't be taken apart
    if (status) ThrowLException(status);
    int64_t end = 0;
    while (const MPSAccessUnit* unit = provider.ReadNextFrame())
        end = std::max<int64_t>(end, unit->time + std::llround(unit->duration));
    return end;
}

}  // namespace

int64_t CountDuration(const std::shared_ptr<CBigFile>& file, const CMPSProvider::Stream& video) {
    constexpr int64_t kCountedWhole = 64 * kMegabyte, kPieces = 8, kPiece = 2 * kMegabyte;
    CMPSProvider provider;
    if (const OSStatus status = provider.OpenStreams({}, {video}, {}, file)) ThrowLException(status);
    const int64_t size = provider.GetFileSize();
    double ticks = 0;
    if (size < kCountedWhole) {
        while (const MPSAccessUnit* unit = provider.ReadNextFrame()) ticks += unit->duration;
        return std::llround(ticks);
    }
    int64_t bytes = 0;
    for (int64_t piece = 0; piece < kPieces; ++piece) {
        if (piece > 0) provider.Seek(size / kPieces * piece);
        const MPSAccessUnit* unit = provider.ReadNextFrame();
        const int64_t start = unit ? unit->position : size;
        while (unit && unit->position < start + kPiece) {
            ticks += unit->duration;
            unit = provider.ReadNextFrame();
        }
        bytes += (unit ? unit->position : size) - start;
    }
    return bytes == 0 ? 0 : std::llround(ticks * double(size) / double(bytes));
}

int64_t MeasureStreamDuration(const std::shared_ptr<CBigFile>& file,
                              const std::vector<CMPSProvider::Stream>& streams) {
    constexpr int64_t kReadWhole = 16 * kMegabyte, kReadWholeIfJoined = 256 * kMegabyte;
    const int64_t size = file->GetLength();
    int64_t length = size < kReadWhole ? ReadDuration(file, streams) : 0;
    if (length == 0) {
        DurationMeter meter(file, streams);
        length = meter.Measure();
        if (meter.StartsAgain() && size < kReadWholeIfJoined) length = ReadDuration(file, streams);
    }
    if (length == 0) {
        const std::shared_ptr<CBigFile> rest = WithoutEmptyEnd(file);
        if (rest) length = DurationMeter(rest, streams).Measure();
    }
    return length == 0 && IsVideoCodec(streams.front().codec) ? CountDuration(file, streams.front()) : length;
}
