// Decides when a player's clock runs and where it stands. The first picture places it; from then on the audio
// that is being heard does.
#pragma once

#include "Lib/AV/core/clock/CTimeBase.h"

#include <optional>

namespace av {

/// Bits for the kinds of streams that a movie has or a reader serves.
enum AVStreamKinds : int32_t {
    kKindVideo = 2,
    kKindAudio = 4,
    kKindVBI = 8,
    kKindSubtitles = 0x10,
    kAllKinds = -1
};

/// The running movie, as the synchroniser's loop sees it. Called without the synchroniser's lock.
class AVSynchronizerOwner {
public:
    virtual ~AVSynchronizerOwner() = default;
    /// Drops the audio that lies before the first picture.
    virtual void DropEarlyFrames() = 0;
    virtual bool IsReadyToPresent() = 0;
    virtual void ClearUnderrun() = 0;
    /// The audio output ran short: stops the clock unless enough is buffered.
    virtual void CheckUnderrun() = 0;
};

/// Any thread. Its lock comes before the clock's.
class AVSynchronizer : public CCountedObject {
public:
    explicit AVSynchronizer(TCounted<CTimeBase> clock) : clock_(std::move(clock)) {}

    /// The body of the player's thread, until RequestStop: starts the clock whenever presentation is asked
    /// for and the owner is ready.
    void Run(AVSynchronizerOwner& owner);
    void RequestStop();

    // For the player
    void SetMode(int32_t kinds);
    bool HasVideo() const { return mode_ & kKindVideo; }
    bool HasAudio() const { return mode_ & kKindAudio; }
    void Start();
    void Stop();
    bool IsStopped() const;
    /// Forgets all times; the clock stands at 0.
    void Reset();
    void StopClockAt(int64_t time);
    /// Neither pictures nor audio move the clock until Start or Reset.
    void SetHold();
    void SetAudioOffset(int64_t offset);  // between -8 s and +1 s
    int64_t GetAudioOffset() const { return audioOffset_; }

    /// What the pipelines have got since the last reset.
    struct Buffered {
        int32_t kinds = 0;
        int64_t duration = 0;
        int64_t since = 0;  // AVMicroseconds
    };
    void AddBufferedTime(AVStreamKinds kind, int64_t duration);
    Buffered GetBuffered() const;

    // For the video side
    /// True for the first picture after a reset. The second waits up to a second for audio that is missing.
    /// A picture of another generation than the clock's has been overtaken by a reset, and places nothing.
    bool NoteVideoTime(int64_t time, std::optional<int64_t> clockGeneration = {});
    /// Moves a clock that is over 30 ms off, unless audio drives it.
    bool ResyncToVideo(int64_t time);
    bool HasAudioTime() const;
    bool HasStarted() const;

    // For the audio side
    /// The time that is being heard. It moves a clock that is off by the tolerance or more, once the output
    /// is awake; the answer is the time with the audio offset.
    int64_t NoteAudioTime(int64_t time, int64_t tolerance = 0);
    /// Returns at once while the clock runs.
    void WaitForClock(std::chrono::milliseconds patience);
    /// Nobody knows yet when the first samples are heard: a clock that runs stands meanwhile, and the
    /// pictures of a movie with audio wait.
    void NoteWakingOutput(bool isWaking);
    void SetVideoResyncDisabled(bool disabled) { isVideoResyncDisabled_ = disabled; }
    /// While the clock stands. Played, such audio would hold the pictures back.
    bool IsBeforeFirstVideo(int64_t time) const;
    /// Audio of this time would make the clock leap over pictures that are about to be shown.
    bool WouldSkipPictures(int64_t time) const;
    /// The clock has reached the time, or it runs and the time is forced or over a second away.
    bool IsDue(int64_t time, bool force) const;
    /// The output ran short. Takes no lock.
    void RequestWake() { isWakeRequested_ = true; }
    static bool IsWithinTolerance(int64_t microseconds, bool wide) {
        return microseconds <= (wide ? 70'000 : 40'000);
    }

private:
    using Lock = std::unique_lock<std::mutex>;

    void Poll(AVSynchronizerOwner& owner);

    const TCounted<CTimeBase> clock_;
    std::atomic<int32_t> mode_ = 0;
    std::atomic<int64_t> audioOffset_ = 0;
    std::atomic<bool> isWakeRequested_ = false, isVideoResyncDisabled_ = true;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    bool isStarted_ = false, isStopRequested_ = false, isOutputWaking_ = false;
    int64_t resetCount_ = 0;
    struct Times {
        bool isHeld = false;
        bool hasVideoTime = false, hasAudioTime = false;
        bool audioDrivesClock = false;
        bool hasWaitedForAudio = false;
        int64_t firstVideoTime = 0, nextVideoTime = 0;
    } times_;
    Buffered buffered_;
};

}  // namespace av
