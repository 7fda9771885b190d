// FFmpeg's picture filters, one behind the other.
#pragma once

#include "encoder/FFmpegObjects.h"

#include <string>
#include <vector>

class FilterChain {
public:
    struct Filter {
        const char* name;
        std::string options;
    };
    /// For pictures like this one; the times of all are in parts of a second.
    FilterChain(const AVFrame& first, int timeScale, const std::vector<Filter>& filters);

    /// Whether it was made for pictures like this one.
    bool Takes(const AVFrame& picture) const;
    /// The picture is taken over; null: nothing follows.
    void Add(FramePtr picture);
    /// Null while more has to be added, and at the end.
    FramePtr Take();

private:
    const int timeScale_, width_, height_, format_;
    FilterGraphPtr graph_;
    AVFilterContext* in_ = nullptr;
    AVFilterContext* out_ = nullptr;
};
