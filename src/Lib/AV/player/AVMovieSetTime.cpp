/*
 * Carries out one seek in the movie. Plan, run by the constructor, takes from the index the
 * position to read from, the time that ends the seek and a limit for reading. The seeking thread
 * then calls Begin, Wait and, if a retry is wanted, TakeRetry, while the player's threads send
 * pictures through FindRole, CheckFrame and OnFrameShown, which pauses the player at the accepted
 * picture. The position and times that Plan sets stay fixed afterwards; mutex_ guards the flags
 * through which both sides talk.
 */
#include "Lib/AV/player/AVMovieSetTime.h"

#include "Lib/AV/core/input/AVMovieDataSource.h"
#include "Lib/AV/player/AVPlayer.h"
#include "core/MediaTime.h"

namespace av {

using namespace std::chrono_literals;

namespace {

/// By so much a picture's CTS may differ with the place from which it was reached.
constexpr int64_t kTolerance = 100;
constexpr int64_t kPrimerLead = 4000;  // a little more than a frame
constexpr int64_t kReadMargin = 5 * kTicksPerSecond;

}  // namespace

// Compares the last entry inside the data with the one behind it. If they have the times 900 and
// 1000 and the index ends at 1400, audio goes on for 400 and the result is {900, 1000}; if it ends
// at 1000, there is none.
std::optional<AVLastPictures> FindPicturesBeforeAudio(AVMovieConstraints& constraints) {
    if (constraints.IsEstimated() || constraints.IsGrowing()) return std::nullopt;
    const AVIndexLookup last = constraints.Lookup(constraints.GetEnd(kIndexPosition) - 1, kIndexPosition);
    const auto behind = constraints.GetEntry(last.number + 1);
    if (last.number < 0 || !behind || behind->time >= constraints.GetEnd(kIndexTime)) return std::nullopt;
    return AVLastPictures{last.entry.time, behind->time};
}

AVMovieSetTime::AVMovieSetTime(const AVMovieSetTimeRequest& request, AVPlayer& player,
                               AVMovieDataSource& dataSource, AVMovieConstraints* constraints, bool isReverse)
    : player_(player), constraints_(constraints), isReverse_(isReverse) {
    if (constraints) Plan(request, dataSource.GetEnd());
    // Only after Plan, because HandleMessage looks at readLimit_ and may be called from here on.
    player_.GetHub().AddListener(this);
}

AVMovieSetTime::~AVMovieSetTime() {
    player_.GetHub().RemoveListener(this);
}

AVVideoSettings AVMovieSetTime::GetVideoSettings() const {
    return player_.GetVideo() ? player_.GetVideo()->GetVideoSettings() : AVVideoSettings();
}

bool AVMovieSetTime::IsWoven(const AVFrameVideo& frame) const {
    const AVVideoGeometry geometry = frame.GetGeometry();
    return frame.IsInterlaced() &&
           GetVideoSettings().KindFor(geometry.width, geometry.height) == kDeinterlaceByWeave;
}

void AVMovieSetTime::Plan(const AVMovieSetTimeRequest& request, int64_t dataEnd) {
    const int64_t start = constraints_->GetStart(kIndexTime);
    int64_t end = constraints_->GetEnd(kIndexTime);
    // At the end of a growing movie threshold_ stays empty, so the first picture that can be
    // decoded ends the seek.
    if (request.time >= end && end > start && constraints_->IsGrowing()) {
        position_ = dataEnd;
        return;
    }
    // An entry at the end of the data tells where the last picture ends; nothing can be read there.
    const bool endsWithData = constraints_->GetEnd(kIndexPosition) >= dataEnd;
    if (const auto pictures = FindPicturesBeforeAudio(*constraints_)) end = pictures->end;
    if (endsWithData) endOfLastPicture_ = end;
    if (endsWithData && end <= start) return;
    // With pictures until 1000 and audio until 1400, a request for 1200 aims at 999, in the last
    // picture, and keeps 1200 here for CheckFrame; one for 2000 keeps 1400.
    if (endsWithData && request.time >= end && !isReverse_)
        timeBehindPictures_ = std::min(request.time, constraints_->GetEnd(kIndexTime));
    const int64_t target = std::clamp(request.time, start, std::max(start, endsWithData ? end - 1 : end));

    const AVIndexLookup place = constraints_->Lookup(target, kIndexTime);
    const bool isDirect = request.mode & AVMovieSetTimeRequest::kDirect || isReverse_;
    const bool snaps = request.mode & AVMovieSetTimeRequest::kSnap;
    // Where pictures of every size are woven, the one before the target is worth reading another group.
    const AVVideoSettings settings = GetVideoSettings();
    const bool weaves =
        settings.smallKind == kDeinterlaceByWeave && settings.largeKind == kDeinterlaceByWeave;
    const int64_t key = weaves && !snaps && !isReverse_ ? target - kPrimerLead : target;
    // Unless reading is direct, the key goes down to its whole second: 2.7 s reads from the entry
    // for 2 s.
    position_ = constraints_->Lookup(isDirect ? key : key - key % kTicksPerSecond, kIndexTime).entry.position;
    mayRetry_ = !snaps && !isReverse_;
    // An estimated index promises no more than a place nearby.
    if (!constraints_->IsEstimated()) threshold_ = snaps ? place.entry.time : target;

    // The decoder may keep the picture until it has had some of the next group.
    const auto beyond = constraints_->GetEntry(place.number + (isReverse_ ? -1 : 1));
    if (place.number >= 0 && beyond && threshold_)
        readLimit_ = beyond->time + (isReverse_ ? -kReadMargin : kReadMargin);
}

void AVMovieSetTime::Begin() {
    Lock lock(mutex_);
    isFinished_ = wantsRetry_ = hasAccepted_ = false;
    player_.SetSeeking(true);
}

void AVMovieSetTime::Wait(std::chrono::milliseconds age) {
    Lock lock(mutex_);
    // The deadline counts from the construction, so a retry gets no new time: with an age of 3 s,
    // a call after 1 s waits for 2 s at most.
    changed_.wait_until(lock, start_ + age, [&] { return isFinished_ || wantsRetry_; });
}

std::optional<int64_t> AVMovieSetTime::TakeRetry() {
    Lock lock(mutex_);
    if (!std::exchange(wantsRetry_, false)) return std::nullopt;
    mayRetry_ = false;
    lock.unlock();
    const AVIndexLookup earlier = constraints_->Lookup(position_ - 1, kIndexPosition, true);
    return earlier.number >= 0 ? earlier.entry.position : position_;
}

bool AVMovieSetTime::IsFinished() const {
    Lock lock(mutex_);
    return isFinished_;
}

int64_t AVMovieSetTime::GetResultTime() const {
    Lock lock(mutex_);
    return lastTimeBefore_;
}

bool AVMovieSetTime::IsDue(const AVFrameVideo& frame) const {
    if (!threshold_) return true;
    if (isReverse_) return frame.GetCTS() <= *threshold_ + kTolerance;
    // The last picture may begin well before the target. With an end of 90000 and a duration of
    // 3000, a CTS above 85500 counts as the last.
    const bool isLast =
        endOfLastPicture_ && frame.GetCTS() + frame.GetDuration() * 3 / 2 > *endOfLastPicture_;
    return isLast || frame.GetCTS() >= *threshold_ - kTolerance;
}

AVSeekRole AVMovieSetTime::FindRole(const AVFrameVideo& frame) {
    const bool isWoven = IsWoven(frame);
    Lock lock(mutex_);
    if (isFinished_ || hasAccepted_ || isReverse_) return AVSeekRole::None;
    if (IsDue(frame)) return AVSeekRole::Candidate;
    lastTimeBefore_ = std::max(lastTimeBefore_, frame.GetCTS());
    // threshold_ is set here, or IsDue would have returned true. For 9000 and a duration of 3000,
    // a woven picture at 6000 reaches the target and is the primer; one at 3000 is passed over.
    const bool isNextDue = frame.GetCTS() + frame.GetDuration() >= *threshold_ - kTolerance;
    return isWoven && isNextDue ? AVSeekRole::Primer : AVSeekRole::PassedOver;
}

bool AVMovieSetTime::CheckFrame(AVFrameVideo& frame, bool hasStarted) {
    Lock lock(mutex_);
    if (isFinished_ || hasAccepted_) return hasStarted;
    if (wantsRetry_) return false;
    if (!IsDue(frame)) {
        if (hasStarted) lastTimeBefore_ = frame.GetCTS();
        return false;
    }
    // Pictures may come late behind an entry: without a sequence header there, or with gradual refresh.
    const bool hasMissed = threshold_ && frame.GetCTS() - *threshold_ > frame.GetDuration() * 3 / 2;
    if ((!hasStarted || hasMissed) && mayRetry_ && position_ > constraints_->GetStart(kIndexPosition)) {
        wantsRetry_ = true;
        changed_.notify_all();
        return false;
    }
    hasAccepted_ = hasStarted;
    // PTS and CTS move by the same amount: a CTS of 970 held for 1200 moves both by 230.
    // OnFrameShown then stops the clock at the moved PTS.
    if (const int64_t held = timeBehindPictures_.value_or(0) - frame.GetCTS(); hasStarted && held > 0)
        frame.SetTimes(frame.GetPTS() + held, frame.GetCTS() + held, frame.GetDuration());
    return hasStarted;
}

void AVMovieSetTime::OnFrameShown(const AVFrameVideo& frame) {
    Lock lock(mutex_);
    // A picture shown before one was accepted must not end the seek.
    if (isFinished_ || !hasAccepted_) return;
    player_.PauseAt(frame.GetPTS());
    Finish();
}

void AVMovieSetTime::FinishWithoutFrame() {
    Lock lock(mutex_);
    if (!isFinished_) Finish();
}

// The caller holds mutex_, so a waiter that sees isFinished_ finds seeking already switched off.
void AVMovieSetTime::Finish() {
    player_.SetSeeking(false);
    isFinished_ = true;
    changed_.notify_all();
}

void AVMovieSetTime::HandleMessage(int32_t message, void* parameter) {
    const bool isWithoutVideo =
        message == AVPacketHub::kStreamsAnnounced && !(*static_cast<int32_t*>(parameter) & kKindVideo);
    // Recordings may begin with a second of audio. An index knows how far off the picture is.
    if (isWithoutVideo && !readLimit_) FinishWithoutFrame();
}

}  // namespace av
