/*
 * Runs work on named threads and maps two-slot priorities onto the platform's scheduling. A
 * priority set before the thread runs is merely stored; ThreadMain applies it once the thread's
 * number is known. Groups copy their priorities into each member, taking the group's mutex before
 * the thread's, an order that new code has to keep.
 */
#include "Lib/AV/core/threads/AVThread.h"

#include "core/Errors.h"
#include "platform/base/FileCalls.h"

namespace av {

using platform::Scheduling;

namespace {

Scheduling SchedulingOf(int32_t priority, int32_t policy) {
    if (policy > AVPThreadPriority::kTimeSharing) return Scheduling::kRealTime;
    return priority < AVPThreadPriority::kNormal ? Scheduling::kBatch : Scheduling::kNormal;
}

}  // namespace

int AVThreadPriority::Apply(uint64_t threadNumber) const {
    return scheduling_ ? platform::SetScheduling(threadNumber, *scheduling_, period_) : 0;
}

AVPThreadPriority::AVPThreadPriority(int32_t priority, int32_t policy)
    : AVPThreadPriority(SchedulingOf(priority, policy)) {}

AVPThreadPriority AVPThreadPriority::FromThread(uint64_t threadNumber) {
    return AVPThreadPriority(platform::GetScheduling(threadNumber));
}

AVThread::AVThread(std::string name, AVThreadGroup* group, std::function<void()> work)
    : name_(std::move(name)), group_(group), work_(std::move(work)) {
    if (group_) group_->AddThread(*this);
}

// Joins first, so that the thread stays in its group, and within reach of its priority changes,
// until the work has ended.
AVThread::~AVThread() {
    Join();
    if (group_) group_->RemoveThread(*this);
}

void AVThread::Start() {
    std::call_once(started_, [this] {
        try {
            // The file calls are fetched on the starting thread and put in force on the new one
            // for as long as the work runs.
            thread_ = std::thread([this, calls = platform::FileCalls::Get()] {
                const platform::FileCalls::Scope scope(calls);
                ThreadMain();
            });
        } catch (const std::system_error&) {
            ThrowLException(kErrThreadMisuse);
        }
    });
}

void AVThread::Join() {
    if (thread_.joinable()) thread_.join();
}

bool AVThread::IsCurrent() const {
    std::lock_guard lock(mutex_);
    return number_ == platform::GetThreadNumber();
}

void AVThread::SetPriority(const AVThreadPriority& priority, AVPrioritySlot slot) {
    // A standing none is ignored, since it would erase the priority to return to when the override
    // ends.
    if (slot == kStandingPriority && priority.IsNone()) return;
    std::lock_guard lock(mutex_);
    priorities_[slot] = priority;
    ApplyPriority();
}

void AVThread::ApplyPriority() {
    if (number_ == 0) return;
    auto& [standing, overriding] = priorities_;
    // Remembers the scheduling the thread came with before the first change, so that clearing an
    // override can restore it.
    if (standing.IsNone()) standing = AVPThreadPriority::FromThread(number_);
    // A thread that is refused what it wants must not stay with what it had before.
    if ((overriding.IsNone() ? standing : overriding).Apply(number_) != 0) {
        platform::SetScheduling(number_, Scheduling::kNormal);
    }
}

void AVThread::ThreadMain() {
    platform::SetThreadName(name_);
    {
        std::lock_guard lock(mutex_);
        number_ = platform::GetThreadNumber();
        ApplyPriority();
    }
    CatchAndReport(name_.c_str(), work_);
    std::lock_guard lock(mutex_);
    // Cleared under the lock, so that a late SetPriority can't reach another thread that was given
    // the same number.
    number_ = 0;
}

void AVThreadGroup::SetPriority(const AVThreadPriority& priority, AVPrioritySlot slot) {
    std::lock_guard lock(mutex_);
    priorities_[slot] = priority;
    for (AVThread* thread : threads_) thread->SetPriority(priority, slot);
}

void AVThreadGroup::AddThread(AVThread& thread) {
    std::lock_guard lock(mutex_);
    threads_.push_back(&thread);
    for (AVPrioritySlot slot : {kStandingPriority, kOverridingPriority}) {
        thread.SetPriority(priorities_[slot], slot);
    }
}

void AVThreadGroup::RemoveThread(AVThread& thread) {
    std::lock_guard lock(mutex_);
    std::erase(threads_, &thread);
}

}  // namespace av
