#include "preview/players/CKavelQTPlayer.h"

#include "core/threads/BackgroundWork.h"
#include "import/FormatNames.h"
#include "movies/TimeScale.h"
#include "movies/TrackKinds.h"
#include "movies/player/FrameTimes.h"

#include <cmath>

namespace {

/// Upwards, so that the start of a frame stays inside it.
int64_t ToTicks(int64_t readerTime) {
    return ConvertTime(readerTime, kReaderTimeScale, kTicksPerSecond, Rounding::kUp);
}

}  // namespace

CKavelQTPlayer::CKavelQTPlayer(KavelAsset& item) : CKavelPlayer(item), movie_(item.CopyMovie()) {
    if (!movie_) return;
    player_ = std::make_unique<MoviePlayer>(
        *movie_, [view = view_](const PlaybackFrame& frame) { view->Show(frame); });
}

/// The player's threads may be in the middle of a frame, or wait for a disk.
CKavelQTPlayer::~CKavelQTPlayer() {
    view_->SetHost(nullptr);
    if (!player_) return;
    player_->SetPaused(true);
    DestroyInBackground(std::move(player_));
}

void CKavelQTPlayer::SetVideoRect(const HIRect& rect) {
    videoRect_ = rect;
    view_->SetFrame(isVisible_ ? rect : HIRect());
}

void CKavelQTPlayer::SetVisible(bool visible) {
    isVisible_ = visible;
    SetVideoRect(videoRect_);
}

void CKavelQTPlayer::SetPaused(bool paused) {
    if (player_) player_->SetPaused(paused);
}

void CKavelQTPlayer::Seek(int64_t time) {
    if (player_) player_->SetTime(time * kReaderTimePerTick);
}

int64_t CKavelQTPlayer::GetDuration() const {
    return ConvertTime(movie_->GetDuration(), movie_->GetTimeScale(), kTicksPerSecond, Rounding::kDown);
}

/// By the sample table; without one by the frame on show, and counting from that at the movie's frame rate.
int64_t CKavelQTPlayer::SnapToFrame(int64_t time) {
    if (!player_ || time >= GetDuration()) return time;
    const int64_t readerTime = time * kReaderTimePerTick;
    if (const Track* const track = movie_->FindTrack(uint32_t(item_.GetMovieInfo().video.streamID)))
        for (const Track* turn : FindTurns(*movie_, *track))
            if (const std::optional<int64_t> start = FindFrameStart(*turn, readerTime))
                return ToTicks(*start);

    const auto [start, end] = player_->WaitForFrame({}).value_or(MoviePlayer::Span{0, 0});
    if (time >= ToTicks(start) && time < ToTicks(end)) return ToTicks(start);
    if (time == ToTicks(end)) return time;
    const double rate = item_.GetMovieInfo().video.frameRate;
    if (rate <= 0) return time;
    const double frames = std::floor(double(readerTime - start) * rate / kReaderTimeScale);
    return std::max<int64_t>(ToTicks(start + std::llround(frames * kReaderTimeScale / rate)), 0);
}

std::optional<int64_t> CKavelQTPlayer::GetStepTime(bool forward) {
    if (!player_) return std::nullopt;
    constexpr auto kPatience = std::chrono::milliseconds(50);
    const std::optional<MoviePlayer::Span> shown = player_->WaitForFrame(kPatience);
    const int64_t current = GetTimes().current, start = SnapToFrame(current);
    if (!forward) return start > 0 ? std::optional(SnapToFrame(start - 1)) : std::nullopt;
    if (current >= GetDuration()) return std::nullopt;
    const int64_t next = shown ? ToTicks(shown->end) : SnapToFrame(start + GetFrameDuration() * 5 / 4);
    return next > current ? std::min(next, GetDuration()) : shown ? GetDuration() : current;
}

PlayerTimes CKavelQTPlayer::GetTimes() {
    if (!player_) return {};
    const int64_t time = std::min(ToTicks(player_->GetTime()), GetDuration());
    return {.current = time,
            .clock = time,
            .end = GetDuration(),
            .scale = kTicksPerSecond,
            .frameDuration = GetFrameDuration()};
}

/// Many containers don't tell the shape of the pictures, but only their codec.
PlayerStreamInfo CKavelQTPlayer::GetStreamInfo() {
    if (!player_) return {};
    PlayerStreamInfo info = GetItemStreamInfo();
    if (const double ratio = view_->GetRatio(); ratio > 0) info.ratio = ratio;
    return info;
}

void CKavelQTPlayer::SetVolume(double volume) {
    volume_ = std::clamp(volume, 0.0, 1.0);
    SetMuted(isMuted_ && volume_ == 0);
}

void CKavelQTPlayer::SetMuted(bool muted) {
    isMuted_ = muted;
    if (player_) player_->SetGain(muted ? 0 : float(volume_));
}

void CKavelQTPlayer::TakeTrackChoice() {
    if (player_) player_->SetMovie(*item_.CopyMovie());
}

TCFString CKavelQTPlayer::GetAudioFormatName(int32_t index) const {
    return CopyAudioFormatName(item_.GetMovieInfo().audio[size_t(index)].codec);
}
