#include "encoder/video/VideoFilterPipeline.h"

#include "core/Errors.h"
#include "encoder/presets/BitRates.h"

extern "C" {
#include <libavutil/imgutils.h>
}

#include <algorithm>
#include <cmath>
#include <thread>

namespace {

platform::ColorDescription ChooseColor(const platform::VideoFrame& picture) {
    // Players guess missing color descriptions by the size, which may change on the way; so the guess is made
    // here and written.
    platform::ColorDescription color = picture.color;
    if (IsHighDynamicRange(color)) return {.primaries = 1, .transfer = 1, .matrix = 1};
    const auto [shorter, longer] = std::minmax(picture.width, picture.height);  // phones film upright
    const bool isHD = shorter > 576 || longer > 1024;
    const uint8_t guess = isHD ? 1 : picture.height == 576 || picture.height == 288 ? 5 : 6;
    if (color.matrix == 2 || color.matrix == 0) color.matrix = guess;
    if (color.primaries == 2 || color.primaries == 0) color.primaries = guess;
    if (color.transfer == 2 || color.transfer == 0) color.transfer = isHD ? 1 : 6;
    color.fullRange = false;
    return color;
}

/// Scaling is a small part of the work, and each thread costs a wake-up and some lines twice in every frame.
int CountScalingThreads() {
    return std::max(int(std::thread::hardware_concurrency()) / 4, 1);
}

}  // namespace

VideoFilterPipeline::VideoFilterPipeline(const KavelParams& params, Output output)
    : params_(params),
      output_(std::move(output)),
      scaler_(platform::ScaleQuality::Good, CountScalingThreads()) {}

VideoFilterPipeline::~VideoFilterPipeline() {
    av_buffer_pool_uninit(&pool_);
}

void VideoFilterPipeline::BeginSource(const ReaderStream& stream, const platform::CodedShape& usual) {
    Finish();
    source_ = stream;
    usual_ = usual;
    upright_ = platform::UprightFilter(stream.mirrored, stream.rotation);
    pixelRatio_ = shapeCorrection_ = 0;
    subtitles_.Clear();
    if (timer_) {
        timer_->SetRates(stream.frameRate, GetOutputFrameRate(params_, stream.frameRate), params_.frameRate);
    }
}

void VideoFilterPipeline::Add(const ReaderItem& item) {
    if (item.kind == ReaderItem::Kind::kSubtitle) return subtitles_.Add(item);

    platform::VideoFrame frame = item.picture;
    frame.pts = item.time;
    frame.duration = item.duration;
    for (const platform::VideoFrame& ready : upright_.Add(frame)) Prepare(ready);
}

void VideoFilterPipeline::Finish() {
    for (const platform::VideoFrame& ready : upright_.Finish()) Prepare(ready);
}

void VideoFilterPipeline::Prepare(const platform::VideoFrame& picture) {
    const int64_t time = picture.pts, duration = picture.duration;
    UpdateShape(picture);
    const std::optional<int64_t> place = timer_->Place(time, duration, picture.repeatFields == 1);
    if (!place) return;

    FramePtr ready = Scale(picture);
    ready->colorspace = AVColorSpace(format_->color.matrix);
    if (const auto subtitle = subtitles_.GetShown(time)) {
        CheckFFmpeg(av_frame_make_writable(ready.get()));
        painter_.Paint(subtitle, *ready, shape_, pictureWidth_, pictureHeight_, left_, top_);
    }
    ready->pts = *place;
    platform::SetDuration(*ready, timer_->GetLength(duration));
    ready->pict_type = AV_PICTURE_TYPE_NONE;  // the encoder chooses its own
    platform::SetFields(*ready, false, false);
    output_(std::move(ready), *format_);
}

void VideoFilterPipeline::UpdateShape(const platform::VideoFrame& picture) {
    // The container speaks of the first pictures. Those of another size have their own shape.
    if (!shapeCorrection_) {
        shapeCorrection_ = 1;
        if (source_.displayAspect > 0)
            shapeCorrection_ =
                picture.width / (source_.displayAspect * picture.height) / GetPixelRatio(picture);
    }
    const double pixelRatio = GetPixelRatio(picture);
    if (pixelRatio == pixelRatio_ && picture.width == pictureWidth_ && picture.height == pictureHeight_)
        return;
    pixelRatio_ = pixelRatio;
    pictureWidth_ = picture.width;
    pictureHeight_ = picture.height;
    shape_ = FitPicture(params_, pictureWidth_, pictureHeight_, pixelRatio);
    if (!format_) ChooseFormat(picture);
    // Pictures of another shape stand in the middle, as large as they fit.
    const double scale =
        std::min(double(format_->width) / shape_.width, double(format_->height) / shape_.height);
    shape_.width = std::min(format_->width, int(std::lround(shape_.width * scale / 2)) * 2);
    shape_.height = std::min(format_->height, int(std::lround(shape_.height * scale / 2)) * 2);
    left_ = (format_->width - shape_.width) / 4 * 2;
    top_ = (format_->height - shape_.height) / 4 * 2;
}

double VideoFilterPipeline::GetPixelRatio(const platform::VideoFrame& picture) const {
    const double pixelAspect = picture.pixelAspect.AsDouble();
    return (pixelAspect > 0 ? 1 / pixelAspect : 1) * shapeCorrection_;
}

void VideoFilterPipeline::ChooseFormat(const platform::VideoFrame& first) {
    constexpr double kClearly = 1.1;
    const PictureShape usual =
        FitPicture(params_, usual_.width, usual_.height, usual_.pixelAspect > 0 ? 1 / usual_.pixelAspect : 1);
    PictureShape shape = shape_;
    platform::VideoFrame model = first;
    // They may be as large as the first one, but upright.
    const double usualScale =
        std::min(double(shape.width) / usual.width, double(shape.height) / usual.height);
    if (usual.width > 0 && kClearly * usualScale * usualScale < 1) {
        shape = usual;
        model.width = usual_.width;
        model.height = usual_.height;
    }
    const double rate = GetOutputFrameRate(params_, source_.frameRate);
    format_ = {.width = shape.width,
               .height = shape.height,
               .timeScale = FrameTimer::ChooseTimeScale(rate),
               .frameRate = rate,
               .color = ChooseColor(model)};
    timer_.emplace(format_->timeScale);
    timer_->SetRates(source_.frameRate, rate, params_.frameRate);
}

FramePtr VideoFilterPipeline::Scale(const platform::VideoFrame& picture) {
    FramePtr part(CheckMemory(av_frame_clone(platform::GetAVFrame(picture))));
    part->crop_left = size_t(shape_.left);
    part->crop_top = size_t(shape_.top);
    part->crop_right = size_t(pictureWidth_ - shape_.left - shape_.cropWidth);
    part->crop_bottom = size_t(pictureHeight_ - shape_.top - shape_.cropHeight);
    CheckFFmpeg(av_frame_apply_cropping(part.get(), AV_FRAME_CROP_UNALIGNED));
    if (IsHighDynamicRange(picture.color)) {
        const platform::VideoFrame mapped =
            toneMapper_.Convert(ShareFrame(*part), shape_.width, shape_.height);
        part.reset(CheckMemory(av_frame_clone(platform::GetAVFrame(mapped))));
    }

    const bool fills = shape_.width == format_->width && shape_.height == format_->height;
    const bool fits = fills && part->width == shape_.width && part->height == shape_.height;
    platform::VideoFrame source = ShareFrame(*part);
    if (source.color.matrix == 2) source.color.matrix = ChooseColor(picture).matrix;
    const bool sameColor = !source.color.fullRange && source.color.matrix == format_->color.matrix;
    if (fits && sameColor && part->format == AV_PIX_FMT_YUV420P) return part;

    FramePtr frame = NewFrame();
    platform::VideoFrame target = ShareFrame(*frame);
    target.width = shape_.width;
    target.height = shape_.height;
    for (int plane : {0, 1, 2}) {
        const int shift = plane ? 1 : 0;
        target.planes[plane] += (top_ >> shift) * target.rowBytes[plane] + (left_ >> shift);
    }
    target.color = format_->color;
    if (!scaler_.Convert(source, target)) ThrowLException(kErrNoVideoDecoder);
    if (!fills) DrawBorders(*frame);  // now, since the scaler writes beyond a picture's right edge
    return frame;
}

void VideoFilterPipeline::DrawBorders(AVFrame& frame) const {
    for (int plane : {0, 1, 2}) {
        const int shift = plane ? 1 : 0, width = frame.width >> shift, left = left_ >> shift;
        const int top = top_ >> shift, bottom = top + (shape_.height >> shift);
        for (int row = 0; row < frame.height >> shift; ++row) {
            uint8_t* const line = frame.data[plane] + ptrdiff_t(row) * frame.linesize[plane];
            const bool holdsPicture = row >= top && row < bottom;
            const int right = holdsPicture ? left + (shape_.width >> shift) : 0;
            const uint8_t black = plane ? 128 : 16;
            if (holdsPicture) std::fill_n(line, left, black);
            std::fill(line + right, line + width, black);
        }
    }
}

/// Memory goes round: a new block for every picture would cost more than the scaling.
FramePtr VideoFilterPipeline::NewFrame() {
    constexpr int kAlignment = 64;
    FramePtr frame(CheckMemory(av_frame_alloc()));
    frame->format = AV_PIX_FMT_YUV420P;
    frame->width = format_->width;
    frame->height = format_->height;
    if (!pool_) {
        const int size =
            av_image_get_buffer_size(AV_PIX_FMT_YUV420P, frame->width, frame->height, kAlignment);
        pool_ = CheckMemory(av_buffer_pool_init(size_t(CheckFFmpeg(size)) + kAlignment, nullptr));
    }
    frame->buf[0] = CheckMemory(av_buffer_pool_get(pool_));
    CheckFFmpeg(av_image_fill_arrays(frame->data, frame->linesize, frame->buf[0]->data, AV_PIX_FMT_YUV420P,
                                     frame->width, frame->height, kAlignment));
    return frame;
}
