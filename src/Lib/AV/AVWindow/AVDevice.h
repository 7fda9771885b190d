// One of the desktop's displays.
#pragma once

#include "platform/gl/DisplayLink.h"

#include <vector>

namespace av {

class AVDevice {
public:
    explicit AVDevice(platform::DisplayID display) : display_(display) {}
    platform::DisplayID GetDisplayID() const { return display_; }
    bool operator==(const AVDevice&) const = default;

private:
    platform::DisplayID display_;
};

using AVDeviceList = std::vector<AVDevice>;

}  // namespace av
