// Samples into the other byte order. Bytes that make no whole sample are left alone.
#pragma once

#include <cstdint>
#include <span>

namespace av {

/// The destination may be the source.
void SwapInt16SamplesCopy(std::span<const uint8_t> source, uint8_t* destination);
void SwapInt16SamplesInPlace(std::span<uint8_t> bytes);
void SwapInt32WordsInPlace(std::span<uint8_t> bytes);

}  // namespace av
