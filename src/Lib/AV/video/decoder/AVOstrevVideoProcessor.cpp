/*
 * Lets the MPEG engine pull its own data, with this class as its bit source and the emitter as its
 * receiver. A decode step is one call of the engine, during which GetBuffer fetches data,
 * publishes what the sequence header says and applies changed options. The two end flags belong to
 * a single step and are cleared at its start. Overscan control goes straight to the engine, which
 * holds the crop and measures the picture's active area.
 */
#include "Lib/AV/video/decoder/AVOstrevVideoProcessor.h"

#include "Lib/AV/core/picture/MDPerformanceController.h"
#include "Lib/AV/mpegvideo/engine/MDProcessor.h"
#include "Lib/AV/video/decoder/AVVideoEmitter.h"

namespace av {

AVOstrevVideoProcessor::AVOstrevVideoProcessor() = default;
AVOstrevVideoProcessor::~AVOstrevVideoProcessor() = default;

void AVOstrevVideoProcessor::Setup(AVFrameSource& source, AVVideoEmitter& emitter, bool isExporting) {
    source_ = &source;
    emitter_ = &emitter;
    // The old controller has a plain pointer to the old engine, so it must go before that engine
    // is replaced.
    performance_ = nullptr;
    engine_ = std::make_unique<MDProcessor>(
        static_cast<CBitBufferSource&>(*this), emitter,
        MDProcessorSettings{.outputFormat = kMDFormatPacked422, .outputRowLengthTo32 = true});
    performance_ = std::make_unique<MDPerformanceController>(engine_.get(), isExporting);
    AttachOverscanController();
}

void AVOstrevVideoProcessor::DecodeStep() {
    hasRunEnded_ = hasStreamEnded_ = false;
    engine_->Decode(false);
    // Catches a sequence header that the engine read after its last request for data.
    NoteSequence();
    // The marker waits until the engine has returned, so it follows the pictures emitted during
    // this run.
    if (hasStreamEnded_) emitter_->EmitEndMarker();
}

// The engine asks again after the end of its data; the source would take that for the next run.
CBitBufferSource::Buffer AVOstrevVideoProcessor::GetBuffer() {
    if (hasRunEnded_) return {};
    NoteSequence();
    Buffer buffer = source_->GetBuffer();
    // Remembers the empty buffer, so that further requests in this step get nothing without
    // touching the source.
    hasRunEnded_ = !buffer.data;
    // Applied between two buffers, on the thread that runs the engine, so settings don't change
    // while it is parsing.
    if (TakeOptions()) ApplyOptions();
    return buffer;
}

void AVOstrevVideoProcessor::ApplyOptions() {
    engine_->SetOutputMode(options_.settings);
    performance_->SetEnabled(options_.controlsPerformance);
    // Until the display size is known, the performance controller keeps the size it has.
    if (options_.displayWidth > 0 && options_.displayHeight > 0)
        performance_->SetOutputSize(options_.displayWidth, options_.displayHeight);
}

void AVOstrevVideoProcessor::NoteSequence() {
    Status status;
    // Without a sequence header there is nothing to publish, and the last status stands.
    if (!GetOverscanInfo(status.picture)) return;
    const MDSequenceHeader& sequence = *engine_->GetSequenceHeader();
    // A missing frame rate is taken as NTSC's, about 29.97.
    status.frameRate = sequence.frameRate > 0 ? sequence.frameRate : 30000. / 1001;
    status.isBitRateUnknown = sequence.bitRate <= 0;
    status.isHalfSize = GetCrop().isHalfSize;
    status.isInterlaced = !sequence.progressiveSequence;
    PublishStatus(status);
}

void AVOstrevVideoProcessor::AttachController(MDOverscanController* controller) {
    engine_->SetOverscanController(controller);
}

void AVOstrevVideoProcessor::SetEnabled(bool isEnabled) {
    engine_->SetBrightnessSampling(isEnabled ? 1 : 0);
}

MDActiveArea AVOstrevVideoProcessor::ReadActiveArea() {
    return engine_->MeasureActiveArea(0, 0, false);
}

void AVOstrevVideoProcessor::AreaSampled() {
    engine_->RestartBrightnessSampling();
}

bool AVOstrevVideoProcessor::GetOverscanInfo(MDOverscanInfo& info) {
    const MDSequenceHeader* sequence = engine_->GetSequenceHeader();
    // Null until the engine has met a sequence header; NoteSequence relies on this check before it
    // dereferences the same pointer.
    if (!sequence) return false;
    info = DescribePicture({sequence->width, sequence->height, sequence->pelAspectRatio}, sequence->frameRate,
                           sequence->isMPEG2 ? 2 : 1);
    info.aspectCode = sequence->aspectRatioCode;
    return true;
}

MDOutputGeometry AVOstrevVideoProcessor::GetCrop() {
    return engine_->GetOutputGeometry();
}

void AVOstrevVideoProcessor::SetCrop(const MDOutputGeometry& crop) {
    engine_->SetOutputGeometry(crop);
}

}  // namespace av
