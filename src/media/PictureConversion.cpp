/*
 * Converts pictures line by line between packed 4:2:2, planar 4:2:0 and XRGB, copies planes, fills
 * buffers with black and blends the two fields of interlaced pictures in place. Both conversions
 * to XRGB share one line template, which differs only in the distance between values of the same
 * kind. Nothing here allocates or checks buffer sizes, so callers must provide rows long enough
 * for the width, with chroma rounded up to whole samples.
 */
#include "media/PictureConversion.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr uint8_t kBlackLuma = 16, kNoChroma = 128;

inline uint8_t ToByte(int32_t fixed) {
    // Adding one half before the shift rounds to the nearest value. The clamp is needed because
    // many combinations of luma and chroma lie outside the RGB cube, below 0 or above 255.
    return uint8_t(std::clamp((fixed + 0x8000) >> 16, 0, 255));
}

/// ITU-R BT.601 in 16.16 fixed point.
inline void PutXRGB(uint8_t* pixel, int32_t y, int32_t cb, int32_t cr) {
    // Stretches luma 16..235 to 0..255: 235 gives 219 * 76309 = 16711671, which ToByte rounds to
    // 255, and 16 gives 0.
    const int32_t luma = 76309 * (y - 16);
    cb -= 128;
    cr -= 128;
    pixel[0] = 255;
    pixel[1] = ToByte(luma + 104597 * cr);
    pixel[2] = ToByte(luma - 25675 * cb - 53279 * cr);
    pixel[3] = ToByte(luma + 132201 * cb);
}

/// One line of pixels; the values of each kind stand so many bytes apart.
template <int kLumaStep, int kChromaStep>
void ConvertLine(const uint8_t* __restrict luma, const uint8_t* __restrict cb, const uint8_t* __restrict cr,
                 uint8_t* __restrict pixels, int32_t width) {
    for (int32_t pair = 0; pair < width / 2; ++pair) {
        const int32_t blue = cb[pair * kChromaStep], red = cr[pair * kChromaStep];
        PutXRGB(pixels + pair * 8, luma[pair * 2 * kLumaStep], blue, red);
        PutXRGB(pixels + pair * 8 + 4, luma[(pair * 2 + 1) * kLumaStep], blue, red);
    }
    // The last pixel of an odd line has a chroma sample to itself. With a width of 5 the loop does
    // pixels 0 to 3, and this one takes luma 4 and chroma 2.
    if (width & 1) {
        const int32_t last = width / 2;
        PutXRGB(pixels + last * 8, luma[last * 2 * kLumaStep], cb[last * kChromaStep],
                cr[last * kChromaStep]);
    }
}

inline uint8_t Average(uint8_t a, uint8_t b) {
    // Rounds halves up: 1 and 2 give 2. The sum is an int, so it can't overflow a byte.
    return uint8_t((a + b + 1) >> 1);
}

/// The line becomes its average with another one.
void BlendLine(uint8_t* __restrict line, const uint8_t* __restrict other, int32_t width) {
    for (int32_t x = 0; x < width; ++x) line[x] = Average(line[x], other[x]);
}

void BlendPlane(uint8_t* plane, int32_t width, int32_t height, ptrdiff_t rowBytes) {
    // Goes upwards so that the line above still has its original values. Downwards, each line
    // would take in an already blended one and the picture would smear towards the bottom. The top
    // line stays as it is.
    for (int32_t y = height - 1; y > 0; --y)
        BlendLine(plane + y * rowBytes, plane + (y - 1) * rowBytes, width);
}

}  // namespace

void Convert2vuyToXRGB(const uint8_t* source, uint8_t* destination, int32_t width, int32_t height,
                       ptrdiff_t sourceRowBytes, ptrdiff_t destinationRowBytes) {
    for (int32_t y = 0; y < height; ++y, source += sourceRowBytes, destination += destinationRowBytes) {
        // In Cb Y0 Cr Y1 luma comes at every second byte from 1, Cb at every fourth from 0 and Cr
        // at every fourth from 2.
        ConvertLine<2, 4>(source + 1, source, source + 2, destination, width);
    }
}

void ConvertY420ToXRGB(const ConstPicturePlanes& source, uint8_t* destination, int32_t width, int32_t height,
                       ptrdiff_t destinationRowBytes) {
    for (int32_t y = 0; y < height; ++y) {
        ConvertLine<1, 1>(source.y + y * source.yRowBytes, source.cb + y / 2 * source.cbRowBytes,
                          source.cr + y / 2 * source.crRowBytes, destination + y * destinationRowBytes,
                          width);
    }
}

void Convert2vuyToPlanar420(const uint8_t* source, const PicturePlanes& destination, int32_t width,
                            int32_t height, ptrdiff_t sourceRowBytes) {
    const int32_t pairs = width / 2;
    for (int32_t y = 0; y < height; ++y, source += sourceRowBytes) {
        uint8_t* __restrict luma = destination.y + y * destination.yRowBytes;
        for (int32_t x = 0; x < width; ++x) luma[x] = source[x * 2 + 1];
        if (y & 1) continue;
        uint8_t* __restrict cb = destination.cb + y / 2 * destination.cbRowBytes;
        uint8_t* __restrict cr = destination.cr + y / 2 * destination.crRowBytes;
        // An odd width has one more chroma sample, for the last pixel alone.
        for (int32_t x = 0; x < pairs + (width & 1); ++x) {
            cb[x] = source[x * 4];
            cr[x] = source[x * 4 + 2];
        }
    }
}

void ConvertPlanar420To2vuy(const ConstPicturePlanes& source, uint8_t* destination, int32_t width,
                            int32_t height, ptrdiff_t destinationRowBytes) {
    for (int32_t y = 0; y < height; ++y) {
        const uint8_t* const luma = source.y + y * source.yRowBytes;
        const uint8_t* const cb = source.cb + y / 2 * source.cbRowBytes;
        const uint8_t* const cr = source.cr + y / 2 * source.crRowBytes;
        uint8_t* __restrict out = destination + y * destinationRowBytes;
        for (int32_t pair = 0; pair < width / 2; ++pair) {
            out[pair * 4] = cb[pair];
            out[pair * 4 + 1] = luma[pair * 2];
            out[pair * 4 + 2] = cr[pair];
            out[pair * 4 + 3] = luma[pair * 2 + 1];
        }
        // Writes a whole group of four bytes with the last luma twice, so a destination row needs
        // room for the width rounded up to even: 12 bytes for 5 pixels.
        if (width & 1) {
            const uint8_t last = luma[width - 1];
            const uint8_t pair[] = {cb[width / 2], last, cr[width / 2], last};
            std::memcpy(out + width / 2 * 4, pair, sizeof pair);
        }
    }
}

void CopyPlaneRows(const uint8_t* source, uint8_t* destination, size_t widthInBytes, int32_t rows,
                   ptrdiff_t sourceRowBytes, ptrdiff_t destinationRowBytes) {
    if (rows <= 0 || widthInBytes == 0) return;
    // One copy for all rows when their spacing agrees. The last row counts only its width, as no
    // padding need follow it: 3 rows of 60 bytes, 64 apart, make 2 * 64 + 60 = 188. Padding
    // between rows is overwritten too. Negative row bytes fail the second test and go row by row.
    if (sourceRowBytes == destinationRowBytes && sourceRowBytes >= ptrdiff_t(widthInBytes)) {
        std::memcpy(destination, source, size_t(sourceRowBytes) * size_t(rows - 1) + widthInBytes);
        return;
    }
    for (int32_t y = 0; y < rows; ++y, source += sourceRowBytes, destination += destinationRowBytes) {
        std::memcpy(destination, source, widthInBytes);
    }
}

void CopyPlanar420(const ConstPicturePlanes& source, const PicturePlanes& destination, int32_t width,
                   int32_t height) {
    const int32_t chromaWidth = (width + 1) / 2, chromaHeight = (height + 1) / 2;
    CopyPlaneRows(source.y, destination.y, size_t(width), height, source.yRowBytes, destination.yRowBytes);
    CopyPlaneRows(source.cb, destination.cb, size_t(chromaWidth), chromaHeight, source.cbRowBytes,
                  destination.cbRowBytes);
    CopyPlaneRows(source.cr, destination.cr, size_t(chromaWidth), chromaHeight, source.crRowBytes,
                  destination.crRowBytes);
}

void FillBlackPixels(std::span<uint8_t> bytes, OSType format) {
    const size_t size = bytes.size();
    if (format == FourCC("2vuy") || format == FourCC("yuvs")) {
        const bool lumaFirst = format == FourCC("yuvs");
        for (size_t i = 0; i < size; ++i) bytes[i] = (i % 2 == 0) == lumaFirst ? kBlackLuma : kNoChroma;
    } else if (format == FourCC("y420")) {
        // Takes the planes to lie one behind the other without padding: a 4 by 4 picture has 24
        // bytes, 16 of luma and then 8 of chroma.
        const auto chroma = std::fill_n(bytes.begin(), size * 2 / 3, kBlackLuma);
        std::fill(chroma, bytes.end(), kNoChroma);
    } else {
        std::fill(bytes.begin(), bytes.end(), uint8_t(0));
    }
}

void BlendDeinterlace2vuy(uint8_t* pixels, int32_t width, int32_t height, ptrdiff_t rowBytes) {
    const int32_t count = (width + 1) / 2 * 2;  // chroma and luma in turn
    // Luma is averaged with the line above, chroma with the line two above, which belongs to the
    // same field. Going upwards keeps both of them unblended until they have been used.
    for (int32_t y = height - 1; y > 1; --y) {
        uint8_t* __restrict line = pixels + y * rowBytes;
        const uint8_t* __restrict above = line - rowBytes;
        const uint8_t* __restrict chromaAbove = above - rowBytes;
        for (int32_t x = 0; x < count; ++x) {
            line[x * 2] = Average(line[x * 2], chromaAbove[x * 2]);
            line[x * 2 + 1] = Average(line[x * 2 + 1], above[x * 2 + 1]);
        }
    }
    if (height < 2) return;
    uint8_t* const second = pixels + rowBytes;  // has no line of the same field above
    for (int32_t x = 0; x < count; ++x) second[x * 2 + 1] = Average(second[x * 2 + 1], pixels[x * 2 + 1]);
}

void BlendDeinterlaceYUV420(const PicturePlanes& planes, int32_t width, int32_t height) {
    BlendPlane(planes.y, width, height, planes.yRowBytes);
    // Unlike in the packed version, chroma is averaged with the chroma line directly above.
    BlendPlane(planes.cb, (width + 1) / 2, (height + 1) / 2, planes.cbRowBytes);
    BlendPlane(planes.cr, (width + 1) / 2, (height + 1) / 2, planes.crRowBytes);
}
