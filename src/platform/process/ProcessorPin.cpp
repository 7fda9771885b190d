#include "platform/process/ProcessorPin.h"

#include <ctime>

namespace platform {

int32_t GetCurrentProcessor() {
    return sched_getcpu();
}

int64_t GetThreadProcessorMicroseconds() {
    timespec time = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return int64_t(time.tv_sec) * 1'000'000 + time.tv_nsec / 1000;
}

ProcessorPin::ProcessorPin(int32_t processor) {
    if (processor < 0 || processor >= CPU_SETSIZE || sched_getaffinity(0, sizeof allowed_, &allowed_) != 0 ||
        !CPU_ISSET(processor, &allowed_))
        return;
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(processor, &one);
    isPinned_ = sched_setaffinity(0, sizeof one, &one) == 0;
}

ProcessorPin::~ProcessorPin() {
    if (isPinned_) sched_setaffinity(0, sizeof allowed_, &allowed_);
}

}  // namespace platform
