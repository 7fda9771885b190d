/*
 * Runs worker threads, keeps a record of each and provides the locks. Start counts the runner and
 * gives it to a detached thread, where RunAndEnd runs it, destroys it and marks the record as
 * ended. As nothing can be joined, waits look at a record's state or at the count of runners.
 * Other threads sleep on condition variables for that, while the main thread serves switches and
 * has to be woken by WakeMainThread. Kill stores a code and tells the runner, which must return by
 * itself.
 */
#include "core/threads/LXThread.h"

#include "core/Errors.h"
#include "core/threads/MainThread.h"
#include "platform/base/FileCalls.h"
#include "platform/base/Threads.h"

#include <pthread.h>

#include <system_error>
#include <thread>
#include <utility>

namespace {

/// The worker threads that still have a runner.
struct Runners {
    std::mutex mutex;
    std::condition_variable changed;
    int count = 0;

    static Runners& Get() {
        static Runners* runners = new Runners;  // threads may outlive static objects
        return *runners;
    }

    void Add(int change) {
        const std::lock_guard lock(mutex);
        count += change;
        changed.notify_all();
    }
};

thread_local std::shared_ptr<LXThread> currentThread;

/// Lets the current thread count until Qt and others have freed what they keep for it. They do so behind its
/// function and its `thread_local` objects, and crash when the process ends meanwhile.
void LeaveWhenAllIsFreed() {
    static pthread_key_t key;
    // Only their addresses matter: a value must not be null for its destructor to be called.
    static char firstRound, secondRound;  // of the calls that free thread-specific data
    static const int error = pthread_key_create(&key, [](void* round) {
        // Setting the value again asks for another round of destructors. By the second one, those
        // of the other keys have had their first turn, and the thread is counted out.
        if (round == &firstRound && pthread_setspecific(key, &secondRound) == 0) return;
        Runners::Get().Add(-1);
        WakeMainThread();
    });
    // Without the key the thread is counted out now, or WaitForAll would wait for ever. RunAndEnd
    // wakes the main thread right after.
    if (error || pthread_setspecific(key, &firstRound) != 0) Runners::Get().Add(-1);
}

}  // namespace

bool LXMutex::Lock(LXTime deadline) {
    const uint64_t self = platform::GetThreadNumber();
    std::unique_lock lock(mutex_);
    // The owner passes without waiting and only gets deeper: two Locks need two Unlocks. Owner 0
    // means free.
    if (owner_ != self && !WaitUntil(freed_, lock, deadline, [&] { return owner_ == 0; })) return false;
    owner_ = self;
    ++depth_;
    return true;
}

void LXMutex::Unlock() {
    const std::lock_guard lock(mutex_);
    // The owner is tested first, so a stranger's call leaves `depth_` alone.
    if (owner_ != platform::GetThreadNumber() || --depth_ > 0) return;
    owner_ = 0;
    freed_.notify_one();
}

void LXSemaphore::Signal() {
    const std::lock_guard lock(mutex_);
    // Signals are kept: two of them without a waiter let the next two Waits pass at once.
    ++count_;
    changed_.notify_one();
}

bool LXSemaphore::Wait(LXTime deadline) {
    std::unique_lock lock(mutex_);
    if (!WaitUntil(changed_, lock, deadline, [&] { return count_ > 0; })) return false;
    --count_;
    return true;
}

std::shared_ptr<LXThread> LXThreadRunner::Start(std::unique_ptr<LXThreadRunner> runner) {
    if (!runner) ThrowLException(kErrThreadMisuse);
    std::shared_ptr<LXThread> thread(new LXThread(runner->GetName(), LXThread::kMade));
    // Set before the thread exists, so that a Kill right after Start already reaches OnKillWait.
    thread->runner_ = runner.get();
    // Counted before the thread starts, or WaitForAll could see 0 while one is on its way. A
    // failed start takes it back.
    Runners::Get().Add(1);
    try {
        // FileCalls::Get runs on the starting thread, and the new thread works with what it
        // returned.
        std::thread([thread, runner = std::move(runner), calls = platform::FileCalls::Get()]() mutable {
            const platform::FileCalls::Scope scope(std::move(calls));
            currentThread = thread;
            thread->RunAndEnd(std::move(runner));
        }).detach();
    } catch (const std::system_error& error) {
        Runners::Get().Add(-1);
        ThrowLException(StatusFromErrno(error.code().value()));
    }
    return thread;
}

void LXThread::RunAndEnd(std::unique_ptr<LXThreadRunner> runner) {
    platform::SetThreadName(name_);
    state_ = kRunning;
    CatchAndReport(name_.c_str(), [&] { runner->Run(); });
    {
        // Waits for a Kill that is inside OnKillWait. Later ones find null and leave the dying
        // runner alone.
        const std::lock_guard lock(mutex_);
        runner_ = nullptr;
    }
    // Before kEnded, so that whoever sees the thread ended knows that the runner's destructor is
    // through. No lock is held, as that destructor may take long.
    runner.reset();
    {
        const std::lock_guard lock(mutex_);
        // Set under the lock although it is atomic: a waiter that has just tested the state would
        // otherwise miss the notification and sleep on.
        state_ = kEnded;
        ended_.notify_all();
    }
    LeaveWhenAllIsFreed();
    // The main thread doesn't wait on `ended_` but in ServeSwitchesUntil, which tests its
    // condition again when woken.
    WakeMainThread();
}

LXThread::LXThread(std::string name, State state)
    : id_([] {
          static std::atomic<uint64_t> last = 0;
          return ++last;
      }()),
      name_(std::move(name)),
      state_(state) {}

std::shared_ptr<LXThread> LXThread::GetCurrent() {
    if (IsMain()) return GetMain();
    // A thread of a library that calls us gets its record now.
    if (!currentThread) currentThread.reset(new LXThread("", kRunning));
    return currentThread;
}

std::shared_ptr<LXThread> LXThread::GetMain() {
    static const std::shared_ptr<LXThread> main(new LXThread("main", kRunning));
    return main;
}

bool LXThread::IsMain() {
    return platform::IsMainThread();
}

void LXThread::SleepMilliseconds(int milliseconds) {
    if (milliseconds <= 0) return;
    // The condition doesn't come true, so this ends at the deadline: 5 milliseconds are 5,000,000
    // nanoseconds.
    if (IsMain())
        ServeSwitchesUntil(GetCurrentLXTime() + milliseconds * 1'000'000LL, [] { return false; });
    else
        std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

bool LXThread::Wait(LXTime deadline) {
    if (IsMain()) return ServeSwitchesUntil(deadline, [this] { return GetState() == kEnded; });
    std::unique_lock lock(mutex_);
    return WaitUntil(ended_, lock, deadline, [this] { return GetState() == kEnded; });
}

void LXThread::Kill(int32_t code) {
    int32_t none = 0;
    // Succeeds only while the code is 0: Kill(5) and then Kill(7) leave 5. It is stored before
    // OnKillWait, so a runner woken by that sees it.
    killCode_.compare_exchange_strong(none, code);
    // Keeps the runner from being destroyed during OnKillWait, which therefore must not wait for
    // this thread to end.
    const std::lock_guard lock(mutex_);
    if (runner_) runner_->OnKillWait();
}

// A worker started by LXThreadRunner is in the count itself, so it would not see 0 from here.
bool LXThread::WaitForAll(LXTime deadline) {
    Runners& runners = Runners::Get();
    if (IsMain()) {
        return ServeSwitchesUntil(deadline, [&] {
            const std::lock_guard lock(runners.mutex);
            return runners.count == 0;
        });
    }
    std::unique_lock lock(runners.mutex);
    return WaitUntil(runners.changed, lock, deadline, [&] { return runners.count == 0; });
}

void LXThreadController::Add(const std::shared_ptr<LXThread>& thread) {
    const std::lock_guard lock(mutex_);
    threads_.push_back(thread);
}

void LXThreadController::KillAll(int32_t code) {
    std::unique_lock lock(mutex_);
    // Emptied under the lock and killed outside it, so that OnKillWait doesn't hold up Add. A
    // second call reaches only threads added since, and records that are gone are passed over.
    const auto threads = std::exchange(threads_, {});
    lock.unlock();
    for (const auto& thread : threads)
        if (const auto living = thread.lock()) living->Kill(code);
}

void LXThreadsInitialize() {
    LXThread::GetMain();
}
