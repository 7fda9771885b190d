/*
 * Passes frames from a producer to a consumer, bounded by count and by summed duration, under one
 * recursive mutex. Push and Collect append, Pop removes the head, and every change wakes the other
 * side through its condition. Waiters remember the generation number at their start; Abort raises
 * it, which ends the waits under way but not later ones. Removed frames are carried out of the
 * lock before they are released.
 */
#include "Lib/AV/core/frames/AVFrameQueue.h"

#include <utility>

namespace av {

void AVFrameQueue::SetDurationLimit(int64_t limit) {
    const Guard lock(mutex_);
    durationLimit_ = limit;
    // A higher limit may make room for a Push that waits.
    frameRemoved_.Broadcast();
}

bool AVFrameQueue::HasRoomFor(int64_t duration) const {
    // An empty queue takes any frame, whatever the limits. That also guarantees that the
    // displacing loop in Push ends.
    return entries_.empty() || (entries_.size() < capacity_ && duration_ + duration < durationLimit_);
}

bool AVFrameQueue::Push(TCounted<AVFrame> frame, bool wait) {
    if (frame->GetDuration() < 0) return true;
    // Declared before the lock, so it is destroyed after it: the displaced frames are released
    // with the mutex free.
    std::vector<TCounted<AVFrame>> displaced;
    Guard lock(mutex_);
    const int64_t duration = GetCountedDuration(*frame);
    if (wait) {
        const int64_t generation = generation_;
        ++waitingPushes_;
        while (generation_ == generation && !HasRoomFor(duration)) frameRemoved_.Wait(mutex_);
        --waitingPushes_;
        if (generation_ != generation) return false;
    }
    while (!HasRoomFor(duration)) displaced.push_back(RemoveHead());
    Append(std::move(frame));
    return true;
}

void AVFrameQueue::Collect(TCounted<AVFrame> frame) {
    if (frame->GetDuration() < 0) return;
    const Guard lock(mutex_);
    Append(std::move(frame));
}

int64_t AVFrameQueue::GetCountedDuration(const AVFrame& frame) const {
    // With a limit of 90000, a frame of 180000 counts as 45000. A short frame still fits beside
    // it, but a second such frame doesn't, as the sum must stay below the limit.
    return frame.GetDuration() < durationLimit_ ? frame.GetDuration() : durationLimit_ / 2;
}

void AVFrameQueue::Append(TCounted<AVFrame> frame) {
    const int64_t duration = GetCountedDuration(*frame), bytes = frame->GetMemorySize();
    // The counted duration and size are kept with the entry, so that RemoveHead subtracts exactly
    // what was added, even if the limit or the frame's size has changed since.
    entries_.push_back({std::move(frame), duration, bytes});
    duration_ += duration;
    bytes_ += bytes;
    frameAdded_.Broadcast();
}

// Needs the lock; true means that there is a head to take.
bool AVFrameQueue::AwaitFrame(bool wait) {
    if (!wait && entries_.empty()) return false;
    // An Abort that came while nobody waited is noticed here. Without the flag, a reader between
    // Peek and Pop could take a newer frame than the one it had looked at.
    if (std::exchange(isInterrupted_, false)) return false;
    const int64_t generation = generation_;
    ++waitingPops_;
    while (generation_ == generation && entries_.empty()) frameAdded_.Wait(mutex_);
    --waitingPops_;
    return generation_ == generation;
}

TCounted<AVFrame> AVFrameQueue::Pop(bool wait) {
    Guard lock(mutex_);
    return AwaitFrame(wait) ? RemoveHead() : nullptr;
}

TCounted<AVFrame> AVFrameQueue::Peek(bool wait) {
    Guard lock(mutex_);
    return AwaitFrame(wait) ? entries_.front().frame : nullptr;
}

TCounted<AVFrame> AVFrameQueue::GetHead() const {
    Guard lock(mutex_);
    return entries_.empty() ? nullptr : entries_.front().frame;
}

TCounted<AVFrame> AVFrameQueue::RemoveHead() {
    Entry entry = std::move(entries_.front());
    entries_.pop_front();
    duration_ -= entry.duration;
    bytes_ -= entry.bytes;
    frameRemoved_.Broadcast();
    return std::move(entry.frame);
}

std::deque<AVFrameQueue::Entry> AVFrameQueue::RemoveAll() {
    duration_ = bytes_ = 0;
    frameRemoved_.Broadcast();
    return std::exchange(entries_, {});
}

void AVFrameQueue::Flush() {
    Guard lock(mutex_);
    // Declared after the lock, the removed frames would be destroyed while it is still held, hence
    // the explicit unlock. The generation stays, so a waiting Pop goes on waiting.
    const std::deque<Entry> removed = RemoveAll();
    lock.unlock();
}

void AVFrameQueue::Abort() {
    Guard lock(mutex_);
    ++generation_;
    isInterrupted_ = true;
    const std::deque<Entry> removed = RemoveAll();
    // RemoveAll has woken the producers; this wakes the consumers.
    frameAdded_.Broadcast();
    lock.unlock();
}

bool AVFrameQueue::WaitUntilEmpty(std::chrono::milliseconds patience) {
    Guard lock(mutex_);
    // A fixed end time, so that wake-ups for single removed frames don't prolong the wait.
    const LXTime end = AVNowNanoseconds() + std::chrono::nanoseconds(patience).count();
    const int64_t generation = generation_;
    bool isInTime = true;
    // Counts as a waiting push, which lets IsPushWaiting report a producer that only waits for the
    // end.
    ++waitingPushes_;
    while (isInTime && generation_ == generation && !entries_.empty())
        isInTime = frameRemoved_.WaitUntil(mutex_, end);
    --waitingPushes_;
    return isInTime;
}

int32_t AVFrameQueue::GetCount() const {
    Guard lock(mutex_);
    return int32_t(entries_.size());
}

int64_t AVFrameQueue::GetQueuedDuration() const {
    Guard lock(mutex_);
    return duration_;
}

int64_t AVFrameQueue::GetQueuedBytes() const {
    Guard lock(mutex_);
    return bytes_;
}

bool AVFrameQueue::IsPushWaiting() const {
    Guard lock(mutex_);
    // A woken producer lowers the count only when it runs again. Once the queue is empty it no
    // longer has to wait, so the count alone would mislead.
    return waitingPushes_ > 0 && !entries_.empty();
}

bool AVFrameQueue::IsFullOrPushWaiting() const {
    Guard lock(mutex_);
    return entries_.size() >= capacity_ || (waitingPushes_ > 0 && !entries_.empty());
}

bool AVFrameQueue::IsPopWaiting() const {
    Guard lock(mutex_);
    return waitingPops_ > 0 && entries_.empty();
}

// The mutex is recursive, so the function may query the queue, but it must not add or remove
// frames during the loop.
void AVFrameQueue::ForEach(const std::function<void(const TCounted<AVFrame>&)>& function) const {
    Guard lock(mutex_);
    for (const Entry& entry : entries_) function(entry.frame);
}

}  // namespace av
