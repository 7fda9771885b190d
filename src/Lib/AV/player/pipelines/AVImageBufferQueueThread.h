// Makes video frames of the host's pictures, without copying them, and hands them to the display.
#pragma once

#include "Lib/AV/core/host/AVPlayerStatus.h"
#include "Lib/AV/core/picture/MDOverscanController.h"
#include "Lib/AV/player/pipelines/AVTransferThread.h"
#include "Lib/AV/video/AVImageBufferPool.h"
#include "Lib/AV/video/AVVideoDisplay.h"

namespace av {

/// Any thread.
class AVImageBufferQueueThread : public AVTransferThread<AVVideoTransferBuffer>, private MDOverscanClient {
public:
    // Keeps references to the display and the target's queues, so both must outlive it. The thread
    // doesn't run until Start.
    AVImageBufferQueueThread(const AVPipelineConfig& config, AVTransferTarget& target,
                             AVVideoDisplay& display);

    AVVideoSettings GetVideoSettings() const;
    void SetVideoSettings(const AVVideoSettings& settings);
    void SetOverscanSettings(const MDOverscanSettings& settings);
    void GetStatus(AVPlayerStatus& status) const;

private:
    void Take(AVVideoTransferBuffer& buffer) override;
    AVPictureInfo Describe(const AVVideoGeometry& geometry, int32_t duration);
    double GetFrameRate() const;

    // With the lock held
    bool GetOverscanInfo(MDOverscanInfo& info) override;
    MDOutputGeometry GetCrop() override { return crop_; }
    // The controller calls this from within Describe, under the mutex, so it must not lock.
    void SetCrop(const MDOutputGeometry& crop) override { crop_ = crop; }

    AVVideoDisplay& display_;
    AVImageBufferQueue images_;

    // Guards the fields below it. The display and the image queue are used without it.
    mutable std::mutex mutex_;
    AVVideoSettings settings_;
    // No size until the first picture, which GetOverscanInfo reports as having no information.
    AVVideoGeometry geometry_{0, 0, 1};
    int32_t frameDuration_ = 3000;
    MDOutputGeometry crop_;
    // Declared last, so the fields its callbacks touch are built before it and destroyed after it.
    MDOverscanController overscan_;
};

}  // namespace av
