#include "core/threads/MainThread.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

#include <functional>
#include <numeric>
#include <thread>

namespace {

/// Serves the main loop until the condition holds.
void LoopUntil(const std::function<bool()>& holds) {
    const auto end = std::chrono::steady_clock::now() + kPatience;
    while (!holds() && std::chrono::steady_clock::now() < end) platform::RunMainLoopSlice(0.002);
    EXPECT_TRUE(holds());
}

class Periodical : public LPeriodical {
public:
    explicit Periodical(std::function<void()> tick) : tick_(std::move(tick)) {}
    void Tick() override { tick_(); }

private:
    std::function<void()> tick_;
};

/// Threads that each switch to the main thread often, and count what really ran there.
class Switchers {
public:
    static constexpr int kThreads = 6, kSwitches = 200;

    Switchers() {
        for (int i = 0; i < kThreads; ++i)
            threads_.emplace_back([this, i] {
                for (int round = 0; round < kSwitches; ++round) {
                    const int number = i * kSwitches + round;
                    const int answer = RunOnMainThread([&] {
                        EXPECT_TRUE(LXThread::IsMain());
                        ++count_;  // no lock: only the main thread touches it
                        return number;
                    });
                    EXPECT_EQ(answer, number);
                }
                ++ended_;
                WakeMainThread();
            });
    }
    ~Switchers() {
        for (std::thread& thread : threads_) thread.join();
        EXPECT_EQ(count_, kThreads * kSwitches);
    }
    bool HaveEnded() const { return ended_ == kThreads; }

private:
    int count_ = 0;
    std::atomic<int> ended_ = 0;
    std::vector<std::thread> threads_;
};

}  // namespace

TEST(MainThread, SwitchesFromManyThreads) {
    {
        Switchers switchers;
        LoopUntil([&] { return switchers.HaveEnded(); });
    }
    {
        // In a loop inside a call of the main loop.
        Switchers switchers;
        bool done = false;
        platform::CallOnMainLoop([&] {
            LoopUntil([&] { return switchers.HaveEnded(); });
            done = true;
        });
        LoopUntil([&] { return done; });
    }
    {
        // While the main thread sleeps.
        Switchers switchers;
        while (!switchers.HaveEnded()) LXThread::SleepMilliseconds(5);
    }
    {
        // While it waits for a thread that needs it.
        struct Runner : LXThreadRunner {
            Runner() : LXThreadRunner("needs main") {}
            void Run() override {
                EXPECT_EQ(RunOnMainThread([] { return 5; }), 5);
            }
        };
        EXPECT_TRUE(LXThreadRunner::Start(std::make_unique<Runner>())->Wait());
    }
}

TEST(MainThread, SwitchesWaitWhileBlockedAndEndWithTheMainLoop) {
    std::atomic<bool> served = false;
    std::thread worker;
    {
        const StBlockMainThreadSwitches outer(true), inner(true), none(false);
        worker = std::thread([&] { RunOnMainThread([&] { return served = true; }); });
        LXThread::SleepMilliseconds(20);
        platform::RunMainLoopSlice(0.02);
        EXPECT_FALSE(served);
        EXPECT_EQ(RunOnMainThread([] { return 3; }), 3);
    }
    LoopUntil([&] { return served.load(); });
    worker.join();

    struct Switcher : CMainThreadSwitcher {
        explicit Switcher(int& deleted, double delay = 0) : CMainThreadSwitcher(delay), deleted(deleted) {}
        ~Switcher() override { ++deleted; }
        int Perform() override { throw 1; }
        int& deleted;
    };
    int deleted = 0;
    EXPECT_EQ((new Switcher(deleted))->Run(true), 0);
    EXPECT_EQ(deleted, 0) << "never inside the call";
    EXPECT_EQ((new Switcher(deleted, 0.005))->Run(true), 0);
    LoopUntil([&] { return deleted == 2; });
    EXPECT_EQ(Switcher(deleted).Run(), -1);

    // The loop ends while one switch is held back; the next ones come too late.
    std::atomic<int> answer = 0;
    {
        const StBlockMainThreadSwitches block(true);
        worker = std::thread([&] {
            answer = RunOnMainThread([] { return 1; });
            EXPECT_EQ(RunOnMainThread([] { return 1; }), -1);
        });
        TimerTask end([] { platform::QuitMainLoop(4); });
        end.Start(0.02);
        EXPECT_EQ(platform::RunMainLoop(), 4);
        worker.join();
    }
    EXPECT_EQ(answer, -1);
    EXPECT_EQ((new Switcher(deleted))->Run(true), 0);
    EXPECT_EQ(deleted, 4);

    worker = std::thread([&] {
        while (RunOnMainThread([] { return 1; }) != 1) std::this_thread::yield();
        answer = 1;
        platform::CallOnMainLoop([] { platform::QuitMainLoop(); });
    });
    EXPECT_EQ(platform::RunMainLoop(), 0);
    worker.join();
    EXPECT_EQ(answer, 1) << "served again when the loop runs again";
}

TEST(TimerTask, GoesOnInsideItsOwnCallAndDropsLateFirings) {
    int calls = 0, depth = 0, greatest = 0;
    std::unique_ptr<TimerTask> timer;
    timer = std::make_unique<TimerTask>([&] {
        greatest = std::max(greatest, ++depth);
        if (++calls == 1) LoopUntil([&] { return calls >= 3; });
        if (calls == 5) {
            timer.reset();
            platform::RunMainLoopSlice(0.01);
        }
        --depth;
        throw 1;
    });
    timer->Start(0.002, true);
    EXPECT_TRUE(timer->IsScheduled());
    LoopUntil([&] { return !timer; });
    EXPECT_EQ(calls, 5);
    EXPECT_EQ(greatest, 2);

    int late = 0;
    TimerTask quick([&] { ++late; });
    quick.Start(0.005, true);
    std::this_thread::sleep_for(std::chrono::milliseconds(60));
    platform::RunMainLoopSlice(0);
    EXPECT_EQ(late, 1);
}

TEST(COneShot, RunInPostingOrderAndNeverInsideThePost) {
    COneShot::Post([] { ADD_FAILURE() << "there is no manager"; });
    COneShotMgr::CreateInstance();
    std::vector<int> order;
    COneShot::Post([&] { order.push_back(-1); }, 3600);  // holds nobody up
    for (int i = 0; i < 5; ++i)
        COneShot::Post([&, i] {
            order.push_back(i);
            // A loop inside goes on with the others.
            if (i == 1) LoopUntil([&] { return order.size() == 5; });
            if (i == 2) throw 1;
        });
    EXPECT_TRUE(order.empty());
    LoopUntil([&] { return order.size() == 5; });
    const auto posted = std::chrono::steady_clock::now();
    COneShot::Post([&] { order.push_back(5); }, 0.1);
    LoopUntil([&] { return order.size() == 6; });
    EXPECT_GE(std::chrono::steady_clock::now() - posted, std::chrono::milliseconds(95));
    EXPECT_EQ(order, (std::vector<int>{0, 1, 2, 3, 4, 5}));

    // From many threads at once: each one's in its order.
    constexpr int kThreads = 4, kPosts = 8;
    std::vector<int> last(kThreads, -1);
    int count = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([&, i] {
            for (int round = 0; round < kPosts; ++round)
                COneShot::Post([&, i, round] {
                    EXPECT_EQ(std::exchange(last[size_t(i)], round), round - 1);
                    ++count;
                });
        });
    LoopUntil([&] { return count == kThreads * kPosts; });
    for (std::thread& thread : threads) thread.join();

    struct Counted : COneShot {
        Counted(int& runs, int& deletions, double delay)
            : COneShot(delay), runs(runs), deletions(deletions) {}
        ~Counted() override { ++deletions; }
        void Execute() override { ++runs; }
        int &runs, &deletions;
    };
    int runs = 0, deletions = 0;
    COneShot* cancelled = nullptr;
    do {  // again when the machine was so busy that the delay went by
        runs = deletions = 0;
        cancelled = new Counted(runs, deletions, 0.02);
        COneShot::Post(std::unique_ptr<COneShot>(cancelled));
        platform::RunMainLoopSlice(0.005);
    } while (runs > 0);
    delete cancelled;
    COneShot::Post(std::make_unique<Counted>(runs, deletions, 3600));
    platform::RunMainLoopSlice(0.03);
    COneShot::Post(std::make_unique<Counted>(runs, deletions, 0));
    COneShotMgr::DestroyInstance();
    EXPECT_EQ(deletions, 3);
    EXPECT_EQ(runs, 0);
}

TEST(LPeriodical, MembersComeAndGoDuringAPass) {
    std::vector<std::string> ticks;
    Periodical late([&] { ticks.push_back("late"); });
    auto doomed = std::make_unique<Periodical>([&] { ticks.push_back("doomed"); });
    std::unique_ptr<Periodical> suicide;
    Periodical first([&] {
        ticks.push_back("first");
        doomed.reset();
        late.AddToFirstList();
        throw 1;
    });
    suicide = std::make_unique<Periodical>([&] {
        ticks.push_back("suicide");
        suicide.reset();
    });
    Periodical open([&] {
        ticks.push_back("open");
        LPeriodical::TickFirstList();  // as a loop inside does
    });
    for (LPeriodical* each : {(LPeriodical*)&first, (LPeriodical*)doomed.get(), (LPeriodical*)suicide.get(),
                              (LPeriodical*)&open}) {
        each->AddToFirstList();
        each->AddToFirstList();
    }
    LPeriodical::TickFirstList();
    EXPECT_EQ(ticks, (std::vector<std::string>{"first", "suicide", "open", "first", "late"}));
    ticks.clear();
    {
        const StSuspendPeriodicals outer, inner;
        LPeriodical::TickFirstList();
    }
    EXPECT_TRUE(ticks.empty());
}

TEST(LPeriodical, OwnTimersAndTheIdleTimer) {
    int own = 0, inner = 0, listed = 0;
    std::unique_ptr<Periodical> timed;
    timed = std::make_unique<Periodical>([&] {
        if (++own == 2) timed.reset();
    });
    timed->StartTimerWithInterval(5);
    timed->StartTimerWithInterval(0.002);
    EXPECT_TRUE(timed->IsActive());
    Periodical alert([&] {
        if (++inner == 1) LoopUntil([&] { return listed >= 3; });
    });
    Periodical other([&] { ++listed; });
    std::thread([&] {
        alert.AddToSecondList();
        other.AddToSecondList();
    }).join();
    const CPeriodicalIdleTimer idle(0.002);
    LoopUntil([&] { return inner >= 2 && !timed; });
    EXPECT_EQ(own, 2);
    EXPECT_TRUE(other.IsActive());
    other.StartTimerWithInterval(10);
    other.RemoveFromSecondList();
    EXPECT_FALSE(other.IsActive());
}
