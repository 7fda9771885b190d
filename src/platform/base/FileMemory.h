// A film is looked at by a dozen readers before it is known, and a slow disk takes seconds for each answer.
#pragma once

#include "platform/base/Files.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace platform {

/// Whoever works with one asks the disk once for what is at a path, and opens each file once: it stays open,
/// and is as long as it was then.
class FileMemory {
public:
    /// While it lives, its thread works with the memory.
    class Scope {
    public:
        explicit Scope(std::shared_ptr<FileMemory> memory);
        ~Scope();
        Scope(const Scope&) = delete;

    private:
        std::shared_ptr<FileMemory> outer_;
    };
    /// That of the calling thread; else null.
    static FileMemory* Get();

    using Look = std::pair<int, FileInfo>;  // an errno, and what is there
    std::optional<Look> FindLook(const std::string& path, bool followLinks);
    void AddLook(const std::string& path, bool followLinks, const Look& look);

    std::shared_ptr<const OpenFile> FindFile(const std::string& path);
    void AddFile(const std::string& path, std::shared_ptr<const OpenFile> file);

private:
    std::mutex mutex_;  // a thread that a disk holds may have been left behind
    std::map<std::pair<std::string, bool>, Look> looks_;
    std::map<std::string, std::shared_ptr<const OpenFile>> files_;
};

}  // namespace platform
