// Work on the main thread: timers, periodicals, one-shots and switches. All of it is served by the main loop,
// in nested and modal loops too.
#pragma once

#include "core/threads/LXThread.h"
#include "platform/base/MainLoop.h"

#include <functional>
#include <memory>

/// A main-loop timer; may be stopped or destroyed inside its own call.
using TimerTask = platform::Timer;

template <class T>
class TTimerTask : public TimerTask {
public:
    TTimerTask(T* object, void (T::*member)()) : TimerTask([object, member] { (object->*member)(); }) {}
};

/// Serves switches to the main thread (below) until the condition holds; false when the deadline comes first.
/// For waits of the main thread. Whoever makes the condition true calls WakeMainThread.
bool ServeSwitchesUntil(LXTime deadline, const std::function<bool()>& holds);
void WakeMainThread();

/// Base of repeated main-thread work. A new one is in no list and has no timer.
class LPeriodical {
public:
    LPeriodical() = default;
    virtual ~LPeriodical();
    LPeriodical(const LPeriodical&) = delete;

    virtual void Tick() = 0;

    // The lists are ticked by the application's idle timer, by mouse tracking and by certain windows. Joining
    // and leaving are allowed on any thread; ticks and own timers belong to the main thread.
    void AddToFirstList();
    void RemoveFromFirstList();
    void AddToSecondList();
    void RemoveFromSecondList();  // also stops the own timer
    void StartTimerWithInterval(double seconds);
    bool IsActive() const;  // in the second list or own timer scheduled

    static void TickFirstList();
    static void TickSecondList();

protected:
    /// For a tick that serves others: in a loop inside it, it may be called again.
    void AllowTicksInside() { isTicking_ = false; }

private:
    void TickNow();
    static void TickList(int list);

    std::unique_ptr<TimerTask> timer_;
    bool isTicking_ = false;
    std::shared_ptr<bool> isAlive_ = std::make_shared<bool>(true);  // read and changed on the main thread
};

/// Ticks both lists; the application makes one with a period of 0.1 seconds, with or without windows.
class CPeriodicalIdleTimer : public LPeriodical {
public:
    explicit CPeriodicalIdleTimer(double period);  // 0: no timer yet
    void Tick() override;
};

/// While one lives, every periodical skips its ticks. Doesn't wait for a tick that is running.
class StSuspendPeriodicals {
public:
    StSuspendPeriodicals();
    ~StSuspendPeriodicals();
    StSuspendPeriodicals(const StSuspendPeriodicals&) = delete;
};

/// A task that runs once on the main loop and is then deleted.
class COneShot {
public:
    explicit COneShot(double delaySeconds = 0) : delay_(delaySeconds) {}
    virtual ~COneShot();  // of a pending one, on the main thread: cancels it
    COneShot(const COneShot&) = delete;
    virtual void Execute() = 0;

    /// Hands it to the manager, from any thread. It runs after its delay and never inside this call.
    static void Post(std::unique_ptr<COneShot> oneShot);
    static void Post(std::function<void()> call, double delaySeconds = 0);

private:
    friend struct OneShotQueue;
    double delay_;
};

/// Starts posted one-shots in posting order, one per tick of 1/60 s. Without it posted ones are deleted, not
/// run.
class COneShotMgr {
public:
    static void CreateInstance();
    static void DestroyInstance();  // deletes what is still queued
};

/// Base of an operation that must run on the main thread.
class CMainThreadSwitcher {
public:
    explicit CMainThreadSwitcher(double delaySeconds = 0) : delay_(delaySeconds) {}
    virtual ~CMainThreadSwitcher() = default;
    virtual int Perform() = 0;

    /// Synchronous: runs Perform on the main loop (directly when already there) and answers its result, -1
    /// when it threw or the main loop has ended. Asynchronous: answers 0 at once and deletes itself when
    /// done.
    int Run(bool asynchronous = false);

private:
    double delay_;
};

int RunOnMainThread(std::function<int()> function);

/// With the flag set and on the main thread, queued switch requests are held back until it ends.
class StBlockMainThreadSwitches {
public:
    explicit StBlockMainThreadSwitches(bool block);
    ~StBlockMainThreadSwitches();
    StBlockMainThreadSwitches(const StBlockMainThreadSwitches&) = delete;

private:
    bool blocks_;
};
