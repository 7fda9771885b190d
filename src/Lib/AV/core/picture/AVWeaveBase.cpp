/*
 * Walks the frame in bands of four lines and writes up to two outputs, one keeping the even lines
 * and one the odd. Weave collects line pointers in a Band; the band functions then score all
 * blocks, spread the scores sideways into blends and only after that rebuild lines from them.
 * Packed frames take the SSE2 path unless the options ask for scalar code or the map view; planar
 * frames have scalar code alone. With the default chroma handling both packed paths do the same
 * arithmetic, so a change to one has to be made in the other.
 */
#include "Lib/AV/core/picture/AVWeaveBase.h"

#include "core/SSE2.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <span>

namespace av {
namespace {

// Eight packed pixels fill one 16-byte vector, and four lines hold two of each field. The
// functions below rely on both through fixed indexes.
constexpr int32_t kBlockWidth = 8, kBandHeight = 4;

using InputLines = std::array<const uint8_t*, kBandHeight>;
using OutputLines = std::array<uint8_t*, kBandHeight>;

/// Four lines of a plane with their neighbours; at the picture's edges lines of the same field stand in.
struct Band {
    InputLines row, before;  // of this frame and of the one before
    const uint8_t *above, *twoAbove, *below;
    OutputLines even, odd;  // the outputs that keep these lines
};

struct Plane {
    uint8_t* base;
    ptrdiff_t rowBytes;
};

// Resolves the edge cases once, so that the block code can use the pointers blindly. `top` has to
// be even: rows 0 and 2 are then of the even field, rows 1 and 3 of the odd one.
Band GetBand(Plane even, Plane odd, Plane current, Plane previous, int32_t top, int32_t height,
             uint8_t* discarded) {
    const auto input = [&](Plane plane, int32_t line) {
        return plane.base + std::min(line, height - 1) * plane.rowBytes;
    };
    // A missing output and lines below the picture share one scratch line. They may overwrite each
    // other there because nothing reads it.
    const auto output = [&](Plane plane, int32_t line) {
        return plane.base && line < height ? plane.base + line * plane.rowBytes : discarded;
    };
    Band band;
    for (size_t i = 0; i < kBandHeight; ++i) {
        const int32_t line = top + int32_t(i);
        band.row[i] = input(current, line);
        band.before[i] = input(previous, line);
        band.even[i] = output(even, line);
        band.odd[i] = output(odd, line);
    }
    band.above = input(current, top == 0 ? 1 : top - 1);
    band.twoAbove = input(current, top == 0 ? 0 : top - 2);
    band.below = input(current, top + kBandHeight < height ? top + kBandHeight : top + 2);
    return band;
}

// Rounds up at a half, as _mm_avg_epu8 does.
int Average(int a, int b) {
    return (a + b + 1) >> 1;
}
int Distance(int a, int b) {
    return std::abs(a - b);
}
// `blend` is the share of interpolation in 256ths. With 0 the own pixel stays exactly; with 128,
// neighbours 100 and 101 and an own value of 20 the result is (128 * 101 + 128 * 20) >> 8 = 60.
uint8_t Mix(int blend, int above, int below, int own) {
    return uint8_t((blend * Average(above, below) + (256 - blend) * own) >> 8);
}

/// What combing, less the detail that explains it, and change from the frame before say about a pair of
/// pixels.
struct PairMeasures {
    int comb, detail = 0, motion = 0;

    PairMeasures(const Band& band, size_t left, size_t right) {
        // Compares each even line with the odd line below it. Adding the two pixels first lets
        // opposite differences cancel: 10, 20 over 20, 10 counts as no combing.
        const auto combOf = [&](const InputLines& lines) {
            const auto sum = [&](size_t i) { return lines[i][left] + lines[i][right]; };
            return Distance(sum(0), sum(1)) + Distance(sum(2), sum(3));
        };
        const int now = combOf(band.row), before = combOf(band.before);
        // A change in combing weighs four times: 100 now and 0 before give 500, while 100 in both
        // frames gives only 200.
        comb = now + before + 4 * Distance(now, before);
        const InputLines &r = band.row, &p = band.before;
        // Detail compares only lines of the same field, which movement between the fields can't
        // comb. Motion compares averages of an even and an odd line with those of the frame
        // before.
        for (const size_t x : {left, right}) {
            detail += Distance(r[1][x], band.above[x]) + Distance(r[1][x], r[3][x]) +
                      Distance(band.below[x], r[2][x]) + Distance(r[0][x], r[2][x]);
            motion += Distance(Average(r[0][x], r[1][x]), Average(p[0][x], p[1][x])) +
                      Distance(Average(r[2][x], r[3][x]), Average(p[2][x], p[3][x]));
        }
    }
    // Combing and motion multiply, so steady fine detail scores low. Comb 400, detail 80 and
    // motion 3 give (320 >> 5) * 4 = 40. The lower bound of 1 lets motion count even where detail
    // outweighs combing.
    int GetScore() const { return std::clamp((comb - detail) >> 5, 1, 256) * (motion + 1); }
};

uint8_t ScorePackedBlock(const Band& band, size_t block) {
    int score = 0;
    for (size_t x = block * 16; x < block * 16 + 16; x += 4) {
        // Of the four bytes Cb Y Cr Y, the luma pair sits at x + 1 and x + 3; the chroma bytes at
        // x and x + 2 add to its detail and motion.
        PairMeasures pair(band, x + 1, x + 3);
        const auto change = [&](size_t at) {
            const auto mean = [&](const InputLines& l) {
                return Average(Average(l[0][at], l[1][at]), Average(l[2][at], l[3][at]));
            };
            return Distance(mean(band.row), mean(band.before));
        };
        pair.detail +=
            Distance(band.below[x], band.row[0][x]) + Distance(band.below[x + 2], band.row[0][x + 2]);
        pair.motion += Average(change(x), change(x + 2));
        score += pair.GetScore();
    }
    return uint8_t(std::min(score, 255));
}

/// The chroma bands begin at the two lines that belong to the luma band; row 2 is of the same field as row 0.
uint8_t ScorePlanarBlock(const Band& band, const Band& cb, const Band& cr, size_t block) {
    int score = 0;
    for (size_t x = block * 4; x < block * 4 + 4; ++x) {
        PairMeasures pair(band, 2 * x, 2 * x + 1);
        const auto change = [&](const Band& c) {
            return Distance(Average(c.row[0][x], c.row[1][x]), Average(c.before[0][x], c.before[1][x]));
        };
        pair.detail += Distance(cb.row[0][x], cb.row[2][x]) + Distance(cr.row[0][x], cr.row[2][x]);
        pair.motion += Average(change(cb), change(cr));
        // Each pair scores at least 1, so taking 1 off makes a still block without combing 0. The
        // packed score has no such step and starts at 4.
        score += pair.GetScore() - 1;
    }
    return uint8_t(std::min(score, 255));
}

// Each output copies the two lines of its field and mixes the other two with the same-field lines
// around them. The last even line needs `below`, the first odd one `above`.
void RebuildLuma(const Band& band, size_t x, int blend) {
    const int q = band.above[x], r0 = band.row[0][x], r1 = band.row[1][x], r2 = band.row[2][x],
              r3 = band.row[3][x], n = band.below[x];
    band.even[0][x] = uint8_t(r0);
    band.even[1][x] = Mix(blend, r0, r2, r1);
    band.even[2][x] = uint8_t(r2);
    band.even[3][x] = Mix(blend, r2, n, r3);
    band.odd[0][x] = Mix(blend, q, r1, r0);
    band.odd[1][x] = uint8_t(r1);
    band.odd[2][x] = Mix(blend, r1, r3, r2);
    band.odd[3][x] = uint8_t(r3);
}

/// Packed frames that were 4:2:0 have each chroma line twice, so their fields take turns every two lines.
void RebuildPackedChroma(const Band& band, size_t x, int blend) {
    // Rows 0 and 2 stand for their doubled pairs. The nearest chroma of the same field is
    // therefore four lines away, which is why `twoAbove` and `below` serve as neighbours here.
    const uint8_t r0 = band.row[0][x], r2 = band.row[2][x];
    band.even[0][x] = band.even[1][x] = r0;
    band.even[2][x] = band.even[3][x] = Mix(blend, r0, band.below[x], r2);
    band.odd[0][x] = band.odd[1][x] = Mix(blend, band.twoAbove[x], r2, r0);
    band.odd[2][x] = band.odd[3][x] = r2;
}

/// The first two lines of a chroma band.
void RebuildPlanarChroma(const Band& band, size_t x, int blend) {
    const uint8_t r0 = band.row[0][x], r1 = band.row[1][x];
    band.even[0][x] = r0;
    // Row 2 is only read as a neighbour; the next band writes it.
    band.even[1][x] = Mix(blend, r0, band.row[2][x], r1);
    band.odd[0][x] = Mix(blend, band.above[x], r1, r0);
    band.odd[1][x] = r1;
}

// Writes the same value to both outputs; a step of 2 reaches only the luma or only the chroma
// bytes of packed pixels.
void FillBlock(const Band& band, size_t lines, size_t x, size_t step, size_t count, uint8_t value) {
    for (size_t line = 0; line < lines; ++line)
        for (size_t i = 0; i < count; ++i)
            band.even[line][x + i * step] = band.odd[line][x + i * step] = value;
}

namespace sse2 {

using V = __m128i;

V Load(const uint8_t* line, size_t block) {
    return _mm_loadu_si128(reinterpret_cast<const V*>(line) + block);
}
void Store(uint8_t* line, size_t block, V bytes) {
    _mm_storeu_si128(reinterpret_cast<V*>(line) + block, bytes);
}
// Luma is the second byte of each pair and thus the high half of a little-endian 16-bit value;
// chroma is the low half.
V Luma(V bytes) {
    return _mm_srli_epi16(bytes, 8);
}
V Chroma(V bytes) {
    return _mm_and_si128(bytes, _mm_set1_epi16(0xFF));
}
// Saturation makes one of the two differences zero, so OR yields the absolute one.
V Distance(V a, V b) {
    return _mm_or_si128(_mm_subs_epu8(a, b), _mm_subs_epu8(b, a));
}
/// Eight 16-bit values into the four sums of their pairs.
V SumPairs(V values) {
    return _mm_madd_epi16(values, _mm_set1_epi16(1));
}
/// Of 32-bit values that fit into 16 bits.
V Absolute(V values) {
    // The 16-bit maximum also gets the upper halves right: for 5 and -5 they are 0 and -1, and 0
    // wins.
    return _mm_max_epi16(values, _mm_sub_epi32(_mm_setzero_si128(), values));
}
V Comb(V l0, V l1, V l2, V l3) {
    return _mm_add_epi32(Absolute(SumPairs(_mm_sub_epi16(Luma(l0), Luma(l1)))),
                         Absolute(SumPairs(_mm_sub_epi16(Luma(l2), Luma(l3)))));
}

void ScorePackedBand(const Band band, std::span<uint8_t> scores) {
    const V one = _mm_set1_epi32(1);
    for (size_t block = 0; block < scores.size(); ++block) {
        const V r0 = Load(band.row[0], block), r1 = Load(band.row[1], block), r2 = Load(band.row[2], block),
                r3 = Load(band.row[3], block), q = Load(band.above, block), n = Load(band.below, block);
        const V p0 = Load(band.before[0], block), p1 = Load(band.before[1], block),
                p2 = Load(band.before[2], block), p3 = Load(band.before[3], block);

        const V now = Comb(r0, r1, r2, r3), before = Comb(p0, p1, p2, p3);
        // Comb is at most 5100 (1020 in one frame, 0 in the other) and detail at most 2550, so
        // 16-bit operations suffice on these 32-bit lanes.
        const V comb = _mm_add_epi32(_mm_add_epi32(now, before),
                                     _mm_slli_epi32(Absolute(_mm_sub_epi32(now, before)), 2));
        V detail = _mm_add_epi16(Luma(Distance(r1, q)), Luma(Distance(r1, r3)));
        detail = _mm_add_epi16(detail, _mm_add_epi16(Luma(Distance(n, r2)), Luma(Distance(r0, r2))));
        detail = SumPairs(_mm_add_epi16(detail, Chroma(Distance(n, r0))));
        // The subtraction stops at 0 where the scalar code goes negative; the lower bound of 1
        // makes both agree.
        const V weight = _mm_min_epi16(_mm_max_epi16(_mm_srli_epi16(_mm_subs_epu16(comb, detail), 5), one),
                                       _mm_set1_epi32(256));

        const V r01 = _mm_avg_epu8(r0, r1), r23 = _mm_avg_epu8(r2, r3), p01 = _mm_avg_epu8(p0, p1),
                p23 = _mm_avg_epu8(p2, p3);
        const V lumaChange = SumPairs(_mm_add_epi16(Luma(Distance(r01, p01)), Luma(Distance(r23, p23))));
        const V chromaChange = SumPairs(Chroma(Distance(_mm_avg_epu8(r01, r23), _mm_avg_epu8(p01, p23))));
        // Averaging with zero halves the chroma sum and rounds up, like Average() of its two
        // changes.
        const V motion = _mm_add_epi32(lumaChange, _mm_avg_epu16(chromaChange, _mm_setzero_si128()));

        // The upper halves of both factors are 0, so each lane gets its full 32-bit product. The
        // two shifts below then add up the four lanes.
        V sum = _mm_madd_epi16(weight, _mm_add_epi32(motion, one));
        sum = _mm_add_epi32(sum, _mm_srli_si128(sum, 8));
        scores[block] = uint8_t(std::min(_mm_cvtsi128_si32(_mm_add_epi32(sum, _mm_srli_si128(sum, 4))), 255));
    }
}

void RebuildPackedBand(const Band band, std::span<const uint8_t> blends) {
    const V lumaMask = _mm_set1_epi16(short(0xFF00));
    for (size_t block = 0; block < blends.size(); ++block) {
        const V r0 = Load(band.row[0], block), r1 = Load(band.row[1], block), r2 = Load(band.row[2], block),
                r3 = Load(band.row[3], block), n = Load(band.below, block);
        const V blend = _mm_set1_epi16(blends[block]), rest = _mm_sub_epi16(_mm_set1_epi16(256), blend);
        // The weights add up to 256, so the sum is at most 255 * 256 = 65280 and fits an unsigned
        // 16-bit lane.
        const auto mix = [&](V between, V own) {
            return _mm_add_epi16(_mm_mullo_epi16(between, blend), _mm_mullo_epi16(own, rest));
        };
        // The result stays in the high byte, where luma belongs, and store() masks off the
        // fraction. Chroma has to be shifted down, because store() doesn't mask it.
        const auto luma = [&](V above, V below, V own) {
            return mix(Luma(_mm_avg_epu8(above, below)), Luma(own));
        };
        const auto chroma = [&](V above, V below, V own) {
            return Luma(mix(Chroma(_mm_avg_epu8(above, below)), Chroma(own)));
        };
        const auto store = [&](uint8_t* line, V y, V c) {
            Store(line, block, _mm_or_si128(_mm_and_si128(y, lumaMask), c));
        };

        // Each mixed chroma row serves two output lines, as in RebuildPackedChroma.
        const V lower = chroma(r0, n, r2), upper = chroma(Load(band.twoAbove, block), r2, r0);
        Store(band.even[0], block, r0);
        store(band.even[1], luma(r0, r2, r1), Chroma(r0));
        store(band.even[2], r2, lower);
        store(band.even[3], luma(r2, n, r3), lower);
        store(band.odd[0], luma(Load(band.above, block), r1, r0), upper);
        store(band.odd[1], r1, upper);
        store(band.odd[2], luma(r1, r3, r2), Chroma(r2));
        store(band.odd[3], r3, Chroma(r2));
    }
}

}  // namespace sse2

/// A block that moves takes its neighbours along by half.
void SpreadScores(std::span<const uint8_t> scores, std::span<uint8_t> blends) {
    // Scores of 0, 100, 0 become blends of 50, 100, 50, which softens the border between woven and
    // interpolated blocks. The spans must not overlap, since each step still reads the score to
    // its left.
    for (size_t k = 0; k < scores.size(); ++k) {
        const int left = k > 0 ? scores[k - 1] / 2 : 0, right = k + 1 < scores.size() ? scores[k + 1] / 2 : 0;
        blends[k] = uint8_t(std::min(left + scores[k] + right, 255));
    }
}

void WeavePackedBand(const Band& band, std::span<uint8_t> scores, std::span<uint8_t> blends,
                     const AVWeaveOptions& options) {
    if (!options.scalar && !options.mapView) {
        sse2::ScorePackedBand(band, scores);
        SpreadScores(scores, blends);
        return sse2::RebuildPackedBand(band, blends);
    }
    // All scores have to be ready before spreading, because a blend also depends on the block to
    // its right.
    for (size_t block = 0; block < scores.size(); ++block) scores[block] = ScorePackedBlock(band, block);
    SpreadScores(scores, blends);
    const auto rebuildChroma = options.scalar && !options.packedChroma ? RebuildLuma : RebuildPackedChroma;
    for (size_t block = 0; block < blends.size(); ++block) {
        if (options.mapView) {
            // Chroma of 128 is neutral, so the map is grey, and brighter where more is
            // interpolated.
            FillBlock(band, kBandHeight, block * 16, 2, kBlockWidth, 128);
            FillBlock(band, kBandHeight, block * 16 + 1, 2, kBlockWidth, blends[block]);
            continue;
        }
        for (size_t x = block * 16; x < block * 16 + 16; x += 2) {
            rebuildChroma(band, x, blends[block]);
            RebuildLuma(band, x + 1, blends[block]);
        }
    }
}

void WeavePlanarBand(const Band& band, const Band& cb, const Band& cr, std::span<uint8_t> scores,
                     std::span<uint8_t> blends, const AVWeaveOptions& options) {
    for (size_t block = 0; block < scores.size(); ++block)
        scores[block] = ScorePlanarBlock(band, cb, cr, block);
    SpreadScores(scores, blends);
    for (size_t block = 0; block < blends.size(); ++block) {
        if (options.mapView) {
            FillBlock(band, kBandHeight, block * 8, 1, 8, blends[block]);
            for (const Band* chroma : {&cb, &cr}) FillBlock(*chroma, 2, block * 4, 1, 4, 128);
            continue;
        }
        for (size_t x = block * 8; x < block * 8 + 8; ++x) RebuildLuma(band, x, blends[block]);
        for (const Band* chroma : {&cb, &cr})
            for (size_t x = block * 4; x < block * 4 + 4; ++x) RebuildPlanarChroma(*chroma, x, blends[block]);
    }
}

}  // namespace

// No output may share memory with `current`: the next band reads the lines above its top from
// there and would find them already mixed. `previous` is read only for the scores.
void AVWeaveBase::Weave(const AVWeavePlane& first, const AVWeavePlane& second, const AVWeavePlane& current,
                        const AVWeavePlane& previous, int32_t width, int32_t height,
                        const AVWeaveOptions& options) {
    if (width < kBlockWidth) return;
    scores_.resize(size_t(width / kBlockWidth));
    blends_.resize(scores_.size());
    // Two bytes for each pixel hold a packed line, and more than a planar one.
    discarded_.resize(size_t(width) * 2);
    const AVWeavePlane &even = options.topFieldFirst ? first : second,
                       &odd = options.topFieldFirst ? second : first;
    const auto getBand = [&](uint8_t* AVWeavePlane::*base, ptrdiff_t AVWeavePlane::*rowBytes, int32_t top,
                             int32_t lines) {
        const auto of = [&](const AVWeavePlane& frame) {
            // A missing luma base drops the chroma of that output too.
            return Plane{frame.base ? frame.*base : nullptr, frame.*rowBytes};
        };
        return GetBand(of(even), of(odd), of(current), of(previous), top, lines, discarded_.data());
    };
    for (int32_t top = 0; top < height; top += kBandHeight) {
        const Band band = getBand(&AVWeavePlane::base, &AVWeavePlane::rowBytes, top, height);
        if (current.chromaRowBytes == 0) {
            WeavePackedBand(band, scores_, blends_, options);
        } else {
            // Rounded up, so that an odd last luma line still has its chroma line.
            const int32_t chromaHeight = (height + 1) / 2;
            const auto getChromaBand = [&](uint8_t* AVWeavePlane::*base) {
                Band chroma = getBand(base, &AVWeavePlane::chromaRowBytes, top / 2, chromaHeight);
                if (top / 2 + 2 >= chromaHeight) chroma.row[2] = chroma.row[0];
                return chroma;
            };
            WeavePlanarBand(band, getChromaBand(&AVWeavePlane::cb), getChromaBand(&AVWeavePlane::cr), scores_,
                            blends_, options);
        }
    }
}

}  // namespace av
