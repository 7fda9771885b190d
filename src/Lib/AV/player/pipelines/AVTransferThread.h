// The base of the threads that take the buffers which a host has filled.
#pragma once

#include "Lib/AV/core/host/AVPipelineConfig.h"
#include "Lib/AV/core/host/AVTransferTarget.h"
#include "Lib/AV/core/threads/AVThread.h"
#include "core/Errors.h"

#include <utility>

namespace av {

template <class Buffer>
class AVTransferThread : public AVThread::Runner {
public:
    /// Ends the thread. The function frees it from waiting for room.
    void Stop(const std::function<void()>& unblock) {
        isStopping_ = true;
        unblock();
        while (isTaking_) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            unblock();
        }
        Join();
    }

protected:
    AVTransferThread(const char* name, const AVPipelineConfig& config, AVTransferTarget& target,
                     AVTransferTarget::Media media)
        : Runner(name, config.threadGroup),
          synchronizer_(config.synchronizer),
          filled_(target.GetFilledQueue(media)),
          free_(target.GetFreeQueue(media)) {}

    /// Afterwards the buffer goes back to the host, unless that was done or it is kept.
    virtual void Take(Buffer& buffer) = 0;
    void GiveBack() {
        if (AVTransferBuffer* buffer = std::exchange(current_, nullptr)) free_.PutBuffer(buffer);
    }
    void Keep() { current_ = nullptr; }
    bool IsPlaying() const { return !synchronizer_->IsStopped(); }

private:
    void Run() override {
        constexpr LXTime kPatience = 50'000'000;
        while (!isStopping_) {
            current_ = filled_.WaitForBuffer(GetCurrentLXTime() + kPatience);
            isTaking_ = true;
            auto* buffer = dynamic_cast<Buffer*>(current_);
            if (buffer && !isStopping_) CatchAndReport("transfer", [&] { Take(*buffer); });
            GiveBack();
            isTaking_ = false;
        }
    }

    const TCounted<AVSynchronizer> synchronizer_;
    AVTransferQueue &filled_, &free_;
    AVTransferBuffer* current_ = nullptr;
    std::atomic<bool> isStopping_ = false, isTaking_ = false;
};

}  // namespace av
