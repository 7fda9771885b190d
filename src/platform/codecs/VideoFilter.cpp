#include "platform/codecs/VideoFilter.h"

#include "platform/base/ApplicationFolder.h"
#include "platform/codecs/FFmpegFrame.h"

extern "C" {
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
#include <libavutil/pixdesc.h>
}

#include <algorithm>
#include <queue>
#include <stdexcept>

namespace platform {

namespace {

struct Filter {
    const char* name;
    std::string options = {};
};

/// Loaded with the first film that needs a filter: it brings 30 other libraries, which take as long to load
/// as the rest of the program.
class FilterLibrary {
    template <class Function>
    static Function* Find(const char* name) {
        void* const function =
            FindLibraryFunction("libavfilter.so." + std::to_string(LIBAVFILTER_VERSION_MAJOR), name);
        if (!function) throw std::runtime_error(std::string("no ") + name);
        return reinterpret_cast<Function*>(function);
    }

public:
    static const FilterLibrary& Get() {
        static const FilterLibrary library;
        return library;
    }

#define FUNCTION(name) decltype(::name)* const name = Find<decltype(::name)>(#name)
    FUNCTION(av_buffersink_get_frame);
    FUNCTION(av_buffersink_get_time_base);
    FUNCTION(av_buffersrc_add_frame);
    FUNCTION(avfilter_get_by_name);
    FUNCTION(avfilter_graph_alloc);
    FUNCTION(avfilter_graph_config);
    FUNCTION(avfilter_graph_create_filter);
    FUNCTION(avfilter_graph_free);
    FUNCTION(avfilter_link);
#undef FUNCTION
};

void Check(int result) {
    if (result == AVERROR(ENOMEM) || result == AVERROR(EAGAIN)) throw std::bad_alloc();
    if (result < 0) throw std::runtime_error("a video filter fails with " + std::to_string(result));
}

}  // namespace

/// FFmpeg's filters, one behind the other, for frames of one size and format.
class FilterGraph {
public:
    FilterGraph(const VideoFrame& first, const std::vector<Filter>& filters)
        : width_(first.width),
          height_(first.height),
          format_(GetAVFrame(first)->format),
          pixelAspect_(first.pixelAspect) {
        if (!graph_) throw std::bad_alloc();
        const std::string aspect =
            pixelAspect_.AsDouble() > 0
                ? std::to_string(pixelAspect_.numerator) + "/" + std::to_string(pixelAspect_.denominator)
                : "0/1";  // unknown
        in_ = Append({"buffer", "width=" + std::to_string(width_) + ":height=" + std::to_string(height_) +
                                    ":pix_fmt=" + std::to_string(format_) + ":time_base=1/1:sar=" + aspect});
        for (const Filter& filter : filters) Append(filter);
        Append({"buffersink"});
        Check(library_.avfilter_graph_config(graph_.get(), nullptr));
    }

    bool Takes(const VideoFrame& frame) const {
        return frame.width == width_ && frame.height == height_ && GetAVFrame(frame)->format == format_ &&
               (kLeavesShapes || frame.pixelAspect == pixelAspect_);
    }

    /// An empty frame: nothing follows.
    void Run(const VideoFrame& frame, std::vector<VideoFrame>& ready) {
        NativeFrame copy;
        if (frame) {
            Check(av_frame_ref(copy.frame, GetAVFrame(frame)));
            copy.frame->pts = frame.pts;
            copy.frame->sample_aspect_ratio = ToAVRational(frame.pixelAspect);  // may have been corrected
            durations_.push(frame.duration);
        }
        Check(library_.av_buffersrc_add_frame(in_, frame ? copy.frame : nullptr));
        for (;;) {
            auto native = std::make_shared<NativeFrame>();
            const int result = library_.av_buffersink_get_frame(last_, native->frame);
            if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return;
            Check(result);
            const int64_t pts =
                av_rescale_q(native->frame->pts, library_.av_buffersink_get_time_base(last_), {1, 1});
            VideoFrame& filtered = ready.emplace_back(MakeVideoFrame(std::move(native)));
            filtered.pts = pts;
            filtered.duration = durations_.front();
            durations_.pop();
        }
    }

private:
    AVFilterContext* Append(const Filter& filter) {
        const AVFilter* kind = library_.avfilter_get_by_name(filter.name);
        if (!kind) throw std::runtime_error(std::string("no video filter ") + filter.name);
        AVFilterContext* next = nullptr;
        Check(library_.avfilter_graph_create_filter(&next, kind, nullptr, filter.options.c_str(), nullptr,
                                                    graph_.get()));
        if (last_) Check(library_.avfilter_link(last_, 0, next, 0));
        return last_ = next;
    }

    const FilterLibrary& library_ = FilterLibrary::Get();
    const int width_, height_, format_;
    /// So FFmpeg 5.1 does. Newer versions give all frames the pixel aspect that was told at the start.
    static constexpr bool kLeavesShapes = LIBAVFILTER_VERSION_MAJOR <= 8;
    const Rational pixelAspect_;
    const std::unique_ptr<AVFilterGraph, void (*)(AVFilterGraph*)> graph_{
        library_.avfilter_graph_alloc(),
        [](AVFilterGraph* graph) { FilterLibrary::Get().avfilter_graph_free(&graph); }};
    AVFilterContext* in_ = nullptr;
    AVFilterContext* last_ = nullptr;
    // Of the frames inside, which come out one by one. Some versions of the filters would double them.
    std::queue<int64_t> durations_;
};

UprightFilter::UprightFilter(bool mirrored, int rotation) : mirrored_(mirrored), rotation_(rotation) {}
UprightFilter::~UprightFilter() = default;
UprightFilter& UprightFilter::operator=(UprightFilter&&) noexcept = default;

std::vector<VideoFrame> UprightFilter::Add(const VideoFrame& frame) {
    std::vector<VideoFrame> ready;
    const bool deinterlaces = frame.interlaced || deinterlaces_;
    if (graph_ && (!graph_->Takes(frame) || deinterlaces != deinterlaces_)) ready = Finish();
    deinterlaces_ = deinterlaces;

    std::vector<Filter> filters;
    if (deinterlaces_) filters.push_back({"bwdif", "mode=send_frame:deint=interlaced"});
    if (mirrored_) filters.push_back({"hflip"});
    if (rotation_ == 90) filters.push_back({"transpose", "clock"});
    if (rotation_ == 270) filters.push_back({"transpose", "cclock"});
    if (rotation_ == 180) filters.insert(filters.end(), {{"hflip"}, {"vflip"}});
    if (filters.empty()) return {frame};

    if (!graph_) graph_ = std::make_unique<FilterGraph>(frame, filters);
    graph_->Run(frame, ready);
    return ready;
}

std::vector<VideoFrame> UprightFilter::Finish() {
    std::vector<VideoFrame> ready;
    if (graph_) graph_->Run({}, ready);
    graph_.reset();
    return ready;
}

/// A code for primaries or matrix. The filters find no way from one that tells nothing: HDR films have
/// BT.2020's.
static int CompleteColor(uint8_t code) {
    static_assert(int(AVCOL_PRI_BT2020) == int(AVCOL_SPC_BT2020_NCL));
    return code == 0 || code == 2 || code == 3 ? int(AVCOL_PRI_BT2020) : code;
}

ToneMapper::ToneMapper() = default;
ToneMapper::~ToneMapper() = default;

VideoFrame ToneMapper::Convert(const VideoFrame& frame, int width, int height) {
    const AVFrame& native = *GetAVFrame(frame);
    const bool isRGB = av_pix_fmt_desc_get(AVPixelFormat(native.format))->flags & AV_PIX_FMT_FLAG_RGB;
    // The filters agree on them before they see a frame.
    const std::string colors =
        "colorspace=" + std::to_string(isRGB ? AVCOL_SPC_RGB : CompleteColor(frame.color.matrix)) +
        ":color_primaries=" + std::to_string(CompleteColor(frame.color.primaries)) +
        ":range=" + std::to_string(native.color_range);
    if (!graph_ || !graph_->Takes(frame) || width != width_ || height != height_ || colors != colors_) {
        width_ = width;
        height_ = height;
        colors_ = colors;
        const std::string size = "w=" + std::to_string(width) + ":h=" + std::to_string(height);
        // HLG's curve takes a pixel's colors together. One by one, the faster default, they get too strong.
        const bool isHLG = native.color_trc == AVCOL_TRC_ARIB_STD_B67;
        // 203 cd/m² is white paper (ITU-R BT.2408).
        graph_ = std::make_unique<FilterGraph>(
            frame, std::vector<Filter>{
                       {"setparams", colors},
                       {"zscale", size + ":filter=bicubic"},
                       {"zscale", isHLG ? "transfer=linear:npl=203:agamma=0" : "transfer=linear:npl=203"},
                       {"format", "gbrpf32le"},
                       {"zscale", "primaries=bt709"},
                       {"tonemap", "mobius:param=0.6:desat=0:peak=5"},
                       {"zscale", "transfer=bt709:matrix=bt709:range=tv"},
                       {"format", "yuv420p"}});
    }
    std::vector<VideoFrame> ready;
    graph_->Run(frame, ready);
    return ready.at(0);
}

VideoFrame ToneMapper::ConvertQuickly(const VideoFrame& frame) {
    constexpr int kMostSide = 960;
    const double scale = std::min(1.0, double(kMostSide) / std::max(frame.width, frame.height));
    const auto even = [&](int side) { return std::max(2, int(side * scale / 2) * 2); };
    return Convert(frame, even(frame.width), even(frame.height));
}

}  // namespace platform
