#include "platform/base/Threads.h"

#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace platform {

bool IsMainThread() {
    thread_local const bool isMain = gettid() == getpid();
    return isMain;
}

uint64_t GetThreadNumber() {
    thread_local const uint64_t number = uint64_t(gettid());
    return number;
}

void SetThreadName(const std::string& name) {
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
}

void SetThreadPriority(ThreadPriority priority) {
    static constexpr int niceness[] = {0, 5, 15};
    // On Linux the niceness belongs to the thread, and 0 stands for the calling one.
    const int wanted = niceness[int(priority)];
    if (getpriority(PRIO_PROCESS, 0) < wanted) setpriority(PRIO_PROCESS, 0, wanted);
}

int SetScheduling(uint64_t threadNumber, Scheduling scheduling, double periodInMilliseconds) {
    static constexpr int policies[] = {SCHED_BATCH, SCHED_OTHER, SCHED_RR};
    const int policy = policies[int(scheduling)];
    const auto set = [&](int level) {
        const sched_param parameters{.sched_priority = sched_get_priority_min(policy) + level};
        return sched_setscheduler(pid_t(threadNumber), policy | SCHED_RESET_ON_FORK, &parameters) == 0;
    };
    constexpr double kPeriodOfLevel1 = 100, kMaxLevel = 15;  // below the sound servers' threads
    const bool isRanked = policy == SCHED_RR && periodInMilliseconds > 0;
    // The user's limit may allow only the lowest level.
    return (isRanked && set(int(std::min(kPeriodOfLevel1 / periodInMilliseconds, kMaxLevel)))) || set(0)
               ? 0
               : errno;
}

Scheduling GetScheduling(uint64_t threadNumber) {
    const int policy = sched_getscheduler(pid_t(threadNumber)) & ~SCHED_RESET_ON_FORK;
    if (policy == SCHED_RR || policy == SCHED_FIFO) return Scheduling::kRealTime;
    return policy == SCHED_BATCH ? Scheduling::kBatch : Scheduling::kNormal;
}

}  // namespace platform
