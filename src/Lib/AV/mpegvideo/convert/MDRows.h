// One row of pixels at a time: averages, and the step from Y, Cb and Cr to what a display wants. The sums are
// in 16 bits and give the same values everywhere. Widths are even; nothing behind them is read or written.
#pragma once

#include <cstddef>
#include <cstdint>

namespace av {

/// Rounded averages of bytes.
void MDAverageRows(const uint8_t* a, const uint8_t* b, uint8_t* out, size_t count);
/// A vertical filter near (1, 2, 1) / 4.
void MDBlendRows(const uint8_t* above, const uint8_t* middle, const uint8_t* below, uint8_t* out,
                 size_t count);
/// Neighbours become one: `count` bytes out of twice as many.
void MDHalveRow(const uint8_t* in, uint8_t* out, size_t count);
/// Every byte twice: `count` bytes in.
void MDDoubleRow(const uint8_t* in, uint8_t* out, size_t count);

/// A row with one chroma sample for two pixels, or for each.
struct MDLine {
    const uint8_t *y = nullptr, *cb = nullptr, *cr = nullptr;
};

void MDSplitPackedRow(const uint8_t* in, uint8_t* y, uint8_t* cb, uint8_t* cr, size_t pixels);
void MDWritePacked422(MDLine line, uint8_t* out, size_t pixels);

/// How a color channel is brought down from 16 bits. RGB 565 drops the bits that differ.
enum class MDFinish {
    Exact,  // shifted
    Even,   // multiplied: the lowest bit is always 0
};
enum class MDChroma { PerPair, PerPixel };

using MDRowWriter = void (*)(MDLine line, uint8_t* out, size_t pixels);
template <MDFinish finish, MDChroma chroma>
void MDWriteXRGB32(MDLine line, uint8_t* out, size_t pixels);
template <MDChroma chroma>
void MDWriteRGB565(MDLine line, uint8_t* out, size_t pixels);

/// Two rows mixed into one after their conversion.
using MDPairWriter = void (*)(MDLine first, MDLine second, uint8_t* out, size_t pixels);
void MDMixXRGB32(MDLine first, MDLine second, uint8_t* out, size_t pixels);
void MDMixRGB565(MDLine first, MDLine second, uint8_t* out, size_t pixels);

void MDRGB565RowToXRGB32(const uint8_t* in, uint8_t* out, size_t pixels);

}  // namespace av
