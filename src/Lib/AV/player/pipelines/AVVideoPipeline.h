// The video half of a running movie: the chain that presents pictures. A subclass supplies them.
#pragma once

#include "Lib/AV/core/host/AVPlayerStatus.h"
#include "Lib/AV/core/picture/MDOverscanController.h"
#include "Lib/AV/video/AVFrameDropper.h"
#include "Lib/AV/video/AVImageReverse.h"
#include "Lib/AV/video/AVVideoDisplay.h"
#include "Lib/AV/video/AVVideoLogic.h"
#include "Lib/AV/video/AVVideoOutput.h"

namespace av {

/// Any thread. Stop comes before its destruction.
class AVVideoPipeline {
public:
    explicit AVVideoPipeline(const AVPipelineConfig& config);
    virtual ~AVVideoPipeline() = default;
    /// Once, before frames come.
    virtual void SetVideoLogic(TCounted<AVVideoLogic> logic);
    /// Ends its threads; nothing else is called afterwards.
    virtual void Stop();

    // For the thread that feeds, or while none does
    virtual void PushFrame(const TCounted<AVFrame>&) {}
    /// Forgets all frames. The picture on screen stays until the next.
    void Reset();
    virtual void SetDirection(bool /*reverse*/) {}

    virtual void SetInputBlocked(bool) {}
    void PausePresentation() { display_->ResumePresentation(); }
    void SetRate(double rate);
    void SetSeeking(bool seeking) { logic_->SetFreeRun(seeking); }
    void InhibitDropping(int32_t reason, bool inhibit);
    /// Lets the next picture through although the clock stands.
    void WaitForPicture() { display_->WaitForPresentingPicture(true); }
    /// Frames of another generation are from before a reset.
    int32_t GetDecodeGeneration() const { return decodeGeneration_; }

    // How full it is
    virtual bool IsInputFull() const = 0;
    virtual bool ArePictureBuffersExhausted() const = 0;
    virtual bool HasFreePictureBuffers() const { return false; }
    /// The host has fewer than two buffers to fill.
    virtual bool IsFreeBufferQueueLow() const { return false; }
    virtual bool IsInputStarved() const { return false; }
    virtual int64_t GetQueuedInputDuration() const { return 0; }
    /// The packet flag of the next coded frame, when there is one.
    virtual std::optional<bool> PeekInput() const { return std::nullopt; }
    bool IsDisplayFull() const { return display_->IsAtEnd(); }
    bool HasQueuedPictures() const { return display_->HasQueuedFrames(); }
    int64_t GetNextPictureTime() const { return display_->GetNextPictureTime(); }
    int64_t GetQueuedDisplayDuration() const { return display_->GetQueuedDuration(); }

    // What it shows
    virtual void GetStatus(AVPlayerStatus& status) const;
    AVVideoDisplay::Times GetDisplayTimes() const { return display_->GetLastPresentedTimes(); }
    std::optional<AVVideoPictureStatus> GetCurrentPictureStatus(bool withSnapshot) {
        return display_->GetCurrentPictureStatus(withSnapshot);
    }
    void SetChunkClient(std::shared_ptr<AVChunkClient> client) {
        display_->SetDecodedVideoClient(std::move(client));
    }

    // How it shows it; see AVMoviePlayer
    void SetPort(platform::View* port);
    platform::View* GetPort() { return output_ ? output_->GetPort() : nullptr; }
    virtual bool SetCropRect(const platform::Rect& rect);
    platform::Rect GetCropRect() { return output_ ? output_->GetBounds() : platform::Rect(); }
    void SetWindowFlag(bool isFrozen);
    void RedrawCurrentPicture() { display_->RedrawCurrentPicture(); }
    void SetDisplayTime(int64_t microseconds) { display_->SuppressFor(microseconds); }
    void ClearOutput() { display_->ClearOutput(); }
    virtual void SetDrawingSuspended(bool suspended) { display_->SetHold(suspended); }
    virtual void SetDecoderOption(bool) {}
    virtual void SetEmitterOption(AVAspectOverride) {}
    virtual AVVideoSettings GetVideoSettings() = 0;
    virtual void SetVideoSettings(const AVVideoSettings& settings) {
        display_->VideoSettingsChanged(settings);
    }
    virtual void SetOverscanSettings(const MDOverscanSettings& settings) = 0;

protected:
    virtual void SetOutputEnabled(bool) {}
    /// Answers the new generation.
    virtual int32_t FlushDecoder() { return 0; }

    const AVPipelineConfig config_;
    std::atomic<int32_t> decodeGeneration_ = 0;
    const AVImageBufferContext context_;
    const TCounted<AVVideoOutput> output_;  // none without a window
    const TCounted<AVFrameDropper> dropper_;
    std::unique_ptr<AVVideoDisplay> display_;
    AVImageReverse reverse_;

private:
    TCounted<AVVideoLogic> logic_;
};

}  // namespace av
