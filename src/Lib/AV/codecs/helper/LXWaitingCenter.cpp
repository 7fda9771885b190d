/*
 * Spawns child processes, keeps a shared record of each and turns its end into an outcome code.
 * Wait and ReapExited both go through Collect with the mutex held, and there the outcome of a
 * running child is replaced. running_ keeps the record of a child that nobody holds any longer,
 * until a periodic pass finds it ended. The command line functions build on the same spawning and
 * waiting.
 */
#include "Lib/AV/codecs/helper/LXWaitingCenter.h"

#include "core/Errors.h"

#include <algorithm>

namespace av {
namespace {

std::vector<std::string> MakeChildEnvironment(const platform::ChildLaunch& launch) {
    std::vector<std::string> entries = {"_=" + launch.arguments[0]};
    // A place that the set-up function can fill without allocating.
    if (launch.setUp) entries.push_back("LXCHILDPROCESS_PLACEHOLDER_VAR=" + launch.arguments[0]);
    for (std::string& entry : platform::GetEnvironment())
        if (!entry.starts_with("_=")) entries.push_back(std::move(entry));
    return entries;
}

}  // namespace

LXWaitingCenter& LXWaitingCenter::Instance() {
    static LXWaitingCenter& center = *new LXWaitingCenter;  // other threads may outlast the statics
    return center;
}

std::shared_ptr<LXChildProcess> LXWaitingCenter::Spawn(platform::ChildLaunch launch) {
    if (launch.path.empty()) ThrowLException(kErrBadParameter);
    if (launch.arguments.empty()) launch.arguments = {launch.path};
    if (!launch.environment) launch.environment = MakeChildEnvironment(launch);
    auto child = std::make_shared<LXChildProcess>(platform::StartChild(launch));
    std::lock_guard lock(mutex_);
    running_.push_back(child);
    return child;
}

int LXWaitingCenter::Collect(LXChildProcess& child) {
    // A stored outcome is final, and the system isn't asked about that process ID again. While a
    // thread blocks in Wait, the child counts as running here and is left for that thread to
    // collect.
    if (child.outcome_ != kChildRunning || child.isAwaited_) return child.outcome_;
    if (const std::optional<platform::ChildEnd> end = platform::CollectChild(child.processID)) {
        child.outcome_ = end->kind == platform::ChildEnd::kExited     ? end->exitCode
                         : end->kind == platform::ChildEnd::kSignaled ? kChildSignaled
                                                                      : kChildUnknown;
    }
    return child.outcome_;
}

int LXWaitingCenter::Wait(LXChildProcess& child, bool block) {
    std::unique_lock lock(mutex_);
    if (block && child.outcome_ == kChildRunning) {
        if (child.isAwaited_) return kChildAlreadyAwaited;
        child.isAwaited_ = true;
        // Without the unlock, Kill couldn't reach this child and no other thread could spawn until
        // it ended. isAwaited_ meanwhile turns away a second blocking waiter and keeps ReapExited
        // from collecting the child.
        lock.unlock();
        platform::AwaitChild(child.processID);
        lock.lock();
        child.isAwaited_ = false;
    }
    return Collect(child);
}

void LXWaitingCenter::Kill(LXChildProcess& child) {
    std::lock_guard lock(mutex_);
    // Checked under the mutex that guards the outcome, since the ID of a collected child may
    // already belong to another process.
    if (child.outcome_ == kChildRunning) platform::KillChild(child.processID);
}

bool LXWaitingCenter::ReapExited() {
    std::unique_lock lock(mutex_, std::try_to_lock);
    if (lock) std::erase_if(running_, [](const auto& child) { return Collect(*child) != kChildRunning; });
    return bool(lock);
}

void LXWaitingCenter::Tick() {
    constexpr LXTime kInterval = 2'000'000'000;
    // nextPass_ moves on only after a pass was made, so one that found the mutex taken is tried
    // again at the next tick.
    if (const LXTime now = GetCurrentLXTime(); now > nextPass_ && ReapExited()) nextPass_ = now + kInterval;
}

LXCommandLine LXSplitCommandLine(std::string_view line) {
    constexpr std::string_view kBlanks = " \t";
    LXCommandLine command;
    for (size_t start; (start = line.find_first_not_of(kBlanks)) != line.npos;) {
        line.remove_prefix(start);
        // The whole rest of the line has to be "&". In "a & b", or with a blank behind it, the "&"
        // becomes an ordinary argument.
        command.isBackground = line == "&";
        if (command.isBackground) break;
        // Serves as a flag and as the width of a quote. For "a b" in double quotes it is 1 and end
        // is 4, so three characters are taken and five removed. Without a closing quote the text
        // runs to the end of the line.
        const size_t quotes = line[0] == '"' || line[0] == '\'';
        const size_t end =
            std::min(line.find_first_of(quotes ? line.substr(0, 1) : kBlanks, quotes), line.size());
        command.arguments.emplace_back(line.substr(quotes, end - quotes));
        line.remove_prefix(std::min(end + quotes, line.size()));
    }
    return command;
}

int LXRunCommandLine(std::string_view line) {
    const LXCommandLine command = LXSplitCommandLine(line);
    if (command.arguments.empty()) return 127;
    return LXWaitForChild(*LXSpawnChildProcess({command.arguments[0], command.arguments}),
                          !command.isBackground);
}

}  // namespace av
