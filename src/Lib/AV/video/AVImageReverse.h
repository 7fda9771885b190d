// Stands in front of the display. In reverse play the decoder still delivers each group of pictures forwards;
// this collects the group and hands it on last first, without its B pictures.
#pragma once

#include "Lib/AV/core/clock/CTimeBase.h"
#include "Lib/AV/core/frames/AVFrame.h"

#include <vector>

namespace av {

class AVImageReverse : public AVFrameConsumer {
public:
    /// What a pool needs on top of its usual buffers. A longer group loses its end.
    static constexpr int32_t kMaxPictures = 60;

    AVImageReverse(AVFrameConsumer& display, TCounted<CTimeBase> clock)
        : display_(display), clock_(std::move(clock)) {}

    void PushFrame(const TCounted<AVFrame>& frame) override;
    void Abort() override { display_.Abort(); }
    bool IsAtEnd() override { return display_.IsAtEnd(); }
    void ResetStart() override;
    bool IsWeaving() override { return display_.IsWeaving(); }

private:
    friend class StImageReverseSuspend;
    void HandOver();
    TCounted<AVFrame> TakeLast();

    AVFrameConsumer& display_;
    const TCounted<CTimeBase> clock_;
    std::atomic<bool> isSuspended_ = false;
    std::mutex mutex_;  // never held while the display is called
    std::vector<TCounted<AVFrame>> group_;
};

/// Drops what was collected, and whatever comes while it lives.
class StImageReverseSuspend {
public:
    explicit StImageReverseSuspend(AVImageReverse& reverse);
    ~StImageReverseSuspend();
    StImageReverseSuspend(const StImageReverseSuspend&) = delete;

private:
    AVImageReverse& reverse_;
};

}  // namespace av
