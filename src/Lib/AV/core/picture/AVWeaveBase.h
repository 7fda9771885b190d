// One interlaced frame into two progressive ones, one for each field. Each keeps its own field's lines; the
// others are mixed from the frame's own line (right for what stands still) and the average of the lines above
// and below (right for what moves), by a motion score for every block of 8 x 4 pixels.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace av {

struct AVWeavePlane {
    uint8_t* base = nullptr;  // luma, or packed 4:2:2 (Cb Y Cr Y)
    uint8_t* cb = nullptr;
    uint8_t* cr = nullptr;
    ptrdiff_t rowBytes = 0;
    ptrdiff_t chromaRowBytes = 0;  // 0: packed, else planar 4:2:0
};

struct AVWeaveOptions {
    bool topFieldFirst = true;  // the first output keeps the even lines
    bool packedChroma = true;   // false, with `scalar`: packed chroma is rebuilt like luma
    bool mapView = false;       // shows each block's share of interpolation instead of the picture
    bool scalar = false;        // without vector instructions
};

class AVWeaveBase {
public:
    virtual ~AVWeaveBase() = default;

    /// All four have the same size and layout; an output without a base is left out. Pixels to the right of
    /// the last whole block aren't written.
    void Weave(const AVWeavePlane& first, const AVWeavePlane& second, const AVWeavePlane& current,
               const AVWeavePlane& previous, int32_t width, int32_t height,
               const AVWeaveOptions& options = {});

private:
    // Of one band of four lines.
    std::vector<uint8_t> scores_, blends_;
    std::vector<uint8_t> discarded_;  // takes the lines that have no place
};

}  // namespace av
