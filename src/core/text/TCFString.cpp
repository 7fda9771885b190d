/*
 * Implements the text value: construction from UTF-16 or formatted dates, conversion to UTF-8 and
 * other buffers, comparison, search, replacement, numbers and file names. Methods read the units
 * through GetUTF16, which covers the null pointer of an empty text, and return other texts instead
 * of changing the shared string. Comparisons and searches that use kIgnoreCase or kCanonical go
 * through Folded, which folds both sides and keeps a map back to positions in the original text;
 * without those flags the units are compared directly.
 */
#include "core/text/TCFString.h"

#include "core/threads/LXTime.h"
#include "platform/base/Locale.h"
#include "platform/base/Printable.h"
#include "platform/base/Volumes.h"

#include <sys/vfs.h>
#include <unicode/udat.h>
#include <unicode/unorm2.h>
#include <unicode/ustring.h>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdlib>
#include <vector>

constinit const TCFString TCFString::kEmpty;

namespace {

// One segment of a text, a character with its combining marks, is matched as a whole: "e" is not found in a
// decomposed "é" when canonically equivalent texts count as equal.
struct Folded {
    std::u16string units;
    std::vector<int32_t> origin;  // where the segment that begins at a unit lies in the text; -1 inside one

    // Folds segment by segment, so that origin can tie folded units to the text: "Aß" with
    // kIgnoreCase gives "ass" and the origins 0, 1, -1, 2, the last being the end of the text.
    Folded(const std::u16string& text, int flags) {
        const int32_t length = int32_t(text.size());
        origin.reserve(text.size() + 1);
        for (int32_t start = 0; start < length;) {
            const int32_t end = SegmentEnd(text, start, flags);
            units += Fold(text.substr(size_t(start), size_t(end - start)), flags);
            if (origin.size() < units.size()) {
                origin.push_back(start);
                origin.resize(units.size(), -1);
            }
            start = end;
        }
        origin.push_back(length);
    }

    // A match counts only if it starts at a segment and ends where another starts or the text
    // ends: "s" within the "ss" of "ß" fails.
    bool IsWhole(size_t at, size_t count) const { return origin[at] >= 0 && origin[at + count] >= 0; }

private:
    static const UNormalizer2* Decomposition() {
        UErrorCode error = U_ZERO_ERROR;
        return unorm2_getNFDInstance(&error);
    }

    // Without kCanonical a segment is one character, a surrogate pair included; with it, the
    // following characters that have no normalization boundary before them belong to it too.
    static int32_t SegmentEnd(const std::u16string& text, int32_t start, int flags) {
        const int32_t length = int32_t(text.size());
        U16_FWD_1(text.data(), start, length);
        while ((flags & TCFString::kCanonical) && start < length) {
            int32_t next = start;
            UChar32 character;
            U16_NEXT(text.data(), next, length, character);
            if (unorm2_hasBoundaryBefore(Decomposition(), character)) break;
            start = next;
        }
        return start;
    }

    static std::u16string Fold(std::u16string text, int flags) {
        if (text.size() == 1 && text[0] < 0x80) {
            if ((flags & TCFString::kIgnoreCase) && text[0] >= 'A' && text[0] <= 'Z') text[0] += 'a' - 'A';
            return text;
        }
        if (flags & TCFString::kCanonical) text = Decompose(text);
        if (flags & TCFString::kIgnoreCase) {
            std::u16string folded(text.size() * 3, u'\0');  // no character folds into more than three units
            UErrorCode error = U_ZERO_ERROR;
            const int32_t length = u_strFoldCase(folded.data(), int32_t(folded.size()), text.data(),
                                                 int32_t(text.size()), U_FOLD_CASE_DEFAULT, &error);
            if (U_SUCCESS(error)) text.assign(folded, 0, size_t(length));
            // Folding can leave a text that is no longer fully decomposed, so it is decomposed
            // again before the comparison.
            if (flags & TCFString::kCanonical) text = Decompose(text);
        }
        return text;
    }

    static std::u16string Decompose(const std::u16string& text) {
        UErrorCode error = U_ZERO_ERROR;
        // Four units for each are a first guess; when they don't suffice, ICU reports the length
        // needed and the second call uses it.
        std::u16string result(text.size() * 4, u'\0');
        int32_t length = unorm2_normalize(Decomposition(), text.data(), int32_t(text.size()), result.data(),
                                          int32_t(result.size()), &error);
        if (error == U_BUFFER_OVERFLOW_ERROR) {
            error = U_ZERO_ERROR;
            result.resize(size_t(length));
            length = unorm2_normalize(Decomposition(), text.data(), int32_t(text.size()), result.data(),
                                      int32_t(result.size()), &error);
        }
        if (U_FAILURE(error)) return text;
        result.resize(size_t(length));
        return result;
    }
};

// Reads as strtoll does: leading blanks and a sign are taken, reading stops at the first character
// that doesn't fit the base, and a number out of range becomes the nearest int64_t limit.
int64_t LeadingNumber(const TCFString& text, int base, bool* ok) {
    const std::string digits = text.SubString(0, 255).GetUTF8CString();
    char* end = nullptr;
    const int64_t number = std::strtoll(digits.c_str(), &end, base);
    // Leftover characters clear ok, though the number read so far is still returned: "12kg" gives
    // 12 and false.
    if (ok) *ok = end == digits.c_str() + digits.size() && text.GetLength() <= 255;
    return number;
}

}  // namespace

TCFString::TCFString(std::string_view utf8) {
    *this = FromBytes(utf8.data(), utf8.size(), kUTF8);
}

TCFString::TCFString(const char* utf8) : TCFString(std::string_view(utf8 ? utf8 : "")) {}

TCFString::TCFString(std::u16string units) {
    if (!units.empty()) units_ = std::make_shared<const std::u16string>(std::move(units));
}

TCFString::TCFString(double absoluteTime, int dateStyle, int timeStyle) {
    constexpr UDateFormatStyle kStyles[] = {UDAT_NONE, UDAT_SHORT, UDAT_MEDIUM, UDAT_LONG, UDAT_FULL};
    if (!std::isfinite(absoluteTime) || dateStyle < 0 || dateStyle > 4 || timeStyle < 0 || timeStyle > 4)
        return;
    if (dateStyle == 0 && timeStyle == 0) return;
    UErrorCode error = U_ZERO_ERROR;
    UDateFormat* format = udat_open(kStyles[timeStyle], kStyles[dateStyle], platform::GetUserLocale().c_str(),
                                    nullptr, -1, nullptr, 0, &error);
    if (U_FAILURE(error)) return;
    char16_t text[256];
    // ICU counts milliseconds from 1970, so the seconds are shifted by the constant and multiplied
    // by 1000.
    const int32_t length = udat_format(format, (absoluteTime + kAbsoluteTimeFrom1970) * 1000.0, text,
                                       int32_t(std::size(text)), nullptr, &error);
    udat_close(format);
    if (U_SUCCESS(error)) *this = TCFString(std::u16string(text, size_t(std::min(length, 256))));
}

// The reference points into the shared string: it stays valid only while this text, or a copy of
// it, still holds that string.
const std::u16string& TCFString::GetUTF16() const {
    static const std::u16string& empty = *new std::u16string;  // outlives every static object
    return units_ ? *units_ : empty;
}

std::string TCFString::GetUTF8CString(size_t maxBytes) const {
    const std::u16string& units = GetUTF16();
    std::string result;
    result.reserve(std::min(maxBytes, units.size()));
    const int32_t length = int32_t(units.size());
    for (int32_t at = 0; at < length;) {
        UChar32 character;
        U16_NEXT(units.data(), at, length, character);
        if (U_IS_SURROGATE(character)) character = 0xFFFD;
        char bytes[U8_MAX_LENGTH];
        int32_t count = 0;
        U8_APPEND_UNSAFE(bytes, count, character);
        // Stops at the first character that doesn't fit, even if a shorter one follows, so the
        // result is a true beginning of the text: "aé" cut at 2 bytes gives "a".
        if (result.size() + size_t(count) > maxBytes) break;
        result.append(bytes, size_t(count));
    }
    return result;
}

void TCFString::GetCharacters(size_t count, char16_t* buffer) const {
    const size_t present = GetUTF16().copy(buffer, count);
    std::fill(buffer + present, buffer + count, u'\0');
}

// The buffer needs room for one byte more than the limit, which is 255 at most because the length
// has to fit in one byte.
void TCFString::GetPascalString(uint8_t* buffer, size_t maxLength) const {
    const std::string text = GetUTF8CString(std::min<size_t>(maxLength, 255));
    buffer[0] = uint8_t(text.size());
    std::copy(text.begin(), text.end(), buffer + 1);
}

TCFString TCFString::operator+(const TCFString& other) const {
    if (IsEmpty()) return other;
    if (other.IsEmpty()) return *this;
    return TCFString(GetUTF16() + other.GetUTF16());
}

// The order is that of UTF-16 units, not that of a dictionary: "Z" comes before "a" unless case is
// ignored.
int TCFString::Compare(const TCFString& other, int flags) const {
    if (!(flags & (kIgnoreCase | kCanonical))) return GetUTF16().compare(other.GetUTF16());
    return Folded(GetUTF16(), flags).units.compare(Folded(other.GetUTF16(), flags).units);
}

TCFString TCFString::SubString(int32_t start, int32_t count) const {
    const int32_t length = GetLength();
    // start is clamped first, so that length - start can't be negative when it bounds count: with
    // 5 units, start 3 and the default count, 2 remain.
    start = std::clamp(start, 0, length);
    count = std::clamp(count, 0, length - start);
    return count == length ? *this : TCFString(GetUTF16().substr(size_t(start), size_t(count)));
}

bool TCFString::BeginsWith(const TCFString& prefix, int flags) const {
    if (!(flags & (kIgnoreCase | kCanonical))) return GetUTF16().starts_with(prefix.GetUTF16());
    const Folded text(GetUTF16(), flags), sought(prefix.GetUTF16(), flags);
    return text.units.starts_with(sought.units) && text.IsWhole(0, sought.units.size());
}

bool TCFString::EndsWithNoCase(const TCFString& suffix) const {
    const Folded text(GetUTF16(), kIgnoreCase), sought(suffix.GetUTF16(), kIgnoreCase);
    // ends_with has to be tested first: it ensures that the subtraction doesn't go below zero and
    // that IsWhole stays within origin.
    return text.units.ends_with(sought.units) &&
           text.IsWhole(text.units.size() - sought.units.size(), sought.units.size());
}

// The range is in units of this text, whatever the folding did to lengths: "SS" found in "ß" with
// kIgnoreCase gives a length of 1. An empty text is never found.
TCFString::Range TCFString::Find(const TCFString& text, int flags) const {
    if (text.IsEmpty()) return {-1, 0};
    const bool backwards = flags & kBackwards;
    if (!(flags & (kIgnoreCase | kCanonical))) {
        const size_t at = backwards ? GetUTF16().rfind(text.GetUTF16()) : GetUTF16().find(text.GetUTF16());
        return at == std::u16string::npos ? Range{-1, 0} : Range{int32_t(at), text.GetLength()};
    }
    const Folded here(GetUTF16(), flags), sought(text.GetUTF16(), flags);
    const size_t count = sought.units.size();
    size_t at = backwards ? here.units.rfind(sought.units) : here.units.find(sought.units);
    while (at != std::u16string::npos && !here.IsWhole(at, count)) {
        // at - 1 would wrap to npos at 0 and start the search again from the end.
        if (backwards && at == 0) return {-1, 0};
        at = backwards ? here.units.rfind(sought.units, at - 1) : here.units.find(sought.units, at + 1);
    }
    if (at == std::u16string::npos) return {-1, 0};
    return {here.origin[at], here.origin[at + count] - here.origin[at]};
}

TCFString TCFString::FindAndReplace(const TCFString& text, const TCFString& replacement, bool all) const {
    if (text.IsEmpty()) return *this;
    const std::u16string& units = GetUTF16();
    const std::u16string& sought = text.GetUTF16();
    std::u16string result;
    size_t done = 0;
    // The search goes on behind what was replaced in the source, so a replacement that contains
    // the sought text isn't replaced again.
    for (size_t at = units.find(sought); at != std::u16string::npos; at = units.find(sought, done)) {
        result.append(units, done, at - done).append(replacement.GetUTF16());
        done = at + sought.size();
        if (!all) break;
    }
    if (done == 0) return *this;
    return TCFString(result.append(units, done));
}

TCFString TCFString::ReplaceParams(const TCFString& text, const TCFString& p0, const TCFString& p1,
                                   const TCFString& p2, const TCFString& p3) {
    const TCFString* params[] = {&p0, &p1, &p2, &p3};
    std::u16string result;
    const std::u16string& units = text.GetUTF16();
    for (size_t at = 0; at < units.size(); ++at) {
        // 4 stands for no marker. A character below "0" wraps to a huge size_t and fails the index
        // < 4 test as well.
        const size_t index = units[at] == u'^' && at + 1 < units.size() ? size_t(units[at + 1]) - u'0' : 4;
        if (index < 4 && params[index] && !params[index]->IsEmpty()) {
            result += params[index]->GetUTF16();
            params[index] = nullptr;  // only the first marker of each
            ++at;
        } else {
            result += units[at];
        }
    }
    return TCFString(std::move(result));
}

// The empty locale name means ICU's root rules, so "i" becomes "I" whatever the user's language;
// "ß" grows to "SS".
TCFString TCFString::ToUpper() const {
    const std::u16string& units = GetUTF16();
    std::u16string result(units.size() * 3, u'\0');  // no character grows beyond three units
    UErrorCode error = U_ZERO_ERROR;
    const int32_t length =
        u_strToUpper(result.data(), int32_t(result.size()), units.data(), int32_t(units.size()), "", &error);
    if (U_FAILURE(error)) return kEmpty;
    result.resize(size_t(length));
    return TCFString(std::move(result));
}

int32_t TCFString::ToLong(int base, bool* ok) const {
    return int32_t(std::clamp<int64_t>(LeadingNumber(*this, base, ok), INT32_MIN, INT32_MAX));
}

int64_t TCFString::ToLongLong(int base, bool* ok) const {
    return LeadingNumber(*this, base, ok);
}

TCFString TCFString::WithoutExtension() const {
    constexpr size_t kMaxExtensionLength = 13;
    const std::u16string& units = GetUTF16();
    const size_t dot = units.rfind(u'.');
    // A dot at the start names a hidden file, not an extension. "archive.tar.gz" loses only ".gz".
    if (dot == std::u16string::npos || dot == 0 || units.size() - dot - 1 > kMaxExtensionLength) return *this;
    if (units.find(u' ', dot) != std::u16string::npos) return *this;
    return SubString(0, int32_t(dot));
}

TCFString TCFString::ToFileName(size_t maxLength, const char* folderPath) const {
    const bool restricted = folderPath && platform::FindVolume(folderPath).HasRestrictedNames();
    constexpr std::u16string_view kRestricted = u"\\:*?\"<>|";
    std::u16string units = GetUTF16();
    for (char16_t& unit : units) {
        if (unit == u'/' || platform::IsControlCharacter(unit) ||
            (restricted && kRestricted.find(unit) != kRestricted.npos)) {
            unit = u'-';
        }
    }
    // The cut comes before the trailing dots and spaces are dropped, since it can leave one of
    // them at the end.
    std::string name = TCFString(std::move(units)).GetUTF8CString(maxLength);
    while (restricted && (name.ends_with('.') || name.ends_with(' '))) name.pop_back();
    // Names that are empty or stand for the folder itself and its parent can't be files.
    if (name.empty() || name == "." || name == "..") return "_";
    if (name.starts_with('.')) name[0] = '_';  // a hidden file would count as lost
    return name;
}
