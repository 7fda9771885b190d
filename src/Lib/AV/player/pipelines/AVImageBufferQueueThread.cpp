/*
 * Wraps each picture the host has filled in an image, puts that into a frame and pushes it to the
 * display. The base class runs the thread and calls Take, which first passes the raw picture on as
 * a chunk and goes further only while the movie plays. Describe works out crop and deinterlacing
 * for the picture from settings that other threads may change, which is why it takes the mutex. A
 * wrapped buffer no longer returns to the host through the base class but through its image.
 */
#include "Lib/AV/player/pipelines/AVImageBufferQueueThread.h"

#include "Lib/AV/video/decoder/AVVideoProcessor.h"
#include "core/MediaTime.h"

namespace av {
namespace {

constexpr int32_t kUncodedVideo = 4;  // among the codec ids

}  // namespace

AVImageBufferQueueThread::AVImageBufferQueueThread(const AVPipelineConfig& config, AVTransferTarget& target,
                                                   AVVideoDisplay& display)
    : AVTransferThread("ImageQueueThread", config, target, AVTransferTarget::kVideo),
      display_(display),
      images_(target.GetFreeQueue(AVTransferTarget::kVideo)),
      settings_(config.owner->GetPublicInterface().GetPrefsInterface().GetVideoSettings()) {
    overscan_.Attach(*this, false, {true, MDOverscanSettings::kDetectRatio, 9. / 16}, 5);
}

void AVImageBufferQueueThread::Take(AVVideoTransferBuffer& buffer) {
    // Sent before the check for playing, so the chunk goes out even while the synchronizer is
    // stopped. In that case the base class then returns the buffer to the host.
    display_.SendDecodedVideoChunk({.pixels = buffer.pixels.get(),
                                    .rowBytes = buffer.rowBytes,
                                    .width = buffer.width,
                                    .height = buffer.height,
                                    .displayAspect = buffer.displayAspect,
                                    .time = buffer.time,
                                    .tag = buffer.tag,
                                    .frameDuration = buffer.duration});
    if (!IsPlaying()) return;

    AVVideoGeometry geometry{buffer.width, buffer.height};
    geometry.SetDisplayAspect(buffer.displayAspect);
    const auto frame = MakeCounted<AVFrameVideoYUV>();
    frame->SetGeometry(geometry);
    frame->SetTopFieldFirst(buffer.isTopFieldFirst);
    // Set whatever the buffer says. Its own flag is read only below, where it decides about
    // blending.
    frame->SetInterlaced(false);
    frame->SetTimes(buffer.time, buffer.time, buffer.duration);
    frame->SetPictureValue(buffer.streamValue);
    // Goes by height alone: 720 lines get BT.709, 576 lines get BT.601.
    frame->SetColorSpace(buffer.height >= 720 ? kColorBT709 : kColorBT601);
    const AVPictureInfo info = Describe(geometry, buffer.duration);

    buffer.inUseTag = FourCC("Play");
    const TCounted<AVImageBuffer> image = images_.Wrap(buffer);
    // Must directly follow the wrapping. Otherwise the base class would put the buffer back into
    // the free queue after Take, even after an exception, and the host could overwrite a picture
    // still in use.
    Keep();
    // The base class has let go of the buffer by now, so a failure has to recycle the image here,
    // and no frame is pushed.
    if (!image->Allocate(info)) return image->Recycle();
    image->SetTiming({.structure = kMDFrame, .codingType = kMDIntra});
    const int32_t mode = GetDeinterlaceMode(info.outputMode, info.width, info.height);
    // Blending precedes the texture update, so that the update works on the blended lines.
    if (buffer.isInterlaced && (mode == kDeinterlaceByCheapBlend || mode == kDeinterlaceByBlend))
        image->BlendFields();
    image->UpdateTexture();
    frame->SetImageBuffer(image);
    display_.PushFrame(frame);
}

AVPictureInfo AVImageBufferQueueThread::Describe(const AVVideoGeometry& geometry, int32_t duration) {
    std::lock_guard lock(mutex_);
    // A change of size or aspect makes what was found out about the old picture's active area
    // useless.
    if (std::exchange(geometry_, geometry) != geometry) overscan_.ClearActive();
    // Stored before the refresh, because GetOverscanInfo derives the frame rate from it.
    frameDuration_ = duration;
    overscan_.Refresh();
    overscan_.StepCrop();

    // Reads crop_ only after StepCrop, which may have moved it through SetCrop.
    AVPictureInfo info = MakePictureInfo(geometry, crop_);
    info.outputMode = settings_;
    // So few lines are a single field.
    int32_t& mode = info.outputMode.KindFor(info.width, info.height);
    // Changes the copy in info, not the user's settings: 240 lines with weave become off, while
    // 480 lines keep weave.
    if (info.height < 300 && mode == kDeinterlaceByWeave) mode = kDeinterlaceOff;
    return info;
}

double AVImageBufferQueueThread::GetFrameRate() const {
    return frameDuration_ > 0 ? double(kTicksPerSecond) / frameDuration_ : 0;
}

// Runs inside calls that already hold the mutex, so locking here would deadlock. False until a
// picture has given a size.
bool AVImageBufferQueueThread::GetOverscanInfo(MDOverscanInfo& info) {
    info = DescribePicture(geometry_, GetFrameRate(), kUncodedVideo);
    return geometry_.width > 0 && geometry_.height > 0;
}

AVVideoSettings AVImageBufferQueueThread::GetVideoSettings() const {
    std::lock_guard lock(mutex_);
    return settings_;
}

void AVImageBufferQueueThread::SetVideoSettings(const AVVideoSettings& settings) {
    std::lock_guard lock(mutex_);
    // Takes effect with the next picture, when Describe copies the settings.
    settings_ = settings;
}

void AVImageBufferQueueThread::SetOverscanSettings(const MDOverscanSettings& settings) {
    std::lock_guard lock(mutex_);
    overscan_.SetSettings(settings);
}

void AVImageBufferQueueThread::GetStatus(AVPlayerStatus& status) const {
    std::lock_guard lock(mutex_);
    status.videoPresent = status.isBitRateUnknown = true;
    status.videoFormat = kUncodedVideo;
    status.width = geometry_.width;
    status.height = geometry_.height;
    status.frameRate = GetFrameRate();
    status.aspectCode = DescribePicture(geometry_, status.frameRate, kUncodedVideo).aspectCode;
    // Counts two bytes a pixel: 1920 by 1080 at 25 frames makes 103,680,000. The limit is applied
    // before the conversion, because a double beyond the range of int32_t can't be converted
    // validly.
    status.dataRate =
        int32_t(std::min(status.frameRate * geometry_.width * geometry_.height * 2, double(INT32_MAX)));
}

}  // namespace av
