// Work that the main thread does once, later. MainThread.h has the class.
#include "core/Errors.h"
#include "core/threads/MainThread.h"

#include <algorithm>
#include <deque>
#include <utility>

namespace {

// Seconds between ticks, about 0.0167. A tick takes one one-shot from the queue, so 60 that are
// posted together need about a second.
constexpr double kTick = 1.0 / 60;

}  // namespace

/// What COneShotMgr manages. Every one-shot in it is owned by it.
struct OneShotQueue {
    struct Started {
        COneShot* oneShot;
        std::unique_ptr<TimerTask> delay;
    };

    // Guards `exists`, `ticks` and `waiting`. The other members need no lock, as only the main
    // thread uses them.
    LXMutex mutex;
    bool exists = false;
    bool ticks = false;
    std::deque<COneShot*> waiting;
    std::vector<Started> started;      // main thread
    std::unique_ptr<TimerTask> timer;  // main thread

    static OneShotQueue& Get() {
        static OneShotQueue* queue = new OneShotQueue;  // threads may post while the process ends
        return *queue;
    }

    void Add(std::unique_ptr<COneShot> oneShot) {
        {
            const StLXLock lock(mutex);
            // Without an instance the one-shot is still owned by the argument and is destroyed
            // without having run.
            if (!exists) return;
            waiting.push_back(oneShot.release());
            // Only the post that turns `ticks` on asks for the timer. It stays on until a tick
            // finds nothing waiting.
            if (std::exchange(ticks, true)) return;
        }
        platform::CallOnMainLoop([this] { StartTicking(); });
    }

    void StartTicking() {
        if (!timer) timer = std::make_unique<TimerTask>([this] { Tick(); });
        timer->Start(kTick, true);
        // The first one-shot is taken at once and not a tick later.
        Tick();
    }

    void Tick() {
        COneShot* next = nullptr;
        {
            const StLXLock lock(mutex);
            if (waiting.empty()) {
                ticks = false;
                timer->Stop();
                return;
            }
            next = waiting.front();
            waiting.pop_front();
        }
        // The lock is released by now, so Execute can take its time while other threads post.
        if (next->delay_ <= 0) return Run(next);
        // The delay counts from this tick, not from the post: behind two others, a delay of 1
        // second ends about 1.03 seconds after the first tick.
        started.push_back({next, std::make_unique<TimerTask>([this, next] { Run(next); })});
        started.back().delay->Start(next->delay_, false);
    }

    void Run(COneShot* oneShot) {
        // Out of the lists before it runs, so that a Clear from inside Execute doesn't delete it a
        // second time.
        Forget(oneShot);
        const std::unique_ptr<COneShot> owner(oneShot);
        CatchAndReport("one-shot", [&] { oneShot->Execute(); });
    }

    void Forget(COneShot* oneShot) {
        {
            const StLXLock lock(mutex);
            std::erase(waiting, oneShot);
        }
        // Erasing the entry destroys its timer too, which would otherwise call Run with a dead
        // pointer.
        if (LXThread::IsMain())
            std::erase_if(started, [&](const Started& entry) { return entry.oneShot == oneShot; });
    }

    void Clear() {
        std::deque<COneShot*> rest;
        {
            const StLXLock lock(mutex);
            exists = ticks = false;
            rest = std::exchange(waiting, {});
        }
        // Both kinds are gathered and the lists emptied before anything is deleted, because each
        // destructor calls Forget, which changes those lists.
        for (const Started& entry : started) rest.push_back(entry.oneShot);
        started.clear();
        timer.reset();
        for (COneShot* oneShot : rest) delete oneShot;
    }
};

COneShot::~COneShot() {
    OneShotQueue::Get().Forget(this);
}

void COneShot::Post(std::unique_ptr<COneShot> oneShot) {
    if (oneShot) OneShotQueue::Get().Add(std::move(oneShot));
}

void COneShot::Post(std::function<void()> call, double delaySeconds) {
    struct Call : COneShot {
        Call(std::function<void()> function, double delay) : COneShot(delay), function(std::move(function)) {}
        void Execute() override { function(); }
        std::function<void()> function;
    };
    Post(std::make_unique<Call>(std::move(call), delaySeconds));
}

void COneShotMgr::CreateInstance() {
    const StLXLock lock(OneShotQueue::Get().mutex);
    OneShotQueue::Get().exists = true;
}

void COneShotMgr::DestroyInstance() {
    OneShotQueue::Get().Clear();
}

// Moves the threads to a controller that the one-shot shares. Threads added after this call are
// spared, and this controller may be gone when the one-shot runs. Without a COneShotMgr instance
// the post is dropped, and the kill with it.
void LXThreadController::KillAllLater(int32_t code) {
    std::unique_lock lock(mutex_);
    auto threads = std::make_shared<LXThreadController>();
    threads->threads_ = std::exchange(threads_, {});
    lock.unlock();
    COneShot::Post([threads, code] { threads->KillAll(code); });
}
