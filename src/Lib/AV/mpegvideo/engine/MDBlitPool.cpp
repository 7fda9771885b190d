#include "Lib/AV/mpegvideo/engine/MDBlitPool.h"

void MDBlitPool::SetWorkerCount(int32_t count) {
    if (int32_t(workers_.size()) == count) return;
    {
        std::lock_guard lock(mutex_);
        isStopping_ = true;
    }
    posted_.notify_all();
    for (std::thread& worker : workers_) worker.join();
    workers_.clear();
    isStopping_ = false;
    for (int32_t i = 0; i < count; ++i) workers_.emplace_back([this] { Work(); });
}

void MDBlitPool::PostJob(MDQueuedSlice& slice) {
    {
        std::unique_lock lock(mutex_);
        finished_.wait(lock, [&] { return unfinished_ < kMaxUnfinished; });
        waiting_.push_back(&slice);
        ++unfinished_;
    }
    posted_.notify_one();
}

void MDBlitPool::WaitAll() {
    std::unique_lock lock(mutex_);
    finished_.wait(lock, [&] { return unfinished_ == 0; });
}

void MDBlitPool::Work() {
    std::unique_lock lock(mutex_);
    for (;;) {
        posted_.wait(lock, [&] { return isStopping_ || !waiting_.empty(); });
        if (waiting_.empty()) return;
        MDQueuedSlice& slice = *waiting_.front();
        waiting_.pop_front();
        lock.unlock();
        slice.outcome = RunSliceJob(*slice.context, slice.job, *slice.reader);
        slice.reader.reset();
        lock.lock();
        --unfinished_;
        finished_.notify_one();
    }
}
