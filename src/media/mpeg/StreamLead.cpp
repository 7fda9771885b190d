#include "media/mpeg/StreamLead.h"

#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "core/MediaTime.h"
#include "media/mpeg/StreamTimeline.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace {

constexpr int64_t kMostApart = TimestampRepair::kMostApart;

/// Pictures may come long before a pause that they are shown behind.
bool MayPause(int64_t lead) {
    return lead >= -kMostApart && lead <= 3600 * kTicksPerSecond;
}

/// Most of the ascending values lie within such a range.
std::span<const int64_t> FindAlike(std::span<const int64_t> values, int64_t range) {
    std::span<const int64_t> most;
    for (size_t first = 0, end = 0; first < values.size(); ++first) {
        while (end < values.size() && values[end] - values[first] < range) ++end;
        if (end - first > most.size()) most = values.subspan(first, end - first);
    }
    return most;
}

int64_t GetMedian(std::vector<int64_t> values) {
    const auto middle = values.begin() + ptrdiff_t(values.size() / 2);
    std::ranges::nth_element(values, middle);
    return *middle;
}

/// How many bytes a decoder keeps of each stream, by the system header of a program stream.
class DecoderBuffers {
public:
    explicit DecoderBuffers(CBigFile& file) {
        constexpr uint32_t kSystemHeader = 0x1BB;
        std::array<uint8_t, 4096> bytes;
        const std::span<const uint8_t> start(bytes.data(),
                                             file.ReadAtMost(bytes.data(), bytes.size(), FindContent(file)));
        for (size_t at = 0; at + 4 <= start.size(); at = FastFindStartCodePrefix(start, at + 3)) {
            ByteReader in(start.subspan(at));
            if (in.BE32() != kSystemHeader) continue;
            ByteReader header = in.Take(in.BE16());
            header.Skip(6);  // rate_bound to packet_rate_restriction_flag
            while (header.GetLeft() >= 3) {
                const uint8_t id = header.U8();
                const int64_t bound = header.BE16() & 0x3FFF;  // P-STD_buffer_bound_scale and size
                sizes_[id] = (bound & 0x1FFF) * (bound & 0x2000 ? 1024 : 128);
            }
            return;
        }
    }
    int64_t GetSize(int32_t streamID, bool hasPictures) const {
        constexpr uint8_t kPrivateStream1 = 0xBD, kAllAudio = 0xB8, kAllVideo = 0xB9;
        constexpr int64_t kUsualAudio = 4 << 10, kUsualVideo = 230 << 10;
        const uint8_t id = streamID >= 0x100 ? kPrivateStream1 : uint8_t(streamID);
        for (const uint8_t entry : {id, hasPictures ? kAllVideo : kAllAudio})
            if (const auto size = sizes_.find(entry); size != sizes_.end() && size->second > 0)
                return size->second;
        return hasPictures ? kUsualVideo : kUsualAudio;
    }

private:
    std::map<uint8_t, int64_t> sizes_;
};

}  // namespace

void StreamLead::Add(const MPSPacket& packet, int64_t buffer) {
    const int64_t clock = packet.clock.time;
    buffer_ = buffer;
    if (start_ < 0) start_ = packet.position;
    if (packet.startsUnit && clock >= 0) {
        if (++packets_ == 1) firstClock_ = clock;
        lastClock_ = clock;
    }
    if (buffer > 0 && clock >= 0) arrivals_.push_back({bytes_, int64_t(packet.payload.size()), clock, {}});
    if (packet.pts != 0) {
        if (shown_.empty()) first_ = GetTimestampStep(clock, packet.dts != 0 ? packet.dts : packet.pts);
        const int64_t timestamp = packet.dts != 0 ? packet.dts : packet.pts;
        const int64_t lead = GetTimestampStep(clock, timestamp);
        const int64_t delay = GetTimestampStep(timestamp, packet.pts);
        isOrdered_ |= packet.dts != 0;
        if (clock >= 0) NoteMove(lead);
        counts_.impossible += delay < 0 || delay > kMostApart;
        if (!decoded_.empty()) {
            const int64_t step = GetTimestampStep(decoded_.back(), timestamp);
            const int64_t later = leads_.empty() ? 0 : lead - leads_.back();
            counts_.goingOn += step >= 0 && step <= kTicksPerSecond;
            counts_.goingBack += step < 0 && (leads_.empty() || later <= step);
            counts_.goesFarBack |= step < -kTicksPerSecond && later < -kTicksPerSecond;
        }
        shown_.push_back(packet.pts);
        decoded_.push_back(timestamp);
        positions_.push_back(packet.position);
        if (clock >= 0) leads_.push_back(lead);
        if (!arrivals_.empty()) arrivals_.back().lead = lead;
    }
    bytes_ += int64_t(packet.payload.size());
}

/// One that is false comes alone.
void StreamLead::NoteMove(int64_t lead) {
    constexpr size_t kEnough = 8;
    const auto isNear = [&](int64_t other) { return std::abs(lead - other) <= kTicksPerSecond; };
    if (steady_ < kEnough || isNear(steadyLead_)) {
        steady_ = leads_.empty() || isNear(steadyLead_) ? steady_ + 1 : 1;
        steadyLead_ = lead;
        moved_ = 0;
    } else {
        if (moved_ == 0) countsBeforeMove_ = counts_;
        moved_ = isNear(leads_.back()) ? moved_ + 1 : 1;
    }
}

void StreamLead::ForgetClock() {
    leads_.clear();
    alike_ = usual_ = {};
}

void StreamLead::Measure(TimestampRepair::Kind kind) {
    mayPause_ = kind != TimestampRepair::Kind::kSound;
    for (std::vector<int64_t>* times : {&leads_, &shown_, &decoded_, &positions_})
        times->resize(times->size() - moved_);
    if (moved_ > 0) counts_ = countsBeforeMove_;
    if (kind != TimestampRepair::Kind::kSubtitles) MeasureFrames();
    MeasureBuffer();
    std::ranges::sort(leads_);
    alike_ = FindAlike(leads_, 5 * kTicksPerSecond);
    usual_ = FindAlike(leads_, kTicksPerSecond);
}

/// Those of showing may be the only true ones.
void StreamLead::MeasureFrames() {
    frames_ = FrameSteps::Find(decoded_, mayPause_);
    constexpr size_t kEnough = 20;
    if (frames_.AreKnown() || shown_.size() < kEnough || counts_.impossible * 10 < shown_.size()) return;
    frames_ = FrameSteps::Find(shown_, mayPause_);
    hasDecodingTimes_ = !frames_.AreKnown();
}

/// Multiplexers send a packet as soon as the decoder's buffer has room for it, but not much earlier than it
/// is due. So it waits there until as much has come behind it as the buffer holds.
void StreamLead::MeasureBuffer() {
    constexpr int64_t kLongest = kTicksPerSecond * 7 / 10, kMoment = kTicksPerSecond / 5;
    std::vector<int64_t> times, places;
    for (auto arrival = arrivals_.begin(); arrival != arrivals_.end(); ++arrival) {
        const int64_t end = arrival->bytes + buffer_ - arrival->size;
        const auto full =
            std::lower_bound(arrival, arrivals_.end(), end,
                             [](const Arrival& later, int64_t end) { return later.bytes < end; });
        const bool isFull = full != arrivals_.end();
        int64_t time = GetTimestampStep(arrival->clock, (isFull ? *full : arrivals_.back()).clock);
        if (!isFull && time < kLongest) break;  // what follows isn't known
        if (isFull && full != arrival) {
            const Arrival& before = *std::prev(full);
            const double part = double(full->bytes - end) / double(std::max<int64_t>(before.size, 1));
            time -= std::llround(part * double(GetTimestampStep(before.clock, full->clock)));
        }
        times.push_back(std::clamp<int64_t>(time, 0, kLongest));
        if (arrival->lead) places.push_back(*arrival->lead - times.back());
    }
    if (times.empty()) return;
    expected_ = GetMedian(times);
    // The buffer is filled at once, and then nothing comes until the first of it is due.
    const auto next =
        std::ranges::upper_bound(arrivals_, buffer_ - arrivals_[0].size / 2, {}, &Arrival::bytes);
    beginsFull_ = !mayPause_ && next != arrivals_.end() &&
                  GetTimestampStep(arrivals_[0].clock, next->clock) > *expected_ + kMoment;
    std::ranges::sort(places);
    if (const std::span<const int64_t> alike = FindAlike(places, kTicksPerSecond); !alike.empty())
        place_ = alike[alike.size() / 2];
}

/// Sound of a transport stream comes some frames at a time, when the last of them is complete. How long the
/// others are, less what the clock has usually gone on since it was told.
int64_t StreamLead::GetExpected() const {
    if (expected_) return *expected_;
    constexpr int64_t kLastAndClock = kTicksPerSecond / 20;
    const int64_t way = GetTimestampStep(firstClock_, lastClock_);
    const bool isKnown = !mayPause_ && packets_ > 1 && way > 0 && way < packets_ * kTicksPerSecond / 2;
    return isKnown ? std::min<int64_t>(kLastAndClock - way / (packets_ - 1), 0) : 0;
}

bool StreamLead::IsUsual() const {
    return std::abs(GetLeast()) <= kMostApart;
}

bool StreamLead::IsSteady() const {
    return !leads_.empty() && alike_.size() * 10 >= leads_.size() * 9 && !StandsStill();
}

bool StreamLead::AreDelaysWhole() const {
    if (!frames_.AreKnown() || !isOrdered_ || !hasDecodingTimes_) return false;
    size_t whole = 0;
    for (size_t i = 0; i < shown_.size(); ++i) whole += frames_.Fit(GetTimestampStep(decoded_[i], shown_[i]));
    return whole * 10 >= shown_.size() * 9 || counts_.impossible * 10 >= shown_.size() ||
           (counts_.impossible > 0 && whole * 2 >= shown_.size());
}

bool StreamLead::LeavesClock() const {
    return !leads_.empty() && !StandsStill() && !GoesBack() && !IsSteady() &&
           counts_.goingOn * 10 >= decoded_.size() * 8;
}

bool StreamLead::HasTrue() const {
    constexpr int kFewPackets = 5;
    if (decoded_.empty()) return mayPause_ || packets_ < kFewPackets;
    if (StandsStill() || GoesBack()) return false;
    if (frames_.AreKnown()) return true;
    const bool isMixedUp = IsOrdered() && counts_.goingBack * 10 > decoded_.size();
    if (isMixedUp) return false;
    return leads_.empty() ||
           (alike_.size() * 5 >= leads_.size() || (mayPause_ && CountPauses() * 2 >= leads_.size()));
}

bool StreamLead::HasFalse() const {
    if (frames_.AreKnown()) {
        const bool goesBack = counts_.goingBack > 0;
        return frames_.FitAll() ? goesBack && IsOrdered() : goesBack || counts_.impossible > 0;
    }
    return mayPause_ ? (isOrdered_ && counts_.goesFarBack) || (!IsSteady() && CountPauses() < leads_.size())
                     : usual_.size() < leads_.size();
}

int64_t StreamLead::GetEnd() const {
    return positions_.size() > kUnsure ? positions_[positions_.size() - 1 - kUnsure] : 0;
}

/// Some multiplexers repeat each timestamp a few times.
bool StreamLead::StandsStill() const {
    constexpr size_t kLeast = 5, kEnough = 12;
    std::map<int64_t, size_t> counts;
    size_t most = 0;
    for (const int64_t timestamp : decoded_) most = std::max(most, ++counts[timestamp]);
    return decoded_.size() >= kEnough ? most * 3 > decoded_.size()
                                      : decoded_.size() >= kLeast && counts.size() == 1;
}

/// Nearly all the time. Pictures without decoding times go to and fro.
bool StreamLead::GoesBack() const {
    return decoded_.size() > 4 && counts_.goingBack * 10 > decoded_.size() * 7;
}

size_t StreamLead::CountPauses() const {
    return size_t(std::ranges::count_if(leads_, MayPause));
}

/// The clock is told now and then: right behind that it is exact, and the lead is the least.
StreamLeads MeasureLeads(const std::shared_ptr<CBigFile>& file, int64_t position,
                         std::span<const TimestampRepair::Stream> streams, int32_t clockPID) {
    constexpr int64_t kFarthest = 8 << 20;
    constexpr size_t kEnough = 25, kMost = 250;  // timestamps; few sounds or subtitles may have one
    CMPSDemuxer demuxer(file);
    std::vector<int32_t> ids;
    for (const TimestampRepair::Stream& stream : streams) ids.push_back(stream.id);
    std::optional<DecoderBuffers> buffers;
    if (demuxer.GetLayout() == ContainerKind::kProgramStream) buffers.emplace(*file);
    if (clockPID >= 0) ids.push_back(clockPID);
    demuxer.SelectStreams(ids);
    demuxer.SetEnd(position + kFarthest);
    demuxer.Seek(position);

    StreamLeads result;
    size_t clocks = 0, falseClocks = 0;
    int64_t lastClock = -1;
    MPSPacket packet;
    for (size_t measured = 0; demuxer.ReadNextPacket(packet);) {
        const auto stream = std::ranges::find(streams, packet.streamID, &TimestampRepair::Stream::id);
        if (stream == streams.end()) continue;
        if (const int64_t last = std::exchange(lastClock, packet.clock.time); last != lastClock) {
            ++clocks;
            const int64_t step = last >= 0 ? GetTimestampStep(last, lastClock) : 0;
            falseClocks += step < 0;
            result.doesClockJump |= step < 0 || step > kMostApart;
            if (measured >= streams.size()) break;  // only here it is known whether the clock went on
        }
        StreamLead& lead = result.leads[packet.streamID];
        if (lead.HasMoved()) continue;
        const bool hasPictures = stream->kind == TimestampRepair::Kind::kPictures;
        lead.Add(packet, buffers ? buffers->GetSize(packet.streamID, hasPictures) : 0);
        if (packet.pts == 0) continue;
        if (lead.GetCount() == kMost) break;
        measured += lead.GetCount() == kEnough || (lead.HasMoved() && lead.GetCount() < kEnough);
    }
    result.isClockTrue = falseClocks < 2 || falseClocks * 10 < clocks;
    return result;
}
