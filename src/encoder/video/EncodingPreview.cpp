#include "encoder/video/EncodingPreview.h"

#include <algorithm>

namespace {

constexpr auto kInterval = std::chrono::milliseconds(300);
constexpr int kMaxSide = 640;

}  // namespace

void EncodingPreview::Offer(const AVFrame& picture) {
    ++framesOffered_;
    const auto now = std::chrono::steady_clock::now();
    if (!proc_.callback || now < next_) return;
    next_ = now + kInterval;
    std::lock_guard lock(mutex_);
    waiting_.reset(av_frame_clone(&picture));
}

void EncodingPreview::Report(int32_t framesEncoded) {
    if (!proc_.callback) return;
    FramePtr picture;
    {
        std::lock_guard lock(mutex_);
        picture = std::move(waiting_);
    }
    platform::VideoFrame small;
    if (picture) {
        const double scale = std::min(1.0, double(kMaxSide) / std::max(picture->width, picture->height));
        small = scaler_.Convert(ShareFrame(*picture), platform::PixelFormat::XRGB,
                                std::max(1, int(picture->width * scale)),
                                std::max(1, int(picture->height * scale)));
    }
    proc_.callback(small.planes[0], 32, small.width, small.height, small.rowBytes[0], 1.0, proc_.refCon,
                   framesOffered_, framesEncoded);
}
