/*
 * Turns the decoded pictures of one or more sources into frames of a single output format and
 * hands them to output_. A picture enters through Add, takes a detour through a filter graph if it
 * is interlaced or has to be turned, and reaches Filtered, which places it in time, scales it and
 * paints subtitles. The first picture to get there fixes the format, and later shapes are fitted
 * into it. BeginSource has to precede a source's items, and Finish has to follow the last one,
 * because the graph may hold pictures back.
 */
#include "encoder/PictureRoad.h"

#include "encoder/BitRates.h"

extern "C" {
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
#include <libavutil/imgutils.h>
}

#include <algorithm>
#include <cmath>
#include <cstring>
#include <thread>

namespace {

constexpr AVRational kReaderTime = {1, int(kReaderTimeScale)};

platform::ColorFacts ChooseColor(const platform::VideoFrame& picture) {
    // Players guess missing facts by the size, which may change on the way; so the guess is made here and
    // written.
    platform::ColorFacts color = picture.color;
    const bool isHD = picture.height > 576 || picture.width > 1024;
    // 1280x720 gets 1, 720x576 gets 5 and 720x480 gets 6. A fact counts as missing if it is 0 or
    // 2.
    const uint8_t guess = isHD ? 1 : picture.height == 576 || picture.height == 288 ? 5 : 6;
    if (color.matrix == 2 || color.matrix == 0) color.matrix = guess;
    if (color.primaries == 2 || color.primaries == 0) color.primaries = guess;
    if (color.transfer == 2 || color.transfer == 0) color.transfer = isHD ? 1 : 6;
    // Holds for every output, as Scale converts full-range pictures.
    color.fullRange = false;
    return color;
}

}  // namespace

/// FFmpeg's filters for what concerns the whole picture: stripes and turning.
struct PictureRoad::Filter {
    // The graph owns the filters, so in and out are good only as long as it lives.
    FilterGraphPtr graph;
    AVFilterContext* in = nullptr;
    AVFilterContext* out = nullptr;
    int width, height, format;
    bool deinterlaces;

    Filter(const AVFrame& frame, bool deinterlace, const ReaderStream& stream)
        : graph(CheckMemory(avfilter_graph_alloc())),
          width(frame.width),
          height(frame.height),
          format(frame.format),
          deinterlaces(deinterlace) {
        const std::string size = std::to_string(width) + "x" + std::to_string(height);
        const std::string source = "video_size=" + size + ":pix_fmt=" + std::to_string(format) +
                                   ":time_base=1/" + std::to_string(kReaderTimeScale) + ":pixel_aspect=1/1";
        CheckFFmpeg(avfilter_graph_create_filter(&in, avfilter_get_by_name("buffer"), "in", source.c_str(),
                                                 nullptr, graph.get()));
        CheckFFmpeg(avfilter_graph_create_filter(&out, avfilter_get_by_name("buffersink"), "out", nullptr,
                                                 nullptr, graph.get()));
        AVFilterContext* last = in;
        // Has to come before any turning, since a quarter turn would make columns of the
        // interlaced lines. The mode gives one picture per frame, and pictures not marked as
        // interlaced pass unchanged.
        if (deinterlace) last = Append(last, "bwdif", "mode=send_frame:deint=interlaced");
        if (stream.mirrored) last = Append(last, "hflip", "");
        if (stream.rotation == 90) last = Append(last, "transpose", "clock");
        if (stream.rotation == 270) last = Append(last, "transpose", "cclock");
        if (stream.rotation == 180) last = Append(Append(last, "hflip", ""), "vflip", "");
        CheckFFmpeg(avfilter_link(last, 0, out, 0));
        CheckFFmpeg(avfilter_graph_config(graph.get(), nullptr));
    }

    AVFilterContext* Append(AVFilterContext* last, const char* name, const char* options) {
        AVFilterContext* next = nullptr;
        CheckFFmpeg(avfilter_graph_create_filter(&next, avfilter_get_by_name(name), nullptr, options, nullptr,
                                                 graph.get()));
        CheckFFmpeg(avfilter_link(last, 0, next, 0));
        return next;
    }
};

PictureRoad::PictureRoad(const KavelParams& params, Output output)
    : params_(params),
      output_(std::move(output)),
      scaler_(platform::ScaleQuality::Good, int(std::thread::hardware_concurrency())) {}

PictureRoad::~PictureRoad() {
    // Frames still in use elsewhere keep their memory: FFmpeg frees the pool once the last block
    // has come back.
    av_buffer_pool_uninit(&pool_);
}

void PictureRoad::BeginSource(const ReaderStream& stream) {
    // Must come first: pictures still in the graph belong to the old source and need its shape,
    // subtitles and rates.
    Finish();
    source_ = stream;
    // No picture has this ratio, so the next one makes UpdateShape work everything out again.
    pixelRatio_ = 0;
    subtitles_.Clear();
    // Before the first picture there is no timer; UpdateShape makes it and sets the rates then.
    if (timer_) {
        timer_->SetRates(stream.frameRate, GetOutputFrameRate(params_, stream.frameRate), params_.frameRate);
    }
}

void PictureRoad::Add(const ReaderItem& item) {
    if (item.kind == ReaderItem::Kind::kSubtitle) return subtitles_.Add(item);

    const AVFrame* frame = platform::GetAVFrame(item.picture);
    const bool turns = source_.rotation != 0 || source_.mirrored;
    // Once a graph deinterlaces, progressive pictures go through it too, so mixed material doesn't
    // rebuild it at each change. The reverse does: the first interlaced picture ends a graph that
    // only turns.
    const bool deinterlace = item.picture.interlaced || (filter_ && filter_->deinterlaces);
    if (filter_ && (filter_->width != frame->width || filter_->height != frame->height ||
                    filter_->format != frame->format || filter_->deinterlaces != deinterlace)) {
        Finish();
    }
    // This short way can't overtake pictures held in a graph: a graph exists only if it
    // deinterlaces or the source turns, and either keeps us from returning here.
    if (!deinterlace && !turns) return Filtered(item.picture, item.time, item.duration);

    if (!filter_) filter_ = std::make_unique<Filter>(*frame, deinterlace, source_);
    // The clone shares the pixels but has its own times, so the reader's picture stays as it was.
    FramePtr copy(CheckMemory(av_frame_clone(frame)));
    copy->pts = item.time;
    copy->pkt_duration = item.duration;
    CheckFFmpeg(av_buffersrc_add_frame(filter_->in, copy.get()));
    DrainFilter();
}

void PictureRoad::Finish() {
    if (!filter_) return;
    // Null marks the end and makes the filters give up what they hold. The graph takes nothing
    // more after that, hence the reset below.
    CheckFFmpeg(av_buffersrc_add_frame(filter_->in, nullptr));
    DrainFilter();
    filter_.reset();
}

void PictureRoad::DrainFilter() {
    for (;;) {
        FramePtr ready(CheckMemory(av_frame_alloc()));
        const int result = av_buffersink_get_frame(filter_->out, ready.get());
        // EAGAIN means that the graph wants more pictures, EOF that it is empty after Finish.
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return;
        CheckFFmpeg(result);
        // bwdif halves the time unit: 100 goes in and 200 comes out, which is 100 again here.
        const int64_t time = av_rescale_q(ready->pts, av_buffersink_get_time_base(filter_->out), kReaderTime);
        Filtered(ShareFrame(*ready), time, ready->pkt_duration);
    }
}

void PictureRoad::Filtered(const platform::VideoFrame& picture, int64_t time, int64_t duration) {
    // Must come first, as it makes format_ and timer_ at the first picture.
    UpdateShape(picture);
    const std::optional<int64_t> place = timer_->Place(time, duration);
    // A picture without a place is dropped before any work goes into scaling it.
    if (!place) return;

    FramePtr ready = Scale(picture);
    if (subtitles_.IsShown(time)) {
        // Scale may return the decoder's own memory, which may still serve as a reference; then
        // this makes a copy to paint on.
        CheckFFmpeg(av_frame_make_writable(ready.get()));
        subtitles_.Paint(*ready, shape_, pictureWidth_, pictureHeight_, left_, top_);
    }
    ready->pts = *place;
    // A duration that rounds to 0 in output units becomes 1.
    ready->pkt_duration = std::max<int64_t>(1, av_rescale(duration, format_->timeScale, kReaderTimeScale));
    ready->pict_type = AV_PICTURE_TYPE_NONE;  // the encoder chooses its own
    ready->interlaced_frame = 0;
    output_(std::move(ready), *format_);
}

void PictureRoad::UpdateShape(const platform::VideoFrame& picture) {
    double pixelRatio = 1;
    if (source_.displayAspect > 0) {
        // The ratio is a pixel's height over its width. 720x576 shown at 16:9 gives 720 / 1024 =
        // 0.703, the same as the inverse of a pixel aspect of 64:45. The stream's display aspect
        // goes before the picture's own.
        pixelRatio = picture.width / (source_.displayAspect * picture.height);
    } else if (picture.pixelAspect.numerator > 0 && picture.pixelAspect.denominator > 0) {
        pixelRatio = 1 / picture.pixelAspect.AsDouble();
    }
    if (pixelRatio == pixelRatio_ && picture.width == pictureWidth_ && picture.height == pictureHeight_)
        return;
    pixelRatio_ = pixelRatio;
    pictureWidth_ = picture.width;
    pictureHeight_ = picture.height;
    shape_ = FitPicture(params_, pictureWidth_, pictureHeight_, pixelRatio);
    left_ = top_ = 0;

    if (!format_) {
        const double rate = GetOutputFrameRate(params_, source_.frameRate);
        format_ = {.width = shape_.width,
                   .height = shape_.height,
                   .timeScale = FrameTimer::ChooseTimeScale(rate),
                   .frameRate = rate,
                   .color = ChooseColor(picture)};
        timer_.emplace(format_->timeScale);
        timer_->SetRates(source_.frameRate, rate, params_.frameRate);
        return;
    }
    // Pictures of another shape stand in the middle, as large as they fit.
    const double scale =
        std::min(double(format_->width) / shape_.width, double(format_->height) / shape_.height);
    // A 640x480 shape in a 1280x720 format has scale 1.5 and becomes 960x720, with left_ 160 and
    // top_ 0. Sizes and offsets are kept even because the chroma planes have half the resolution.
    shape_.width = std::min(format_->width, int(std::lround(shape_.width * scale / 2)) * 2);
    shape_.height = std::min(format_->height, int(std::lround(shape_.height * scale / 2)) * 2);
    left_ = (format_->width - shape_.width) / 4 * 2;
    top_ = (format_->height - shape_.height) / 4 * 2;
}

FramePtr PictureRoad::Scale(const platform::VideoFrame& picture) {
    FramePtr part(CheckMemory(av_frame_clone(platform::GetAVFrame(picture))));
    part->crop_left = size_t(shape_.left);
    part->crop_top = size_t(shape_.top);
    // The crop rectangle must lie within the picture, or the subtraction goes negative and size_t
    // makes it huge. Width 1920, left 8 and cropWidth 1904 leave 8 on the right.
    part->crop_right = size_t(pictureWidth_ - shape_.left - shape_.cropWidth);
    part->crop_bottom = size_t(pictureHeight_ - shape_.top - shape_.cropHeight);
    // Without the flag FFmpeg may round the left edge for alignment, and the part would be wider
    // than asked.
    CheckFFmpeg(av_frame_apply_cropping(part.get(), AV_FRAME_CROP_UNALIGNED));

    const bool fills = shape_.width == format_->width && shape_.height == format_->height;
    const bool fits = fills && part->width == shape_.width && part->height == shape_.height;
    const bool sameColor = !picture.color.fullRange &&
                           (picture.color.matrix == format_->color.matrix || picture.color.matrix == 2);
    // The picture goes on without a copy, still sharing the decoder's memory.
    if (fits && sameColor && part->format == AV_PIX_FMT_YUV420P) return part;

    FramePtr frame = NewFrame();
    if (!fills) {
        // 16 and 128 are black in limited range. The whole frame is painted each time because a
        // block from the pool still holds an older picture.
        std::memset(frame->data[0], 16, size_t(frame->linesize[0]) * frame->height);
        for (int plane : {1, 2}) {
            std::memset(frame->data[plane], 128, size_t(frame->linesize[plane]) * (frame->height / 2));
        }
    }
    platform::VideoFrame target = ShareFrame(*frame);
    target.width = shape_.width;
    target.height = shape_.height;
    for (int plane : {0, 1, 2}) {
        const int shift = plane ? 1 : 0;
        // Moves the view to where the picture belongs, so the scaler writes between the bars. A
        // left_ of 160 is 160 bytes in luma and 80 in chroma.
        target.planes[plane] += (top_ >> shift) * target.rowBytes[plane] + (left_ >> shift);
    }
    target.color = format_->color;
    platform::VideoFrame source = ShareFrame(*part);
    if (source.color.matrix == 2) source.color.matrix = ChooseColor(picture).matrix;
    if (!scaler_.Convert(source, target)) ThrowLException(kErrNoVideoDecoder);
    return frame;
}

/// Memory goes round: a new block for every picture would cost more than the scaling.
FramePtr PictureRoad::NewFrame() {
    constexpr int kAlignment = 64;
    FramePtr frame(CheckMemory(av_frame_alloc()));
    frame->format = AV_PIX_FMT_YUV420P;
    frame->width = format_->width;
    frame->height = format_->height;
    // One pool is enough, since the format never changes once it is set.
    if (!pool_) {
        const int size =
            av_image_get_buffer_size(AV_PIX_FMT_YUV420P, frame->width, frame->height, kAlignment);
        pool_ = CheckMemory(av_buffer_pool_init(size_t(CheckFFmpeg(size)) + kAlignment, nullptr));
    }
    frame->buf[0] = CheckMemory(av_buffer_pool_get(pool_));
    // All three planes lie in the one block, with rows padded to 64 bytes: a width of 854 takes
    // 896 in luma and 448 in chroma.
    CheckFFmpeg(av_image_fill_arrays(frame->data, frame->linesize, frame->buf[0]->data, AV_PIX_FMT_YUV420P,
                                     frame->width, frame->height, kAlignment));
    return frame;
}
