// Worker threads that help to decode the slices of a picture.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace av {

/// Used by one thread, which works along: when no other gets going in time, it does everything itself.
class MDBlitPool {
public:
    MDBlitPool() = default;
    ~MDBlitPool() { SetWorkerCount(0); }
    MDBlitPool(const MDBlitPool&) = delete;

    void SetWorkerCount(int32_t count);
    /// Calls `work` for 0 to count - 1, on all threads; returns when all of it is done.
    void Run(int32_t count, const std::function<void(int32_t)>& work);

private:
    /// Every thread begins with a range of its own, always the same one: what it needs of the last picture
    /// is still in its cache. Then it helps the others.
    struct alignas(64) Range {
        std::atomic<int32_t> next = 0;
        int32_t end = 0;
    };
    void Help(size_t thread);
    void WorkFrom(size_t thread, const std::function<void(int32_t)>& work);

    std::vector<std::thread> workers_;
    std::vector<Range> ranges_ = std::vector<Range>(1);
    std::mutex mutex_;
    std::condition_variable begun_, done_;
    const std::function<void(int32_t)>* work_ = nullptr;  // null: nobody may begin
    uint32_t run_ = 0;
    int32_t helpers_ = 0;
    bool isStopping_ = false;
};

}  // namespace av
