// Other threads have work done on the main thread, and wait for it. MainThread.h has the class.
#include "core/Errors.h"
#include "core/threads/MainThread.h"

#include <algorithm>
#include <chrono>
#include <list>
#include <utility>

namespace {

using SteadyClock = std::chrono::steady_clock;

/// The switches that wait for the main thread, in the order of their requests. They are served by the main
/// loop and by waits of the main thread, whichever comes first.
class SwitchQueue {
public:
    static SwitchQueue& Get() {
        static SwitchQueue* queue = new SwitchQueue;  // threads may ask while the process ends
        return *queue;
    }

    /// Owns the switcher and answers 0, or waits for its result.
    int Run(CMainThreadSwitcher* switcher, double delay, bool asynchronous) {
        Request request{switcher, SteadyClock::now() + std::chrono::duration_cast<SteadyClock::duration>(
                                                           std::chrono::duration<double>(delay))};
        Reply reply;
        if (!asynchronous) request.reply = &reply;
        std::unique_lock lock(mutex_);
        if (platform::HasMainLoopEnded()) {
            lock.unlock();
            if (asynchronous) delete switcher;
            return asynchronous ? 0 : -1;
        }
        requests_.push_back(request);
        ++wakes_;
        lock.unlock();  // or the main thread wakes up only to wait for it
        changed_.notify_all();
        platform::CallOnMainLoop([] { Get().ServeFromLoop(); });
        if (asynchronous) return 0;
        lock.lock();
        reply.given.wait(lock, [&] { return reply.isGiven; });
        return reply.result;
    }

    // What follows belongs to the main thread, but Wake.

    bool ServeUntil(LXTime deadline, const std::function<bool()>& holds) {
        const int64_t span = NanosecondsUntil(deadline);
        const auto end = SteadyClock::now() + std::chrono::nanoseconds(std::min<int64_t>(span, kMaxLength));
        for (;;) {
            std::unique_lock lock(mutex_);
            const uint64_t seen = wakes_;
            lock.unlock();
            if (holds()) return true;
            if (ServeNext()) continue;
            if (SteadyClock::now() >= end) return false;
            lock.lock();
            changed_.wait_until(lock, std::min(end, FirstDue()), [&] { return wakes_ != seen; });
        }
    }

    void Wake() {
        {
            const std::lock_guard lock(mutex_);
            ++wakes_;
        }
        changed_.notify_all();
    }

    void Block(int change) {
        blocks_ += change;
        if (blocks_ > 0) return;
        const std::lock_guard lock(mutex_);
        for (size_t i = 0; i < requests_.size(); ++i) platform::CallOnMainLoop([] { Get().ServeFromLoop(); });
    }

private:
    static constexpr int64_t kMaxLength = int64_t(1) << 60;  // nanoseconds; 36 years

    struct Reply {
        std::condition_variable given;
        bool isGiven = false;
        int result = -1;
    };
    struct Request {
        CMainThreadSwitcher* switcher;
        SteadyClock::time_point due;
        Reply* reply = nullptr;  // null: nobody waits, and the switcher is ours
    };

    SwitchQueue() {
        platform::CallWhenMainLoopEnds([this] { AnswerAll(); });
    }

    SteadyClock::time_point FirstDue() const {
        auto first = SteadyClock::time_point::max();
        for (const Request& request : requests_) first = std::min(first, request.due);
        return blocks_ > 0 ? SteadyClock::time_point::max() : first;
    }

    /// False when nothing is due.
    bool ServeNext() {
        std::unique_lock lock(mutex_);
        const auto now = SteadyClock::now();
        const auto next = std::find_if(requests_.begin(), requests_.end(),
                                       [&](const Request& request) { return request.due <= now; });
        if (blocks_ > 0 || next == requests_.end()) return false;
        const Request request = *next;
        requests_.erase(next);
        lock.unlock();
        int result = -1;
        CatchAndReport("main-thread switch", [&] { result = request.switcher->Perform(); });
        Answer(request, result);
        return true;
    }

    void ServeFromLoop() {
        ServeNext();
        const std::lock_guard lock(mutex_);
        const auto now = SteadyClock::now();
        const auto due = FirstDue();
        // Those that are due already have a call of their own under way.
        if (due <= now || due == SteadyClock::time_point::max()) return;
        if (!delayTimer_) delayTimer_ = std::make_unique<platform::Timer>([this] { ServeFromLoop(); });
        delayTimer_->Start(std::chrono::duration<double>(due - now).count());
    }

    void Answer(const Request& request, int result) {
        if (!request.reply) {
            delete request.switcher;
            return;
        }
        const std::lock_guard lock(mutex_);
        request.reply->result = result;
        request.reply->isGiven = true;
        request.reply->given.notify_one();
    }

    void AnswerAll() {
        std::unique_lock lock(mutex_);
        const auto requests = std::exchange(requests_, {});
        lock.unlock();
        for (const Request& request : requests) Answer(request, -1);
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::list<Request> requests_;
    uint64_t wakes_ = 0;
    int blocks_ = 0;
    std::unique_ptr<platform::Timer> delayTimer_;
};

}  // namespace

int CMainThreadSwitcher::Run(bool asynchronous) {
    if (asynchronous || !LXThread::IsMain()) return SwitchQueue::Get().Run(this, delay_, asynchronous);
    int result = -1;
    CatchAndReport("main-thread switch", [&] { result = Perform(); });
    return result;
}

int RunOnMainThread(std::function<int()> function) {
    struct Switcher : CMainThreadSwitcher {
        std::function<int()> function;
        int Perform() override { return function(); }
    } switcher;
    switcher.function = std::move(function);
    return switcher.Run();
}

bool ServeSwitchesUntil(LXTime deadline, const std::function<bool()>& holds) {
    return SwitchQueue::Get().ServeUntil(deadline, holds);
}

void WakeMainThread() {
    SwitchQueue::Get().Wake();
}

StBlockMainThreadSwitches::StBlockMainThreadSwitches(bool block) : blocks_(block && LXThread::IsMain()) {
    if (blocks_) SwitchQueue::Get().Block(1);
}

StBlockMainThreadSwitches::~StBlockMainThreadSwitches() {
    if (blocks_) SwitchQueue::Get().Block(-1);
}
