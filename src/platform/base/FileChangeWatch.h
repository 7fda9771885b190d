// Tells whether files kept still while they were read.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>

namespace platform {

/// While it lives, it looks at every file that an InputFile opens or closes on its thread.
class FileChangeWatch {
public:
    FileChangeWatch();
    ~FileChangeWatch();
    FileChangeWatch(const FileChangeWatch&) = delete;

    /// The paths of those that were another file, or had other bytes, than when they were opened first. Who
    /// has one open while it is replaced goes on in the old one, and nothing has changed for him.
    const std::set<std::string>& GetChangedFiles() const { return changedFiles_; }

    static void Look(const std::string& path, int descriptor);

private:
    struct State {
        int64_t size, seconds, nanoseconds;
        bool operator==(const State&) const = default;
    };
    FileChangeWatch* const outer_;
    std::map<std::string, State> firstStates_;
    std::set<std::string> changedFiles_;
};

}  // namespace platform
