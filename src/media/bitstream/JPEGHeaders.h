// The headers of JPEG pictures (ITU-T T.81, annex B), as Motion JPEG has them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

struct JPEGFrameSize {
    int32_t width = 0, height = 0;
};

/// Of a video frame, which is one picture or two fields behind each other.
std::optional<JPEGFrameSize> GetMotionJPEGFrameSize(std::span<const uint8_t> frame);

struct JPEGExtent {
    size_t size;   // up to its end mark, or to the first byte that can't belong to a picture
    bool isWhole;  // the end mark is there
};
/// Of the picture that begins here.
JPEGExtent MeasureJPEGPicture(std::span<const uint8_t> bytes);
