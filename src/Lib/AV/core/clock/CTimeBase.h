// The presentation clock of one player: stream time (PTS) in ticks of 90 kHz, at a rate and in a direction.
#pragma once

#include "Lib/AV/runtime/CCountedObject.h"

#include <array>
#include <condition_variable>
#include <mutex>
#include <vector>

namespace av {

/// Any thread. The synchroniser starts and places it; presenters read it and wait on it.
class CTimeBase : public CCountedObject {
public:
    void Start();
    void Stop();
    bool IsRunning() const;
    /// Lets one WaitUntil through, whatever its time; the clock stands afterwards.
    void Invalidate();

    int64_t GetTime() const;
    void SetTime(int64_t time);
    /// Its time stands, even while it runs.
    void SetHeld(bool isHeld);
    double GetRate() const;
    void SetRate(double rate);
    bool IsReverse() const;
    void SetReverse(bool reverse);

    // Positive while the time is still to come, in either direction.
    int64_t TicksUntil(int64_t time) const;
    int64_t MicrosecondsUntil(int64_t time) const;
    bool HasPassed(int64_t time) const { return TicksUntil(time) < 0; }

    int64_t GetGeneration() const;
    /// Every wait of an older generation answers false.
    void NewGeneration();
    /// True when the time is due. With allowJump the clock leaps to a time that is over half a second away.
    bool WaitUntil(int64_t time, int64_t generation, bool allowJump = false);
    bool WaitWhileStopped(int64_t generation);

    enum SampleRing { kVideoSamples, kVBISamples };
    /// A presenter notes the time of a frame that it has got, plus kSampleLead. The last five are kept.
    static constexpr int64_t kSampleLead = 36'000;
    void AddSample(SampleRing ring, int64_t time);
    std::vector<int64_t> GetSamples(SampleRing ring) const;  // oldest first
    void ResetSamples();

private:
    enum class State { kStopped, kRunning, kInvalidated };
    using Lock = std::unique_lock<std::mutex>;

    int64_t Now() const;
    int64_t Distance(int64_t time) const { return isReverse_ ? Now() - time : time - Now(); }
    int64_t Delay(int64_t time) const;
    void Rebase(int64_t time);

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    State state_ = State::kStopped;
    bool isReverse_ = false, isHeld_ = false;
    double rate_ = 1;
    int64_t hostStart_ = 0, timeAtStart_ = 0, generation_ = 0;
    std::array<std::vector<int64_t>, 2> samples_;
};

}  // namespace av
