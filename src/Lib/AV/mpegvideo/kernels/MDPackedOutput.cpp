#include "Lib/AV/mpegvideo/kernels/MDPackedOutput.h"

#include "Lib/AV/mpegvideo/convert/MDRows.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int32_t kSize = 16;  // of a macroblock

/// Lines of the picture being decoded and of the caller's picture: every second one of the frame for a field.
class PictureLines {
public:
    explicit PictureLines(const MDPictureContext& context)
        : planes_(context.planes),
          chromaShift_(context.chromaFormat == kMDFormatPlanar420 ? 1 : 0),
          step_(context.IsFramePicture() ? 1 : 2),
          first_(context.pictureStructure == kMDBottomField ? 1 : 0),
          outputLines_((context.visibleRows * kSize - 2 * planes_.cropTop) >> int(planes_.isHalfSize)) {}

    MDLine Get(int32_t line, int32_t column) const {
        const ptrdiff_t luma = InFrame(line) * planes_.lumaPitch + column * kSize;
        const ptrdiff_t chroma = InFrame(line >> chromaShift_) * planes_.chromaPitch + column * kSize / 2;
        return {planes_.current[0] + luma, planes_.current[1] + chroma, planes_.current[2] + chroma};
    }
    /// Null outside the caller's picture.
    uint8_t* GetOutput(int32_t line, int32_t column) const {
        const ptrdiff_t place = InFrame(line);
        if (place < 0 || place >= outputLines_) return nullptr;
        return planes_.outputStart[0] + place * planes_.outputPitch[0] +
               column * 2 * (planes_.isHalfSize ? kSize / 2 : kSize);
    }

private:
    ptrdiff_t InFrame(int32_t line) const { return ptrdiff_t(line) * step_ + first_; }

    const MDPicturePlanes& planes_;
    const int chromaShift_, step_, first_;
    const int32_t outputLines_;
};

/// What the caller's picture leaves out at the left and at the top, in macroblocks.
struct Crop {
    int32_t columns, rows;
    explicit Crop(const MDPicturePlanes& planes)
        : columns(planes.cropLeft / kSize), rows(planes.cropTop / kSize) {}
};

void WriteHalved(MDLine line, uint8_t* out, int32_t pixels) {
    constexpr int32_t kPart = 512;
    uint8_t y[kPart], cb[kPart / 2], cr[kPart / 2];
    while (pixels > 0) {
        const size_t count = size_t(std::min(pixels, kPart));
        MDHalveRow(line.y, y, count);
        MDHalveRow(line.cb, cb, count / 2);
        MDHalveRow(line.cr, cr, count / 2);
        MDWritePacked422({y, cb, cr}, out, count);
        line = {line.y + 2 * count, line.cb + count, line.cr + count};
        out += 2 * count;
        pixels -= int32_t(count);
    }
}

__m128i Load(const int16_t* values) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(values));
}

/// Four differences between neighbouring lines that alternate in sign: their squared sum is small against the
/// sum of their squares where the picture moves up or down, and large where only the fields differ.
bool IsCombed(__m128i a, __m128i b, __m128i c, __m128i d, __m128 factor) {
    const __m128i sum = _mm_add_epi16(_mm_add_epi16(a, b), _mm_add_epi16(c, d));
    const __m128i squares = _mm_add_epi32(_mm_add_epi32(_mm_madd_epi16(a, a), _mm_madd_epi16(b, b)),
                                          _mm_add_epi32(_mm_madd_epi16(c, c), _mm_madd_epi16(d, d)));
    const __m128 weighted = _mm_mul_ps(factor, _mm_cvtepi32_ps(_mm_madd_epi16(sum, sum)));
    return _mm_movemask_ps(_mm_cmplt_ps(weighted, _mm_cvtepi32_ps(squares))) != 0;
}

}  // namespace

void MDWritePackedOutput(const MDPictureContext& context, int32_t first, int32_t end) {
    const PictureLines lines(context);
    const Crop crop(context.planes);
    const bool isHalf = context.planes.isHalfSize;
    const int32_t width = context.macroblockWidth, lineCount = isHalf ? kSize / 2 : kSize;
    while (first < end) {
        const int32_t row = first / width, rowStart = row * width;
        const int32_t left = std::max(first - rowStart, crop.columns);
        const int32_t right = std::min(end - rowStart, width - crop.columns);
        first = rowStart + width;
        for (int32_t line = 0; line < lineCount && left < right; ++line) {
            uint8_t* out = lines.GetOutput((row - crop.rows) * lineCount + line, left - crop.columns);
            if (!out) break;
            const int32_t pixels = (right - left) * kSize;
            // Each chroma line of 4:2:0 is seen at half the size, too.
            if (isHalf)
                WriteHalved(lines.Get(row * kSize + 2 * line, left), out, pixels / 2);
            else
                MDWritePacked422(lines.Get(row * kSize + line, left), out, size_t(pixels));
        }
    }
}

void MDBlendDecision::AddCoefficients(const MDCoefficients& block) {
    int32_t sum = 0;
    for (int i = 7; i < 15; ++i) sum += std::abs(block.values[i]);
    activity_ = std::max(activity_, sum);
}

void MDBlendDecision::AddLines(const int16_t* samples) {
    __m128i r[8];
    for (int line = 0; line < 8; ++line) r[line] = Load(samples + 8 * line);
    const auto difference = [&](int a, int b) { return _mm_sub_epi16(r[a], r[b]); };
    const __m128 factor = _mm_set1_ps(factor_);
    const __m128i middle = difference(3, 4);
    hasComb_ |= IsCombed(difference(1, 0), difference(1, 2), difference(3, 2), middle, factor) ||
                IsCombed(middle, difference(5, 4), difference(5, 6), difference(7, 6), factor);
}

void MDWriteBlendedOutput(const MDPictureContext& context, int32_t address, bool isBlended) {
    if (!isBlended) return MDWritePackedOutput(context, address, address + 1);
    const PictureLines lines(context);
    const Crop crop(context.planes);
    const int32_t row = address / context.macroblockWidth, column = address % context.macroblockWidth;
    const int32_t outRow = (row - crop.rows) * kSize, outColumn = column - crop.columns;
    if (outColumn < 0 || column >= context.macroblockWidth - crop.columns || !lines.GetOutput(outRow, 0))
        return;

    // The line below the macroblock isn't decoded yet: 4:2:0 leaves its last luma line to the macroblock
    // there, otherwise it counts as the last but one. So does the line above where it's of no use.
    const bool is420 = context.chromaFormat == kMDFormatPlanar420;
    const bool isBidirectional = context.pictureCodingType == kMDBidirectional;
    const bool hasAbove = is420 ? outRow > 0 : row > 0 && !isBidirectional;
    const bool hasChromaAbove = hasAbove && !isBidirectional;
    const int32_t chromaStep = is420 ? 2 : 1, chromaLines = kSize / chromaStep;
    const auto get = [&](int32_t line) { return lines.Get(row * kSize + line, column); };

    uint8_t y[kSize], cb[kSize / 2], cr[kSize / 2];
    if (is420 && hasAbove) {
        MDBlendRows(get(-2).y, get(-1).y, get(0).y, y, kSize);
        uint8_t* out = lines.GetOutput(outRow - 1, outColumn);
        for (int i = 0; i < kSize; ++i) out[2 * i + 1] = y[i];
    }
    for (int32_t line = 0; line < kSize; ++line) {
        if (line % chromaStep == 0) {
            const int32_t at = line / chromaStep;
            const MDLine above = get((at > 0 ? at - 1 : hasChromaAbove ? -1 : 1) * chromaStep);
            const MDLine below = get((at + 1 < chromaLines ? at + 1 : at - 1) * chromaStep);
            MDBlendRows(above.cb, get(line).cb, below.cb, cb, kSize / 2);
            MDBlendRows(above.cr, get(line).cr, below.cr, cr, kSize / 2);
        }
        const uint8_t* luma = get(line).y;
        if (line + 1 < kSize || !is420) {
            const int32_t above = line > 0 ? line - 1 : hasAbove ? -1 : 1;
            MDBlendRows(get(above).y, luma, get(line + 1 < kSize ? line + 1 : line - 1).y, y, kSize);
            luma = y;
        }
        if (uint8_t* out = lines.GetOutput(outRow + line, outColumn))
            MDWritePacked422({luma, cb, cr}, out, kSize);
    }
}
