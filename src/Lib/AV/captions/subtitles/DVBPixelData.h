// The pixel data of DVB subtitles (ETSI EN 300 743, 7.2.5).
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace av {

/// A region's pixels as indexes into its color table.
struct DVBBitmap {
    int width = 0, height = 0;
    int depth = 8;  // 2, 4 or 8 bits
    std::vector<uint8_t> pixels;
};

/// Draws one field, every second line from (x, y) on. With `skipsCode1` that code leaves the pixels as they
/// are.
void DecodePixelData(std::span<const uint8_t> field, int x, int y, bool skipsCode1, DVBBitmap& bitmap);

}  // namespace av
