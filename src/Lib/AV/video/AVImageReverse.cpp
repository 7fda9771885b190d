/*
 * In forward play frames pass straight through. In reverse, pictures gather until a marker or a
 * sequence start releases them from the back, so that 1 2 3 reach the display as 3 2 1.
 */
#include "Lib/AV/video/AVImageReverse.h"

#include "Lib/AV/core/frames/AVFrameVideo.h"

namespace av {

void AVImageReverse::PushFrame(const TCounted<AVFrame>& frame) {
    if (isSuspended_) return;
    if (!clock_->IsReverse()) return display_.PushFrame(frame);

    // A frame that opens a sequence belongs to the next group, so the group before it has to leave
    // first.
    if (frame->IsMarker() || frame->GetFlags() & AVFrame::kSequenceStart) HandOver();
    if (frame->IsMarker()) return display_.PushFrame(frame);
    const auto video = FrameCast<AVFrameVideo>(frame);
    if (video && video->GetPictureType() == kPictureB) return;
    const std::lock_guard lock(mutex_);
    if (group_.size() < kMaxPictures) group_.push_back(frame);
}

void AVImageReverse::ResetStart() {
    if (clock_->IsReverse()) HandOver();
    display_.ResetStart();
}

void AVImageReverse::HandOver() {
    while (const TCounted<AVFrame> frame = TakeLast()) display_.PushFrame(frame);
}

TCounted<AVFrame> AVImageReverse::TakeLast() {
    const std::lock_guard lock(mutex_);
    if (group_.empty()) return nullptr;
    TCounted<AVFrame> frame = std::move(group_.back());
    group_.pop_back();
    return frame;
}

StImageReverseSuspend::StImageReverseSuspend(AVImageReverse& reverse) : reverse_(reverse) {
    reverse_.isSuspended_ = true;
}

StImageReverseSuspend::~StImageReverseSuspend() {
    // Emptied while new frames are still refused; with the flag cleared first, pictures of the new
    // position could be thrown out with the old.
    while (reverse_.TakeLast()) {
    }
    reverse_.isSuspended_ = false;
}

}  // namespace av
