#include "media/mpeg/TimestampRepair.h"

#include "Lib/AV/ts/PMTStreams.h"
#include "core/MediaTime.h"
#include "media/mpeg/CMPSDemuxer.h"
#include "media/mpeg/StreamTimeline.h"
#include "media/mpeg/TransportTables.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>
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
        if (piece.startsUnit && clock >= 0) {
            if (++packets_ == 1) firstClock_ = clock;
            lastClock_ = clock;
        }
        if (piece.pts == 0) return;
        const int64_t timestamp = GetDecodingTimestamp(piece), lead = GetTimestampStep(clock, timestamp);
        const int64_t delay = GetTimestampStep(timestamp, piece.pts);
        isOrdered_ |= piece.dts != 0;
        impossible_ += delay < 0 || delay > kMostApart;
        if (!decoded_.empty()) {
            const int64_t last = decoded_.back(), step = GetTimestampStep(last, timestamp);
            const int64_t later = leads_.empty() ? 0 : lead - leads_.back();
            goingOn_ += GoesOn(last, timestamp);
            standsStill_ &= step == 0;
            goingBack_ += step < 0 && (leads_.empty() || later <= step);
            goesBack_ |= step < -kTicksPerSecond && later < -kTicksPerSecond;
        }
        shown_.push_back(piece.pts);
        decoded_.push_back(timestamp);
        if (clock >= 0) leads_.push_back(lead);
    }
    size_t GetCount() const { return shown_.size(); }
    bool HasClock() const { return !leads_.empty(); }
    void ForgetClock() {
        leads_.clear();
        alike_ = usual_ = {};
    }
    /// When all have been added.
    void Measure(TimestampRepair::Kind kind) {
        mayPause_ = kind != TimestampRepair::Kind::kSound;
        if (kind != TimestampRepair::Kind::kSubtitles) MeasureFrames();
        std::ranges::sort(leads_);
        alike_ = FindAlike(5 * kTicksPerSecond);
        usual_ = FindAlike(kTicksPerSecond);
    }

    int64_t GetLeast() const { return usual_.empty() ? 0 : usual_.front(); }
    int64_t GetMost() const { return usual_.empty() ? 0 : usual_.back(); }
    /// Sound comes some frames at a time, when the last of them is complete. How long the others are, less
    /// what the clock has usually gone on since it was told.
    int64_t GetDelay() const {
        constexpr int64_t kLastAndClock = kTicksPerSecond / 20;
        const int64_t way = GetTimestampStep(firstClock_, lastClock_);
        const bool isKnown = !mayPause_ && packets_ > 1 && way > 0 && way < packets_ * kTicksPerSecond / 2;
        return isKnown ? std::max<int64_t>(way / (packets_ - 1) - kLastAndClock, 0) : 0;
    }
    int64_t GetPlace() const { return GetLeast() + GetDelay(); }
    bool IsUsual() const { return std::abs(GetLeast()) <= kMostApart; }
    bool IsSteady() const {
        return !leads_.empty() && alike_.size() * 10 >= leads_.size() * 9 && !StandsStill();
    }
    const FrameSteps& GetFrames() const { return frames_; }
    bool HasDecodingTimes() const { return hasDecodingTimes_; }
    /// From decoding to showing, but for those that are false.
    bool AreDelaysWhole() const {
        if (!frames_.AreKnown() || !isOrdered_ || !hasDecodingTimes_) return false;
        if (FrameSteps::Find(shown_, mayPause_).FitAll()) return false;  // only those of decoding are false
        size_t whole = 0;
        for (size_t i = 0; i < shown_.size(); ++i)
            whole += frames_.Fit(GetTimestampStep(decoded_[i], shown_[i]));
        return whole * 10 >= shown_.size() * 9 || impossible_ * 10 >= shown_.size() ||
               (impossible_ > 0 && whole * 2 >= shown_.size());
    }
    /// The timestamps go their own way.
    bool LeavesClock() const {
        return !leads_.empty() && !StandsStill() && !IsSteady() && goingOn_ * 10 >= decoded_.size() * 8;
    }
    /// Time goes back all the while.
    bool IsMixedUp() const { return (isOrdered_ || !mayPause_) && goingBack_ * 10 > decoded_.size(); }
    bool HasTrue() const {
        constexpr int kFewPackets = 5;
        if (decoded_.empty()) return mayPause_ || packets_ < kFewPackets;
        if (StandsStill()) return false;
        if (frames_.AreKnown()) return true;
        if (IsMixedUp()) return false;
        return leads_.empty() ||
               (alike_.size() * 5 >= leads_.size() || (mayPause_ && CountPauses() * 2 >= leads_.size()));
    }
    bool HasFalse() const {
        if (frames_.AreKnown()) return !frames_.FitAll() && (goingBack_ > 0 || impossible_ > 0);
        return mayPause_ ? (isOrdered_ && goesBack_) || (!IsSteady() && CountPauses() < leads_.size())
                         : usual_.size() < leads_.size();
    }

private:
    bool StandsStill() const { return standsStill_ && decoded_.size() > 4; }
    /// Those of showing may be the only true ones.
    void MeasureFrames() {
        frames_ = FrameSteps::Find(decoded_, mayPause_);
        constexpr size_t kEnough = 20;
        if (frames_.AreKnown() || shown_.size() < kEnough || impossible_ * 10 < shown_.size()) return;
        frames_ = FrameSteps::Find(shown_, mayPause_);
        hasDecodingTimes_ = !frames_.AreKnown();
    }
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

    std::vector<int64_t> leads_, shown_, decoded_;
    int64_t firstClock_ = -1, lastClock_ = -1;  // when its packets came
    int packets_ = 0;
    std::span<const int64_t> alike_, usual_;
    FrameSteps frames_;
    bool hasDecodingTimes_ = true;
    size_t goingOn_ = 0, goingBack_ = 0, impossible_ = 0;
    bool mayPause_ = true, standsStill_ = true, goesBack_ = false;
    bool isOrdered_ = false;  // some timestamps are of decoding
};

struct Start {
    std::map<int32_t, Lead> leads;
    bool isClockTrue = true;
};

/// The clock is told now and then: right behind that it is exact, and the lead is the least.
Start MeasureStart(const std::shared_ptr<CBigFile>& file, std::vector<int32_t> streamIDs, int32_t clockPID) {
    constexpr int64_t kFarthest = 8 << 20;
    constexpr size_t kEnough = 25, kMost = 100;  // timestamps; subtitles may be long in coming
    CMPSDemuxer demuxer(file);
    const size_t wanted = streamIDs.size();
    if (clockPID >= 0) streamIDs.push_back(clockPID);
    demuxer.SelectStreams(streamIDs);
    const int64_t start = FindContent(*file);
    demuxer.SetEnd(start + kFarthest);
    demuxer.Seek(start);

    Start result;
    size_t clocks = 0, falseClocks = 0;
    int64_t lastClock = -1;
    MPSPacket packet;
    for (size_t measured = 0; measured < wanted && demuxer.ReadNextPacket(packet);) {
        const bool isWanted = std::ranges::count(std::span(streamIDs).first(wanted), packet.streamID);
        if (!isWanted) continue;
        if (const int64_t last = std::exchange(lastClock, packet.clock.time); last != lastClock) {
            ++clocks;
            falseClocks += last >= 0 && GetTimestampStep(last, lastClock) < 0;
        }
        Lead& lead = result.leads[packet.streamID];
        lead.Add(packet, packet.clock.time);
        if (packet.pts == 0) continue;
        if (lead.GetCount() == kMost) break;
        measured += lead.GetCount() == kEnough;
    }
    result.isClockTrue = falseClocks < 2 || falseClocks * 10 < clocks;
    return result;
}

}  // namespace

TimestampRepair::TimestampRepair(const std::shared_ptr<CBigFile>& file, std::span<const Stream> streams) {
    std::vector<int32_t> ids;
    for (const Stream& stream : streams)
        if (!std::ranges::count(ids, stream.id)) ids.push_back(stream.id);
    if (CMPSDemuxer(file).GetLayout() == ContainerKind::kTransportStream)
        clockPID_ = FindClockPID(*file, ids);
    auto [leads, isClockTrue] = MeasureStart(file, ids, clockPID_);
    for (const auto& [id, kind] : streams)
        if (leads.contains(id)) leads[id].Measure(kind);
    std::erase_if(ids, [&](int32_t id) { return !leads.contains(id); });
    isClockTrue_ = isClockTrue && std::ranges::none_of(leads | std::views::values, &Lead::LeavesClock);
    if (!isClockTrue_)
        for (Lead& lead : leads | std::views::values) lead.ForgetClock();

    const auto isSteady = [&](int32_t id) { return leads[id].IsSteady(); };
    auto leader = std::ranges::find_if(ids, [&](int32_t id) { return isSteady(id) && leads[id].IsUsual(); });
    if (leader == ids.end()) leader = std::ranges::find_if(ids, isSteady);
    if (leader == ids.end())
        leader = std::ranges::find_if(ids, [&](int32_t id) { return leads[id].HasTrue(); });
    const int64_t usualLead = leader != ids.end() ? leads[*leader].GetPlace() : 0;
    for (const auto& [id, kind] : streams) {
        if (!leads.contains(id)) continue;
        const Lead& lead = leads[id];
        if (!lead.HasClock() && !lead.GetFrames().AreKnown() && lead.HasTrue()) continue;
        const int64_t shift = usualLead - lead.GetPlace();
        streams_[id] = {.kind = kind,
                        .shift = lead.HasTrue() && std::abs(shift) > kMostApart ? shift : 0,
                        .leastLead = lead.HasTrue() ? lead.GetLeast() : usualLead - lead.GetDelay(),
                        .mostLead = lead.GetMost(),
                        .hasTrue = lead.HasTrue(),
                        .hasFalse = lead.HasFalse(),
                        .hasDecodingTimes = lead.HasDecodingTimes(),
                        .areDelaysWhole = lead.AreDelaysWhole(),
                        .frames = lead.GetFrames()};
    }
}

void TimestampRepair::Jump() {
    clock_ = kNoClock;
    for (auto& [id, stream] : streams_) {
        stream.last = stream.losses = 0;
        stream.believed = stream.doubted = stream.doubts = stream.agreeing = 0;
        stream.lastClock = kNoClock;
    }
}

void TimestampRepair::Repair(int32_t streamID, PESPiece& piece) {
    constexpr int64_t kLargest = 0x1FFFFFFFF;
    const auto found = streams_.find(streamID);
    if (found == streams_.end()) return;
    State& stream = found->second;
    if (piece.pts == 0 && (stream.hasTrue || !piece.startsUnit)) return;
    if (!stream.hasDecodingTimes) piece.dts = 0;
    if (stream.kind != Kind::kSubtitles && !stream.hasTrue) {
        constexpr int64_t kFrame = kTicksPerSecond / 25;  // from decoding a key picture to showing it
        piece.dts = PlaceByClock(stream);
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

/// Data comes shortly before it is due. Elsewhere a timestamp is only believed when it goes on from the last
/// one, as behind a place where recordings were joined, or may belong behind a pause.
bool TimestampRepair::IsTrue(State& stream, const PESPiece& piece) const {
    const int64_t timestamp = GetDecodingTimestamp(piece), last = std::exchange(stream.last, timestamp);
    // What is missing may have been seconds, and the clock with it.
    const bool followsLoss = std::exchange(stream.losses, piece.losses) != piece.losses;
    // Time doesn't go back from there.
    if (std::exchange(stream.isAhead, false) && GetTimestampStep(last, timestamp) < -kTicksPerSecond)
        stream.hasFalse = true;
    if (stream.frames.AreKnown())
        if (const std::optional<bool> isTrue = JudgeByFrames(stream, timestamp, followsLoss)) return *isTrue;
    stream.believed = timestamp;
    const bool mayPause = stream.kind == Kind::kPictures && !stream.hasFalse;
    const int64_t delay = GetTimestampStep(timestamp, piece.pts);  // from decoding to showing
    if (std::abs(delay) > kMostApart && !(mayPause && MayPause(delay))) return false;
    if (last != 0 && GoesOn(last, timestamp)) return true;
    if (clock_ == kNoClock || followsLoss) return !stream.hasFalse;
    const int64_t lead = GetTimestampStep(clock_, timestamp);
    if (IsUsual(stream, timestamp)) return true;
    const bool isAhead = mayPause && MayPause(lead - stream.leastLead);
    stream.isAhead = isAhead && piece.dts != 0;  // else it may only be shown behind the next ones
    stream.hasFalse |= !isAhead;
    return isAhead;
}

/// Where a timestamp that isn't far away lies between frames, or any does in a stream that has false ones,
/// the next ones have to go on from it. None where frames tell nothing.
std::optional<bool> TimestampRepair::JudgeByFrames(State& stream, int64_t timestamp, bool followsLoss) const {
    constexpr int kMostDoubts = 3, kMostFalse = 50;
    const auto isNear = [&](int64_t other) {
        return other != 0 && std::abs(GetTimestampStep(other, timestamp)) <= kTicksPerSecond;
    };
    const auto follows = [&](int64_t other) {
        return isNear(other) && stream.frames.Fit(GetTimestampStep(other, timestamp));
    };
    const auto believe = [&] {
        stream.believed = timestamp;
        stream.doubted = stream.doubts = stream.agreeing = 0;
        return true;
    };
    if (follows(stream.believed)) {
        stream.hasFalse |= stream.doubts > 0;
        return believe();
    }
    if (!stream.hasFalse && (followsLoss || !isNear(stream.believed))) return std::nullopt;
    const bool isUsual = IsUsual(stream, timestamp);
    // The preview is silent up to the first one.
    if (stream.kind == Kind::kSound && stream.believed == 0 && isUsual && clock_ != kNoClock)
        return believe();
    stream.agreeing = follows(stream.doubted) ? stream.agreeing + 1 : 0;
    if (stream.agreeing >= (isUsual ? 1 : kMostDoubts)) {
        stream.areDelaysWhole &= stream.hasFalse;  // else only the decoding times may have moved
        return believe();
    }
    if (isUsual || !IsUsual(stream, stream.doubted)) stream.doubted = timestamp;  // others may be between
    if (++stream.doubts < (stream.hasFalse ? kMostFalse : kMostDoubts)) return false;
    stream.frames = {};  // they have other lengths by now
    return true;
}

/// Data comes as long before it is due as in the beginning.
bool TimestampRepair::IsUsual(const State& stream, int64_t timestamp) const {
    const int64_t lead = GetTimestampStep(clock_, timestamp);
    return clock_ == kNoClock ||
           (lead >= stream.leastLead - kTicksPerSecond && lead <= stream.mostLead + kTicksPerSecond);
}

/// The stream has no timestamps of its own, or no true ones. It gets one where it begins and behind each
/// pause, and goes on from there by the length of its frames.
int64_t TimestampRepair::PlaceByClock(State& stream) const {
    if (clock_ == kNoClock) return 0;
    const int64_t last = std::exchange(stream.lastClock, clock_);
    return last != kNoClock && GoesOn(last, clock_) ? 0 : clock_ + stream.leastLead;
}
