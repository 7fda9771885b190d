// Scenarist closed captions: time codes, and the byte pairs that a television set got at them.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

struct SCCCaption {
    int64_t time;      // 90 kHz
    int64_t duration;  // until the next one
    std::vector<uint8_t> bytes;
};

/// Of what LoadTextLines gives. From time 0 on; empty when the file is none.
std::vector<SCCCaption> ReadSCCFile(std::string_view text);
