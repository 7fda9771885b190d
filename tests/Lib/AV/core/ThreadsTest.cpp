/*
 * Checks the threading side of the player: threads, locks, timers, frame queues, the clock and the
 * synchronizer that steers it. The tests run a blocking call on a second thread through Beside,
 * use Await where they must first see a state such as a waiting push, and then trigger the event
 * that should end the wait. Times are mostly in 90 kHz ticks, so 3600 is a 25th of a second.
 * Futures and locks depend on their order of declaration, because a future from Beside waits for
 * its action when it is destroyed.
 */
#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/frames/AVFrameSource.h"
#include "Lib/AV/core/threads/AVPeriodical.h"
#include "Lib/AV/core/threads/AVThread.h"
#include "Lib/AV/runtime/AVMutex.h"

#include <gtest/gtest.h>

#include <future>

namespace av {
namespace {

using namespace std::chrono_literals;

// Polls without a time limit, so it suits only conditions that are bound to come true.
void Await(const std::function<bool()>& holds) {
    while (!holds()) std::this_thread::sleep_for(1ms);
}

// Always uses a new thread. Keep the returned future: dropping it would wait for the action on the
// spot, and a wait that the caller has yet to end would hang.
template <class Action>
auto Beside(Action action) {
    return std::async(std::launch::async, action);
}

TEST(Threads, RunOnceAndFollowTheirGroupsPriority) {
    using platform::Scheduling;
    AVThreadGroup group;
    group.SetPriority(AVPThreadPriority(AVPThreadPriority::kLowest, AVPThreadPriority::kTimeSharing),
                      kOverridingPriority);
    std::atomic<uint64_t> number = 0;
    std::atomic<int> runs = 0;
    std::promise<void> mayEnd;
    AVThread thread("worker", &group, [&] {
        ++runs;
        number = platform::GetThreadNumber();
        // Keeps the worker alive while its scheduling is checked from outside.
        mayEnd.get_future().wait();
        throw std::runtime_error("expected: a worker's exception ends only the worker");
    });
    thread.Start();
    // The second Start must do nothing, as the count of runs shows after Join.
    thread.Start();
    Await([&] { return number != 0; });
    EXPECT_EQ(platform::GetScheduling(number), Scheduling::kBatch);
    group.SetPriority(AVThreadPriorityNone(), kOverridingPriority);
    EXPECT_EQ(platform::GetScheduling(number), Scheduling::kNormal);
    mayEnd.set_value();
    thread.Join();
    EXPECT_EQ(runs, 1);
}

TEST(Threads, ARecursiveMutexHasDeadlinesAndAWaitGivesItUpCompletely) {
    AVRecursiveMutex mutex;
    AVCondition condition;
    // Locking twice on one thread is the point: the wait below has to release both levels.
    const std::lock_guard outer(mutex), inner(mutex);
    EXPECT_FALSE(Beside([&] { return mutex.LockWithTimeout(5); }).get());
    // This thread can't get the mutex before the wait has given it up, so the signal can't come
    // too early. If one level stayed locked, neither side would go on.
    auto other = Beside([&] {
        const std::lock_guard lock(mutex);
        condition.Signal();
    });
    EXPECT_TRUE(condition.Wait(mutex));
    other.get();
    EXPECT_FALSE(condition.WaitUntil(mutex, AVNowNanoseconds() + 1'000'000));
    // After both waits the mutex must be held again, so an attempt from another thread fails at
    // once.
    EXPECT_FALSE(Beside([&] { return mutex.Lock(kAVTimeNow); }).get());
}

TEST(Periodical, SkipsItsTicksWhileAllAreSuspended) {
    struct Counter : AVPeriodical {
        void Tick() override { ++ticks; }
        int ticks = 0;
    } counter;
    counter.Start(0.001);
    const bool outer = AVPeriodical::SuspendAll();
    // The inner call returns the state it found, already suspended, and restoring that must not
    // wake the timers. Only the outer state does so.
    AVPeriodical::RestoreSuspendState(AVPeriodical::SuspendAll());
    platform::RunMainLoopSlice(0.02);
    EXPECT_EQ(counter.ticks, 0);
    AVPeriodical::RestoreSuspendState(outer);
    while (counter.ticks < 2) platform::RunMainLoopSlice(0.001);
}

TCounted<AVFrame> MakeFrame(int64_t pts, int64_t duration = 3600) {
    const TCounted<AVFrame> frame = AVFrameFactory::CreateFrame(kFrameAC3);
    frame->SetTimes(pts, pts, duration);
    return frame;
}

TEST(FrameQueue, IsBoundedByDurationAndAnAbortEndsEveryWait) {
    AVFrameQueue queue(90000, 512);
    for (int i = 0; i < 25; ++i) queue.Push(MakeFrame(i), false);
    // 24 frames last 86400 ticks; the 25th would reach the limit of 90000, so without waiting the
    // oldest one, 0, gives way.
    EXPECT_EQ(queue.GetCount(), 24);
    EXPECT_EQ(queue.Peek(false)->GetPTS(), 1);

    auto push = Beside([&] { return queue.Push(MakeFrame(99), true); });
    // Flushing before the push waits would empty the queue too early and leave the waiting path
    // untested.
    Await([&] { return queue.IsPushWaiting(); });
    queue.Flush();
    EXPECT_TRUE(push.get());
    EXPECT_EQ(queue.Pop(true)->GetPTS(), 99);

    auto pop = Beside([&] { return queue.Pop(true); });
    Await([&] { return queue.IsPopWaiting(); });
    queue.Abort();
    EXPECT_FALSE(pop.get());
    // An empty queue must take even an overlong frame, or this push would wait for room that never
    // comes.
    queue.Push(MakeFrame(7, 200'000), true);  // longer than the limit, as in a slide show
    EXPECT_FALSE(queue.Pop(true)) << "a consumer that wasn't waiting must hear of the abort too";
    EXPECT_EQ(queue.Pop(true)->GetPTS(), 7);
}

TEST(FrameQueue, ASourcesLockKeepsOthersOutExceptWhileItsPushWaits) {
    struct Unused : AVFrameTimer, AVFrameConsumer {
        void Start(AVFrameVideo&) override {}
        void AddExcluded(int64_t) override {}
        void Stop() override {}
        void StopFor(AVFrameVideo&) override {}
        void PushFrame(const TCounted<AVFrame>&) override {}
        void Abort() override {}
        bool IsAtEnd() override { return false; }
    } unused;
    for (const bool retry : {false, true}) {
        AVFrameSource source(90000, 1, nullptr, unused, unused);
        // Declared outside the block so that it outlives the lock. Inside, its destructor would
        // wait for Abort while the lock still kept Abort out.
        std::future<void> abort;
        {
            const StAVFrameSourceLock lock(source);
            abort = Beside([&] { source.Abort(); });
            EXPECT_TRUE(source.Push(MakeFrame(0, 100), retry));
            EXPECT_EQ(abort.wait_for(20ms), std::future_status::timeout);
            // The queue has room for one frame, so this push waits and lets Abort in, which
            // empties the queue. With retry the new frame then goes in and 200 ticks remain;
            // without it the frame is given up and 0 remain.
            EXPECT_EQ(source.Push(MakeFrame(1, 200), retry), retry);
        }
        EXPECT_EQ(source.GetQueuedDuration(), retry ? 200 : 0);
    }
}

TEST(FrameQueue, KeepsItsOrderAndNoFrameUnderRandomAborts) {
    // Static because a local struct can't use its function's ordinary variables. It must end at 0,
    // which shows that no reference was lost or kept.
    static std::atomic<int> living = 0;
    struct Counted : AVFrame {
        Counted() : AVFrame(kFrameVBI) { ++living; }
        ~Counted() override { --living; }
    };
    AVFrameQueue queue(10, 4);
    std::atomic<bool> isDone = false;
    auto consumer = Beside([&] {
        for (int64_t last = -1; !isDone;) {
            if (const TCounted<AVFrame> frame = queue.Pop(true)) {
                // Times must rise strictly, but gaps are fine, since aborts and pushes that don't
                // wait may drop frames.
                EXPECT_LT(std::exchange(last, frame->GetPTS()), frame->GetPTS());
            }
        }
    });
    auto producer = Beside([&] {
        for (int i = 0; i < 5000; ++i) {
            const auto frame = MakeCounted<Counted>();
            // Durations from 0 to 4 let either limit, 10 ticks or 4 frames, be the one that is
            // reached.
            frame->SetTimes(i, i, i % 5);
            queue.Push(frame, i % 7 != 0);
        }
    });
    while (producer.wait_for(200us) != std::future_status::ready) queue.Abort();
    // Set before the last Abort; otherwise the consumer could wake, find the flag unset and wait
    // again for good.
    isDone = true;
    queue.Abort();
    consumer.get();
    EXPECT_EQ(living, 0);
}

TEST(Clock, RunsAtItsRateInEitherDirection) {
    CTimeBase clock;
    for (const auto& [rate, isReverse] : {std::pair(1., false), std::pair(0.5, false), std::pair(2., true)}) {
        clock.SetRate(rate);
        clock.SetReverse(isReverse);
        clock.SetTime(900'000);
        // 1800 ticks are 20 ms at normal speed, 40 ms at half and 10 ms at double. In reverse the
        // due time lies below the start, yet the distance still counts as positive.
        const int64_t due = 900'000 + (isReverse ? -1800 : 1800);
        EXPECT_EQ(clock.TicksUntil(due), 1800);
        EXPECT_EQ(clock.MicrosecondsUntil(due), 20'000 / rate);

        const int64_t start = AVMicroseconds();
        clock.Start();
        EXPECT_TRUE(clock.WaitUntil(due, clock.GetGeneration()));
        clock.Stop();
        // Measured from before Start to after Stop, so it covers the clock's whole run and bounds
        // how far it may have moved; 1 tick is left for rounding.
        const double elapsed = double(AVMicroseconds() - start) * 0.09 * rate;
        EXPECT_LE(clock.TicksUntil(due), 0);
        EXPECT_LE(std::abs(clock.GetTime() - 900'000), elapsed + 1);
    }
}

TEST(Clock, WaitsEndByGenerationStepOrJump) {
    CTimeBase clock;
    const auto wait = [&](bool allowJump) {
        // The generation is read here, on the calling thread. Read on the new one, it might
        // already be the next generation, and the wait would not be cancelled.
        return Beside([&, allowJump, generation = clock.GetGeneration()] {
            return clock.WaitUntil(1'000'000'000, generation, allowJump);
        });
    };
    auto cancelled = wait(false);
    clock.NewGeneration();
    EXPECT_FALSE(cancelled.get());

    auto stepped = wait(false);
    clock.Invalidate();
    EXPECT_TRUE(stepped.get());
    EXPECT_FALSE(clock.IsRunning());

    clock.Start();
    // The target is about three hours away, so the wait can end in time only by moving the clock
    // there.
    EXPECT_TRUE(wait(true).get());
    EXPECT_GE(clock.GetTime(), 1'000'000'000);
}

TEST(Synchronizer, TheFirstPicturePlacesTheClockAndThenTheAudio) {
    const auto clock = MakeCounted<CTimeBase>();
    AVSynchronizer synchronizer(clock);
    synchronizer.SetMode(kKindVideo | kKindAudio);
    synchronizer.NoteAudioTime(5000);
    EXPECT_FALSE(synchronizer.NoteVideoTime(900'000, clock->GetGeneration() - 1));  // from before a seek
    EXPECT_EQ(clock->GetTime(), 0);
    EXPECT_TRUE(synchronizer.NoteVideoTime(100'000));
    EXPECT_FALSE(synchronizer.NoteVideoTime(103'600));
    EXPECT_EQ(clock->GetTime(), 100'000);
    EXPECT_TRUE(synchronizer.IsBeforeFirstVideo(99'999));
    EXPECT_FALSE(synchronizer.IsBeforeFirstVideo(100'000));

    // The sound began at 102699 - 2700 = 99999, one tick before the first picture, so the clock
    // stays. One tick later it begins at 100000 and takes the clock over.
    synchronizer.NoteAudioTime(102'699, 2700);
    EXPECT_EQ(clock->GetTime(), 100'000);
    synchronizer.NoteAudioTime(102'700, 2700);
    EXPECT_EQ(clock->GetTime(), 102'700);
    synchronizer.SetAudioOffset(1'000'000);
    // An offset of a million microseconds adds 90000 ticks. The clock follows even to before the
    // first picture, now that audio has placed it.
    EXPECT_EQ(synchronizer.NoteAudioTime(1), 90'001);

    synchronizer.SetHold();
    synchronizer.NoteAudioTime(500'000);
    EXPECT_EQ(clock->GetTime(), 90'001);
    synchronizer.Reset();
    EXPECT_TRUE(synchronizer.NoteVideoTime(7));
}

TEST(Synchronizer, StartsTheClockWhenThePlayerIsReadyAndAgainAfterAnUnderrun) {
    const auto clock = MakeCounted<CTimeBase>();
    struct Owner : AVSynchronizerOwner {
        void DropEarlyFrames() override {}
        // Says yes from the fourth question on, so a count of 4 shows that asking stops once the
        // clock runs.
        bool IsReadyToPresent() override { return ++questions > 3; }
        void ClearUnderrun() override {}
        void CheckUnderrun() override {
            questions = 0;
            clock->Stop();
            // Counted after the clock has stopped, so whoever sees the new count and a running
            // clock knows that it was started again.
            ++underruns;
        }
        CTimeBase* clock;
        std::atomic<int> questions = 0, underruns = 0;
    } owner;
    owner.clock = clock.get();
    AVSynchronizer synchronizer(clock);
    auto loop = Beside([&] { synchronizer.Run(owner); });
    synchronizer.Start();
    Await([&] { return clock->IsRunning(); });
    EXPECT_EQ(owner.questions, 4);
    synchronizer.RequestWake();
    Await([&] { return owner.underruns == 1 && clock->IsRunning(); });
    synchronizer.Stop();
    EXPECT_FALSE(clock->IsRunning());
    // Ends Run; without it the destructor of loop would wait forever.
    synchronizer.RequestStop();
}

}  // namespace
}  // namespace av
