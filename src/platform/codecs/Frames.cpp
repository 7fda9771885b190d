#include "platform/codecs/Frames.h"

#include "platform/codecs/FFmpegFrame.h"

extern "C" {
#include <libavutil/channel_layout.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <cstring>

namespace platform {
namespace {

struct PixelFormatRow {
    PixelFormat own;
    AVPixelFormat native;
};
// The first row of a format is the one that new frames get.
constexpr PixelFormatRow kPixelFormats[] = {
    {PixelFormat::YUV420P, AV_PIX_FMT_YUV420P}, {PixelFormat::YUV420P, AV_PIX_FMT_YUVJ420P},
    {PixelFormat::YUV422P, AV_PIX_FMT_YUV422P}, {PixelFormat::YUV422P, AV_PIX_FMT_YUVJ422P},
    {PixelFormat::YUV444P, AV_PIX_FMT_YUV444P}, {PixelFormat::YUV444P, AV_PIX_FMT_YUVJ444P},
    {PixelFormat::NV12, AV_PIX_FMT_NV12},       {PixelFormat::UYVY, AV_PIX_FMT_UYVY422},
    {PixelFormat::YUYV, AV_PIX_FMT_YUYV422},    {PixelFormat::XRGB, AV_PIX_FMT_0RGB},
    {PixelFormat::ARGB, AV_PIX_FMT_ARGB},       {PixelFormat::BGRX, AV_PIX_FMT_BGR0},
    {PixelFormat::BGRA, AV_PIX_FMT_BGRA},       {PixelFormat::RGB24, AV_PIX_FMT_RGB24},
    {PixelFormat::Gray8, AV_PIX_FMT_GRAY8},
};

constexpr AVSampleFormat kSampleFormats[][2] = {
    // interleaved, planar
    {AV_SAMPLE_FMT_NONE, AV_SAMPLE_FMT_NONE}, {AV_SAMPLE_FMT_U8, AV_SAMPLE_FMT_U8P},
    {AV_SAMPLE_FMT_S16, AV_SAMPLE_FMT_S16P},  {AV_SAMPLE_FMT_S32, AV_SAMPLE_FMT_S32P},
    {AV_SAMPLE_FMT_S64, AV_SAMPLE_FMT_S64P},  {AV_SAMPLE_FMT_FLT, AV_SAMPLE_FMT_FLTP},
    {AV_SAMPLE_FMT_DBL, AV_SAMPLE_FMT_DBLP},
};
static_assert(std::size(kSampleFormats) == size_t(SampleFormat::F64) + 1);

/// Gray pictures that don't say otherwise use all values, as RGB does.
bool IsPlainGray(const AVFrame& frame) {
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    return format && format->nb_components == 1 && frame.color_range == AVCOL_RANGE_UNSPECIFIED;
}

bool IsFullRange(const AVFrame& frame) {
    return frame.color_range == AVCOL_RANGE_JPEG || IsPlainGray(frame) ||
           frame.format == AV_PIX_FMT_YUVJ420P || frame.format == AV_PIX_FMT_YUVJ422P ||
           frame.format == AV_PIX_FMT_YUVJ444P;
}

}  // namespace

AVPixelFormat ToAVPixelFormat(PixelFormat format) {
    auto row = std::ranges::find(kPixelFormats, format, &PixelFormatRow::own);
    return row == std::end(kPixelFormats) ? AV_PIX_FMT_NONE : row->native;
}

PixelFormat FromAVPixelFormat(int format) {
    auto row = std::ranges::find(kPixelFormats, AVPixelFormat(format), &PixelFormatRow::native);
    if (row != std::end(kPixelFormats)) return row->own;
    return format == AV_PIX_FMT_NONE ? PixelFormat::None : PixelFormat::Other;
}

AVSampleFormat ToAVSampleFormat(SampleFormat format, bool planar) {
    return kSampleFormats[size_t(format)][planar];
}

AVChannelLayout ToAVChannelLayout(uint64_t mask, int channels) {
    AVChannelLayout layout = {};
    if (!mask || av_channel_layout_from_mask(&layout, mask) < 0 || layout.nb_channels != channels) {
        av_channel_layout_default(&layout, channels);
        // The library takes the third channel for a subwoofer, which nobody would hear in stereo.
        if (channels == 3) av_channel_layout_from_mask(&layout, AV_CH_LAYOUT_SURROUND);
        // What it takes more than eight for changes with its version.
        if (channels > 8) {
            layout = {};
            layout.nb_channels = channels;
        }
    }
    return layout;
}

int BytesPerSample(SampleFormat format) {
    return format == SampleFormat::None ? 0 : av_get_bytes_per_sample(ToAVSampleFormat(format, false));
}

VideoFrame MakeVideoFrame(std::shared_ptr<NativeFrame> native) {
    const AVFrame& source = *native->frame;
    VideoFrame frame;
    frame.format = FromAVPixelFormat(source.format);
    frame.width = source.width;
    frame.height = source.height;
    for (int plane = 0; plane < 4; plane++) {
        frame.planes[plane] = source.data[plane];
        frame.rowBytes[plane] = source.linesize[plane];
    }
    frame.pts = source.best_effort_timestamp != AV_NOPTS_VALUE ? source.best_effort_timestamp : source.pts;
    frame.duration = GetDuration(source);
    frame.pixelAspect = FromAVRational(source.sample_aspect_ratio);
    frame.color = {ReadColorCode(source.color_primaries, AVCOL_PRI_NB),
                   ReadColorCode(source.color_trc, AVCOL_TRC_NB),
                   ReadColorCode(source.colorspace, AVCOL_SPC_NB), IsFullRange(source)};
    frame.key = IsKeyFrame(source);
    frame.pictureType = source.pict_type ? av_get_picture_type_char(source.pict_type) : 0;
    frame.interlaced = IsInterlaced(source);
    frame.topFieldFirst = IsTopFieldFirst(source);
    frame.repeatFields = source.repeat_pict;
    frame.damaged = source.decode_error_flags || (source.flags & AV_FRAME_FLAG_CORRUPT);
    frame.native = std::move(native);
    return frame;
}

AudioFrame MakeAudioFrame(std::shared_ptr<NativeFrame> native) {
    const AVFrame& source = *native->frame;
    AudioFrame frame;
    for (size_t format = 0; format < std::size(kSampleFormats); format++) {
        for (bool planar : {false, true}) {
            if (kSampleFormats[format][planar] != source.format) continue;
            frame.format = SampleFormat(format);
            frame.planar = planar;
        }
    }
    frame.sampleRate = source.sample_rate;
    frame.channels = source.ch_layout.nb_channels;
    if (source.ch_layout.order == AV_CHANNEL_ORDER_NATIVE) frame.channelLayout = source.ch_layout.u.mask;
    frame.samples = source.nb_samples;
    frame.pts = source.best_effort_timestamp != AV_NOPTS_VALUE ? source.best_effort_timestamp : source.pts;
    frame.native = std::move(native);
    return frame;
}

VideoFrame VideoFrame::Allocate(PixelFormat format, int width, int height) {
    auto native = std::make_shared<NativeFrame>();
    if (!native->frame) return {};
    native->frame->format = ToAVPixelFormat(format);
    native->frame->width = width;
    native->frame->height = height;
    if (native->frame->format == AV_PIX_FMT_NONE || av_frame_get_buffer(native->frame, 0) < 0) return {};
    return MakeVideoFrame(std::move(native));
}

VideoFrame VideoFrame::Share(PixelFormat format, int width, int height, std::shared_ptr<uint8_t[]> pixels,
                             int rowBytes) {
    struct SharedFrame : NativeFrame {
        std::shared_ptr<uint8_t[]> pixels;
    };
    auto native = std::make_shared<SharedFrame>();
    if (!native->frame) return {};
    AVFrame& frame = *native->frame;
    frame.format = ToAVPixelFormat(format);
    frame.width = width;
    frame.height = height;
    frame.data[0] = pixels.get();
    frame.linesize[0] = rowBytes;
    // With a buffer of its own, references to the frame don't copy it.
    frame.buf[0] = av_buffer_create(
        pixels.get(), size_t(rowBytes) * size_t(height), [](void*, uint8_t*) {}, nullptr, 0);
    if (!frame.buf[0]) return {};
    native->pixels = std::move(pixels);
    return MakeVideoFrame(std::move(native));
}

uint8_t* AudioFrame::Plane(int index) const {
    if (!native || index < 0 || index >= (planar ? channels : 1)) return nullptr;
    return native->frame->extended_data[index];
}

AudioFrame AudioFrame::Allocate(SampleFormat format, bool planar, int sampleRate, int channels, int samples,
                                uint64_t channelLayout) {
    auto native = std::make_shared<NativeFrame>();
    if (!native->frame || channels <= 0) return {};
    native->frame->format = ToAVSampleFormat(format, planar);
    native->frame->sample_rate = sampleRate;
    native->frame->ch_layout = ToAVChannelLayout(channelLayout, channels);
    native->frame->nb_samples = samples;
    if (native->frame->format == AV_SAMPLE_FMT_NONE || av_frame_get_buffer(native->frame, 0) < 0) return {};
    return MakeAudioFrame(std::move(native));
}

}  // namespace platform
