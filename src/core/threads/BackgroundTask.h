// Work on a thread of its own whose result nobody may want any more by the time it is there.
#pragma once

#include "core/Errors.h"
#include "core/threads/LXThread.h"

#include <functional>
#include <future>

/// Asked now and then by long work, which ends soon when the answer is true.
using IsCancelled = std::function<bool()>;

/// Destroying it cancels the work and doesn't wait, so the work must own all that it uses. Work that throws
/// has an empty result.
template <class Result>
class BackgroundTask {
public:
    using Work = std::function<Result(const IsCancelled&)>;

    BackgroundTask(std::string name, Work work) {
        auto runner = std::make_unique<Runner>(std::move(name), std::move(work));
        result_ = runner->result.get_future().share();
        thread_ = LXThreadRunner::Start(std::move(runner));
    }
    ~BackgroundTask() { Cancel(); }
    BackgroundTask(const BackgroundTask&) = delete;

    void Cancel() { thread_->Kill(kErrCancelled); }
    bool IsDone() const { return result_.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }
    const std::shared_future<Result>& GetResult() const { return result_; }

private:
    struct Runner : LXThreadRunner {
        Runner(std::string name, Work task) : LXThreadRunner(std::move(name)), work(std::move(task)) {}
        void Run() override {
            const IsCancelled isCancelled = [thread = LXThread::GetCurrent()] {
                return thread->GetKillCode() != 0;
            };
            Result made{};
            const OSStatus status = CatchStatus(GetName().c_str(), [&] { made = work(isCancelled); });
            result.set_value(status == noErr ? std::move(made) : Result{});
        }

        Work work;
        std::promise<Result> result;
    };

    std::shared_future<Result> result_;
    std::shared_ptr<LXThread> thread_;
};
