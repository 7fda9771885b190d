// Shows subtitles over the video: parses each unit when the player reaches its time, and takes the subtitle
// away when its duration is over.
//
//     auto subtitles = std::make_unique<KavelSubtitlesOverlay>(window, clock);
//     subtitles->SetVideoSize(720, 576);
//     subtitles->SetEnabled(true);
//     vbi.SetSubtitleClient(subtitles.get());
#pragma once

#include "Lib/AV/captions/overlay/AVOverlayClock.h"
#include "Lib/AV/captions/subtitles/AVVBISubtitleClient.h"
#include "platform/base/MainLoop.h"

#include <array>
#include <deque>

namespace av {

class AVVBISubtitleParser;
class AVWindow;
class KavelSubtitlesOverlayView;

/// Main thread.
class KavelSubtitlesOverlay : public AVVBISubtitleClient {
public:
    KavelSubtitlesOverlay(const std::shared_ptr<AVWindow>& window, AVOverlayClock clock);
    ~KavelSubtitlesOverlay() override;

    void OnSubtitleUnit(SubtitleUnit unit) override;
    /// As coded; DVD sub-pictures don't tell it.
    void SetVideoSize(int width, int height) { videoWidth_ = width, videoHeight_ = height; }
    /// A DVD title's colors, as 0x00RRGGBB. Without them they are guessed.
    void SetPalette(std::span<const uint32_t> colors);
    /// Of ARIB captions, as the program map names it.
    void SetCaptionComponent(int32_t dataComponent) { captionComponent_ = dataComponent; }
    /// Forgets what is shown and what waits.
    void Clear();

    /// While enabled it is shown, and asks the clock 25 times a second. Not at first.
    void SetEnabled(bool isEnabled);
    bool IsEnabled() const { return timer_.IsScheduled(); }
    /// Without it units only wait. A change clears.
    void SetProcessing(bool isProcessing);
    bool IsProcessing() const { return isProcessing_; }
    /// Catches up with these times; what takes long is left for the next call.
    void SetTimes(const AVOverlayTimes& times);
    bool IsShowing() const;

private:
    void ParseUnit(const SubtitleUnit& unit, const AVOverlayTimes& times);
    std::unique_ptr<AVVBISubtitleParser> CreateParser(VBIUnit::Type type) const;

    const std::shared_ptr<KavelSubtitlesOverlayView> view_;
    platform::Timer timer_;
    bool isProcessing_ = true;
    int videoWidth_ = 0, videoHeight_ = 0;
    std::array<uint32_t, 16> palette_{};
    int32_t captionComponent_ = 0;
    std::deque<SubtitleUnit> units_;
    uint32_t generation_ = 0;
    VBIUnit::Type type_ = VBIUnit::kNone;  // of the view's parser
    int64_t startTime_ = 0, endTime_ = 0;  // of what it shows, in continuous time
};

}  // namespace av
