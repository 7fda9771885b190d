// What a subtitle file's name or header tells of its language and purpose. Codes are three letters in the low
// 24 bits; 0 none.
#pragma once

#include "core/text/TCFString.h"

#include <cstdint>
#include <string_view>

struct SubtitleFileMarks {
    uint32_t language = 0;
    uint8_t kind = 0;     // SubtitleKind
    TCFString name = {};  // what isn't understood, and what says more than the language: "zh-Hans", "Signs"
};
/// From what a file's name says behind its film's: ".en.forced", "_eng", " [French]", ".pt-BR". Of the groups
/// between dots the last one with a language decides, and in a group the first.
SubtitleFileMarks ReadSubtitleFileMarks(const TCFString& marks);
/// Also understands what people write instead ("jp", "cz").
uint32_t LanguageFromTwoLetterCode(std::string_view code);
/// Two or three letters.
uint32_t LanguageFromCode(std::string_view code);
