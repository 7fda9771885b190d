/*
 * Lends image buffers to decoders and takes them back, either from a fixed pool or wrapped around
 * host memory. GetBuffer marks a free buffer in use under the mutex; when its frame ends,
 * AVImageBuffer::Recycle calls ReturnBuffer, which trims the surplus and wakes the waiters.
 * Buffers refer weakly to State or Loans, so there is no ownership cycle, and a return after the
 * pool or queue is gone does nothing.
 */
#include "Lib/AV/video/AVImageBufferPool.h"

#include "Lib/AV/core/host/AVTransferTarget.h"

#include <condition_variable>
#include <map>
#include <mutex>

namespace av {

struct AVImageBufferPool::State : AVImageBufferOwner {
    explicit State(int32_t poolFlags) : flags(poolFlags) {}

    void ReturnBuffer(AVImageBuffer&) override {
        const std::lock_guard lock(mutex);
        Trim();
    }

    // Call with the mutex held. With 5 buffers, 3 wanted and 4 in use, the free one goes now and
    // another when it comes back. The notify is needed even when nothing goes, since ReturnBuffer
    // relies on it.
    void Trim() {
        size_t surplus = buffers.size() - std::min(wanted, buffers.size());
        std::erase_if(buffers,
                      [&](const auto& buffer) { return surplus > 0 && !buffer->IsInUse() && surplus--; });
        changed.notify_all();
    }

    int32_t Count(bool (AVImageBuffer::*is)() const) const {
        return int32_t(std::ranges::count_if(buffers, [&](const auto& buffer) { return (*buffer.*is)(); }));
    }
    int32_t CountFree() const { return int32_t(buffers.size()) - Count(&AVImageBuffer::IsInUse); }

    const int32_t flags;
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<TCounted<AVImageBuffer>> buffers;
    size_t wanted = 0;
    int32_t waiters = 0;
    int32_t cancels = 0;
    uint64_t cancelsBegun = 0;
    bool refuses = false;
};

AVImageBufferPool::AVImageBufferPool(int32_t count, int32_t flags) : state_(std::make_shared<State>(flags)) {
    SetCount(count);
}

TCounted<AVImageBuffer> AVImageBufferPool::GetBuffer(const AVPictureInfo& info) {
    State& pool = *state_;
    std::unique_lock lock(pool.mutex);
    // A thread that wakes after BeginCancel and a quick EndCancel finds cancels at 0 again; the
    // changed cancelsBegun still tells it to stop.
    const uint64_t cancelsBefore = pool.cancelsBegun;
    while (!pool.refuses && pool.cancels == 0 && pool.cancelsBegun == cancelsBefore) {
        if (!(pool.flags & kWaitsForDisplay) || pool.Count(&AVImageBuffer::IsHeld) == 0) {
            // Counted first: a buffer that comes back meanwhile must be found below.
            const int32_t delivered = pool.Count(&AVImageBuffer::IsDelivered);
            const auto free =
                std::ranges::find_if(pool.buffers, [](const auto& buffer) { return !buffer->IsInUse(); });
            if (free != pool.buffers.end()) {
                const TCounted<AVImageBuffer> buffer = *free;
                buffer->MarkInUse();
                lock.unlock();  // the memory of large pictures takes its time
                if (buffer->Allocate(info)) return buffer;
                // Recycle locks the mutex through ReturnBuffer, so the lock must have been
                // released by now.
                buffer->Recycle();
                return nullptr;
            }
            // None is free and at most one has been delivered, so the others are still being
            // decoded into, and waiting for them could last forever.
            if (pool.flags & kNeverWaitsForSelf && delivered <= 1) break;
        }
        ++pool.waiters;
        pool.changed.wait(lock);
        --pool.waiters;
    }
    return nullptr;
}

void AVImageBufferPool::SetCount(int32_t count) {
    const std::lock_guard lock(state_->mutex);
    state_->wanted = size_t(count);
    while (state_->buffers.size() < state_->wanted)
        state_->buffers.push_back(MakeCounted<AVImageBuffer>(state_));
    // Also wakes the waiters when the count has grown.
    state_->Trim();
}

void AVImageBufferPool::SetRefuse(bool refuses) {
    const std::lock_guard lock(state_->mutex);
    state_->refuses = refuses;
    state_->changed.notify_all();
}

void AVImageBufferPool::BeginCancel() {
    const std::lock_guard lock(state_->mutex);
    ++state_->cancels;
    ++state_->cancelsBegun;
    state_->changed.notify_all();
}

void AVImageBufferPool::EndCancel() {
    const std::lock_guard lock(state_->mutex);
    // Needs no notify: calls made during a cancel return at once, so nobody waits for its end.
    --state_->cancels;
}

int32_t AVImageBufferPool::CountInUse() const {
    const std::lock_guard lock(state_->mutex);
    return state_->Count(&AVImageBuffer::IsInUse);
}

int32_t AVImageBufferPool::CountFree() const {
    const std::lock_guard lock(state_->mutex);
    return state_->CountFree();
}

bool AVImageBufferPool::IsStarved() const {
    const std::lock_guard lock(state_->mutex);
    // Waiters alone don't prove it: with kWaitsForDisplay they may wait while a buffer is free.
    return state_->waiters > 0 && state_->CountFree() == 0;
}

struct AVImageBufferQueue::Loans : AVImageBufferOwner {
    explicit Loans(AVTransferQueue& queue) : freeQueue(queue) {}

    void ReturnBuffer(AVImageBuffer& buffer) override {
        std::unique_lock lock(mutex);
        const auto loan = borrowed.extract(&buffer);
        lock.unlock();
        if (!loan) return;
        // Cleared before PutBuffer, after which the host may take the buffer again.
        loan.mapped()->inUseTag = 0;
        freeQueue.PutBuffer(loan.mapped());
    }

    AVTransferQueue& freeQueue;
    std::mutex mutex;
    std::map<const AVImageBuffer*, AVVideoTransferBuffer*> borrowed;
};

AVImageBufferQueue::AVImageBufferQueue(AVTransferQueue& freeQueue)
    : loans_(std::make_shared<Loans>(freeQueue)) {}

TCounted<AVImageBuffer> AVImageBufferQueue::Wrap(AVVideoTransferBuffer& buffer) {
    const auto image = MakeCounted<AVImageBuffer>(loans_);
    image->AttachExternalStorage(buffer.pixels, buffer.rowBytes, buffer.height);
    image->MarkInUse();
    const std::lock_guard lock(loans_->mutex);
    // The map holds plain pointers, so the transfer buffer must outlive the loan.
    loans_->borrowed[image.get()] = &buffer;
    return image;
}

bool AVImageBufferQueue::IsLow() const {
    return loans_->freeQueue.GetCount() < 2;
}

}  // namespace av
