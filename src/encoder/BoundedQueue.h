// A short queue between two threads of an export. It holds the faster side back, so that memory stays flat.
#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>

template <class T>
class BoundedQueue {
public:
    explicit BoundedQueue(size_t capacity) : capacity_(capacity) {}

    /// Waits for room; a large item counts as several, but always has room alone. False after Stop: the item
    /// is gone, and its maker should end.
    bool Push(T item, size_t weight = 1) {
        std::unique_lock lock(mutex_);
        hasRoom_.wait(lock, [&] { return stopped_ || items_.empty() || load_ + weight <= capacity_; });
        if (stopped_) return false;
        load_ += weight;
        items_.push_back({std::move(item), weight});
        lock.unlock();
        hasItem_.notify_one();
        return true;
    }

    /// Nothing follows: who takes gets the rest, then none.
    void Close() {
        std::lock_guard lock(mutex_);
        closed_ = true;
        hasItem_.notify_all();
    }

    /// Everything is thrown away, and nobody waits any longer.
    void Stop() {
        std::lock_guard lock(mutex_);
        stopped_ = closed_ = true;
        items_.clear();
        load_ = 0;
        hasItem_.notify_all();
        hasRoom_.notify_all();
    }

    /// None after the end.
    std::optional<T> Pop() {
        std::unique_lock lock(mutex_);
        hasItem_.wait(lock, [this] { return closed_ || !items_.empty(); });
        return Take(lock);
    }

    /// None also when nothing comes in that time; IsAtEnd tells.
    std::optional<T> PopWithin(std::chrono::milliseconds time) {
        std::unique_lock lock(mutex_);
        hasItem_.wait_for(lock, time, [this] { return closed_ || !items_.empty(); });
        return Take(lock);
    }

    bool IsAtEnd() {
        std::lock_guard lock(mutex_);
        return closed_ && items_.empty();
    }

private:
    std::optional<T> Take(std::unique_lock<std::mutex>& lock) {
        std::optional<T> item;
        if (items_.empty()) return item;
        item.emplace(std::move(items_.front().item));
        load_ -= items_.front().weight;
        items_.pop_front();
        lock.unlock();
        hasRoom_.notify_one();
        return item;
    }

    struct Entry {
        T item;
        size_t weight;
    };

    const size_t capacity_;
    std::mutex mutex_;
    std::condition_variable hasRoom_, hasItem_;
    std::deque<Entry> items_;
    size_t load_ = 0;  // their weights
    bool closed_ = false, stopped_ = false;
};
