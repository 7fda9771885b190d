// The inverse DCT of all decoded blocks. Its arithmetic is fixed to the bit: pictures are predicted from its
// results.
#pragma once

#include <cstddef>
#include <cstdint>

namespace av {

/// 64 coefficients in raster order, on a 16-byte boundary. Only the first `rows` rows hold any, and perhaps
/// the last coefficient of all a 1, as mismatch control leaves it. All are cleared for the next block.
struct MDCoefficients {
    int16_t* values;
    int rows;
    bool hasLastOne;
};

/// Transforms a block and writes it as bytes, or adds it to what stands there. `sums` gets the samples before
/// they are cut to bytes, unless it's null.
void MDStoreInverseDCT(const MDCoefficients& block, uint8_t* to, ptrdiff_t pitch);
void MDAddInverseDCT(const MDCoefficients& block, uint8_t* to, ptrdiff_t pitch, int16_t* sums = nullptr);

}  // namespace av
