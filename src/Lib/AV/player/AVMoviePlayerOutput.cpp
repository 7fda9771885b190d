// How the player's pictures and audio come out.
#include "Lib/AV/audio/output/AVAudioHogClient.h"
#include "Lib/AV/core/input/AVStreamSource.h"
#include "Lib/AV/player/AVMoviePlayer.h"
#include "Lib/AV/player/AVPlayer.h"
#include "core/Errors.h"

namespace av {
namespace {

/// A player without a video pipeline does nothing, and answers the empty value.
template <class Result, class... Parameters, class... Arguments>
Result AskVideo(const AVPlayer& player, Result (AVVideoPipeline::*operation)(Parameters...),
                Arguments&&... arguments) {
    return player.GetVideo() ? (player.GetVideo()->*operation)(arguments...) : Result();
}

}  // namespace

std::optional<AVVideoPictureStatus> AVMoviePlayer::GetStreamInfo(bool withSnapshot) const {
    return AskVideo(*player_, &AVVideoPipeline::GetCurrentPictureStatus, withSnapshot);
}

void AVMoviePlayer::SetPort(platform::View* port) {
    AskVideo(*player_, &AVVideoPipeline::SetPort, port);
}

platform::View* AVMoviePlayer::GetPort() const {
    return AskVideo(*player_, &AVVideoPipeline::GetPort);
}

bool AVMoviePlayer::SetCropRect(const platform::Rect& rect) {
    const bool needsOtherSize = AskVideo(*player_, &AVVideoPipeline::SetCropRect, rect);
    if (needsOtherSize && !player_->GetClock().IsRunning()) Reseek();
    return needsOtherSize;
}

platform::Rect AVMoviePlayer::GetCropRect() const {
    return AskVideo(*player_, &AVVideoPipeline::GetCropRect);
}

void AVMoviePlayer::RedrawCurrentPicture() {
    CatchAndReport("redraw", [this] { AskVideo(*player_, &AVVideoPipeline::RedrawCurrentPicture); });
}

void AVMoviePlayer::SetWindowFlag(bool isFrozen) {
    AskVideo(*player_, &AVVideoPipeline::SetWindowFlag, isFrozen);
}

void AVMoviePlayer::SetDisplayTime(int64_t microseconds) {
    AskVideo(*player_, &AVVideoPipeline::SetDisplayTime, microseconds);
}

void AVMoviePlayer::SetDrawingSuspended(bool suspended) {
    AskVideo(*player_, &AVVideoPipeline::SetDrawingSuspended, suspended);
}

void AVMoviePlayer::ClearOutput() {
    AskVideo(*player_, &AVVideoPipeline::ClearOutput);
}

void AVMoviePlayer::SetDecoderOption(bool controlsPerformance) {
    AskVideo(*player_, &AVVideoPipeline::SetDecoderOption, controlsPerformance);
}

void AVMoviePlayer::SetEmitterOption(AVAspectOverride aspect) {
    AskVideo(*player_, &AVVideoPipeline::SetEmitterOption, aspect);
}

void AVMoviePlayer::SetOutputOption(int32_t) {
    player_->SetStatusText({});
}

AVVideoSettings AVMoviePlayer::GetVideoSettings() const {
    return AskVideo(*player_, &AVVideoPipeline::GetVideoSettings);
}

void AVMoviePlayer::SetVideoSettings(const AVVideoSettings& settings) {
    AskVideo(*player_, &AVVideoPipeline::SetVideoSettings, settings);
}

void AVMoviePlayer::EnableActiveAreaDetection() {
    player_->SetActiveAreaDetection(true);
}

void AVMoviePlayer::DisableActiveAreaDetection() {
    player_->SetActiveAreaDetection(false);
}

bool AVMoviePlayer::IsActiveAreaDetectionEnabled() const {
    return player_->GetAspects().detectsActiveArea;
}

void AVMoviePlayer::SetAspectOverride(double aspect) {
    player_->SetAspectOverride(aspect);
}

double AVMoviePlayer::GetAspectOverride() const {
    return player_->GetAspects().fixed;
}

double AVMoviePlayer::GetSignalledAspect() const {
    return player_->GetAspects().signalled;
}

// Audio

void AVMoviePlayer::SetVolume(double volume) {
    volume_ = volume;
    player_->GetAudio().SetVolume(isMuted_ ? 0 : volume);
}

void AVMoviePlayer::SetMuted(bool muted) {
    isMuted_ = muted;
    SetVolume(volume_);
    player_->GetAudio().SetMuted(muted);
}

int32_t AVMoviePlayer::GetChannelMode() const {
    return player_->GetAudio().GetChannelMode();
}

void AVMoviePlayer::SetChannelMode(int32_t mode) {
    player_->GetAudio().SetChannelMode(mode);
}

int64_t AVMoviePlayer::GetAudioOffset() const {
    return player_->GetSynchronizer().GetAudioOffset();
}

void AVMoviePlayer::SetAudioOffset(int64_t offset) {
    player_->GetSynchronizer().SetAudioOffset(offset);
}

bool AVMoviePlayer::IsPassThrough() const {
    return player_->GetAudio().IsPassThrough();
}

AVAudioDevice AVMoviePlayer::GetAudioDevice() const {
    return player_->GetAudio().GetDevice();
}

void AVMoviePlayer::SetAudioDevice(const AVAudioDevice& device, bool isDigital) {
    const int64_t time = GetCurrentTime();
    {
        const StAVStreamSourceSuspend suspend(streamSource_.get());
        player_->GetAudio().OpenOutput(device, isDigital);
        RevokeUnrequestedAudioHogs();
    }
    if (isPaused_) player_->GetAudio().PausePresentation();
    RunSetTime({time, AVMovieSetTimeRequest::kDirect});  // the queued frames went with the old output
    clients_.Notify(kClientOfAudio, kEventAudioDevice, &device);
}

void AVMoviePlayer::RefreshAudioDevice() {
    isAudioSuppressed_ = IsAudioOutputSuppressed();
    const AVAudioDevice device = player_->GetAudio().ChooseDevice();
    SetAudioDevice(device, device.IsDigitalCapable());
}

}  // namespace av
