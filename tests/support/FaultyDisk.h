// Disks that stand still, have bad places, or whose server is away. A test program that includes this has its
// own `pread`, `lseek`, `opendir`, `readdir`, `statx` and `statvfs`, which stand before the system's.
#pragma once

#include "platform/base/Threads.h"
#include "support/Tools.h"

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <deque>
#include <filesystem>
#include <mutex>
#include <string>

/// In every file that is read, or in one.
struct BadPlace {
    std::atomic<ino_t> file = 0;
    std::atomic<int64_t> position = -1, length = 1;
    std::atomic<int> failures = INT_MAX;  // then it can be read
    std::atomic<int> tries = 0;
};
inline BadPlace badPlace;
inline void SetBadPlace(int64_t position, int failures = INT_MAX, int64_t length = 1) {
    badPlace.file = 0, badPlace.position = position, badPlace.length = length;
    badPlace.failures = failures, badPlace.tries = 0;
}

/// What lies there answers that its server can't be reached, or with another error.
struct AwayPlace {
    void operator=(const char* place) {
        // Threads that were left behind look at it when the test is over.
        static auto& kept = *new std::deque<std::string>;
        path = place ? kept.emplace_back(place).c_str() : nullptr;
    }
    std::atomic<const char*> path = nullptr;
};
inline AwayPlace awayPlace;
inline std::atomic<int> awayError = EHOSTDOWN;
inline std::atomic<bool> listsFoldersWhileAway = false;  // as disks do that only never tell their size
inline std::atomic<bool> breaksListingsOff = false;      // at the end, with an error
inline bool IsAway(const char* path) {
    const char* const away = awayPlace.path;
    return away && std::string_view(path).starts_with(away);
}

/// Whoever reads its files waits until it goes on.
class StalledDisk {
public:
    /// From now on and for as long as this lives, for all whose path begins so. It may answer what is there.
    explicit StalledDisk(std::string place, bool tellsWhatIsThere = true)
        : place_(std::move(place)), tellsWhatIsThere_(tellsWhatIsThere) {
        Set(this);
    }
    ~StalledDisk() { Set(nullptr); }
    StalledDisk(const StalledDisk&) = delete;

    int CountReaders() const {
        const std::lock_guard lock(GetState().mutex);
        return readers_;
    }

    static void Read(int file) {
        std::unique_lock lock(GetState().mutex);
        if (!GetState().disk) return;
        std::error_code error;
        Wait(lock, std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), error));
    }
    static void List(const std::string& path) {
        std::unique_lock lock(GetState().mutex);
        if (GetState().disk) Wait(lock, path);
    }
    static void Look(const std::string& path) {
        std::unique_lock lock(GetState().mutex);
        if (GetState().disk && !GetState().disk->tellsWhatIsThere_) Wait(lock, path);
    }

private:
    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        StalledDisk* disk = nullptr;
    };
    static State& GetState() {
        static auto* const state = new State;  // threads may read while the process ends
        return *state;
    }
    static void Wait(std::unique_lock<std::mutex>& lock, const std::string& path) {
        StalledDisk* const disk = GetState().disk;
        if (!path.starts_with(disk->place_)) return;
        if (platform::IsMainThread()) {
            ADD_FAILURE() << "the main thread reads " << path;
            return;
        }
        ++disk->readers_;
        // So that a main thread which waits for a reader ends up with a failure.
        if (!GetState().changed.wait_for(lock, kPatience, [&] { return GetState().disk != disk; }))
            ADD_FAILURE() << "the main thread waits for a reader of " << path;
    }
    static void Set(StalledDisk* disk) {
        const std::lock_guard lock(GetState().mutex);
        GetState().disk = disk;
        GetState().changed.notify_all();
    }

    const std::string place_;
    const bool tellsWhatIsThere_;
    int readers_ = 0;
};

extern "C" __attribute__((weak)) ssize_t pread(int file, void* buffer, size_t count, off_t position) {
    StalledDisk::Read(file);
    struct stat status;
    const bool isOther = badPlace.file && fstat(file, &status) == 0 && status.st_ino != badPlace.file;
    if (badPlace.position < 0 || isOther) return syscall(SYS_pread64, file, buffer, count, position);
    if (position >= badPlace.position && position - badPlace.position < badPlace.length) {
        ++badPlace.tries;
        if (badPlace.failures > 0 && badPlace.failures--) return errno = EIO, -1;
    } else if (position < badPlace.position) {
        count = std::min(count, size_t(badPlace.position - position));
    }
    return syscall(SYS_pread64, file, buffer, count, position);
}

/// A server is asked where a file ends.
extern "C" __attribute__((weak)) off_t lseek(int file, off_t offset, int whence) noexcept {
    if (whence == SEEK_END) StalledDisk::Read(file);
    return syscall(SYS_lseek, file, offset, whence);
}

extern "C" __attribute__((weak)) DIR* opendir(const char* path) {
    static const auto open = decltype(&opendir)(dlsym(RTLD_NEXT, "opendir"));
    StalledDisk::List(path);
    if (IsAway(path) && !listsFoldersWhileAway) return errno = awayError, nullptr;
    return open(path);
}

extern "C" __attribute__((weak)) dirent* readdir(DIR* folder) {
    static const auto read = decltype(&readdir)(dlsym(RTLD_NEXT, "readdir"));
    dirent* const entry = read(folder);
    if (!entry && breaksListingsOff) errno = EIO;
    return entry;
}

extern "C" __attribute__((weak)) int statx(int folder, const char* path, int flags, unsigned mask,
                                           struct statx* status) {
    const bool asksForLink = flags & AT_SYMLINK_NOFOLLOW && std::filesystem::is_symlink(path);
    if (!asksForLink) StalledDisk::Look(path);
    if (IsAway(path)) return errno = awayError, -1;
    return int(syscall(SYS_statx, folder, path, flags, mask, status));
}

extern "C" __attribute__((weak)) int statvfs(const char* path, struct statvfs* status) noexcept {
    static const auto ask = decltype(&statvfs)(dlsym(RTLD_NEXT, "statvfs"));
    return IsAway(path) ? (errno = awayError, -1) : ask(path, status);
}
