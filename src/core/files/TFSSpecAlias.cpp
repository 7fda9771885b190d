// Aliases: a location as bytes that find the item again later, also after it was renamed. Little-endian:
// "KvAl", uint16 version, uint16 0, uint64 device, uint64 file number, int64 time of creation (nanoseconds
// since 1970, 0 unknown), uint32 path length, path. Device and file number are 0 for an item that didn't
// exist yet.
#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/files/Alias.h"
#include "core/files/TFSSpec.h"
#include "platform/base/Files.h"
#include "platform/base/Volumes.h"

#include <algorithm>
#include <cerrno>
#include <set>
#include <utility>

using platform::FileInfo;

namespace {

constexpr uint8_t kSignature[] = {'K', 'v', 'A', 'l', 1, 0, 0, 0};
constexpr size_t kFileBytes = 24;  // device, number and time of creation
constexpr size_t kMaxEntries = 5000;

/// Looks for an item by its identity, in one folder after the other, until enough entries were seen.
class ItemSearch {
public:
    explicit ItemSearch(const FileInfo& wanted) : wanted_(wanted) {
        for (platform::Volume& volume : platform::ListVolumes())
            mountPoints_.insert(std::move(volume.mountPoint));
    }

    /// The item's path when it stands in this folder; else notes the folders inside.
    std::string LookIn(const std::string& folder) {
        std::vector<std::string> names;
        if (!left_ || platform::ListFolder(folder, names, left_) != 0) return {};
        left_ -= names.size();
        const std::string prefix = folder == "/" ? folder : folder + "/";
        for (const std::string& name : names) {
            FileInfo info;
            if (mountPoints_.contains(prefix + name)) continue;  // another disk, which may not answer
            if (platform::GetFileInfo(prefix + name, info, false) != 0) continue;
            if (info.IsSameItem(wanted_)) return prefix + name;
            if (info.kind == FileInfo::kFolder) inside_.push_back(prefix + name);
        }
        return {};
    }

    std::vector<std::string> TakeInside() { return std::exchange(inside_, {}); }

private:
    const FileInfo& wanted_;
    std::set<std::string> mountPoints_;
    size_t left_ = kMaxEntries;
    std::vector<std::string> inside_;
};

std::string FindItem(const FileInfo& wanted, const TFSSpec& folder) {
    ItemSearch search(wanted);
    std::string found = search.LookIn(folder.GetPOSIXPath());
    TFSSpec above;
    if (found.empty() && folder.TryGetParentFSRef(above)) found = search.LookIn(above.GetPOSIXPath());
    // The folders inside the old one, then its neighbours.
    for (const std::string& inside : search.TakeInside())
        if (found.empty() && inside != folder.GetPOSIXPath()) found = search.LookIn(inside);
    return found;
}

}  // namespace

OSStatus TFSSpec::MakeAlias(std::vector<uint8_t>& alias) const {
    const std::string path = GetPOSIXPath();
    FileInfo info{};
    const bool exists = platform::GetFileInfo(path, info, false) == 0;
    if (!exists && !TFSSpec(path).IsValid()) return kErrNotFound;
    if (!exists) info = {};
    alias = ByteWriter()
                .Bytes(kSignature)
                .LE64(info.device)
                .LE64(info.number)
                .LE64(uint64_t(info.created))
                .LE32(uint32_t(path.size()))
                .Text(path)
                .Take();
    return noErr;
}

std::string GetPathOfAlias(std::span<const uint8_t> alias) {
    ByteReader in(alias);
    if (!std::ranges::equal(in.Bytes(sizeof kSignature), kSignature)) return {};
    in.Skip(kFileBytes);
    const std::string path(in.Text(in.LE32()));
    return in.GetLeft() == 0 && path.starts_with('/') && path.find('\0') == path.npos ? path : std::string();
}

TFSSpec TFSSpec::FromAlias(std::span<const uint8_t> alias) {
    const std::string path = GetPathOfAlias(alias);
    if (path.empty()) return {};
    const TFSSpec old(path);
    FileInfo wanted{};
    ByteReader in(alias.subspan(sizeof kSignature));
    wanted.device = in.LE64();
    wanted.number = in.LE64();
    wanted.created = int64_t(in.LE64());
    FileInfo there;
    const int error = platform::GetFileInfo(path, there, false);
    const bool isGone = error == ENOENT || error == ENOTDIR;
    if (!wanted.number || !isGone) return old;
    // On memory cards and servers another file may have the number by now.
    if (!wanted.created) return {};
    // The old folder may be gone as well; then the search begins in the one above.
    TFSSpec folder;
    for (std::string above = path.substr(0, path.rfind('/')); !folder.IsFolder() && !above.empty();
         above.resize(above.rfind('/')))
        folder = TFSSpec(above);
    if (!folder.IsValid()) folder = TFSSpec("/");
    const std::string found = FindItem(wanted, folder);
    return found.empty() ? TFSSpec() : TFSSpec(found);
}
