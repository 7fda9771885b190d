// Turns the coded frames of one stream into pictures for the emitter.
#pragma once

#include "Lib/AV/codecs/CodecRegistry.h"
#include "Lib/AV/core/host/AVPlayerStatus.h"
#include "Lib/AV/core/picture/MDOverscanController.h"
#include "Lib/AV/video/AVFrameDropper.h"

namespace av {

class AVVideoEmitter;

struct AVVideoProcessorOptions {
    AVVideoSettings settings;
    MDOverscanSettings overscan = {
        .followsCaller = true, .ratioMode = MDOverscanSettings::kDetectRatio, .fixedRatio = 0.5625};
    int32_t displayWidth = 0, displayHeight = 0;  // 0 while nothing is shown
    bool controlsPerformance = true;
    bool isReverse = false;
};

/// Decoding belongs to one thread. The others leave it options, which it takes up before its next frame, and
/// read the status that it has left for them.
class AVVideoProcessor : public AVFrameSourceReader, public MDOverscanClient, public AVDropFineTuneDelegate {
public:
    /// Before the first step. An export never gets reduced pictures.
    virtual void Setup(AVFrameSource& source, AVVideoEmitter& emitter, bool isExporting) = 0;
    /// Decodes until the source ends a run of frames.
    virtual void DecodeStep() = 0;

    // Any thread.
    virtual CodecBackEndID GetBackEndID() const = 0;
    void SetOptions(const AVVideoProcessorOptions& options);
    void GetStatus(AVPlayerStatus& status) const;
    /// Pictures are decoded at half their size, although the display would show more.
    bool IsFullQualityNeeded() const;
    double FineTune(const AVFrameVideo& frame, double mean, double deviation) const override;

protected:
    struct Status {
        MDOverscanInfo picture;
        double frameRate = 0;
        bool isSupported = true, isBitRateUnknown = true, isHalfSize = false, isInterlaced = false;
    };

    /// Whether the options have changed since it was last called.
    bool TakeOptions();
    void PublishStatus(const Status& status);
    void AttachOverscanController();

    AVVideoProcessorOptions options_;
    MDOverscanController overscan_;

private:
    mutable std::mutex mutex_;
    AVVideoProcessorOptions wanted_;
    bool hasNewOptions_ = true;
    Status status_;
};

/// What the overscan controller wants to know of a picture that has no MPEG-2 sequence header.
MDOverscanInfo DescribePicture(const AVVideoGeometry& geometry, double frameRate, int32_t codecId);
/// A packed picture of that size, cropped as the overscan controller wants it.
AVPictureInfo MakePictureInfo(const AVVideoGeometry& geometry, const MDOutputGeometry& crop);

}  // namespace av
