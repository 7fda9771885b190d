/*
 * Runs the loop that starts a player's clock once presentation is asked for and the owner is
 * ready, and lets the times of pictures and audio set where the clock stands. The state of both
 * sides lies under one mutex, and changed_ wakes the loop as well as threads that wait for audio
 * or for the clock. After a reset the first picture places the clock; audio that is off by its
 * tolerance then moves it and takes over. The owner is called with the mutex released, so a count
 * of resets shows whether its answer still holds.
 */
#include "Lib/AV/core/clock/AVSynchronizer.h"

#include "Lib/AV/runtime/AVTime.h"
#include "core/MediaTime.h"

#include <algorithm>
#include <utility>

namespace av {

using namespace std::chrono_literals;

void AVSynchronizer::Run(AVSynchronizerOwner& owner) {
    Lock lock(mutex_);
    while (!isStopRequested_) {
        // Somebody is waiting for the movie to start: look often.
        changed_.wait_for(lock, isStarted_ && !clock_->IsRunning() ? 10ms : 100ms);
        // The owner may call back into this object, which would deadlock under the lock. A stop
        // requested meanwhile is seen when the loop tests its condition again.
        lock.unlock();
        Poll(owner);
        lock.lock();
    }
}

void AVSynchronizer::Poll(AVSynchronizerOwner& owner) {
    // Taken back even if the clock stands, so a shortage reported during a pause isn't acted on
    // after the start.
    const bool ranShort = isWakeRequested_.exchange(false);
    if (clock_->IsRunning()) {
        if (ranShort) owner.CheckUnderrun();
        // Asked again because CheckUnderrun may just have stopped the clock, and then the underrun
        // must stay noted.
        if (clock_->IsRunning()) owner.ClearUnderrun();
        return;
    }
    Lock lock(mutex_);
    if (!isStarted_) return;
    const int64_t resetCount = resetCount_;
    lock.unlock();
    owner.DropEarlyFrames();
    if (!owner.IsReadyToPresent()) return;

    lock.lock();
    if (!isStarted_ || resetCount_ != resetCount) return;  // the answer is about frames that are gone
    clock_->Start();
    changed_.notify_all();
    lock.unlock();
    owner.ClearUnderrun();
}

void AVSynchronizer::RequestStop() {
    Lock lock(mutex_);
    isStopRequested_ = true;
    changed_.notify_all();
}

void AVSynchronizer::SetMode(int32_t kinds) {
    Lock lock(mutex_);
    mode_ = kinds;
    clock_->SetHeld(isOutputWaking_ && HasAudio());
}

void AVSynchronizer::Start() {
    Lock lock(mutex_);
    times_.isHeld = false;
    isStarted_ = true;
    changed_.notify_all();
}

void AVSynchronizer::Stop() {
    Lock lock(mutex_);
    // The clock is stopped only by the call that ends a started state; a second Stop leaves it
    // alone.
    if (std::exchange(isStarted_, false)) clock_->Stop();
}

bool AVSynchronizer::IsStopped() const {
    Lock lock(mutex_);
    return !isStarted_;
}

void AVSynchronizer::Reset() {
    Lock lock(mutex_);
    times_ = {};
    buffered_ = {.since = AVMicroseconds()};
    // Makes an answer that Poll is waiting for out of date, and ends the wait in NoteVideoTime.
    ++resetCount_;
    clock_->SetTime(0);
    changed_.notify_all();
}

void AVSynchronizer::StopClockAt(int64_t time) {
    clock_->Stop();
    clock_->SetTime(time);
}

void AVSynchronizer::SetHold() {
    Lock lock(mutex_);
    times_.isHeld = true;
}

void AVSynchronizer::SetAudioOffset(int64_t offset) {
    // An offset of -10 s becomes -8 s, and one of 3 s becomes 1 s.
    audioOffset_ = std::clamp<int64_t>(offset, -8 * kTicksPerSecond, kTicksPerSecond);
}

void AVSynchronizer::AddBufferedTime(AVStreamKinds kind, int64_t duration) {
    Lock lock(mutex_);
    buffered_.kinds |= kind;
    buffered_.duration += duration;
}

AVSynchronizer::Buffered AVSynchronizer::GetBuffered() const {
    Lock lock(mutex_);
    return buffered_;
}

bool AVSynchronizer::NoteVideoTime(int64_t time, std::optional<int64_t> clockGeneration) {
    Lock lock(mutex_);
    if (times_.isHeld || (clockGeneration && clockGeneration != clock_->GetGeneration())) return false;
    times_.nextVideoTime = time;
    if (!times_.hasVideoTime) {
        if (!times_.audioDrivesClock) clock_->SetTime(time);
        times_.firstVideoTime = time;
        times_.hasVideoTime = true;
        return true;
    }
    // A running clock would leave the pictures behind during the wait.
    if (!std::exchange(times_.hasWaitedForAudio, true) && HasAudio() && !clock_->IsReverse()) {
        // The wait releases the mutex, so a reset can come in between; the changed count ends the
        // wait for audio that belonged to the old position.
        const int64_t resetCount = resetCount_;
        changed_.wait_for(lock, 1s, [&] {
            return times_.hasAudioTime || resetCount_ != resetCount || isStopRequested_ ||
                   clock_->IsRunning();
        });
    }
    return false;
}

bool AVSynchronizer::ResyncToVideo(int64_t time) {
    // Being exactly 30 ms off still leaves the clock alone.
    if (isVideoResyncDisabled_ || std::abs(clock_->MicrosecondsUntil(time)) <= 30'000) return false;
    clock_->SetTime(time);
    return true;
}

bool AVSynchronizer::HasAudioTime() const {
    Lock lock(mutex_);
    return times_.hasAudioTime;
}

bool AVSynchronizer::HasStarted() const {
    Lock lock(mutex_);
    return times_.hasVideoTime || times_.audioDrivesClock;
}

int64_t AVSynchronizer::NoteAudioTime(int64_t time, int64_t tolerance) {
    time += audioOffset_;
    Lock lock(mutex_);
    // Noted even if this time is not used below, because a second picture may be waiting in
    // NoteVideoTime for any audio at all.
    if (!std::exchange(times_.hasAudioTime, true)) changed_.notify_all();
    // In a movie with video the first picture has to place the clock, so earlier audio doesn't
    // move it.
    if (times_.isHeld || (HasVideo() && !times_.hasVideoTime)) return time;
    const bool isPlaced = times_.hasVideoTime || times_.audioDrivesClock;
    // The comparison is strict: with a tolerance of 0 the clock is set even when it already
    // agrees, and audio drives it from then on.
    if (isPlaced && (isOutputWaking_ || std::abs(clock_->TicksUntil(time)) < tolerance)) return time;
    clock_->SetTime(time);
    times_.audioDrivesClock = true;
    return time;
}

void AVSynchronizer::NoteWakingOutput(bool isWaking) {
    Lock lock(mutex_);
    isOutputWaking_ = isWaking;
    clock_->SetHeld(isWaking && HasAudio());
}

void AVSynchronizer::WaitForClock(std::chrono::milliseconds patience) {
    Lock lock(mutex_);
    changed_.wait_for(lock, patience, [this] { return clock_->IsRunning() || isStopRequested_; });
}

bool AVSynchronizer::IsBeforeFirstVideo(int64_t time) const {
    Lock lock(mutex_);
    return HasVideo() && times_.hasVideoTime && !clock_->IsRunning() && times_.firstVideoTime > time;
}

bool AVSynchronizer::WouldSkipPictures(int64_t time) const {
    constexpr int64_t kOutputLead = kTicksPerSecond / 20;  // about so long before it is heard, audio is taken
    constexpr int64_t kStalledVideo = kTicksPerSecond / 2;
    // With no offset, audio at 2.0 s counts as 1.95 s. If the clock is at 1.5 s and the next
    // picture at 1.6 s, the leap would skip it. A next picture at 0.9 s is over half a second
    // late, so video has stalled and no longer holds audio back.
    time += audioOffset_ - kOutputLead;
    Lock lock(mutex_);
    return HasVideo() && times_.hasVideoTime && clock_->TicksUntil(time) > 0 && times_.nextVideoTime < time &&
           clock_->TicksUntil(times_.nextVideoTime) > -kStalledVideo;
}

bool AVSynchronizer::IsDue(int64_t time, bool force) const {
    if (clock_->IsRunning() && (force || clock_->TicksUntil(time) > kTicksPerSecond)) return true;
    // A standing clock at 5 s answers false for 5.1 s, even when forced.
    return clock_->GetTime() >= time;
}

}  // namespace av
