// Some multiplexers write no decoding times, and then make a program stream's clock of those of showing.
#pragma once

#include "core/BitStream.h"
#include "media/mpeg/PESHeaders.h"
#include "support/Tools.h"

#include <algorithm>
#include <utility>

/// Takes them from the pictures.
inline void ForgetDecodingTimes(const std::string& path) {
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    for (size_t at = 0; at + 19 <= bytes.size(); ++at) {
        if (GetBE32(&bytes[at]) != 0x1E0 || (bytes[at + 7] & 0xC0) != 0xC0) continue;
        bytes[at + 7] &= 0xBF;
        bytes[at + 9] &= 0x2F;
        std::fill_n(&bytes[at + 14], 5, uint8_t(0xFF));
    }
    WriteWholeFile(path, bytes);
}

/// Gives each pack of a program stream the latest timestamp of the pictures.
inline void ForgetClock(const std::string& path) {
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    int64_t time = 0;
    std::vector<uint8_t*> packs;
    for (size_t at = 0; at + 19 <= bytes.size(); ++at) {
        if (GetBE32(&bytes[at]) == 0x1BA) packs.push_back(&bytes[at]);
        if (GetBE32(&bytes[at]) != 0x1E0) continue;
        if (bytes[at + 7] & 0x80) time = ParsePESHeaderBytes(std::span(bytes).subspan(at)).pts;
        for (uint8_t* const pack : std::exchange(packs, {})) {
            pack[4] = uint8_t(0x44 | (time >> 27 & 0x38) | (time >> 28 & 3));
            pack[5] = uint8_t(time >> 20);
            pack[6] = uint8_t((time >> 12 & 0xF8) | 4 | (time >> 13 & 3));
            pack[7] = uint8_t(time >> 5);
            pack[8] = uint8_t((time << 3 & 0xF8) | 4);
        }
    }
    WriteWholeFile(path, bytes);
}
