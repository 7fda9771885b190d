#include "import/subtitles/TextEncoding.h"

#include "core/ASCII.h"
#include "core/text/TextEncoding.h"
#include "platform/base/Files.h"

#include <strings.h>
#include <uchardet.h>
#include <unicode/uchar.h>
#include <unicode/ucsdet.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <bitset>
#include <string_view>
#include <utility>

namespace {

constexpr size_t kMaxFileSize = 32 << 20;  // larger than any with its fonts inside; guessing takes seconds

struct Charset {
    const char* name;
    uint32_t encoding;
};
constexpr uint32_t kLatin1 = 0x0201, kLatin2 = 0x0202, kLatin5 = 0x0209, kWindowsLatin1 = 0x0500,
                   kWindowsLatin2 = 0x0501, kWindowsLatin5 = 0x0504, kEUCJP = 0x0920, kEUCCN = 0x0930,
                   kEUCTW = 0x0931, kEUCKR = 0x0940;
constexpr Charset kCharsets[] = {{"Big5", 0x0A03},
                                 {"EUC-JP", kEUCJP},
                                 {"EUC-KR", kEUCKR},
                                 {"GB2312", kEUCCN},
                                 {"GB18030", 0x0632},
                                 {"HZ-GB-2312", 0x0A05},
                                 {"IBM855", 0x0413},
                                 {"IBM866", 0x041B},
                                 {"ISO-2022-CN", 0x0830},
                                 {"ISO-2022-JP", 0x0820},
                                 {"ISO-2022-KR", 0x0840},
                                 {"ISO-8859-2", kLatin2},
                                 {"ISO-8859-5", 0x0205},
                                 {"ISO-8859-7", 0x0207},
                                 {"ISO-8859-8", 0x0208},
                                 {"ISO-8859-8-I", 0x0208},
                                 {"KOI8-R", 0x0A02},
                                 {"Shift_JIS", 0x0A01},
                                 {"TIS-620", 0x041D},
                                 {"US-ASCII", 0x0600},
                                 {"ASCII", 0x0600},
                                 {"UTF-8", 0x08000100},
                                 {"UTF-16BE", 0x10000100},
                                 {"UTF-32BE", 0x18000100},
                                 {"UTF-32LE", 0x1C000100},
                                 {"UTF-16LE", 0x14000100},
                                 {"x-euc-tw", kEUCTW},
                                 {"EUC-TW", kEUCTW},
                                 {"x-mac-cyrillic", 0x07},
                                 {"MAC-CYRILLIC", 0x07},
                                 {"x-mac-hebrew", 0x05},
                                 {"MAC-CENTRALEUROPE", 0x1D},
                                 {"windows-1250", kWindowsLatin2},
                                 {"windows-1251", 0x0502},
                                 {"windows-1252", kWindowsLatin1},
                                 {"windows-1253", 0x0503},
                                 {"windows-1255", 0x0505},
                                 {"ISO-8859-1", kLatin1},
                                 {"ISO-8859-6", 0x0206},
                                 {"windows-1254", kWindowsLatin5},
                                 {"ISO-8859-9", kLatin5},
                                 {"windows-1256", 0x0506}};

/// What a guess really is, more often than what it says.
struct Alternatives {
    uint32_t guess;
    uint32_t encodings[3];  // 0 ends them
};
constexpr Alternatives kAlternatives[] = {{kLatin1, {kWindowsLatin1, kWindowsLatin2}},
                                          {kLatin2, {kWindowsLatin2, kWindowsLatin1}},
                                          {kLatin5, {kWindowsLatin5}},
                                          {kWindowsLatin1, {kWindowsLatin1, kWindowsLatin2}},
                                          {kWindowsLatin2, {kWindowsLatin2, kWindowsLatin1}},
                                          {kEUCJP, {kEUCJP, 0x0420}},
                                          {kEUCCN, {kEUCCN, 0x0421, 0x0423}},
                                          {kEUCTW, {kEUCTW, 0x041D}},
                                          {kEUCKR, {kEUCKR, 0x0422}}};

struct Guess {
    std::string name;
    double confidence = 0;
};

TCFString Decode(std::string_view bytes, const std::string& charset);

/// Of the characters beyond ASCII; 0 without any. A wrong character set makes signs out of letters.
double GetShareOfLetters(const TCFString& text) {
    const std::u16string& units = text.GetUTF16();
    const auto all = std::ranges::count_if(units, [](char16_t unit) { return unit >= 0x80; });
    const auto letters =
        std::ranges::count_if(units, [](char16_t unit) { return unit >= 0x80 && u_isalpha(unit); });
    return all > 0 ? double(letters) / double(all) : 0;
}

/// The character sets differ in a few places only, as those of Windows and of ISO do.
bool AreNearlySame(const TCFString& a, const TCFString& b) {
    if (a.GetLength() != b.GetLength()) return false;
    size_t beyondASCII = 0, different = 0;
    for (size_t i = 0; i < size_t(a.GetLength()); ++i) {
        beyondASCII += a[i] >= 0x80;
        different += a[i] != b[i];
    }
    return different * 10 < beyondASCII;
}

/// Statistics of letters and byte pairs. The detector doesn't say how sure it is, so what can't be chance
/// counts for sure, and another guess as far as it gives letters.
class UCSDetector {
public:
    explicit UCSDetector(std::string_view bytes) : bytes_(bytes) {
        if (uchardet_handle_data(detector_.get(), bytes.data(), bytes.size()) == 0)
            uchardet_data_end(detector_.get());
    }

    Guess GetDetectedCharset() const {
        Guess guess{uchardet_get_charset(detector_.get())};
        if (guess.name.empty() || IsSameNoCase(guess.name, "ASCII")) return guess;
        guess.confidence =
            guess.name.starts_with("UTF-") ? 1.0 : 0.75 + 0.2 * GetShareOfLetters(Decode(bytes_, guess.name));
        return guess;
    }

private:
    const std::string_view bytes_;
    const std::unique_ptr<uchardet, void (*)(uchardet_t)> detector_{uchardet_new(), uchardet_delete};
};

Guess GuessByICU(std::string_view bytes) {
    constexpr double kBias = 0.2;
    Guess guess{"", kBias};
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<UCharsetDetector, void (*)(UCharsetDetector*)> detector(ucsdet_open(&status),
                                                                                  ucsdet_close);
    ucsdet_setText(detector.get(), bytes.data(), int32_t(bytes.size()), &status);
    const UCharsetMatch* const match = ucsdet_detect(detector.get(), &status);
    if (U_FAILURE(status) || !match) return guess;
    if (const char* name = ucsdet_getName(match, &status)) guess.name = name;
    guess.confidence = ucsdet_getConfidence(match, &status) / 100.0 + kBias;
    return guess;
}

/// Windows has letters where the standards have control characters.
bool HasWindowsLetters(std::string_view bytes) {
    return std::ranges::any_of(bytes, [](char c) { return uint8_t(c) >= 0x80 && uint8_t(c) < 0xA0; });
}

TCFString Decode(std::string_view bytes, const std::string& charset) {
    const auto* const row =
        std::find_if(std::begin(kCharsets), std::end(kCharsets),
                     [&](const Charset& each) { return IsSameNoCase(charset, each.name); });
    if (row == std::end(kCharsets)) return DecodeCharset(bytes, charset);
    if (row->encoding == kLatin2 && !HasWindowsLetters(bytes))
        return TCFString::FromBytes(bytes.data(), bytes.size(), kLatin2);
    const auto* const others =
        std::find_if(std::begin(kAlternatives), std::end(kAlternatives),
                     [&](const Alternatives& each) { return each.guess == row->encoding; });
    if (others == std::end(kAlternatives))
        return TCFString::FromBytes(bytes.data(), bytes.size(), row->encoding);
    for (uint32_t encoding : others->encodings) {
        if (encoding == 0) break;
        if (TCFString text = TCFString::FromBytes(bytes.data(), bytes.size(), encoding); !text.IsEmpty())
            return text;
    }
    return {};
}

/// Disks and downloads leave zeros where they lack something. Behind the last line break they only fill up.
bool HasHole(std::string_view bytes) {
    const size_t end = bytes.find_last_not_of('\0') + 1;
    const bool isFilledUp = end > 0 && (bytes[end - 1] == '\n' || bytes[end - 1] == '\r');
    return bytes.substr(0, isFilledUp ? end : bytes.npos).find(std::string(16, '\0')) != bytes.npos;
}

/// Whole files end with a line break, or at least with a sentence; and not with a cue's number or time, whose
/// text would be missing. The text itself may be a number.
bool BreaksOff(std::string_view text) {
    auto place = int32_t(text.size());
    UChar32 last = 0;
    if (place > 0) U8_PREV(text.data(), 0, place, last);
    if (u_isalnum(last) || std::u32string_view(U" ,:{<[").find(char32_t(last)) != std::u32string_view::npos)
        return true;
    if (text.ends_with('\n')) text.remove_suffix(1);
    const size_t start = text.rfind('\n') + 1;
    const std::string_view line = text.substr(start);
    const auto isLetter = [](char c) { return uint8_t(c) >= 0x80 || u_isalpha(c); };
    const bool beginsCue = text.substr(0, start).ends_with("\n\n") && std::ranges::any_of(line, IsDigit) &&
                           std::ranges::none_of(line, isLetter);
    return beginsCue || line.find(" --> ") != line.npos;
}

bool IsUTF8(std::string_view bytes) {
    return !TCFString::FromBytes(bytes.data(), bytes.size(), TCFString::kUTF8).IsEmpty();
}

/// With a few exceptions.
bool IsMostlyUTF8(std::string_view bytes) {
    const TCFString text = TCFString::FromDamagedUTF8(bytes);
    const std::u16string& units = text.GetUTF16();
    const auto broken = std::ranges::count(units, u'\uFFFD');
    const auto all = std::ranges::count_if(units, [](char16_t unit) { return unit >= 0x80; });
    return broken * 10 < all;
}

/// Some editors add lines in Latin-1 to a text in UTF-8; not to those with letters that Latin-1 lacks. A byte
/// with which other characters of the text begin is rather what is left of one, and erased memory is full of
/// 0xFF.
std::string TranslateLatin1Letters(std::string_view bytes) {
    const auto length = int32_t(bytes.size());
    const auto forEachCharacter = [&](const auto& take) {
        for (int32_t start = 0, end = 0; start < length; start = end) {
            UChar32 character;
            U8_NEXT(bytes.data(), end, length, character);
            take(bytes.substr(size_t(start), size_t(end - start)), character);
        }
    };
    std::bitset<256> firstBytes;
    bool isWestern = true;
    forEachCharacter([&](std::string_view character, UChar32 code) {
        if (code >= 0) firstBytes.set(uint8_t(character[0]));
        isWestern &= code < 0x100 || code == U'Œ' || code == U'œ' || !u_isalpha(code);
    });
    if (!isWestern) return std::string(bytes);
    std::string text;
    forEachCharacter([&](std::string_view character, UChar32 code) {
        const auto first = uint8_t(character[0]);
        const bool isLetter = first >= 0xC0 && first < 0xFF && u_isalpha(first);
        if (code >= 0 || character.size() > 1 || !isLetter || firstBytes[first])
            text += character;
        else
            text.append(1, '\xC3').append(1, char(first - 0x40));
    });
    return text;
}

std::string DecodeText(std::string_view bytes) {
    Guess first = GuessByICU(bytes), second = UCSDetector(bytes).GetDetectedCharset();
    if (first.confidence < second.confidence) std::swap(first, second);
    TCFString text = Decode(bytes, first.name);
    const TCFString other = Decode(bytes, second.name);
    if (text.IsEmpty() || (AreNearlySame(text, other) && GetShareOfLetters(other) > GetShareOfLetters(text)))
        text = other;
    if (text.IsEmpty()) text = TCFString::FromBytes(bytes.data(), bytes.size(), TCFString::kMacRoman);
    const std::string utf8 = text.GetUTF8CString();
    return utf8.empty() ? std::string(bytes) : utf8;
}

}  // namespace

TextFile LoadTextFileAsUTF8(const TFSSpec& file) {
    std::vector<uint8_t> data;
    if (platform::ReadWholeFile(file.GetPOSIXPath(), data, kMaxFileSize) != 0) return {"", true};
    if (data.empty()) return {};
    const std::string_view bytes(reinterpret_cast<const char*>(data.data()), data.size());
    if (IsUTF8(bytes) || !IsMostlyUTF8(bytes)) return {DecodeText(bytes), HasHole(bytes)};
    const std::string text = TranslateLatin1Letters(bytes);
    return {TCFString::FromDamagedUTF8(text).GetUTF8CString(), HasHole(bytes) || !IsUTF8(text)};
}

TextFile LoadTextLines(const TFSSpec& file) {
    TextFile lines = LoadTextFileAsUTF8(file);
    const std::string text = std::exchange(lines.text, {});
    lines.text.reserve(text.size() + 1);
    for (size_t i = text.starts_with("\xEF\xBB\xBF") ? 3 : 0; i < text.size(); ++i) {
        if (text[i] != '\r')
            lines.text += text[i] == '\0' ? '\n' : text[i];  // what lies in front of a hole ends there
        else if (i + 1 >= text.size() || text[i + 1] != '\n')
            lines.text += '\n';
    }
    lines.breaksOff = BreaksOff(lines.text);
    if (!lines.text.empty() && lines.text.back() != '\n') lines.text += '\n';
    return lines;
}
