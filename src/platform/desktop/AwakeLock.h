// Keeps the computer from going to sleep while nobody touches it.
#pragma once

#include "platform/process/Descriptor.h"

#include <string>

namespace platform {

/// Asks the desktop for it, where there is one, and waits for nobody. The screen may go dark.
class AwakeLock {
public:
    /// Some desktops show both texts to people who wonder why.
    AwakeLock(const std::string& program, const std::string& reason);
    ~AwakeLock();
    AwakeLock(const AwakeLock&) = delete;

private:
    Descriptor bus_;  // the desktops forget the wish when this closes, also after a crash
};

}  // namespace platform
