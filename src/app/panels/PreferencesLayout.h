// What layouts/Preferences.xml calls its controls; each sends its own id.
#pragma once

#include "core/FourCC.h"

namespace ids {

enum : OSType {
    kDestinationPopup = FourCC("LocP"),
    kFolderPath = FourCC("Path"),
    kLibraryNote = FourCC("PSPi"),  // in the path's place
    kOptions = FourCC("Opts"),
    kPreviewsBox = FourCC("SPdE"),
    kClearListBox = FourCC("CiaE"),
    kKeepIncompleteBox = FourCC("KiFi"),
    kUpdatesRow = FourCC("UpdR"),  // the last one
    kUpdatesBox = FourCC("Upda"),
};

}  // namespace ids
