// For formats that send the lowest bit of each byte first.
#pragma once

#include <cstdint>

constexpr uint8_t ReverseBits(uint8_t byte) {
    unsigned bits = (byte & 0x0Fu) << 4 | byte >> 4;
    bits = (bits & 0x33) << 2 | (bits >> 2 & 0x33);
    return uint8_t((bits & 0x55) << 1 | (bits >> 1 & 0x55));
}
