/*
 * Turns 8-unit coded bytes into UTF-16 text with runs of color. The Decoder keeps four slots of
 * character sets and picks one for each graphic byte by its top bit or a pending single shift,
 * while control bytes change the slots, the shifts and the color. MapCharacter turns a set and a
 * code into a character, and Append adds it to the text and its run. GuessARIBCodeType runs the
 * same decoder just to count the bytes of each half.
 */
#include "Lib/AV/ts/AVARIBTextDecoder.h"

#include "Lib/AV/ts/ARIBCharacters.h"
#include "core/ByteReader.h"

#include <array>
#include <optional>
#include <utility>

namespace av {
namespace {

/// By their final bytes; the dynamically redefinable sets lie behind kDynamic.
enum CodeSet : int {
    kHiragana = 0x30,
    kKatakana = 0x31,
    kProportionalAlphanumeric = 0x36,
    kProportionalHiragana = 0x37,
    kProportionalKatakana = 0x38,
    kJISPlane1 = 0x39,
    kJISPlane2 = 0x3A,
    kAdditionalSymbols = 0x3B,
    kKanji = 0x42,
    kJISKatakana = 0x49,
    kAlphanumeric = 0x4A,
    kLatinExtension = 0x4B,
    kSpecialCharacters = 0x4C,
    kDynamic = 0x100,
    kDynamic0 = kDynamic + 0x40,
    kDynamic1 = kDynamic + 0x41,
    kDynamic15 = kDynamic + 0x4F,
};

// Indexed by ARIBCodeType, so the order must follow that enumeration. Each row fills slots 0 to 3;
// decoding begins with slot 0 on the left and slot 2 on the right.
constexpr std::array<CodeSet, 4> kInitialSets[] = {
    {kKanji, kAlphanumeric, kHiragana, kKatakana},
    {kAlphanumeric, kAlphanumeric, kLatinExtension, kSpecialCharacters},
    {kDynamic1, kDynamic1, kKanji, kKanji},
};

bool IsGraphic(uint8_t byte) {
    return (byte & 0x7F) >= 0x21 && (byte & 0x7F) <= 0x7E;
}

// This decides how many bytes a character takes, so a set missing here would put the rest of the
// text out of step.
bool HasTwoBytes(CodeSet set) {
    return set == kKanji || (set >= kJISPlane1 && set <= kAdditionalSymbols) || set == kDynamic0;
}

// An index past the end gives 0, which Append drops. Callers rely on this for codes below their
// table too, as the unsigned subtraction wraps.
char32_t LookUp(std::u16string_view characters, unsigned index) {
    return index < characters.size() ? characters[index] : 0;
}

/// The upper half of ISO/IEC 8859-15.
char32_t MapLatinExtension(unsigned code) {
    // The position found here picks the replacement: 0x24 is at 0 and becomes the euro sign. Other
    // codes just move up, 0x41 to U+00C1.
    const size_t changed = std::string_view("\x24\x26\x28\x34\x38\x3C\x3D\x3E").find(char(code));
    return changed == std::string_view::npos ? code + 0x80 : LookUp(u"€ŠšŽžŒœŸ", unsigned(changed));
}

char32_t MapCharacter(CodeSet set, unsigned code) {
    constexpr unsigned kFirstSymbolCode = 0x7A00;
    switch (set) {
        case kKanji:
            return code >= kFirstSymbolCode ? LookUpARIBSymbol(uint16_t(code))
                                            : LookUpJISCharacter(1, uint16_t(code));
        case kJISPlane1:
        case kJISPlane2:
            return LookUpJISCharacter(set == kJISPlane1 ? 1 : 2, uint16_t(code));
        case kAdditionalSymbols:
            return LookUpARIBSymbol(uint16_t(code));
        case kAlphanumeric:
        case kProportionalAlphanumeric:
            return code == '\\' ? U'¥' : code;
        case kLatinExtension:
            return MapLatinExtension(code);
        case kSpecialCharacters:
            return code == 0x21   ? U'♪'
                   : code >= 0x40 ? LookUp(u"…█‘’“”•™⅛⅜⅝⅞", code - 0x40)
                                  : LookUp(u"¤¦¨´¸¼½¾", code - 0x30);
        case kHiragana:
        case kProportionalHiragana:
            // The kana blocks keep the order of the set, so an offset is enough: 0x21 becomes
            // U+3041 here and U+30A1 for katakana. Only the last few codes need a table.
            return code < 0x74 ? 0x3020 + code : LookUp(u"   ゝゞー。「」、・", code - 0x74);
        case kKatakana:
        case kProportionalKatakana:
            return code < 0x77 ? 0x3080 + code : LookUp(u"ヽヾー。「」、・", code - 0x77);
        case kJISKatakana:
            return code <= 0x5F ? 0xFF40 + code : 0;
        default:
            // One-byte redefinable sets pass their code on as it is, so 0x41 becomes A. The
            // two-byte kDynamic0 and unknown sets give 0 and leave no text.
            return set >= kDynamic1 && set <= kDynamic15 ? code : 0;
    }
}

void SkipControlSequence(ByteReader& in) {
    while (in.IsGood() && in.U8() < 0x40) continue;
}

/// For the controls that mean nothing to plain text.
void SkipParameters(uint8_t control, ByteReader& in) {
    // Parameters have to be consumed here, or Decode would take them for characters or further
    // controls.
    switch (control) {
        case 0x16:  // PAPF
        case 0x8B:  // SZX
        case 0x91:  // FLC
        case 0x93:  // POL
        case 0x94:  // WMM
        case 0x95:  // MACRO
        case 0x97:  // HLC
        case 0x98:  // RPC
            return in.Skip(1);
        case 0x1C:  // APS
            return in.Skip(2);
        case 0x90:  // COL
        case 0x92:  // CDC
            // A first parameter of 0x20 announces a second one; with another value the control
            // ends after one byte.
            return in.Skip(in.U8() == 0x20);
        case 0x9B:  // CSI
            return SkipControlSequence(in);
        case 0x9D:  // TIME
            if (const uint8_t next = in.U8(); next >= '0' && next <= '9') return SkipControlSequence(in);
            return in.Skip(1);
    }
}

class Decoder {
public:
    Decoder(ARIBCodeType type, bool dropsPrivateUse)
        : sets_(kInitialSets[type]), dropsPrivateUse_(dropsPrivateUse) {}

    void Decode(ByteReader in) {
        while (in.GetLeft() > 0) {
            const uint8_t byte = in.U8();
            if (IsGraphic(byte))
                ReadCharacter(byte, in);
            else
                ReadControl(byte, in);
        }
    }

    ARIBText result;
    size_t leftBytes = 0, rightBytes = 0;  // graphic ones

private:
    void ReadCharacter(uint8_t byte, ByteReader& in) {
        // The exchange clears the single shift as it is used, so it holds for one character,
        // whichever half the byte is in.
        const CodeSet set =
            sets_[std::exchange(singleShift_, std::nullopt).value_or(byte & 0x80 ? right_ : left_)];
        ++(byte & 0x80 ? rightBytes : leftBytes);
        unsigned code = byte & 0x7F;
        if (HasTwoBytes(set)) {
            // This looks ahead on a copy of the reader. A second byte that isn't graphic stays
            // unread, so that Decode still treats it as a control.
            if (!IsGraphic(ByteReader(in).U8())) return;
            ++(byte & 0x80 ? rightBytes : leftBytes);
            code = code << 8 | (in.U8() & 0x7F);
        }
        Append(MapCharacter(set, code));
    }

    void ReadControl(uint8_t control, ByteReader& in) {
        if (control == 0x0D) Append('\n');       // APR
        if (control == 0x0E) left_ = 1;          // LS1
        if (control == 0x0F) left_ = 0;          // LS0
        if (control == 0x19) singleShift_ = 2;   // SS2
        if (control == 0x1D) singleShift_ = 3;   // SS3
        if (control == 0x1B) ReadEscape(in);     // ESC
        if (control == 0x20) Append(' ');        // SP
        // Bits 0, 1 and 2 stand for red, green and blue: 0x81 gives 0xFF0000 and 0x86 gives
        // 0x00FFFF.
        if (control >= 0x80 && control <= 0x87)  // BKF to WHF
            color_ = (control & 1) * 0xFF0000u | (control >> 1 & 1) * 0xFF00u | (control >> 2 & 1) * 0xFFu;
        SkipParameters(control, in);
    }

    void ReadEscape(ByteReader& in) {
        uint8_t byte = in.U8();
        if (byte == 0x6E || byte == 0x6F) left_ = byte - 0x6Cu;   // LS2, LS3
        if (byte >= 0x7C && byte <= 0x7E) right_ = 0x7Fu - byte;  // LS3R, LS2R, LS1R
        const bool isTwoByteSet = byte == '$';
        if (isTwoByteSet) byte = in.U8();
        // The bytes 0x28 to 0x2B name slots 0 to 3; a two-byte set may leave this out and goes to
        // slot 0. So $ B puts kanji into slot 0, and 0x29 0x20 0x41 puts kDynamic1 into slot 1.
        const bool namesTarget = byte >= 0x28 && byte <= 0x2B;
        if (!namesTarget && !isTwoByteSet) return;
        CodeSet& target = sets_[namesTarget ? byte - 0x28 : 0];
        if (namesTarget) byte = in.U8();
        target = CodeSet(byte == ' ' ? kDynamic + in.U8() : byte);
    }

    void Append(char32_t character) {
        // Leaving before a run is opened keeps dropped characters from making empty runs.
        if (character == 0 || (dropsPrivateUse_ && character >= 0xE000 && character <= 0xF8FF)) return;
        std::u16string& text = result.text;
        if (result.runs.empty() || result.runs.back().color != color_)
            result.runs.push_back({text.size(), 0, color_});
        // Characters beyond 0xFFFF become a surrogate pair: 0x1F100 gives 0xD83C and 0xDD00. Run
        // lengths count both units.
        if (character > 0xFFFF) text += char16_t(0xD7C0 + (character >> 10));
        text += char16_t(character > 0xFFFF ? 0xDC00 + (character & 0x3FF) : character);
        result.runs.back().length = text.size() - result.runs.back().start;
    }

    std::array<CodeSet, 4> sets_;
    const bool dropsPrivateUse_;
    size_t left_ = 0, right_ = 2;
    std::optional<size_t> singleShift_;
    uint32_t color_ = 0xFFFFFF;
};

}  // namespace

ARIBText AVARIBTextDecoder(std::span<const uint8_t> bytes, ARIBCodeType type, bool dropsPrivateUse) {
    Decoder decoder(type, dropsPrivateUse);
    decoder.Decode(ByteReader(bytes));
    return std::move(decoder.result);
}

ARIBCodeType GuessARIBCodeType(std::span<const uint8_t> bytes, ARIBCodeType japanese) {
    // Kanji may be on the left, too, but hardly a sentence is without hiragana.
    const size_t leastShare = japanese == kARIBJapanese ? 4 : 1;
    Decoder decoder(kARIBLatin, false);
    decoder.Decode(ByteReader(bytes));
    // With a share of 4, 10 bytes on the right and 41 on the left mean Latin, but 40 on the left
    // don't. Empty input stays Japanese.
    return decoder.rightBytes * leastShare < decoder.leftBytes ? kARIBLatin : japanese;
}

}  // namespace av
