// The video pipeline that decodes the movie's frames.
#pragma once

#include "Lib/AV/player/AVUserDataPipe.h"
#include "Lib/AV/player/pipelines/AVVideoPipeline.h"
#include "Lib/AV/video/AVImageBufferPool.h"
#include "Lib/AV/video/decoder/AVVideoDecoder.h"

namespace av {

// Adds coded input and picture buffers to the base. Questions about input go to the decoder, those
// about free buffers to the pool. Stop leaves decoder_ null, and the methods that forward to it
// don't test for that.
class AVVideoPipelineWithDecoder final : public AVVideoPipeline {
public:
    AVVideoPipelineWithDecoder(const AVPipelineConfig& config, AVUserDataPipe::Deliver deliverUserData);
    void SetVideoLogic(TCounted<AVVideoLogic> logic) override;
    void Stop() override;

    void PushFrame(const TCounted<AVFrame>& frame) override;
    void SetDirection(bool reverse) override;
    // Goes straight to the decoder and leaves frames, pool and generation as they are; only a
    // reset discards them.
    void SetInputBlocked(bool blocked) override { decoder_->SetAborting(blocked); }

    bool IsInputFull() const override { return decoder_->IsSourceAtEnd(); }
    bool ArePictureBuffersExhausted() const override { return pool_.IsStarved(); }
    bool HasFreePictureBuffers() const override { return pool_.HasFreeBuffer(); }
    bool IsInputStarved() const override { return decoder_->IsWaitingForInput(); }
    int64_t GetQueuedInputDuration() const override { return decoder_->GetQueuedDuration(); }
    std::optional<bool> PeekInput() const override { return decoder_->PeekNextFrame(); }
    void GetStatus(AVPlayerStatus& status) const override;

    bool SetCropRect(const platform::Rect& rect) override;
    void SetDrawingSuspended(bool suspended) override;
    void SetDecoderOption(bool controlsPerformance) override {
        decoder_->SetPerformanceControl(controlsPerformance);
    }
    void SetEmitterOption(AVAspectOverride aspect) override { decoder_->SetAspectOverride(aspect); }
    AVVideoSettings GetVideoSettings() override { return decoder_->GetVideoSettings(); }
    void SetVideoSettings(const AVVideoSettings& settings) override;
    void SetOverscanSettings(const MDOverscanSettings& settings) override {
        decoder_->SetOverscanSettings(settings);
    }

private:
    // Called by the base's Reset, with false before the flush and true after it.
    void SetOutputEnabled(bool enabled) override { decoder_->SetOutputEnabled(enabled); }
    // The base stores the answer as the current decode generation.
    int32_t FlushDecoder() override;

    // Filled by PushFrame, delivered at markers and emptied by a flush.
    AVUserDataPipe userData_;
    AVImageBufferPool pool_;
    // Built from pool_ and so declared after it; members are destroyed in reverse order, which
    // ends the decoder before its buffers.
    std::unique_ptr<AVVideoDecoder> decoder_;
};

}  // namespace av
