/*
 * Passes packets to the host's decoder, which reports each finished unit back, and pushes a frame
 * with that unit's times to the display.
 */
#include "Lib/AV/player/pipelines/AVVBIPipeline.h"

#include <utility>

namespace av {

AVVBIPipeline::AVVBIPipeline(const AVPipelineConfig& config, Client& player)
    : decoder_(config.owner->GetPublicInterface().GetVBIInterface()), player_(player) {
    if (!config.exportClient) display_.emplace(config.clock, config.threadGroup);
    // Comes last, since the decoder may now call back and UnitProcessed needs the display.
    decoder_.StartVBI(*this);
}

void AVVBIPipeline::Stop() {
    if (std::exchange(isStarted_, false)) decoder_.StopVBI();
    display_.reset();
}

void AVVBIPipeline::Reset() {
    if (display_) display_->Flush();
    decoder_.ResetVBI();
}

void AVVBIPipeline::UnitProcessed(int64_t referenceTime, int64_t pts) {
    if (!display_) return;
    const TCounted<AVFrame> frame = AVFrameFactory::CreateFrame(kFrameVBI);
    frame->SetTimes(pts, referenceTime, 0);
    display_->PushFrame(frame);
}

}  // namespace av
