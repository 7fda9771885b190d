// Names and titles come from strangers: what a terminal or a row of the list may show of them.
#pragma once

#include <string>
#include <string_view>

namespace platform {

/// Terminals obey some of them. Others turn the direction of a text, and can make "film.exe" of "exe.mlif".
constexpr bool IsControlCharacter(char32_t character) {
    return character < 0x20 || (character >= 0x7F && character < 0xA0) ||
           (character >= 0x202A && character <= 0x202E) || (character >= 0x2066 && character <= 0x2069);
}

/// Control characters, and bytes that are no UTF-8, show as U+FFFD.
std::string MakePrintable(std::string_view text);

}  // namespace platform
