/*
 * Converts rows of pixels, the color formats 16 pixels at a time with SSE2. For16Pixels walks a
 * row and hands each block to a callback. For RGB that block passes through Convert16, which forms
 * three channels as 16-bit sums in 1/32, then through Finish or Mix, which bring them down to
 * bytes, and last through the Store of the format. The plain loops further down average, halve,
 * double, split and widen rows. Nothing is kept between calls, and no pointer needs to be aligned.
 */
#include "Lib/AV/mpegvideo/convert/MDRows.h"

#include "core/SSE2.h"

#include <algorithm>
#include <cstring>

namespace av {

namespace {

// Halves round up: 1 and 2 give 2. The sum is formed in int, so 255 + 255 + 1 doesn't wrap.
constexpr uint8_t Average(uint8_t a, uint8_t b) {
    return uint8_t((a + b + 1) >> 1);
}

// ITU-R BT.601 in video range: factors in 1/8192, offsets in 1/32.
constexpr int16_t kYScale = 9535;  // 1.164
constexpr int16_t kCbToB = 16531;  // 2.018
constexpr int16_t kCbToG = -3203, kCrToG = -6660;
constexpr int16_t kCrToR = 13074;  // 1.596
// Each offset folds in the bias of 16 on luma and 128 on chroma, so nothing has to be subtracted
// from the samples first. For red, 16 * 9535 / 256 + 128 * 13074 / 256 is 7132.9, hence -7133.
constexpr int16_t kBOffset = -8862, kGOffset = 4336, kROffset = -7133;

/// Eight signed 16-bit values.
struct Lanes {
    __m128i v;

    friend Lanes operator+(Lanes a, Lanes b) { return {_mm_add_epi16(a.v, b.v)}; }
    /// Twice the high half of the product.
    Lanes Times(int16_t factor) const {
        // Doubling follows the truncation, so results are even. Scale shifts by 7 because 255 then
        // becomes 32640, which still fits a signed lane. Luma 235 gives 30080 * 9535 >> 16 = 4376,
        // doubled 8752, or 273.5 in 1/32.
        const __m128i high = _mm_mulhi_epi16(v, _mm_set1_epi16(factor));
        return {_mm_add_epi16(high, high)};
    }
    /// A sample times a factor in 1/8192, in 1/32.
    Lanes Scale(int16_t factor) const { return Lanes{_mm_slli_epi16(v, 7)}.Times(factor); }
};

Lanes All(int16_t value) {
    return {_mm_set1_epi16(value)};
}

/// 16 pixels of one channel.
struct Channel {
    Lanes low, high;
};

struct Colors {
    Channel b, g, r;
};

// Widens with zeros, so 255 stays 255 in the signed lanes.
Lanes LoadLow(__m128i bytes) {
    return {_mm_unpacklo_epi8(bytes, _mm_setzero_si128())};
}
Lanes LoadHigh(__m128i bytes) {
    return {_mm_unpackhi_epi8(bytes, _mm_setzero_si128())};
}
__m128i Load16(const uint8_t* bytes) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes));
}
__m128i Load8(const uint8_t* bytes) {
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(bytes));
}

// What chroma adds to each channel, offsets included: one addition of luma completes it.
struct ChromaTerms {
    Lanes b, g, r;

    ChromaTerms(Lanes cb, Lanes cr)
        : b(cb.Scale(kCbToB) + All(kBOffset)),
          g(cb.Scale(kCbToG) + All(kGOffset) + cr.Scale(kCrToG)),
          r(cr.Scale(kCrToR) + All(kROffset)) {}
};

// Terms t0, t1 become t0, t0, t1, t1, so low serves pixels 0 to 7 and high 8 to 15.
Channel ForPairs(Lanes term) {
    return {{_mm_unpacklo_epi16(term.v, term.v)}, {_mm_unpackhi_epi16(term.v, term.v)}};
}

template <MDChroma chroma>
Colors Convert16(MDLine line) {
    const __m128i luma = Load16(line.y);
    const Channel y = {LoadLow(luma).Scale(kYScale), LoadHigh(luma).Scale(kYScale)};
    // The sums can't wrap: the largest, blue with both samples at 255, is 9496 + 16466 - 8862 =
    // 17100. Values outside the range of a byte are kept until the final packing.
    const auto add = [&](Channel term) { return Channel{y.low + term.low, y.high + term.high}; };
    if constexpr (chroma == MDChroma::PerPair) {
        const ChromaTerms terms(LoadLow(Load8(line.cb)), LoadLow(Load8(line.cr)));
        return {add(ForPairs(terms.b)), add(ForPairs(terms.g)), add(ForPairs(terms.r))};
    } else {
        const __m128i cb = Load16(line.cb), cr = Load16(line.cr);
        const ChromaTerms low(LoadLow(cb), LoadLow(cr)), high(LoadHigh(cb), LoadHigh(cr));
        return {add({low.b, high.b}), add({low.g, high.g}), add({low.r, high.r})};
    }
}

// Saturates to 0 to 255, so the sum of -3 that red gets for black (Y 16, Cr 128) still ends as 0.
__m128i Pack(Channel channel) {
    return _mm_packus_epi16(channel.low.v, channel.high.v);
}

// Times(1024) gives 2 * (v >> 6). With 16383 the high half is a quarter, which Times doubles, so
// the value is about halved: 252 * 16383 >> 16 is 62, and 124 comes out.
constexpr int16_t kDivideBy32 = 1024, kDivideBy4 = 16383;  // the second falls just short

template <MDFinish finish>
__m128i Finish(Channel channel) {
    // For a sum of 3250 the shift gives 101, the multiplication 2 * 50 = 100. Clamping comes last
    // in both, so Even can still yield 255.
    if constexpr (finish == MDFinish::Exact)
        return _mm_packus_epi16(_mm_srai_epi16(channel.low.v, 5), _mm_srai_epi16(channel.high.v, 5));
    else
        return Pack({channel.low.Times(kDivideBy32), channel.high.Times(kDivideBy32)});
}

/// Half of two rows' mean each.
__m128i Mix(Channel a, Channel b) {
    const auto half = [](Lanes lanes) { return lanes.Times(kDivideBy32).Times(kDivideBy4); };
    // The rows are added before they are clamped, so an overshoot in one counts in the mean. Two
    // equal sums of 8155 become 254, then 126 each, and 252 together, a little darker than either
    // row alone.
    return Pack({half(a.low) + half(b.low), half(a.high) + half(b.high)});
}

struct XRGB32 {
    static constexpr size_t kBytes = 4;
    static void Store(__m128i b, __m128i g, __m128i r, uint8_t* out) {
        const __m128i zero = _mm_setzero_si128();
        auto* to = reinterpret_cast<__m128i*>(out);
        const __m128i bgLow = _mm_unpacklo_epi8(b, g), bgHigh = _mm_unpackhi_epi8(b, g);
        const __m128i rxLow = _mm_unpacklo_epi8(r, zero), rxHigh = _mm_unpackhi_epi8(r, zero);
        // Joining the pairs b g and r 0 as 16-bit units gives b, g, r, 0 in memory. The four
        // stores hold pixels 0 to 15 in order, 64 bytes in all.
        _mm_storeu_si128(to, _mm_unpacklo_epi16(bgLow, rxLow));
        _mm_storeu_si128(to + 1, _mm_unpackhi_epi16(bgLow, rxLow));
        _mm_storeu_si128(to + 2, _mm_unpacklo_epi16(bgHigh, rxHigh));
        _mm_storeu_si128(to + 3, _mm_unpackhi_epi16(bgHigh, rxHigh));
    }
};

struct RGB565 {
    static constexpr size_t kBytes = 2;
    static void Store(__m128i b, __m128i g, __m128i r, uint8_t* out) {
        const auto pack = [](Lanes blue, Lanes green, Lanes red) {
            // Shifting right first drops the low bits, which would otherwise spill into the
            // neighbouring field. Red 255, green 128 and blue 8 become 0xF800 | 0x0400 | 1 =
            // 0xFC01.
            const __m128i upper = _mm_slli_epi16(_mm_srli_epi16(red.v, 3), 11);
            const __m128i middle = _mm_slli_epi16(_mm_srli_epi16(green.v, 2), 5);
            return _mm_or_si128(_mm_or_si128(upper, middle), _mm_srli_epi16(blue.v, 3));
        };
        auto* to = reinterpret_cast<__m128i*>(out);
        _mm_storeu_si128(to, pack(LoadLow(b), LoadLow(g), LoadLow(r)));
        _mm_storeu_si128(to + 1, pack(LoadHigh(b), LoadHigh(g), LoadHigh(r)));
    }
};

/// Hands 16 pixels at a time to `write`; the rest of the row goes through a copy of that size.
template <size_t bytesPerPixel, MDChroma chroma, size_t lineCount, class Write>
void For16Pixels(const MDLine (&lines)[lineCount], uint8_t* out, size_t pixels, Write write) {
    constexpr size_t kStep = 16, kChromaStep = chroma == MDChroma::PerPixel ? kStep : kStep / 2;
    MDLine at[lineCount];
    // The pointers advance in a copy. The braces at the call set lineCount: one row, or two for
    // mixing.
    std::copy_n(lines, lineCount, at);
    for (; pixels >= kStep; pixels -= kStep, out += kStep * bytesPerPixel) {
        write(at, out);
        for (MDLine& line : at) line = {line.y + kStep, line.cb + kChromaStep, line.cr + kChromaStep};
    }
    if (pixels == 0) return;
    // Callbacks load and store whole blocks, so the last pixels take a detour through buffers to
    // stay inside the rows. Of 22 pixels in RGB 565, 16 are written directly; then 6 luma and 3
    // samples of each chroma are copied in, and 12 bytes are copied out.
    uint8_t copies[lineCount][3][kStep] = {};
    uint8_t result[kStep * bytesPerPixel];
    // Rounded up, so that a single last pixel has its chroma too.
    const size_t chromaCount = chroma == MDChroma::PerPixel ? pixels : (pixels + 1) / 2;
    for (size_t i = 0; i < lineCount; ++i) {
        std::copy_n(at[i].y, pixels, copies[i][0]);
        std::copy_n(at[i].cb, chromaCount, copies[i][1]);
        std::copy_n(at[i].cr, chromaCount, copies[i][2]);
        at[i] = {copies[i][0], copies[i][1], copies[i][2]};
    }
    write(at, result);
    std::memcpy(out, result, pixels * bytesPerPixel);
}

template <class Format, MDFinish finish, MDChroma chroma>
void Write(MDLine line, uint8_t* out, size_t pixels) {
    For16Pixels<Format::kBytes, chroma>({line}, out, pixels, [](const MDLine* lines, uint8_t* to) {
        const Colors colors = Convert16<chroma>(lines[0]);
        Format::Store(Finish<finish>(colors.b), Finish<finish>(colors.g), Finish<finish>(colors.r), to);
    });
}

template <class Format>
void MixRows(MDLine first, MDLine second, uint8_t* out, size_t pixels) {
    constexpr MDChroma kChroma = MDChroma::PerPair;
    For16Pixels<Format::kBytes, kChroma>({first, second}, out, pixels, [](const MDLine* lines, uint8_t* to) {
        // Each row is converted with its own chroma before the two meet.
        const Colors a = Convert16<kChroma>(lines[0]), b = Convert16<kChroma>(lines[1]);
        Format::Store(Mix(a.b, b.b), Mix(a.g, b.g), Mix(a.r, b.r), to);
    });
}

}  // namespace

// `out` may be `a` or `b`: a byte is read before the same index is written.
void MDAverageRows(const uint8_t* a, const uint8_t* b, uint8_t* out, size_t count) {
    for (size_t i = 0; i < count; ++i) out[i] = Average(a[i], b[i]);
}

void MDBlendRows(const uint8_t* above, const uint8_t* middle, const uint8_t* below, uint8_t* out,
                 size_t count) {
    // Both steps round up, so the result can lie above the true mean: 0 above, 0 in the middle and
    // 1 below give 1, not 0.25.
    for (size_t i = 0; i < count; ++i) out[i] = Average(Average(above[i], below[i]), middle[i]);
}

void MDHalveRow(const uint8_t* in, uint8_t* out, size_t count) {
    // Works in place too, since reading at 2 * i is never behind the write at i.
    for (size_t i = 0; i < count; ++i) out[i] = Average(in[2 * i], in[2 * i + 1]);
}

void MDDoubleRow(const uint8_t* in, uint8_t* out, size_t count) {
    // Can't work in place: out[1] is written before in[1] is read.
    for (size_t i = 0; i < count; ++i) out[2 * i] = out[2 * i + 1] = in[i];
}

void MDSplitPackedRow(const uint8_t* in, uint8_t* y, uint8_t* cb, uint8_t* cr, size_t pixels) {
    // Four bytes hold two pixels as Cb, Y, Cr, Y. An odd last pixel is left out.
    for (size_t i = 0; i < pixels / 2; ++i, in += 4) {
        cb[i] = in[0];
        y[2 * i] = in[1];
        cr[i] = in[2];
        y[2 * i + 1] = in[3];
    }
}

void MDWritePacked422(MDLine line, uint8_t* out, size_t pixels) {
    For16Pixels<2, MDChroma::PerPair>({line}, out, pixels, [](const MDLine* lines, uint8_t* to) {
        const __m128i luma = Load16(lines[0].y);
        // Interleaving twice gives Cb, Y, Cr, Y, the order that MDSplitPackedRow takes apart.
        const __m128i chroma = _mm_unpacklo_epi8(Load8(lines[0].cb), Load8(lines[0].cr));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), _mm_unpacklo_epi8(chroma, luma));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to) + 1, _mm_unpackhi_epi8(chroma, luma));
    });
}

template <MDFinish finish, MDChroma chroma>
void MDWriteXRGB32(MDLine line, uint8_t* out, size_t pixels) {
    Write<XRGB32, finish, chroma>(line, out, pixels);
}
template <MDChroma chroma>
void MDWriteRGB565(MDLine line, uint8_t* out, size_t pixels) {
    Write<RGB565, MDFinish::Exact, chroma>(line, out, pixels);
}
// The templates are defined only here, so callers can link just the combinations listed; Even with
// PerPixel isn't among them.
template void MDWriteXRGB32<MDFinish::Exact, MDChroma::PerPair>(MDLine, uint8_t*, size_t);
template void MDWriteXRGB32<MDFinish::Even, MDChroma::PerPair>(MDLine, uint8_t*, size_t);
template void MDWriteXRGB32<MDFinish::Exact, MDChroma::PerPixel>(MDLine, uint8_t*, size_t);
template void MDWriteRGB565<MDChroma::PerPair>(MDLine, uint8_t*, size_t);
template void MDWriteRGB565<MDChroma::PerPixel>(MDLine, uint8_t*, size_t);

void MDMixXRGB32(MDLine first, MDLine second, uint8_t* out, size_t pixels) {
    MixRows<XRGB32>(first, second, out, pixels);
}
void MDMixRGB565(MDLine first, MDLine second, uint8_t* out, size_t pixels) {
    MixRows<RGB565>(first, second, out, pixels);
}

void MDRGB565RowToXRGB32(const uint8_t* in, uint8_t* out, size_t pixels) {
    for (size_t i = 0; i < pixels; ++i, in += 2, out += 4) {
        const uint32_t value = uint32_t(in[0] | in[1] << 8);
        // Each field moves to the top of its byte and the bits below stay 0: 0xFFFF turns into
        // 0x00F8FCF8.
        const uint32_t word = (value & 0xF800) << 8 | (value & 0x07E0) << 5 | (value & 0x001F) << 3;
        // Copied as bytes because `out` needn't be aligned. On x86 blue comes first, as in
        // XRGB32::Store.
        std::memcpy(out, &word, sizeof word);
    }
}

}  // namespace av
