// Pictures into another size and layout.
#pragma once

#include "platform/codecs/Frames.h"

#include <memory>

namespace platform {

enum class ScaleQuality { Fast, Good, Best };  // bilinear, bicubic, Lanczos with exact rounding

/// Keeps its tables from frame to frame, so use one for a whole movie. Colors are converted by the facts of
/// the frames; a target without facts gets those of the source (RGB apart).
class Scaler {
public:
    explicit Scaler(ScaleQuality quality = ScaleQuality::Good, int threads = 1);
    ~Scaler();

    /// Fills the whole target; times and flags are not touched. False when no conversion is possible.
    bool Convert(const VideoFrame& source, VideoFrame& target);
    /// A new frame with the source's time, flags and color facts; empty when it fails.
    VideoFrame Convert(const VideoFrame& source, PixelFormat format, int width, int height);

private:
    struct Implementation;
    std::unique_ptr<Implementation> implementation_;
};

}  // namespace platform
