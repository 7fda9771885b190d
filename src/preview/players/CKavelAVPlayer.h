// The preview's player for MPEG program and transport streams, over the AV library.
#pragma once

#include "Lib/AV/captions/overlay/AVOverlayClock.h"
#include "Lib/AV/core/host/AVAudioProcessorSet.h"
#include "core/text/TCFString.h"
#include "preview/players/CKavelPlayer.h"

namespace av {
class AVCCOverlayController;
class AVMovieBigFileDataSource;
class AVMoviePlayer;
class AVWindow;
class KavelSubtitlesOverlay;
}  // namespace av

/// Steps go from access point to access point of the item's index. It lays the chosen captions or subtitles
/// over its video.
class CKavelAVPlayer : public CKavelPlayer {
public:
    /// Over the item's open file. Throws kErrReported after an alert of its own.
    CKavelAVPlayer(KavelAsset& item, std::shared_ptr<CBigFile> file);
    ~CKavelAVPlayer() override;

    void SetPort(const CHIView& view) override;
    void SetVideoRect(const HIRect& rect) override;
    void SetVisible(bool visible) override;
    void UpdateDisplayList() override;

    bool IsPaused() override;
    void SetPaused(bool paused) override;
    std::optional<int64_t> GetStepTime(bool forward) override;
    void Seek(int64_t time) override;
    PlayerTimes GetTimes() override;
    PlayerStreamInfo GetStreamInfo() override;
    OSStatus GetStatus() override;

    void ResetAudio() override;
    void SetVolume(double volume) override;
    double GetVolume() override;
    bool IsMuted() override;
    void SetMuted(bool muted) override;

    OverlayKind GetOverlayKind() const override;
    void SetCaptionChannel(int32_t channel);

private:
    void AudioTrackChanged() override;
    void SubtitleChanged() override;
    TCFString GetAudioFormatName(int32_t index) const override;
    void SelectAudioStream();
    void SelectSubtitleStream();
    void UpdateOverlays();
    void ShowCaptionOverlay();
    void HideCaptionOverlay();
    void ShowSubtitleOverlay();
    void HideSubtitleOverlay();
    av::AVOverlayClock GetOverlayClock();

    const StreamPIDLists streams_;
    av::AVAudioProcessorSet audioProcessors_;
    const std::shared_ptr<av::AVWindow> window_;
    std::unique_ptr<av::AVMoviePlayer> player_;
    const av::AVMovieBigFileDataSource* source_ = nullptr;  // the player's
    std::unique_ptr<av::AVCCOverlayController> captions_;
    std::unique_ptr<av::KavelSubtitlesOverlay> subtitles_;
    HIRect videoRect_;
    bool isVisible_ = false, hasSought_ = false;
    std::optional<int64_t> soughtTime_;  // from a seek until it plays again
};
