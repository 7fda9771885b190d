// What was never written, as in an unfinished download, reads as zeros.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <span>

/// There are bytes, and each is 0.
inline bool IsAllZero(std::span<const uint8_t> bytes) {
    return !bytes.empty() && std::ranges::none_of(bytes, std::identity());
}
