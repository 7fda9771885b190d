// Disc images are folders to those who look inside: paths go on behind the image's own, as in
// "/films/disc.iso/VIDEO_TS/VTS_01_1.VOB". GetFileInfo, ListFolder and InputFile follow them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

struct DiscImageItem {
    std::string image;  // its path
    bool isFolder;
    int64_t offset, length;  // of the bytes in the image; what a cut-off image lacks is left out
};

/// The image itself is its own root. None for all that isn't in an image.
std::optional<DiscImageItem> FindInDiscImage(const std::string& path);
/// As ListFolder does it.
int ListDiscImageFolder(const std::string& path, std::vector<std::string>& names, size_t limit);

}  // namespace platform
