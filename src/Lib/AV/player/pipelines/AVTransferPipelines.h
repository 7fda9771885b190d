// The pipelines of transfer mode, in which the host hands over ready pictures, samples and VBI lines.
#pragma once

#include "Lib/AV/captions/AVVBIQueueThread.h"
#include "Lib/AV/player/pipelines/AVAudioPipeline.h"
#include "Lib/AV/player/pipelines/AVImageBufferQueueThread.h"
#include "Lib/AV/player/pipelines/AVVBIPipeline.h"
#include "Lib/AV/player/pipelines/AVVideoPipeline.h"

namespace av {

class AVVideoPipelineWithYUV final : public AVVideoPipeline {
public:
    AVVideoPipelineWithYUV(const AVPipelineConfig& config, AVTransferTarget& target);
    void SetVideoLogic(TCounted<AVVideoLogic> logic) override;
    void Stop() override;

    // Free buffers are the ones the host can still fill. With none left the input is full; with
    // one left it is low but not full.
    bool IsInputFull() const override { return freeQueue_.GetCount() == 0; }
    bool IsFreeBufferQueueLow() const override { return freeQueue_.GetCount() < 2; }
    bool ArePictureBuffersExhausted() const override { return IsInputFull(); }
    void GetStatus(AVPlayerStatus& status) const override;
    // The thread's copy is the one that pictures are made with, so it gives the answer.
    AVVideoSettings GetVideoSettings() override { return thread_.GetVideoSettings(); }
    void SetVideoSettings(const AVVideoSettings& settings) override;
    void SetOverscanSettings(const MDOverscanSettings& settings) override {
        thread_.SetOverscanSettings(settings);
    }

private:
    // Belongs to the target, which must outlive the pipeline.
    AVTransferQueue& freeQueue_;
    // Gets a reference to the base class's display, so Stop must end it before that display goes
    // away.
    AVImageBufferQueueThread thread_;
};

/// Makes audio frames of the host's samples.
class AVAudioBufferQueueThread : public AVTransferThread<AVAudioTransferBuffer> {
public:
    AVAudioBufferQueueThread(const AVPipelineConfig& config, AVTransferTarget& target,
                             AVAudioDisplay& display)
        : AVTransferThread("AudioQueueThread", config, target, AVTransferTarget::kAudio), display_(display) {}
    ~AVAudioBufferQueueThread() override;

private:
    void Take(AVAudioTransferBuffer& buffer) override;

    AVAudioDisplay& display_;
};

// The thread lives exactly as long as an opened output. The null output made in the base
// constructor doesn't count, as it is set without OnOutputOpened; the first thread therefore comes
// with Start.
class AVAudioPipelineWithPCM final : public AVAudioPipeline {
public:
    AVAudioPipelineWithPCM(const AVPipelineConfig& config, AVTransferTarget& target)
        : AVAudioPipeline(config), target_(target) {}
    bool IsInputFull() const override {
        return target_.GetFreeQueue(AVTransferTarget::kAudio).GetCount() == 0;
    }

private:
    // Also happens for a null output, so the host's buffers keep being emptied and returned while
    // nothing is heard.
    void OnOutputOpened(AVAudioOutput&) override { thread_.emplace(config_, target_, *display_).Start(); }
    // Destroying the thread joins it, so no samples arrive between two outputs.
    void OnOutputClosing(AVAudioOutput&) override { thread_.reset(); }

    AVTransferTarget& target_;
    std::optional<AVAudioBufferQueueThread> thread_;
};

class AVVBIPipelineWithQueue final : public AVVBIPipeline {
public:
    AVVBIPipelineWithQueue(const AVPipelineConfig& config, Client& player, AVTransferTarget& target)
        : AVVBIPipeline(config, player) {
        // Made in the body, after the base class has started the decoder, because packets may come
        // as soon as the thread exists.
        thread_.emplace(
            target, [this](const AVFeedPacket& packet) { PushVBIFrame(packet); }, config.threadGroup);
    }
    void Stop() override {
        // The thread goes first, since its packets would otherwise reach a decoder that has been
        // stopped. Calling Stop again is harmless: both steps check whether they are already done.
        thread_.reset();
        AVVBIPipeline::Stop();
    }

private:
    std::optional<AVVBIQueueThread> thread_;
};

}  // namespace av
