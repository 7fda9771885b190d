/*
 * Turns the text bytes of service information into UTF-8 by three routes. DVBTextDecoder sends
 * ISDB text through AVARIBTextDecoder and leaves the rest to DecodeDVB, which picks a character
 * table, takes out control codes and converts with iconv, or hands the bytes to ISO6937ToUTF8.
 * ATSCTextToCFString first expands compressed bytes with a tree table and then widens them as the
 * mode says. Nothing is kept between calls, and results are bounded by kMaxText.
 */
#include "Lib/AV/ts/SIText.h"

#include "Lib/AV/ts/ATSCTextTrees.h"
#include "Lib/AV/ts/AVARIBTextDecoder.h"
#include "core/BitStream.h"
#include "core/ByteReader.h"

#include <iconv.h>

#include <algorithm>
#include <vector>

namespace av {

namespace {

constexpr size_t kMaxText = 4096;  // bytes of a decoded text, with a NUL that callers once needed

/// Empty when the set is unknown, the text is broken or the result is too long.
std::string ConvertToUTF8(const char* characterSet, std::span<const uint8_t> text) {
    const iconv_t converter = iconv_open("UTF-8", characterSet);
    if (converter == iconv_t(-1)) return {};
    // The buffer has a fixed size, so a text that needs more makes iconv fail and comes out empty
    // instead of cut.
    std::string utf8(kMaxText, '\0');
    // iconv wants a pointer to mutable characters although it only reads its input, hence the
    // const_cast.
    char* in = reinterpret_cast<char*>(const_cast<uint8_t*>(text.data()));
    size_t inLeft = text.size();
    char* out = utf8.data();
    size_t outLeft = utf8.size();
    const bool converted = iconv(converter, &in, &inLeft, &out, &outLeft) != size_t(-1);
    iconv_close(converter);
    // outLeft counts the bytes that iconv left unused, so the difference is the length that was
    // written.
    utf8.resize(converted ? utf8.size() - outLeft : 0);
    return utf8;
}

/// Appends a character of the basic plane; false when it wouldn't fit.
bool AppendUTF8(std::string& out, uint32_t c) {
    const size_t size = c < 0x80 ? 1 : c < 0x800 ? 2 : 3;
    // Checked before the first byte is added, so a character is never cut in the middle.
    if (out.size() + size > kMaxText - 1) return false;
    if (size == 1) {
        out += char(c);
    } else {
        // U+20AC takes three bytes: 0xE0 | 2 gives 0xE2, the middle six bits give 0x82 and the low
        // six give 0xAC.
        if (size == 3) out += char(0xE0 | c >> 12);
        out += char(size == 2 ? 0xC0 | c >> 6 : 0x80 | (c >> 6 & 0x3F));
        out += char(0x80 | (c & 0x3F));
    }
    return true;
}

// EN 300 468 Annex A.

enum class Form { kSingleByte, kSixteenBit, kAsItIs };
// The name goes to iconv_open; the form tells TakeOutControls how wide a control code is.
struct CharacterTable {
    const char* name;
    Form form;
};

// Selector 0x05 gives kParts[4], ISO-8859-9. Selectors without an entry, 0x10 among them, fall to
// ISO-8859-1, and for 0x10 DecodeDVB then puts in another name.
CharacterTable TableForSelector(uint8_t selector) {
    static constexpr const char* kParts[] = {"ISO-8859-5",  "ISO-8859-6",  "ISO-8859-7",  "ISO-8859-8",
                                             "ISO-8859-9",  "ISO-8859-10", "ISO-8859-11", "ISO-8859-12",
                                             "ISO-8859-13", "ISO-8859-14", "ISO-8859-15"};
    if (selector >= 0x01 && selector <= 0x0B) return {kParts[selector - 1], Form::kSingleByte};
    switch (selector) {
        case 0x11:
            return {"UCS-2BE", Form::kSixteenBit};
        case 0x12:
            return {"BIG5-HKSCS", Form::kSixteenBit};
        case 0x13:
            return {"EUC-CN", Form::kAsItIs};
        case 0x14:
            return {"UTF-16BE", Form::kSixteenBit};
        case 0x15:
            return {"UTF-8", Form::kAsItIs};
    }
    return {"ISO-8859-1", Form::kSingleByte};
}

/// Emphasis and other control codes go, the code for a new line becomes one.
std::vector<uint8_t> TakeOutControls(std::span<const uint8_t> text, Form form) {
    std::vector<uint8_t> kept;
    kept.reserve(text.size());
    if (form == Form::kSingleByte) {
        for (const uint8_t c : text) {
            if (c == 0x8A)
                kept.push_back('\n');
            else if (c < 0x80 || c > 0x9F)
                kept.push_back(c);
        }
    } else if (form == Form::kSixteenBit) {
        // Two bytes are needed for a unit, so an odd byte at the end is dropped.
        for (ByteReader in(text); in.GetLeft() >= 2;) {
            uint16_t unit = in.BE16();
            if (unit >= 0xE080 && unit <= 0xE09F && unit != 0xE08A) continue;
            if (unit == 0xE08A) unit = '\n';
            kept.push_back(uint8_t(unit >> 8));
            kept.push_back(uint8_t(unit));
        }
    } else {
        // In these encodings bytes from 0x80 to 0x9F can be parts of longer characters, so
        // removing single bytes would break the text.
        kept.assign(text.begin(), text.end());
    }
    return kept;
}

std::string DecodeDVB(std::span<const uint8_t> text, uint32_t languageHint) {
    constexpr uint32_t kCzech = 0x637320, kSlovak = 0x736B20, kHungarian = 0x687520;
    CharacterTable table = {"ISO-8859-1", Form::kSingleByte};
    char numberedPart[] = "ISO-8859-1";
    if (text.empty()) return {};
    // A first byte of 0x20 or more is already text, so only here may the language hint choose the
    // table. Below that it is a selector and must not be decoded.
    if (text[0] >= 0x20) {
        if (languageHint == kCzech || languageHint == kSlovak) return ISO6937ToUTF8(text);
        if (languageHint == kHungarian) table.name = "ISO-8859-2";
    } else {
        const uint8_t selector = text[0];
        text = text.subspan(1);
        table = TableForSelector(selector);
        if (selector == 0x10) {
            ByteReader in(text);
            const uint16_t part = in.BE16();
            // Index 9 is the last digit of the name, so part 5 makes "ISO-8859-5"; a part outside
            // 1 to 9 leaves the 1. The array has to outlive the conversion because table.name
            // points into it.
            if (part >= 1 && part <= 9) numberedPart[9] = char('0' + part);
            table.name = numberedPart;
            text = in.Rest();
        }
    }
    return ConvertToUTF8(table.name, TakeOutControls(text, table.form));
}

// ISO/IEC 6937: letters with a diacritic before them.

struct Diacritic {
    // Both strings run in parallel: the letter at index i becomes the composed character at index
    // i, so they must keep equal lengths and order.
    const char* letters;
    const char16_t* composed;
    char16_t alone;  // before a blank; 0 none
};
constexpr Diacritic kDiacritics[16] = {
    {"", u"", 0},
    {"AEIOUaeiou", u"ÀÈÌÒÙàèìòù", 0},
    {"ACEILNORSUYZacegilnorsuyz", u"ÁĆÉÍĹŃÓŔŚÚÝŹáćéǵíĺńóŕśúýź", 0xB4},
    {"ACEGHIJOSUWYaceghijosuwy", u"ÂĈÊĜĤÎĴÔŜÛŴŶâĉêĝĥîĵôŝûŵŷ", 0},
    {"AINOUainou", u"ÃĨÑÕŨãĩñõũ", 0},
    {"AEIOUaeiou", u"ĀĒĪŌŪāēīōū", 0},
    {"AGUagu", u"ĂĞŬăğŭ", 0x2D8},
    {"CEGIZcegz", u"ĊĖĠİŻċėġż", 0},
    {"AEIOUYaeiouy", u"ÄËÏÖÜŸäëïöüÿ", 0xA8},
    {"", u"", 0},
    {"AUau", u"ÅŮåů", 0x2DA},
    {"CGKLNRSTcklnrst", u"ÇĢĶĻŅŖŞŢçķļņŗşţ", 0xB8},
    {"", u"", 0},
    {"OUou", u"ŐŰőű", 0},
    {"AEIUaeiu", u"ĄĘĮŲąęįų", 0x2DB},
    {"CDELNRSTZcdelnrstz", u"ČĎĚĽŇŘŠŤŽčďěľňřšťž", 0x2C7},
};

// For 0xC2 and 'e' the low nibble selects row 2, where 'e' is at index 14 and gives é. The answer
// is 0 when the row doesn't know the letter.
char16_t Compose(uint8_t diacritic, uint8_t letter) {
    const Diacritic& row = kDiacritics[diacritic & 15];
    if (letter == ' ') return row.alone;
    for (size_t i = 0; row.letters[i]; ++i)
        if (row.letters[i] == char(letter)) return row.composed[i];
    return 0;
}

// Bytes without a row stand for themselves. The search is binary, so new rows must keep the order
// of their bytes.
char16_t MapISO6937(uint8_t c) {
    struct Row {
        uint8_t byte;
        char16_t character;
    };
    static constexpr Row kRows[] = {
        {0xA8, 0xA4},   {0xA9, 0x2018}, {0xAA, 0x201C}, {0xAC, 0x2190}, {0xAD, 0x2191}, {0xAE, 0x2192},
        {0xAF, 0x2193}, {0xB4, 0xD7},   {0xB8, 0xF7},   {0xB9, 0x2019}, {0xBA, 0x201D}, {0xD0, 0x2015},
        {0xD1, 0xB9},   {0xD2, 0x2117}, {0xD3, 0xA9},   {0xD4, 0xAE},   {0xD5, 0x266A}, {0xD6, 0xAC},
        {0xD7, 0xA6},   {0xDC, 0x215B}, {0xDF, 0x215E}, {0xE0, 0x2126}, {0xE1, 0xC6},   {0xE2, 0x110},
        {0xE3, 0xAA},   {0xE4, 0x126},  {0xE6, 0x132},  {0xE7, 0x13F},  {0xE8, 0x141},  {0xE9, 0xD8},
        {0xEA, 0x152},  {0xEB, 0xBA},   {0xEC, 0xDE},   {0xED, 0x166},  {0xEE, 0x14A},  {0xEF, 0x149},
        {0xF0, 0x138},  {0xF1, 0xE6},   {0xF2, 0x111},  {0xF3, 0xF0},   {0xF4, 0x127},  {0xF5, 0x131},
        {0xF6, 0x133},  {0xF7, 0x140},  {0xF8, 0x142},  {0xF9, 0xF8},   {0xFA, 0x153},  {0xFB, 0xDF},
        {0xFC, 0xFE},   {0xFD, 0x167},  {0xFE, 0x14B},  {0xFF, 0xAD}};
    const auto* row = std::lower_bound(std::begin(kRows), std::end(kRows), c,
                                       [](const Row& row, uint8_t byte) { return row.byte < byte; });
    return row != std::end(kRows) && row->byte == c ? row->character : c;
}

// A/65 Annex C.

/// The next character of the tree that belongs to the prior one; -1 when the bits run out or the tree is
/// left.
int DecodeCharacter(std::span<const uint8_t> table, int prior, CBitStream& reader) {
    // The table starts with big-endian offsets of two bytes, one for each prior character, and
    // each leads to that character's tree.
    const size_t tree = ByteReader(table).At(size_t(prior) * 2).BE16();
    uint8_t node = 0;
    while (reader.BitsLeft() > 0) {
        // A node is a pair of bytes, one for each value of the bit: node 3 with bit 1 reads the
        // byte at tree + 7.
        const size_t place = tree + node * 2u + reader.GetBit();
        if (place >= table.size()) return -1;
        node = table[place];
        // The high bit marks a leaf with a character of seven bits; otherwise the byte is the
        // number of the next node.
        if (node & 0x80) return node & 0x7F;
    }
    return -1;
}

std::vector<uint8_t> Decompress(std::span<const uint8_t> bytes, std::span<const uint8_t> table) {
    constexpr int kEscape = 27;
    std::vector<uint8_t> text;
    CBitStream reader(bytes);
    int prior = 0;
    while (text.size() < kMaxText) {
        // There are trees for priors below 0x80 only, so after a higher character the next one is
        // read as eight plain bits, as after an escape.
        int character = prior < 0x80 ? DecodeCharacter(table, prior, reader) : kEscape;
        if (character == kEscape) character = reader.BitsLeft() >= 8 ? int(reader.GetByte()) : -1;
        // Zero ends the text and -1 means that the bits ran out; what was decoded before is kept.
        if (character <= 0) break;
        text.push_back(uint8_t(character));
        prior = character;
    }
    return text;
}

}  // namespace

int DVBTextDecoder(std::span<const uint8_t> text, int mode, uint32_t languageHint, std::string& utf8) {
    // The size counts the length byte and is answered even when nothing could be decoded, so the
    // caller can step over the field.
    const int fieldSize = int(text.size()) + 1;
    if (mode == 1 || mode == 2) {
        const std::u16string units = AVARIBTextDecoder(text, mode == 1 ? kARIBJapanese : kARIBLatin).text;
        // The units lie in memory in the byte order of the host, which is taken to be
        // little-endian here. An empty result leaves utf8 as it was.
        if (!units.empty())
            utf8 =
                ConvertToUTF8("UTF-16LE", {reinterpret_cast<const uint8_t*>(units.data()), units.size() * 2});
    } else if (text.size() != 1 || text[0] >= 0x20) {
        utf8 = DecodeDVB(text, languageHint);
    }
    return fieldSize;
}

std::string ISO6937ToUTF8(std::span<const uint8_t> text) {
    std::string utf8;
    for (size_t i = 0; i < text.size() && text[i] != 0; ++i) {
        char16_t character = 0;
        // The diacritic comes before its letter: 0xC8 and 'u' become ü, and the extra step at the
        // end of the loop passes the letter. Without a composed form the first byte is mapped
        // alone and the letter gets its own turn.
        const bool isDiacritic = text[i] >= 0xC0 && text[i] <= 0xCF;
        if (isDiacritic && i + 1 < text.size()) character = Compose(text[i], text[i + 1]);
        const bool composed = character != 0;
        if (!AppendUTF8(utf8, composed ? character : MapISO6937(text[i]))) break;
        i += composed;
    }
    return utf8;
}

TCFString ATSCTextToCFString(std::span<const uint8_t> bytes, int compressionType, int mode) {
    std::vector<uint8_t> expanded;
    if (compressionType == 1 || compressionType == 2) {
        expanded = Decompress(bytes, compressionType == 1 ? std::span<const uint8_t>(kTitleTree)
                                                          : std::span<const uint8_t>(kDescriptionTree));
        // From here the span points into expanded, which therefore is declared outside the branch.
        bytes = expanded;
    } else if (compressionType != 0) {
        return {};
    }

    if (mode == 0xFF) mode = 0;
    std::string utf8;
    if (mode >= 0 && mode <= 0x3D) {
        // The mode is the high byte of the character: mode 0x04 with byte 0x10 gives U+0410.
        for (const uint8_t c : bytes)
            if (!AppendUTF8(utf8, uint32_t(mode) << 8 | c)) break;
    } else if (mode == 0x3F) {
        for (size_t i = 0; i + 2 <= bytes.size(); i += 2)
            if (!AppendUTF8(utf8, bytes[i] | bytes[i + 1])) break;
    } else if (mode == 0x42) {
        utf8.assign(bytes.begin(), bytes.begin() + ptrdiff_t(std::min(bytes.size(), kMaxText - 1)));
    }
    return TCFString(utf8);
}

}  // namespace av
