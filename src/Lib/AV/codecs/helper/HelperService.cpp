/*
 * Keeps one helper process per codec family and opens message ports to it. Connect takes the
 * running child or spawns a new one, then polls for its port until the child answers, ends or runs
 * out of time. The mutex is held through all of that, so callers for one family take turns and a
 * Bury waits for a Connect in progress.
 */
#include "Lib/AV/codecs/helper/HelperService.h"

#include "Lib/AV/codecs/CodecBundle.h"
#include "Lib/AV/codecs/helper/LXWaitingCenter.h"

#include <thread>

namespace av {
namespace {

void End(LXChildProcess& helper) {
    LXWaitingCenter::Instance().Kill(helper);
    LXWaitForChild(helper, true);
}

}  // namespace

HelperService& HelperService::GetMPEG2() {
    static HelperService service(kMPEG2Helper);
    return service;
}

HelperService& HelperService::GetH264() {
    static HelperService service(kH264Helper);
    return service;
}

bool HelperService::IsRunning() const {
    return helper_ && LXWaitForChild(*helper_, false) == kChildRunning;
}

// A stopped helper never begins to listen, and doesn't notice that its client has gone.
void HelperService::EndIfStopped() {
    // IsRunning goes first because it also covers the null helper_ of a service that hasn't
    // spawned anything yet.
    if (IsRunning() && platform::IsChildStopped(helper_->processID)) End(*helper_);
}

HelperService::~HelperService() {
    std::lock_guard lock(mutex_);
    EndIfStopped();
}

std::optional<HelperService::Link> HelperService::Connect() {
    using namespace std::chrono_literals;
    std::lock_guard lock(mutex_);
    const int32_t self = platform::GetProcessID();
    if (!IsRunning()) {
        const std::string tool = FindCodecResource(family_.tool);
        if (!platform::MakeExecutable(tool)) return {};
        helper_ = LXSpawnChildProcess(
            {.path = tool, .arguments = {tool, "-pid", std::to_string(self)}, .input = -1});
    }
    // Delay of the child doesn't count against its second: 1.5 s after the start, with 0.6 s of
    // delay, the clock has moved on by 0.9 s and the loop still tries.
    const auto getTime = [&] {  // without what others have taken from it
        return std::chrono::steady_clock::now() - platform::GetChildDelay(helper_->processID);
    };
    const auto deadline = getTime() + 1s;
    while (IsRunning()) {
        if (auto port = platform::MessagePort::Connect(family_.GetServiceName(self), helper_->processID))
            return Link{std::move(*port), helper_};
        EndIfStopped();
        if (getTime() > deadline) break;
        std::this_thread::sleep_for(1ms);
    }
    return {};
}

void HelperService::Bury(LXChildProcess& helper) {
    std::lock_guard lock(mutex_);
    End(helper);
}

}  // namespace av
