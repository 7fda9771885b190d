// Constant tables that the decoders of Layers I and II share.
#pragma once

#include <array>
#include <cstdint>

namespace av {

/// One quantiser of Layer II.
struct MPAudioQuantClass {
    uint16_t levels;
    uint8_t codeBits;       // of a codeword; a grouped one carries three samples
    uint8_t sampleBits;     // of one sample
    double factor, offset;  // value = (code with its top bit inverted, signed) * factor + offset

    constexpr bool IsGrouped() const { return codeBits != sampleBits; }
};
extern const std::array<MPAudioQuantClass, 17> kMPAudioQuantClasses;

/// The allocation field of one subband: its width, and the quantiser for each of its values from 1 on.
struct MPAudioAllocRow {
    uint8_t bits;
    std::array<uint8_t, 16> classes;  // entry 0 means "nothing coded"
};
/// What a frame's rates choose: how many subbands are coded, and their rows.
struct MPAudioAllocSelector {
    int32_t sblimit;
    const MPAudioAllocRow* const* rows;
};
/// `table`: 0 to 3 for tables 3-B.2a to 3-B.2d of ISO/IEC 11172-3, 4 for table B.1 of ISO/IEC 13818-3.
const MPAudioAllocSelector& GetMPAudioAllocTable(int table);

/// The number of the allocation table for an MPEG-1 frame by its rate per channel.
constexpr int ChooseMPAudioAllocTable(int sampleRate, int bitRatePerChannel) {
    if (bitRatePerChannel < 56000) return sampleRate == 32000 ? 3 : 2;
    return sampleRate == 48000 || bitRatePerChannel <= 80000 ? 0 : 1;
}

struct MPAudioSharedTables {
    alignas(64) std::array<float, 64> scaleFactors;  // entry 63, which the standard forbids, is 0
    alignas(64) std::array<float, 2048> matrix;      // N[i][k] at 512 * (i / 16) + 16 * k + i % 16
    alignas(64) std::array<float, 512> window;       // D[0] to D[511]
};
const MPAudioSharedTables& GetMPAudioSharedTables();

}  // namespace av
