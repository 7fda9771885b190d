// The bounded hand-over of frames between two threads.
#pragma once

#include "Lib/AV/core/frames/AVFrame.h"
#include "Lib/AV/runtime/AVMutex.h"

#include <deque>
#include <functional>

namespace av {

class AVFrameQueue {
public:
    /// The queued durations stay below the limit. A frame that is longer by itself counts as half the limit,
    /// so that very slow video is shown too.
    AVFrameQueue(int64_t durationLimit, size_t capacity)
        : capacity_(capacity), durationLimit_(durationLimit) {}
    void SetDurationLimit(int64_t limit);

    /// A full queue makes the caller wait, or gives up its oldest frames. False when it was aborted
    /// meanwhile. A frame with a negative duration is dropped.
    bool Push(TCounted<AVFrame> frame, bool wait);
    /// Beyond the queue's limits.
    void Collect(TCounted<AVFrame> frame);
    // None when the queue is empty and the caller doesn't wait, and once after every Abort.
    TCounted<AVFrame> Pop(bool wait);
    TCounted<AVFrame> Peek(bool wait);
    /// The oldest frame or none, for onlookers: an Abort is left for the consumer to notice.
    TCounted<AVFrame> GetHead() const;

    void Flush();
    /// Empties the queue and ends every wait; the queue works on afterwards.
    void Abort();
    /// For a producer. False when it takes too long; an Abort ends it.
    bool WaitUntilEmpty(std::chrono::milliseconds patience);

    int32_t GetCount() const;
    int64_t GetQueuedDuration() const;
    int64_t GetQueuedBytes() const;
    bool IsPushWaiting() const;  // or its producer, until the queue is empty
    bool IsFullOrPushWaiting() const;
    bool IsPopWaiting() const;
    /// Oldest first, with the queue locked.
    void ForEach(const std::function<void(const TCounted<AVFrame>&)>& function) const;

    /// Keeps the queue still across several calls, but for the time in which one of them waits. Counted.
    void Lock() { mutex_.Lock(); }
    void Unlock() { mutex_.Unlock(); }

private:
    struct Entry {
        TCounted<AVFrame> frame;
        int64_t duration, bytes;
    };
    using Guard = std::unique_lock<AVRecursiveMutex>;

    int64_t GetCountedDuration(const AVFrame& frame) const;
    void Append(TCounted<AVFrame> frame);
    bool HasRoomFor(int64_t duration) const;
    bool AwaitFrame(bool wait);
    TCounted<AVFrame> RemoveHead();
    std::deque<Entry> RemoveAll();

    const size_t capacity_;

    mutable AVRecursiveMutex mutex_;  // given up before a frame is let go: that may take other locks
    AVCondition frameAdded_, frameRemoved_;
    int64_t durationLimit_;
    std::deque<Entry> entries_;
    int64_t duration_ = 0, bytes_ = 0, generation_ = 0;
    int32_t waitingPushes_ = 0, waitingPops_ = 0;
    bool isInterrupted_ = false;
};

}  // namespace av
