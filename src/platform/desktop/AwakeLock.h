// Keeps the computer from going to sleep while nobody touches it, and lets GNOME warn who logs out.
#pragma once

#include "platform/process/Descriptor.h"

#include <string>

namespace platform {

/// Asks the desktop for it, where there is one, and waits for nobody. The screen may go dark.
class AwakeLock {
public:
    /// Some desktops show the program and the reason to people who wonder why. GNOME knows programs by the
    /// names of their desktop files.
    AwakeLock(const std::string& program, const std::string& id, const std::string& reason);
    ~AwakeLock();
    AwakeLock(const AwakeLock&) = delete;

private:
    Descriptor bus_;  // the desktops forget the wish when this closes, also after a crash
};

}  // namespace platform
