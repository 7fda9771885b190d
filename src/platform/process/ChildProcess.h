// Other programs as children of this process.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace platform {

struct ChildLaunch {
    std::string path;
    std::vector<std::string> arguments = {};  // with the program's name
    std::optional<std::vector<std::string>> environment = {};
    int input = 0, output = 1, error = 2;  // negative: the null device; the child gets no other descriptor
    /// Runs in the child before the program does, so it must not allocate or lock.
    std::function<void(char**& environment)> setUp = {};
};

/// The process id, or -1. A program that can't be run says so on stderr and ends with 127.
int32_t StartChild(const ChildLaunch& launch);

struct ChildEnd {
    enum Kind { kExited, kSignaled, kUnknown } kind = kUnknown;
    int exitCode = 0;
};
/// Waits until the child has ended, and leaves it to be collected: its id stays its own.
void AwaitChild(int32_t process);
/// Nothing while it runs. Afterwards the id may become another process's.
std::optional<ChildEnd> CollectChild(int32_t process);
/// By a signal.
bool IsChildStopped(int32_t process);
/// How long its threads have been ready to run while others had the processors; 0 when the system doesn't
/// tell.
std::chrono::nanoseconds GetChildDelay(int32_t process);
void KillChild(int32_t process);

int32_t GetProcessID();
std::vector<std::string> GetEnvironment();
/// Adds the execute bits that a file lacks; false when it can't be run all the same.
bool MakeExecutable(const std::string& path);

}  // namespace platform
