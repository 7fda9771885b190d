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
/// 0 or the system's error number. The threads that a real-time thread makes are ordinary ones. Of two
/// real-time threads the one that has work more often goes first; a period of 0 is unknown, and goes last.
int SetScheduling(uint64_t threadNumber, Scheduling scheduling, double periodInMilliseconds = 0);
Scheduling GetScheduling(uint64_t threadNumber);

}  // namespace platform
