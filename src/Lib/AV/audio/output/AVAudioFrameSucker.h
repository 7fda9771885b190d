// Stands in for the hardware: takes each frame when the clock reaches it, so that the queue keeps moving.
#pragma once

#include "Lib/AV/audio/output/AVAudioProvider.h"
#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/threads/AVThread.h"

namespace av {

/// By how many ticks the clock may differ from audio whose time is only known roughly.
constexpr int64_t kRoughAudioTolerance = 2700;

/// Runs for as long as it lives; meanwhile the video may correct the clock.
class AVAudioFrameSucker {
public:
    /// Without a synchroniser every frame is taken at once.
    AVAudioFrameSucker(AVAudioProvider& provider, TCounted<AVSynchronizer> synchronizer,
                       AVThreadGroup* group);
    ~AVAudioFrameSucker();

    bool HasRun() const { return hasRun_; }

private:
    void Run();
    void ConsumeDueFrames();

    AVAudioProvider& provider_;
    const TCounted<AVSynchronizer> synchronizer_;
    TCounted<AVFrameAudio> frame_;
    std::atomic<bool> hasRun_ = false;
    std::mutex mutex_;
    std::condition_variable stopped_;
    std::atomic<bool> isStopped_ = false;
    AVThread thread_;
};

}  // namespace av
