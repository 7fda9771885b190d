// Threads and locks.
#pragma once

#include "core/Status.h"
#include "core/threads/LXTime.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// Waits for a condition until the deadline and answers whether it holds.
template <class Condition>
bool WaitUntil(std::condition_variable& changed, std::unique_lock<std::mutex>& lock, LXTime deadline,
               Condition holds) {
    constexpr int64_t kYear = 365LL * 24 * 3600 * 1'000'000'000;
    const int64_t span = NanosecondsUntil(deadline);
    if (span < kYear) return changed.wait_for(lock, std::chrono::nanoseconds(span), holds);
    changed.wait(lock, holds);
    return true;
}

/// A recursive mutex with deadlines.
class LXMutex {
public:
    LXMutex() = default;
    LXMutex(const LXMutex&) = delete;
    bool Lock(LXTime deadline = kLXTimeForever);  // true when taken
    void Unlock();                                // by a thread that doesn't own it: changes nothing

private:
    std::mutex mutex_;
    std::condition_variable freed_;
    uint64_t owner_ = 0;  // a thread's number
    int depth_ = 0;
};

/// Holds a mutex for a scope.
class StLXLock {
public:
    explicit StLXLock(LXMutex& mutex) : mutex_(mutex) { mutex_.Lock(); }
    ~StLXLock() { mutex_.Unlock(); }
    StLXLock(const StLXLock&) = delete;

private:
    LXMutex& mutex_;
};

class LXSemaphore {
public:
    explicit LXSemaphore(int count = 0) : count_(count) {}
    void Signal();
    bool Wait(LXTime deadline = kLXTimeForever);

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    int count_;
};

class LXThread;

/// Base of every worker thread of the program.
class LXThreadRunner {
public:
    explicit LXThreadRunner(std::string name) : name_(std::move(name)) {}  // 15 bytes are shown by debuggers
    virtual ~LXThreadRunner() = default;
    LXThreadRunner(const LXThreadRunner&) = delete;

    /// Called once, on the runner's own thread; whatever it throws is swallowed.
    virtual void Run() = 0;
    /// Called on the killing thread, so that a runner can wake its own waits.
    virtual void OnKillWait() {}

    /// Starts the thread. When Run has returned the runner is destroyed, on that same thread. A thread that
    /// cannot be made throws its status, a null runner kErrThreadMisuse.
    static std::shared_ptr<LXThread> Start(std::unique_ptr<LXThreadRunner> runner);

    const std::string& GetName() const { return name_; }

private:
    std::string name_;
};

/// The record of one thread; the main thread has one too.
class LXThread {
public:
    enum State { kMade, kRunning, kEnded };

    static std::shared_ptr<LXThread> GetCurrent();
    static std::shared_ptr<LXThread> GetMain();
    static bool IsMain();

    uint64_t GetID() const { return id_; }
    const std::string& GetName() const { return name_; }
    State GetState() const { return state_.load(std::memory_order_acquire); }

    /// Blocks the calling thread. The main thread goes on serving main-thread switches meanwhile.
    static void SleepMilliseconds(int milliseconds);
    /// True when the thread has ended; serves switches on the main thread as well.
    bool Wait(LXTime deadline = kLXTimeForever);
    /// A request, never a forced end: Run looks at the kill code and returns. The first code stays.
    void Kill(int32_t code);
    int32_t GetKillCode() const { return killCode_.load(std::memory_order_acquire); }  // 0: not killed
    /// True when no runner is left; for the end of the process and for tests.
    static bool WaitForAll(LXTime deadline = kLXTimeForever);

private:
    friend class LXThreadRunner;
    LXThread(std::string name, State state);
    void RunAndEnd(std::unique_ptr<LXThreadRunner> runner);

    const uint64_t id_;
    const std::string name_;
    std::atomic<State> state_;
    std::atomic<int32_t> killCode_ = 0;
    std::mutex mutex_;
    std::condition_variable ended_;
    LXThreadRunner* runner_ = nullptr;  // null once it is being destroyed
};

/// A set of threads that are killed together.
class LXThreadController {
public:
    void Add(const std::shared_ptr<LXThread>& thread);
    void KillAll(int32_t code);
    void KillAllLater(int32_t code);  // from the main thread, by a one-shot

private:
    std::mutex mutex_;
    std::vector<std::weak_ptr<LXThread>> threads_;
};

/// Part of the start of a program; first use does the same.
void LXThreadsInitialize();
