/*
 * Hands coded frames on from the caller's thread through a queue to a worker, which pushes them to
 * the display.
 */
#include "Lib/AV/audio/digital/AVDigitalAudioDecoder.h"

#include "core/MediaTime.h"

namespace av {

AVDigitalAudioDecoder::AVDigitalAudioDecoder(TCounted<AVAudioDisplay> display, AVThreadGroup* group)
    : AVAudioDecoder(std::move(display)),
      queue_(3 * kTicksPerSecond, 512),
      thread_("digital audio queue thread", group, [this] { RunQueue(); }) {
    thread_.Start();
}

AVDigitalAudioDecoder::~AVDigitalAudioDecoder() {
    // Set before the calls that wake the thread, so that it leaves the loop instead of taking
    // another frame.
    isStopping_ = true;
    queue_.Abort();
    GetDisplay().Flush();  // the thread may be waiting for room there
    thread_.Join();
}

void AVDigitalAudioDecoder::DecodeFrame(const TCounted<AVFrame>& frame) {
    if (frame->IsAudio() && !IsDroppingFrames()) queue_.Push(frame, true);
}

void AVDigitalAudioDecoder::SetDiscarding(bool isDiscarding) {
    AVAudioDecoder::SetDiscarding(isDiscarding);
    if (isDiscarding) queue_.Abort();
}

void AVDigitalAudioDecoder::RunQueue() {
    while (!isStopping_) {
        const TCounted<AVFrameAudio> frame = FrameCast<AVFrameAudio>(queue_.Pop(true));
        // Tested again here, because dropping may have begun while the frame was in the queue.
        if (frame && !IsDroppingFrames()) GetDisplay().PushFrame(frame);
    }
}

}  // namespace av
