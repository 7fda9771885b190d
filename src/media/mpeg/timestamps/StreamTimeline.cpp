#include "media/mpeg/timestamps/StreamTimeline.h"

#include "core/MediaTime.h"
#include "platform/base/Log.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace {

constexpr int64_t kRounding = kTicksPerSecond / 50;  // less than a frame
constexpr int64_t kMoment = kTicksPerSecond / 10;    // by which the last sound may outlast the pictures

}  // namespace

int64_t GetTimeInPiece(int64_t timestamp, int64_t estimate) {
    return std::abs(timestamp - estimate) < estimate / 2 ? timestamp : estimate;
}

void StreamTimeline::Begin(int64_t timestamp, int64_t time) {
    *this = {};
    stretches_ = {{0, time - timestamp}};
    latest_ = time;
}

void StreamTimeline::Add(Unit unit) {
    const bool isSubtitle = unit.kind == Unit::Kind::kSubtitles, wasDue = IsDue(unit);
    const int64_t told = unit.clock.time;
    unit.clock =
        clock_.Read(unit.streamID, isSubtitle ? 0 : unit.timestamp, unit.hasDecodingTime, unit.clock);
    // A picture is added once it is whole, so behind later sound. And guesses are ahead of the clock.
    const bool isLate =
        newest_.breaks > unit.clock.breaks || (newest_.breaks == unit.clock.breaks && !isNewestGuess_ &&
                                               GetTimestampStep(newest_.time, unit.clock.time) < 0);
    if (newest_.time == 0 || !isLate) {
        newest_ = unit.clock;
        isNewestGuess_ = unit.clock.time != told;
    }
    units_.push_back({unit, wasDue});
}

bool StreamTimeline::PrepareNext() {
    if (units_.empty()) return false;
    const Queued& next = units_.front();
    const bool isInStretch = next.clock.breaks <= knownBreaks_;
    if (isInStretch && (next.timestamp == 0 || next.kind == Unit::Kind::kSubtitles ||
                        GoesOn(next, FindStream(next.streamID), kMoment)))
        return true;
    const Unit* firstBehind = nullptr;  // the next break
    for (const Unit& unit : units_)
        if (unit.clock.breaks > knownBreaks_ &&
            (!firstBehind || unit.clock.breaks < firstBehind->clock.breaks))
            firstBehind = &unit;
    if (firstBehind) return Join(firstBehind->clock) && PrepareNext();
    // The clock may have jumped here, which is told some packets later, or this timestamp is false.
    const bool isToldSince = newest_.time != next.clock.time;
    const Unit* const follower = FindFollower(0, units_.size());
    return (isToldSince && follower && (next.wasDue || IsDue(*follower))) || HasWaitedEnough(next.clock);
}

bool StreamTimeline::HasWaitedEnough(const ClockReading& clock) const {
    constexpr int64_t kLongest = 4 * kTicksPerSecond;  // pictures are sent up to three seconds before sound
    constexpr size_t kMostUnits = 500;
    return isFinished_ || newest_.breaks != clock.breaks || units_.size() >= kMostUnits ||
           GetTimestampStep(clock.time, newest_.time) > kLongest;
}

int64_t StreamTimeline::FindOffset(const ClockReading& clock) const {
    const auto stretch =
        std::ranges::find_if(stretches_.rbegin(), stretches_.rend(),
                             [&](const Stretch& stretch) { return stretch.breaks <= clock.breaks; });
    return stretch != stretches_.rend() ? stretch->offset : stretches_.front().offset;
}

/// Its data came when it is needed, or some seconds earlier.
bool StreamTimeline::IsDue(const Unit& unit) {
    constexpr int64_t kMostLate = kTicksPerSecond / 4;  // multiplexers aren't exact
    const int64_t lead = GetTimestampStep(unit.clock.time, unit.timestamp);
    return unit.clock.time != 0 && lead >= -kMostLate && lead <= kMostApart;
}

const StreamTimeline::Stream* StreamTimeline::FindStream(int32_t streamID) const {
    const auto stream = streams_.find(streamID);
    return stream != streams_.end() ? &stream->second : nullptr;
}

/// Whether it begins where its stream has ended, or up to `longestGap` later. Without decoding times the
/// order isn't known, unless many have come in order: then a second before or behind will do.
bool StreamTimeline::GoesOn(const Unit& unit, const Stream* stream, int64_t longestGap) const {
    if (!stream) return IsDue(unit);
    constexpr int kMany = 25;
    const int64_t lateness = GetTimestampStep(int64_t(stream->end), unit.timestamp + FindOffset(unit.clock));
    if (!stream->isOrdered && stream->evenSteps < kMany) return std::abs(lateness) <= kTicksPerSecond;
    return lateness >= -kRounding && lateness <= longestGap;
}

/// The next timestamp of its stream that is due; else the next one.
const StreamTimeline::Unit* StreamTimeline::FindFollower(size_t place, size_t endPlace) const {
    const Unit* next = nullptr;
    for (size_t i = place + 1; i < endPlace; ++i) {
        const Unit& other = units_[i];
        if (other.streamID != units_[place].streamID || other.timestamp == 0) continue;
        if (IsDue(other)) return &other;
        if (!next) next = &other;
    }
    return next;
}

/// From one timestamp to the next: slides lie far apart.
int64_t StreamTimeline::GetLongestStep(const Unit& unit) const {
    const Stream* const stream = FindStream(unit.streamID);
    const bool maybeSlide = unit.kind == Unit::Kind::kPictures && (!stream || stream->step == 0);
    return maybeSlide ? kFarthestAhead : kTicksPerSecond;
}

/// It lies far from where its stream was, and the stream's next timestamp before `endPlace` is nearer to
/// that. Where there is none before, or none behind it, the clock stands for that.
bool StreamTimeline::IsFalse(size_t place, const Stream* stream, size_t endPlace) const {
    const Queued& unit = units_[place];
    if (unit.timestamp == 0 || GoesOn(unit, stream)) return false;
    const Unit* const follower = FindFollower(place, endPlace);
    const int64_t lead = GetTimestampStep(unit.clock.time, unit.timestamp);
    if (!follower) {
        if (!isFinished_ && endPlace == units_.size()) return false;
        if (stream) return std::abs(lead - stream->lead) > GetLongestStep(unit);
        return std::abs(lead) > (unit.kind == Unit::Kind::kPictures ? kFarthestAhead : kMostApart);
    }
    if (!stream && unit.wasDue) return false;
    const int64_t offset = FindOffset(unit.clock), time = unit.timestamp + offset,
                  next = follower->timestamp + FindOffset(follower->clock),
                  before = stream ? int64_t(stream->end) : unit.clock.time + offset;
    // All of the last ones may be false, while other streams still follow the clock.
    const bool isFar = stream && std::abs(lead - stream->lead) > kFarthestAhead && !IsDue(*follower);
    const auto followsClock = [&](const Queued& other) {
        return other.streamID != unit.streamID && other.timestamp != 0 && other.wasDue;
    };
    if (isFinished_ && isFar && (stream->wasFalse || std::ranges::any_of(units_, followsClock))) return true;
    const int64_t farthest = !stream ? 0 : stream->isOrdered ? kTicksPerSecond : kFarthestAhead;
    return GetDistance(before, time) > farthest && GetDistance(before, next) < GetDistance(time, next);
}

/// The time of the unit's timestamp, or where it goes on without one.
int64_t StreamTimeline::Stream::Add(const Unit& unit, int64_t stretchOffset) {
    if (unit.timestamp != 0) {
        const int64_t last = std::exchange(lastTimestamp, unit.timestamp),
                      way = GetTimestampStep(last, unit.timestamp);
        const bool isEven = way > 0 && way <= kTicksPerSecond;
        if (isEven) step = way;
        evenSteps = isEven ? evenSteps + 1 : 0;
        end = double(Unwrap(unit.timestamp + stretchOffset, std::llround(end)));
        offset = std::llround(end) - unit.timestamp;
        lead = GetTimestampStep(unit.clock.time, unit.timestamp);
        isOrdered |= unit.hasDecodingTime;
        wasFalse = false;
    }
    const int64_t time = std::llround(end);
    end += unit.duration > 0 ? unit.duration : double(unit.timestamp != 0 ? step : 0);
    return time;
}

std::optional<int64_t> StreamTimeline::TakeNextOffset() {
    const bool isFalse = IsFalse(0, FindStream(units_.front().streamID), units_.size());
    Unit unit = units_.front();
    units_.pop_front();
    const int64_t offset = FindOffset(unit.clock);
    if (unit.kind == Unit::Kind::kSubtitles) return Unwrap(unit.timestamp + offset, latest_) - unit.timestamp;
    if (isFalse) {
        platform::Log("A false timestamp is left out at ", double(latest_) / kTicksPerSecond, " s");
        unit.timestamp = 0;
    }
    if (unit.timestamp == 0) {
        const auto stream = streams_.find(unit.streamID);
        if (stream != streams_.end()) {
            stream->second.Add(unit, offset);
            stream->second.wasFalse |= isFalse;
        }
        if (isFalse) return std::nullopt;
        return stream != streams_.end() ? stream->second.offset : offset;
    }
    Stream& stream = streams_.try_emplace(unit.streamID, Stream{double(latest_)}).first->second;
    latest_ = stream.Add(unit, offset);
    stream.lastMoments.push_back({unit.timestamp, unit.contents, latest_});
    while (stream.lastMoments.front().time < latest_ - kTicksPerSecond || stream.lastMoments.size() > 100)
        stream.lastMoments.pop_front();
    return stream.offset;
}

/// The first timestamp of each stream since the clock was told behind a break, from which the next one goes
/// on.
StreamTimeline::Starts StreamTimeline::FindToldStarts(const ClockReading& clock) const {
    Starts starts;
    for (const bool mustGoOn : {true, false}) {
        if (!mustGoOn && !HasWaitedEnough(clock)) break;
        for (size_t i = 0; i < units_.size(); ++i) {
            const Unit& unit = units_[i];
            const bool isTold = unit.clock.breaks == clock.breaks && unit.kind != Unit::Kind::kSubtitles;
            if (!isTold || unit.timestamp == 0 || GetDistance(unit.clock.time, unit.timestamp) > kMostApart)
                continue;
            const Unit* const follower = FindFollower(i, units_.size());
            if (!mustGoOn ||
                (follower && GetDistance(unit.timestamp, follower->timestamp) <= GetLongestStep(unit)))
                starts.emplace(unit.streamID, i);
        }
    }
    return starts;
}

/// Those that came before belong there, too, when they are nearer to what follows than to what was before.
StreamTimeline::Starts StreamTimeline::FindStarts(const ClockReading& clock) const {
    Starts starts = FindToldStarts(clock);
    std::map<int32_t, int64_t> lasts;
    for (const auto& [id, stream] : streams_) lasts[id] = stream.lastTimestamp;
    for (size_t i = 0; i < units_.size(); ++i) {
        const Queued& unit = units_[i];
        const auto start = starts.find(unit.streamID);
        if (unit.timestamp == 0 || start == starts.end() || i >= start->second) continue;
        int64_t& last = lasts.try_emplace(unit.streamID, unit.clock.time).first->second;
        const int64_t distance = GetDistance(units_[start->second].timestamp, unit.timestamp);
        // The clock breaks seconds later where other streams still follow it.
        const bool mayWait = unit.clock.breaks < clock.breaks && !unit.wasDue;
        if (GetDistance(last, unit.timestamp) <= distance)
            last = unit.timestamp;
        else if (distance <= (mayWait ? std::max(GetLongestStep(unit), kMostApart) : GetLongestStep(unit)))
            start->second = i;
    }
    return starts;
}

/// Whether the offset behind this break is known now.
bool StreamTimeline::Join(ClockReading clock) {
    const Starts starts = FindStarts(clock);
    const int64_t same = stretches_.back().offset;
    const bool areAllHere = !starts.empty() && std::ranges::all_of(streams_, [&](const auto& stream) {
        return starts.contains(stream.first);
    });
    if (!areAllHere && !HasWaitedEnough(clock)) return false;
    const bool isLoss = std::ranges::any_of(
        units_, [&](const Unit& unit) { return unit.clock.breaks == clock.breaks && unit.clock.isLoss; });
    const int64_t offset = isLoss ? same : ChooseOffset(starts);
    // What came between the jump and the next clock that was told lies behind the break, too.
    for (size_t i = 0; i < units_.size(); ++i) {
        Unit& unit = units_[i];
        const auto start = starts.find(unit.streamID);
        if (start == starts.end()) continue;
        if (i >= start->second && unit.clock.breaks < clock.breaks) unit.clock = clock;
    }
    knownBreaks_ = clock.breaks;
    hole_.reset();
    if (offset == same) return true;
    platform::Log("The clock breaks at ", double(latest_) / kTicksPerSecond, " s: timestamps count ",
                  double(GetTimestampStep(same, offset)) / kTicksPerSecond, " s more from there on");
    stretches_.push_back({clock.breaks, offset});
    if (stretches_.size() > 4) stretches_.erase(stretches_.begin());
    return true;
}

/// Of what the stream has had before this place in the queue.
int64_t StreamTimeline::FindEnd(size_t place) const {
    Stream stream = streams_.at(units_[place].streamID);
    for (size_t i = 0; i < place; ++i) {
        Unit unit = units_[i];
        if (unit.streamID != units_[place].streamID) continue;
        if (IsFalse(i, &stream, place)) unit.timestamp = 0;
        stream.Add(unit, FindOffset(unit.clock));
    }
    return std::llround(stream.end);
}

std::optional<int64_t> StreamTimeline::FindRepeated(const Unit& start) const {
    const std::deque<Stream::Moment>& moments = streams_.at(start.streamID).lastMoments;
    const auto repeated = std::ranges::find_if(moments, [&](const Stream::Moment& moment) {
        return moment.timestamp == start.timestamp && moment.contents == start.contents;
    });
    return repeated != moments.end() ? std::optional(repeated->time) : std::nullopt;
}

/// Of the streams that were there before the break.
std::vector<StreamTimeline::Joint> StreamTimeline::FindJoints(const Starts& starts) const {
    std::vector<Joint> joints;
    for (const auto& [id, place] : starts) {
        if (!streams_.contains(id)) continue;
        const Unit& start = units_[place];
        const int64_t end = FindEnd(place), offset = end - start.timestamp;
        joints.push_back({start, end, Unwrap(offset, joints.empty() ? offset : joints[0].offset)});
    }
    return joints;
}

int64_t StreamTimeline::ChooseOffset(const Starts& starts) const {
    const int64_t same = stretches_.back().offset;
    if (starts.empty()) return same;
    const std::vector<Joint> joints = FindJoints(starts);
    const Unit& first = joints.empty() ? units_[starts.begin()->second] : joints[0].start;
    int64_t offset = latest_ - first.timestamp;  // where no stream from before goes on
    if (joints.empty()) {
        // `Begin` has told the time.
        if (streams_.empty() && GetDistance(offset, same) <= kMostApart) return same;
    } else {
        if (KeepsOffset(joints)) return same;
        // A receiver that has connected once more may repeat the last moment of all streams.
        if (std::ranges::all_of(joints,
                                [&](const Joint& joint) { return FindRepeated(joint.start).has_value(); }))
            return *FindRepeated(first) - first.timestamp;
        offset = std::ranges::max_element(joints, {}, &Joint::offset)->offset;
        // Pictures go on evenly, though the last sound may have been a moment longer.
        for (const Joint& joint : joints)
            if (joint.start.kind == Unit::Kind::kPictures && offset - joint.offset <= kMoment)
                offset = joint.offset;
    }
    if (!hole_) return offset;
    const int64_t time = hole_->pieceStart + GetTimeInPiece(first.timestamp, hole_->timeInPiece);
    return std::max(offset, time - first.timestamp);
}

bool StreamTimeline::KeepsOffset(const std::vector<Joint>& joints) const {
    const int64_t same = stretches_.back().offset;
    const auto getStepBack = [&](const Joint& joint) { return GetTimestampStep(same, joint.offset); };
    // One simply goes on where it ended. One that has paused may only seem to: clips of a camera all count
    // from the same time, and then another would go back.
    const bool doesOne = std::ranges::any_of(
        joints, [&](const Joint& joint) { return std::abs(getStepBack(joint)) <= kRounding; });
    if (doesOne &&
        std::ranges::all_of(joints, [&](const Joint& joint) { return getStepBack(joint) <= kMoment; }))
        return true;
    // Slides that were written behind all of the sound go on within its time.
    return std::ranges::all_of(joints, [&](const Joint& joint) {
        const int64_t time = joint.end - getStepBack(joint);
        return time >= joint.end && std::ranges::any_of(streams_, [&](const auto& stream) {
                   return time <= int64_t(stream.second.end);
               });
    });
}
