// An assistant: a window that shows its panels one at a time, and knows the way back.
#pragma once

#include "app/assistant/AssistantLayout.h"
#include "app/assistant/WizardViews.h"
#include "app/shell/OVCarbonSafeWindow.h"
#include "core/text/TCFString.h"

/// Its layout holds a window of the layout's own name, and one called "panel_NAME" for each panel.
class OVWizardController : public OVCarbonSafeWindow {
public:
    struct Panel {
        std::string name;
        std::function<void()> entering = {}, entered = {};
        std::function<bool(bool advancing)> leaving = {};  // false keeps the wizard there
    };

    const std::string& GetCurrentPanel() const { return panels_[tabView_->GetSelectedIndex()].name; }
    /// The one that was visited before the current one.
    const std::string& GetPreviousPanel() const;
    void SwitchToPanel(std::string name, bool advancing, bool animate);

    virtual void DoNext(bool animate);
    void DoPrevious();
    virtual void DoCancel() {}
    virtual void DoFinish() {}

protected:
    /// Makes the window, with the panels in this order.
    void LoadPanels(const TCFString& nibName, std::vector<Panel> panels);
    virtual std::string FindPanelFollowing(const std::string& name);
    virtual void UpdateButtons() {}
    bool MayLeavePanel(bool advancing);
    OVWizardTabView& GetTabView() const { return *tabView_; }

    CHIView GetNextButton() const { return Find(ids::kNextButton); }
    CHIView GetPreviousButton() const { return Find(ids::kPreviousButton); }

    bool ProcessCommand(const HICommand& command, TCarbonEvent&) override;
    void Close() override { DoCancel(); }

private:
    size_t IndexOfPanelNamed(const std::string& name) const;
    void PanelChanged();
    /// Ctrl and an arrow press Back or Continue.
    OSStatus HandleKey(TCarbonEvent& event);

    OVWizardTabView* tabView_ = nullptr;
    std::vector<Panel> panels_;
    std::vector<TCFString> panelTitles_;
    std::vector<std::string> panelsVisited_;  // never empty; the current one last
    ::TEventHandler<OVWizardController> keyHandler_{this, &OVWizardController::HandleKey};
};
