#include "platform/devices/Disks.h"

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace platform {

/// The first line of a small file of the system, without blanks at the end.
static std::string ReadText(const fs::path& path) {
    std::ifstream file(path);
    std::string text;
    std::getline(file, text);
    text.erase(text.find_last_not_of(" \t\r\n") + 1);
    return text;
}

Disk GetDisk(const std::string& device, const std::string& systemFolder) {
    std::error_code error;
    const fs::path real = fs::canonical(device, error);  // names of volumes may be links
    const fs::path block = fs::canonical(
        fs::path(systemFolder) / "class/block" / (error ? fs::path(device) : real).filename(), error);
    if (error) return {};

    // A partition lies in its disk's folder.
    const fs::path folder = fs::exists(block / "partition") ? block.parent_path() : block;
    Disk disk;
    disk.model = ReadText(folder / "device/model");
    disk.isRemovable = ReadText(folder / "removable") == "1";
    disk.isOptical = folder.filename().native().starts_with("sr");
    for (fs::path above = folder; above != above.parent_path(); above = above.parent_path()) {
        if (!fs::exists(above / "idVendor")) continue;
        disk.isUSB = true;
        disk.usbMaker = ReadText(above / "manufacturer");
        disk.usbProduct = ReadText(above / "product");
        break;
    }
    return disk;
}

}  // namespace platform
