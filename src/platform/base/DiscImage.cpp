#include "platform/base/DiscImage.h"

#include "platform/base/FileCalls.h"
#include "platform/base/Files.h"

#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <span>

namespace platform {
namespace {

constexpr int64_t kSectorSize = 2048;

struct Item {
    bool isFolder;
    int64_t offset, length;
};
using Tree = std::map<std::string, Item>;  // by paths that begin with "/"; the root's is empty

/// The folders of an ISO 9660 file system, which DVDs have beside their other one.
class TreeReader {
public:
    explicit TreeReader(const std::string& path) { error_ = image_.Open(path); }

    Tree Read() {
        constexpr int64_t kFirstDescriptor = 16;
        constexpr uint8_t kPrimary[] = {1, 'C', 'D', '0', '0', '1'};
        constexpr size_t kRoot = 156;
        const std::vector<uint8_t> volume = ReadBytes(kFirstDescriptor * kSectorSize, kSectorSize);
        if (volume.size() < size_t(kSectorSize) || std::memcmp(volume.data(), kPrimary, sizeof kPrimary) != 0)
            return {};
        AddItem("", std::span(volume).subspan(kRoot));
        while (!folders_.empty()) {
            const std::string folder = std::move(folders_.back());
            folders_.pop_back();
            ReadFolder(folder, tree_[folder]);
        }
        return std::move(tree_);
    }
    int GetError() const { return error_; }

private:
    static constexpr size_t kMaxItems = 100'000, kMaxPath = 1000;
    static constexpr size_t kRecordHeader = 33;

    std::vector<uint8_t> ReadBytes(int64_t position, int64_t count) {
        std::vector<uint8_t> bytes(
            static_cast<size_t>(std::clamp<int64_t>(image_.GetLength() - position, 0, count)));
        size_t read = 0;
        if (const int error = image_.ReadAt(bytes.data(), bytes.size(), position, read)) error_ = error;
        bytes.resize(read);
        return bytes;
    }

    void ReadFolder(const std::string& path, const Item& folder) {
        const std::vector<uint8_t> bytes = ReadBytes(folder.offset, std::min(folder.length, bytesToGo_));
        bytesToGo_ -= int64_t(bytes.size());
        for (size_t at = 0; at + kRecordHeader < bytes.size() && tree_.size() < kMaxItems;) {
            const size_t length = bytes[at], nameLength = bytes[at + 32];
            if (length == 0) {  // no record crosses the end of a sector
                at = (at / kSectorSize + 1) * kSectorSize;
                continue;
            }
            if (length < kRecordHeader + nameLength || at + length > bytes.size()) return;
            std::string name(reinterpret_cast<const char*>(&bytes[at + kRecordHeader]), nameLength);
            name = name.substr(0, name.find(';'));  // the version
            if (name.ends_with('.')) name.pop_back();
            const bool isName = name.size() > 1 || name > "\1";  // those of the folder itself and its parent
            if (isName && name.find('/') == name.npos && name.find('\0') == name.npos && name != ".." &&
                path.size() + name.size() < kMaxPath)
                AddItem(path + "/" + name, std::span(bytes).subspan(at, length));
            at += length;
        }
    }

    void AddItem(const std::string& path, std::span<const uint8_t> record) {
        const auto number = [&](size_t at) {
            return int64_t(record[at] | record[at + 1] << 8 | record[at + 2] << 16 |
                           uint32_t(record[at + 3]) << 24);
        };
        const int64_t offset = (number(2) + record[1]) * kSectorSize;
        const int64_t length = std::clamp<int64_t>(image_.GetLength() - offset, 0, number(10));
        const bool isFolder = record[25] & 2;
        const auto [item, isNew] = tree_.try_emplace(path, Item{isFolder, offset, length});
        // Files of 4 GB and more have several records.
        if (!isNew && !isFolder && item->second.offset + item->second.length == offset)
            item->second.length += length;
        if (isNew && isFolder && seen_.insert(offset).second) folders_.push_back(path);
    }

    InputFile image_;
    int error_ = 0;
    int64_t bytesToGo_ = 16 << 20;  // of all folders: damaged ones may lie over each other
    Tree tree_;
    std::vector<std::string> folders_;  // still to be read
    std::set<int64_t> seen_;            // a damaged folder may hold itself
};

/// The trees of a few images are kept. Nobody waits while another reads one.
std::shared_ptr<const Tree> ReadTree(const std::string& path) {
    struct Kept {
        struct stat status {};
        std::shared_ptr<const Tree> tree;
    };
    constexpr size_t kMostKept = 4;
    static std::mutex mutex;
    static std::map<std::string, Kept> trees;
    struct stat status;
    std::optional<FileCall> call(path);
    if (stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
    call.reset();
    {
        const std::lock_guard lock(mutex);
        const auto kept = trees.find(path);
        if (kept != trees.end() && kept->second.status.st_ino == status.st_ino &&
            kept->second.status.st_size == status.st_size &&
            kept->second.status.st_mtim.tv_sec == status.st_mtim.tv_sec &&
            kept->second.status.st_mtim.tv_nsec == status.st_mtim.tv_nsec)
            return kept->second.tree;
    }
    TreeReader reader(path);
    const auto tree = std::make_shared<const Tree>(reader.Read());
    // Whoever was cancelled or had too many files open hasn't seen all of it. A bad spot stays.
    if (reader.GetError() == 0 || reader.GetError() == EIO) {
        const std::lock_guard lock(mutex);
        if (trees.size() >= kMostKept) trees.clear();
        trees[path] = {status, tree};
    }
    return tree;
}

struct Place {
    std::string image;
    std::shared_ptr<const Tree> tree;
    Tree::const_iterator item;
};

std::optional<Place> Find(const std::string& path) {
    for (size_t end = path.find('/', 1);; end = path.find('/', end + 1)) {
        const std::string image = path.substr(0, end);
        const bool isNamedSo = image.size() > 4 && (strcasecmp(&image[image.size() - 4], ".iso") == 0 ||
                                                    strcasecmp(&image[image.size() - 4], ".img") == 0);
        if (const auto tree = isNamedSo ? ReadTree(image) : nullptr) {
            const auto item = tree->find(path.substr(image.size()));
            if (item == tree->end()) return {};
            return Place{image, tree, item};
        }
        if (end == path.npos) return {};
    }
}

}  // namespace

std::optional<DiscImageItem> FindInDiscImage(const std::string& path) {
    const std::optional<Place> place = Find(path);
    if (!place) return {};
    const Item& item = place->item->second;
    return DiscImageItem{place->image, item.isFolder, item.offset, item.length};
}

int ListDiscImageFolder(const std::string& path, std::vector<std::string>& names, size_t limit) {
    const std::optional<Place> place = Find(path);
    if (!place || !place->item->second.isFolder) return ENOTDIR;
    names.clear();
    const std::string folder = place->item->first + "/";
    for (auto item = place->tree->lower_bound(folder);
         names.size() < limit && item != place->tree->end() && item->first.starts_with(folder); ++item)
        if (item->first.find('/', folder.size()) == folder.npos)
            names.push_back(item->first.substr(folder.size()));
    return 0;
}

}  // namespace platform
