#include "movies/packets/MPEGDamageWatch.h"

#include "Lib/AV/ts/TSPacket.h"
#include "core/MediaTime.h"
#include "media/mpeg/timestamps/Timestamp.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// Recordings begin anywhere between two key pictures. But where those are far apart, seconds are missing.
constexpr int64_t kUsualGroup = 3 * kReaderTimeScale;
// Sound is sent up to so long behind the pictures: where a recording ends anywhere, the last of it is
// missing.
constexpr int64_t kUsualDelay = kReaderTimeScale;

int64_t ToReaderTime(int64_t ticks) {
    return ticks * kReaderTimePerTick;
}

}  // namespace

MPEGDamageWatch::MPEGDamageWatch(const CMPSProvider& provider,
                                 const std::vector<PacketSource::Stream>& streams, int64_t duration,
                                 bool isStated, bool hasSound, SourceDamage& damage)
    : provider_(provider),
      streams_(streams),
      duration_(duration),
      isStated_(isStated),
      hasSound_(hasSound),
      damage_(damage) {}

void MPEGDamageWatch::Begin(int64_t time) {
    places_.clear();
    for (size_t i = 0; i < streams_.size(); ++i) {
        // Behind a jump audio may be missing up to its first unit. Pictures begin with a key picture.
        const bool mayLackUnits = time > 0 && streams_[i].kind == StreamKind::Audio;
        places_.push_back({.time = time,
                           .latestTime = time,
                           .nextLatestTime = time,
                           .passedBytes = CountPassedBytes(i),
                           .hasUnits = mayLackUnits});
    }
    startTime_ = time;
    startPosition_ = provider_.GetPosition();
    lastEnd_ = latestTime_ = 0;
    recording_.reset();
    last_.reset();
    unreadableBytes_ = CountUnreadableBytes();
    hole_.reset();
    leap_.reset();
    tornPictures_.Jump();
    followsLoss_ = false;
}

void MPEGDamageWatch::Add(size_t stream, const MPSAccessUnit& unit) {
    // It may hold the next recording's beginning, and its time be wrong.
    if (unit.mayBeTorn) return NoteEnd(unit);
    const bool beginsRecording = BeginsRecording(places_[stream], unit);
    // Recorders and editors go on with a key picture, damage with any.
    const bool lacksPictures = unit.followsGap && (unit.frameType > 1 || LacksPiece(unit));
    const bool hasSkippedLoss = unit.hasSkippedGap && GetClockJump(places_[stream], unit) > 0;
    followsLoss_ |= stream == 0 && !beginsRecording && (lacksPictures || hasSkippedLoss);
    // Between them there may have been one that can't be read.
    const bool isReplaced = CountPassedBytes(stream) > places_[stream].passedBytes;
    if (stream == 0) FollowRecording(unit, beginsRecording && !isReplaced);
    followsKey_ |= stream == 0 && unit.frameType == 1;  // which may have no timestamp
    NoteGap(stream, unit, beginsRecording);
    if (stream == 0 && unit.time != kNoTime && (unit.pts != 0 || IsRawStream())) Follow(unit);
    NoteEnd(unit);
}

void MPEGDamageWatch::NoteGap(size_t stream, const MPSAccessUnit& unit, bool beginsRecording) {
    Place& last = places_[stream];
    const bool isFirst = !std::exchange(last.hasUnits, true);
    last.followsGap |= unit.followsGap && !isFirst;
    if (unit.time == kNoTime) return;
    const int64_t time = ToReaderTime(unit.time), passedBytes = CountPassedBytes(stream);
    const int64_t skipped = isFirst ? std::min(ToReaderTime(unit.skippedTime), time - last.time) : 0;
    const bool mayBegin = stream == 0 && isFirst && time - last.time <= kUsualGroup;
    const bool isReplaced = passedBytes > last.passedBytes && !mayBegin;
    const bool isTimed = unit.pts != 0;  // else only counted
    if (isReplaced || (isTimed && last.followsGap)) {
        const bool isLoss = isReplaced || (stream == 0 && followsLoss_);
        const bool isEdit = beginsRecording || (stream != 0 && IsLeftOut(last, unit));
        if (isLoss || !isEdit)
            damage_.gaps.push_back(
                {streams_[stream].kind, {std::min(last.time, time), std::max(last.time, time)}, isLoss});
        else if (stream != 0 && beginsRecording && time - last.time <= kUsualDelay)
            damage_.joints.push_back({last.time, time});  // with a torn frame that decoders refuse
        last.followsGap = false;
    } else if (skipped > kUsualGroup && MayBeLoss(skipped)) {
        damage_.gaps.push_back({streams_[stream].kind, {time - skipped, time}, true});
    }
    last.time = time;
    if (isTimed) last.clockOffset = unit.pts - unit.time;
    if (!last.followsGap) last.position = unit.position;
    last.passedBytes = passedBytes;
    // A unit comes out when the next one begins, and the last one at the end of the file.
    last.latestTime = std::exchange(last.nextLatestTime, GetLastTime());
}

/// Reception is lost for a moment. Longer jumps are recorders' pauses, or another recording begins. What has
/// no sound isn't television, and lacks any piece.
bool MPEGDamageWatch::MayBeLoss(int64_t jump) const {
    constexpr int64_t kLongest = 90 * kReaderTimeScale;
    return jump > 0 && jump <= duration_ && (jump <= kLongest || !hasSound_);
}

/// By how much it has left the times since the stream's last unit; 0 where it hardly has.
int64_t MPEGDamageWatch::GetClockJump(const Place& last, const MPSAccessUnit& unit) const {
    constexpr int64_t kMoment = kTicksPerSecond / 5;
    if (!last.clockOffset || unit.pts == 0 || unit.time == kNoTime || IsRawStream()) return 0;
    const int64_t jump = GetTimestampStep(*last.clockOffset, unit.pts - unit.time);
    return std::abs(jump) > kMoment ? jump : 0;
}

/// Where recordings were joined the clock is another one, and the second begins anywhere.
bool MPEGDamageWatch::BeginsRecording(const Place& last, const MPSAccessUnit& unit) const {
    const int64_t jump = GetClockJump(last, unit);
    const bool beginsWithKey = unit.frameType == 1 && !unit.hasSkippedGap;
    return jump != 0 && (beginsWithKey || !MayBeLoss(ToReaderTime(jump)));
}

/// Joined recordings begin anywhere between two key pictures, as the first one does. Before their pictures
/// some seconds of sound may come.
void MPEGDamageWatch::FollowRecording(const MPSAccessUnit& unit, bool begins) {
    constexpr int64_t kLongestLead = 10 * kReaderTimeScale;
    if (unit.time == kNoTime) return;
    const int64_t time = ToReaderTime(unit.time);
    if (begins) recording_ = {places_[0].time, time};
    if (!recording_ || unit.frameType != 1) return;
    const auto [last, first] = *recording_;
    if (first - last <= kLongestLead && time - first <= kUsualGroup) damage_.joints.push_back({last, time});
    recording_.reset();
}

/// Live streams are sent in pieces, each with its tables before the first key picture. Editors begin with the
/// picture, or leave out more than a piece.
bool MPEGDamageWatch::LacksPiece(const MPSAccessUnit& unit) const {
    constexpr int64_t kShortest = kTicksPerSecond, kLongest = 12 * kTicksPerSecond;
    constexpr int64_t kTables = 4 * av::kTSPacketSize;
    const int64_t table = provider_.GetTableBehindLoss();
    if (!last_ || unit.pts == 0 || table < unit.position - kTables || table > unit.position) return false;
    const int64_t lastTimestamp = last_->clockOffset + last_->time / kReaderTimePerTick;
    const int64_t step = GetTimestampStep(lastTimestamp, unit.pts);
    return step > kShortest && step < kLongest;
}

/// A disc's title may leave out the end of a piece, where the last of its sound lies.
bool MPEGDamageWatch::IsLeftOut(const Place& last, const MPSAccessUnit& next) const {
    const std::vector<int64_t>& starts = provider_.GetRangeStarts();
    const auto start = std::ranges::upper_bound(starts, last.position);
    return start != starts.end() && *start <= next.position;
}

/// What came in place of the stream's units.
int64_t MPEGDamageWatch::CountPassedBytes(size_t stream) const {
    const bool isAudio = streams_[stream].kind == StreamKind::Audio;
    return provider_.GetUnknownBytes(streams_[stream].info.id) +
           (isAudio ? provider_.GetOtherAudioBytes() : 0);
}

/// With what lies between its packets. The file's last unit has swallowed all that nothing recognised.
void MPEGDamageWatch::NoteEnd(const MPSAccessUnit& unit) {
    const auto size = int64_t(unit.bytes.size());
    const int64_t believed = largestUnit_ > 0 ? std::min(size, largestUnit_) : size;
    lastEnd_ = std::max(lastEnd_, unit.position + 2 * believed);
    largestUnit_ = std::max(largestUnit_, size);
}

/// A unit ends, and comes out, when the next one begins; so bytes that were passed over before the last unit
/// came out may lie behind it.
void MPEGDamageWatch::Follow(const MPSAccessUnit& unit) {
    // No picture takes more room than its pixels: what follows it was taken for a part of it.
    const auto size = int64_t(unit.bytes.size());
    if (IsRawStream() && largestUnit_ > 0 && size > int64_t(unit.width) * unit.height * 3 / 2)
        swallowedBytes_ += std::max<int64_t>(size - largestUnit_, 0);
    const Stamp now{ToReaderTime(unit.time), IsRawStream() ? 0 : unit.pts - unit.time, unit.position};
    if (!last_) clockOffset_ = now.clockOffset;
    if (!last_) NoteLostStart(now.time);
    // Jumps lead anywhere, also into the middle of a packet.
    if (!last_ && provider_.GetUnreadableEnd() <= now.position) unreadableBytes_ = CountUnreadableBytes();
    const Stamp last = last_.value_or(now);
    last_ = now;
    if (const int64_t bytes = CountUnreadableBytes(); bytes > unreadableBytes_) {
        if (!hole_) hole_ = {last.time, last.position};
        hole_->bytes += bytes - std::exchange(unreadableBytes_, bytes);
        hole_->behind = provider_.GetPosition();
    }
    constexpr int64_t kMoment = kReaderTimeScale / 2;
    followsLoss_ |= IsRawStream() && tornPictures_.Precede(unit);
    const bool followsLoss = std::exchange(followsLoss_, false);
    // Editors may leave the last picture of a group before the key picture that they go on with.
    const bool isInGroup = !std::exchange(followsKey_, false);
    if (const auto leap = std::exchange(leap_, std::nullopt); leap && isInGroup)
        damage_.leaps.push_back(*leap);
    if (now.time - last.time > kMoment) {
        if (followsLoss)
            damage_.AddHole({last.time, now.time});
        else if (isInGroup && now.clockOffset == last.clockOffset)
            leap_ = {last.time, now.time};
    }
    if (IsRawStream()) CountRawStreamPicture(unit, followsLoss);
    FollowClock(now, last.time, followsLoss, isInGroup);
    if (hole_) PassHole(now);
}

/// The times begin behind what can't be read there, but for those of a disc's title.
void MPEGDamageWatch::NoteLostStart(int64_t firstTime) {
    if (startTime_ > 0 || IsRawStream()) return;
    const int64_t lost = startPosition_ + CountUnreadableBytes() - unreadableBytes_;
    if (!isStated_)
        damage_.AddCountedHole(provider_.GetFile()->GetEmptyStart() + lost, provider_.GetFileSize() - lost,
                               duration_);
    else if (lost > 0)
        damage_.AddHole({0, firstTime});
}

/// H.264 only has numbers of pictures, and others may do without time codes. Some encoders don't count
/// properly; that shows again and again.
void MPEGDamageWatch::CountRawStreamPicture(const MPSAccessUnit& unit, bool followsLoss) {
    constexpr int64_t kMinPictures = 25;  // for each gap
    ++pictures_;
    if (unit.frameType == 1) {
        if (unit.missingTime) MeasureGroup(unit);
        group_ = {latestTime_};
    }
    latestTime_ = std::max(latestTime_, ToReaderTime(unit.time));
    if (followsLoss) {
        ++gaps_;
        ++group_.gaps;
        if (unmeasuredGaps_++ == 0) firstUnmeasured_ = latestTime_;
    }
    damage_.gapTime = unmeasuredGaps_ > 0 && gaps_ * kMinPictures <= pictures_ ? firstUnmeasured_ : 0;
}

/// Time codes tell exactly what is missing.
void MPEGDamageWatch::MeasureGroup(const MPSAccessUnit& next) {
    const int64_t missing = std::llround(*next.missingTime * kReaderTimePerTick);
    const bool isLoss = group_.gaps > 0 || next.followsGap || next.mayFollowGap;
    if (missing > 0 && !hole_ && ToReaderTime(next.time) >= startTime_)
        damage_.seams.push_back({{group_.start, latestTime_}, missing, isLoss});
    unmeasuredGaps_ -= group_.gaps;
}

/// The provider takes a long jump of the timestamps out of the times. A single timestamp may be damaged: two
/// must agree.
void MPEGDamageWatch::FollowClock(const Stamp& now, int64_t lastTime, bool followsLoss, bool isInGroup) {
    if (now.clockOffset == clockOffset_) return;
    if (now.clockOffset == jump_.clockOffset) {
        if (jump_.isLoss)
            damage_.closedTime += jump_.closedTime;
        else if (jump_.closedTime > 0 && isInGroup)
            damage_.seams.push_back(
                {{jump_.time - SourceDamage::kReordering, jump_.time}, jump_.closedTime, false});
        clockOffset_ = now.clockOffset;
        return;
    }
    const int64_t jump = ToReaderTime((now.clockOffset - clockOffset_) & kTimestampMask);
    const bool isLoss = hole_ || followsLoss;
    int64_t hole = 0;
    if (now.time >= startTime_)
        hole = isLoss ? MeasureClosedHole(jump, followsLoss) : isInGroup && MayBeLoss(jump) ? jump : 0;
    jump_ = {now.clockOffset, hole, lastTime, isLoss};
}

/// A jump is as long as the hole, unless the clock has begun anew in there. Without a trace of the bytes,
/// minutes may be a recorder's pause.
int64_t MPEGDamageWatch::MeasureClosedHole(int64_t jump, bool followsLoss) const {
    if (followsLoss && MayBeLoss(jump)) return jump;
    const int64_t estimate =
        MultiplyDivide(hole_ ? hole_->bytes : 0, duration_, std::max<int64_t>(provider_.GetFileSize(), 1));
    return jump / 10 <= estimate ? jump : estimate > SourceDamage::kShortHole ? estimate : 0;
}

void MPEGDamageWatch::PassHole(const Stamp& now) {
    if (now.position >= provider_.GetUnreadableEnd()) damage_.AddHole({hole_->time, now.time});
    if (now.position < hole_->behind) return;
    if (IsRawStream() && now.time >= startTime_)
        damage_.AddCountedHole(hole_->bytes, hole_->position, hole_->time);
    hole_.reset();
}

int64_t MPEGDamageWatch::GetLastTime() const {
    return std::ranges::max(places_, {}, &Place::time).time;
}

/// These streams state no length. The video may end before the audio, but a file that goes on without either
/// has changed to what isn't read.
void MPEGDamageWatch::Finish() {
    constexpr int64_t kSmall = 16 << 10, kLongEnd = 2 * kReaderTimeScale;
    constexpr int64_t kSilentCredits = 10 * kReaderTimeScale, kSomeSeconds = 128 << 10;
    damage_.lacksLengths = true;
    const int64_t end = GetLastTime();
    for (size_t i = 0; i < streams_.size(); ++i) {
        // Recordings end anywhere, but in all streams at once. One may be sent seconds later than another.
        const Place& last = places_[i];
        const int64_t missing = std::max<int64_t>(end - last.latestTime, 0);
        const bool isTorn = missing > kLongEnd && provider_.EndsTorn(streams_[i].info.id);
        const bool doesOtherAudioGoOn = streams_[i].kind == StreamKind::Audio && missing > kSilentCredits &&
                                        provider_.GetMostPassedAudio() > kSomeSeconds;
        if (isTorn || doesOtherAudioGoOn || CountPassedBytes(i) > last.passedBytes)
            damage_.gaps.push_back(
                {streams_[i].kind, {last.time, missing > kLongEnd ? end : last.time + missing}, true});
    }
    if (!last_) return;
    const int64_t unreadable = (hole_ ? hole_->bytes : 0) + CountUnreadableBytes() - unreadableBytes_;
    const int64_t unusedEnd = provider_.GetContentEnd() - lastEnd_;
    damage_.breaksOff |=
        provider_.IsLastPacketCut() || unusedEnd > std::max(kSmall, provider_.GetFileSize() / 20);
    damage_.hasTail = unreadable > kSmall || IsRawStream();
}
