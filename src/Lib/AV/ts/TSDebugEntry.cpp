/*
 * Turns numbers and raw bytes into text and collects such text in a tree whose entries own their
 * children. The formatting functions know nothing of the tree; callers pass their results on as
 * values of fields. An entry made as a part is filled in by its first field, and later fields
 * become its children. Searching and printing both go depth first, in the order in which the
 * children were added.
 */
#include "Lib/AV/ts/TSDebugEntry.h"

#include "Lib/AV/ts/SINames.h"
#include "core/threads/LXTime.h"

#include <cmath>
#include <cstdarg>
#include <cstdio>

namespace av {

namespace {

// Cuts the text off after 63 characters, so it suits single numbers and not names of unknown
// length.
[[gnu::format(printf, 1, 2)]] std::string Format(const char* format, ...) {
    char text[64];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return text;
}

// Only the low 16 bits count, read as signed: 0xC000 is -16,384, which with a range of 90 makes
// -45 degrees and "45.00S". Zero gets the positive letter.
std::string FormatDegrees(uint64_t value, double range, char positive, char negative) {
    const double degrees = int16_t(value) * range / 32768;
    return Format("%.2f%c", std::fabs(degrees), degrees < 0 ? negative : positive);
}

// Goes from the highest of the three bytes down and stops at the first that doesn't print:
// 0x656E67 gives "eng", and 0 gives an empty string.
std::string FormatLetters(uint64_t value) {
    std::string letters;
    for (int shift = 16; shift >= 0; shift -= 8) {
        const auto letter = uint8_t(value >> shift);
        if (letter < 0x20 || letter >= 0x7F) break;
        letters += char(letter);
    }
    return letters;
}

}  // namespace

std::string FormatTSValue(TSDebugKind kind, uint64_t value) {
    const auto number = (unsigned long long)value;
    const auto seconds = (long long)value;
    switch (kind) {
        case TSDebugKind::kDecimal:
            return Format("%lld", seconds);
        case TSDebugKind::kParenDecimal:
            return Format("(%lld)", seconds);
        case TSDebugKind::kHex:
            return Format("0x%llX", number);
        case TSDebugKind::kTableID:
            return GetTableIDName(uint8_t(value));
        case TSDebugKind::kDescriptorTag:
            return GetDescriptorTagName(uint8_t(value));
        case TSDebugKind::kDescriptorTagDVB:
            return GetDescriptorTagName(uint8_t(value), false);
        case TSDebugKind::kStreamType:
            return GetStreamTypeDescription(uint8_t(value));
        case TSDebugKind::kLanguage:
            return FormatLetters(value);
        case TSDebugKind::kTimeStamp:
            return FormatUTCAndLocalTime(seconds - GetEpochOffset(0));
        case TSDebugKind::kDurationHMS:
            // Hours aren't wrapped into days: 3,725 gives "01:02:05", and 90,000 gives "25:00:00".
            return Format("%02lld:%02lld:%02lld", seconds / 3600, seconds / 60 % 60, seconds % 60);
        case TSDebugKind::kOffsetHM:
            // The value is in minutes here, whatever the variable's name says: 90 gives "01:30".
            return Format("%02lld:%02lld", seconds / 60, seconds % 60);
        case TSDebugKind::kStreamKind:
            return GetStreamKindName(uint32_t(value));
        case TSDebugKind::kFourCharCode: {
            // The first character is in the highest byte, so the bytes are laid out from the top
            // down whatever the machine's byte order.
            const uint8_t letters[] = {uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8),
                                       uint8_t(value)};
            return FormatChars(letters);
        }
        case TSDebugKind::kLatitude:
            return FormatDegrees(value, 90, 'N', 'S');
        case TSDebugKind::kLongitude:
            return FormatDegrees(value, 180, 'E', 'W');
    }
    // Reached only by a value outside the enumeration. Without a default case, compilers can warn
    // when a new kind isn't handled above.
    return {};
}

std::string FormatHexBytes(std::span<const uint8_t> bytes) {
    std::string text;
    for (uint8_t byte : bytes) text += Format(text.empty() ? "%02X" : " %02X", byte);
    return text;
}

std::string FormatChars(std::span<const uint8_t> bytes) {
    std::string text;
    for (uint8_t byte : bytes) text += byte >= 0x20 && byte < 0x7F ? char(byte) : '.';
    return text;
}

// Searches a child's whole subtree before the next child, so a deep match under the first child
// wins over a direct second child. This entry's own name isn't compared. The tree keeps ownership
// of the result.
const TSDebugEntry* TSDebugEntry::Find(const std::string& name) const {
    for (const auto& child : children_) {
        if (child->name_ == name) return child.get();
        if (const TSDebugEntry* found = child->Find(name)) return found;
    }
    return nullptr;
}

TSDebugEntry& TSDebugEntry::AddChild(std::string name, std::string value) {
    // Each child has its own allocation, so the returned reference stays valid when the vector
    // grows.
    return *children_.emplace_back(std::make_unique<TSDebugEntry>(std::move(name), std::move(value)));
}

TSDebugEntry& TSDebugEntry::AddPart(std::string name) {
    TSDebugEntry& part = AddChild(std::move(name));
    part.takesFirstField_ = true;
    return part;
}

// Only the first field fills in a part; clearing the flag sends all later ones to the children.
void TSDebugEntry::AddField(std::string name, std::string value) {
    if (takesFirstField_) {
        name_ = std::move(name);
        value_ = std::move(value);
        takesFirstField_ = false;
    } else {
        AddChild(std::move(name), std::move(value));
    }
}

void TSDebugEntry::AddHexDump(std::span<const uint8_t> bytes, size_t indent) {
    constexpr size_t kWidth = 16;
    for (; !bytes.empty(); bytes = bytes.subspan(std::min(kWidth, bytes.size()))) {
        const std::span<const uint8_t> line = bytes.first(std::min(kWidth, bytes.size()));
        std::string text(indent, ' '), characters = FormatChars(line);
        for (size_t i = 0; i < kWidth; ++i) {
            // With these gaps the digits take 48 columns, 32 for the bytes and 16 blanks. A short
            // last line has blanks for its missing bytes, which keeps the characters aligned.
            constexpr size_t kGaps[] = {2, 4, 2, 8};  // behind every fourth byte
            text += i < line.size() ? Format("%02X", line[i]) : "  ";
            if (i % 4 == 3) text.append(kGaps[i / 4], ' ');
        }
        characters.resize(kWidth, ' ');
        AddChild(text + characters);
    }
}

std::string TSDebugEntry::Print(int level) const {
    std::string text = std::string(size_t(level) * 2, ' ') + name_;
    // The blank only separates a name from a value, so an entry without a name starts right at its
    // indentation.
    if (!value_.empty()) text += (name_.empty() ? "" : " ") + value_;
    text += '\n';
    for (const auto& child : children_) text += child->Print(level + 1);
    return text;
}

}  // namespace av
