// Four-character codes.
#pragma once

#include <cstdint>

using OSType = uint32_t;

/// First character highest: FourCC("avc1").
constexpr OSType FourCC(const char (&text)[5]) {
    return OSType(uint8_t(text[0])) << 24 | OSType(uint8_t(text[1])) << 16 | OSType(uint8_t(text[2])) << 8 |
           OSType(uint8_t(text[3]));
}
