// The end of the VBI pipeline: fires the callbacks of each frame when the clock reaches its time.
#pragma once

#include "Lib/AV/core/clock/CTimeBase.h"
#include "Lib/AV/core/frames/AVFrameQueue.h"
#include "Lib/AV/core/threads/AVThread.h"

namespace av {

class AVDisplayVBI : public AVFrameConsumer {
public:
    AVDisplayVBI(TCounted<CTimeBase> clock, AVThreadGroup* group);
    ~AVDisplayVBI() override;

    /// Never waits: a full queue drops the frame.
    void PushFrame(const TCounted<AVFrame>& frame) override;
    void Abort() override { queue_.Abort(); }
    bool IsAtEnd() override { return queue_.IsPushWaiting(); }
    /// Begins a new generation of the clock.
    void Flush();

private:
    void PresentNextFrame();

    const TCounted<CTimeBase> clock_;
    AVFrameQueue queue_;
    std::atomic<bool> isStopping_ = false;
    AVThread thread_;
};

}  // namespace av
