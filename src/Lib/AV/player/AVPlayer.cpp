/*
 * Builds the pipelines, starts the thread that runs the synchroniser, and passes on to the parts
 * what concerns the whole player. The hub hands frames to PushFrame, which feeds audio first and
 * video after it. IsReadyToPresent weighs how much of each stream is buffered before the clock may
 * start; CheckUnderrun stops the clock again when that runs short. Video and VBI may be missing,
 * while the methods rely on audio being there. mutex_ guards the stream source, the status text
 * and the aspects.
 */
#include "Lib/AV/player/AVPlayer.h"

#include "Lib/AV/audio/AVAudioLogicPlayer.h"
#include "Lib/AV/core/input/AVStreamSource.h"
#include "Lib/AV/player/AVExportLogics.h"
#include "Lib/AV/player/AVMovieSetTime.h"
#include "Lib/AV/player/pipelines/AVTransferPipelines.h"
#include "Lib/AV/player/pipelines/AVVideoPipelineWithDecoder.h"
#include "core/Errors.h"
#include "core/MediaTime.h"

namespace av {
namespace {

enum DropInhibit : int32_t { kWhileSeeking = 1, kWhileStepping = 2 };

// The player's config_ is const, so the clock and the synchroniser are put in on the way into that
// member. The synchroniser is built on the clock, hence the order.
AVPipelineConfig WithClock(AVPipelineConfig config) {
    config.clock = MakeCounted<CTimeBase>();
    config.synchronizer = MakeCounted<AVSynchronizer>(config.clock);
    return config;
}

}  // namespace

AVPlayer::AVPlayer(AVPipelineConfig config, AVTransferTarget* transferTarget, AVPlayerClientLists& clients,
                   bool isFinished)
    : config_(WithClock(std::move(config))),
      clients_(clients),
      isFinished_(isFinished),
      exports_(config_.exportClient || config_.flags & kPlayerNoPresentation),
      hub_(*this, config_.flags),
      thread_("movie player", config_.threadGroup, [this] { config_.synchronizer->Run(*this); }) {
    try {
        BuildPipelines(transferTarget);
        AttachLogics();
        SetActiveAreaDetection(
            config_.owner->GetPublicInterface().GetPrefsInterface().GetActiveAreaDefault());
        PausePresentation();
        if (config_.exportClient)
            thread_.SetPriority(
                AVPThreadPriority(AVPThreadPriority::kLowest, AVPThreadPriority::kTimeSharing));
        // Not before the pipelines stand, since the loop calls back into them.
        thread_.Start();
    } catch (...) {
        // The destructor doesn't run for an object whose constructor throws, so the threads
        // already started must be ended here.
        TearDown();
        throw;
    }
}

// An audio pipeline that can't be built throws out of here, while a failing Start or video
// pipeline goes to the error interface. AVErrorInterfaceKavel throws in its turn, so with it the
// constructor ends there. Where the report returns, video_ and vbi_ may stay null.
void AVPlayer::BuildPipelines(AVTransferTarget* transferTarget) {
    AVErrorInterface& errors = config_.owner->GetPublicInterface().GetErrorInterface();
    if (transferTarget) {
        audio_ = std::make_unique<AVAudioPipelineWithPCM>(config_, *transferTarget);
    } else {
        audio_ = std::make_unique<AVAudioPipelineWithDecoder>(config_);
    }
    if (const OSStatus status = CatchStatus("audio pipeline", [&] { audio_->Start(); }))
        errors.ReportAudioError(status);
    if (config_.flags & kPlayerNoVideo) return;

    const OSStatus status = CatchStatus("video pipeline", [&] {
        if (transferTarget) {
            video_ = std::make_unique<AVVideoPipelineWithYUV>(config_, *transferTarget);
            vbi_ = std::make_unique<AVVBIPipelineWithQueue>(config_, static_cast<Client&>(*this),
                                                            *transferTarget);
        } else {
            video_ = std::make_unique<AVVideoPipelineWithDecoder>(config_,
                                                                  [this](auto& entry) { OnUserData(entry); });
            vbi_ = std::make_unique<AVVBIPipeline>(config_, static_cast<Client&>(*this));
        }
    });
    if (status) errors.ReportError(status);
}

void AVPlayer::AttachLogics() {
    if (exports_) {
        // The export client may be null: kPlayerNoPresentation alone leads here too.
        audio_->SetLogic(MakeCounted<AVAudioLogicExporter>(config_.exportClient));
        if (video_)
            video_->SetVideoLogic(MakeCounted<AVVideoLogicExporter>(config_.owner, config_.exportClient));
    } else {
        AVMovieConstraints* const constraints = config_.owner->GetPublicInterface().GetConstraints();
        const auto pictures = constraints ? FindPicturesBeforeAudio(*constraints) : std::nullopt;
        audio_->SetLogic(MakeCounted<AVAudioLogicPlayer>(config_.synchronizer,
                                                         pictures ? pictures->lastEntry : INT64_MAX));
        if (video_) video_->SetVideoLogic(MakeCounted<AVVideoLogicPlayer>(config_.owner));
    }
}

// The thread goes first, since its loop uses the pipelines. Each of them may be null after a
// constructor that failed.
void AVPlayer::TearDown() {
    config_.synchronizer->RequestStop();
    thread_.Join();
    if (vbi_) vbi_->Stop();
    if (video_) video_->Stop();
    if (audio_) audio_->Close();
}

void AVPlayer::SetStreamSource(const AVStreamSource* source) {
    std::lock_guard lock(mutex_);
    streamSource_ = source;
}

// Input

void AVPlayer::SetInputBlocked(bool blocked) {
    hub_.SetDiscarding(blocked);
    audio_->SetInputBlocked(blocked);
    if (video_) video_->SetInputBlocked(blocked);
}

void AVPlayer::PushFrame(const TCounted<AVFrame>& frame) {
    if (frame->IsMarker()) hasInputEnded_ = true;
    // Audio takes the frame first because its answer tells whether time has gone back. If so, the
    // video pipeline is reset before it gets the frame, so that old pictures don't mix with new
    // ones.
    const bool hasTimeGoneBack = audio_->PushFrame(frame);
    if (!video_) return;
    if (hasTimeGoneBack) video_->Reset();
    video_->PushFrame(frame);
}

void AVPlayer::PushVBIFrame(const AVFeedPacket& packet) {
    if (vbi_) vbi_->PushVBIFrame(packet);
}

void AVPlayer::OnUserData(const AVUserData::Entry& entry) {
    clients_.Notify(kClientOfUserData, kEventUserData, &entry);
    // User data that the decoder finds goes back into the hub as a packet of its own, with the
    // time of its entry. The array is a temporary and lasts only for this call.
    FeedPacket(
        std::array{AVFeedPacket{.kind = kFeedUserData, .payload = entry.data, .indexTime = entry.time}});
}

// Control

void AVPlayer::ResumePresentation() {
    audio_->ResumePresentation();
    config_.synchronizer->Start();
}

void AVPlayer::PausePresentation() {
    config_.synchronizer->Stop();
    audio_->PausePresentation();
    if (video_) video_->PausePresentation();
}

void AVPlayer::PauseAt(int64_t pts) {
    if (exports_) return;
    config_.synchronizer->SetHold();
    config_.synchronizer->StopClockAt(pts);
}

void AVPlayer::SetPresentationMode(int32_t streamKinds) {
    config_.synchronizer->SetMode(streamKinds);
    hub_.SetAudioMode(streamKinds);
}

void AVPlayer::SetSeeking(bool seeking) {
    audio_->SetSeeking(seeking);
    if (!video_) return;
    video_->SetSeeking(seeking);
    // Pictures decoded without regard for the clock could count as late and be dropped.
    video_->InhibitDropping(kWhileSeeking, seeking);
}

void AVPlayer::SetStepMode(bool on) {
    if (video_) video_->InhibitDropping(kWhileStepping, on);
}

void AVPlayer::Reset() {
    config_.clock->Stop();
    hub_.Reset();
    if (video_) video_->Reset();
    audio_->ResetDecoding();
    config_.synchronizer->Reset();
    ResetVBI();
    // The audio level that earlier underruns had raised falls back.
    underrunCount_ = 0;
    hasInputEnded_ = false;
}

void AVPlayer::ResetVBI() {
    if (vbi_) vbi_->Reset();
    SetStatusText({});
}

void AVPlayer::SetDirection(bool reverse) {
    if (config_.clock->IsReverse() == reverse) return;
    hub_.SetVideoForward(!reverse);
    config_.clock->SetReverse(reverse);
    if (video_) video_->SetDirection(reverse);
}

// Audio keeps its previous rate when the new one is zero or negative; the clock and the video take
// every value.
void AVPlayer::SetRate(double rate) {
    if (video_) video_->SetRate(rate);
    if (rate > 0) audio_->SetRate(rate);
    config_.clock->SetRate(rate);
    hub_.SetSlowEnough(rate <= 4);
}

// Starting the clock

bool AVPlayer::IsReadyToPresent() {
    if (config_.owner->HasTransferTarget() || exports_ || config_.clock->IsReverse()) return true;
    const AVSynchronizer& synchronizer = *config_.synchronizer;
    if (synchronizer.HasAudio() && !audio_->IsOutputConsuming()) return false;

    const int64_t audioStart = audio_->GetFirstQueuedTime();
    if (audioStart > 0 && synchronizer.IsBeforeFirstVideo(audioStart)) return false;  // it is dropped next
    const bool hasAudio =
        !synchronizer.HasAudio() || audio_->GetBufferState(underrunCount_) != kAudioBufferLow;
    AVPlayerStatus status;
    if (video_) video_->GetStatus(status);
    const bool showsPictures = synchronizer.HasVideo() && status.videoPresent;
    // With neither stream there is nothing to wait for but the end of the input.
    if (!showsPictures && !synchronizer.HasAudio()) return HasReadEverything();
    if (hasAudio && (!showsPictures || IsVideoBuffered(audioStart))) return true;

    // One stream is short, but no more of it can come while the other stands in its way.
    if (showsPictures) {
        constexpr int64_t kMaxAudioLag = 3 * kTicksPerSecond;
        const bool isDecoderStopped = video_->IsDisplayFull() || video_->ArePictureBuffersExhausted();
        // Audio takes no more, so the reader can't get past it to bring further pictures. Waiting
        // on would be a deadlock.
        if (audio_->IsInputFull() && (isDecoderStopped || video_->IsInputStarved())) return true;
        // The opposite case: audio is short, but video is the one in the way. A full display and
        // 3.5 s of queued input start the clock without enough audio.
        if (isDecoderStopped && (video_->IsInputFull() || video_->GetQueuedInputDuration() > kMaxAudioLag))
            return true;
        // A running decoder that has input will fill the display by itself.
        if (!isDecoderStopped && !video_->IsInputStarved()) return false;
    }
    return HasReadEverything();
}

/// The decoder has filled its buffers, and the pictures reach 0.2 s beyond the first audio.
bool AVPlayer::IsVideoBuffered(int64_t audioStart) const {
    const int64_t next = video_->GetNextPictureTime();
    const std::optional<bool> packetFlag = video_->PeekInput();
    if (next <= 0 || !packetFlag || !(video_->ArePictureBuffersExhausted() || video_->IsDisplayFull()))
        return false;
    const int64_t queued = video_->GetQueuedDisplayDuration() + video_->GetQueuedInputDuration();
    if (*packetFlag && queued < 2 * kTicksPerSecond) return false;  // such streams come in bursts
    // With audio from 10 s and the next picture at 9.8 s, 0.4 s in the queues is enough, since it
    // reaches 10.2 s; 0.3 s is not. Without an audio time nothing is compared.
    return audioStart <= 0 || next + queued >= audioStart + kTicksPerSecond / 5;
}

// isFinished_ is fixed by the constructor: when it was given as false, this stays false even at
// the end of the source. The same holds while no source is set.
bool AVPlayer::HasReadEverything() const {
    std::lock_guard lock(mutex_);
    return isFinished_ && streamSource_ && streamSource_->IsAtEnd();
}

void AVPlayer::CheckUnderrun() {
    // Counted first, so that IsReadyToPresent already asks for the larger audio buffer. Once
    // everything has been read the clock runs on, as no further input would come to refill the
    // buffers.
    ++underrunCount_;
    if (!HasReadEverything() && !IsReadyToPresent()) config_.clock->Stop();
}

// Queries

int64_t AVPlayer::GetPresentedTime() const {
    const AVVideoDisplay::Times picture = video_ ? video_->GetDisplayTimes() : AVVideoDisplay::Times();
    // Where no other picture follows, only the audio goes on.
    constexpr int64_t kStandstill = kTicksPerSecond / 2;
    // A picture at 10 s and audio at 10.4 s give the picture's time; audio at 10.6 s is beyond the
    // half second and gives its own.
    if (const int64_t heard = audio_->GetLastTime(); picture.cts == -1 || heard > picture.cts + kStandstill)
        return heard;
    return config_.clock->IsRunning() ? audio_->AdjustTime(picture.cts, picture.pts) : picture.cts;
}

void AVPlayer::GetStatus(AVPlayerStatus& status) const {
    if (video_) video_->GetStatus(status);
    audio_->GetStatus(status);
    status.clockRate = config_.clock->GetRate();
}

void AVPlayer::SetStatusText(const TCFString& text) {
    std::unique_lock lock(mutex_);
    if (std::exchange(statusText_, text) == text) return;
    // The mutex isn't recursive: a client that called GetStatusText from the notification would
    // block if it were still held.
    lock.unlock();
    clients_.Notify(kClientOfStatusText, kEventStatusText, &text);
}

TCFString AVPlayer::GetStatusText() const {
    std::lock_guard lock(mutex_);
    return statusText_;
}

// The shape of the picture

AVPlayer::Aspects AVPlayer::GetAspects() const {
    std::lock_guard lock(mutex_);
    return aspects_;
}

void AVPlayer::SetActiveAreaDetection(bool enabled) {
    std::lock_guard lock(mutex_);
    aspects_.detectsActiveArea = enabled;
    ApplyOverscanSettings();
}

void AVPlayer::SetAspectOverride(double aspect) {
    std::lock_guard lock(mutex_);
    aspects_.fixed = aspect;
    ApplyOverscanSettings();
}

void AVPlayer::SetVBIAspect(double aspect) {
    std::lock_guard lock(mutex_);
    // Noted for a repeated aspect too, since ExpireVBIAspect counts from the last signal.
    aspectSignalTime_ = AVMicroseconds();
    if (std::exchange(aspects_.signalled, aspect) != aspect) ApplyOverscanSettings();
}

void AVPlayer::ExpireVBIAspect() {
    std::lock_guard lock(mutex_);
    if (aspects_.signalled == 0 || AVMicroseconds() - aspectSignalTime_ <= 4'000'000) return;
    aspects_.signalled = 0;
    ApplyOverscanSettings();
}

// The caller holds mutex_. A fixed aspect wins over a signalled one, and either over detection:
// 0.75 fixed and 0.5625 signalled give 0.75. With an export client the ratio isn't detected.
void AVPlayer::ApplyOverscanSettings() {
    MDOverscanSettings settings{aspects_.detectsActiveArea, MDOverscanSettings::kOwnRatio, 9. / 16};
    if (const double aspect = aspects_.fixed != 0 ? aspects_.fixed : aspects_.signalled; aspect != 0) {
        settings.ratioMode = MDOverscanSettings::kFixedRatio;
        settings.fixedRatio = aspect;
    } else if (aspects_.detectsActiveArea && !config_.exportClient) {
        settings.ratioMode = MDOverscanSettings::kDetectRatio;
    }
    if (video_) video_->SetOverscanSettings(settings);
}

}  // namespace av
