// What layouts/OVSetupAssistant.xml calls its views; each button sends its own id.
#pragma once

#include "core/FourCC.h"

namespace ids {

enum : OSType {
    kPanelTitle = FourCC("Head"),
    kPanels = FourCC("Tabs"),
    kCancelButton = FourCC("Cncl"),
    kPreviousButton = FourCC("Prev"),
    kNextButton = FourCC("Next"),
    kFinishButton = FourCC("Fini"),

    kWelcome = FourCC("Welc"),
    kAgreement = FourCC("EULA"),
};

}  // namespace ids
