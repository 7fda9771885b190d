#include "Lib/AV/runtime/AVMutex.h"
#include "Lib/AV/runtime/CBitSource.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace av {

namespace {

constexpr LXTime kMillisecond = 1'000'000;

struct Counted : CCountedObject {
    explicit Counted(int& deaths) : deaths(deaths) {}
    ~Counted() override { ++deaths; }
    int& deaths;
};

/// Hands out its buffers in order and notes which came back.
struct Buffers : CBitBufferSource {
    std::vector<std::vector<uint8_t>> buffers;
    size_t next = 0;
    int released = 0;

    Buffer GetBuffer() override {
        if (next == buffers.size()) return {};
        const std::vector<uint8_t>& bytes = buffers[next++];
        return {bytes.data(), int32_t(bytes.size()), nullptr};
    }
    void ReleaseBuffer(const uint8_t*, int32_t) override { ++released; }
};

}  // namespace

TEST(CountedObject, DiesWithItsLastReferenceButNeverOnTheStack) {
    int deaths = 0;
    {
        TCounted<Counted> first(new Counted(deaths));
        TCounted<Counted> second = first;
        first.reset();
        EXPECT_EQ(deaths, 0);
    }
    EXPECT_EQ(deaths, 1);
    {
        Counted local(deaths);
        TCounted<Counted>(&local).reset();
        EXPECT_EQ(deaths, 1);
    }
    EXPECT_EQ(deaths, 2);
}

TEST(AVMutex, GivesUpAtItsDeadlineAndTakesWhatGetsFree) {
    AVMutex mutex;
    ASSERT_TRUE(mutex.Lock());
    std::thread([&] {
        EXPECT_FALSE(mutex.Lock(kAVTimeNow));
        EXPECT_FALSE(mutex.LockWithTimeout(5));
    }).join();
    std::thread waiter([&] { EXPECT_TRUE(mutex.Lock(AVNowNanoseconds() + 10'000 * kMillisecond)); });
    mutex.Unlock();
    waiter.join();
}

TEST(AVCondition, EachSignalWakesTheOldestWaiter) {
    AVMutex mutex;
    AVCondition condition;
    std::atomic<int> waiting = 0;
    std::vector<int> woken;
    condition.Signal();  // without a waiter it is lost
    auto wait = [&](int name) {
        mutex.Lock();
        ++waiting;
        EXPECT_TRUE(condition.Wait(mutex));
        woken.push_back(name);
        mutex.Unlock();
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back(wait, i);
        while (waiting != i + 1) std::this_thread::yield();
        mutex.Lock();  // its owner gives it up only by waiting
        mutex.Unlock();
    }
    mutex.Lock();
    EXPECT_FALSE(condition.WaitUntil(mutex, kAVTimeNow));
    mutex.Unlock();
    condition.Signal();
    threads[0].join();
    condition.Broadcast();
    threads[1].join();
    threads[2].join();
    EXPECT_EQ(woken.front(), 0);
    EXPECT_EQ(woken.size(), 3u);
}

TEST(AVCondition, ARecursiveWaitGivesTheMutexUpCompletely) {
    AVRecursiveMutex mutex;
    AVCondition condition;
    bool changed = false;
    mutex.Lock();
    mutex.Lock();
    std::thread other([&] {
        mutex.Lock();
        changed = true;
        mutex.Unlock();
        condition.Signal();
    });
    while (!changed) condition.Wait(mutex);
    mutex.Unlock();
    mutex.Unlock();
    other.join();
}

TEST(AVTimeStampTracker, LimitsFollowTheLargestStep) {
    AVTimeStampTracker tracker;
    EXPECT_TRUE(tracker.IsPlausibleStep(INT64_MAX));
    tracker.NoteTime(1000);
    tracker.NoteTime(4003);
    EXPECT_TRUE(tracker.IsPlausibleStep(-540'000));
    EXPECT_FALSE(tracker.IsPlausibleStep(540'001));
    tracker.NoteTime(1'004'003);
    EXPECT_TRUE(tracker.IsPlausibleStep(2'000'000));
    EXPECT_FALSE(tracker.IsPlausibleStep(2'000'001));
}

TEST(CBitSource, FindsStartCodesOverBuffersAndKeepsThemForTheSlowestReader) {
    Buffers input;
    input.buffers = {{0, 0, 1, 0xB3, 5, 6, 7, 8, 0, 0, 1, 0xB5, 0x80, 0, 0, 0, 0, 0},
                     {0, 0, 1, 0xB7, 0, 0, 1, 0x00, 9, 9, 9, 9},
                     {0, 0, 1, 0x01, 9, 9, 9, 9}};
    {
        CBitSource source(new CBitSourceBufferManager(input));
        EXPECT_EQ(source.FindNextStartCode(false), 0x1B3);
        CBitSource slow(source);
        EXPECT_EQ(source.FindNextStartCode(false), 0x208) << "an extension tells its identifier";
        EXPECT_EQ(source.FindNextStartCode(false), 0x100) << "the end of a sequence is passed over";
        EXPECT_EQ(source.GetStreamPosition(), (18 + 8) * 8);
        EXPECT_EQ(source.FindNextStartCode(false), 0x101);
        EXPECT_EQ(input.released, 0);
        EXPECT_EQ(slow.data[slow.bitPosition / 8], 5);
        EXPECT_EQ(slow.FindNextStartCode(false), 0x208);
        EXPECT_EQ(slow.FindNextStartCode(true), 0);
        EXPECT_EQ(source.FindNextStartCode(false), 0);
        EXPECT_EQ(input.released, 1);
        input.buffers.push_back({0, 0, 1, 0x02, 9, 9, 9, 9});
        EXPECT_EQ(source.FindNextStartCode(false), 0x102) << "more data after the end";
    }
    EXPECT_EQ(input.released, 4);
}

TEST(CBitSource, HasFortyReaders) {
    Buffers input;
    input.buffers = {{1, 2, 3}};
    TCounted<CBitSourceManager> manager(new CBitSourceBufferManager(input));
    for (int i = 1; i < 40; ++i) EXPECT_EQ(manager->CloneReader(0), i);
    EXPECT_EQ(manager->CloneReader(0), -1);
    manager->ReleaseReader(7);
    EXPECT_EQ(manager->CloneReader(3), 7);
}

}  // namespace av
