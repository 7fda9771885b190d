// Shows closed captions over the video: runs each caption event when the player reaches its time.
//
//     auto captions = std::make_unique<AVCCOverlayController>(window, clock);
//     vbi.SetEventReference(captions->GetReference());
//     captions->SetChannel(kCC3);
//     vbi.SelectCaptionChannel(kCC3);
#pragma once

#include "Lib/AV/captions/eia608/CaptionScreen.h"
#include "Lib/AV/captions/overlay/AVOverlayClock.h"
#include "core/NotificationCenter.h"
#include "platform/base/MainLoop.h"

#include <deque>

namespace av {

class AVCCSingleLineView;
class AVWindow;

/// Main thread.
class AVCCOverlayController {
public:
    AVCCOverlayController(std::shared_ptr<AVWindow> window, AVOverlayClock clock);
    ~AVCCOverlayController();

    /// Only events that carry it are shown.
    int32_t GetReference() const { return reference_; }
    /// kCC1 at first. Another one clears the screen.
    void SetChannel(int32_t channel);
    const CaptionScreen& GetScreen() const { return screen_; }

private:
    void OnCaptionEvent(const tClosedCaptionEventData& event);
    void Reset();
    void RunQueue();
    void UpdateViews();

    const std::shared_ptr<AVWindow> window_;
    const AVOverlayClock clock_;
    const int32_t reference_;
    int32_t channel_ = kCC1;
    std::deque<tClosedCaptionEventData> queue_;
    CaptionScreen screen_;
    int64_t lastEventTime_ = 0;
    std::vector<std::shared_ptr<AVCCSingleLineView>> views_;  // those behind the screen's runs are hidden
    platform::Timer queueTimer_, rollUpTimer_;
    NotificationObserver observer_;
};

}  // namespace av
