// What a program inside the test's process hands to the desktop.
#pragma once

#include "platform/graphics/Image.h"

#include <memory>
#include <string>

class QObject;

/// While it lives, links and folders are noted instead of being opened.
class OpenedAddresses {
public:
    OpenedAddresses();
    ~OpenedAddresses();

    /// Those since the last call, each followed by a space.
    std::string Take();

private:
    std::unique_ptr<QObject> receiver_;
    std::string addresses_;
};

/// The program's icon, as launchers get it.
platform::Image GetShownIcon();
