// One picture at its place in a video view: a decoded frame, or an image that lies over it.
#pragma once

#include "platform/codecs/Frames.h"
#include "platform/graphics/Image.h"

#include <optional>

namespace platform {

/// Lets a layer fade out towards its left and right edges. Fractions of its width: nothing shows within an
/// inset, and the opacity rises along the ramp that follows.
struct EdgeFade {
    double leftInset = 0, leftRamp = 0, rightRamp = 0, rightInset = 0;

    bool IsActive() const { return leftRamp + rightRamp > 0.001; }
};

/// A GL texture that belongs to somebody else: premultiplied RGBA, first row at the top.
struct ExternalTexture {
    uint32_t target = 0, name = 0;
    int width = 0, height = 0;
};

struct Layer {
    // The picture is the first of these three that is set.
    VideoFrame frame = {};  // any format; its color description chooses matrix and range
    Image image = {};
    ExternalTexture texture = {};
    /// Pictures are uploaded once and known by their address afterwards. Whoever writes into the same memory
    /// again counts this up.
    uint32_t revision = 0;

    Rect target = {};      // in points of the view; the picture is stretched over it
    int quarterTurns = 0;  // clockwise
    double opacity = 1;
    EdgeFade edgeFade = {};
    std::optional<Rect> clip = {};
};

}  // namespace platform
