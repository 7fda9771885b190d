#include "core/Errors.h"
#include "core/threads/LXThread.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>

namespace {

constexpr LXTime kMillisecond = 1'000'000;

class Runner : public LXThreadRunner {
public:
    Runner(
        std::function<void()> run, std::function<void()> atEnd = [] {})
        : LXThreadRunner("a name of more than 15 bytes"), run_(std::move(run)), atEnd_(std::move(atEnd)) {}
    ~Runner() override { atEnd_(); }
    void Run() override { run_(); }
    void OnKillWait() override { killed.Signal(); }

    LXSemaphore killed;

private:
    std::function<void()> run_, atEnd_;
};

}  // namespace

TEST(LXMutex, IsRecursiveAndKeepsDeadlines) {
    LXMutex mutex;
    EXPECT_TRUE(mutex.Lock());
    EXPECT_TRUE(mutex.Lock(kLXTimeNow));
    std::thread([&] {
        mutex.Unlock();  // not its own
        EXPECT_FALSE(mutex.Lock(kLXTimeNow));
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_FALSE(mutex.Lock(GetCurrentLXTime() + 20 * kMillisecond));
        EXPECT_GE(std::chrono::steady_clock::now() - begin, std::chrono::milliseconds(15));
    }).join();
    mutex.Unlock();
    LXSemaphore isWaiting;
    std::thread waiter([&] {
        isWaiting.Signal();
        EXPECT_TRUE(mutex.Lock());
        mutex.Unlock();
    });
    isWaiting.Wait();
    mutex.Unlock();
    waiter.join();
    EXPECT_TRUE(mutex.Lock(kLXTimeNow));
}

TEST(LXMutex, LetsOneThreadInAtATime) {
    LXMutex mutex;
    int count = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 2000; ++round) {
                const StLXLock outer(mutex), inner(mutex);
                ++count;
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(count, 16000);
}

TEST(LXThread, EndsAfterItsRunnerWasDestroyedThere) {
    uint64_t ranOn = 0, destroyedOn = 0;
    const auto thread = LXThreadRunner::Start(std::make_unique<Runner>(
        [&] {
            ranOn = LXThread::GetCurrent()->GetID();
            EXPECT_FALSE(LXThread::IsMain());
            throw 1;
        },
        [&] {
            LXThread::SleepMilliseconds(10);
            destroyedOn = LXThread::GetCurrent()->GetID();
        }));
    EXPECT_TRUE(thread->Wait());
    EXPECT_EQ(thread->GetState(), LXThread::kEnded);
    EXPECT_EQ(ranOn, thread->GetID());
    EXPECT_EQ(destroyedOn, thread->GetID());
    EXPECT_TRUE(LXThread::IsMain());
    EXPECT_EQ(LXThread::GetCurrent(), LXThread::GetMain());
    EXPECT_THROW(LXThreadRunner::Start(nullptr), LException);
}

TEST(LXThread, KillingWakesTheRunnerOnce) {
    LXThreadController controller;
    LXSemaphore isRunning;
    std::vector<std::shared_ptr<LXThread>> threads;
    for (int i = 0; i < 4; ++i) {
        struct Waiting : Runner {
            explicit Waiting(LXSemaphore& running)
                : Runner([this, &running] {
                      running.Signal();
                      while (!LXThread::GetCurrent()->GetKillCode()) killed.Wait();
                  }) {}
        };
        threads.push_back(LXThreadRunner::Start(std::make_unique<Waiting>(isRunning)));
        controller.Add(threads.back());
    }
    for (int i = 0; i < 4; ++i) isRunning.Wait();
    EXPECT_FALSE(threads[0]->Wait(kLXTimeNow));
    EXPECT_FALSE(LXThread::WaitForAll(GetCurrentLXTime() + 5 * kMillisecond));
    threads[0]->Kill(7);
    controller.KillAll(8);
    EXPECT_TRUE(LXThread::WaitForAll());
    EXPECT_EQ(threads[0]->GetKillCode(), 7);
    EXPECT_EQ(threads[3]->GetKillCode(), 8);
}

TEST(LXThread, AllIsFreedWhenNoneIsLeft) {
    static std::atomic<bool> isFreed = false;
    pthread_key_t key;
    ASSERT_EQ(pthread_key_create(&key,
                                 [](void*) {
                                     std::this_thread::sleep_for(std::chrono::milliseconds(50));
                                     isFreed = true;
                                 }),
              0);
    LXThreadRunner::Start(std::make_unique<Runner>([&] { pthread_setspecific(key, &key); }));
    EXPECT_TRUE(LXThread::WaitForAll());
    EXPECT_TRUE(isFreed);
    pthread_key_delete(key);
}
