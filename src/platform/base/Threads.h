// The calling thread, as the operating system sees it.
#pragma once

#include <cstdint>
#include <string>

namespace platform {

bool IsMainThread();
uint64_t GetThreadNumber();
void SetThreadName(const std::string& name);  // 15 bytes are shown

enum class ThreadPriority { kNormal, kLow, kLowest };
/// A thread can give up priority, not gain it back.
void SetThreadPriority(ThreadPriority priority);

/// Unlike its priority, a thread's scheduling can be changed back. Batch threads never preempt others.
enum class Scheduling { kBatch, kNormal, kRealTime };
/// 0 or the system's error number. The threads that a real-time thread makes are ordinary ones.
int SetScheduling(uint64_t threadNumber, Scheduling scheduling);
Scheduling GetScheduling(uint64_t threadNumber);

}  // namespace platform
