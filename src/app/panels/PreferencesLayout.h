// What layouts/Preferences.xml calls its controls; each sends its own id.
#pragma once

#include "core/FourCC.h"

namespace ids {

enum : OSType {
    kDestinationPopup = FourCC("LocP"),
    kFolderPath = FourCC("Path"),
    kLibraryNote = FourCC("PSPi"),  // in the path's place
    kPreviewsBox = FourCC("SPdE"),
    kClearListBox = FourCC("CiaE"),
    kKeepIncompleteBox = FourCC("KiFi"),
    kUpdatesBox = FourCC("Upda"),
};

}  // namespace ids
