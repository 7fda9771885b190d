// Calls that may hang, as those of sound servers and dead disks do.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <thread>

namespace platform {

/// Does one piece of work after the other on a thread of its own, and is left behind when that takes too
/// long. The work owns all that it touches. One thread at a time.
class PatientThread {
public:
    using Work = std::function<void()>;
    using Patience = std::chrono::microseconds;

    /// `last` is done before the thread ends, however late that is.
    PatientThread(std::string name, Work last);
    /// Waits for that long, unless it is late already.
    ~PatientThread();

    /// False when the work isn't done within that time, or the caller's reading is cancelled: then it goes
    /// on, and until it is done this answers false at once.
    bool Do(Work work, Patience patience);
    /// The last work is done.
    bool IsIdle() const;

private:
    struct State;

    const std::shared_ptr<State> state_;
    std::thread thread_;  // from the first work on
};

}  // namespace platform
