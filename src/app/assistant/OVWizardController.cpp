/*
 * Runs a window that shows one panel at a time. The tab view's items, panels_ and panelTitles_
 * share one index, set up by LoadPanels. DoNext and DoPrevious ask the current panel's leaving
 * callback first; SwitchToPanel, which asks nobody, then updates the history, calls entering,
 * selects the tab, calls entered and refreshes title and buttons.
 */
#include "app/assistant/OVWizardController.h"

#include "app/assistant/AssistantLayout.h"
#include "ui/core/Utilities.h"

#include <algorithm>

// The list must not be empty. UpdateButtons already runs from here, but the first panel's entering
// and entered don't.
void OVWizardController::LoadPanels(const TCFString& nibName, std::vector<Panel> panels) {
    Create(nibName, nibName);
    tabView_ = OVWizardTabView::FromHIView(Find(ids::kPanels));
    panels_ = std::move(panels);
    for (const Panel& panel : panels_) {
        const CHIView view = platform::View::Create();
        panelTitles_.push_back(LoadNibWindowContentIntoView(view, nibName, "panel_" + panel.name));
        tabView_->AddTabViewItem(view);
    }
    panelsVisited_ = {GetCurrentPanel()};
    keyHandler_.InstallForEventType(GetWindow(), kEventRawKeyDown);
    PanelChanged();
}

// An unknown name gives panels_.size(). SwitchToPanel's at() throws for that, while
// FindPanelFollowing settles on the last panel.
size_t OVWizardController::IndexOfPanelNamed(const std::string& name) const {
    return size_t(std::ranges::find(panels_, name, &Panel::name) - panels_.begin());
}

// With three panels visited this is index 1; with a single one the max gives index 0, the current
// panel itself.
const std::string& OVWizardController::GetPreviousPanel() const {
    return panelsVisited_[std::max<size_t>(panelsVisited_.size(), 2) - 2];
}

// The last panel gets its own name back, which DoNext takes as having nowhere to go.
std::string OVWizardController::FindPanelFollowing(const std::string& name) {
    return panels_[std::min(IndexOfPanelNamed(name) + 1, panels_.size() - 1)].name;
}

// The name is a copy because DoPrevious passes a reference into panelsVisited_, which changes
// below.
void OVWizardController::SwitchToPanel(std::string name, bool advancing, bool animate) {
    const Panel& panel = panels_.at(IndexOfPanelNamed(name));
    if (advancing && panelsVisited_.back() != name) panelsVisited_.push_back(name);
    // Drops just the newest entry, so going back to anything but GetPreviousPanel's answer would
    // put the history out of step.
    if (!advancing && panelsVisited_.size() > 1) panelsVisited_.pop_back();
    tabView_->SetTransitionStyle(animate ? TransitionStyle::kDissolve : TransitionStyle::kNone);
    // Set before entering is called, so that a panel can choose its own value there.
    tabView_->SetBackgroundAlpha(0.7);
    if (panel.entering) panel.entering();
    tabView_->SelectTabViewItem(IndexOfPanelNamed(name));
    if (panel.entered) panel.entered();
    PanelChanged();
}

void OVWizardController::PanelChanged() {
    Find(ids::kPanelTitle).SetText(panelTitles_[tabView_->GetSelectedIndex()]);
    UpdateButtons();
}

bool OVWizardController::MayLeavePanel(bool advancing) {
    const Panel& panel = panels_[tabView_->GetSelectedIndex()];
    return !panel.leaving || panel.leaving(advancing);
}

void OVWizardController::DoNext(bool animate) {
    if (!MayLeavePanel(true)) return;
    const std::string next = FindPanelFollowing(GetCurrentPanel());
    if (next != GetCurrentPanel()) SwitchToPanel(next, true, animate);
}

void OVWizardController::DoPrevious() {
    if (tabView_->GetSelectedIndex() > 0 && MayLeavePanel(false))
        SwitchToPanel(GetPreviousPanel(), false, true);
}

bool OVWizardController::ProcessCommand(const HICommand& command, TCarbonEvent&) {
    switch (command.commandID) {
        case ids::kNextButton:
            // A press during the transition is dropped, yet still counts as handled.
            if (!tabView_->IsAnimating()) DoNext(true);
            return true;
        case ids::kPreviousButton:
            if (!tabView_->IsAnimating()) DoPrevious();
            return true;
        case ids::kCancelButton:
            DoCancel();
            return true;
        case ids::kFinishButton:
            DoFinish();
            return true;
    }
    return false;
}

OSStatus OVWizardController::HandleKey(TCarbonEvent& event) {
    const char32_t key = event.Get(kParamCharacter);
    if (!IsCommandKeyDown(&event) || (key != kKeyLeft && key != kKeyRight)) return kErrNotHandled;
    const CHIView button = key == kKeyLeft ? GetPreviousButton() : GetNextButton();
    // Goes through the button's command, so the keys obey the same rules as a click. With the
    // button disabled or hidden the key is swallowed.
    if (button.IsEnabled() && button.IsVisible()) button.SendCommand();
    return noErr;
}
