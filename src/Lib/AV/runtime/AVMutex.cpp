/*
 * Builds locks with deadlines from a flag guarded by a std::mutex, which is held only for moments,
 * while the flag says who may go on. The recursive lock adds an owner and a depth on top. A
 * condition queues one Waiter per waiting thread, each with its own std::condition_variable, so
 * that a signal can pick its thread.
 */
#include "Lib/AV/runtime/AVMutex.h"

#include <chrono>
#include <utility>

namespace av {

namespace {

/// Waits until the test holds or the deadline has passed; answers the test.
template <class Test>
bool WaitFor(std::condition_variable& condition, std::unique_lock<std::mutex>& lock, LXTime deadline,
             Test test) {
    // Forever is a special value and isn't turned into a point in time.
    if (deadline == kAVTimeForever) {
        condition.wait(lock, test);
        return true;
    }
    // The system clock's wait is the one that the thread sanitizer knows; the span comes from the steady
    // clock.
    const auto end = std::chrono::system_clock::now() + std::chrono::nanoseconds(NanosecondsUntil(deadline));
    // The test is made once more at the deadline, so a signal that arrives just then still counts.
    return condition.wait_until(lock, end, test);
}

// The product is made in 64 bits: 3000 ms is 3,000,000,000 ns, too much for int32_t. Negative
// values other than -1 give a deadline already past.
LXTime DeadlineIn(int32_t milliseconds) {
    if (milliseconds == -1) return kAVTimeForever;
    return milliseconds == 0 ? kAVTimeNow : AVNowNanoseconds() + int64_t(milliseconds) * 1'000'000;
}

// The address of a thread's own variable differs between living threads and is never 0, which
// leaves 0 to mean no owner.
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
    return Lock(DeadlineIn(milliseconds));
}

void AVMutex::Unlock() {
    std::lock_guard lock(mutex_);
    locked_ = false;
    free_.notify_one();
}

bool AVRecursiveMutex::Lock(LXTime deadline) {
    // Relaxed order is enough: only this thread stores its own number, so a match means that it
    // holds the lock. depth_ is touched by the holder alone.
    if (owner_.load(std::memory_order_relaxed) != CurrentThread()) {
        if (!mutex_.Lock(deadline)) return false;
        owner_.store(CurrentThread(), std::memory_order_relaxed);
    }
    ++depth_;
    return true;
}

bool AVRecursiveMutex::LockWithTimeout(int32_t milliseconds) {
    return Lock(DeadlineIn(milliseconds));
}

void AVRecursiveMutex::Unlock() {
    // Only the outermost unlock goes on. The owner is cleared before mutex_ is released, or the
    // store could overwrite the next owner's number.
    if (--depth_ > 0) return;
    owner_.store(0, std::memory_order_relaxed);
    mutex_.Unlock();
}

bool AVCondition::WaitUntil(AVMutex& mutex, LXTime deadline) {
    Waiter waiter;
    bool signalled;
    {
        std::unique_lock lock(mutex_);
        // The waiter is queued before the caller's mutex is released, and mutex_ is held until the
        // wait begins, so a signal sent in between isn't lost.
        waiters_.push_back(&waiter);
        mutex.Unlock();
        signalled = WaitFor(waiter.woken, lock, deadline, [&] { return waiter.signalled; });
        waiters_.remove(&waiter);
    }
    // Taking the mutex again has no deadline, so the call may return later than asked, but always
    // with the mutex held.
    mutex.Lock();
    return signalled;
}

bool AVCondition::WaitUntil(AVRecursiveMutex& mutex, LXTime deadline) {
    // A lock taken three times is given up at once and has depth 3 again afterwards. Owner and
    // depth are written only while mutex_ is held.
    const int32_t depth = std::exchange(mutex.depth_, 0);
    mutex.owner_.store(0, std::memory_order_relaxed);
    const bool signalled = WaitUntil(mutex.mutex_, deadline);
    mutex.owner_.store(CurrentThread(), std::memory_order_relaxed);
    mutex.depth_ = depth;
    return signalled;
}

void AVCondition::Signal() {
    std::lock_guard lock(mutex_);
    for (Waiter* waiter : waiters_) {
        // A signalled waiter may not have run yet and still be in the list. Skipping it makes two
        // quick signals wake two threads.
        if (waiter->signalled) continue;
        waiter->signalled = true;
        // Notifying under mutex_ keeps the Waiter alive, since it is on the waiting thread's stack
        // and leaves the list under the same lock.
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
