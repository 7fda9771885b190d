// A mutex with deadlines, and a condition whose every signal wakes exactly one chosen waiter.
#pragma once

#include "Lib/AV/runtime/AVTime.h"

#include <condition_variable>
#include <list>
#include <mutex>

namespace av {

class AVMutex {
public:
    AVMutex() = default;
    AVMutex(const AVMutex&) = delete;
    bool Lock(LXTime deadline = kAVTimeForever);  // true when taken
    /// -1 waits without a limit, 0 tries once.
    bool LockWithTimeout(int32_t milliseconds);
    void Unlock();
    // For std::lock_guard and its like.
    void lock() { Lock(); }
    void unlock() { Unlock(); }

private:
    std::mutex mutex_;
    std::condition_variable free_;
    bool locked_ = false;
};

/// Counts its owner's locks and is held at one level whatever their number, so that a wait gives it up
/// completely.
class AVRecursiveMutex {
public:
    bool Lock(LXTime deadline = kAVTimeForever);
    bool LockWithTimeout(int32_t milliseconds);
    void Unlock();
    void lock() { Lock(); }
    void unlock() { Unlock(); }

private:
    friend class AVCondition;
    AVMutex mutex_;
    std::atomic<uint64_t> owner_ = 0;
    int32_t depth_ = 0;
};

/// The caller holds the mutex it passes.
class AVCondition {
public:
    bool Wait(AVMutex& mutex) { return WaitUntil(mutex, kAVTimeForever); }
    /// True when this thread was signalled, false when the deadline passed first.
    bool WaitUntil(AVMutex& mutex, LXTime deadline);
    bool Wait(AVRecursiveMutex& mutex) { return WaitUntil(mutex, kAVTimeForever); }
    bool WaitUntil(AVRecursiveMutex& mutex, LXTime deadline);
    /// Wakes the oldest waiter that isn't signalled yet; a signal without a waiter is lost.
    void Signal();
    void Broadcast();

private:
    struct Waiter {
        std::condition_variable woken;
        bool signalled = false;
    };
    std::mutex mutex_;
    std::list<Waiter*> waiters_;  // in arrival order
};

}  // namespace av
