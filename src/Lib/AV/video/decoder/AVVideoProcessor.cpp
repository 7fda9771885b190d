/*
 * Passes options from other threads to the decoding thread and a status snapshot back, with one
 * mutex guarding both directions. SetOptions leaves a copy and raises a flag; TakeOptions moves
 * that copy into options_, which the decoding thread then reads without locking. PublishStatus and
 * GetStatus work the same way in reverse. The free functions at the end turn a picture's geometry
 * into what the overscan controller takes and gives.
 */
#include "Lib/AV/video/decoder/AVVideoProcessor.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace av {
namespace {

int32_t GetFrameRateCode(double frameRate) {
    constexpr double kRates[] = {24000. / 1001, 24, 25, 30000. / 1001, 30, 50, 60000. / 1001, 60};
    // The nearest rate wins, so every input gets a code from 1 to 8. 29.97 lies closest to
    // 30000/1001 at index 3 and gives 4.
    return int32_t(
        std::ranges::min_element(kRates, {}, [&](double rate) { return std::abs(rate - frameRate); }) -
        kRates + 1);
}

/// aspect_ratio_information, within 2 %.
int32_t GetAspectCode(double displayAspect) {
    // The aspect is height over width. 0.5625 falls between 0.5515 and 0.5738 and gives 3; a value
    // outside all three bands gives 1.
    for (int32_t code = 2; const double nominal : {3. / 4, 9. / 16, 1 / 2.21}) {
        if (displayAspect >= nominal / 1.02 && displayAspect <= nominal * 1.02) return code;
        ++code;
    }
    return 1;
}

}  // namespace

void AVVideoProcessor::SetOptions(const AVVideoProcessorOptions& options) {
    const std::lock_guard lock(mutex_);
    wanted_ = options;
    hasNewOptions_ = true;
}

bool AVVideoProcessor::TakeOptions() {
    std::unique_lock lock(mutex_);
    // The flag starts out true, so the first call always delivers options.
    if (!std::exchange(hasNewOptions_, false)) return false;
    options_ = wanted_;
    // The controller is called without the mutex, so SetOptions and GetStatus needn't wait for it.
    lock.unlock();
    overscan_.SetSettings(options_.overscan);
    return true;
}

void AVVideoProcessor::AttachOverscanController() {
    constexpr int32_t kSamplesForWiderBorder = 5;
    overscan_.Attach(*this, false, options_.overscan, kSamplesForWiderBorder);
}

void AVVideoProcessor::PublishStatus(const Status& status) {
    const std::lock_guard lock(mutex_);
    status_ = status;
}

void AVVideoProcessor::GetStatus(AVPlayerStatus& status) const {
    // This locks mutex_ itself, and a std::mutex can't be locked twice by one thread, so it must
    // stay above the lock below.
    status.isQualityReduced = IsFullQualityNeeded();
    status.backEndID = GetBackEndID();
    const std::lock_guard lock(mutex_);
    status.videoPresent = status_.isSupported;
    status.videoFormat = status_.picture.pictureKind;
    status.width = status_.picture.width;
    status.height = status_.picture.height;
    status.aspectCode = status_.picture.aspectCode;
    status.frameRate = status_.frameRate;
    status.isBitRateUnknown = status_.isBitRateUnknown;
    status.fieldFlag = status_.isInterlaced;
}

bool AVVideoProcessor::IsFullQualityNeeded() const {
    const std::lock_guard lock(mutex_);
    // Either dimension is enough. For a width of 1920 the limit is a display width of 480; a
    // display of 0 by 0 never asks for more.
    return status_.isHalfSize && (4 * wanted_.displayWidth > status_.picture.width ||
                                  4 * wanted_.displayHeight > status_.picture.height);
}

double AVVideoProcessor::FineTune(const AVFrameVideo& frame, double mean, double deviation) const {
    return frame.GetCodingInfo().videoIndex == kVideoH264 ? 2 * (mean + deviation) : mean + 0.1 * deviation;
}

MDOverscanInfo DescribePicture(const AVVideoGeometry& geometry, double frameRate, int32_t codecId) {
    return {
        .frameRateCode = GetFrameRateCode(frameRate),
        .width = geometry.width,
        .height = geometry.height,
        .aspectCode = GetAspectCode(geometry.GetDisplayAspect()),
        .pictureKind = codecId,
        .pixelRatio = geometry.pixelRatio,
        .displayRatio = geometry.GetDisplayAspect(),
    };
}

AVPictureInfo MakePictureInfo(const AVVideoGeometry& geometry, const MDOutputGeometry& crop) {
    AVPictureInfo info;
    // Assigning through the base reference fills only the MDOutputGeometry part of info.
    static_cast<MDOutputGeometry&>(info) = crop;
    info.format = kMDFormatPacked422;
    info.width = geometry.width;
    info.height = geometry.height;
    info.pelAspectRatio = geometry.pixelRatio;
    return info;
}

}  // namespace av
