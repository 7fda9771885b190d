// Plays one item in a view, whatever its source. Main thread only.
#pragma once

#include "conversion/items/KavelAsset.h"
#include "core/text/TCFString.h"
#include "platform/ui/Menu.h"
#include "preview/players/PlayerTimes.h"
#include "ui/core/CHIView.h"

/// The commands of the track menus count up from these.
constexpr OSType kCommandFirstAudioTrack = FourCC("Ma01"), kCommandFirstSubtitle = FourCC("Sb01");
constexpr int kMaxTrackCommands = 99;

/// The choice of tracks lives in the item.
class CKavelPlayer {
public:
    /// What lies over the video to show the chosen subtitle.
    enum class OverlayKind { kNone, kCaptions, kSubtitles };

    virtual ~CKavelPlayer() = default;

    /// The view that the video lies in; null takes it out of its window.
    virtual void SetPort(const CHIView& view) = 0;
    /// In that view's coordinates.
    virtual void SetVideoRect(const HIRect& rect) = 0;
    virtual void SetVisible(bool visible) = 0;  // hidden at first
    /// The window may be on another display now.
    virtual void UpdateDisplayList() {}

    virtual bool IsPaused() = 0;
    virtual void SetPaused(bool paused) = 0;
    /// Where one step leads; none at either end.
    virtual std::optional<int64_t> GetStepTime(bool forward) = 0;
    /// The start of the frame that is shown at the time.
    virtual int64_t SnapToFrame(int64_t time) { return time; }
    virtual void Seek(int64_t time) = 0;
    virtual PlayerTimes GetTimes() = 0;
    virtual PlayerStreamInfo GetStreamInfo() = 0;
    /// Why it can't go on reading its source; else 0.
    virtual OSStatus GetStatus() { return noErr; }

    /// Full volume, not muted.
    virtual void ResetAudio() {}
    virtual void SetVolume(double volume) = 0;  // kept within 0 and 1
    virtual double GetVolume() = 0;
    virtual bool IsMuted() = 0;
    virtual void SetMuted(bool muted) = 0;

    void SelectAudioTrack(int32_t index);
    int32_t GetSelectedAudioTrack() const { return item_.GetSelectedAudioTrack(); }
    void SelectSubtitle(int32_t index);  // -1: off
    int32_t GetSelectedSubtitle() const { return item_.GetSelectedSubtitle(); }
    /// None also for a player that draws subtitles with its frames.
    virtual OverlayKind GetOverlayKind() const { return OverlayKind::kNone; }

    // Both append a separator and the tracks, when there are any.
    void BuildAudioMenu(platform::Menu& menu) const;
    void BuildSubtitleMenu(platform::Menu& menu) const;
    void UpdateAudioMenuMarks(platform::Menu& menu) const;
    void UpdateSubtitleMenuMarks(platform::Menu& menu) const;  // its first item is "off"
    std::vector<TCFString> CopyAudioTrackNames() const;
    std::vector<TCFString> CopySubtitleTrackNames() const;  // as the info window names them

protected:
    explicit CKavelPlayer(KavelAsset& item) : item_(item) {}
    virtual void AudioTrackChanged() = 0;
    virtual void SubtitleChanged() = 0;
    /// Empty where the track's name does without.
    virtual TCFString GetAudioFormatName(int32_t index) const = 0;
    // As the item's analysis has found them.
    int32_t GetFrameDuration() const;
    PlayerStreamInfo GetItemStreamInfo() const;

    KavelAsset& item_;
};
