// Where the decoder of any audio format leaves its result: interleaved stereo, as floats or in 16 bits.
#pragma once

#include <cstdint>
#include <span>

namespace av {

/// Nothing is ever written behind the bytes; what doesn't fit is left out. The writing operations answer the
/// number of bytes written.
struct PCMTarget {
    std::span<uint8_t> bytes;  // aligned for floats
    bool isFloat = true;

    size_t GetPairSize() const { return isFloat ? 2 * sizeof(float) : 2 * sizeof(int16_t); }
    size_t GetCapacity() const { return bytes.size() / GetPairSize(); }

    int32_t WriteSilence(size_t pairs) const;
    /// Interleaved samples of any layout; 0 stands for the usual one.
    int32_t WriteDownmix(std::span<const float> samples, int channels, uint64_t layout = 0) const;
};

}  // namespace av
