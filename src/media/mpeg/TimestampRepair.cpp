#include "media/mpeg/TimestampRepair.h"

#include "Lib/AV/ts/PMTStreams.h"
#include "core/MediaTime.h"
#include "media/mpeg/StreamLead.h"
#include "media/mpeg/StreamTimeline.h"
#include "media/mpeg/TransportTables.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>
#include <utility>

namespace {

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

/// Data comes as long before it is due as in the beginning.
bool IsUsualLead(const auto& stream, int64_t lead) {
    return lead >= stream.leastLead - kTicksPerSecond && lead <= stream.mostLead + kTicksPerSecond;
}

bool GoesOn(int64_t last, int64_t timestamp) {
    const int64_t step = GetTimestampStep(last, timestamp);
    return step >= 0 && step <= kTicksPerSecond;
}

}  // namespace

TimestampRepair::TimestampRepair(std::shared_ptr<CBigFile> file, std::span<const Stream> streams)
    : file_(std::move(file)) {
    for (const Stream& stream : streams)
        if (!std::ranges::count(measured_, stream.id, &Stream::id)) measured_.push_back(stream);
    if (CMPSDemuxer(file_).GetLayout() == ContainerKind::kTransportStream) {
        const auto ids = measured_ | std::views::transform(&Stream::id);
        clockPID_ = FindClockPID(*file_, std::vector(ids.begin(), ids.end()));
    }
    Measure(FindContent(*file_), measured_);
    atStart_ = streams_;
}

bool TimestampRepair::Measure(int64_t position, std::span<const Stream> changed) {
    std::vector<int32_t> ids;
    for (const Stream& stream : measured_) ids.push_back(stream.id);
    auto [leads, isClockTrue, doesClockJump] = MeasureLeads(file_, position, measured_, clockPID_);
    for (const auto& [id, kind] : measured_)
        if (leads.contains(id)) leads[id].Measure(kind);
    std::erase_if(ids, [&](int32_t id) { return !leads.contains(id); });
    if (atStart_.empty())
        isClockTrue_ =
            isClockTrue && std::ranges::none_of(leads | std::views::values, &StreamLead::LeavesClock);
    if (!isClockTrue_)
        for (StreamLead& lead : leads | std::views::values) lead.ForgetClock();

    const auto isSteady = [&](int32_t id) { return leads[id].IsSteady(); };
    auto leader = std::ranges::find_if(ids, [&](int32_t id) { return isSteady(id) && leads[id].IsUsual(); });
    if (leader == ids.end()) leader = std::ranges::find_if(ids, isSteady);
    if (leader == ids.end())
        leader = std::ranges::find_if(ids, [&](int32_t id) { return leads[id].HasTrue(); });
    const int64_t usualPlace = leader != ids.end() ? leads[*leader].GetPlace() : 0;
    const bool beginTogether = std::ranges::any_of(leads | std::views::values, &StreamLead::BeginsFull) &&
                               (leader == ids.end() || !leads[*leader].HasFalse());
    const int64_t firstLead = leader != ids.end() ? leads[*leader].GetFirst() : 0;
    for (const auto& [id, kind] : changed) {
        if (!leads.contains(id)) continue;
        const StreamLead& lead = leads[id];
        if (!lead.HasClock() && !lead.GetFrames().AreKnown() && lead.HasTrue()) continue;
        State& stream = streams_[id];
        const bool goesOn = stream.hasTrue && stream.last != 0;
        stream.kind = kind;
        stream.hasTrue = lead.HasTrue();
        if (stream.hasTrue) {
            const int64_t shift = beginTogether && !lead.HasFalse() ? firstLead - lead.GetFirst()
                                                                    : usualPlace - lead.GetPlace();
            stream.shift = std::abs(shift) > kMostApart ? shift : 0;
            stream.leastLead = lead.GetLeast();
            stream.mostLead = lead.GetMost();
        } else if (goesOn) {
            stream.lastClock = clock_;
        } else {
            stream.leastLead = usualPlace + lead.GetExpected();
            stream.startLead = beginTogether ? firstLead : stream.leastLead;
            stream.start = lead.GetStart();
        }
        stream.hasFalse |= lead.HasFalse();
        stream.isOrdered = lead.IsOrdered();
        stream.hasDecodingTimes = lead.HasDecodingTimes();
        stream.areDelaysWhole = lead.AreDelaysWhole();
        stream.frames = lead.GetFrames();
        stream.trustedEnd = lead.GetEnd();
    }
    return !doesClockJump;
}

/// With the last timestamps, to which the next ones may go back.
void TimestampRepair::MeasureAgain(int32_t streamID, int64_t timestamp) {
    State& stream = streams_[streamID];
    const State before = stream;
    const auto start = std::ranges::find_if(stream.positions, [](int64_t position) { return position > 0; });
    stream.hasFalse = false;
    const bool doesClockGoOn =
        Measure(start != stream.positions.end() ? *start : 0, std::array{Stream{streamID, stream.kind}});
    // Too few may be true there to tell anything new.
    const bool isUnclear = stream.hasTrue && stream.hasFalse && !stream.frames.AreKnown();
    if (isUnclear && before.frames.AreKnown()) stream = before;
    stream.hasFalse |= isUnclear || before.hasFalse;
    stream.doubted = stream.doubts = stream.agreeing = 0;
    if (!stream.hasTrue || before.last == 0) return;
    // Where they are all moved from here on, but data and clock go on, the film does, too.
    const bool isMoved = doesClockGoOn && clock_ != kNoClock && GoesOn(before.clockAtLast, clock_) &&
                         !IsUsual(before, timestamp) && IsUsual(stream, timestamp);
    if (isMoved) {
        stream.shift = before.shift + GetTimestampStep(timestamp, before.last + before.lastStep);
        stream.hasFalse = before.hasFalse;
    } else if (std::abs(stream.shift - before.shift) < kTicksPerSecond) {
        stream.shift = before.shift;
    }
}

/// Reading begins there. Where the timestamps have moved before that place, they do so for all that follows.
void TimestampRepair::FollowMoves(int32_t streamID, int64_t timestamp, int64_t position) {
    constexpr int kMost = 8;
    State& stream = streams_[streamID];
    if (isSearching_ || !isClockTrue_ || stream.hasFalse || position < stream.trustedEnd) return;
    std::map<int64_t, State>& moves = moves_[streamID];
    if (const auto next = moves.upper_bound(position); next != moves.begin())
        stream = std::prev(next)->second;
    const std::optional<int64_t> lead =
        clock_ != kNoClock ? GetTimestampStep(clock_, timestamp) : FindLead(streamID, position);
    for (int i = 0; i < kMost && lead && !IsUsualLead(stream, *lead); ++i) {
        const std::optional<State> moved = FindMove(streamID, position);
        if (!moved) {  // data only comes earlier or later than in the beginning
            State& start = atStart_[streamID];
            start.leastLead = stream.leastLead = std::min(stream.leastLead, *lead);
            start.mostLead = stream.mostLead = std::max(stream.mostLead, *lead);
            return;
        }
        stream = moves[moved->trustedEnd] = *moved;
    }
}

/// The first move before this position, found as if all was read. Its position is the end of what can be
/// trusted.
std::optional<TimestampRepair::State> TimestampRepair::FindMove(int32_t streamID, int64_t position) const {
    constexpr int64_t kNear = 512 << 10;
    const State& start = streams_.at(streamID);
    int64_t before = start.trustedEnd, behind = position;
    while (behind - before > kNear) {
        const int64_t middle = before + (behind - before) / 2;
        const std::optional<int64_t> lead = FindLead(streamID, middle);
        (lead && IsUsualLead(start, *lead) ? before : behind) = middle;
    }
    TimestampRepair repair = *this;
    repair.isSearching_ = true;
    repair.atStart_[streamID] = start;
    repair.atStart_[streamID].positions = {};
    CMPSDemuxer demuxer(file_);
    demuxer.SelectStreams(std::array{streamID, clockPID_});
    demuxer.RepairTimestamps(repair);
    demuxer.Seek(std::max<int64_t>(before - kNear, 0));
    for (MPSPacket packet; demuxer.ReadNextPacket(packet) && packet.position < behind + kNear;) {
        const State& moved = demuxer.GetTimestampRepair().streams_.at(streamID);
        if (moved.shift == start.shift) continue;
        State state = start;  // nothing was read there yet
        state.shift = moved.shift;
        state.leastLead = moved.leastLead;
        state.mostLead = moved.mostLead;
        state.trustedEnd = packet.position;
        return state;
    }
    return std::nullopt;
}

/// How far ahead of the source's clock the next timestamp is there.
std::optional<int64_t> TimestampRepair::FindLead(int32_t streamID, int64_t position) const {
    constexpr int64_t kFarthest = 4 << 20;
    CMPSDemuxer demuxer(file_);
    demuxer.SelectStreams(std::array{streamID, clockPID_});
    demuxer.SetEnd(position + kFarthest);
    demuxer.Seek(position);
    for (MPSPacket packet; demuxer.ReadNextPacket(packet);)
        if (packet.streamID == streamID && packet.pts != 0 && packet.clock.time >= 0)
            return GetTimestampStep(packet.clock.time, GetDecodingTimestamp(packet));
    return std::nullopt;
}

void TimestampRepair::Jump() {
    clock_ = kNoClock;
    for (const auto& [id, stream] : std::exchange(streams_, atStart_))
        streams_[id].hasFalse |= stream.hasFalse;
}

void TimestampRepair::Repair(int32_t streamID, PESPiece& piece, int64_t position) {
    constexpr int64_t kLargest = 0x1FFFFFFFF;
    const auto found = streams_.find(streamID);
    if (found == streams_.end()) return;
    State& stream = found->second;
    if (piece.pts == 0 && (stream.hasTrue || !piece.startsUnit)) return;
    if (stream.hasTrue && stream.kind != Kind::kSubtitles) {
        std::ranges::rotate(stream.positions, stream.positions.begin() + 1);
        if (stream.last == 0) FollowMoves(streamID, GetDecodingTimestamp(piece), position);
        stream.positions.back() = position;
        if (IsNew(stream, piece)) MeasureAgain(streamID, GetDecodingTimestamp(piece));
    }
    if (!stream.hasDecodingTimes) piece.dts = 0;
    if (stream.kind != Kind::kSubtitles && !stream.hasTrue) {
        constexpr int64_t kFrame = kTicksPerSecond / 25;  // from decoding a key picture to showing it
        piece.dts = PlaceByClock(stream, position);
        piece.pts = piece.dts + (piece.dts != 0 && stream.kind == Kind::kPictures ? kFrame : 0);
    } else if (stream.kind != Kind::kSubtitles && !IsTrue(stream, piece)) {
        piece.pts = piece.dts = 0;
    } else if (stream.areDelaysWhole && piece.dts != 0 &&
               !stream.frames.Fit(GetTimestampStep(piece.dts, piece.pts))) {
        piece.pts = 0;  // the picture's place among the others tells it
    }
    for (int64_t* const timestamp : {&piece.pts, &piece.dts})
        if (*timestamp != 0) *timestamp = std::max<int64_t>((*timestamp + stream.shift) & kLargest, 1);
}

/// Whether nothing that was measured explains the timestamp.
bool TimestampRepair::IsNew(const State& stream, const PESPiece& piece) const {
    constexpr int kMostDoubts = 25;
    if (stream.hasFalse) return stream.doubts >= kMostDoubts;
    if (stream.positions.back() < stream.trustedEnd) return false;
    const int64_t timestamp = GetDecodingTimestamp(piece);
    const int64_t delay = GetTimestampStep(timestamp, piece.pts);  // from decoding to showing
    if (delay < 0 || delay > kTicksPerSecond) return true;
    if (stream.last == 0) return !IsUsual(stream, timestamp);
    const int64_t step = GetTimestampStep(stream.last, timestamp);
    const bool goesBack = stream.isOrdered && step < 0;
    if (!stream.frames.FitAll())
        return goesBack || (!GoesOn(stream.last, timestamp) && !IsUsual(stream, timestamp));
    return std::abs(step) > kTicksPerSecond || !stream.frames.Fit(step) || !stream.frames.Fit(delay);
}

/// Data comes shortly before it is due. Elsewhere a timestamp is only believed when it goes on from the last
/// one, as behind a place where recordings were joined.
bool TimestampRepair::IsTrue(State& stream, const PESPiece& piece) const {
    const int64_t timestamp = GetDecodingTimestamp(piece), last = std::exchange(stream.last, timestamp);
    if (GoesOn(last, timestamp)) stream.lastStep = GetTimestampStep(last, timestamp);
    stream.clockAtLast = clock_;
    if (!stream.hasFalse) {
        stream.believed = timestamp;
        return true;
    }
    if (stream.frames.AreKnown()) return JudgeByFrames(stream, timestamp);
    const int64_t delay = GetTimestampStep(timestamp, piece.pts);  // from decoding to showing
    if (std::abs(delay) > kMostApart) return false;
    return (last != 0 && GoesOn(last, timestamp)) || (clock_ != kNoClock && IsUsual(stream, timestamp));
}

/// The next timestamps have to go on from one that doesn't lie whole frames from the last true one.
bool TimestampRepair::JudgeByFrames(State& stream, int64_t timestamp) const {
    constexpr int kEnough = 3, kUsuallyEnough = 2;  // the same bit may be wrong in two
    const auto follows = [&](int64_t other) {
        const int64_t step = GetTimestampStep(other, timestamp);
        return other != 0 && std::abs(step) <= kTicksPerSecond && stream.frames.Fit(step);
    };
    const auto believe = [&] {
        stream.believed = timestamp;
        stream.doubted = stream.doubts = stream.agreeing = 0;
        return true;
    };
    if (follows(stream.believed)) return believe();
    const bool isUsual = IsUsual(stream, timestamp);
    if (stream.believed == 0 && isUsual && stream.frames.Hold(timestamp)) return believe();
    const bool isLater = !stream.isOrdered || GetTimestampStep(stream.doubted, timestamp) > 0;
    stream.agreeing = follows(stream.doubted) && isLater ? stream.agreeing + 1 : 0;
    if (stream.agreeing >= (isUsual ? kUsuallyEnough : kEnough)) return believe();
    if (isUsual || !IsUsual(stream, stream.doubted)) stream.doubted = timestamp;  // others may be between
    ++stream.doubts;
    return false;
}

bool TimestampRepair::IsUsual(const State& stream, int64_t timestamp) const {
    return clock_ == kNoClock || IsUsualLead(stream, GetTimestampStep(clock_, timestamp));
}

/// The stream has no timestamps of its own, or no true ones. It gets one where it begins and behind each
/// pause, and goes on from there by the length of its frames.
int64_t TimestampRepair::PlaceByClock(State& stream, int64_t position) const {
    if (clock_ == kNoClock) return 0;
    const int64_t last = std::exchange(stream.lastClock, clock_);
    constexpr int64_t kPack = 4096;
    const int64_t lead = position < stream.start + kPack ? stream.startLead : stream.leastLead;
    return last != kNoClock && GoesOn(last, clock_) ? 0 : clock_ + lead;
}
