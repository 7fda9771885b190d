/*
 * Reverses the bytes of 16-bit samples, eight at a time and then singly, and of 32-bit words.
 */
#include "Lib/AV/codecs/ByteSwap.h"

#include <algorithm>
#include <cstring>

namespace av {

void SwapInt16SamplesCopy(std::span<const uint8_t> source, uint8_t* destination) {
    using Lanes = uint16_t __attribute__((vector_size(16)));
    size_t at = 0;
    for (Lanes lanes; at + sizeof lanes <= source.size(); at += sizeof lanes) {
        // Loads all 16 bytes before storing any, which lets source and destination be the same
        // buffer; memcpy also allows addresses that aren't aligned.
        std::memcpy(&lanes, &source[at], sizeof lanes);
        lanes = lanes << 8 | lanes >> 8;
        std::memcpy(destination + at, &lanes, sizeof lanes);
    }
    for (; at + 2 <= source.size(); at += 2) {
        const uint8_t first = source[at];
        destination[at] = source[at + 1];
        destination[at + 1] = first;
    }
}

void SwapInt16SamplesInPlace(std::span<uint8_t> bytes) {
    SwapInt16SamplesCopy(bytes, bytes.data());
}

void SwapInt32WordsInPlace(std::span<uint8_t> bytes) {
    for (size_t at = 0; at + 4 <= bytes.size(); at += 4) std::ranges::reverse(bytes.subspan(at, 4));
}

}  // namespace av
