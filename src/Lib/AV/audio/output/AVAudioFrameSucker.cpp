#include "Lib/AV/audio/output/AVAudioFrameSucker.h"

#include "core/Errors.h"

namespace av {
namespace {

constexpr std::chrono::milliseconds kInterval(5);
// A paused movie has no frames for anybody. When it plays on, this is less than its clock may be off.
constexpr std::chrono::milliseconds kPausedInterval(25);

}  // namespace

AVAudioFrameSucker::AVAudioFrameSucker(AVAudioProvider& provider, TCounted<AVSynchronizer> synchronizer,
                                       AVThreadGroup* group)
    : provider_(provider),
      synchronizer_(std::move(synchronizer)),
      thread_("digital audio frame dummy callback", group, [this] { Run(); }) {
    thread_.Start();
}

AVAudioFrameSucker::~AVAudioFrameSucker() {
    const std::lock_guard lock(mutex_);
    isStopped_ = true;
    stopped_.notify_one();
}

void AVAudioFrameSucker::Run() {
    if (synchronizer_) synchronizer_->SetVideoResyncDisabled(false);
    while (!isStopped_) {
        CatchAndReport("audio without a device", [this] { ConsumeDueFrames(); });
        hasRun_ = true;
        const bool isPaused = synchronizer_ && synchronizer_->IsStopped();
        std::unique_lock lock(mutex_);
        stopped_.wait_for(lock, isPaused ? kPausedInterval : kInterval, [this] { return bool(isStopped_); });
    }
    if (synchronizer_) synchronizer_->SetVideoResyncDisabled(true);
}

void AVAudioFrameSucker::ConsumeDueFrames() {
    for (; !isStopped_ && (frame_ || (frame_ = provider_.PullFrame())); frame_ = nullptr) {
        if (!synchronizer_) continue;
        const int64_t pts = frame_->GetPTS();
        if (!synchronizer_->IsDue(pts, provider_.HasFrameBefore(pts))) return;
        synchronizer_->NoteAudioTime(pts, kRoughAudioTolerance);
    }
}

}  // namespace av
