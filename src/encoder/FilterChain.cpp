/*
 * Sends pictures through a straight line of libavfilter filters named by the caller. The
 * constructor builds the graph for one size and pixel format; after that pictures go in through
 * Add and come out through Take, which is repeated until it gives null. Ask Takes first: a picture
 * of another shape needs a new chain, once a null picture and further calls of Take have emptied
 * the old one.
 */
#include "encoder/FilterChain.h"

extern "C" {
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

// The first picture only lends its shape; it still has to be added.
FilterChain::FilterChain(const AVFrame& first, int timeScale, const std::vector<Filter>& filters)
    : timeScale_(timeScale),
      width_(first.width),
      height_(first.height),
      format_(first.format),
      graph_(CheckMemory(avfilter_graph_alloc())) {
    AVFilterContext* last = nullptr;
    const auto append = [&](const char* name, const std::string& options) {
        const AVFilter* filter = avfilter_get_by_name(name);
        if (!filter) ThrowLException(kErrNoVideoDecoder);
        AVFilterContext* next = nullptr;
        CheckFFmpeg(
            avfilter_graph_create_filter(&next, filter, nullptr, options.c_str(), nullptr, graph_.get()));
        // The source has nothing before it. Two filters A and B give the links buffer, A, B,
        // buffersink.
        if (last) CheckFFmpeg(avfilter_link(last, 0, next, 0));
        return last = next;
    };
    in_ = append("buffer", "width=" + std::to_string(width_) + ":height=" + std::to_string(height_) +
                               ":pix_fmt=" + std::to_string(format_) + ":time_base=1/" +
                               std::to_string(timeScale));
    for (const Filter& filter : filters) append(filter.name, filter.options);
    out_ = append("buffersink", "");
    CheckFFmpeg(avfilter_graph_config(graph_.get(), nullptr));
}

bool FilterChain::Takes(const AVFrame& picture) const {
    return picture.width == width_ && picture.height == height_ && picture.format == format_;
}

void FilterChain::Add(FramePtr picture) {
    // FFmpeg moves the content out of the frame; the empty shell is freed here.
    CheckFFmpeg(av_buffersrc_add_frame(in_, picture.get()));
}

FramePtr FilterChain::Take() {
    FramePtr picture(CheckMemory(av_frame_alloc()));
    const int result = av_buffersink_get_frame(out_, picture.get());
    if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return nullptr;
    CheckFFmpeg(result);
    // Filters may change the time base. With timeScale_ 600, a time of 400 in 1/1200 s becomes
    // 200.
    picture->pts = av_rescale_q(picture->pts, av_buffersink_get_time_base(out_), {1, timeScale_});
    return picture;
}
