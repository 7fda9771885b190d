// Where image buffers come from: a pool that recycles a fixed number, or the host's own memory.
#pragma once

#include "Lib/AV/video/AVImageBuffer.h"

namespace av {

class AVTransferQueue;
struct AVVideoTransferBuffer;

/// Any thread.
class AVImageBufferPool {
public:
    enum Flags : int32_t {
        kWaitsForDisplay = 1,    // hands out nothing while the display holds a buffer
        kNeverWaitsForSelf = 2,  // gives up when the caller itself holds all buffers but one
    };

    AVImageBufferPool(int32_t count, int32_t flags);

    /// Waits for a free buffer. None while the pool refuses, when the wait is cancelled, or for an impossible
    /// size.
    TCounted<AVImageBuffer> GetBuffer(const AVPictureInfo& info);
    /// Buffers in use go as they come back.
    void SetCount(int32_t count);
    void SetRefuse(bool refuses);
    /// Nest. Every wait in progress ends, however soon EndCancel follows.
    void BeginCancel();
    void EndCancel();

    int32_t CountInUse() const;
    int32_t CountFree() const;
    bool HasFreeBuffer() const { return CountFree() > 0; }
    /// Somebody waits, and none is free.
    bool IsStarved() const;

private:
    struct State;
    const std::shared_ptr<State> state_;
};

class StAVImageBufferPoolCancel {
public:
    explicit StAVImageBufferPoolCancel(AVImageBufferPool& pool) : pool_(pool) { pool_.BeginCancel(); }
    ~StAVImageBufferPoolCancel() { pool_.EndCancel(); }
    StAVImageBufferPoolCancel(const StAVImageBufferPoolCancel&) = delete;

private:
    AVImageBufferPool& pool_;
};

/// Makes image buffers of the pictures that a host transfers, without copying them.
class AVImageBufferQueue {
public:
    explicit AVImageBufferQueue(AVTransferQueue& freeQueue);

    /// In use, and ready for Allocate. When it is recycled, the host gets its buffer back with the in-use tag
    /// cleared; once the queue is gone, no longer.
    TCounted<AVImageBuffer> Wrap(AVVideoTransferBuffer& buffer);
    bool IsLow() const;

private:
    struct Loans;
    const std::shared_ptr<Loans> loans_;
};

}  // namespace av
