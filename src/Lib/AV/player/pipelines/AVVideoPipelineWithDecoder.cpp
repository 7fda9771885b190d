/*
 * Puts a decoder and its pool of picture buffers in front of the base pipeline. Coded frames enter
 * through PushFrame, which splits off their user data and passes them to the decoder; the decoder
 * draws on the pool and is given the reverse stage and the dropper of the base. Settings and state
 * changes go to the decoder first and then to the base.
 */
#include "Lib/AV/player/pipelines/AVVideoPipelineWithDecoder.h"

namespace av {
namespace {

/// On screen, before it for the weave, waiting for its time, being decoded, and two in reserve.
constexpr int32_t kPictureCount = 6;

int32_t PoolFlags(const AVPipelineConfig& config) {
    // The pool waits for the display only in single-picture mode.
    return AVImageBufferPool::kNeverWaitsForSelf |
           (config.flags & kPlayerSinglePicture ? AVImageBufferPool::kWaitsForDisplay : 0);
}

}  // namespace

AVVideoPipelineWithDecoder::AVVideoPipelineWithDecoder(const AVPipelineConfig& config,
                                                       AVUserDataPipe::Deliver deliverUserData)
    : AVVideoPipeline(config),
      userData_(std::move(deliverUserData)),
      pool_(kPictureCount, PoolFlags(config)),
      decoder_(std::make_unique<AVVideoDecoder>(config, pool_, reverse_, dropper_)) {
    // The base starts at generation 0, so the decoder's own number is taken over before frames
    // come.
    decodeGeneration_ = decoder_->GetGeneration();
}

void AVVideoPipelineWithDecoder::SetVideoLogic(TCounted<AVVideoLogic> logic) {
    // The decoder gets a copy first, as the next line moves the pointer away.
    decoder_->SetVideoLogic(logic);
    AVVideoPipeline::SetVideoLogic(std::move(logic));
}

void AVVideoPipelineWithDecoder::Stop() {
    // A null decoder_ marks a pipeline already stopped, so a second call does nothing.
    if (!decoder_) return;
    // The decoder was given reverse_, which is built on *display_. So the display is stopped but
    // kept until the decoder is gone, and the base destroys it last.
    display_->Stop();
    decoder_.reset();
    AVVideoPipeline::Stop();
}

void AVVideoPipelineWithDecoder::PushFrame(const TCounted<AVFrame>& frame) {
    if (frame->IsMarker()) {
        // A marker delivers the user data gathered so far before the decoder sees it.
        userData_.DeliverAll();
        return decoder_->PushFrame(frame);
    }
    const TCounted<AVFrameVideo> video = FrameCast<AVFrameVideo>(frame);
    if (!video) return;
    // Duration and user data are noted even when the synchronizer has no video and the frame isn't
    // decoded. Frames of other kinds were dropped above.
    config_.synchronizer->AddBufferedTime(kKindVideo, frame->GetDuration());
    userData_.PushUserData(video->GetUserData());
    if (config_.synchronizer->HasVideo()) decoder_->PushFrame(frame);
}

int32_t AVVideoPipelineWithDecoder::FlushDecoder() {
    userData_.Reset();
    // The pool stays cancelled until the decoder's reset has returned.
    const StAVImageBufferPoolCancel cancel(pool_);
    return decoder_->Reset();
}

void AVVideoPipelineWithDecoder::SetDirection(bool reverse) {
    // Reverse play adds kMaxPictures buffers to the usual six; going forward returns to six. The
    // count is changed before the decoder changes its mode.
    pool_.SetCount(kPictureCount + (reverse ? AVImageReverse::kMaxPictures : 0));
    decoder_->SetPlayMode(reverse ? AVVideoDecoder::kReverse : AVVideoDecoder::kForward);
}

void AVVideoPipelineWithDecoder::GetStatus(AVPlayerStatus& status) const {
    // The decoder fills the status first, because the base may then set its rates to 0.
    decoder_->GetStatus(status);
    AVVideoPipeline::GetStatus(status);
}

bool AVVideoPipelineWithDecoder::SetCropRect(const platform::Rect& rect) {
    AVVideoPipeline::SetCropRect(rect);
    return decoder_->SetDisplayRect(rect);
}

void AVVideoPipelineWithDecoder::SetDrawingSuspended(bool suspended) {
    pool_.SetRefuse(suspended);
    decoder_->SetHold(suspended);
    AVVideoPipeline::SetDrawingSuspended(suspended);
}

void AVVideoPipelineWithDecoder::SetVideoSettings(const AVVideoSettings& settings) {
    decoder_->SetVideoSettings(settings);
    AVVideoPipeline::SetVideoSettings(settings);
}

}  // namespace av
