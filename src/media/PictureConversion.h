// Uncompressed pictures from one layout into another. '2vuy' is Cb Y0 Cr Y1 for each pair of pixels, 'yuvs'
// Y0 Cb Y1 Cr; 'XRGB' an ignored byte, red, green, blue. Odd widths and heights are fine everywhere.
#pragma once

#include "core/Status.h"

#include <cstddef>
#include <cstdint>
#include <span>

/// A planar 4:2:0 picture in somebody's memory; the chroma planes have half the width and height, rounded up.
template <class Byte>
struct Planes420 {
    Byte* y = nullptr;
    Byte* cb = nullptr;
    Byte* cr = nullptr;
    ptrdiff_t yRowBytes = 0;
    ptrdiff_t cbRowBytes = 0;
    ptrdiff_t crRowBytes = 0;

    operator Planes420<const uint8_t>() const { return {y, cb, cr, yRowBytes, cbRowBytes, crRowBytes}; }
};
using PicturePlanes = Planes420<uint8_t>;
using ConstPicturePlanes = Planes420<const uint8_t>;

// ITU-R BT.601, studio range.
void Convert2vuyToXRGB(const uint8_t* source, uint8_t* destination, int32_t width, int32_t height,
                       ptrdiff_t sourceRowBytes, ptrdiff_t destinationRowBytes);
void ConvertY420ToXRGB(const ConstPicturePlanes& source, uint8_t* destination, int32_t width, int32_t height,
                       ptrdiff_t destinationRowBytes);

/// Chroma from the first line of each pair.
void Convert2vuyToPlanar420(const uint8_t* source, const PicturePlanes& destination, int32_t width,
                            int32_t height, ptrdiff_t sourceRowBytes);
void ConvertPlanar420To2vuy(const ConstPicturePlanes& source, uint8_t* destination, int32_t width,
                            int32_t height, ptrdiff_t destinationRowBytes);

void CopyPlaneRows(const uint8_t* source, uint8_t* destination, size_t widthInBytes, int32_t rows,
                   ptrdiff_t sourceRowBytes, ptrdiff_t destinationRowBytes);
void CopyPlanar420(const ConstPicturePlanes& source, const PicturePlanes& destination, int32_t width,
                   int32_t height);

/// Black in '2vuy', 'yuvs' or 'y420'; zeros in any other format.
void FillBlackPixels(std::span<uint8_t> bytes, OSType format);

// In place, from the bottom line up: each line is averaged with the one above it, so that both fields show at
// once.
void BlendDeinterlace2vuy(uint8_t* pixels, int32_t width, int32_t height, ptrdiff_t rowBytes);
void BlendDeinterlaceYUV420(const PicturePlanes& planes, int32_t width, int32_t height);
