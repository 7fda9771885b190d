// The worker threads of the AV library, their priorities, and groups that change priority together.
#pragma once

#include "platform/base/Threads.h"

#include <array>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace av {

/// How a thread wants to be scheduled. A value; the subclasses only construct it.
class AVThreadPriority {
public:
    bool IsNone() const { return !scheduling_; }
    /// 0 or the system's error number. Ordinary users are refused real time, and nobody depends on it.
    int Apply(uint64_t threadNumber) const;

protected:
    explicit AVThreadPriority(std::optional<platform::Scheduling> scheduling, double period = 0)
        : scheduling_(scheduling), period_(period) {}

private:
    std::optional<platform::Scheduling> scheduling_;
    double period_;
};

struct AVThreadPriorityNone : AVThreadPriority {
    AVThreadPriorityNone() : AVThreadPriority(std::nullopt) {}
};

struct AVPThreadPriority : AVThreadPriority {
    enum Policy { kTimeSharing = 1, kRoundRobin = 2, kFirstInFirstOut = 4 };
    static constexpr int32_t kLowest = 0, kNormal = 31;

    AVPThreadPriority(int32_t priority, int32_t policy);
    static AVPThreadPriority FromThread(uint64_t threadNumber);

private:
    explicit AVPThreadPriority(platform::Scheduling scheduling) : AVThreadPriority(scheduling) {}
};

/// For work with deadlines that comes every so many milliseconds.
struct AVRealTimePriority : AVThreadPriority {
    explicit AVRealTimePriority(double period = 15)
        : AVThreadPriority(platform::Scheduling::kRealTime, period) {}
};

/// For the calling thread.
inline int AVSetThreadPriority(const AVThreadPriority& priority) {
    return priority.Apply(platform::GetThreadNumber());
}

/// An overriding priority lies over the standing one until it is set to none.
enum AVPrioritySlot { kStandingPriority, kOverridingPriority };

class AVThreadGroup;

/// Runs its work once, from Start on; what the work throws is swallowed. The owner asks the work to end, by
/// the work's own means, before it joins or destroys the thread.
class AVThread {
public:
    class Runner;

    AVThread(std::string name, AVThreadGroup* group, std::function<void()> work);
    ~AVThread();  // joins
    AVThread(const AVThread&) = delete;

    /// Only the first call counts. Throws kErrThreadMisuse when the system has no thread to give.
    void Start();
    void Join();
    bool IsCurrent() const;
    void SetPriority(const AVThreadPriority& priority, AVPrioritySlot slot = kStandingPriority);

private:
    void ThreadMain();
    void ApplyPriority();

    const std::string name_;
    AVThreadGroup* const group_;
    const std::function<void()> work_;
    std::thread thread_;
    std::once_flag started_;

    mutable std::mutex mutex_;
    uint64_t number_ = 0;  // while the work runs
    std::array<AVThreadPriority, 2> priorities_{AVThreadPriorityNone(), AVThreadPriorityNone()};
};

/// Base of a worker with a thread of its own. The subclass or its owner joins before the subclass's members
/// go.
class AVThread::Runner {
public:
    Runner(std::string name, AVThreadGroup* group) : thread_(std::move(name), group, [this] { Run(); }) {}
    virtual ~Runner() = default;

    virtual void Run() = 0;
    void Start() { thread_.Start(); }
    void Join() { thread_.Join(); }
    bool IsCurrent() const { return thread_.IsCurrent(); }
    void SetPriority(const AVThreadPriority& priority, AVPrioritySlot slot = kStandingPriority) {
        thread_.SetPriority(priority, slot);
    }

private:
    AVThread thread_;
};

/// Joins at the end of a scope in which the work is asked to end.
template <class Thread>
class StAVThreadJoin {
public:
    explicit StAVThreadJoin(Thread& thread) : thread_(thread) {}
    ~StAVThreadJoin() { thread_.Join(); }
    StAVThreadJoin(const StAVThreadJoin&) = delete;

private:
    Thread& thread_;
};

/// Outlives its members. Threads that come later get the group's priorities too.
class AVThreadGroup {
public:
    void SetPriority(const AVThreadPriority& priority, AVPrioritySlot slot);

private:
    friend class AVThread;
    void AddThread(AVThread& thread);
    void RemoveThread(AVThread& thread);

    std::mutex mutex_;
    std::vector<AVThread*> threads_;
    std::array<AVThreadPriority, 2> priorities_{AVThreadPriorityNone(), AVThreadPriorityNone()};
};

}  // namespace av
