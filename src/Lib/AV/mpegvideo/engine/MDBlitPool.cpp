#include "Lib/AV/mpegvideo/engine/MDBlitPool.h"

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
    for (int32_t i = 0; i < count; ++i) workers_.emplace_back([this] { Help(); });
}

void MDBlitPool::Run(int32_t count, const std::function<void(int32_t)>& work) {
    {
        std::lock_guard lock(mutex_);
        work_ = &work;
        count_ = count;
        next_ = 0;
    }
    begun_.notify_all();
    for (int32_t i; (i = next_++) < count;) work(i);
    std::unique_lock lock(mutex_);
    work_ = nullptr;
    done_.wait(lock, [&] { return helpers_ == 0; });
}

void MDBlitPool::Help() {
    std::unique_lock lock(mutex_);
    for (;;) {
        begun_.wait(lock, [&] { return isStopping_ || (work_ && next_ < count_); });
        if (isStopping_) return;
        const auto& work = *work_;
        const int32_t count = count_;
        ++helpers_;
        lock.unlock();
        for (int32_t i; (i = next_++) < count;) work(i);
        lock.lock();
        if (--helpers_ == 0) done_.notify_one();
    }
}
