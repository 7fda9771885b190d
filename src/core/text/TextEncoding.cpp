// Bytes of every text encoding that files come in, made into texts.
#include "core/text/TextEncoding.h"

#include <unicode/ucnv.h>
#include <unicode/ucnv_err.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <cstring>

namespace {

struct EncodingName {
    uint32_t encoding;
    const char* converter;
};

// Where files commonly use more characters than the encoding they name, the converter is that of the larger
// set.
constexpr EncodingName kEncodings[] = {
    {0x0000, "macintosh"},
    {0x0005, "ISO-8859-8"},  // Mac Hebrew has its letters at the same places
    {0x0006, "x-mac-greek"},
    {0x0007, "x-mac-cyrillic"},
    {0x001D, "x-mac-centraleurroman"},
    {0x0023, "x-mac-turkish"},
    {0x0201, "ISO-8859-1"},
    {0x0202, "ISO-8859-2"},
    {0x0205, "ISO-8859-5"},
    {0x0206, "ISO-8859-6"},
    {0x0207, "ISO-8859-7"},
    {0x0208, "ISO-8859-8"},
    {0x0209, "ISO-8859-9"},
    {0x0413, "IBM855"},
    {0x041B, "IBM866"},
    {0x041D, "windows-874"},
    {0x0500, "windows-1252"},
    {0x0501, "windows-1250"},
    {0x0502, "windows-1251"},
    {0x0503, "windows-1253"},
    {0x0504, "windows-1254"},
    {0x0505, "windows-1255"},
    {0x0506, "windows-1256"},
    {0x0600, "US-ASCII"},
    {0x0632, "GB18030"},
    {0x0820, "ISO-2022-JP"},
    {0x0830, "ISO-2022-CN"},
    {0x0840, "ISO-2022-KR"},
    {0x0920, "EUC-JP"},
    {0x0930, "GB18030"},
    {0x0931, "euc-tw"},
    {0x0940, "windows-949"},
    {0x0A01, "windows-31j"},
    {0x0A02, "KOI8-R"},
    {0x0A03, "windows-950"},
    {0x0A05, "HZ"},
    {0x10000100, "UTF-16BE"},
    {0x14000100, "UTF-16LE"},
    {0x18000100, "UTF-32BE"},
    {0x1C000100, "UTF-32LE"},
};
// FromBytes looks up rows with lower_bound, which needs them in ascending order, so a new row put
// in the wrong place stops the build.
static_assert(std::is_sorted(std::begin(kEncodings), std::end(kEncodings),
                             [](const auto& a, const auto& b) { return a.encoding < b.encoding; }));

// The leading ASCII is copied byte by byte and only the rest goes through ICU. UTF-8 never has
// fewer bytes than the UTF-16 has units, so length units are enough: "abcé" has 5 bytes, 3 of them
// plain, and the result shrinks to 4 units. An invalid sequence empties the whole text.
std::u16string DecodeUTF8(const char* bytes, int32_t length) {
    std::u16string units(size_t(length), u'\0');
    const char* firstHigh =
        std::find_if(bytes, bytes + length, [](char byte) { return uint8_t(byte) >= 0x80; });
    const int32_t plain = int32_t(firstHigh - bytes);
    std::copy(bytes, firstHigh, units.begin());
    if (plain < length) {
        int32_t rest = 0;
        UErrorCode error = U_ZERO_ERROR;
        u_strFromUTF8(units.data() + plain, length - plain, &rest, firstHigh, length - plain, &error);
        units.resize(U_SUCCESS(error) ? size_t(plain + rest) : 0);
    }
    return units;
}

std::u16string DecodeNativeUTF16(const char* bytes, int32_t length, bool externalRepresentation) {
    // Half a unit at the end counts as damage and gives the empty text.
    if (length % 2) return {};
    std::u16string units(size_t(length / 2), u'\0');
    std::memcpy(units.data(), bytes, size_t(length));
    // After the swap the mark itself reads 0xFEFF, and FromBytes then takes it off.
    if (externalRepresentation && units.starts_with(u'\xFFFE')) {  // the mark of the other byte order
        for (char16_t& unit : units) unit = char16_t(unit >> 8 | unit << 8);
    }
    return units;
}

// ICU calls do nothing once error holds a failure, so an unknown name passes through to the end
// and gives the empty text. The STOP callback makes an invalid byte an error instead of a
// substitute character.
std::u16string DecodeWith(const char* converterName, const char* bytes, int32_t length) {
    UErrorCode error = U_ZERO_ERROR;
    UConverter* converter = ucnv_open(converterName, &error);
    ucnv_setToUCallBack(converter, UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
    std::u16string units(size_t(length) * 2 + 16, u'\0');  // a byte may stand for a letter and its mark
    const int32_t count =
        ucnv_toUChars(converter, units.data(), int32_t(units.size()), bytes, length, &error);
    ucnv_close(converter);
    units.resize(U_SUCCESS(error) ? size_t(count) : 0);
    return units;
}

}  // namespace

TCFString TCFString::FromBytes(const void* data, size_t length, uint32_t encoding,
                               bool externalRepresentation) {
    // Keeps the sizes within int32_t, which ICU takes: DecodeWith asks for twice the length and 16
    // more, at most 1073741838 units here.
    constexpr size_t kMaxTextLength = INT32_MAX / 4;
    if (!data || length == 0 || length > kMaxTextLength) return kEmpty;
    const char* bytes = static_cast<const char*>(data);
    std::u16string units;
    if (encoding == kUTF8) {
        units = DecodeUTF8(bytes, int32_t(length));
    } else if (encoding == kUTF16) {
        units = DecodeNativeUTF16(bytes, int32_t(length), externalRepresentation);
    } else {
        const auto row = std::lower_bound(std::begin(kEncodings), std::end(kEncodings), encoding,
                                          [](const EncodingName& a, uint32_t b) { return a.encoding < b; });
        // lower_bound gives the first row that isn't smaller, which may belong to another number.
        if (row == std::end(kEncodings) || row->encoding != encoding) return kEmpty;
        units = DecodeWith(row->converter, bytes, int32_t(length));
    }
    // The mark is looked for after decoding, so one test serves UTF-8, UTF-16 and the table's
    // encodings alike. Without the flag it stays in the text as a character.
    if (externalRepresentation && units.starts_with(u'\xFEFF')) units.erase(0, 1);
    return TCFString(std::move(units));
}

TCFString DecodeCharset(std::string_view bytes, const std::string& name) {
    // The limit is that of FromBytes, as the bytes go to the same DecodeWith.
    if (name.empty() || bytes.size() > INT32_MAX / 4) return {};
    return TCFString(DecodeWith(name.c_str(), bytes.data(), int32_t(bytes.size())));
}

// A damaged sequence takes at least one byte and becomes one unit, so the buffer of one unit for
// each byte is enough: the bytes 61 FF 62 give "a", U+FFFD and "b".
TCFString TCFString::FromDamagedUTF8(std::string_view bytes) {
    std::u16string units(bytes.size(), u'\0');
    int32_t length = 0;
    UErrorCode error = U_ZERO_ERROR;
    u_strFromUTF8WithSub(units.data(), int32_t(units.size()), &length, bytes.data(), int32_t(bytes.size()),
                         0xFFFD, nullptr, &error);
    units.resize(U_SUCCESS(error) ? size_t(length) : 0);
    return TCFString(std::move(units));
}
