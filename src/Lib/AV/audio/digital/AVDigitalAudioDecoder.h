// For pass-through: decodes nothing, and moves the coded frames to the display on a thread of its own.
#pragma once

#include "Lib/AV/audio/AVAudioDecoder.h"
#include "Lib/AV/core/frames/AVFrameQueue.h"
#include "Lib/AV/core/threads/AVThread.h"

namespace av {

class AVDigitalAudioDecoder : public AVAudioDecoder {
public:
    AVDigitalAudioDecoder(TCounted<AVAudioDisplay> display, AVThreadGroup* group);
    ~AVDigitalAudioDecoder() override;

    void DecodeFrame(const TCounted<AVFrame>& frame) override;
    void Flush() override { queue_.Abort(); }
    void SetDiscarding(bool isDiscarding) override;

private:
    void RunQueue();

    AVFrameQueue queue_;
    std::atomic<bool> isStopping_ = false;
    AVThread thread_;
};

}  // namespace av
