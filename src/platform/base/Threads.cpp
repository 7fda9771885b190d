#include "platform/base/Threads.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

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

}  // namespace platform
