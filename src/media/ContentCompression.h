// Frames that a container packed: by zlib, or by leaving out bytes that all of them begin with.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

enum CompressionMethod : uint8_t { kCompressionZlib = 0, kCompressionHeaderStripping = 3 };

/// For headers and for what is read while a file is opened.
constexpr size_t kMaxUnpackedHeaderSize = 16 << 20;

/// The unpacked bytes of a zlib stream; none when it is damaged, ends too early or unpacks to more than the
/// limit.
std::optional<std::vector<uint8_t>> Inflate(std::span<const uint8_t> packed, size_t maxSize);

/// Undoes what the 'MCmp' atom of a sample description says: one byte for the method, then
/// its settings. None for damaged bytes and unknown methods.
std::optional<std::vector<uint8_t>> UnpackFrame(std::span<const uint8_t> packing,
                                                std::span<const uint8_t> frame, size_t maxSize);
