// The USB devices that are attached now.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform {

struct USBDevice {
    uint16_t vendorID, productID;
    int speed = 0;  // Mbit/s, 1 for low speed; 0 unknown
};
std::vector<USBDevice> ListUSBDevices(const std::string& folder = "/sys/bus/usb/devices");

/// Tells when a device was attached or went. Belongs to the main thread; calls come from the main loop.
class USBWatcher {
public:
    /// Null when the system tells nothing about devices.
    static std::unique_ptr<USBWatcher> Create(std::function<void()> changed);
    ~USBWatcher();

private:
    USBWatcher();
    struct Monitor;
    std::unique_ptr<Monitor> monitor_;
};

}  // namespace platform
