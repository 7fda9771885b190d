// Mounted volumes, and the user's own folders.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

namespace platform {

struct Volume {
    std::string mountPoint;
    std::string device;      // "/dev/sdb1"; what stands there for file systems without one
    std::string fileSystem;  // "ext4", "vfat"
    bool isReadOnly = false;

    /// FAT, exFAT, NTFS and Windows' servers refuse some characters in names.
    bool HasRestrictedNames() const;
    /// FAT cannot hold files of 4 GB or more.
    bool HasFileSizeLimit() const;
    std::string GetLabel() const;  // empty when it has none
    /// What the file system itself is called by, wherever it is mounted; empty when it has nothing.
    std::string GetUniqueID() const;
};

std::vector<Volume> ListVolumes();
/// Reads the kernel's mount table (/proc/self/mountinfo).
std::vector<Volume> ParseMountTable(std::istream& table);
/// The volume of an item, which need not exist. Where the root isn't in the mount table (in a build's
/// closed-off system), only its mount point is known.
Volume FindVolume(const std::string& path);
/// Of a name there, in bytes: 255, or fewer in encrypted folders.
size_t GetMaxNameLength(const std::string& folder);
/// Another name for a file whose own one is taken: "Film[1].m4v". A stem that is too long for it loses its
/// end.
std::string AddCounter(const std::string& stem, const std::string& extension, int counter,
                       size_t maxLength = 255);
/// Free bytes for this user; INT64_MAX when the file system doesn't tell. The item need not exist.
int64_t GetFreeBytes(const std::string& path);

enum class UserFolder { kHome, kVideos, kDesktop, kDocuments, kPictures, kMusic, kDownloads, kTrash };
/// The folder's path after the XDG user directories; it need not exist.
std::string GetUserFolder(UserFolder folder);

}  // namespace platform
