// Frames that a container packed: by zlib, or by leaving out bytes that all of them begin with.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

/// The unpacked bytes of a zlib stream; none when it is damaged, ends too early or unpacks to more than 16
/// MiB.
std::optional<std::vector<uint8_t>> Inflate(std::span<const uint8_t> packed);

/// Undoes what the 'MCmp' atom of a sample description says: one byte for the method (0 zlib, 3 left-out
/// bytes), then its settings. None for damaged bytes and unknown methods.
std::optional<std::vector<uint8_t>> UnpackFrame(std::span<const uint8_t> packing,
                                                std::span<const uint8_t> frame);
