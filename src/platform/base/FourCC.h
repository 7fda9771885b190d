// Four-character codes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

using OSType = uint32_t;

/// Of a text that is only known at run time; the last character is lowest.
constexpr OSType FourCCOfText(std::string_view text) {
    OSType code = 0;
    for (char character : text) code = code << 8 | uint8_t(character);
    return code;
}

/// First character highest: FourCC("avc1").
constexpr OSType FourCC(const char (&text)[5]) {
    return FourCCOfText({text, 4});
}

/// The code's four characters, whatever they are.
inline std::string GetFourCCText(OSType code) {
    return {char(code >> 24), char(code >> 16), char(code >> 8), char(code)};
}
