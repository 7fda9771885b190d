// Characters that nobody sees. Names and titles come from strangers.
#pragma once

/// Terminals obey some of them. Others turn the direction of a text, and can make "film.exe" of "exe.mlif".
constexpr bool IsControlCharacter(char16_t unit) {
    return unit < 0x20 || (unit >= 0x7F && unit < 0xA0) || (unit >= 0x202A && unit <= 0x202E) ||
           (unit >= 0x2066 && unit <= 0x2069);
}
