// The program's one table of languages: codes of two and three letters, numbers of movie files, names.
//
// A code holds its letters in the low bytes, the last one lowest, and blanks above them: 0x20656E67 is "eng",
// 0x2020656E "en". Look-ups take letters of either case and whatever stands above them; 0 means no language.
#pragma once

#include "core/text/TCFString.h"

#include <cstdint>

uint32_t ISO639ThreeToTwoLetter(uint32_t code);
uint32_t ISO639TwoToThreeLetter(uint32_t code);
// The table's own code for one that may be an alternative: "ger" gives "deu", "iw" gives "he".
uint32_t ISO639CanonicalThreeLetter(uint32_t code);
uint32_t ISO639CanonicalTwoLetter(uint32_t code);

/// Movie files number some languages after the Macintosh's list and pack the letters of the others, five bits
/// each. Packed asks for the second form in any case.
constexpr uint16_t kQuickTimeLanguageUnspecified = 32767;
uint16_t ISO639ToQuickTimeLanguage(uint32_t threeLetterCode, bool packed = false);
uint32_t QuickTimeLanguageToISO639(uint16_t language);

/// The form in which codes of streams are compared: two letters and a blank in the low 24 bits ("de " for
/// "de", "GER" and "deu"), or three letters where a language has no two.
uint32_t NormalizeLanguageCode(uint32_t code);

/// The language's name in the person's own language, from any form of code.
TCFString CopyLanguageDisplayName(uint32_t code);
/// From the language's name in English, in itself or in the person's own language, with or without accents: a
/// code of three letters; 0 for none.
uint32_t LanguageFromName(const TCFString& name);
