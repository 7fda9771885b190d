// Starts other programs and collects their exit status; those that nobody waits for are reaped by a
// periodical. Any thread.
#pragma once

#include "core/threads/MainThread.h"
#include "platform/process/ChildProcess.h"

#include <mutex>
#include <string_view>

namespace av {

// What waiting answers besides an exit code.
inline constexpr int kChildRunning = -1, kChildAlreadyAwaited = -2, kChildSignaled = 256, kChildUnknown = 257;

class LXChildProcess {
public:
    explicit LXChildProcess(int32_t process)
        : processID(process), outcome_(process > 0 ? kChildRunning : kChildUnknown) {}
    const int32_t processID;

private:
    friend class LXWaitingCenter;
    int outcome_;
    bool isAwaited_ = false;
};

class LXWaitingCenter : private LPeriodical {
public:
    static LXWaitingCenter& Instance();

    /// Throws kErrBadParameter for an empty path. The record lasts while the child runs or somebody holds it.
    std::shared_ptr<LXChildProcess> Spawn(platform::ChildLaunch launch);
    int Wait(LXChildProcess& child, bool block);
    void Kill(LXChildProcess& child);
    /// False when another thread was busy here, and nothing was done.
    bool ReapExited();

private:
    LXWaitingCenter() { AddToSecondList(); }
    void Tick() override;
    static int Collect(LXChildProcess& child);

    std::mutex mutex_;
    std::vector<std::shared_ptr<LXChildProcess>> running_;
    LXTime nextPass_ = 0;
};

inline std::shared_ptr<LXChildProcess> LXSpawnChildProcess(platform::ChildLaunch launch) {
    return LXWaitingCenter::Instance().Spawn(std::move(launch));
}
inline int LXWaitForChild(LXChildProcess& child, bool block) {
    return LXWaitingCenter::Instance().Wait(child, block);
}

struct LXCommandLine {
    std::vector<std::string> arguments;
    bool isBackground = false;
};
/// Words, or texts in single or double quotes; a lone "&" at the very end asks for the background. No shell.
LXCommandLine LXSplitCommandLine(std::string_view line);
/// What waiting answers; 127 for an empty line.
int LXRunCommandLine(std::string_view line);

}  // namespace av
