// Calls for files that don't return: a dead disk holds them, maybe for ever, and nothing can take them back.
#pragma once

#include "platform/base/PatientThread.h"
#include "platform/base/Threads.h"

#include <cerrno>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>
#include <vector>

namespace platform {

/// The calls of all threads that work on one thing.
class FileCalls {
public:
    struct Held {
        double seconds = 0;  // 0 when no call is under way
        std::string path = {};
    };
    /// The call that has been under way longest. To be asked several times a second: what passes between two
    /// questions counts half a second at most, for the computer may have slept, or the program stood still.
    Held GetLongest();

    /// While it lives, its thread's calls are among these.
    class Scope {
    public:
        explicit Scope(std::shared_ptr<FileCalls> calls);
        ~Scope();
        Scope(const Scope&) = delete;

    private:
        std::shared_ptr<FileCalls> outer_;
    };
    /// Those of the calling thread, for the threads that it starts; null when nobody asks.
    static std::shared_ptr<FileCalls> Get();

private:
    friend class FileCall;
    struct Call {
        std::string path;
        bool isFlush;
    };

    std::mutex mutex_;
    std::map<uint64_t, Call> calls_;  // by the order in which they began
    uint64_t last_ = 0, longest_ = 0;
    double seconds_ = 0, askedAt_ = 0;
};

/// Around one call of the system, or a few short ones.
class FileCall {
public:
    /// A flush may have to write gigabytes, so its time counts a tenth.
    enum Kind { kShort, kFlush };
    explicit FileCall(const std::string& path, Kind kind = kShort);
    ~FileCall();
    FileCall(const FileCall&) = delete;

private:
    const std::shared_ptr<FileCalls> calls_;
    uint64_t number_ = 0;
};

/// For a path that leads away from the system's disk and that of the person's own folder: the place where it
/// does; else nothing.
std::string FindOtherDisk(const std::string& path);
/// On another disk that isn't in this computer, nor plugged in.
bool IsOnServer(const std::string& path);
/// The places inside the folder that lead to other disks.
std::vector<std::string> ListDisksInside(const std::string& folder);
/// For tests: this folder counts as another disk; an empty one ends that.
void SetOtherDisk(const std::string& folder);
/// How long the main thread waits for a disk: the person notices nothing yet.
constexpr PatientThread::Patience kShortPatience(300'000);
/// False when the disk doesn't answer within that time. It begins with the first question since the disk's
/// last answer, so nobody waits for a dead one anew.
bool DoOnOtherDisk(const std::string& disk, PatientThread::Work work, PatientThread::Patience patience);
/// For whoever has a call there that doesn't return: from now on the disk's silence counts for all who ask
/// it.
void AskWithoutWaiting(const std::string& path);
/// It has owed an answer for so long that it isn't just slow.
bool IsSilent(const std::string& disk);
/// What a disk answers whose server can't be reached now. It may be back soon.
constexpr bool IsServerAway(int error) {
    return error == EHOSTDOWN || error == EHOSTUNREACH || error == ETIMEDOUT;
}
/// Others say EIO or ESTALE, as all do of a file that has a fault.
constexpr bool MayServerBeAway(int error) {
    return error == EIO || error == ESTALE || IsServerAway(error);
}
/// From the disk itself, and not just from one of its files, these mean that its server is away.
bool HasDiskFailed(const std::string& path);
/// For threads that may wait: a disk that only says that its server is away counts as silent, too.
void AwaitServer(const std::string& path);

/// What the function answers; none when the disk would hold the main thread, maybe for ever. Other threads
/// wait. The function owns all that it uses.
template <class Function>
std::optional<std::invoke_result_t<Function&>> AskDisk(const std::string& path, Function ask) {
    const std::string disk = IsMainThread() ? FindOtherDisk(path) : std::string();
    if (disk.empty()) return ask();
    const auto answer = std::make_shared<std::optional<std::invoke_result_t<Function&>>>();
    if (!DoOnOtherDisk(
            disk, [answer, ask = std::move(ask)]() mutable { *answer = ask(); }, kShortPatience))
        return {};
    return std::move(*answer);
}

}  // namespace platform
