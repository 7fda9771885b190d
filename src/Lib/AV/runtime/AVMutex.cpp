#include "Lib/AV/runtime/AVMutex.h"

#include <chrono>
#include <utility>

namespace av {

namespace {

/// Waits until the test holds or the deadline has passed; answers the test.
template <class Test>
bool WaitFor(std::condition_variable& condition, std::unique_lock<std::mutex>& lock, LXTime deadline,
             Test test) {
    if (deadline == kAVTimeForever) {
        condition.wait(lock, test);
        return true;
    }
    // The system clock's wait is the one that the thread sanitizer knows; the span comes from the steady
    // clock.
    const auto end = std::chrono::system_clock::now() + std::chrono::nanoseconds(NanosecondsUntil(deadline));
    return condition.wait_until(lock, end, test);
}

uint64_t CurrentThread() {
    thread_local const char mark = 0;
    return uint64_t(uintptr_t(&mark));
}

}  // namespace

bool AVMutex::Lock(LXTime deadline) {
    std::unique_lock lock(mutex_);
    if (locked_ && (deadline == kAVTimeNow || !WaitFor(free_, lock, deadline, [this] { return !locked_; }))) {
        return false;
    }
    locked_ = true;
    return true;
}

bool AVMutex::LockWithTimeout(int32_t milliseconds) {
    if (milliseconds == -1) return Lock(kAVTimeForever);
    if (milliseconds == 0) return Lock(kAVTimeNow);
    return Lock(AVNowNanoseconds() + int64_t(milliseconds) * 1'000'000);
}

void AVMutex::Unlock() {
    std::lock_guard lock(mutex_);
    locked_ = false;
    free_.notify_one();
}

void AVRecursiveMutex::LockCounted() {
    if (owner_.load(std::memory_order_relaxed) != CurrentThread()) {
        mutex_.Lock();
        owner_.store(CurrentThread(), std::memory_order_relaxed);
    }
    ++depth_;
}

void AVRecursiveMutex::UnlockCounted() {
    if (--depth_ > 0) return;
    owner_.store(0, std::memory_order_relaxed);
    mutex_.Unlock();
}

bool AVCondition::WaitUntil(AVMutex& mutex, LXTime deadline) {
    Waiter waiter;
    bool signalled;
    {
        std::unique_lock lock(mutex_);
        waiters_.push_back(&waiter);
        mutex.Unlock();
        signalled = WaitFor(waiter.woken, lock, deadline, [&] { return waiter.signalled; });
        waiters_.remove(&waiter);
    }
    mutex.Lock();
    return signalled;
}

void AVCondition::WaitRecursive(AVRecursiveMutex& mutex) {
    const int32_t depth = std::exchange(mutex.depth_, 0);
    mutex.owner_.store(0, std::memory_order_relaxed);
    WaitUntil(mutex.mutex_, kAVTimeForever);
    mutex.owner_.store(CurrentThread(), std::memory_order_relaxed);
    mutex.depth_ = depth;
}

void AVCondition::Signal() {
    std::lock_guard lock(mutex_);
    for (Waiter* waiter : waiters_) {
        if (waiter->signalled) continue;
        waiter->signalled = true;
        waiter->woken.notify_one();
        return;
    }
}

void AVCondition::Broadcast() {
    std::lock_guard lock(mutex_);
    for (Waiter* waiter : waiters_) {
        waiter->signalled = true;
        waiter->woken.notify_one();
    }
}

}  // namespace av
