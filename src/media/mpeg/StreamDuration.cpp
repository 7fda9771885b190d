/*
 * Measures how long an MPEG stream plays without reading all of it. DurationMeter takes timestamps
 * of the main stream at up to 17 places, adds up the ways between them and looks closer where a
 * way doesn't fit the data rate; what lies behind the last place comes from all the given streams.
 * Its methods share one demuxer, whose selection, end and position each search changes, so the
 * order of calls matters. Elementary streams have their durations added up by access unit instead,
 * from samples when they are large.
 */
#include "media/mpeg/StreamDuration.h"

#include "core/MediaTime.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/StreamStart.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace {

constexpr int64_t kTimestampMask = (int64_t(1) << 33) - 1;
constexpr int64_t kMegabyte = 1 << 20;

struct Point {
    int64_t position, timestamp;
};

/// The way from one timestamp to another, which may lie before it.
int64_t Distance(int64_t from, int64_t to) {
    // Timestamps have 33 bits and wrap. From 8,589,934,500 to 100 the masked difference is 192, a
    // small step ahead; from 100 to 40 it is above the half and becomes -60.
    const int64_t ahead = (to - from) & kTimestampMask;
    return ahead > kTimestampMask / 2 ? ahead - kTimestampMask - 1 : ahead;
}

// Made for one measurement: startsAgain_, ticksPerByte_ and looks_ carry over from one step to the
// next and aren't reset.
class DurationMeter {
public:
    DurationMeter(const std::shared_ptr<CBigFile>& file, const CMPSProvider::Stream& mainStream,
                  const std::vector<int32_t>& streamIDs)
        : demuxer_(file), mainStream_(mainStream), streamIDs_(streamIDs) {}

    int64_t Measure() {
        const std::optional<Point> first = FindTimestamp(0, 32 * kMegabyte);
        if (!first) return 0;
        const End end = FindEnd();
        // Here the first timestamp is also the one FindEnd starts from, or there is none near the
        // end, which gives 0.
        if (!end.from || end.from->position <= first->position) {
            // Everything lies in the last piece that was read.
            return std::max<int64_t>(
                end.from ? Distance(first->timestamp, end.from->timestamp) + end.length : 0, 0);
        }
        // Places between show jumps that the whole would hide.
        constexpr int64_t kMaxPieces = 16;
        const int64_t way = end.from->position - first->position;
        // About one piece for each megabyte: 10.5 MB give 11 pieces, 1 GB gives 16.
        const int64_t pieces = std::min(way / kMegabyte + 1, kMaxPieces);
        std::vector<Point> points = {*first};
        for (int64_t piece = 1; piece < pieces; ++piece) {
            const std::optional<Point> point =
                FindTimestamp(first->position + way / pieces * piece, kMegabyte);
            // A place without a timestamp is left out, which merely joins two pieces. One at or
            // behind the end point would break the ascending order of positions.
            if (point && point->position < end.from->position) points.push_back(*point);
        }
        points.push_back(*end.from);
        // Must precede MeasureBetween, which judges by the rate that is set here.
        WeighTimestamps(points);
        int64_t length = end.length;
        for (size_t i = 1; i < points.size(); ++i) length += MeasureBetween(points[i - 1], points[i]);
        return length;
    }

private:
    struct End {
        std::optional<Point> from;  // a timestamp of the main stream near the end
        int64_t length = 0;         // from there to the end of the last stream
    };

    /// The main stream's first timestamp in some bytes.
    std::optional<Point> FindTimestamp(int64_t position, int64_t bytes) {
        // Leaves the demuxer on the main stream, just behind the packet it found. MeasureRate and
        // AddUpTimestamps ignore the result and read on from there.
        const int32_t ids[] = {mainStream_.streamID};
        demuxer_.SelectStreams(ids);
        demuxer_.SetEnd(position + bytes);
        demuxer_.Seek(position);
        MPSPacket packet;
        while (demuxer_.ReadNextPacket(packet))
            if (packet.pts != 0) return Point{packet.position, packet.pts};
        return {};
    }

    End FindEnd() {
        // Tries the last 1, 4 and 16 MB, and stops early once the piece reaches back to the
        // beginning of the file.
        for (int64_t bytes = kMegabyte; bytes <= 16 * kMegabyte; bytes *= 4) {
            const int64_t start = std::max<int64_t>(demuxer_.GetFileSize() - bytes, 0);
            const End end = FindEndFrom(start);
            if (end.from || start == 0) return end;
        }
        return {};
    }

    End FindEndFrom(int64_t start) {
        End end;
        // The end given here lies at or behind the file's end, so the search isn't cut short.
        end.from = FindTimestamp(start, demuxer_.GetFileSize());
        if (!end.from) return end;
        // FindTimestamp had selected the main stream alone, but another one may last longer.
        demuxer_.SelectStreams(streamIDs_);
        demuxer_.SetEnd(INT64_MAX);
        demuxer_.Seek(start);
        constexpr int64_t kMaxReordering = 16;  // pictures
        // Every stream ends one unit behind its last timestamp.
        std::vector<int64_t> last(0x2000, 0), step(0x2000, 0), before(0x2000, 0);
        MPSPacket packet;
        while (demuxer_.ReadNextPacket(packet)) {
            if (packet.pts == 0) continue;
            int64_t& latest = last[size_t(packet.streamID)];
            int64_t& unit = step[size_t(packet.streamID)];
            int64_t& earlier = before[size_t(packet.streamID)];  // parts, whose clocks start again
            int64_t at = earlier + Distance(end.from->timestamp, packet.pts);
            // More than an hour away from the reference can't belong to these few megabytes and is
            // ignored.
            if (std::abs(at) > 3600 * kTicksPerSecond) continue;
            // Of pictures that are coded out of order the smallest step is the unit.
            if (at != latest && latest != 0)
                unit = unit == 0 ? std::abs(at - latest) : std::min(unit, std::abs(at - latest));
            // A fall this deep is a clock that started again, not reordering. With latest 900,000
            // and unit 3,600, a packet at -450,000 is moved to 903,600, and earlier grows by
            // 1,353,600 so that the following packets line up behind it.
            if (at < latest - std::max(kTicksPerSecond, kMaxReordering * unit))
                earlier += latest + unit - std::exchange(at, latest + unit);
            latest = std::max(latest, at);
        }
        // The unit is capped at one second, since subtitles, for instance, may lie far apart.
        // Streams without timestamps add 0.
        for (size_t id = 0; id < last.size(); ++id)
            end.length = std::max(end.length, last[id] + std::min(step[id], kTicksPerSecond));
        // The last pictures may have no timestamps.
        if (IsVideoCodec(mainStream_.codec))
            end.length = std::max(end.length, MeasureFromTimestamp(demuxer_.GetFile(), end.from->position,
                                                                   end.from->timestamp, mainStream_));
        return end;
    }

    /// Where the timestamps ascend all the way they are right, however uneven the data rate. Where they begin
    /// again, only the data rate tells what lies between two places.
    void WeighTimestamps(const std::vector<Point>& points) {
        // Falls of up to half a second are tolerated, as pictures out of order cause them.
        for (size_t i = 1; i < points.size(); ++i)
            startsAgain_ |= Distance(points[i - 1].timestamp, points[i].timestamp) < -kTicksPerSecond / 2;
        if (!startsAgain_) {
            // Masked instead of taken by Distance, which would turn negative beyond 2^32 ticks,
            // about 13 hours.
            ticksPerByte_ = double((points.back().timestamp - points[0].timestamp) & kTimestampMask) /
                            double(points.back().position - points[0].position);
            return;
        }
        std::vector<double> rates;
        for (const Point& point : points) rates.push_back(MeasureRate(point));
        // The median, so that a few places with odd rates don't spoil the estimate.
        std::nth_element(rates.begin(), rates.begin() + ptrdiff_t(rates.size() / 2), rates.end());
        ticksPerByte_ = rates[rates.size() / 2];
    }

    /// Ticks for a byte in the second behind this place.
    double MeasureRate(const Point& point) {
        FindTimestamp(point.position, 4 * kMegabyte);  // goes there
        int64_t length = 0, position = point.position;
        MPSPacket packet;
        while (length < kTicksPerSecond && demuxer_.ReadNextPacket(packet)) {
            if (packet.pts == 0) continue;
            const int64_t at = Distance(point.timestamp, packet.pts);
            // A jump within the sample ends it; what was measured before the jump still counts.
            if (std::abs(at) > 2 * kTicksPerSecond) break;
            // Reordered pictures that lie before the latest one bring no progress.
            if (at <= length) continue;
            length = at;
            position = packet.position;
        }
        // 90,000 ticks over 500,000 bytes give 0.18. A place without progress gives 0.
        return length == 0 ? 0 : double(length) / double(std::max<int64_t>(position - point.position, 1));
    }

    bool IsLikely(int64_t step, int64_t bytes) const {
        const double expected = double(bytes) * ticksPerByte_;
        // For an expected 10 seconds, up to 41 pass when the timestamps ascend throughout.
        // Otherwise the step has to lie between 4 and 21 seconds, because a restart may also make
        // it too short.
        if (!startsAgain_) return double(step) <= expected * 4 + kTicksPerSecond;
        return double(step) <= expected * 2 + kTicksPerSecond &&
               double(step) >= expected / 2 - kTicksPerSecond;
    }

    /// Looks closer where the timestamps aren't likely.
    int64_t MeasureBetween(const Point& from, const Point& to) {
        const int64_t step = Distance(from.timestamp, to.timestamp), bytes = to.position - from.position;
        if (step >= 0 && IsLikely(step, bytes)) return step;
        constexpr int64_t kClose = kMegabyte / 2;
        // Small enough to read through, which also ends the halving.
        if (bytes <= kClose) return AddUpTimestamps(from, to);
        const int64_t expected = std::llround(double(bytes) * ticksPerByte_);
        // The searches are limited to 200 for the whole measurement; after that the data rate has
        // to do.
        if (looks_ == 0) return expected;
        --looks_;
        const std::optional<Point> middle =
            FindTimestamp(from.position + bytes / 2, std::min(bytes / 2, 4 * kMegabyte));
        // Without a timestamp strictly between the two, halving would make no headway. A step
        // below 30 seconds is then believed.
        if (!middle || middle->position <= from.position || middle->position >= to.position)
            return step >= 0 && step < 30 * kTicksPerSecond ? step : expected;
        // A jump lies in one place; pictures that take next to no data go on for a while.
        const int64_t half = Distance(from.timestamp, middle->timestamp);
        // If both halves hold more than a tenth of the step, the time is spread out and real: 100
        // seconds split into 30 and 70 are taken as they are, but 99 and 1 point to a jump and are
        // halved further.
        if (step > expected && std::min(half, step - half) > step / 10) return step;
        return MeasureBetween(from, *middle) + MeasureBetween(*middle, to);
    }

    /// Timestamp by timestamp; a jump counts as one usual step.
    int64_t AddUpTimestamps(const Point& from, const Point& to) {
        constexpr int64_t kMaxStep = 10 * kTicksPerSecond;
        int64_t length = 0, last = from.timestamp, usual = 0;
        const auto add = [&](int64_t timestamp) {
            // last moves on even at a jump, so the next step is measured on the new clock.
            const int64_t step = Distance(last, timestamp);
            last = timestamp;
            // Small steps back are added with their sign, so reordered timestamps cancel out: 0,
            // 10,800, 3,600, 7,200, 14,400 sum up to 14,400.
            if (std::abs(step) < kMaxStep && step >= -kTicksPerSecond / 2) {
                length += step;
                if (step > 0) usual = usual == 0 ? step : std::min(usual, step);
            } else {
                length += usual;
            }
        };
        FindTimestamp(from.position, to.position - from.position);  // goes there
        MPSPacket packet;
        while (demuxer_.ReadNextPacket(packet) && packet.position < to.position)
            if (packet.pts != 0) add(packet.dts != 0 ? packet.dts : packet.pts);
        // The loop stops before the packet at the end point, so its step is added here.
        add(to.timestamp);
        return length;
    }

    CMPSDemuxer demuxer_;
    const CMPSProvider::Stream mainStream_;
    const std::vector<int32_t> streamIDs_;
    bool startsAgain_ = false;
    double ticksPerByte_ = 0;
    int looks_ = 200;
};

bool IsEmptyAt(CBigFile& file, int64_t position) {
    std::vector<uint8_t> bytes(65536);
    const size_t count = file.ReadAtMost(bytes.data(), bytes.size(), position);
    // A read that yields no bytes counts as empty, since all_of is true for an empty range.
    return std::all_of(bytes.begin(), bytes.begin() + ptrdiff_t(count),
                       [](uint8_t byte) { return byte == 0; });
}

/// A recording or download that broke off may leave the room that was kept for the rest. Null when the file
/// doesn't end so.
std::shared_ptr<CBigFile> WithoutEmptyEnd(const std::shared_ptr<CBigFile>& file) {
    int64_t data = 0, empty = std::max<int64_t>(file->GetLength() - 65536, 0);
    if (!IsEmptyAt(*file, empty)) return {};
    // Halves the range between data and empty until they are at most 64 KB apart. This expects the
    // zeros to form one run up to the end; for 1 GB it takes about 14 reads instead of going
    // through the whole file.
    while (empty - data > 65536) {
        const int64_t middle = data + (empty - data) / 2;
        (IsEmptyAt(*file, middle) ? empty : data) = middle;
    }
    return std::make_shared<CVectoredFile>(file, std::vector<CVectoredFile::Extent>{{0, empty}});
}

}  // namespace

int64_t MeasureStreamDuration(const std::shared_ptr<CBigFile>& file, const CMPSProvider::Stream& mainStream,
                              const std::vector<int32_t>& streamIDs) {
    int64_t length = DurationMeter(file, mainStream, streamIDs).Measure();
    // The search for an empty end is made only when no duration was found, as ordinary files don't
    // need it.
    if (length == 0) {
        const std::shared_ptr<CBigFile> rest = WithoutEmptyEnd(file);
        if (rest) length = DurationMeter(rest, mainStream, streamIDs).Measure();
    }
    if (length == 0) return 0;
    // The first picture may be shown before the first one that has a timestamp.
    const std::vector<CMPSProvider::Stream> streams = {mainStream};
    // If the stream starts at 90,000 and its first timestamp is 97,200, the 7,200 ticks before it
    // are added.
    return length + Distance(FindStartTimestamp(file, 0, streams), FindFirstTimestamp(file, 0, streams));
}

int64_t MeasureElementaryDuration(const std::shared_ptr<CBigFile>& file, OSType codec) {
    constexpr int64_t kCountedWhole = 64 * kMegabyte, kPieces = 8, kPiece = 2 * kMegabyte;
    CMPSProvider provider;
    if (const OSStatus status = provider.OpenStream({}, codec, 0, CMPSDemuxer::kElementaryStreamID, {}, file))
        ThrowLException(status);
    const int64_t size = provider.GetFileSize();
    double ticks = 0;
    // Below 64 MB every unit is counted. The sum stays in double and is rounded once, so fractions
    // don't pile up as errors.
    if (size < kCountedWhole) {
        while (const MPSAccessUnit* unit = provider.ReadNextFrame()) ticks += unit->duration;
        return std::llround(ticks);
    }
    int64_t bytes = 0;
    for (int64_t piece = 0; piece < kPieces; ++piece) {
        // The first piece reads on from where the stream was opened; the others begin at eighths
        // of the size.
        if (piece > 0) provider.Seek(size / kPieces * piece);
        const MPSAccessUnit* unit = provider.ReadNextFrame();
        const int64_t start = unit ? unit->position : 0;
        while (unit && unit->position < start + kPiece) {
            ticks += unit->duration;
            // Counts the bytes of the units themselves, so that ticks and bytes cover the same
            // units.
            bytes += int64_t(unit->bytes.size());
            unit = provider.ReadNextFrame();
        }
    }
    // Scales the samples up to the whole: 32 seconds in 16 MB make 1,280 seconds for 640 MB.
    // Without any unit the result is 0.
    return bytes == 0 ? 0 : std::llround(ticks * double(size) / double(bytes));
}
