// Keeps the calling thread on one processor for a scope.
#pragma once

#include <sched.h>

#include <cstdint>

namespace platform {

inline constexpr int32_t kAnyProcessor = -1;

/// kAnyProcessor when the system doesn't tell.
int32_t GetCurrentProcessor();
/// How long the calling thread has run.
int64_t GetThreadProcessorMicroseconds();

/// The thread moves there at once. Does nothing for a processor that the thread may not use.
class ProcessorPin {
public:
    explicit ProcessorPin(int32_t processor);
    ~ProcessorPin();
    ProcessorPin(const ProcessorPin&) = delete;

private:
    cpu_set_t allowed_;
    bool isPinned_ = false;
};

}  // namespace platform
