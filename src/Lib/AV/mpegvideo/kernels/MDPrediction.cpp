/*
 * Copies a macroblock's samples from a reference to where it is decoded, interpolated at
 * half-sample positions and averaged with an earlier prediction when asked. MDPredictor::Predict
 * checks the luma position, lets CopyAt turn the lowest bits of the vector into a choice of Copy's
 * variants, and repeats this for both chroma planes with the vector scaled to their size. A
 * refused vector leaves the target as it was, so the caller has to track whether anything was
 * predicted and otherwise call Clear.
 */
#include "Lib/AV/mpegvideo/kernels/MDPrediction.h"

#include "core/SSE2.h"

#include <cstring>

namespace av {

namespace {

template <int width>
__m128i Load(const uint8_t* from) {
    const auto* place = reinterpret_cast<const __m128i*>(from);
    return width == 16 ? _mm_loadu_si128(place) : _mm_loadl_epi64(place);
}

template <int width>
void Store(__m128i samples, uint8_t* to) {
    auto* place = reinterpret_cast<__m128i*>(to);
    width == 16 ? _mm_storeu_si128(place, samples) : _mm_storel_epi64(place, samples);
}

/// (a + b + c + d + 2) >> 2 out of averages that round up: one too many where both steps rounded.
__m128i AverageOfFour(__m128i a, __m128i b, __m128i c, __m128i d) {
    const __m128i ab = _mm_avg_epu8(a, b), cd = _mm_avg_epu8(c, d);
    const __m128i roundedFirst = _mm_or_si128(_mm_xor_si128(a, b), _mm_xor_si128(c, d));
    // 1, 2, 3 and 3 average to 2 and 3, then to 3. The first step rounded, and 2 and 3 differ in
    // bit 0, so one is taken off and 2 remains, as 11 >> 2 gives.
    const __m128i excess =
        _mm_and_si128(_mm_and_si128(roundedFirst, _mm_xor_si128(ab, cd)), _mm_set1_epi8(1));
    return _mm_sub_epi8(_mm_avg_epu8(ab, cd), excess);
}

struct Lines {
    const uint8_t* from;
    ptrdiff_t fromPitch;
    uint8_t* to;
    ptrdiff_t toPitch;
    int count;
};

// A half position down reads one line more than it writes, and one across reads a column more.
// With halfY each line is loaded once and kept as the upper neighbour of the next.
template <int width, bool halfX, bool halfY, bool isSecond>
void Copy(Lines lines) {
    __m128i left{}, right{};  // the line above
    if constexpr (halfY) {
        left = Load<width>(lines.from);
        if constexpr (halfX) right = Load<width>(lines.from + 1);
        lines.from += lines.fromPitch;
    }
    for (int i = 0; i < lines.count; ++i, lines.from += lines.fromPitch, lines.to += lines.toPitch) {
        __m128i samples = Load<width>(lines.from);
        if constexpr (halfX && halfY) {
            const __m128i below = samples, belowRight = Load<width>(lines.from + 1);
            samples = AverageOfFour(left, right, below, belowRight);
            left = below;
            right = belowRight;
        } else if constexpr (halfY) {
            const __m128i below = samples;
            samples = _mm_avg_epu8(left, below);
            left = below;
        } else if constexpr (halfX) {
            samples = _mm_avg_epu8(samples, Load<width>(lines.from + 1));
        }
        if constexpr (isSecond) samples = _mm_avg_epu8(samples, Load<width>(lines.to));
        Store<width>(samples, lines.to);
    }
}

template <int width, bool isSecond>
void CopyAt(MDVector vector, Lines lines) {
    // The shift rounds down, which fits the half bit: -3 is whole sample -2 plus a half.
    lines.from += (vector.x >> 1) + (vector.y >> 1) * lines.fromPitch;
    if (vector.x & 1)
        vector.y & 1 ? Copy<width, true, true, isSecond>(lines) : Copy<width, true, false, isSecond>(lines);
    else
        vector.y & 1 ? Copy<width, false, true, isSecond>(lines) : Copy<width, false, false, isSecond>(lines);
}

template <int width>
void CopyAt(MDVector vector, const Lines& lines, bool isSecond) {
    isSecond ? CopyAt<width, true>(vector, lines) : CopyAt<width, false>(vector, lines);
}

}  // namespace

MDPredictor::MDPredictor(const MDPictureContext& context)
    : chromaWidth_(context.chromaFormat == kMDFormatPlanar444 ? 16 : 8),
      chromaLineShift_(context.chromaFormat == kMDFormatPlanar420 ? 1 : 0),
      lastOffset_(ptrdiff_t(16 * context.macroblockHeight - 15) * context.planes.lumaPitch - 16) {}

bool MDPredictor::Predict(const MDReference& from, MDVector vector, const MDMacroblockPlanes& to, int lines,
                          bool isSecond) const {
    const ptrdiff_t offset = from.lumaOffset + (vector.x >> 1) + (vector.y >> 1) * from.lumaPitch;
    if (offset < 0 || offset > lastOffset_) return false;
    CopyAt<16>(vector, {from.planes[0] + from.lumaOffset, from.lumaPitch, to.first[0], to.lumaPitch, lines},
               isSecond);

    // Division cuts towards zero, where a shift would round down: -3 becomes -1, not -2. 4:2:2
    // halves x alone, and 4:4:4 neither.
    if (chromaWidth_ == 8) vector.x /= 2;
    if (chromaLineShift_) vector.y /= 2;
    for (size_t plane : {1, 2}) {
        const Lines chroma = {from.planes[plane] + from.chromaOffset, from.chromaPitch, to.first[plane],
                              to.chromaPitch, lines >> chromaLineShift_};
        chromaWidth_ == 8 ? CopyAt<8>(vector, chroma, isSecond) : CopyAt<16>(vector, chroma, isSecond);
    }
    return true;
}

void MDPredictor::Clear(const MDMacroblockPlanes& to, int lines) const {
    for (int line = 0; line < lines; ++line) std::memset(to.first[0] + line * to.lumaPitch, 0, 16);
    for (size_t plane : {1, 2})
        for (int line = 0; line < lines >> chromaLineShift_; ++line)
            std::memset(to.first[plane] + line * to.chromaPitch, 0, size_t(chromaWidth_));
}

}  // namespace av
