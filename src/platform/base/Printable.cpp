/*
 * Walks the text one UTF-8 character at a time and copies its bytes unchanged, but puts one U+FFFD
 * for a malformed sequence or a control character; empty text stays empty.
 */
#include "platform/base/Printable.h"

#include <unicode/utf8.h>

#include <cstdint>

namespace platform {

std::string MakePrintable(std::string_view text) {
    std::string result;
    const auto length = int32_t(text.size());
    for (int32_t at = 0; at < length;) {
        const int32_t start = at;
        UChar32 character;
        U8_NEXT(text.data(), at, length, character);
        if (character < 0 || IsControlCharacter(char32_t(character)))
            result += "\uFFFD";
        else
            result += text.substr(size_t(start), size_t(at - start));
    }
    return result;
}

}  // namespace platform
