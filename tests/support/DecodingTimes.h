// Some multiplexers write no decoding times.
#pragma once

#include "core/BitStream.h"
#include "support/Tools.h"

#include <algorithm>

/// Takes them from the pictures of a transport stream.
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
