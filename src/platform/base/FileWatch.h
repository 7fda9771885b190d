// Tells whether files kept still, and were whole, while they were read.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

namespace platform {

struct FileInfo;

/// While it lives, it follows every InputFile that is used on its thread.
class FileWatch {
public:
    FileWatch();
    ~FileWatch();
    FileWatch(const FileWatch&) = delete;

    /// The paths of those that were another file, or had other bytes, than when they were opened first. Who
    /// has one open while it is replaced goes on in the old one, and nothing has changed for him.
    const std::set<std::string>& GetChangedFiles() const { return changedFiles_; }

    /// The paths of those with places that can't be read, as on a scratched disc. While somebody watches,
    /// such a place reads as zeros.
    const std::set<std::string>& GetUnreadableFiles() const { return unreadableFiles_; }

    static bool IsWatching();  // somebody on this thread
    /// For InputFile: what it was when it was opened or closed.
    static void Look(const std::string& path, const FileInfo& file);
    /// For InputFile: false when nobody watches.
    static bool NoteUnreadable(const std::string& path);
    /// For InputFile, which never tries a bad place twice: each try can take many seconds.
    struct BadPlace {
        int64_t start, end;
    };
    static void NoteBadPlace(const std::string& path, BadPlace place);
    /// The first one that ends behind the position; at INT64_MAX when there is none.
    static BadPlace FindBadPlace(const std::string& path, int64_t position);
    /// Whether the device of an open file still gives something of another one, like a film's first part.
    static bool CanReadFileBeside(int descriptor);

private:
    struct State {
        int64_t size, modified;
        bool operator==(const State&) const = default;
    };
    FileWatch* const outer_;
    std::map<std::string, State> firstStates_;
    std::set<std::string> changedFiles_, unreadableFiles_;
    std::map<std::string, std::map<int64_t, int64_t>> badPlaces_;  // by path and end: the start
};

}  // namespace platform
