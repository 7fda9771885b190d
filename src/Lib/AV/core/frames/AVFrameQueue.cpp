#include "Lib/AV/core/frames/AVFrameQueue.h"

#include <utility>

namespace av {

bool AVFrameQueue::HasRoomFor(int64_t duration) const {
    return entries_.empty() || (entries_.size() < capacity_ && duration_ + duration < durationLimit_);
}

bool AVFrameQueue::Push(TCounted<AVFrame> frame, bool wait) {
    if (frame->GetDuration() < 0) return true;
    const int64_t duration =
        frame->GetDuration() < durationLimit_ ? frame->GetDuration() : durationLimit_ / 2;
    const int64_t bytes = frame->GetMemorySize();

    std::vector<TCounted<AVFrame>> displaced;
    Lock lock(mutex_);
    if (wait) {
        const int64_t generation = generation_;
        ++waitingPushes_;
        frameRemoved_.wait(lock, [&] { return generation_ != generation || HasRoomFor(duration); });
        --waitingPushes_;
        if (generation_ != generation) return false;
    }
    while (!HasRoomFor(duration)) displaced.push_back(RemoveHead());
    entries_.push_back({std::move(frame), duration, bytes});
    duration_ += duration;
    bytes_ += bytes;
    frameAdded_.notify_all();
    return true;
}

bool AVFrameQueue::AwaitFrame(Lock& lock, bool wait) {
    if (!wait && entries_.empty()) return false;
    if (std::exchange(isInterrupted_, false)) return false;
    const int64_t generation = generation_;
    ++waitingPops_;
    frameAdded_.wait(lock, [&] { return generation_ != generation || !entries_.empty(); });
    --waitingPops_;
    return generation_ == generation;
}

TCounted<AVFrame> AVFrameQueue::Pop(bool wait) {
    Lock lock(mutex_);
    return AwaitFrame(lock, wait) ? RemoveHead() : nullptr;
}

TCounted<AVFrame> AVFrameQueue::Peek(bool wait) {
    Lock lock(mutex_);
    return AwaitFrame(lock, wait) ? entries_.front().frame : nullptr;
}

TCounted<AVFrame> AVFrameQueue::GetHead() const {
    Lock lock(mutex_);
    return entries_.empty() ? nullptr : entries_.front().frame;
}

TCounted<AVFrame> AVFrameQueue::RemoveHead() {
    Entry entry = std::move(entries_.front());
    entries_.pop_front();
    duration_ -= entry.duration;
    bytes_ -= entry.bytes;
    frameRemoved_.notify_all();
    return std::move(entry.frame);
}

std::deque<AVFrameQueue::Entry> AVFrameQueue::RemoveAll() {
    duration_ = bytes_ = 0;
    frameRemoved_.notify_all();
    return std::exchange(entries_, {});
}

void AVFrameQueue::Flush() {
    Lock lock(mutex_);
    const std::deque<Entry> removed = RemoveAll();
    lock.unlock();
}

void AVFrameQueue::Abort() {
    Lock lock(mutex_);
    ++generation_;
    isInterrupted_ = true;
    const std::deque<Entry> removed = RemoveAll();
    frameAdded_.notify_all();
    lock.unlock();
}

void AVFrameQueue::WaitUntilEmpty() {
    Lock lock(mutex_);
    const int64_t generation = generation_;
    frameRemoved_.wait(lock, [&] { return generation_ != generation || entries_.empty(); });
}

int32_t AVFrameQueue::GetCount() const {
    Lock lock(mutex_);
    return int32_t(entries_.size());
}

int64_t AVFrameQueue::GetQueuedDuration() const {
    Lock lock(mutex_);
    return duration_;
}

int64_t AVFrameQueue::GetQueuedBytes() const {
    Lock lock(mutex_);
    return bytes_;
}

bool AVFrameQueue::IsPushWaiting() const {
    Lock lock(mutex_);
    return waitingPushes_ > 0 && !entries_.empty();
}

bool AVFrameQueue::IsFullOrPushWaiting() const {
    Lock lock(mutex_);
    return entries_.size() >= capacity_ || (waitingPushes_ > 0 && !entries_.empty());
}

bool AVFrameQueue::IsPopWaiting() const {
    Lock lock(mutex_);
    return waitingPops_ > 0 && entries_.empty();
}

void AVFrameQueue::ForEach(const std::function<void(const TCounted<AVFrame>&)>& function) const {
    Lock lock(mutex_);
    for (const Entry& entry : entries_) function(entry.frame);
}

}  // namespace av
