#include "platform/codecs/Scaler.h"

#include "platform/codecs/FFmpegFrame.h"

extern "C" {
#include <libavutil/opt.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include <algorithm>

namespace platform {
namespace {

/// What a conversion's tables depend on.
struct Conversion {
    int sourceWidth, sourceHeight, sourceFormat, width, height, format;
    int sourceMatrix, matrix;
    bool sourceFullRange, fullRange;
    bool operator==(const Conversion&) const = default;
};

bool IsRGB(int format) {
    const AVPixFmtDescriptor* descriptor = av_pix_fmt_desc_get(AVPixelFormat(format));
    return descriptor && (descriptor->flags & AV_PIX_FMT_FLAG_RGB);
}

}  // namespace

struct Scaler::Implementation {
    int flags;
    int threads;
    SwsContext* context = nullptr;
    Conversion conversion = {};

    ~Implementation() { sws_freeContext(context); }

    bool Prepare(const Conversion& wanted) {
        if (context && wanted == conversion) return true;
        sws_freeContext(context);
        context = sws_alloc_context();
        if (!context) return false;
        av_opt_set_int(context, "srcw", wanted.sourceWidth, 0);
        av_opt_set_int(context, "srch", wanted.sourceHeight, 0);
        av_opt_set_int(context, "src_format", wanted.sourceFormat, 0);
        av_opt_set_int(context, "dstw", wanted.width, 0);
        av_opt_set_int(context, "dsth", wanted.height, 0);
        av_opt_set_int(context, "dst_format", wanted.format, 0);
        // With equal ranges it may choose a plain copy, which knows none when they change afterwards.
        av_opt_set_int(context, "src_range", wanted.sourceFullRange, 0);
        av_opt_set_int(context, "dst_range", wanted.fullRange, 0);
        av_opt_set_int(context, "sws_flags", flags, 0);
        av_opt_set_int(context, "threads", threads, 0);
        conversion = wanted;
        if (sws_init_context(context, nullptr, nullptr) < 0) {
            sws_freeContext(context);
            context = nullptr;
            return false;
        }
        // Answers -1 where no colors are converted.
        sws_setColorspaceDetails(context, sws_getCoefficients(wanted.sourceMatrix), wanted.sourceFullRange,
                                 sws_getCoefficients(wanted.matrix), wanted.fullRange, 0, 1 << 16, 1 << 16);
        return true;
    }

    // The records may show a part of the frames only.
    bool Scale(const VideoFrame& source, const VideoFrame& target) {
        NativeFrame from, to;
        if (!from.frame || !to.frame || av_frame_ref(from.frame, GetAVFrame(source)) < 0 ||
            av_frame_ref(to.frame, GetAVFrame(target)) < 0) {
            return false;
        }
        for (auto [frame, record] : {std::pair(from.frame, &source), std::pair(to.frame, &target)}) {
            std::copy_n(record->planes, 4, frame->data);
            std::copy_n(record->rowBytes, 4, frame->linesize);
            frame->width = record->width;
            frame->height = record->height;
        }
        return sws_scale_frame(context, to.frame, from.frame) >= 0;
    }
};

Scaler::Scaler(ScaleQuality quality, int threads) : implementation_(std::make_unique<Implementation>()) {
    constexpr int kFlags[] = {SWS_FAST_BILINEAR, SWS_BICUBIC | SWS_ACCURATE_RND,
                              SWS_LANCZOS | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP};
    implementation_->flags = kFlags[int(quality)];
    implementation_->threads = std::max(threads, 0);
}

Scaler::~Scaler() = default;

bool Scaler::Convert(const VideoFrame& source, VideoFrame& target) {
    const AVFrame* from = GetAVFrame(source);
    const AVFrame* to = GetAVFrame(target);
    if (!from || !to || source.width <= 0 || source.height <= 0) return false;

    Conversion wanted = {source.width,           source.height, from->format,       target.width,
                         target.height,          to->format,    source.GetMatrix(), 0,
                         source.color.fullRange, false};
    bool sourceRGB = IsRGB(from->format), targetRGB = IsRGB(to->format);
    if (sourceRGB) wanted.sourceFullRange = true;
    if (targetRGB) {
        wanted.matrix = SWS_CS_ITU601;  // not used
        wanted.fullRange = true;
    } else {
        if (target.color.matrix == 2 && !sourceRGB) target.color = source.color;
        wanted.matrix = target.GetMatrix();
        wanted.fullRange = target.color.fullRange;
    }
    if (!implementation_->Prepare(wanted)) return false;
    return implementation_->Scale(source, target);
}

VideoFrame Scaler::Convert(const VideoFrame& source, PixelFormat format, int width, int height) {
    VideoFrame target = VideoFrame::Allocate(format, width, height);
    if (!target || !Convert(source, target)) return {};
    target.pts = source.pts;
    target.duration = source.duration;
    target.position = source.position;
    target.key = source.key;
    target.pictureType = source.pictureType;
    target.interlaced = source.interlaced;
    target.topFieldFirst = source.topFieldFirst;
    target.repeatFields = source.repeatFields;
    target.damaged = source.damaged;
    if (source.pixelAspect.numerator > 0 && source.width > 0 && source.height > 0) {
        // The picture keeps its shape.
        AVRational aspect;
        av_reduce(&aspect.num, &aspect.den, int64_t(source.pixelAspect.numerator) * source.width * height,
                  int64_t(source.pixelAspect.denominator) * source.height * width, INT32_MAX);
        target.pixelAspect = FromAVRational(aspect);
    }
    return target;
}

}  // namespace platform
