// The person's settings; each holds as soon as it is changed.
#pragma once

#include "app/shell/OVCarbonSafeWindow.h"

/// Another window has changed whether to look for new versions.
constexpr OSType kCommandUpdateChecksChanged = FourCC("ChUB");

class KavelPreferencesWindow : public OVCarbonSafeWindow {
public:
    KavelPreferencesWindow();
    bool ProcessCommand(const HICommand& command, TCarbonEvent&) override;

private:
    /// While no server is named that knows of them.
    void LeaveOutUpdates();
    void DestinationChanged();
    void ChooseCustomFolder();
    void UpdateDestinationUI();
    void FadeFolderRow(const CHIView& view, bool shows);
    bool NeedsFolderRow() const;

    double fullHeight_, collapsedHeight_;
};
