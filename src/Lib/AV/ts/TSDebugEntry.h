// What is in a section or a descriptor as a tree of named values, for people who look into streams.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

namespace av {

enum class TSDebugKind {
    kDecimal,
    kParenDecimal,
    kHex,
    kTableID,
    kDescriptorTag,
    kDescriptorTagDVB,  // without the names of ISO/IEC 13818-1
    kStreamType,
    kLanguage,     // three letters in the low 24 bits
    kTimeStamp,    // seconds in the program's global time base
    kDurationHMS,  // seconds
    kOffsetHM,     // minutes
    kStreamKind,   // a StreamFormatKey
    kFourCharCode,
    kLatitude,   // signed 16 bits, 90 / 32,768 degrees each
    kLongitude,  // 180 / 32,768 degrees
};
std::string FormatTSValue(TSDebugKind kind, uint64_t value);

class TSDebugEntry {
public:
    TSDebugEntry() = default;
    explicit TSDebugEntry(std::string name, std::string value = {})
        : name_(std::move(name)), value_(std::move(value)) {}

    const std::string& GetName() const { return name_; }
    const std::string& GetValue() const { return value_; }
    const std::vector<std::unique_ptr<TSDebugEntry>>& GetChildren() const { return children_; }
    /// The first one of that name below this entry, at any depth; null without one.
    const TSDebugEntry* Find(const std::string& name) const;

    TSDebugEntry& AddChild(std::string name, std::string value = {});
    /// An entry that takes the name and the value of the first field that is added to it.
    TSDebugEntry& AddPart(std::string name);
    void AddField(std::string name, std::string value);
    /// Sixteen bytes a line, in hexadecimal and as characters.
    void AddHexDump(std::span<const uint8_t> bytes, size_t indent = 0);

    /// One line for each entry, two blanks deeper for each level.
    std::string Print(int level = 0) const;

private:
    std::string name_, value_;
    bool takesFirstField_ = false;
    std::vector<std::unique_ptr<TSDebugEntry>> children_;
};

std::string FormatHexBytes(std::span<const uint8_t> bytes);
std::string FormatChars(std::span<const uint8_t> bytes);  // "." for what doesn't print

}  // namespace av
