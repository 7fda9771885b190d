/*
 * Fades a still image of the view instead of the view itself. FadeView decides whether there is
 * anything to fade, Start puts an invisible image below the view, and FadeTimerProc fills it on
 * the first step after the delay, hides the view and then changes the alpha. Finish removes the
 * image and gives the view its final visibility. snapshot_ is set while a fade waits or runs, and
 * the decisions depend on it.
 */
#include "ui/attachments/HIViewFadeAttachment.h"

#include <utility>

namespace {

constexpr double kStepSeconds = 0.05;

}  // namespace

void HIViewFadeAttachment::FadeView(const CHIView& view, int32_t direction, double seconds, OSType command,
                                    double delay) {
    const CHIView held = view;
    auto* fade = Find<HIViewFadeAttachment>(held, kKey);
    if (!fade) fade = &Attach<HIViewFadeAttachment>(held);
    const OSType replaced = std::exchange(fade->command_, 0);
    // A different command that is still pending goes out now. An equal one is left to the new
    // call, so it is sent once.
    if (command && replaced && command != replaced) held.SendCommand(replaced);

    // One that is turned back while it waits for its delay has shown nothing yet.
    if (fade->snapshot_ && !fade->snapshot_->IsLatentlyVisible() && direction != fade->direction_)
        fade->RemoveSnapshot();
    // While a snapshot exists the view may be hidden for the fade, so the direction is compared
    // instead of its visibility.
    const bool isThere =
        fade->snapshot_ ? direction == fade->direction_ : held.IsLatentlyVisible() == (direction == kFadeIn);
    if (!isThere && held.GetSuperview()) {
        fade->command_ = command;
        return fade->Start(direction, seconds, delay);
    }
    if (!isThere) held.SetVisible(direction == kFadeIn);
    if (command) held.SendCommand(command);
}

void HIViewFadeAttachment::Start(int32_t direction, double seconds, double delay) {
    direction_ = direction;
    start_ = platform::GetCurrentEventTime() + delay;
    duration_ = seconds;
    // A fade that is turned round keeps its snapshot and its running timer; only direction and
    // times change.
    if (snapshot_) return;
    const CHIView view = GetView();
    snapshot_ = platform::ImageView::Create(view.GetFrame());
    snapshot_->SetVisible(false);
    snapshot_->SetClickThrough(true);
    snapshot_->SetAnchors(view->GetAnchors());
    view.GetSuperview().AddSubview(snapshot_);
    snapshot_->PlaceBelow(view.Get());
    timer_.Start(delay);
}

void HIViewFadeAttachment::FadeTimerProc() {
    const CHIView view = GetView();
    timer_.Start(kStepSeconds);
    const double elapsed = platform::GetCurrentEventTime() - start_;
    // Negative while a turned fade waits for a new delay, as its timer keeps ticking.
    if (elapsed < 0) return;
    // Ending at elapsed >= duration_ also keeps a duration of 0 away from the division below. In
    // another superview the snapshot would be in the wrong place.
    if (elapsed >= duration_ || view->GetSuperview() != snapshot_->GetSuperview()) return Finish();
    snapshot_->SetFrame(view.GetFrame());
    // With a duration of 0.2, after 0.05 seconds the alpha is 0.25 fading in and 0.75 fading out.
    snapshot_->SetAlpha(direction_ == kFadeIn ? elapsed / duration_ : 1 - elapsed / duration_);
    if (snapshot_->IsLatentlyVisible()) return;
    snapshot_->SetImage(view->CreateSnapshot());
    snapshot_->SetVisible(true);
    view.Hide();
}

void HIViewFadeAttachment::Finish() {
    const CHIView view = GetView();
    // Taken out first and sent last, so a handler that starts another fade finds this one fully
    // ended.
    const OSType command = std::exchange(command_, 0);
    RemoveSnapshot();
    view.SetVisible(direction_ == kFadeIn);
    if (command) view.SendCommand(command);
}

void HIViewFadeAttachment::RemoveSnapshot() {
    timer_.Stop();
    if (snapshot_) std::exchange(snapshot_, nullptr)->RemoveFromSuperview();
}
