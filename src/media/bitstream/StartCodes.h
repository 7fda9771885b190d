// Units behind start codes, as all MPEG video has them.
#pragma once

#include "core/BitStream.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

/// A header with its start code, up to the next one. The reader stands behind the code.
std::vector<uint8_t> CopyHeaderWithStartCode(const CBitStream& in, uint8_t code);

/// The bytes without the 0xFF that buffers of decoder configurations are filled up with.
std::span<const uint8_t> TrimFill(std::span<const uint8_t> bytes);

/// The units behind start codes, one after the other, without the zeros between them; none is empty.
class NALUnitWalker {
public:
    explicit NALUnitWalker(std::span<const uint8_t> bytes)
        : bytes_(bytes), start_(FastFindStartCodePrefix(bytes)) {}
    std::optional<std::span<const uint8_t>> Next();

private:
    std::span<const uint8_t> bytes_;
    size_t start_;
};

/// Takes out the 03 that keeps 00 00 01 from appearing inside a unit; answers how much fitted into the
/// destination.
size_t RemoveEmulationPrevention(std::span<const uint8_t> bytes, std::span<uint8_t> destination);
/// Appends the bytes with every 03 that they need.
void AppendWithEmulationPrevention(std::span<const uint8_t> bytes, std::vector<uint8_t>& destination);
