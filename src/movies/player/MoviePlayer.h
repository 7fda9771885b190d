// Plays a movie: frames to whoever shows them, audio to the desktop's output, which is also the clock.
#pragma once

#include "movies/player/PlaybackReader.h"
#include "platform/sound/PulledAudioOutput.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

/// Three threads work for it: one reads and decodes a little ahead, one hands the frames over when they are
/// due, and the audio output's takes the samples. No call waits for any of them, unless it says so. Times are
/// in the reader's time scale.
class MoviePlayer {
public:
    /// Shows the frame; called on a thread of the player.
    using Display = std::function<void(const PlaybackFrame&)>;

    struct Span {
        int64_t start, end;
    };

    /// Paused at time 0. It keeps a copy of the movie and plays its enabled tracks. No frame is shown before
    /// the first seek or play: who opens a movie in its middle doesn't want to see its start.
    MoviePlayer(const Movie& movie, Display display);
    ~MoviePlayer();

    /// The same movie with other tracks enabled; playing goes on where it is.
    void SetMovie(const Movie& movie);

    /// It pauses by itself at the end, and when the source can't be read.
    void SetPaused(bool paused);
    bool IsPaused() const;
    /// Goes to the frame that is shown at this time. Of several seeks that wait only the last is made.
    void SetTime(int64_t time);
    /// While playing what is heard now; else the last seek's time, or where it was paused.
    int64_t GetTime() const;
    /// The frame on show, once the last seek has reached it; waits that long for it.
    std::optional<Span> WaitForFrame(std::chrono::milliseconds patience) const;
    /// Why the movie can't be read, or has stopped long before its end; else 0. The next seek tries again.
    OSStatus GetStatus() const;

    void SetGain(float gain) { audio_.SetVolume(gain); }

private:
    using Lock = std::unique_lock<std::mutex>;

    // The reading thread.
    void Read();
    void StartSeek(Lock& lock);
    bool NeedsMore() const;
    void Take(PlaybackReader::Batch batch);
    // The displaying thread.
    void Present();
    void DropFirstFrame(Lock& lock);
    void ShowFirstFrame(Lock& lock);
    // The audio output's thread.
    size_t Render(std::span<float> samples, int64_t heardAt);

    int64_t GetPosition() const;
    int64_t GetPauseTime(int64_t position) const;
    bool IsSoughtFrameRead() const;
    void StandAt(int64_t time);

    const Display display_;
    mutable std::mutex mutex_;  // guards all below but the threads and the output
    mutable std::condition_variable changed_;

    // What is wanted.
    std::shared_ptr<const Movie> movie_;
    bool reopens_ = true;
    std::optional<int64_t> seek_ = 0;
    bool hasBegun_ = false, isPaused_ = true, isClosing_ = false;

    // What was read.
    std::shared_ptr<PlaybackReader> reader_;
    OSStatus status_ = noErr;
    std::deque<PlaybackFrame> frames_;
    std::deque<float> samples_;
    int64_t firstSample_ = 0;  // the number of the first of them, counted from time 0
    int64_t readTime_ = 0;
    bool isVideoRead_ = false, isAllRead_ = false, breaksOff_ = false;

    // What is seen and heard.
    std::optional<Span> shown_;
    bool isSeeking_ = false;  // the frame at the position is still to be shown
    int64_t position_ = 0;    // while the clock stands, and its least value while it runs
    int64_t nextSample_ = 0;
    std::optional<int64_t> clockOffset_;  // host time less movie time, in microseconds; none while it stands

    platform::PulledAudioOutput audio_;
    std::thread readingThread_, displayingThread_;
};
