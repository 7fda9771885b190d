/*
 * Turns the coded bits of one block into dequantised coefficients for the inverse DCT. ReadIntra
 * adds the coded difference to the running DC of its plane and ReadNonIntra starts with nothing;
 * both end in Read, which walks the codes up to the end of the block. The block handed out points
 * into the decoder's own array, so it has to be transformed, which zeroes it again, before the
 * next one is read.
 */
#include "Lib/AV/mpegvideo/kernels/MDBlockDecoder.h"

#include "Lib/AV/mpegvideo/kernels/MDCodeTables.h"
#include "Lib/AV/mpegvideo/records/MDScanTables.h"

namespace av {

namespace {

using ScanRows = std::array<uint8_t, 64>;

/// The rows of a block that its coefficients can lie in, by the last one's place in the scan.
constexpr ScanRows CountRows(const std::array<uint8_t, 64>& scan) {
    // A running maximum, as the scan can go back up: once it has touched position 17, which lies
    // in row 2, the count stays at 3 or more.
    ScanRows rows{};
    uint8_t count = 0;
    for (size_t i = 0; i < 64; ++i) rows[i] = count = std::max(count, uint8_t(scan[i] / 8 + 1));
    return rows;
}
constexpr std::array<ScanRows, 2> kScanRows = {CountRows(kMDScans[0]), CountRows(kMDScans[1])};

constexpr int32_t kMaxValue = 2047;

}  // namespace

// The matrices are held by reference and must outlive the decoder.
template <bool isMPEG2>
MDBlockDecoder<isMPEG2>::MDBlockDecoder(const MDPictureContext& context)
    : matrices_(*context.matrices),
      alternateScan_(context.alternateScan),
      intraVLCFormat_(context.intraVLCFormat),
      dcShift_(3 - context.intraDCPrecision) {}

template <bool isMPEG2>
std::optional<MDCoefficients> MDBlockDecoder<isMPEG2>::ReadIntra(MDBits& bits, size_t plane) {
    bits.Refill();
    const MDCode size = MDDCSizes[plane != 0][bits.Peek(10)];
    bits.Skip(size.length);
    if (size.value != 0) {
        const int32_t value = int32_t(bits.Get(size.value));
        const bool isPositive = value >> (size.value - 1);
        // The top bit tells the sign. With size 3, 101 adds 5, and 010 adds 2 + 1 - 8 = -5.
        dc_[plane] += isPositive ? value : value + 1 - (1 << size.value);
    }
    constexpr int32_t kMiddleGrey = 1024;
    const int16_t dc = int16_t((dc_[plane] << dcShift_) + kMiddleGrey);
    coefficients_[0] = dc;
    return Read<true>(bits, plane == 0 ? matrices_.intra : matrices_.chromaIntra, 0, dc);
}

template <bool isMPEG2>
std::optional<MDCoefficients> MDBlockDecoder<isMPEG2>::ReadNonIntra(MDBits& bits, size_t plane) {
    return Read<false>(bits, plane == 0 ? matrices_.nonIntra : matrices_.chromaNonIntra, -1, 0);
}

template <bool isMPEG2>
template <bool isIntra>
std::optional<MDCoefficients> MDBlockDecoder<isMPEG2>::Read(MDBits& source, const MDQuantMatrix& matrix,
                                                            int index, int32_t sum) {
    const MDCoefficientTable& table = MDCoefficientTables[isIntra && intraVLCFormat_];
    const std::array<uint8_t, 64>& scan = kMDScans[alternateScan_];
    int16_t* const coefficients = coefficients_.data();
    const int32_t quantiserScale = quantiserScale_;
    // Works on a copy that goes back only at the end of the block, so codes refused here don't
    // move the source.
    MDBits bits = source;

    const auto store = [&](int32_t magnitude, int32_t sign) {
        const int32_t factor = quantiserScale * matrix[size_t(index)];
        // Magnitude 3 with scale 8 and matrix entry 16 gives 384 >> 4 = 24 in an intra block, 7 *
        // 128 >> 5 = 28 in another.
        int32_t value = isIntra ? (magnitude * factor) >> 4 : ((2 * magnitude + 1) * factor) >> 5;
        if constexpr (!isMPEG2) value -= value != 0 && value % 2 == 0;  // only odd ones
        value = (std::min(value, kMaxValue) ^ sign) - sign;
        coefficients[scan[size_t(index)]] = int16_t(value);
        // The lowest bit of the XOR is the parity of the sum, and the sign doesn't change it.
        sum ^= value;
    };
    const auto fail = [&] {
        // No transform will clear a refused block, and what stays would leak into the next.
        coefficients_.fill(0);
        return std::nullopt;
    };

    bits.Refill();
    if (!isIntra && bits.GetWindow() >> 63) {  // the first coefficient has a shorter code for 1
        index = 0;
        store(1, -int32_t(bits.Peek(2) & 1));
        bits.Skip(2);
    }
    for (;;) {
        bits.RefillBelow(28);  // the longest escape code
        const MDCoefficient code = table.Find(bits.GetWindow());
        bits.Skip(code.length);
        if (code.magnitude != 0) [[likely]] {
            index += code.run;
            if (index > 63) return fail();
            store(code.magnitude, code.sign);
            continue;
        }
        if (code.run == kMDEndOfBlock) break;
        if (code.run != kMDEscapeCode) return fail();
        index += int(bits.Get(6)) + 1;
        if (index > 63) return fail();
        int32_t level;
        if constexpr (isMPEG2) {
            level = int32_t(bits.Get(12) << 20) >> 20;
        } else {
            level = int8_t(bits.Get(8));
            // Byte 0 puts the level itself in the next byte, byte -128 puts it there plus 256: 16
            // then means -240.
            if (level % 128 == 0) level = 2 * level + int32_t(bits.Get(8));  // a longer one
        }
        store(std::abs(level), level >> 31);
    }
    source = bits;

    MDCoefficients block = {coefficients, kScanRows[alternateScan_][size_t(std::max(index, 0))], false};
    // An even sum is made odd in the last coefficient.
    if (isMPEG2 && sum % 2 == 0) {
        // With fewer rows the last coefficient is 0 and would become 1. The flag says so without
        // making the transform go through all eight rows.
        if (block.rows == 8)
            coefficients[63] ^= 1;
        else
            block.hasLastOne = true;
    }
    return block;
}

template class MDBlockDecoder<false>;
template class MDBlockDecoder<true>;

}  // namespace av
