// The variable-length codes of ISO/IEC 13818-2, Annex B; those of MPEG-1 are among them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace av {

/// What a window of bits begins with. Length 0: no code.
struct MDCode {
    int8_t value;
    uint8_t length;
};

struct MDCodeWord {
    std::string_view bits;
    int value;
};

template <int windowBits, size_t count>
constexpr std::array<MDCode, size_t(1) << windowBits> MDMakeCodeTable(const MDCodeWord (&words)[count]) {
    std::array<MDCode, size_t(1) << windowBits> table{};
    for (const MDCodeWord& word : words) {
        size_t code = 0;
        int length = 0;
        for (char bit : word.bits)
            if (bit != ' ') code = code * 2 + size_t(bit - '0'), ++length;
        const size_t first = code << (windowBits - length);
        for (size_t i = first; i < first + (size_t(1) << (windowBits - length)); ++i) {
            if (table[i].length != 0) throw "two codes begin alike";
            table[i] = {int8_t(word.value), uint8_t(length)};
        }
    }
    return table;
}

enum MDMacroblockType : int8_t {
    kMDIntraMacroblock = 1,
    kMDHasPattern = 2,
    kMDMotionBackward = 4,
    kMDMotionForward = 8,
    kMDHasQuantiser = 16,
};

constexpr int kMDStuffing = 34, kMDEscape = 35;

extern const std::array<MDCode, 2048> MDAddressIncrements;  // B.1
extern const std::array<std::array<MDCode, 64>, 3>
    MDMacroblockTypes;                                           // B.2 to B.4, by picture_coding_type - 1
extern const std::array<MDCode, 512> MDBlockPatterns;            // B.9
extern const std::array<MDCode, 1024> MDMotionCodes;             // B.10, without the sign
extern const std::array<std::array<MDCode, 1024>, 2> MDDCSizes;  // B.12 and B.13: luma, chroma

/// A coefficient code with its sign. Magnitude 0 marks the others: `run` then says which.
struct MDCoefficient {
    uint8_t magnitude;
    int8_t sign;     // 0 or -1
    uint8_t run;     // zeros before it, and itself
    uint8_t length;  // with the sign
};
enum MDCoefficientMark : uint8_t { kMDInvalidCode, kMDEndOfBlock, kMDEscapeCode };

/// No code of up to nine bits begins with six zeros; what follows these is looked up by itself.
struct MDCoefficientTable {
    std::array<MDCoefficient, 512> common;
    std::array<MDCoefficient, 2048> rare;

    MDCoefficient Find(uint64_t window) const {
        return window >> 58 ? common[window >> 55] : rare[window >> 47 & 2047];
    }
};
extern const std::array<MDCoefficientTable, 2> MDCoefficientTables;  // B.14 and B.15, by intra_vlc_format

}  // namespace av
