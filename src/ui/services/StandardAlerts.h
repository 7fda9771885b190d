// The program's alerts. Timers and scripts go on while one is up.
#pragma once

#include "core/text/TCFString.h"
#include "ui/core/Types.h"

enum AlertStyle { kAlertWarning = 0, kAlertInformation = 1, kAlertCritical = 2 };

/// Asked every 0.2 s: a code above 999 ends the alert, which then answers the code less 999.
class OVStandardAlertsFilter {
public:
    virtual ~OVStandardAlertsFilter() = default;
    virtual int GetCode() = 0;
};

struct StandardAlert {
    AlertStyle style = kAlertWarning;
    TCFString message = {}, explanation = {};
    TCFString okTitle = {};                     // empty: "OK"
    std::optional<TCFString> cancelTitle = {};  // empty: "Cancel"
    TCFString otherTitle = {};
    int defaultButton = 1;
    int harmlessButton = 0;         // Escape and the close box press it; 0: the one titled "Cancel"
    TCFString suppressionKey = {};  // with one the user can have the alert answer 1 unseen from then on
    WindowRef parent = nullptr;
    OVStandardAlertsFilter* filter = nullptr;
};

namespace OVStandardAlertManager {
bool ShouldShowAlertWithSuppressionButtonKey(const TCFString& key);
/// Every suppressed alert shows again.
void ResetWarnings();
}  // namespace OVStandardAlertManager

// Both answer the number of the button, from 1, in the order OK, Cancel, Other.
int RunStandardAlertWithButtons(const StandardAlert& alert);
int RunStandardAlert(AlertStyle style, const TCFString& message, const TCFString& explanation = {},
                     bool hasCancel = false, WindowRef parent = nullptr);
