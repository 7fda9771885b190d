#include "media/mpeg/timestamps/AccessUnitTimestamper.h"

#include "core/MediaTime.h"
#include "media/bitstream/ClosedCaptions.h"
#include "media/mpeg/StreamKinds.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string_view>
#include <utility>

constexpr int64_t kUsualDelay = 10 * kTicksPerSecond;  // from decoding to showing

/// What the timestamps say. A picture may be decoded long before it is shown, when a pause lies between.
static int64_t GetStatedTime(const TimedUnit& timed) {
    const AccessUnit& unit = timed.unit;
    if (unit.pts == 0) return kNoTime;
    const int64_t delay = unit.dts != 0 ? GetTimestampStep(unit.dts, unit.pts) : 0;
    return delay >= -kUsualDelay && delay <= kLongestPause ? timed.decodeTime + delay : kNoTime;
}

void AccessUnitTimestamper::Restart() {
    hasTime_ = false;
    latestTime_ = kNoTime;
    latestShown_ = {};
    slides_ = {};
    held_.clear();
    waiting_.clear();
    captions_.clear();
    referenceDuration_ = 0;
    reorders_ = true;
    showing_ = {};
    knownTime_.reset();
}

void AccessUnitTimestamper::SetCodec(OSType codec) {
    if (codec == codec_) return;
    FinishSlides();
    ReleaseLast();
    codec_ = codec;
    referenceDuration_ = 0;
    reorders_ = true;
    showing_ = {};
}

void AccessUnitTimestamper::RestartAt(double time) {
    Restart();
    hasTime_ = true;
    nextTime_ = time;
    firstIsShown_ = !IsH264();
}

void AccessUnitTimestamper::RestartAt(int64_t decodeTime, int64_t time) {
    RestartAt(double(decodeTime));
    firstIsShown_ = false;
    if (IsH264()) knownTime_ = time;
}

void AccessUnitTimestamper::Add(AccessUnit unit) {
    double& stated = unit.picture.sequenceDuration;
    if (IsH264() && usualDuration_ > 0 && (stated == 0 || stated == falseDuration_)) {
        unit.duration = usualDuration_;
        if (stated > 0) stated = usualDuration_;
    }
    if (IsSubtitleCodec(codec_)) {
        TimedUnit timed{std::move(unit), streamID_, codec_};
        if (timed.unit.pts != 0) timed.time = timed.decodeTime = timed.unit.pts + timed.unit.offset;
        ready_.push_back(std::move(timed));
    } else if (unit.picture.frameType == 0) {
        AddCompleted(std::move(unit));
    } else {
        for (AccessUnit& picture : slides_.Add(std::move(unit), IsH264())) AddCompleted(std::move(picture));
    }
}

void AccessUnitTimestamper::FinishSlides() {
    for (AccessUnit& picture : slides_.Finish()) AddCompleted(std::move(picture));
}

/// The first timestamp tells the times of the units before it.
void AccessUnitTimestamper::AddCompleted(AccessUnit unit) {
    constexpr size_t kMaxHeld = 250;
    if (!hasTime_ && unit.GetTimestamp() == 0 && held_.size() < kMaxHeld) {
        held_.push_back(std::move(unit));
        return;
    }
    if (!hasTime_) Begin(unit);
    AddInTime(std::move(unit));
}

void AccessUnitTimestamper::Begin(const AccessUnit& stamped) {
    const int64_t timestamp = stamped.GetTimestamp();
    if (IsH264() && stamped.dts != 0 && stamped.pts >= stamped.dts) FindStartDelay(stamped);
    AddUnstamped(timestamp != 0 ? timestamp + stamped.offset : kNoTime);
}

/// Behind a jump the picture that starts the order of showing may have no timestamps. The first one that has
/// them tells both of its times.
void AccessUnitTimestamper::FindStartDelay(const AccessUnit& stamped) {
    double decodedEarlier = 0;
    for (auto unit = held_.rbegin(); unit != held_.rend(); ++unit) {
        decodedEarlier += unit->duration;
        if (!unit->picture.startsDisplayOrder) continue;
        const double shownEarlier = double(stamped.picture.displayOrder.value_or(0)) / 2 * unit->duration;
        startDelay_ = stamped.pts - stamped.dts + std::llround(decodedEarlier - shownEarlier);
        return;
    }
}

/// The units before the first timestamp get their times from it, backwards. Some streams have none: theirs
/// begin with the source.
void AccessUnitTimestamper::AddUnstamped(int64_t endTime) {
    if (endTime != kNoTime) {
        nextTime_ = double(endTime);
        for (const AccessUnit& unit : held_) nextTime_ -= unit.duration;
    } else {
        nextTime_ = 0;
        firstIsShown_ = !IsH264();
    }
    hasTime_ = true;
    for (AccessUnit& unit : std::exchange(held_, {})) AddInTime(std::move(unit));
}

/// Where a pause lies between a picture and others that are shown before it, their timestamps would put them
/// behind it. They go on as if there was no pause yet.
void AccessUnitTimestamper::PassJump(AccessUnit& unit) {
    constexpr int64_t kLeast = kTicksPerSecond / 15;  // else they come out in their order all the same
    const CodedPictureInfo& picture = unit.picture;
    if (picture.frameType == 0) return;
    if (unit.followsGap) latestShown_ = {};
    const int32_t order = picture.displayOrder.value_or(0);
    // Where recordings were joined, the order may go back with a key picture, for long.
    const bool beginsOrder = picture.frameType == 1 || picture.startsDisplayOrder;
    const bool isBefore = IsH264() ? !beginsOrder && order < latestShown_.order : !unit.IsReference();
    if (!isBefore)
        latestShown_ = {unit.pts != 0 ? unit.pts + unit.offset : kNoTime, order};
    else if (unit.pts != 0 && latestShown_.time != kNoTime &&
             GetTimestampStep(latestShown_.time, unit.pts + unit.offset) > kLeast)
        unit.pts = unit.dts = 0;
}

void AccessUnitTimestamper::AddInTime(AccessUnit unit) {
    PassJump(unit);
    TimedUnit timed{std::move(unit), streamID_, codec_};
    SetDecodeTime(timed);
    if (timed.unit.IsReference() && !IsH264()) Release(timed.decodeTime);
    SetPresentationTime(timed);
    if (timed.time == kNoTime || !waiting_.empty())
        waiting_.push_back(std::move(timed));
    else
        Deliver(std::move(timed));
    if (IsH264()) ReleaseH264(false);
}

void AccessUnitTimestamper::Finish() {
    FinishSlides();
    if (!hasTime_) AddUnstamped(kNoTime);
    ReleaseLast();
    ReleaseCaptions(INT64_MAX);
}

int64_t AccessUnitTimestamper::GetWaitingPosition() const {
    if (!waiting_.empty()) return waiting_.front().unit.position;
    return held_.empty() ? slides_.GetWaitingPosition() : held_.front().position;
}

void AccessUnitTimestamper::SetDecodeTime(TimedUnit& timed) {
    AccessUnit& unit = timed.unit;
    // A picture is decoded while the one before it is shown.
    if (std::exchange(firstIsShown_, false)) nextTime_ -= unit.duration;
    const int64_t expected = std::llround(nextTime_);
    if (const int64_t timestamp = unit.GetTimestamp(); timestamp != 0) {
        timed.decodeTime = Unwrap(timestamp + unit.offset, expected);
        const double lateness = double(timed.decodeTime) - nextTime_;
        if (unit.areTimestampsDoubtful && std::abs(lateness - unit.duration) < unit.duration * 0.75) {
            unit.pts = unit.dts = 0;
            timed.decodeTime = expected;
        }
        // Timestamps are rounded; a count that agrees with them is more exact.
        if (std::abs(double(timed.decodeTime) - nextTime_) > 1.5) nextTime_ = double(timed.decodeTime);
    } else {
        timed.decodeTime = expected;
    }
    latestTime_ = std::max(latestTime_, timed.decodeTime);
    double duration = unit.duration;
    if (unit.IsReference() && !IsH264()) {
        const double before = std::exchange(referenceDuration_, unit.duration);
        if (before > 0) duration = before;
    }
    nextTime_ += duration;
}

/// Leaves the time open when only the next picture can tell it, or whether it is true.
void AccessUnitTimestamper::SetPresentationTime(TimedUnit& timed) {
    const AccessUnit& unit = timed.unit;
    const int64_t stated = GetStatedTime(timed);
    if (stated != kNoTime && stated <= timed.decodeTime + kUsualDelay) {
        timed.time = stated;
        reorders_ = !unit.IsReference() || stated != timed.decodeTime;
        if (unit.picture.startsDisplayOrder) startDelay_ = stated - timed.decodeTime;
    } else if (!IsH264() && !unit.IsReference()) {
        timed.time = timed.decodeTime;
        reorders_ = true;
    }
    if (!IsH264()) return;
    timed.order = showing_.Add(unit.picture, timed.decodeTime,
                               std::exchange(knownTime_, std::nullopt).value_or(stated));
}

/// Pictures without timestamps wait for one that is shown later and has them.
void AccessUnitTimestamper::ReleaseH264(bool isEnd) {
    constexpr size_t kMaxWaiting = 32;
    while (!waiting_.empty()) {
        TimedUnit& timed = waiting_.front();
        if (timed.time == kNoTime) {
            if (!isEnd && waiting_.size() < kMaxWaiting && !showing_.IsTold(timed.order)) return;
            const CodedPictureInfo& picture = timed.unit.picture;
            const double frame =
                picture.sequenceDuration > 0 ? picture.sequenceDuration : timed.unit.duration;
            timed.time =
                showing_.FindTime({.order = timed.order,
                                   .startsOrder = picture.startsDisplayOrder,
                                   .expectedTime = timed.decodeTime + (reorders_ ? startDelay_ : 0),
                                   .isReordered = reorders_,
                                   .duration = slides_.GetStep() > 0 ? double(slides_.GetStep()) : frame});
        }
        Deliver(std::move(timed));
        waiting_.pop_front();
    }
}

/// The picture that waits is shown at this time; it and those behind it are ready.
void AccessUnitTimestamper::Release(int64_t time) {
    if (IsH264()) return ReleaseH264(true);
    if (waiting_.empty()) return;
    waiting_.front().time = reorders_ ? time : waiting_.front().decodeTime;
    for (TimedUnit& timed : std::exchange(waiting_, {})) Deliver(std::move(timed));
}

/// No other picture tells when the last one is shown.
void AccessUnitTimestamper::ReleaseLast() {
    const int64_t stated = waiting_.empty() ? kNoTime : GetStatedTime(waiting_.front());
    Release(stated != kNoTime ? stated
                              : std::max<int64_t>(std::llround(nextTime_), latestTime_ + slides_.GetStep()));
}

void AccessUnitTimestamper::Deliver(TimedUnit timed) {
    if (wantsCaptions_) {
        // Pictures are never shown before they are decoded.
        ReleaseCaptions(timed.decodeTime);
        AddCaptions(timed);
    }
    if (wantsPictures_) ready_.push_back(std::move(timed));
}

void AccessUnitTimestamper::AddCaptions(const TimedUnit& picture) {
    const PictureCaptions captions = ReadPictureCaptions(picture.unit.bytes);
    const size_t total = captions.triplets.size(), piece = captions.isWholeGroup ? 6 : total;
    int64_t frame = 0;
    for (size_t at = 0; at < total; at += piece, ++frame) {
        TimedUnit timed;
        timed.streamID = streamID_;
        timed.codec = FourCC("c608");
        timed.time = timed.decodeTime =
            picture.time + std::llround(double(frame) * picture.unit.picture.sequenceDuration);
        timed.unit.position = picture.unit.position;
        const auto start = captions.triplets.begin() + ptrdiff_t(at);
        timed.unit.bytes.assign(start, start + ptrdiff_t(std::min(piece, total - at)));
        captions_.emplace(timed.time, std::move(timed));
    }
}

void AccessUnitTimestamper::ReleaseCaptions(int64_t time) {
    while (!captions_.empty() && captions_.begin()->first <= time) {
        ready_.push_back(std::move(captions_.begin()->second));
        captions_.erase(captions_.begin());
    }
}

void AccessUnitQueue::Begin(int64_t timestamp, int64_t time) {
    waiting_.clear();
    timeline_.Begin(timestamp, time);
}

void AccessUnitQueue::Add(AccessUnitTimestamper& timer, OSType codec, AccessUnit unit) {
    using enum StreamTimeline::Unit::Kind;
    const bool isPicture = unit.picture.frameType != 0;
    const std::string_view contents(reinterpret_cast<const char*>(unit.bytes.data()), unit.bytes.size());
    timeline_.Add({.streamID = timer.GetStreamID(),
                   .kind = isPicture                ? kPictures
                           : IsSubtitleCodec(codec) ? kSubtitles
                                                    : kSound,
                   .timestamp = unit.GetTimestamp(),
                   .hasDecodingTime = !isPicture || unit.dts != 0,
                   .duration = unit.duration,
                   .clock = unit.clock,
                   .contents = unit.GetTimestamp() != 0 ? std::hash<std::string_view>()(contents) : 0});
    waiting_.push_back({timer, codec, std::move(unit)});
    Deliver();
}

void AccessUnitQueue::Finish() {
    timeline_.Finish();
    Deliver();
}

void AccessUnitQueue::Deliver() {
    while (timeline_.PrepareNext()) {
        auto [timer, codec, unit] = std::move(waiting_.front());
        waiting_.pop_front();
        const std::optional<int64_t> offset = timeline_.TakeNextOffset();
        unit.offset = offset.value_or(0);
        if (!offset) unit.pts = unit.dts = 0;
        timer.SetCodec(codec);
        timer.Add(std::move(unit));
    }
}

int64_t AccessUnitQueue::GetWaitingPosition() const {
    const auto first = std::ranges::min_element(
        waiting_, {}, [](const WaitingUnit& waiting) { return waiting.unit.position; });
    return first != waiting_.end() ? first->unit.position : -1;
}
