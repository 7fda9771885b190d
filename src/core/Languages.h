// The program's one table of languages: codes of two and three letters, numbers of movie files, names.
#pragma once

#include "core/TCFString.h"

#include <cstdint>

/// Three lower-case letters in the low 24 bits; 0 for none.
uint32_t ISO639TwoToThreeLetter(uint32_t twoLetterCode);
uint32_t NormalizeLanguageCode(uint32_t code);
