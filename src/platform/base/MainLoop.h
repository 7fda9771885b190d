// The main loop of the program: timers, calls from other threads, loops inside the loop. Belongs to the main
// thread where nothing else is said.
#pragma once

#include <functional>
#include <memory>

namespace platform {

/// Makes what the main loop and the drawing of text stand on, without a display; does nothing when it is
/// there (a program with windows makes its own first). Timers and loops call it themselves.
void EnsureApplication();

/// Serves the main loop until QuitMainLoop and answers its code.
int RunMainLoop();
void QuitMainLoop(int code = 0);
/// False until RunMainLoop has returned, and again while it runs anew; any thread.
bool HasMainLoopEnded();
/// Has the function called whenever RunMainLoop is about to return; any thread.
void CallWhenMainLoopEnds(std::function<void()> call);
/// Serves the main loop for that long, or with 0 what is waiting.
void RunMainLoopSlice(double seconds);

/// A loop of its own inside the main loop or instead of it, as a modal window needs it; timers and calls go
/// on.
class NestedLoop {
public:
    NestedLoop();
    ~NestedLoop();
    int Run();
    void Quit(int code = 0);

private:
    struct Loop;
    std::unique_ptr<Loop> loop_;
};

/// Has the main loop call the function, one after the other in the order given, from any thread. Whatever it
/// throws is swallowed.
void CallOnMainLoop(std::function<void()> call);

/// Calls a function once or repeatedly. Firings that come late are dropped, never queued up. The timer may be
/// stopped, started anew or destroyed inside its own call; in a loop inside that call it goes on. Whatever
/// the function throws is swallowed.
class Timer {
public:
    explicit Timer(std::function<void()> call);
    ~Timer();
    Timer(const Timer&) = delete;
    void Start(double seconds, bool repeating = false);
    void Stop();
    bool IsScheduled() const;

private:
    struct Clock;
    std::unique_ptr<Clock> clock_;
};

}  // namespace platform
