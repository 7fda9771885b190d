/*
 * Feeds a video decoder one picture per buffer and cuts the stream into runs. GetBuffer looks at
 * the head of the queue before taking it; where a gap or a new drop level begins, it leaves the
 * picture there and returns nothing. It stays that way until ResumeAfterSkip has closed the old
 * run. Abort raises the reset seed, by which pictures from before the reset can be recognised.
 */
#include "Lib/AV/core/frames/AVFrameSource.h"

#include "Lib/AV/runtime/AVTime.h"

#include <utility>

namespace av {

AVFrameSource::AVFrameSource(int64_t durationLimit, size_t capacity, TCounted<AVFrameGate> dropper,
                             AVFrameTimer& timer, AVFrameConsumer& consumer)
    : queue_(durationLimit, capacity), dropper_(std::move(dropper)), timer_(timer), consumer_(consumer) {}

CBitBufferSource::Buffer AVFrameSource::GetBuffer() {
    if (!processor_ || isSkipPending_) return {};
    const int64_t waitStart = AVMicroseconds();
    const TCounted<AVFrameVideo> frame = GetNextFrame();
    // Time spent waiting for input isn't decoding time, so the timer leaves it out.
    timer_.AddExcluded(AVMicroseconds() - waitStart);
    if (!frame) return {};

    timer_.Start(*frame);
    const auto rack = MakeCounted<AVFrameRack>(frame);
    processor_->SetFrameRack(rack);
    // The buffer points into the frame's payload; the rack goes along and holds the frame.
    return {frame->GetData(), frame->GetDataSize(), rack};
}

TCounted<AVFrameVideo> AVFrameSource::GetNextFrame() {
    for (;;) {
        const TCounted<AVFrame> head = queue_.Peek(true);
        const TCounted<AVFrameVideo> frame = FrameCast<AVFrameVideo>(head);
        // True once for each head. The exchange also forgets the remembered frame, so the picture
        // that ended a run passes on the second look, while a different head after an Abort is
        // examined afresh.
        if (frame && std::exchange(firstOfRun_, nullptr) != head) {
            isAtGap_ = frame->GetFlags() & AVFrame::kDiscontinuity;
            // UpdateLevel comes first so that the dropper sees the picture at a gap as well.
            if (!dropper_->UpdateLevel(*frame) || isAtGap_) {
                frame->ClearFlags(AVFrame::kDiscontinuity);
                firstOfRun_ = head;
                isSkipPending_ = true;
                return nullptr;
            }
        }
        // Null after an Abort, which may also strike between Peek and Pop; the peeked frame is
        // then given up.
        if (!head || !queue_.Pop(true)) {
            processor_->SetFrameRack(nullptr);
            return nullptr;
        }
        if (head->IsMarker()) {
            timer_.Stop();
            processor_->SetFrameRack(MakeCounted<AVFrameRack>());
            processor_->EndStream();
            return nullptr;
        }
        // Skipped pictures and frames that aren't video have already left the queue, and the loop
        // goes on to the next.
        if (frame && !dropper_->ShouldSkip(*frame)) return frame;
    }
}

// Does nothing unless a run has just ended. The gap mark is cleared here, so IsAtGap has to be
// asked before.
void AVFrameSource::ResumeAfterSkip() {
    if (!std::exchange(isSkipPending_, false)) return;
    isAtGap_ = false;
    consumer_.ResetStart();
    processor_->EndRun();
}

bool AVFrameSource::Push(const TCounted<AVFrame>& frame, bool retry) {
    // Set here, it is the old one for every frame that an Abort overtakes, whenever that is taken out.
    if (const auto video = FrameCast<AVFrameVideo>(frame)) video->SetResetSeed(resetSeed_);
    // The queue gets its own reference, so the frame is still at hand for another try. It keeps
    // the seed from before the first one.
    while (!queue_.Push(frame, true)) {
        if (!retry) return false;
    }
    return true;
}

void AVFrameSource::Abort() {
    // Raised before the queue wakes anyone, so that a woken thread already reads the new seed.
    ++resetSeed_;
    queue_.Abort();
}

std::optional<bool> AVFrameSource::PeekHeadFlag() const {
    const TCounted<AVFrame> head = queue_.GetHead();
    return head ? std::optional(head->GetPacketFlag()) : std::nullopt;
}

}  // namespace av
