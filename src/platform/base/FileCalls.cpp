#include "platform/base/FileCalls.h"

#include "platform/base/FileMemory.h"
#include "platform/base/Files.h"
#include "platform/base/ReadCancellation.h"
#include "platform/base/Volumes.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdlib>
#include <filesystem>
#include <list>
#include <mutex>
#include <thread>

namespace platform {
namespace {

thread_local std::shared_ptr<FileCalls> current;

std::string otherDisk;      // of a test
std::mutex otherDiskMutex;  // threads that a stopped run has left may still look there

std::string GetOtherDisk() {
    const std::lock_guard lock(otherDiskMutex);
    return otherDisk;
}

bool Contains(const std::string& folder, const std::string& path) {
    return path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/');
}

/// Also what isn't there is looked for on that disk only.
bool IsOnDiskOf(int folder, const char* path) {
    open_how how{};
    how.flags = O_PATH | O_CLOEXEC;
    how.resolve = RESOLVE_NO_XDEV;
    const auto file = int(syscall(SYS_openat2, folder, path, &how, sizeof how));
    if (file >= 0) close(file);
    return file >= 0 || errno == ENOENT || errno == ENOTDIR || errno == EACCES;
}

/// The program can't do without the system's disk, nor without that of the person's own folder.
bool IsOnOwnDisk(const std::string& path) {
    static const std::string home = [] {
        const char* const folder = std::getenv("HOME");
        return std::string(folder ? folder : "/");
    }();
    static const int homeFolder = open(home.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    return IsOnDiskOf(AT_FDCWD, path.c_str()) || Contains(path, home) ||
           (Contains(home, path) && IsOnDiskOf(homeFolder, &path[home.size() + 1]));
}

/// The first part of the path that isn't on the program's own disk.
std::string FindOtherPlace(const std::string& path) {
    size_t end = path.find('/', 1);
    while (end != path.npos && IsOnOwnDisk(path.substr(0, end))) end = path.find('/', end + 1);
    return path.substr(0, end);
}

/// Where the link leads, when it lies on its folder's disk; that folder has to answer.
std::string FollowLink(const std::filesystem::path& link) {
    const int folder = open(link.parent_path().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    open_how how{};
    how.flags = O_PATH | O_NOFOLLOW | O_CLOEXEC;
    how.resolve = RESOLVE_NO_XDEV;
    const auto file = int(syscall(SYS_openat2, folder, link.filename().c_str(), &how, sizeof how));
    char target[PATH_MAX];
    const ssize_t length = readlinkat(file, "", target, sizeof target);
    for (const int each : {folder, file})
        if (each >= 0) close(each);
    if (length <= 0) return {};
    return (link.parent_path() / std::string_view(target, size_t(length))).lexically_normal();
}

using Clock = std::chrono::steady_clock;

std::vector<Volume> ListRecentVolumes() {
    constexpr auto kFresh = std::chrono::seconds(1);  // thousands of files may be asked for at once
    struct Table {
        std::mutex mutex;
        std::vector<Volume> volumes;
        Clock::time_point readAt = {};
    };
    static Table& table = *new Table;  // for threads that may never end
    const std::lock_guard lock(table.mutex);
    if (Clock::now() - table.readAt > kFresh) {
        table.volumes = ListVolumes();
        table.readAt = Clock::now();
    }
    return table.volumes;
}

/// The disk that is mounted below the place and holds the path; else the place. Sticks and servers often
/// share a folder in memory, and one that is dead mustn't stand for all.
std::string FindDiskBelow(std::string place, const std::string& path) {
    for (const Volume& volume : ListRecentVolumes())
        if (Contains(volume.mountPoint, path) && volume.mountPoint.size() > place.size())
            place = volume.mountPoint;
    return place;
}

struct Asker {
    PatientThread thread{"disk", [] {}};
    std::string disk = {};  // that it asked last; none when that has answered a later question
    Clock::time_point askedAt = {};
    bool isTaken = false;  // somebody waits for it

    bool IsIdle() const { return !isTaken && thread.IsIdle(); }
};

struct Askers {
    std::mutex mutex;
    std::list<Asker> list;

    /// When the disk was asked first of all that it still owes; else now.
    Clock::time_point GetFirstOpen(const std::string& disk) const {
        Clock::time_point first = Clock::now();
        for (const Asker& asker : list)
            if (asker.disk == disk && !asker.IsIdle()) first = std::min(first, asker.askedAt);
        return first;
    }
};

Askers* GetAskers() {
    static auto* const askers = new Askers;  // some may never end
    return askers;
}

}  // namespace

FileCalls::Held FileCalls::GetLongest() {
    constexpr double kLongestStep = 0.5, kFlushFactor = 0.1;
    const double now =
        std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
    const std::lock_guard lock(mutex_);
    const double step = std::min(now - std::exchange(askedAt_, now), kLongestStep);
    if (calls_.empty()) return {};
    const auto& [number, call] = *calls_.begin();
    const bool isNew = std::exchange(longest_, number) != number;
    seconds_ = isNew ? 0 : seconds_ + step * (call.isFlush ? kFlushFactor : 1);
    return {seconds_, call.path};
}

FileCalls::Scope::Scope(std::shared_ptr<FileCalls> calls)
    : outer_(std::exchange(current, std::move(calls))) {}

FileCalls::Scope::~Scope() {
    current = std::move(outer_);
}

std::shared_ptr<FileCalls> FileCalls::Get() {
    return current;
}

FileCall::FileCall(const std::string& path, Kind kind) : calls_(current) {
    if (!calls_) return;
    const std::lock_guard lock(calls_->mutex_);
    number_ = ++calls_->last_;
    calls_->calls_[number_] = {path, kind == kFlush};
}

FileCall::~FileCall() {
    if (!calls_) return;
    const int error = errno;  // of the call, which is looked at later
    const std::lock_guard lock(calls_->mutex_);
    calls_->calls_.erase(number_);
    errno = error;
}

std::string FindOtherDisk(const std::string& path) {
    if (std::string disk = GetOtherDisk(); !disk.empty() && Contains(disk, path)) return disk;
    if (IsOnOwnDisk(path)) return {};
    // All links to a disk share its silence.
    const std::string place = FindOtherPlace(path), target = FollowLink(place);
    const std::string real =
        target.empty() || IsOnOwnDisk(target) ? path : target + path.substr(place.size());
    return FindDiskBelow(FindOtherPlace(real), real);
}

bool IsOnServer(const std::string& path) {
    const std::string disk = FindOtherDisk(path);
    const auto isDevice = [&](const Volume& volume) {
        return volume.mountPoint == disk && volume.device.starts_with("/dev/");
    };
    return !disk.empty() && std::ranges::none_of(ListRecentVolumes(), isDevice);
}

std::vector<std::string> ListDisksInside(const std::string& folder) {
    const std::string beginning = folder.ends_with('/') ? folder : folder + '/';
    std::vector<std::string> places = {GetOtherDisk()};
    for (const Volume& volume : ListRecentVolumes()) places.push_back(volume.mountPoint);
    std::erase_if(places, [&](const std::string& place) {
        return place.size() <= beginning.size() || !place.starts_with(beginning);
    });
    return places;
}

void SetOtherDisk(const std::string& folder) {
    const std::lock_guard lock(otherDiskMutex);
    otherDisk = folder;
}

bool DoOnOtherDisk(const std::string& disk, PatientThread::Work work, PatientThread::Patience patience) {
    Askers& askers = *GetAskers();
    std::unique_lock lock(askers.mutex);
    const Clock::time_point now = Clock::now(), end = std::min(now, askers.GetFirstOpen(disk)) + patience;
    if (end <= now) return false;
    auto idle = std::ranges::find_if(askers.list, &Asker::IsIdle);
    if (idle == askers.list.end()) idle = askers.list.emplace(idle);
    idle->disk = disk;
    idle->askedAt = now;
    idle->isTaken = true;
    lock.unlock();
    const bool isDone =
        idle->thread.Do(std::move(work), std::chrono::duration_cast<PatientThread::Patience>(end - now));
    lock.lock();
    idle->isTaken = false;
    // A server that comes back answers in any order.
    for (Asker& asker : askers.list)
        if (isDone && asker.disk == disk) asker.disk.clear();
    return isDone;
}

void AskWithoutWaiting(const std::string& path) {
    const std::string disk = FindOtherDisk(path);
    const auto look = [path] {
        FileInfo info;
        GetFileInfo(path, info);
    };
    if (!disk.empty()) DoOnOtherDisk(disk, look, PatientThread::Patience(1));
}

bool IsSilent(const std::string& disk) {
    constexpr auto kSlow = std::chrono::seconds(10);
    Askers& askers = *GetAskers();
    const std::lock_guard lock(askers.mutex);
    return Clock::now() - askers.GetFirstOpen(disk) > kSlow;
}

bool HasDiskFailed(const std::string& path) {
    const std::string disk = FindOtherDisk(path);
    const auto ask = [disk] {
        struct statvfs info;  // what a disk says of its folders may come from memory
        const bool hasFailed = statvfs(disk.c_str(), &info) != 0 && MayServerBeAway(errno);
        std::vector<std::string> names;  // some never tell their size
        return hasFailed && ListFolder(disk, names, 1) != 0;
    };
    return !disk.empty() && AskDisk(disk, ask).value_or(true);
}

void AwaitServer(const std::string& path) {
    constexpr auto kInterval = std::chrono::milliseconds(500);
    const FileCall wait(path);
    const FileMemory::Scope anew(nullptr);
    FileInfo info;
    while (!ReadCancellation::IsCancelled() && (IsServerAway(GetFileInfo(path, info)) || HasDiskFailed(path)))
        std::this_thread::sleep_for(kInterval);
}

}  // namespace platform
