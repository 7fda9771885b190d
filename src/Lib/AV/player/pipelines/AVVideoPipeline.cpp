/*
 * Ties the clock, synchronizer, frame dropper, display and output into one chain, to which a
 * subclass adds the source of pictures. The constructor builds the parts, SetVideoLogic then links
 * them through the shared logic, and Stop takes the links apart again. Reset runs the flush that
 * the subclass supplies between switching its output off and on, and stores the new generation, by
 * which the display can tell old frames from new ones.
 */
#include "Lib/AV/player/pipelines/AVVideoPipeline.h"

namespace av {

AVVideoPipeline::AVVideoPipeline(const AVPipelineConfig& config)
    : config_(config),
      context_(config.owner->GetPublicInterface().GetWindow()),
      output_(context_.CreateVideoOutput()),
      dropper_(MakeCounted<AVFrameDropper>(config.clock, config.synchronizer)),
      display_(std::make_unique<AVVideoDisplay>(config, [this] { return GetDecodeGeneration(); })),
      reverse_(*display_, config.clock) {}

// The member is set first because each later line hands out or uses logic_. From here on the
// dropper and the logic refer to each other until Stop.
void AVVideoPipeline::SetVideoLogic(TCounted<AVVideoLogic> logic) {
    logic_ = std::move(logic);
    logic_->SetClock(config_.clock);
    logic_->SetVideoOutput(output_);
    logic_->SetSynchronizer(config_.synchronizer);
    logic_->SetDropper(dropper_);
    dropper_->SetVideoLogic(logic_);
    display_->SetVideoLogic(logic_);
}

void AVVideoPipeline::Stop() {
    display_.reset();
    dropper_->SetVideoLogic(nullptr);  // they hold each other
    if (output_) output_->Stop();
}

// The guards nest. The display is released at the inner brace, before output is enabled again,
// while the reverse suspension lasts until the method returns. Clock samples and synchronizer are
// cleared while the display is still held, so that no new picture meets the old timing.
void AVVideoPipeline::Reset() {
    SetOutputEnabled(false);
    const StImageReverseSuspend dropGroup(reverse_);
    {
        const StVideoDisplayReset holdDisplay(*display_);
        display_->Flush();
        decodeGeneration_ = FlushDecoder();
        config_.synchronizer->Reset();
        config_.clock->ResetSamples();
    }
    SetOutputEnabled(true);
}

void AVVideoPipeline::SetRate(double rate) {
    constexpr int32_t kInhibit = AVVideoDisplay::kInhibitByRate;
    // Reverse play counts as fast at whatever rate. A rate of 1.5 sets the inhibit bit and 1.0
    // forward clears it; other reasons for inhibiting aren't touched.
    const bool isFast = rate >= 1.1 || config_.clock->IsReverse();
    display_->UpdateWeaveInhibit(isFast ? kInhibit : 0, isFast ? 0 : kInhibit);
}

void AVVideoPipeline::InhibitDropping(int32_t reason, bool inhibit) {
    inhibit ? dropper_->SetInhibit(reason) : dropper_->ClearInhibit(reason);
}

void AVVideoPipeline::GetStatus(AVPlayerStatus& status) const {
    status.droppedPictures = dropper_->GetDropsLastSecond();
    const std::optional<AVVideoPictureStatus> picture = display_->GetCurrentPictureStatus(false);
    status.fieldMode = picture && picture->wantsWeave;
    // Overrides rates that a subclass has already filled in, so the subclass must write its status
    // before calling this.
    if (!picture || status.hasTimeJump) status.frameRate = status.dataRate = 0;
}

void AVVideoPipeline::SetPort(platform::View* port) {
    port ? context_.EnableContexts() : context_.DisableContexts();
    if (output_) output_->SetPort(port);
}

bool AVVideoPipeline::SetCropRect(const platform::Rect& rect) {
    if (output_) output_->SetBounds(rect);
    return false;
}

void AVVideoPipeline::SetWindowFlag(bool isFrozen) {
    if (output_) output_->SetFrozen(isFrozen);
}

}  // namespace av
