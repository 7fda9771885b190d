// Playing, seeking and ending. Whatever empties the pipelines does so on the main thread, with the readers
// suspended, and then says where reading goes on.
#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/core/input/AVStreamSource.h"
#include "Lib/AV/player/AVMoviePlayer.h"
#include "Lib/AV/player/AVPlayer.h"

namespace av {

using namespace std::chrono_literals;

namespace {

/// Most seeks have their picture this soon, and a dragged playhead shows each.
constexpr auto kPatience = 50ms;
/// One that waits for a disk takes longer to rest.
constexpr auto kPatienceWithReader = 20ms;

}  // namespace

void AVMoviePlayer::SetPaused(bool paused) {
    if (paused == isPaused_) return;
    if (paused) {
        isPaused_ = true;
        if (streamSource_ && exportClient_) streamSource_->SetPaused(true);
        player_->PausePresentation();
        if (rate_ < 0) SetRate(1);
        return;
    }
    if (isRestartPending_) SetTime({});
    SetStepMode(false);
    if (isReseekPending_) Reseek();
    isPaused_ = false;
    if (streamSource_ && exportClient_) streamSource_->SetPaused(false);
    if (!IsSeeking() || IsExportMode()) player_->ResumePresentation();
    SettleSetTime();
}

void AVMoviePlayer::SetRate(double rate) {
    if (rate == rate_) return;
    const int64_t time = GetCurrentTime();
    rate_ = rate;
    if (streamSource_ && !isBusy_) return RunSetTime({time, AVMovieSetTimeRequest::kDirect});
    RestartForRate();
    isReseekPending_ = streamSource_ != nullptr;
}

void AVMoviePlayer::RestartForRate() {
    const StAVStreamSourceSuspend suspend(streamSource_.get());
    ReplaceSetTime(nullptr);
    player_->Reset();
    player_->SetDirection(rate_ < 0);
    player_->SetRate(std::abs(rate_));
    if (streamSource_) streamSource_->SetReverse(rate_ < 0);
    OnStreamsChanged();
    stallStart_ = 0;
    isEndOfInput_ = hasVideoEnded_ = hasRunOut_ = false;
    std::lock_guard lock(mutex_);
    recording_ = {};
}

// Seeking

void AVMoviePlayer::SetTime(AVMovieSetTimeRequest request) {
    const std::shared_ptr<AVMovieSetTime> current = GetSetTime();
    if (current && !IsExportMode() && !isBusy_ && !current->IsOlderThan(1s)) {
        nextRequest_ = request;
        currentTime_ = request.time;
        isRestartPending_ = false;
        return;
    }
    const bool isToEnd = constraints_ && request.time >= constraints_->GetEnd(kIndexTime);
    if (isToEnd && streamSource_ && !isBusy_ && (rate_ <= 0 || rate_ > 1)) rate_ = 1;
    RunSetTime(request);
}

void AVMoviePlayer::RunSetTime(AVMovieSetTimeRequest request) {
    isRestartPending_ = false;
    nextRequest_.reset();
    if (isBusy_) return;
    if (!streamSource_) return player_->ResetVBI();

    const StAVWindowSuspendDrawing drawOnce(host_->GetWindow());
    if (isPaused_) request.mode &= ~AVMovieSetTimeRequest::kSnap;
    isReseekPending_ = false;
    currentTime_ = request.time;
    currentMode_ = request.mode & ~AVMovieSetTimeRequest::kSnap;
    if (AVVBIPipeline* vbi = player_->GetVBI()) vbi->SetDecoderOption(4, 0);
    timerCallbacks_.CancelAll();

    const auto setTime =
        std::make_shared<AVMovieSetTime>(request, *player_, *dataSource_, constraints_, rate_ < 0);
    if (IsExportMode()) setTime->ForgoRetry();
    if (!StartSetTime(setTime, setTime->GetPosition())) return PostponeSetTime(request);
    if (IsExportMode()) {
        // Its pictures come only while the clock runs.
        if (!isPaused_) player_->ResumePresentation();
        return;
    }
    // The first one comes while the player's view is still being opened.
    if (HasPresented()) setTime->Wait(kPatience);
    settling_.Start(0.01, true);
    SettleSetTime();
}

/// False when the reader doesn't rest yet.
bool AVMoviePlayer::StartSetTime(const std::shared_ptr<AVMovieSetTime>& setTime, int64_t position) {
    player_->PausePresentation();
    const StAVStreamSourceSuspend suspend(
        streamSource_.get(), IsExportMode() ? AVMovieReader::kEndlessPatience : kPatienceWithReader);
    if (!suspend.IsSuspended()) return false;
    RestartForRate();
    player_->SetHubReferenceTime(std::nullopt);
    streamSource_->Seek(position);
    streamSource_->SetPaused(exportClient_ && isPaused_);
    streamSource_->SetReadLimit(setTime->GetReadLimit());
    setTime->Begin();
    ReplaceSetTime(setTime);
    const AVSynchronizer& synchronizer = player_->GetSynchronizer();
    if (!player_->GetVideo() || (synchronizer.HasAudio() && !synchronizer.HasVideo()))
        setTime->FinishWithoutFrame();
    return true;
}

void AVMoviePlayer::PostponeSetTime(const AVMovieSetTimeRequest& request) {
    ReplaceSetTime(nullptr);
    nextRequest_ = request;
    settling_.Start(0.05, true);
}

/// Play goes on once the seek has its picture.
void AVMoviePlayer::SettleSetTime() {
    if (const std::shared_ptr<AVMovieSetTime> setTime = GetSetTime()) {
        if (const std::optional<int64_t> earlier = setTime->TakeRetry()) {
            if (!StartSetTime(setTime, *earlier)) PostponeSetTime({currentTime_, currentMode_});
            return;
        }
        if (!setTime->IsFinished() && (IsExportMode() || !setTime->IsOlderThan(20s))) return;
        // The only sequence header may stand at the start. Once it was read, it is kept.
        if (constraints_ && !IsExportMode() && !HasPresented() && !std::exchange(hasReadStart_, true)) {
            if (!StartSetTime(setTime, constraints_->GetStart(kIndexPosition)))
                PostponeSetTime({currentTime_, currentMode_});
            return;
        }
        resultTime_ = setTime->GetResultTime();
        ReplaceSetTime(nullptr);
        streamSource_->SetReadLimit(std::nullopt);
        if (!isPaused_ && !nextRequest_) player_->ResumePresentation();
    }
    settling_.Stop();
    if (nextRequest_) SetTime(*nextRequest_);
}

bool AVMoviePlayer::HasPresented() const {
    std::lock_guard lock(mutex_);
    return presentedCount_ > 0;
}

std::shared_ptr<AVMovieSetTime> AVMoviePlayer::GetSetTime() const {
    std::lock_guard lock(mutex_);
    return setTime_;
}

void AVMoviePlayer::ReplaceSetTime(std::shared_ptr<AVMovieSetTime> setTime) {
    std::unique_lock lock(mutex_);
    setTime_.swap(setTime);
    lock.unlock();
    if (setTime) setTime->FinishWithoutFrame();
}

void AVMoviePlayer::ReleaseSetTime() {
    if (const auto setTime = GetSetTime()) setTime->FinishWithoutFrame();
}

void AVMoviePlayer::CheckStall() {
    if (player_->HasNoVideoInput()) clients_.Notify(kClientOfStalls, kEventStalled);
    // Behind the end of the stream the pictures that are left come without any more data.
    if (player_->HasInputEnded() && player_->GetSynchronizer().HasVideo()) return;
    const int64_t now = AVMicroseconds();
    if (stallStart_ == 0) stallStart_ = now;
    if (now - stallStart_ > 1'000'000) ReleaseSetTime();
}

AVSeekRole AVMoviePlayer::FindSeekRole(const AVFrameVideo& frame) {
    const auto setTime = GetSetTime();
    return setTime && !IsExportMode() ? setTime->FindRole(frame) : AVSeekRole::None;
}

bool AVMoviePlayer::OnVideoFrameDecoded(AVFrameVideo& frame, bool hasStarted) {
    const auto setTime = GetSetTime();
    return setTime ? setTime->CheckFrame(frame, hasStarted) : hasStarted;
}

void AVMoviePlayer::OnVideoFramePresented(const AVFrameVideo& frame) {
    timerCallbacks_.FireUpTo(frame.GetCTS());
    {
        std::lock_guard lock(mutex_);
        ++presentedCount_;
        presented_.notify_all();
    }
    const auto setTime = GetSetTime();
    if (setTime && frame.GetDecodeIndex() == player_->GetVideo()->GetDecodeGeneration())
        setTime->OnFrameShown(frame);
}

// Stepping

bool AVMoviePlayer::StepFrame(int32_t direction) {
    SetPaused(true);
    SetStepMode(true);
    SettleSetTime();
    AVVideoPipeline* video = player_->GetVideo();
    if (direction != 1 || !video) return false;

    std::unique_lock lock(mutex_);
    const int64_t count = presentedCount_;
    lock.unlock();
    video->WaitForPicture();
    lock.lock();
    presented_.wait_for(lock, 200ms, [&] { return presentedCount_ != count; });
    return true;
}

void AVMoviePlayer::SetStepMode(bool on) {
    if (isStepping_.exchange(on) == on) return;
    player_->SetStepMode(on);
    Reseek();
}

// The end

void AVMoviePlayer::OnVideoEnded() {
    if (!streamSource_ || !player_->HasInputEnded()) return;
    hasVideoEnded_ = true;
    ReleaseSetTime();
}

void AVMoviePlayer::CheckEndOfMovie() {
    const bool isVideoOver = hasVideoEnded_ || !player_->GetSynchronizer().HasVideo();
    const bool isOver = !isPaused_ && !IsSeeking() && isEndOfInput_ && (rate_ < 0 || IsAtEndOfData()) &&
                        isVideoOver && player_->GetAudio().GetFirstQueuedTime() <= 0;
    // One more tick for the last picture to be seen and for the samples in the device to be heard.
    if (!std::exchange(hasRunOut_, isOver) || !isOver) return;
    SetPaused(true);
    isRestartPending_ = true;
}

bool AVMoviePlayer::IsAtEnd() {
    return flags_ & kPlayerDetectsEnd && rate_ > 0 && GetCurrentTime() >= GetEndTime();
}

bool AVMoviePlayer::IsAtEndOfData() const {
    return streamSource_ && streamSource_->IsAtEnd();
}

// Times

int64_t AVMoviePlayer::GetStartTime() const {
    return constraints_ ? constraints_->GetStart(kIndexTime) : 0;
}

int64_t AVMoviePlayer::GetEndTime() {
    if (!constraints_) return INT64_MAX;
    const AVMovieIndexEntry last = constraints_->Lookup(INT64_MAX, kIndexTime).entry;
    if (!constraints_->IsGrowing() || !isPaused_) return last.time;

    // Paused near the end of a growing movie, the end stays two entries back.
    const int64_t current = GetCurrentTime();
    if (IsTransferLive()) return current;
    AVMovieIndexEntry entry = last;
    for (int i = 0; i < 2; ++i) {
        if (entry.position <= 0) return last.time;
        entry = constraints_->Lookup(entry.position - 1, kIndexPosition).entry;
    }
    return current >= entry.time ? entry.time : last.time;
}

int64_t AVMoviePlayer::GetCurrentTime() {
    const auto setTime = GetSetTime();
    const bool isSought = nextRequest_ || (setTime && !setTime->IsFinished());
    const int64_t presented = isSought ? -1 : player_->GetPresentedTime();
    if (presented != -1) currentTime_ = presented;
    const bool isOver = hasVideoEnded_ && player_->GetAudio().GetFirstQueuedTime() <= 0;
    if (isOver && rate_ > 0 && constraints_ && !isPaused_) currentTime_ = constraints_->GetEnd(kIndexTime);
    if (constraints_ && !IsTransferLive())
        currentTime_ = std::min(currentTime_, constraints_->GetEnd(kIndexTime));
    return currentTime_ = std::max(currentTime_, GetStartTime());
}

int64_t AVMoviePlayer::GetClockTime() const {
    return player_->GetClock().GetTime();
}

void AVMoviePlayer::AddTimerCallback(int64_t time, std::unique_ptr<AVMoviePlayerClient> callback) {
    timerCallbacks_.Add(time, std::move(callback));
}

}  // namespace av
