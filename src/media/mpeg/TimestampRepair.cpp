#include "media/mpeg/TimestampRepair.h"

#include "Lib/AV/ts/PMTStreams.h"
#include "core/MediaTime.h"
#include "media/mpeg/CMPSDemuxer.h"
#include "media/mpeg/StreamTimeline.h"
#include "media/mpeg/TransportTables.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace {

constexpr int64_t kMostApart = 10 * kTicksPerSecond;

int64_t GetDecodingTimestamp(const PESPiece& piece) {
    return piece.dts != 0 ? piece.dts : piece.pts;
}

/// The one whose clock the streams follow, with a PID of its own or not; -1 none.
int32_t FindClockPID(CBigFile& file, std::span<const int32_t> streamIDs) {
    for (const TransportTables::Program& program : ReadPrograms(file)) {
        const bool hasStreams = std::ranges::any_of(
            program.streams, [&](const auto& stream) { return std::ranges::count(streamIDs, stream.pid); });
        if (hasStreams) return av::PMTView(program.pmt).pcrPID;
    }
    return -1;
}

/// Pictures may come long before a pause that they are shown behind.
bool MayPause(int64_t lead) {
    return lead >= -kMostApart && lead <= 3600 * kTicksPerSecond;
}

bool GoesOn(int64_t last, int64_t timestamp) {
    const int64_t step = GetTimestampStep(last, timestamp);
    return step >= 0 && step <= kTicksPerSecond;
}

/// The first timestamps of a stream, and how much earlier than they are due its data comes.
class Lead {
public:
    void Add(const PESPiece& piece, int64_t clock) {
        const int64_t timestamp = GetDecodingTimestamp(piece), lead = GetTimestampStep(clock, timestamp);
        isOrdered_ |= piece.dts != 0;
        if (!leads_.empty()) {
            const int64_t step = GetTimestampStep(last_, timestamp);
            goingOn_ += GoesOn(last_, timestamp);
            standsStill_ &= step == 0;
            goesBack_ |= step < -kTicksPerSecond && lead - leads_.back() < -kTicksPerSecond;
        }
        last_ = timestamp;
        leads_.push_back(lead);
    }
    size_t GetCount() const { return leads_.size(); }
    /// When all have been added.
    void Measure(TimestampRepair::Kind kind) {
        mayPause_ = kind != TimestampRepair::Kind::kSound;
        std::ranges::sort(leads_);
        alike_ = FindAlike(5 * kTicksPerSecond);
        usual_ = FindAlike(kTicksPerSecond);
    }

    int64_t GetLeast() const { return usual_.front(); }
    int64_t GetMost() const { return usual_.back(); }
    bool IsUsual() const { return std::abs(GetLeast()) <= kMostApart; }
    bool IsSteady() const { return alike_.size() * 10 >= leads_.size() * 9 && !StandsStill(); }
    /// The timestamps go their own way.
    bool LeavesClock() const { return !StandsStill() && !IsSteady() && goingOn_ * 10 >= leads_.size() * 8; }
    bool HasTrue() const {
        return !StandsStill() &&
               (alike_.size() * 5 >= leads_.size() || (mayPause_ && CountPauses() * 2 >= leads_.size()));
    }
    bool HasFalse() const {
        return mayPause_ ? (isOrdered_ && goesBack_) || (!IsSteady() && CountPauses() < leads_.size())
                         : usual_.size() < leads_.size();
    }

private:
    bool StandsStill() const { return standsStill_ && leads_.size() > 4; }
    size_t CountPauses() const { return size_t(std::ranges::count_if(leads_, MayPause)); }
    /// Most of the leads lie within such a range.
    std::span<const int64_t> FindAlike(int64_t range) const {
        std::span<const int64_t> most;
        for (size_t first = 0, end = 0; first < leads_.size(); ++first) {
            while (end < leads_.size() && leads_[end] - leads_[first] < range) ++end;
            if (end - first > most.size()) most = std::span(leads_).subspan(first, end - first);
        }
        return most;
    }

    std::vector<int64_t> leads_;
    std::span<const int64_t> alike_, usual_;
    size_t goingOn_ = 0;
    bool mayPause_ = true, standsStill_ = true, goesBack_ = false;
    bool isOrdered_ = false;  // some timestamps are of decoding
    int64_t last_ = 0;
};

/// The clock is told now and then: right behind that it is exact, and the lead is the least.
std::map<int32_t, Lead> MeasureLeads(const std::shared_ptr<CBigFile>& file, std::vector<int32_t> streamIDs,
                                     int32_t clockPID) {
    constexpr int64_t kFarthest = 8 << 20;
    constexpr size_t kEnough = 25, kMost = 100;  // timestamps; subtitles may be long in coming
    CMPSDemuxer demuxer(file);
    const size_t wanted = streamIDs.size();
    if (clockPID >= 0) streamIDs.push_back(clockPID);
    demuxer.SelectStreams(streamIDs);
    const int64_t start = FindContent(*file);
    demuxer.SetEnd(start + kFarthest);
    demuxer.Seek(start);

    std::map<int32_t, Lead> leads;
    MPSPacket packet;
    for (size_t measured = 0; measured < wanted && demuxer.ReadNextPacket(packet);) {
        const bool isWanted = std::ranges::count(std::span(streamIDs).first(wanted), packet.streamID);
        if (packet.pts == 0 || packet.clock.time < 0 || !isWanted) continue;
        Lead& lead = leads[packet.streamID];
        lead.Add(packet, packet.clock.time);
        if (lead.GetCount() == kMost) break;
        measured += lead.GetCount() == kEnough;
    }
    return leads;
}

}  // namespace

TimestampRepair::TimestampRepair(const std::shared_ptr<CBigFile>& file, std::span<const Stream> streams) {
    std::vector<int32_t> ids;
    for (const Stream& stream : streams)
        if (!std::ranges::count(ids, stream.id)) ids.push_back(stream.id);
    if (CMPSDemuxer(file).GetLayout() == ContainerKind::kTransportStream)
        clockPID_ = FindClockPID(*file, ids);
    std::map<int32_t, Lead> leads = MeasureLeads(file, ids, clockPID_);
    for (const auto& [id, kind] : streams)
        if (leads.contains(id)) leads[id].Measure(kind);
    std::erase_if(ids, [&](int32_t id) { return !leads.contains(id); });
    if (std::ranges::any_of(leads, [](const auto& each) { return each.second.LeavesClock(); })) return;

    const auto isSteady = [&](int32_t id) { return leads[id].IsSteady(); };
    auto leader = std::ranges::find_if(ids, [&](int32_t id) { return isSteady(id) && leads[id].IsUsual(); });
    if (leader == ids.end()) leader = std::ranges::find_if(ids, isSteady);
    if (leader == ids.end())
        leader = std::ranges::find_if(ids, [&](int32_t id) { return leads[id].HasTrue(); });
    if (leader != ids.end()) lead_ = leads[*leader].GetLeast();
    for (const auto& [id, kind] : streams) {
        if (!leads.contains(id)) continue;
        const Lead& lead = leads[id];
        const int64_t shift = lead_ - lead.GetLeast();
        streams_[id] = {.kind = kind,
                        .shift = lead.HasTrue() && std::abs(shift) > kMostApart ? shift : 0,
                        .leastLead = lead.GetLeast(),
                        .mostLead = lead.GetMost(),
                        .hasTrue = lead.HasTrue(),
                        .hasFalse = lead.HasFalse()};
    }
}

void TimestampRepair::Jump() {
    clock_ = kNoClock;
    for (auto& [id, stream] : streams_) {
        stream.last = stream.losses = 0;
        stream.lastClock = kNoClock;
    }
}

void TimestampRepair::Repair(int32_t streamID, PESPiece& piece) {
    constexpr int64_t kLargest = 0x1FFFFFFFF;
    const auto found = streams_.find(streamID);
    if (found == streams_.end() || piece.pts == 0) return;
    State& stream = found->second;
    if (stream.kind != Kind::kSubtitles && !stream.hasTrue) {
        constexpr int64_t kFrame = kTicksPerSecond / 25;  // from decoding a key picture to showing it
        piece.dts = PlaceByClock(stream);
        piece.pts = piece.dts + (piece.dts != 0 && stream.kind == Kind::kPictures ? kFrame : 0);
    } else if (stream.kind != Kind::kSubtitles && !IsTrue(stream, piece)) {
        piece.pts = piece.dts = 0;
    }
    for (int64_t* const timestamp : {&piece.pts, &piece.dts})
        if (*timestamp != 0) *timestamp = std::max<int64_t>((*timestamp + stream.shift) & kLargest, 1);
}

/// Data comes shortly before it is due. Elsewhere a timestamp is only believed when it goes on from the last
/// one, as behind a place where recordings were joined, or may belong behind a pause.
bool TimestampRepair::IsTrue(State& stream, const PESPiece& piece) const {
    const int64_t timestamp = GetDecodingTimestamp(piece), last = std::exchange(stream.last, timestamp);
    const int64_t delay = GetTimestampStep(timestamp, piece.pts);  // from decoding to showing
    // What is missing may have been seconds, and the clock with it.
    const bool followsLoss = std::exchange(stream.losses, piece.losses) != piece.losses;
    // Time doesn't go back from there.
    if (std::exchange(stream.isAhead, false) && GetTimestampStep(last, timestamp) < -kTicksPerSecond)
        stream.hasFalse = true;
    const bool mayPause = stream.kind == Kind::kPictures && !stream.hasFalse;
    if (std::abs(delay) > kMostApart && !(mayPause && MayPause(delay))) return false;
    if (last != 0 && GoesOn(last, timestamp)) return true;
    if (clock_ == kNoClock || followsLoss) return !stream.hasFalse;
    const int64_t lead = GetTimestampStep(clock_, timestamp);
    if (lead >= stream.leastLead - kTicksPerSecond && lead <= stream.mostLead + kTicksPerSecond) return true;
    const bool isAhead = mayPause && MayPause(lead - stream.leastLead);
    stream.isAhead = isAhead && piece.dts != 0;  // else it may only be shown behind the next ones
    stream.hasFalse |= !isAhead;
    return isAhead;
}

/// None of the stream's own timestamps is true. It gets one where it begins and behind each pause, and goes
/// on from there by the length of its frames.
int64_t TimestampRepair::PlaceByClock(State& stream) const {
    if (clock_ == kNoClock) return 0;
    const int64_t last = std::exchange(stream.lastClock, clock_);
    return last != kNoClock && GoesOn(last, clock_) ? 0 : clock_ + lead_;
}
