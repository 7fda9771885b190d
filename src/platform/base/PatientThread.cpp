#include "platform/base/PatientThread.h"

#include "platform/base/ReadCancellation.h"
#include "platform/base/Threads.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <utility>

namespace platform {

struct PatientThread::State {
    State(std::string threadName, Work lastWork) : name(std::move(threadName)), last(std::move(lastWork)) {}

    const std::string name;
    Work last;

    std::mutex mutex;
    std::condition_variable changed;
    Work work;
    bool isBusy = false, isEnding = false, hasEnded = false;

    void Run() {
        SetThreadName(name);
        std::unique_lock lock(mutex);
        for (;;) {
            changed.wait(lock, [this] { return isBusy || isEnding; });
            if (!isBusy) break;
            lock.unlock();
            std::exchange(work, nullptr)();
            lock.lock();
            isBusy = false;
            changed.notify_all();
        }
        lock.unlock();
        std::exchange(last, nullptr)();
        lock.lock();
        hasEnded = true;
        changed.notify_all();
    }
};

PatientThread::PatientThread(std::string name, Work last)
    : state_(std::make_shared<State>(std::move(name), std::move(last))) {}

PatientThread::~PatientThread() {
    constexpr Patience kPatience(100'000);
    if (!thread_.joinable()) return;
    std::unique_lock lock(state_->mutex);
    state_->isEnding = true;
    state_->changed.notify_all();
    const bool hasEnded =
        !state_->isBusy && state_->changed.wait_for(lock, kPatience, [this] { return state_->hasEnded; });
    lock.unlock();
    if (hasEnded)
        thread_.join();
    else
        thread_.detach();
}

bool PatientThread::Do(Work work, Patience patience) {
    std::unique_lock lock(state_->mutex);
    if (state_->isBusy) return false;
    try {
        if (!thread_.joinable()) thread_ = std::thread([state = state_] { state->Run(); });
    } catch (const std::system_error&) {  // no thread, no work
        return false;
    }
    state_->work = std::move(work);
    state_->isBusy = true;
    state_->changed.notify_all();
    constexpr Patience kStep(500'000);  // what passes while the program stands still counts for one at most
    const auto isDone = [this] { return !state_->isBusy; };
    for (; !isDone() && patience > Patience(0) && !ReadCancellation::IsCancelled(); patience -= kStep)
        state_->changed.wait_for(lock, std::min(patience, kStep), isDone);
    return isDone();
}

bool PatientThread::IsIdle() const {
    const std::lock_guard lock(state_->mutex);
    return !state_->isBusy;
}

}  // namespace platform
