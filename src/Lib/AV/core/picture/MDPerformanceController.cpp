/*
 * Decides from the sequence header, the output size and the processor count whether the decoder
 * should halve pictures or lower its quality. Evaluate stores the decision whenever a sequence
 * starts or a setting changes, and Apply hands it to the processor just before a reference
 * picture. Two process-wide atomics from InitGlobals feed each evaluation, so a later change of
 * them shows only at the next one.
 */
#include "Lib/AV/core/picture/MDPerformanceController.h"

#include "Lib/AV/mpegvideo/engine/MDProcessor.h"
#include "core/SystemInfo.h"

#include <atomic>

namespace av {
namespace {

std::atomic<bool> alwaysKeepsFullSize = false;
std::atomic<int> toldProcessors = 0;

bool HasOneProcessor() {
    return (toldProcessors > 0 ? toldProcessors.load() : GetCPUInfo().processors) < 2;
}

}  // namespace

void MDPerformanceController::InitGlobals(bool keepsFullSize, int processors) {
    alwaysKeepsFullSize = keepsFullSize;
    toldProcessors = processors;
}

void MDPerformanceController::SetOutputSize(int32_t width, int32_t height) {
    outputWidth_ = width;
    outputHeight_ = height;
    Evaluate();
}

void MDPerformanceController::SetEnabled(bool isEnabled) {
    isEnabled_ = isEnabled;
    Evaluate();
}

bool MDPerformanceController::IsOutputSmall() const {
    const MDSequenceHeader* sequence = processor_->GetSequenceHeader();
    // Both dimensions must be at least four times the output's: 1920x1080 is small at 480x270, but
    // not at 480x272. An untold size of -1 would pass as small, so Evaluate tests for it first.
    return sequence && sequence->width >= 4 * outputWidth_ && sequence->height >= 4 * outputHeight_;
}

bool MDPerformanceController::IsReducing() const {
    return isEvaluated_ && reduces_ && !IsOutputSmall();
}

void MDPerformanceController::Evaluate() {
    const MDSequenceHeader* sequence = processor_ ? processor_->GetSequenceHeader() : nullptr;
    isEvaluated_ = sequence && sequence->frameRate > 0;
    if (!isEvaluated_) return;
    const bool isHD = sequence->width > 720 || sequence->height > 576;
    reduces_ = isEnabled_ && !neverReduces_ && outputWidth_ >= 0 && outputHeight_ >= 0 &&
               (IsOutputSmall() || (isHD && HasOneProcessor() && !alwaysKeepsFullSize));
    isLarge_ =
        (sequence->width >= 1440 || sequence->height >= 720 || sequence->frameRate > 35) && HasOneProcessor();
}

void MDPerformanceController::Apply() {
    if (!isEvaluated_) return;
    // Starts from the current geometry so that its other fields survive.
    MDOutputGeometry geometry = processor_->GetOutputGeometry();
    geometry.isHalfSize = reduces_;
    processor_->SetOutputGeometry(geometry);
    processor_->SetReducedQuality(isLarge_);
}

}  // namespace av
