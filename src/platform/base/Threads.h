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

}  // namespace platform
