// Worker threads that decode the slices of a picture.
#pragma once

#include "Lib/AV/mpegvideo/engine/MDSlices.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <thread>

/// A slice with a reader of its own, and how it ended.
struct MDQueuedSlice {
    const MDPictureContext* context = nullptr;
    MDSliceJob job;
    std::optional<CBitSource> reader;  // given up as soon as the slice is decoded
    MDSliceOutcome outcome;
};

/// Used by one thread, the one that reads the headers. Posted slices stay where they are until WaitAll.
class MDBlitPool {
public:
    MDBlitPool() = default;
    ~MDBlitPool() { SetWorkerCount(0); }
    MDBlitPool(const MDBlitPool&) = delete;

    void SetWorkerCount(int32_t count);
    /// Waits while too many slices are on their way.
    void PostJob(MDQueuedSlice& slice);
    void WaitAll();

private:
    static constexpr int32_t kMaxUnfinished = 16;  // each holds one of the reader positions

    void Work();

    std::vector<std::thread> workers_;
    std::mutex mutex_;
    std::condition_variable posted_, finished_;
    std::deque<MDQueuedSlice*> waiting_;
    int32_t unfinished_ = 0;  // waiting or being decoded
    bool isStopping_ = false;
};
