#include "encoder/video/Thumbnail.h"

#include "platform/base/Files.h"
#include "platform/codecs/Scaler.h"
#include "platform/graphics/ImageFile.h"

namespace {

constexpr double kLatest = 10;  // movies begin with black or a logo
constexpr int kWidth = 160, kHeight = 120;

}  // namespace

void Thumbnail::Offer(const AVFrame& picture, double time) {
    if (time < next_ || time > kLatest) return;
    next_ = time + 1;
    picture_.reset(av_frame_clone(&picture));
}

void Thumbnail::WriteBeside(const TFSSpec& film) const {
    if (!picture_) return;
    platform::Scaler scaler;
    const platform::VideoFrame small =
        scaler.Convert(ShareFrame(*picture_), platform::PixelFormat::BGRX, kWidth, kHeight);
    if (!small) return;
    const std::vector<uint8_t> bytes = platform::WriteJPEG(platform::Image::Copy(
        small.planes[0], platform::PixelLayout::BGRX, small.width, small.height, small.rowBytes[0]));
    const TFSSpec location = film.SetName(film.GetName().WithoutExtension() + ".jpg");
    platform::OutputFile file;
    if (!bytes.empty() && !location.Exists() && file.Create(location.GetPOSIXPath()) == 0 &&
        file.Write(bytes) == 0) {
        file.Commit(false);
    }
}
