#include "app/assistant/WizardViews.h"

#include "platform/ui/Theme.h"
#include "ui/core/Utilities.h"
#include "ui/draw/SkinImages.h"
#include "ui/skin/ValueTransitionTimers.h"

#include <utility>

void AnimatingTabView::AddTabViewItem(const CHIView& item) {
    item.SetFrame(Bounds());
    item.SetVisible(items_.empty());
    GetView().AddSubview(item);
    items_.push_back(item);
}

void AnimatingTabView::ShowItem(size_t index) {
    items_[selected_].Hide();
    selected_ = index;
    items_.at(selected_).Show();
}

void AnimatingTabView::SelectTabViewItem(size_t index) {
    if (style_ == TransitionStyle::kNone || !IsVisibleOnScreen() || IsAnimating()) return ShowItem(index);
    const platform::Image from = GetView()->CreateSnapshot();
    ShowItem(index);
    to_ = GetView()->CreateSnapshot();
    from_ = from;
    items_[selected_].Hide();
    Play(std::exchange(isSlowMotion_, false) ? 3.0 : 0.33);
    from_ = to_ = {};
    items_[selected_].Show();
    Invalidate();
}

void AnimatingTabView::Play(double duration) {
    const double start = platform::GetCurrentEventTime();
    for (time_ = 0; time_ < 1;) {
        Invalidate();
        RunEventLoopForSeconds(1.0 / 60);
        time_ = EaseInOutQuadratic(float(platform::GetCurrentEventTime() - start), float(duration), 1);
    }
}

void AnimatingTabView::Draw(const platform::Region&, platform::Canvas& canvas) {
    if (IsAnimating())
        DrawTransition(canvas, style_, from_, to_, Bounds().GetSize(), time_);
    else
        DrawGround(canvas);
}

OSStatus AnimatingTabView::Click(TCarbonEvent& event) {
    if (IsShiftKeyDown(&event)) isSlowMotion_ = true;
    return kErrNotHandled;
}

void OVWizardTabView::SetBackgroundAlpha(double alpha) {
    if (std::exchange(backgroundAlpha_, alpha) != alpha) Invalidate();
}

void OVWizardTabView::DrawGround(platform::Canvas& canvas) {
    const auto color = [](platform::ThemeColor which) {
        return GetThemeColor(which, platform::Appearance::kPaper);
    };
    constexpr double kRadius = 6;
    canvas.FillRect(Bounds(), color(platform::ThemeColor::kGround));  // so that its snapshots are opaque
    platform::Path frame;
    frame.AddRoundedRect(Bounds().Inset(0.5, 0.5), kRadius);
    canvas.FillPath(frame, platform::kWhite.WithAlpha(backgroundAlpha_));
    canvas.StrokePath(frame, color(platform::ThemeColor::kFieldEdge));
}

void OVWizardBackgroundView::Draw(const platform::Region&, platform::Canvas& canvas) {
    canvas.DrawImage(GetCachedBundleImage("WizardBackground.png").image, Bounds(), 0.7);
}
