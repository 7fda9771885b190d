/*
 * Delivers finished pictures to the consumer and measures how long each frame took to decode. Our
 * MPEG decoder comes in through CreateOutputBuffer and OutputPicture, which lead to the same
 * AllocatePicture and PictureDone that are open to other processors. Waiting for buffers and
 * delivering are taken out of the measured time. deliveryMutex_ is held for a whole delivery,
 * which lets SetOutputEnabled wait for it to end.
 */
#include "Lib/AV/video/decoder/AVVideoEmitter.h"

#include "Lib/AV/runtime/AVTime.h"
#include "Lib/AV/video/AVFrameDropper.h"

#include <cstdlib>
#include <utility>

namespace av {

void AVVideoDecoderTimer::Start(AVFrameVideo& frame) {
    const std::lock_guard lock(mutex_);
    // Closes the measurement of the previous frame, if one is still running.
    Finish();
    frame_ = &frame;
    start_ = AVMicroseconds();
    frame.SetDecoderTimer(this);
}

void AVVideoDecoderTimer::AddExcluded(int64_t microseconds) {
    const std::lock_guard lock(mutex_);
    // Moving the start forward shortens the result: started at 1000, with 300 excluded and
    // finished at 2000, a frame took 700.
    start_ += microseconds;
}

void AVVideoDecoderTimer::Stop() {
    const std::lock_guard lock(mutex_);
    Finish();
}

void AVVideoDecoderTimer::StopFor(AVFrameVideo& frame) {
    const std::lock_guard lock(mutex_);
    // By now another frame may be the one being timed, and its measurement must go on.
    if (frame_ == &frame) Finish();
}

// The caller holds mutex_.
void AVVideoDecoderTimer::Finish() {
    if (!frame_) return;
    frame_->SetDecodeTime(AVMicroseconds() - start_);
    std::exchange(frame_, nullptr)->SetDecoderTimer(nullptr);  // last: from here on it may die without asking
}

void AVVideoEmitter::SetOutputEnabled(bool isEnabled) {
    // Cleared before the wait, so that a delivery which gets the mutex later recycles its picture.
    isEnabled_ = isEnabled;
    if (isEnabled) return;
    // A delivery in reverse hands over a whole group, and may fill the consumer again.
    do consumer_.Abort();
    while (
        !std::unique_lock(deliveryMutex_, std::chrono::system_clock::now() + std::chrono::milliseconds(5)));
}

TCounted<AVImageBuffer> AVVideoEmitter::AllocatePicture(const AVPictureInfo& info) {
    const int64_t start = AVMicroseconds();
    TCounted<AVImageBuffer> buffer = pool_.GetBuffer(info);
    timer_.AddExcluded(AVMicroseconds() - start);
    return buffer;
}

void AVVideoEmitter::PictureDone(const TCounted<AVImageBuffer>& buffer, const MDPictureInfo& timing,
                                 const TCounted<AVFrameVideo>& frame) {
    const std::lock_guard lock(deliveryMutex_);
    // Tested under the mutex, so the answer about isEnabled_ holds against a concurrent
    // SetOutputEnabled that waits for this delivery.
    if (!isEnabled_ || !frame || !(timing.validity & kMDDecodable) || IsOvertaken(*frame))
        return buffer->Recycle();

    const int64_t start = AVMicroseconds();
    // A progressive picture has no fields to separate, so it gets the default settings.
    if (timing.progressiveFrame) buffer->SetVideoSettings({});
    buffer->UpdateTexture();
    buffer->SetTiming(timing);
    buffer->SetDelivered();
    frame->SetImageBuffer(buffer, aspect_);
    // Must come before RecordDecodeTime, because stopping is what writes the decode time into the
    // frame.
    timer_.StopFor(*frame);
    dropper_.RecordDecodeTime(*frame);
    consumer_.PushFrame(frame);
    // The timer may already be on a later frame when pictures are reordered; this delivery isn't
    // charged to it.
    timer_.AddExcluded(AVMicroseconds() - start);
}

/// Once the decoder's thread has ended.
void AVVideoEmitter::CancelDrain() {
    isDraining_ = false;
    // Takes back a signal that nobody awaited, or the next AwaitDrain would succeed too early.
    drained_.try_acquire();
}

void AVVideoEmitter::EmitEndMarker() {
    // The exchange lets one BeginDrain cause at most one release, as the semaphore can't count
    // beyond 1.
    if (isDraining_.exchange(false)) return drained_.release();
    consumer_.PushFrame(AVFrameFactory::CreateFrame(kFrameMarker));
}

void* AVVideoEmitter::AllocatePlaneMemory(int32_t, int32_t, size_t bytes) {
    return std::malloc(bytes);
}

void AVVideoEmitter::FreePlaneMemory(void* block, int32_t, int32_t, size_t) {
    std::free(block);
}

TCounted<MDOTFBuffer> AVVideoEmitter::CreateOutputBuffer(const MDPlaneLayout& output,
                                                         const TCounted<MDExternalRef>& rack) {
    const auto* frameRack = dynamic_cast<const AVFrameRack*>(rack.get());
    // Refuses early when the picture could not be delivered anyway, so no pool buffer is spent on
    // it.
    if (!frameRack || !frameRack->GetFrame() || IsOvertaken(*frameRack->GetFrame())) return nullptr;
    return AllocatePicture(output);
}

void AVVideoEmitter::ReleaseOutputBuffer(const TCounted<MDOTFBuffer>& buffer, bool wasOutput) {
    // A buffer that was output has already been delivered or recycled by PictureDone.
    if (!wasOutput) static_cast<AVImageBuffer&>(*buffer).Recycle();
}

void AVVideoEmitter::OutputPicture(const MDOutputPicture& picture) {
    if (!picture.buffer) return;
    auto* rack = dynamic_cast<AVFrameRack*>(picture.externalRef.get());
    // Works on a copy, in which the progressive flag is replaced by the one given with the
    // picture.
    MDPictureInfo timing = picture.info;
    timing.progressiveFrame = picture.isProgressive;
    PictureDone(static_cast<AVImageBuffer*>(picture.buffer.get()), timing,
                rack ? rack->TakeFrame() : nullptr);
}

}  // namespace av
