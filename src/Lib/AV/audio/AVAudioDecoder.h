// The stage that takes a movie's coded audio frames and hands them to the audio display.
#pragma once

#include "Lib/AV/audio/AVAudioDisplay.h"

namespace av {

/// One thread at a time decodes; any thread may call the rest.
class AVAudioDecoder {
public:
    explicit AVAudioDecoder(TCounted<AVAudioDisplay> display) : display_(std::move(display)) {}
    virtual ~AVAudioDecoder() = default;

    /// In the order of the stream; waits while what follows is full. Frames that aren't audio are ignored.
    virtual void DecodeFrame(const TCounted<AVFrame>& frame) = 0;
    virtual void Flush() = 0;
    /// No frame is passed on after it.
    virtual void Shutdown() { isShutDown_ = true; }
    /// While set, frames are dropped. Setting it resets the display, which ends a wait in DecodeFrame.
    virtual void SetDiscarding(bool isDiscarding) {
        isDiscarding_ = isDiscarding;
        if (isDiscarding) display_->Reset();
    }

    bool IsOutputBlocked() const { return display_->IsInputBlocked(); }
    /// Ticks of audio that are held inside.
    virtual int64_t GetLatency() const { return 0; }
    void Dump(std::ostream& out) const { display_->Dump(out); }

protected:
    AVAudioDisplay& GetDisplay() const { return *display_; }
    bool IsDroppingFrames() const { return isDiscarding_ || isShutDown_; }

private:
    const TCounted<AVAudioDisplay> display_;
    std::atomic<bool> isDiscarding_ = false, isShutDown_ = false;
};

}  // namespace av
