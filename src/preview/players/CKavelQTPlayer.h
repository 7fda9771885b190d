// The preview's player for movies: MP4, QuickTime, Matroska, AVI and all else that has tracks.
#pragma once

#include "core/text/TCFString.h"
#include "movies/player/MoviePlayer.h"
#include "preview/players/CKavelPlayer.h"
#include "preview/players/MovieView.h"

/// It draws the subtitles itself. When the item gives no movie it stays paused and shows nothing.
class CKavelQTPlayer : public CKavelPlayer {
public:
    explicit CKavelQTPlayer(KavelAsset& item);
    ~CKavelQTPlayer() override;

    void SetPort(const CHIView& view) override { view_->SetHost(view.Get()); }
    void SetVideoRect(const HIRect& rect) override;
    void SetVisible(bool visible) override;

    bool IsPaused() override { return !player_ || player_->IsPaused(); }
    void SetPaused(bool paused) override;
    std::optional<int64_t> GetStepTime(bool forward) override;
    int64_t SnapToFrame(int64_t time) override;
    void Seek(int64_t time) override;
    PlayerTimes GetTimes() override;
    PlayerStreamInfo GetStreamInfo() override;
    OSStatus GetStatus() override { return player_ ? player_->GetStatus() : noErr; }

    void SetVolume(double volume) override;
    double GetVolume() override { return volume_; }
    bool IsMuted() override { return isMuted_; }
    void SetMuted(bool muted) override;

private:
    void AudioTrackChanged() override { TakeTrackChoice(); }
    void SubtitleChanged() override { TakeTrackChoice(); }
    TCFString GetAudioFormatName(int32_t index) const override;
    void TakeTrackChoice();
    int64_t GetDuration() const;

    const std::unique_ptr<Movie> movie_;
    HIRect videoRect_;
    bool isVisible_ = false;
    double volume_ = 1;
    bool isMuted_ = false;
    const std::shared_ptr<MovieView> view_ = std::make_shared<MovieView>();
    std::unique_ptr<MoviePlayer> player_;
};
