// The disks that volumes lie on.
#pragma once

#include <string>

namespace platform {

struct Disk {
    std::string model;                 // the whole disk's
    std::string usbMaker, usbProduct;  // of the USB device that it is or sits in; else empty
    bool isUSB = false;
    bool isRemovable = false;
    bool isOptical = false;
};
/// The disk of a device such as "/dev/sdb1"; all empty for file systems without one.
Disk GetDisk(const std::string& device, const std::string& systemFolder = "/sys");

}  // namespace platform
