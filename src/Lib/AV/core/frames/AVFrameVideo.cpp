/*
 * Ties a coded picture to its decoded counterpart and works out the shape in which it is
 * displayed. Attaching a picture tags it with the frame's colour space and derives the display
 * geometry, so the colour space has to be set before that. Swapping in another picture or
 * destroying the frame tells the old picture that it has been let go.
 */
#include "Lib/AV/core/frames/AVFrameVideo.h"

#include <cmath>

namespace av {

// Leaving out picture_ keeps a clone's destructor from releasing a picture that the clone never
// carried.
AVFrameVideo::AVFrameVideo(const AVFrameVideo& other)
    : AVFrame(other), notes_(other.notes_), userData_(other.userData_), decodeTime_(other.GetDecodeTime()) {}

AVFrameVideo::~AVFrameVideo() {
    if (AVFrameTimer* timer = timer_) timer->StopFor(*this);
    if (picture_) picture_->OnFrameReleased();
}

const char* AVFrameVideo::GetPictureTypeLetter() const {
    static constexpr const char* kLetters[] = {"#", "I", "P", "B", "N"};
    return kLetters[GetPictureType()];
}

bool AVFrameVideo::UsesWeave() const {
    if (!picture_) return false;
    const AVVideoGeometry geometry = GetGeometry();
    AVVideoSettings settings = picture_->GetPictureInfo().outputMode;
    return settings.KindFor(geometry.width, geometry.height) == kDeinterlaceByWeave;
}

void AVFrameVideo::SetImageBuffer(TCounted<AVDecodedPicture> picture, AVAspectOverride aspect) {
    if (picture_ && picture_ != picture) picture_->OnFrameReleased();
    picture_ = std::move(picture);
    notes_.aspectOverride = aspect;
    if (!picture_) return;
    picture_->SetTag(notes_.colorSpace);
    ComputeDisplayGeometry(picture_->GetPictureInfo());
}

void AVFrameVideo::ComputeDisplayGeometry(const AVPictureInfo& info) {
    static constexpr double kOverrides[] = {0, 3. / 4, 9. / 14, 9. / 16, 4. / 9};
    // Alignment, whole macroblocks taken off and the half size change how a picture is stored, not its shape.
    const double visibleWidth = info.width - info.cropLeft - info.cropRight;
    const double visibleHeight = info.height - info.cropTop - info.cropBottom;
    double aspect = visibleHeight * info.pelAspectRatio / visibleWidth;
    // Written as a negation so that NaN fails too, as when 0 is divided by 0; the uncropped size
    // then decides, or 1 without one.
    if (!(visibleWidth >= 1 && aspect > 1e-3 && aspect < 1e3)) {
        aspect = info.width > 0 && info.height > 0 ? double(info.height) / info.width : 1;
    }
    for (double common : {3. / 4, 9. / 16}) {
        if (std::abs(aspect - common) < 1e-7) aspect = common;
    }
    if (notes_.aspectOverride != kAspectAsCoded) aspect = kOverrides[notes_.aspectOverride];
    notes_.displayAspect = aspect;
    notes_.displayHeight = info.height;
    // 720 by 576 with a pel ratio of 0.9375 gives an aspect of 0.75 and a width of 768. The small
    // addend keeps a quotient just below a whole number from losing a pixel.
    notes_.displayWidth = int32_t(info.height / aspect + 1e-6);
}

}  // namespace av
