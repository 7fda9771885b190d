// What a subtitle file's name or header tells of its language and purpose. Codes are three letters in the low
// 24 bits; 0 none.
#pragma once

#include "core/files/TFSSpec.h"

#include <cstdint>
#include <string_view>

/// "movie.en.srt", "movie_eng.srt", "movie [fr].srt", "movie.fr-CA.srt".
uint32_t LanguageFromFileName(const TFSSpec& file);
/// What "movie.en.forced.srt" says behind the movie's name, a SubtitleKind; 0 for ordinary ones.
uint8_t SubtitleKindFromFileName(const TFSSpec& file, const TFSSpec& movie);
/// Also understands what people write instead ("jp", "cz").
uint32_t LanguageFromTwoLetterCode(std::string_view code);
/// Two or three letters.
uint32_t LanguageFromCode(std::string_view code);
