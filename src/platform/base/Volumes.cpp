#include "platform/base/Volumes.h"

#include "platform/base/FileCalls.h"

#include <sys/statvfs.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QStandardPaths>
#include <algorithm>
#include <climits>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string_view>

namespace platform {
namespace {

/// Names in the mount table have blanks and the like as "\040", those of disk labels as "\x20".
std::string Unescape(std::string_view text, std::string_view prefix, int digits, int base) {
    std::string result;
    while (!text.empty()) {
        if (text.starts_with(prefix) && text.size() >= prefix.size() + size_t(digits)) {
            const std::string number(text.substr(prefix.size(), size_t(digits)));
            result += char(std::strtol(number.c_str(), nullptr, base));
            text.remove_prefix(prefix.size() + size_t(digits));
        } else {
            result += text.front();
            text.remove_prefix(1);
        }
    }
    return result;
}

/// The nearest item above or at the path that exists, without links.
std::string ExistingPart(const std::string& path) {
    std::error_code error;
    for (std::filesystem::path part = path; !part.empty(); part = part.parent_path()) {
        const std::filesystem::path real = std::filesystem::canonical(part, error);
        if (!error) return real;
        if (part == part.parent_path()) break;
    }
    return "/";
}

/// The name of the link to the device in a folder of such links.
std::string FindDiskLink(const char* folder, const std::string& device) {
    std::error_code error;
    const std::filesystem::path own = std::filesystem::canonical(device, error);
    if (error) return {};
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code broken;
        if (std::filesystem::canonical(entry->path(), broken) == own && !broken)
            return entry->path().filename().native();
    }
    return {};
}

bool Contains(const std::string& folder, const std::string& path) {
    return folder == "/" || path == folder || path.starts_with(folder + "/");
}

}  // namespace

bool Volume::HasRestrictedNames() const {
    // "fuseblk" is how NTFS and exFAT look when a program in user space serves them. Desktops mount servers
    // by "gvfsd-fuse".
    static constexpr std::string_view kinds[] = {"vfat",    "msdos", "exfat", "ntfs",           "ntfs3",
                                                 "fuseblk", "cifs",  "smb3",  "fuse.gvfsd-fuse"};
    return std::find(std::begin(kinds), std::end(kinds), fileSystem) != std::end(kinds);
}

bool Volume::HasFileSizeLimit() const {
    return fileSystem == "vfat" || fileSystem == "msdos";
}

std::string Volume::GetLabel() const {
    return Unescape(FindDiskLink("/dev/disk/by-label", device), "\\x", 2, 16);
}

std::string Volume::GetUniqueID() const {
    return FindDiskLink("/dev/disk/by-uuid", device);
}

std::vector<Volume> ListVolumes() {
    std::ifstream table("/proc/self/mountinfo");
    return ParseMountTable(table);
}

std::vector<Volume> ParseMountTable(std::istream& table) {
    // "36 35 98:0 /root /mount/point rw,noatime optional… - ext3 /dev/root rw,errors=continue"
    std::vector<Volume> volumes;
    for (std::string line; std::getline(table, line);) {
        std::istringstream fields(line);
        std::string skipped, mountPoint, options, fileSystem, device, superOptions;
        fields >> skipped >> skipped >> skipped >> skipped >> mountPoint >> options;
        while (fields >> skipped && skipped != "-") continue;
        fields >> fileSystem >> device >> superOptions;
        if (!fields) continue;
        const bool isReadOnly = (options + ",").starts_with("ro,") || (superOptions + ",").starts_with("ro,");
        volumes.push_back(
            {Unescape(mountPoint, "\\", 3, 8), Unescape(device, "\\", 3, 8), fileSystem, isReadOnly});
    }
    return volumes;
}

Volume FindVolume(const std::string& path) {
    const std::string existing = AskDisk(path, [path] { return ExistingPart(path); }).value_or(path);
    Volume found{"/", "", "", false};
    // Of two volumes at one place the later one hides the other.
    for (Volume& volume : ListVolumes())
        if (Contains(volume.mountPoint, existing) && volume.mountPoint.size() >= found.mountPoint.size())
            found = std::move(volume);
    return found;
}

size_t GetMaxNameLength(const std::string& folder) {
    constexpr long kUsual = 255, kLeast = _POSIX_NAME_MAX;
    const long length =
        AskDisk(folder, [folder] { return pathconf(folder.c_str(), _PC_NAME_MAX); }).value_or(kUsual);
    return size_t(length >= kLeast && length < kUsual ? length : kUsual);
}

std::string AddCounter(const std::string& stem, const std::string& extension, int counter, size_t maxLength) {
    const std::string tail = "[" + std::to_string(counter) + "]" + extension;
    size_t length = std::min(stem.size(), maxLength - std::min(tail.size(), maxLength));
    while (length && (stem[length] & 0xC0) == 0x80) --length;  // never within a character
    return stem.substr(0, length) + tail;
}

int64_t GetFreeBytes(const std::string& path) {
    const auto ask = [path] {
        struct statvfs found;
        if (statvfs(ExistingPart(path).c_str(), &found) != 0) found.f_blocks = 0;
        return found;
    };
    const auto info = AskDisk(path, ask);
    if (!info || info->f_blocks == 0) return INT64_MAX;
    const uint64_t unit = info->f_frsize ? info->f_frsize : info->f_bsize;
    return int64_t(std::min<uint64_t>(info->f_bavail, uint64_t(INT64_MAX) / std::max<uint64_t>(unit, 1)) *
                   unit);
}

std::string GetUserFolder(UserFolder folder) {
    const auto path = [](QStandardPaths::StandardLocation location) {
        return QFile::encodeName(QDir::cleanPath(QStandardPaths::writableLocation(location))).toStdString();
    };
    switch (folder) {
        case UserFolder::kHome:
            return path(QStandardPaths::HomeLocation);
        case UserFolder::kVideos:
            return path(QStandardPaths::MoviesLocation);
        case UserFolder::kDesktop:
            return path(QStandardPaths::DesktopLocation);
        case UserFolder::kDocuments:
            return path(QStandardPaths::DocumentsLocation);
        case UserFolder::kPictures:
            return path(QStandardPaths::PicturesLocation);
        case UserFolder::kMusic:
            return path(QStandardPaths::MusicLocation);
        case UserFolder::kDownloads:
            return path(QStandardPaths::DownloadLocation);
        case UserFolder::kTrash:
            return path(QStandardPaths::GenericDataLocation) + "/Trash/files";
    }
    return {};
}

}  // namespace platform
