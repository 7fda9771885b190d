/*
 * Shares numbered items between the caller and its workers. Run gives each thread a range; a
 * thread drains its own, then helps with the others. The mutex guards the start and end of a run,
 * while items are claimed through atomic counters without it.
 */
#include "Lib/AV/mpegvideo/engine/MDBlitPool.h"

namespace av {

void MDBlitPool::SetWorkerCount(int32_t count) {
    if (int32_t(workers_.size()) == count) return;
    {
        std::lock_guard lock(mutex_);
        isStopping_ = true;
    }
    begun_.notify_all();
    for (std::thread& worker : workers_) worker.join();
    workers_.clear();
    isStopping_ = false;
    // Slot 0 is for the caller of Run. The ranges must be in place before a worker starts, since
    // WorkFrom reads them without the lock.
    ranges_ = std::vector<Range>(size_t(count) + 1);
    for (size_t thread = 1; thread <= size_t(count); ++thread)
        workers_.emplace_back([this, thread] { Help(thread); });
}

void MDBlitPool::Run(int32_t count, const std::function<void(int32_t)>& work) {
    {
        std::lock_guard lock(mutex_);
        const int32_t threads = int32_t(ranges_.size());
        for (int32_t i = 0; i < threads; ++i) {
            ranges_[size_t(i)].next = count * i / threads;
            // 10 items on 4 threads split at 2, 5 and 7; shared bounds leave no gap or overlap.
            ranges_[size_t(i)].end = count * (i + 1) / threads;
        }
        work_ = &work;
        ++run_;
    }
    begun_.notify_all();
    WorkFrom(0, work);
    std::unique_lock lock(mutex_);
    // Late wakers now stay out. Helpers already inside still use `work`, so Run has to wait for
    // them.
    work_ = nullptr;
    done_.wait(lock, [&] { return helpers_ == 0; });
}

void MDBlitPool::WorkFrom(size_t thread, const std::function<void(int32_t)>& work) {
    for (size_t i = 0; i < ranges_.size(); ++i) {
        Range& range = ranges_[(thread + i) % ranges_.size()];
        for (int32_t item; (item = range.next++) < range.end;) work(item);
    }
}

void MDBlitPool::Help(size_t thread) {
    std::unique_lock lock(mutex_);
    for (uint32_t helped = 0;;) {
        begun_.wait(lock, [&] { return isStopping_ || (work_ && run_ != helped); });
        if (isStopping_) return;
        const auto& work = *work_;
        // Keeps this worker from joining the same run twice.
        helped = run_;
        ++helpers_;
        lock.unlock();
        WorkFrom(thread, work);
        lock.lock();
        if (--helpers_ == 0) done_.notify_one();
    }
}

}  // namespace av
