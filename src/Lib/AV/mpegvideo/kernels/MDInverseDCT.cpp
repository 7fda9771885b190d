/*
 * Computes the 8x8 inverse DCT with SSE2 and either stores the result as pixels or adds it to
 * those already there. Transform takes the rows first, with 32-bit sums, and then all eight
 * columns at once in saturating 16-bit arithmetic. Each row is scaled beforehand by a cosine that
 * the column step leaves out, so the two work only as a pair. Transform also zeroes the
 * coefficients it reads, ready for the next block.
 */
#include "Lib/AV/mpegvideo/kernels/MDInverseDCT.h"

#include "core/SSE2.h"

#include <array>

namespace av {

namespace {

/// One row of the transform as four pairwise products each for its even and odd columns.
struct alignas(16) RowTable {
    // Four groups of eight, each an aligned load. The pairs in a group belong to the output
    // columns 0 to 3.
    std::array<int16_t, 32> factors;
    int32_t rounder;
};

/// c[k] = 32768 cos(k pi / 16) cos(m pi / 16), m the row's own factor.
constexpr RowTable MakeRow(const std::array<int16_t, 8>& c, int32_t rounder) {
    const auto n = [&](size_t k) { return int16_t(-c[k]); };
    return {{c[4], c[2], c[4], c[6], c[4], n(6), c[4], n(2),   // x0 and x2
             c[4], c[6], n(4), n(2), n(4), c[2], c[4], n(6),   // x4 and x6
             c[1], c[3], c[3], n(7), c[5], n(1), c[7], n(5),   // x1 and x3
             c[5], c[7], n(1), n(5), c[7], c[3], c[3], n(1)},  // x5 and x7
            rounder};
}

// Entry 0 is unused, so that the index is k. Rows that the columns combine by one rotation, 1 and
// 7, 2 and 6, 3 and 5, share their factors.
constexpr std::array<int16_t, 8> kFactors4 = {0, 22725, 21407, 19266, 16384, 12873, 8867, 4520};
constexpr std::array<int16_t, 8> kFactors1 = {0, 31521, 29692, 26722, 22725, 17855, 12299, 6270};
constexpr std::array<int16_t, 8> kFactors2 = {0, 29692, 27969, 25172, 21407, 16819, 11585, 5906};
constexpr std::array<int16_t, 8> kFactors3 = {0, 26722, 25172, 22654, 19266, 15137, 10426, 5315};

/// The first rounder also rounds the result of the columns.
constexpr RowTable kRows[8] = {
    MakeRow(kFactors4, 65536), MakeRow(kFactors1, 5802), MakeRow(kFactors2, 4520), MakeRow(kFactors3, 3408),
    MakeRow(kFactors4, 2048),  MakeRow(kFactors3, 910),  MakeRow(kFactors2, 1024), MakeRow(kFactors1, 746),
};
// A lone DC of 1024 becomes (1024 * 16384 + 65536) >> 12 = 4112, and 4112 >> 5 = 128. The extra 16
// is half of 1 << 5.
constexpr int kRowShift = 12, kColumnShift = 5;

/// The last row when it holds nothing but a 1 in its last column.
constexpr std::array<int16_t, 8> MakeLastOne() {
    std::array<int16_t, 8> row{};
    for (size_t k = 0; k < 4; ++k) {
        // The factor of x7 for column k, the second of its pair in the last group. The row comes
        // out as 1 -5 6 -8 7 -7 4 -2, the same as from TransformRow.
        const int32_t factor = kRows[7].factors[24 + 2 * k + 1], rounder = kRows[7].rounder;
        row[k] = int16_t((rounder + factor) >> kRowShift);
        row[7 - k] = int16_t((rounder - factor) >> kRowShift);
    }
    return row;
}
alignas(16) constexpr std::array<int16_t, 8> kLastOne = MakeLastOne();

__m128i Load(const int16_t* values) {
    return _mm_load_si128(reinterpret_cast<const __m128i*>(values));
}

__m128i TransformRow(__m128i row, const RowTable& table) {
    // Columns 0 2 1 3 4 6 5 7.
    row = _mm_shufflelo_epi16(row, _MM_SHUFFLE(3, 1, 2, 0));
    row = _mm_shufflehi_epi16(row, _MM_SHUFFLE(3, 1, 2, 0));
    // Each 32-bit lane holds a pair of inputs. The shuffles below copy one pair to all lanes, to
    // be multiplied for four output columns at once.
    const auto product = [&](__m128i pair, int part) {
        return _mm_madd_epi16(pair, Load(table.factors.data() + 8 * part));
    };
    // The rounder is in the even part only, and so enters both the sum and the difference once.
    const __m128i even = _mm_add_epi32(
        _mm_add_epi32(product(_mm_shuffle_epi32(row, 0x00), 0), product(_mm_shuffle_epi32(row, 0xAA), 1)),
        _mm_set1_epi32(table.rounder));
    const __m128i odd =
        _mm_add_epi32(product(_mm_shuffle_epi32(row, 0x55), 2), product(_mm_shuffle_epi32(row, 0xFF), 3));
    const __m128i first = _mm_srai_epi32(_mm_add_epi32(even, odd), kRowShift);
    const __m128i last = _mm_srai_epi32(_mm_sub_epi32(even, odd), kRowShift);
    // The differences are columns 7 to 4 and have to be turned round.
    return _mm_packs_epi32(first, _mm_shuffle_epi32(last, _MM_SHUFFLE(0, 1, 2, 3)));
}

__m128i Add(__m128i a, __m128i b) {
    return _mm_adds_epi16(a, b);
}
__m128i Subtract(__m128i a, __m128i b) {
    return _mm_subs_epi16(a, b);
}
// Keeps the high half, a * factor / 65536. A factor of one half or more doesn't fit int16_t, so it
// is stored less 1 and the caller adds a again: 1000 * -21746 gives -332, and 668 with the 1000.
__m128i Times(__m128i a, int16_t factor) {
    return _mm_mulhi_epi16(a, _mm_set1_epi16(factor));
}

void TransformColumns(__m128i (&r)[8]) {
    // tan(pi / 16), tan(2 pi / 16), tan(3 pi / 16) - 1 and cos(pi / 4) - 1, in 1/65536.
    constexpr int16_t kTan1 = 13036, kTan2 = 27146, kTan3 = -21746, kCos4 = -19195;
    const __m128i tp7 = Add(Times(r[7], kTan1), r[1]), tm1 = Subtract(Times(r[1], kTan1), r[7]);
    const __m128i tp3 = Add(Add(Times(r[5], kTan3), r[5]), r[3]);
    const __m128i tm3 = Subtract(r[5], Add(Times(r[3], kTan3), r[3]));
    const __m128i d = Subtract(tp7, tp3), e = Subtract(tm1, tm3);
    const __m128i u = Add(d, e), v = Subtract(d, e);
    const __m128i odd[4] = {Add(tp3, tp7), Add(u, Times(u, kCos4)), Add(Times(v, kCos4), v), Add(tm1, tm3)};

    const __m128i tp2 = Add(Times(r[6], kTan2), r[2]), tm2 = Subtract(Times(r[2], kTan2), r[6]);
    const __m128i sum = Add(r[4], r[0]), difference = Subtract(r[0], r[4]);
    const __m128i even[4] = {Add(sum, tp2), Add(difference, tm2), Subtract(difference, tm2),
                             Subtract(sum, tp2)};
    // No rounding here: row 0 brought it along, and it reaches each output through sum and
    // difference.
    for (int k = 0; k < 4; ++k) {
        r[k] = _mm_srai_epi16(Add(even[k], odd[k]), kColumnShift);
        r[7 - k] = _mm_srai_epi16(Subtract(even[k], odd[k]), kColumnShift);
    }
}

void Transform(const MDCoefficients& block, __m128i (&rows)[8]) {
    for (int row = 0; row < 8; ++row) {
        __m128i* const values = reinterpret_cast<__m128i*>(block.values + 8 * row);
        if (row < block.rows) {
            rows[row] = TransformRow(*values, kRows[row]);
            *values = _mm_setzero_si128();
        } else {
            // What TransformRow makes of zeros: 1 in rows 1 and 2, nothing in the later ones.
            rows[row] = _mm_set1_epi16(int16_t(kRows[row].rounder >> kRowShift));
        }
    }
    if (block.hasLastOne) rows[7] = Load(kLastOne.data());
    TransformColumns(rows);
}

}  // namespace

void MDStoreInverseDCT(const MDCoefficients& block, uint8_t* to, ptrdiff_t pitch) {
    __m128i rows[8];
    Transform(block, rows);
    for (int row = 0; row < 8; row += 2, to += 2 * pitch) {
        // Packs two rows into 16 bytes, clamped to 0 to 255.
        const __m128i bytes = _mm_packus_epi16(rows[row], rows[row + 1]);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to), bytes);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to + pitch), _mm_srli_si128(bytes, 8));
    }
}

void MDAddInverseDCT(const MDCoefficients& block, uint8_t* to, ptrdiff_t pitch, int16_t* sums) {
    __m128i rows[8];
    Transform(block, rows);
    const __m128i zero = _mm_setzero_si128();
    for (int row = 0; row < 8; ++row, to += pitch) {
        auto* const place = reinterpret_cast<__m128i*>(to);
        const __m128i sum = _mm_adds_epi16(_mm_unpacklo_epi8(_mm_loadl_epi64(place), zero), rows[row]);
        // The sums are kept before clamping: 250 + 20 gives 270 here and 255 in the picture. They
        // need room for 64 values, aligned to 16 bytes; null skips them.
        if (sums) _mm_store_si128(reinterpret_cast<__m128i*>(sums + 8 * row), sum);
        _mm_storel_epi64(place, _mm_packus_epi16(sum, sum));
    }
}

}  // namespace av
