/*
 * Measures how long a stream lasts, in units of 1/90000 second, without reading all of a large
 * file. For streams with stamps, the meter finds the main stream's first stamp and one near the
 * end, works out a usual rate of ticks per byte, and then adds up the distances between a few
 * points. Where a distance doesn't fit the rate, it halves the range until the jump is confined to
 * a small piece, which it reads stamp by stamp. Elementary streams have their frame durations
 * added up instead, whole or from samples. A result of 0 means that no length was found.
 */
#include "media/StreamDuration.h"

#include "media/StreamKinds.h"
#include "media/StreamStart.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

constexpr int64_t kSecond = 90000;
constexpr int64_t kStampMask = (int64_t(1) << 33) - 1;
constexpr int64_t kMegabyte = 1 << 20;

struct Point {
    int64_t position, stamp;
};

/// The way from one stamp to another, which may lie before it.
int64_t Distance(int64_t from, int64_t to) {
    // Stamps have 33 bits and start again at 0. From 8589934591 to 89999 is 90000 ahead, and the
    // other way is -90000. Steps beyond half the range, about 13 hours, are taken as backward.
    const int64_t ahead = (to - from) & kStampMask;
    return ahead > kStampMask / 2 ? ahead - kStampMask - 1 : ahead;
}

class DurationMeter {
public:
    DurationMeter(const std::shared_ptr<CBigFile>& file, const CMPSProvider::Stream& mainStream,
                  const std::vector<int32_t>& streamIDs)
        : mainStream_(mainStream), streamIDs_(streamIDs) {
        demuxer_.Open({}, {}, file);
    }

    int64_t Measure() {
        const std::optional<Point> first = FindStamp(0, 32 * kMegabyte);
        if (!first) return 0;
        const End end = FindEnd();
        // Going on only with a later end point also keeps the divisor in SetRate above zero.
        if (!end.from || end.from->position <= first->position) {
            // Everything lies in the last piece that was read.
            return std::max<int64_t>(end.from ? Distance(first->stamp, end.from->stamp) + end.length : 0, 0);
        }
        SetRate(*first, *end.from);

        // A few points between show jumps that the whole would hide.
        constexpr int64_t kPieces = 8, kWorthPieces = 8 * kMegabyte;
        const int64_t way = end.from->position - first->position;
        int64_t length = end.length;
        Point last = *first;
        // Each piece is longer than the megabyte searched at its start, so the searches don't
        // overlap. A piece without a stamp is skipped, and the next distance then spans both.
        for (int64_t piece = 1; way > kWorthPieces && piece < kPieces; ++piece) {
            const std::optional<Point> point = FindStamp(first->position + way / kPieces * piece, kMegabyte);
            if (!point) continue;
            length += MeasureBetween(last, *point);
            last = *point;
        }
        return length + MeasureBetween(last, *end.from);
    }

private:
    struct End {
        std::optional<Point> from;  // a stamp of the main stream near the end
        int64_t length = 0;         // from there to the end of the last stream
    };

    /// The main stream's first stamp in some bytes.
    std::optional<Point> FindStamp(int64_t position, int64_t bytes) {
        // Leaves the demuxer limited to the main stream and to this range, placed behind the
        // packet it found. AddUpStamps reads on from there, while others must select, set the end
        // and seek anew. A stamp of 0 counts as none.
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
        // Tries the last 1, 4 and then 16 MB, and stops early once the whole file has been
        // covered.
        for (int64_t bytes = kMegabyte; bytes <= 16 * kMegabyte; bytes *= 4) {
            const int64_t start = std::max<int64_t>(demuxer_.GetFileSize() - bytes, 0);
            const End end = FindEndFrom(start);
            if (end.from || start == 0) return end;
        }
        return {};
    }

    End FindEndFrom(int64_t start) {
        End end;
        end.from = FindStamp(start, demuxer_.GetFileSize());
        if (!end.from) return end;
        // Undoes the limits that FindStamp has just set, since the longest of all the streams
        // decides where the end is.
        demuxer_.SelectStreams(streamIDs_);
        demuxer_.SetEnd(INT64_MAX);
        demuxer_.Seek(start);
        // Every stream ends one unit behind its last stamp.
        std::vector<int64_t> last(0x2000, 0), step(0x2000, 0);
        MPSPacket packet;
        while (demuxer_.ReadNextPacket(packet)) {
            if (packet.pts == 0) continue;
            const int64_t at = Distance(end.from->stamp, packet.pts);
            // More than an hour away from the reference, a stamp is taken to be from another
            // count.
            if (std::abs(at) > 3600 * kSecond) continue;
            // Pictures stamped 0, 10800, 3600, 7200 in coded order give steps of 7200 and 3600, so
            // the unit is 3600 and the end 14400. No step is taken while the latest is 0, which
            // also stands for nothing seen yet. Stream IDs must be below 0x2000.
            int64_t& latest = last[size_t(packet.streamID)];
            int64_t& unit = step[size_t(packet.streamID)];
            // Of pictures that are coded out of order the smallest step is the unit.
            if (at != latest && latest != 0)
                unit = unit == 0 ? std::abs(at - latest) : std::min(unit, std::abs(at - latest));
            latest = std::max(latest, at);
        }
        for (size_t id = 0; id < last.size(); ++id)
            end.length = std::max(end.length, last[id] + std::min(step[id], kSecond));
        // The last pictures may have no stamps.
        if (IsVideoCodec(mainStream_.codec))
            end.length = std::max(end.length, MeasureFromStamp(demuxer_.GetFile(), end.from->position,
                                                               end.from->stamp, mainStream_));
        return end;
    }

    void SetRate(const Point& first, const Point& last) {
        // What the beginning says; the whole where nothing contradicts.
        const int64_t reach = std::min<int64_t>(8 * kMegabyte, (last.position - first.position) / 2);
        // The rate has to be set before MeasureBetween is called. It comes from the first 8 MB, or
        // half the way if that is less, so that a jump further on can't distort it.
        const std::optional<Point> next = FindStamp(first.position + reach, kMegabyte);
        const int64_t step = next ? Distance(first.stamp, next->stamp) : 0;
        if (step > 0 && next->position > first.position) {
            ticksPerByte_ = double(step) / double(next->position - first.position);
        } else {
            ticksPerByte_ =
                double((last.stamp - first.stamp) & kStampMask) / double(last.position - first.position);
        }
    }

    /// Looks closer where the stamps don't fit the amount of data.
    int64_t MeasureBetween(const Point& from, const Point& to) {
        // Masked rather than signed, so a stamp that jumps back turns into a huge step and fails
        // the comparison below.
        const int64_t step = (to.stamp - from.stamp) & kStampMask;
        const double expected = double(to.position - from.position) * ticksPerByte_;
        // Half to double the expected time passes, with a second to spare on both sides: where 10
        // seconds are expected, anything from 4 to 21 is believed.
        if (double(step) <= expected * 2 + kSecond && double(step) >= expected / 2 - kSecond) return step;
        constexpr int64_t kClose = kMegabyte / 2;
        if (to.position - from.position <= kClose) return AddUpStamps(from, to);
        // The budget is shared by the whole measurement and bounds the number of searches in files
        // full of jumps. Once it is spent, the amount of data decides.
        if (looks_ == 0) return std::llround(expected);
        --looks_;
        const int64_t half = (to.position - from.position) / 2;
        // The middle must lie strictly between the two points, or the halves would not get
        // smaller. Without one, a step under 30 seconds is believed and a longer one replaced by
        // the estimate.
        const std::optional<Point> middle = FindStamp(from.position + half, std::min(half, 4 * kMegabyte));
        if (!middle || middle->position <= from.position || middle->position >= to.position)
            return step < 30 * kSecond ? step : std::llround(expected);
        return MeasureBetween(from, *middle) + MeasureBetween(*middle, to);
    }

    /// Stamp by stamp; a jump counts as one usual step.
    int64_t AddUpStamps(const Point& from, const Point& to) {
        constexpr int64_t kLargestStep = 10 * kSecond;
        int64_t length = 0, last = from.stamp, usual = 0;
        const auto add = [&](int64_t stamp) {
            const int64_t step = Distance(last, stamp);
            last = stamp;
            // Small steps back are subtracted, as stamps may be slightly out of order. With a
            // usual step of 3600, a leap from 93600 to 5000000 adds just 3600; before any usual
            // step is known it adds nothing.
            if (std::abs(step) < kLargestStep && step >= -kSecond / 2) {
                length += step;
                if (step > 0) usual = usual == 0 ? step : std::min(usual, step);
            } else {
                length += usual;
            }
        };
        FindStamp(from.position, to.position - from.position);  // goes there
        MPSPacket packet;
        // Decoding stamps are preferred because they rise steadily where pictures are coded out of
        // order.
        while (demuxer_.ReadNextPacket(packet) && packet.position < to.position)
            if (packet.pts != 0) add(packet.dts != 0 ? packet.dts : packet.pts);
        add(to.stamp);
        return length;
    }

    CMPSDemuxer demuxer_;
    const CMPSProvider::Stream mainStream_;
    const std::vector<int32_t> streamIDs_;
    double ticksPerByte_ = 0;
    int looks_ = 100;
};

bool IsEmptyAt(CBigFile& file, int64_t position) {
    std::vector<uint8_t> bytes(65536);
    const size_t count = file.ReadAtMost(bytes.data(), bytes.size(), position);
    // Reading nothing counts as empty too.
    return std::all_of(bytes.begin(), bytes.begin() + ptrdiff_t(count),
                       [](uint8_t byte) { return byte == 0; });
}

/// A recording or download that broke off may leave the room that was kept for the rest. Null when the file
/// doesn't end so.
std::shared_ptr<CBigFile> WithoutEmptyEnd(const std::shared_ptr<CBigFile>& file) {
    int64_t data = 0, empty = std::max<int64_t>(file->GetLength() - 65536, 0);
    if (!IsEmptyAt(*file, empty)) return {};
    // Halves the range between a place with data, or the start, and one known to be empty, until
    // they are at most 65536 bytes apart. For a file of 1 GB that takes 14 reads.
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
    if (length == 0) {
        // Zeros at the end can hide the last stamps from FindEnd. The second try sees the file cut
        // off where they begin.
        const std::shared_ptr<CBigFile> rest = WithoutEmptyEnd(file);
        if (rest) length = DurationMeter(rest, mainStream, streamIDs).Measure();
    }
    if (length == 0) return 0;
    // The first picture may be shown before the first one that has a stamp.
    const std::vector<CMPSProvider::Stream> streams = {mainStream};
    // Distance is used here as well, because the count may start again between the two stamps.
    return length + Distance(FindStartStamp(file, 0, streams), FindFirstStamp(file, 0, streams));
}

int64_t MeasureElementaryDuration(const std::shared_ptr<CBigFile>& file, OSType codec) {
    constexpr int64_t kCountedWhole = 64 * kMegabyte, kPieces = 8, kPiece = 2 * kMegabyte;
    CMPSProvider provider;
    if (provider.OpenStream({}, codec, 0, CMPSDemuxer::kElementaryStreamID, {}, file) != noErr) return 0;
    const int64_t size = provider.GetFileSize();
    double ticks = 0;
    // Small files are counted frame by frame, which also ensures that the pieces sampled below, 2
    // MB each and at least 8 MB apart, don't overlap.
    if (size < kCountedWhole) {
        while (const MPSAccessUnit* unit = provider.ReadNextFrame()) ticks += unit->duration;
        return std::llround(ticks);
    }
    int64_t bytes = 0;
    for (int64_t piece = 0; piece < kPieces; ++piece) {
        if (piece > 0) provider.Seek(size / kPieces * piece);
        const MPSAccessUnit* unit = provider.ReadNextFrame();
        const int64_t start = unit ? unit->position : 0;
        // Measured from the first frame found after the seek. The last frame may reach beyond the
        // piece, so its real size is added up instead of assuming 2 MB.
        while (unit && unit->position < start + kPiece) {
            ticks += unit->duration;
            bytes += int64_t(unit->bytes.size());
            unit = provider.ReadNextFrame();
        }
    }
    // Scales the sample up to the file: 16 MB counted out of 128 MB makes the ticks eight times as
    // many.
    return bytes == 0 ? 0 : std::llround(ticks * double(size) / double(bytes));
}
