/*
 * Turns a decoded macroblock into packed lines, each pair of pixels stored as Cb, luma, Cr, luma.
 * MDPackedWriter takes the samples from wherever the macroblock was decoded to, while
 * MDWriteBlendedOutput reads the picture's planes, since it also needs lines of the macroblock
 * above. MDBlendDecision picks between them: its caller begins it for a macroblock, feeds it
 * coefficients and sample lines, then asks for the verdict. In 4:2:0 blending goes back into
 * output that is already written.
 */
#include "Lib/AV/mpegvideo/kernels/MDPackedOutput.h"

#include "core/SSE2.h"

#include <algorithm>
#include <cstdlib>

namespace av {

namespace {

constexpr int32_t kSize = 16;  // of a macroblock

__m128i Load16(const uint8_t* bytes) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
}
__m128i Load8(const uint8_t* bytes) {
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(bytes));
}
void Store16(__m128i bytes, uint8_t* to) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes);
}

/// 16 pixels: each pair's Cb and Cr, and its luma.
void StorePacked(__m128i pairs, __m128i luma, uint8_t* to) {
    Store16(_mm_unpacklo_epi8(pairs, luma), to);
    Store16(_mm_unpackhi_epi8(pairs, luma), to + 16);
}

__m128i Blend(__m128i above, __m128i middle, __m128i below) {
    return _mm_avg_epu8(_mm_avg_epu8(above, below), middle);
}

/// Neighbouring bytes become their average, in the lower half.
__m128i Halve(__m128i bytes) {
    // The low byte of each 16-bit lane is the even sample and the high byte the odd one; 10 and 13
    // give 12, as the average rounds up. Eight bytes from Load8 leave four averages followed by
    // zeros.
    const __m128i even = _mm_and_si128(bytes, _mm_set1_epi16(0xFF)), odd = _mm_srli_epi16(bytes, 8);
    return _mm_packus_epi16(_mm_avg_epu16(even, odd), _mm_setzero_si128());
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

// Cropping takes as many whole macroblocks off the right as off the left. Members are initialised
// in the order of their declaration, and later ones are computed from isHalf_, firstColumn_ and
// firstRow_, so these have to stay ahead.
MDPackedWriter::MDPackedWriter(const MDPictureContext& context)
    : isHalf_(context.planes.isHalfSize),
      is420_(context.chromaFormat == kMDFormatPlanar420),
      columnBytes_(isHalf_ ? kSize : 2 * kSize),
      lineCount_(isHalf_ ? kSize / 2 : kSize),
      firstColumn_(context.planes.cropLeft / kSize),
      endColumn_(context.macroblockWidth - firstColumn_),
      firstRow_(context.planes.cropTop / kSize),
      step_(context.IsFramePicture() ? 1 : 2),
      firstLine_(context.pictureStructure == kMDBottomField ? 1 : 0),
      endLine_((context.visibleRows - 2 * firstRow_) * lineCount_),
      start_(context.planes.output),
      pitch_(context.planes.outputPitch) {}

void MDPackedWriter::Write(const MDMacroblockPlanes& from, int32_t row, int32_t column) const {
    if (column < firstColumn_ || column >= endColumn_ || row < firstRow_) return;
    int32_t outLine = (row - firstRow_) * lineCount_ * step_ + firstLine_;
    uint8_t* out = start_ + outLine * pitch_ + (column - firstColumn_) * columnBytes_;
    const auto [luma, cb, cr] = from.first;
    for (int32_t line = 0; line < lineCount_ && outLine < endLine_; ++line) {
        // Each chroma line of 4:2:0 serves two lines, or one at half the size.
        const int32_t lumaLine = isHalf_ ? 2 * line : line;
        const ptrdiff_t chroma = (is420_ ? lumaLine / 2 : lumaLine) * from.chromaPitch;
        const __m128i y = Load16(luma + lumaLine * from.lumaPitch);
        if (isHalf_) {
            const __m128i pairs = _mm_unpacklo_epi8(Halve(Load8(cb + chroma)), Halve(Load8(cr + chroma)));
            Store16(_mm_unpacklo_epi8(pairs, Halve(y)), out);
        } else {
            const __m128i pairs = _mm_unpacklo_epi8(Load8(cb + chroma), Load8(cr + chroma));
            StorePacked(pairs, y, out);
        }
        outLine += step_;
        out += step_ * pitch_;
    }
}

void MDBlendDecision::AddCoefficients(const MDCoefficients& block) {
    int32_t sum = 0;
    for (int i = 7; i < 15; ++i) sum += std::abs(block.values[i]);
    // The strongest block decides for the macroblock, not the total. IsBlended compares four times
    // this value, so a threshold of 400 is passed from 101 on.
    activity_ = std::max(activity_, sum);
}

void MDBlendDecision::AddLines(const int16_t* samples) {
    __m128i r[8];
    for (int line = 0; line < 8; ++line) r[line] = Load(samples + 8 * line);
    const auto difference = [&](int a, int b) { return _mm_sub_epi16(r[a], r[b]); };
    const __m128 factor = _mm_set1_ps(factor_);
    // Each difference is an odd line less an even one. This one closes the first group of four and
    // opens the second, so seven differences link all eight lines.
    const __m128i middle = difference(3, 4);
    hasComb_ |= IsCombed(difference(1, 0), difference(1, 2), difference(3, 2), middle, factor) ||
                IsCombed(middle, difference(5, 4), difference(5, 6), difference(7, 6), factor);
}

void MDWriteBlendedOutput(const MDPictureContext& context, int32_t row, int32_t column) {
    const MDPicturePlanes& planes = context.planes;
    const int32_t firstColumn = planes.cropLeft / kSize, firstRow = planes.cropTop / kSize;
    if (column < firstColumn || column >= context.macroblockWidth - firstColumn || row < firstRow ||
        row >= context.visibleRows - firstRow)
        return;

    // The line below the macroblock isn't decoded yet: 4:2:0 leaves its last luma line to the macroblock
    // there, otherwise it counts as the last but one. So does the line above where it's of no use.
    const bool is420 = context.chromaFormat == kMDFormatPlanar420;
    const bool isBidirectional = context.pictureCodingType == kMDBidirectional;
    const bool hasAbove = is420 ? row > firstRow : row > 0 && !isBidirectional;
    const bool hasChromaAbove = hasAbove && !isBidirectional;
    const int32_t chromaStep = is420 ? 2 : 1, chromaLines = kSize / chromaStep;
    const auto luma = [&](int32_t line) {
        // Counts lines of the whole frame, and a negative line reaches into the macroblock above;
        // that's why -2 and -1 are asked for only behind hasAbove.
        return Load16(planes.current[0] + ptrdiff_t(row * kSize + line) * planes.lumaPitch + column * kSize);
    };
    const auto chroma = [&](size_t plane, int32_t line) {
        return Load8(planes.current[plane] + ptrdiff_t(row * chromaLines + line) * planes.chromaPitch +
                     column * kSize / 2);
    };
    uint8_t* out = planes.output + ptrdiff_t(row - firstRow) * kSize * planes.outputPitch +
                   (column - firstColumn) * 2 * kSize;

    if (is420 && hasAbove) {
        uint8_t* const last = out - planes.outputPitch;
        const __m128i colors = _mm_set1_epi16(0xFF);
        // The chroma already written is fetched back from the output: the even bytes are Cb and
        // Cr, and packing them restores the form StorePacked takes. Only the luma changes.
        const __m128i pairs =
            _mm_packus_epi16(_mm_and_si128(Load16(last), colors), _mm_and_si128(Load16(last + 16), colors));
        StorePacked(pairs, Blend(luma(-2), luma(-1), luma(0)), last);
    }
    __m128i pairs{};
    for (int32_t line = 0; line < kSize; ++line, out += planes.outputPitch) {
        if (line % chromaStep == 0) {
            const int32_t at = line / chromaStep;
            const int32_t above = at > 0 ? at - 1 : hasChromaAbove ? -1 : 1;
            const int32_t below = at + 1 < chromaLines ? at + 1 : at - 1;
            const auto blend = [&](size_t plane) {
                return Blend(chroma(plane, above), chroma(plane, at), chroma(plane, below));
            };
            pairs = _mm_unpacklo_epi8(blend(1), blend(2));
        }
        __m128i samples = luma(line);
        if (line + 1 < kSize || !is420) {
            const int32_t above = line > 0 ? line - 1 : hasAbove ? -1 : 1;
            samples = Blend(luma(above), samples, luma(line + 1 < kSize ? line + 1 : line - 1));
        }
        StorePacked(pairs, samples, out);
    }
}

}  // namespace av
