#include "Lib/AV/captions/AVDisplayVBI.h"

#include "Lib/AV/core/frames/AVFrameVBI.h"
#include "core/Errors.h"
#include "core/MediaTime.h"

namespace av {

AVDisplayVBI::AVDisplayVBI(TCounted<CTimeBase> clock, AVThreadGroup* group)
    : clock_(std::move(clock)), queue_(kTicksPerSecond, 512), thread_("vbi display", group, [this] {
          while (!isStopping_) CatchAndReport("vbi display", [this] { PresentNextFrame(); });
      }) {
    thread_.Start();
}

AVDisplayVBI::~AVDisplayVBI() {
    isStopping_ = true;
    Flush();
}

void AVDisplayVBI::PushFrame(const TCounted<AVFrame>& frame) {
    if (queue_.IsFullOrPushWaiting()) return;
    clock_->AddSample(CTimeBase::kVBISamples, frame->GetPTS() + CTimeBase::kSampleLead);
    queue_.Push(frame, false);
}

void AVDisplayVBI::Flush() {
    queue_.Abort();
    clock_->NewGeneration();
}

/// The frame stays in the queue until it is due, so that a flush takes it, too.
void AVDisplayVBI::PresentNextFrame() {
    const int64_t generation = clock_->GetGeneration();
    const TCounted<AVFrame> frame = queue_.Peek(true);
    if (!frame || (frame->GetPTS() != 0 && !clock_->WaitUntil(frame->GetPTS(), generation))) return;
    if (const auto due = FrameCast<AVFrameVBI>(queue_.Pop(false))) due->FireCallbacks();
}

}  // namespace av
