// The USB devices that are attached now.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace platform {

struct USBDevice {
    uint16_t vendorID, productID;
};
std::vector<USBDevice> ListUSBDevices(const std::string& folder = "/sys/bus/usb/devices");

}  // namespace platform
