// One seek: where to read, and which picture ends it.
#pragma once

#include "Lib/AV/core/frames/AVFrameVideo.h"
#include "Lib/AV/core/input/AVMovieMetaData.h"
#include "core/LBroadcaster.h"

#include <chrono>
#include <condition_variable>

namespace av {

class AVMovieDataSource;
class AVPlayer;

struct AVMovieSetTimeRequest {
    enum Mode : int32_t {
        kSnap = 1,    // while playing: start with the key picture before the time
        kDirect = 2,  // read from the index entry of the time, not from that of its whole second
    };
    int64_t time = 0;
    int32_t mode = 0;
};

/// An index has several entries at the end of the data where audio goes on behind the last picture.
struct AVLastPictures {
    int64_t lastEntry;  // the time from which they are read
    int64_t end;
};
std::optional<AVLastPictures> FindPicturesBeforeAudio(AVMovieConstraints& constraints);

/// From its construction until it finishes, the player is seeking: pictures are decoded without regard for
/// the clock, and those before the target are passed over. The first that is shown stays, with the clock at
/// its time. Where audio goes on behind the last picture, that one is held for the target's audio.
class AVMovieSetTime : private LListener {
public:
    AVMovieSetTime(const AVMovieSetTimeRequest& request, AVPlayer& player, AVMovieDataSource& dataSource,
                   AVMovieConstraints* constraints, bool isReverse);
    ~AVMovieSetTime() override;

    int64_t GetPosition() const { return position_; }
    /// The index time beyond which the picture can't come any more.
    std::optional<int64_t> GetReadLimit() const { return readLimit_; }

    /// When the pipelines are empty, before reading goes on.
    void Begin();
    /// For the picture, or for a wish to retry, but no longer than until it is that old.
    void Wait(std::chrono::milliseconds age);
    /// An earlier position when the target can't be decoded from this one. That happens once, and Begin
    /// follows.
    std::optional<int64_t> TakeRetry();
    /// Before Begin, for those who won't wait.
    void ForgoRetry() { mayRetry_ = false; }
    bool IsFinished() const;
    bool IsOlderThan(std::chrono::seconds age) const {
        return std::chrono::steady_clock::now() - start_ > age;
    }
    /// The CTS of the last picture that was passed over; -1 none.
    int64_t GetResultTime() const;

    // From the player's threads
    AVSeekRole FindRole(const AVFrameVideo& frame);  // before it is decoded
    bool CheckFrame(AVFrameVideo& frame, bool hasStarted);
    void OnFrameShown(const AVFrameVideo& frame);
    void FinishWithoutFrame();

private:
    using Lock = std::unique_lock<std::mutex>;

    AVVideoSettings GetVideoSettings() const;
    bool IsWoven(const AVFrameVideo& frame) const;
    void Plan(const AVMovieSetTimeRequest& request, int64_t dataEnd);
    bool IsDue(const AVFrameVideo& frame) const;
    void Finish();
    void HandleMessage(int32_t message, void* parameter) override;

    AVPlayer& player_;
    AVMovieConstraints* const constraints_;
    const bool isReverse_;
    const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    int64_t position_ = 0;
    std::optional<int64_t> threshold_;  // none: any picture will do
    std::optional<int64_t> endOfLastPicture_, timeBehindPictures_, readLimit_;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    int64_t lastTimeBefore_ = -1;
    bool mayRetry_ = false, wantsRetry_ = false, hasAccepted_ = false, isFinished_ = true;
};

}  // namespace av
