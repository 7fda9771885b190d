// The two-byte character sets of ARIB STD-B24. Codes have bit 7 of both bytes cleared; 0 is no character.
#pragma once

#include <cstdint>

namespace av {

/// JIS X 0213, plane 1 or 2, as far as a code is one UTF-16 unit.
char16_t LookUpJISCharacter(int plane, uint16_t code);
/// The additional kanji and symbols of rows 85 to 94.
char32_t LookUpARIBSymbol(uint16_t code);

}  // namespace av
