#include "platform/devices/USBDevices.h"

#include "platform/base/Files.h"

#include <charconv>
#include <optional>

namespace platform {

namespace {

// The kernel shows each number as four hexadecimal digits and a line feed.
std::optional<uint16_t> ReadID(const std::string& path) {
    std::vector<uint8_t> bytes;
    if (ReadWholeFile(path, bytes, 4096) != 0) return std::nullopt;
    const char* text = reinterpret_cast<const char*>(bytes.data());
    uint16_t id = 0;
    if (std::from_chars(text, text + bytes.size(), id, 16).ec != std::errc()) return std::nullopt;
    return id;
}

}  // namespace

std::vector<USBDevice> ListUSBDevices(const std::string& folder) {
    std::vector<USBDevice> devices;
    std::vector<std::string> names;
    ListFolder(folder, names);
    for (const std::string& name : names) {
        const auto vendorID = ReadID(folder + "/" + name + "/idVendor");
        const auto productID = ReadID(folder + "/" + name + "/idProduct");
        if (vendorID && productID) devices.push_back({*vendorID, *productID});
    }
    return devices;
}

}  // namespace platform
