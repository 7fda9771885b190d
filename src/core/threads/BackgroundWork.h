// Slow work that the main thread needs done, without being held by it.
#pragma once

#include "core/Errors.h"
#include "core/threads/LXThread.h"
#include "platform/base/MainLoop.h"

#include <future>

/// Serves the main loop until the thread has ended, and calls `watch` between its slices. To join it behind
/// its result would hold the main thread: a thread without a processor takes its time to end.
inline void ServeMainLoopUntilEnded(const LXThread& thread, const std::function<void()>& watch) {
    while (thread.GetState() != LXThread::kEnded) {
        platform::RunMainLoopSlice(0.001);
        watch();
    }
}

/// For an object whose destructor waits for threads of its own.
template <class Object>
void DestroyInBackground(std::unique_ptr<Object> object) {
    struct Runner : LXThreadRunner {
        explicit Runner(std::unique_ptr<Object> last) : LXThreadRunner("closing"), object(std::move(last)) {}
        void Run() override { object.reset(); }
        std::unique_ptr<Object> object;
    };
    CatchAndReport("closing", [&] { LXThreadRunner::Start(std::make_unique<Runner>(std::move(object))); });
}

/// Runs the function on a thread of its own and serves the main loop until it has returned or thrown. Timers,
/// clicks and scripts come in meanwhile, and `watch` is called between them.
template <class Function>
auto RunInBackground(
    Function function, const std::function<void()>& watch = [] {}) {
    using Result = std::invoke_result_t<Function&>;
    struct Runner : LXThreadRunner {
        explicit Runner(Function work) : LXThreadRunner("background"), task(std::move(work)) {}
        void Run() override { task(); }
        std::packaged_task<Result()> task;
    };
    // This may throw, and once the thread runs nothing may be destroyed that it works with.
    platform::EnsureApplication();
    auto runner = std::make_unique<Runner>(std::move(function));
    std::future<Result> result = runner->task.get_future();
    ServeMainLoopUntilEnded(*LXThreadRunner::Start(std::move(runner)), watch);
    return result.get();
}
