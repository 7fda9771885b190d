// The small picture that portable players show for a movie: a JPEG of the same name beside it.
#pragma once

#include "core/files/TFSSpec.h"
#include "encoder/FFmpegObjects.h"

class Thumbnail {
public:
    /// For every picture, with its time in seconds. One from the first seconds is kept.
    void Offer(const AVFrame& picture, double time);
    /// A picture that is there already stays as it is. Without a thumbnail the movie is still complete, so
    /// nothing is reported.
    void WriteBeside(const TFSSpec& film) const;

private:
    FramePtr picture_;
    double next_ = 0;
};
