/*
 * Works out stream time on demand from an anchor pair: a stream time and the host time at which it
 * held. A setter that changes state, hold, rate or direction first rebases on Now() under the old
 * setting, so the time runs on without a jump. Rebase also wakes the waiters, which work out their
 * delay anew. One mutex guards all fields; Now, Delay and Rebase take no lock themselves and need
 * the caller to hold it.
 */
#include "Lib/AV/core/clock/CTimeBase.h"

#include "Lib/AV/runtime/AVTime.h"
#include "core/MediaTime.h"

#include <algorithm>
#include <cmath>

namespace av {
namespace {

constexpr double kMinRate = 0.001;
constexpr int64_t kMaxDelayWithoutJump = 500'000;
constexpr size_t kMaxSamples = 5;

}  // namespace

int64_t CTimeBase::Now() const {
    if (state_ != State::kRunning || isHeld_) return timeAtStart_;
    // At rate 2, half a second of host time (500'000 µs) gives 90'000 ticks.
    const auto advance = int64_t(double(AVMicroseconds() - hostStart_) * kTicksPerSecond * rate_ / 1e6);
    return isReverse_ ? timeAtStart_ - advance : timeAtStart_ + advance;
}

int64_t CTimeBase::Delay(int64_t time) const {
    // A rate near zero would blow up the division, so it gives 0 and a running WaitUntil returns
    // at once. 45'000 ticks ahead at rate 0.5 are 1'000'000 µs.
    return std::abs(rate_) < kMinRate ? 0 : int64_t(double(Distance(time)) * 1e6 / (rate_ * kTicksPerSecond));
}

void CTimeBase::Rebase(int64_t time) {
    timeAtStart_ = time;
    hostStart_ = AVMicroseconds();
    changed_.notify_all();
}

void CTimeBase::Start() {
    Lock lock(mutex_);
    // After a stop this moves only the host anchor, so the time spent standing isn't counted.
    Rebase(Now());
    state_ = State::kRunning;
}

void CTimeBase::Stop() {
    Lock lock(mutex_);
    // An invalidated clock stays so, or the pass that Invalidate grants would be lost.
    if (state_ != State::kRunning) return;
    Rebase(Now());
    state_ = State::kStopped;
}

bool CTimeBase::IsRunning() const {
    Lock lock(mutex_);
    return state_ == State::kRunning;
}

void CTimeBase::Invalidate() {
    Lock lock(mutex_);
    Rebase(Now());
    state_ = State::kInvalidated;
}

int64_t CTimeBase::GetTime() const {
    Lock lock(mutex_);
    return Now();
}

void CTimeBase::SetTime(int64_t time) {
    Lock lock(mutex_);
    Rebase(time);
}

void CTimeBase::SetHeld(bool isHeld) {
    Lock lock(mutex_);
    if (isHeld == isHeld_) return;
    Rebase(Now());
    isHeld_ = isHeld;
}

double CTimeBase::GetRate() const {
    Lock lock(mutex_);
    return rate_;
}

void CTimeBase::SetRate(double rate) {
    Lock lock(mutex_);
    Rebase(Now());
    rate_ = rate;
}

bool CTimeBase::IsReverse() const {
    Lock lock(mutex_);
    return isReverse_;
}

void CTimeBase::SetReverse(bool reverse) {
    Lock lock(mutex_);
    Rebase(Now());
    isReverse_ = reverse;
}

int64_t CTimeBase::TicksUntil(int64_t time) const {
    Lock lock(mutex_);
    return Distance(time);
}

int64_t CTimeBase::MicrosecondsUntil(int64_t time) const {
    Lock lock(mutex_);
    return Delay(time);
}

int64_t CTimeBase::GetGeneration() const {
    Lock lock(mutex_);
    return generation_;
}

void CTimeBase::NewGeneration() {
    Lock lock(mutex_);
    ++generation_;
    if (state_ == State::kInvalidated)
        state_ = State::kStopped;  // the step was meant for a picture that is gone
    changed_.notify_all();
}

bool CTimeBase::WaitUntil(int64_t time, int64_t generation, bool allowJump) {
    Lock lock(mutex_);
    // The loop checks everything again after each wake-up, since generation, state and anchors may
    // all have changed.
    while (generation == generation_) {
        if (state_ == State::kStopped) {
            changed_.wait(lock);
            continue;
        }
        if (state_ == State::kInvalidated) {
            // The first waiter to get here uses up the pass; others find the clock stopped and
            // wait on.
            state_ = State::kStopped;
            return true;
        }
        const int64_t delay = Delay(time);
        if (delay <= 0) return true;
        if (allowJump && delay > kMaxDelayWithoutJump) {
            Rebase(time);
            return true;
        }
        // While the clock is held the delay doesn't shrink, so this repeats in steps of at most
        // half a second.
        changed_.wait_for(lock, std::chrono::microseconds(std::min(delay, kMaxDelayWithoutJump)));
    }
    return false;
}

bool CTimeBase::WaitWhileStopped(int64_t generation) {
    Lock lock(mutex_);
    // An invalidated clock ends this wait too, but the pass is left for WaitUntil.
    changed_.wait(lock, [&] { return generation != generation_ || state_ != State::kStopped; });
    return generation == generation_;
}

void CTimeBase::AddSample(SampleRing ring, int64_t time) {
    Lock lock(mutex_);
    std::vector<int64_t>& samples = samples_[ring];
    if (samples.size() == kMaxSamples) samples.erase(samples.begin());
    samples.push_back(time);
}

std::vector<int64_t> CTimeBase::GetSamples(SampleRing ring) const {
    Lock lock(mutex_);
    return samples_[ring];
}

void CTimeBase::ResetSamples() {
    Lock lock(mutex_);
    samples_ = {};
}

}  // namespace av
