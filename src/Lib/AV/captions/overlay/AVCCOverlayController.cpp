/*
 * Caption events arrive as notifications and wait in a queue until the player's clock reaches
 * them. RunQueue applies those that are due to the screen model, and UpdateViews then gives each
 * run of that model a line view. One timer wakes the queue again, and a second one moves the lines
 * while the screen rolls up. A reset empties both queue and screen.
 */
#include "Lib/AV/captions/overlay/AVCCOverlayController.h"

#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/captions/overlay/AVCCSingleLineView.h"
#include "core/MediaTime.h"

#include <utility>

namespace av {
namespace {

constexpr int64_t kIdleTime = 16 * kTicksPerSecond;  // captions that nobody takes away go by themselves
constexpr int64_t kMaxLead = 30 * kTicksPerSecond;   // a later time is damaged, and mustn't hold up the rest
constexpr double kMinWait = 0.01, kMaxWait = 0.1;    // the clock may change its speed meanwhile
constexpr double kRollUpInterval = 1001.0 / 30000;

int32_t gLastReference = 0;

}  // namespace

AVCCOverlayController::AVCCOverlayController(std::shared_ptr<AVWindow> window, AVOverlayClock clock)
    : window_(std::move(window)),
      clock_(std::move(clock)),
      reference_(++gLastReference),
      queueTimer_([this] { RunQueue(); }),
      rollUpTimer_([this] {
          screen_.StepRollUp();
          UpdateViews();
      }),
      observer_(kClosedCaptionNotification, [this](const Notification& notification) {
          if (const auto event = ReadCCEvent(notification)) OnCaptionEvent(*event);
      }) {}

AVCCOverlayController::~AVCCOverlayController() {
    // The window is shared and may outlive the controller, so its view tree must let go of the
    // lines here.
    for (const auto& view : views_) view->RemoveFromSuperview();
}

void AVCCOverlayController::SetChannel(int32_t channel) {
    if (std::exchange(channel_, channel) != channel) Reset();
}

void AVCCOverlayController::OnCaptionEvent(const tClosedCaptionEventData& event) {
    if (event.reference != reference_) return;
    // Tested before the channel, so a reset counts whatever channel it names.
    if (event.kind == event.kReset) return Reset();
    if (event.channel != channel_) return;
    queue_.push_back(event);
    // Only the first event starts the queue. With others already waiting, the timer is set and
    // will reach this one in its turn.
    if (queue_.size() == 1) RunQueue();
}

void AVCCOverlayController::Reset() {
    queue_.clear();
    queueTimer_.Stop();
    screen_ = {};
    UpdateViews();
}

void AVCCOverlayController::RunQueue() {
    const int64_t now = clock_().currentTime;
    // Only the front is tested, so events keep their order of arrival. One that is 31 seconds
    // ahead is applied at once instead of blocking those behind it.
    for (; !queue_.empty() && (queue_.front().time <= now || queue_.front().time > now + kMaxLead);
         queue_.pop_front()) {
        screen_.Apply(queue_.front());
        lastEventTime_ = now;
    }
    if (now > lastEventTime_ + kIdleTime && !screen_.GetRuns().empty()) screen_ = {};
    UpdateViews();

    if (!queue_.empty())
        queueTimer_.Start(
            std::clamp(double(queue_.front().time - now) / kTicksPerSecond, kMinWait, kMaxWait));
    else if (!screen_.GetRuns().empty())
        queueTimer_.Start(kMaxWait);
}

void AVCCOverlayController::UpdateViews() {
    const std::vector<CaptionRun> runs = screen_.GetRuns();
    // Views are added but not removed; spare ones are hidden below and used again.
    while (views_.size() < runs.size()) {
        const auto& view = views_.emplace_back(std::make_shared<AVCCSingleLineView>(window_));
        view->GetSurface()->SetLayer(kOverlayLayer);
        window_->GetRootView()->AddSubview(view);
    }
    for (size_t i = 0; i < views_.size(); ++i) {
        if (i >= runs.size()) {
            views_[i]->Hide();
            continue;
        }
        views_[i]->SetRun(runs[i]);
        views_[i]->Show();
    }
    if (!screen_.IsRollingUp())
        rollUpTimer_.Stop();
    else if (!rollUpTimer_.IsScheduled())
        rollUpTimer_.Start(kRollUpInterval, true);
}

}  // namespace av
