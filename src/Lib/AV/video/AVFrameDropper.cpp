/*
 * Chooses pictures to skip before decoding and decoded ones to drop as too late, by comparing
 * their times with the clock. ShouldSkip counts the late pictures of a period, UpdateLevel turns
 * the counts into a level that decides which kinds are skipped, and RecordDecodeTime feeds the
 * estimate behind IsLate. A period's first picture must go through UpdateLevel before ShouldSkip,
 * which clears the counts. The private methods expect mutex_ to be held.
 */
#include "Lib/AV/video/AVFrameDropper.h"

#include "Lib/AV/runtime/AVTime.h"
#include "Lib/AV/video/AVVideoLogic.h"
#include "core/MediaTime.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

namespace av {
namespace {

constexpr int64_t kDecodeMargin = kTicksPerSecond / 10;
constexpr int64_t kMaxLateness = kTicksPerSecond / 5;
constexpr int64_t kTimeToCatchUp = kTicksPerSecond;

bool StartsPeriod(const AVFrameVideo& frame) {
    return frame.GetFlags() & AVFrame::kSequenceStart;
}

size_t GetTypeIndex(const AVFrameVideo& frame) {
    return frame.GetPictureType() <= kPictureB ? size_t(frame.GetPictureType()) : 0;
}

}  // namespace

AVFrameDropper::AVFrameDropper(TCounted<CTimeBase> clock, TCounted<AVSynchronizer> synchronizer)
    : clock_(std::move(clock)), synchronizer_(std::move(synchronizer)) {}

AVFrameDropper::~AVFrameDropper() = default;

void AVFrameDropper::SetVideoLogic(TCounted<AVVideoLogic> logic) {
    const std::lock_guard lock(mutex_);
    logic_.swap(logic);
}

// The delegate isn't owned. It is called under mutex_, so once this returns the former one is out
// of use; FineTune must not call back into a method that locks.
void AVFrameDropper::SetFineTuneDelegate(const AVDropFineTuneDelegate* delegate) {
    const std::lock_guard lock(mutex_);
    delegate_ = delegate;
}

void AVFrameDropper::Reset() {
    const std::lock_guard lock(mutex_);
    // Drop times and the running period's length stay. With the reference state gone, the next
    // picture isn't skipped for lacking one.
    history_ = {};
}

bool AVFrameDropper::UpdateLevel(const AVFrameVideo& frame) {
    const std::lock_guard lock(mutex_);
    const auto [late, i, p, b] = history_.period;
    const Level wanted = late <= b ? kLateB : late <= b + p ? kAllButI : late < b + p + i ? kLateI : kSparseI;
    // Predicted pictures can only come back where nothing refers to those that were skipped.
    if (wanted == kLateB && !StartsPeriod(frame)) return true;
    // A decoder that was only held up for a moment is back in time long before the next key picture.
    if (wanted > history_.level && !IsFallingBehind()) return true;
    // True when the level stays, false when it has just changed.
    return std::exchange(history_.level, wanted) == wanted;
}

bool AVFrameDropper::ShouldSkip(const AVFrameVideo& frame) {
    if (frame.IsPassedOver() && frame.IsDisposable()) return true;
    if (!frame.IsDroppable()) return false;
    const bool hasStarted = synchronizer_->HasStarted();
    const std::lock_guard lock(mutex_);
    if (StartsPeriod(frame))
        BeginPeriod();
    else
        ++periodLength_;
    // Looked at first: it keeps count of what comes late.
    const bool isTooMuch = hasStarted && MayDrop(frame) && IsTooMuch(frame);
    const bool isSkipped = isTooMuch || LacksReference(frame);
    if (frame.GetPictureType() != kPictureB) NoteReference(frame, isSkipped);
    if (isSkipped)
        dropTimes_.Add(AVMicroseconds());
    else
        history_.lastKeptCTS = frame.GetCTS();
    return isSkipped;
}

bool AVFrameDropper::IsTooMuch(const AVFrameVideo& frame) {
    const bool isLate = IsLate(frame);
    if (!isLate)
        history_.lateSince.reset();
    else if (!history_.lateSince)
        history_.lateSince = clock_->GetTime();
    Period& period = history_.period;
    period.late += isLate;
    period.i += frame.GetPictureType() == kPictureI;
    period.p += frame.GetPictureType() == kPictureP;
    period.b += frame.GetPictureType() == kPictureB;

    const double rate = clock_->GetRate();
    // Takes effect with this picture, without waiting for UpdateLevel; max keeps a stricter level.
    if (rate > 4) history_.level = std::max(history_.level, kAllButI);
    return IsSkippedAtLevel(frame, isLate, rate);
}

void AVFrameDropper::BeginPeriod() {
    history_.periodLengths.Add(std::exchange(periodLength_, 1));
    // With hardly any B pictures, the late ones soon outnumber them: try again with every period.
    const Period ended = std::exchange(history_.period, {});
    // Whole-number division: with 24 P pictures, fewer than 4 B ones reset the level.
    if (ended.p > 20 && ended.b < ended.p / 5) history_.level = kLateB;
}

bool AVFrameDropper::IsSkippedAtLevel(const AVFrameVideo& frame, bool isLate, double rate) const {
    const AVPictureType type = frame.GetPictureType();
    switch (history_.level) {
        case kLateB:
            return type == kPictureB && (isLate || rate > 3);
        case kAllButI:
            return type != kPictureI;
        case kLateI:
            return type != kPictureI || isLate;
        case kSparseI:
            return type != kPictureI ||
                   std::abs(frame.GetCTS() - history_.lastKeptCTS) <= int64_t(rate * kDecodeMargin);
    }
    return false;
}

// What refers to a skipped picture goes with it, even when nothing may be dropped any more: a decoder would
// take whatever it has instead. The leading pictures of an open group refer to the group before.
bool AVFrameDropper::LacksReference(const AVFrameVideo& frame) const {
    if (frame.GetPictureType() == kPictureI || StartsPeriod(frame)) return false;
    return history_.hasSkippedReference || (history_.cleanFromPTS && frame.GetPTS() < *history_.cleanFromPTS);
}

void AVFrameDropper::NoteReference(const AVFrameVideo& frame, bool isSkipped) {
    if (LacksReference(frame)) return;
    const bool followsGap = std::exchange(history_.hasSkippedReference, isSkipped);
    history_.cleanFromPTS = followsGap && !isSkipped ? std::optional(frame.GetPTS()) : std::nullopt;
}

bool AVFrameDropper::MayDrop(const AVFrameVideo& frame) const {
    return inhibit_ == 0 && (!logic_ || logic_->AllowsDrop(frame));
}

int64_t AVFrameDropper::GetExpectedDecodeTime(const AVFrameVideo& frame) const {
    if (!delegate_) return 0;
    const auto& times = history_.decodeTimes[GetTypeIndex(frame)];
    // Empty slots hold 0 and add nothing, so the divisor is the number of times recorded, at least
    // 1. Times of 3000, 4000 and 5000 give a mean of 4000 and a deviation of about 816.
    const double count = double(std::clamp<size_t>(times.added, 1, times.values.size()));
    const double mean = std::accumulate(times.values.begin(), times.values.end(), 0.0) / count;
    double squares = 0;
    for (const int64_t time : times.values) squares += time != 0 ? std::pow(double(time) - mean, 2) : 0;
    return int64_t(delegate_->FineTune(frame, mean, std::sqrt(squares / count)) * kTicksPerSecond / 1e6);
}

bool AVFrameDropper::IsLate(const AVFrameVideo& frame) const {
    int64_t needed = GetExpectedDecodeTime(frame) * std::abs(int64_t(clock_->GetRate()));
    // In reverse, a whole period is decoded before the first of its pictures is shown.
    if (clock_->IsReverse()) needed *= 1 + std::ranges::max(history_.periodLengths.values);
    // At rate 2, an expected 40 ms takes 80 ms of clock time; with the margin of 100 ms the
    // picture is late once its PTS is more than 20 ms past.
    return needed > clock_->TicksUntil(frame.GetPTS()) + kDecodeMargin;
}

bool AVFrameDropper::IsFallingBehind() const {
    // One picture in time clears lateSince, so the lateness must be unbroken; abs serves a clock
    // that runs backwards.
    return history_.lateSince && std::abs(clock_->GetTime() - *history_.lateSince) >= kTimeToCatchUp;
}

void AVFrameDropper::RecordDecodeTime(const AVFrameVideo& frame) {
    const std::lock_guard lock(mutex_);
    history_.decodeTimes[GetTypeIndex(frame)].Add(frame.GetDecodeTime());
}

bool AVFrameDropper::ShouldDropLate(const AVFrameVideo& frame) {
    if (!frame.IsDroppable() || clock_->IsReverse() || clock_->GetRate() > 1.5) return false;
    const std::lock_guard lock(mutex_);
    // history_ is left alone: the picture has been decoded, so others can still refer to it.
    if (!MayDrop(frame) || clock_->TicksUntil(frame.GetPTS()) >= -kMaxLateness) return false;
    dropTimes_.Add(AVMicroseconds());
    return true;
}

int32_t AVFrameDropper::CountRecentDrops(int64_t microseconds) const {
    const std::lock_guard lock(mutex_);
    // Unused slots hold 0, and the strict comparison with a bound of at least 0 leaves them out.
    // The ring caps the answer at 128.
    const int64_t since = std::max<int64_t>(0, AVMicroseconds() - microseconds);
    return int32_t(std::ranges::count_if(dropTimes_.values, [&](int64_t time) { return time > since; }));
}

}  // namespace av
