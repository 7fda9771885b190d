// The views that dress an assistant.
#pragma once

#include "app/assistant/TabTransitions.h"
#include "ui/core/TViewPlus.h"

/// Shows one of its items, each a subview that fills it, and animates the way to the next.
class AnimatingTabView : public TContainerView {
public:
    void SetTransitionStyle(TransitionStyle style) { style_ = style; }
    void AddTabViewItem(const CHIView& item);  // the first is selected
    size_t GetSelectedIndex() const { return selected_; }
    /// Returns when the transition has been played; the main loop is served meanwhile.
    void SelectTabViewItem(size_t index);
    bool IsAnimating() const { return bool(from_); }

    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    /// With Shift the next transition is slow.
    OSStatus Click(TCarbonEvent& event) override;

protected:
    explicit AnimatingTabView(platform::View& view) : TContainerView(view) {}
    virtual void DrawGround(platform::Canvas&) {}

private:
    void ShowItem(size_t index);
    void Play(double duration);

    std::vector<CHIView> items_;
    size_t selected_ = 0;
    TransitionStyle style_ = TransitionStyle::kPageCurl;
    bool isSlowMotion_ = false;
    platform::Image from_, to_;  // while a transition runs
    double time_ = 0;
};

class OVWizardTabView : public AnimatingTabView {
    VIEW_CLASS(OVWizardTabView, "com.ostrev.Kavel.OVWizardTabView", "OsVk", "WzTb")
    explicit OVWizardTabView(platform::View& view) : AnimatingTabView(view) {}
    void SetBackgroundAlpha(double alpha);

private:
    void DrawGround(platform::Canvas& canvas) override;

    double backgroundAlpha_ = 0.7;
};

class OVWizardBackgroundView : public TViewPlus {
    VIEW_CLASS(OVWizardBackgroundView, "com.ostrev.Kavel.OVWizardBackgroundView", "OsVk", "WzBg")
    explicit OVWizardBackgroundView(platform::View& view) : TViewPlus(view) {}
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
};
