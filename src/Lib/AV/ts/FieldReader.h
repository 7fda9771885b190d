// Reads the fields of a table or a descriptor one after the other, and describes each in a tree.
#pragma once

#include "Lib/AV/ts/PMTStreams.h"
#include "Lib/AV/ts/TSDebugEntry.h"
#include "core/BitStream.h"
#include "core/text/TCFString.h"

#include <utility>

namespace av {

class FieldReader {
public:
    using Kind = TSDebugKind;

    FieldReader(std::span<const uint8_t> bytes, TSDebugEntry& entry, uint32_t contextFlags = 0)
        : bytes_(bytes), in_(bytes), entry_(&entry), contextFlags_(contextFlags) {}

    // ---- Reading; what is missing reads as 0 ----

    uint32_t Get(unsigned bits) { return in_.GetBits(bits); }
    void Skip(unsigned bits) { in_.SkipBits(bits); }
    size_t BitsLeft() const { return in_.BitsLeft(); }
    size_t BytesLeft() const { return in_.BytesLeft(); }
    /// At most that many of the bytes left; the reader stands behind them.
    std::span<const uint8_t> Take(size_t count);
    std::span<const uint8_t> TakeRest() { return Take(SIZE_MAX); }
    /// Fields that come together are read together or not at all: without that many bits everything that
    /// follows reads as 0. Answers whether they are there.
    bool Require(size_t bits);
    /// A loop of that many bytes; the reader stands behind it even when it ends early.
    std::vector<DescriptorView> TakeDescriptors(size_t length);

    // ---- Reading and describing ----

    uint32_t Number(const char* name, unsigned bits, Kind kind = Kind::kDecimal);
    uint32_t Hex(const char* name, unsigned bits) { return Number(name, bits, Kind::kHex); }
    void HexBytes(const char* name, size_t count) { Show(name, FormatHexBytes(Take(count))); }
    void Chars(const char* name, size_t count) { Show(name, FormatChars(Take(count))); }
    /// A text of service information behind its length byte. The language tells the character table of texts
    /// that don't name one.
    void SIText(const char* name, uint32_t language = 0);
    void SITextOf(const char* name, std::span<const uint8_t> text, uint32_t language);

    // ---- Describing ----

    void Show(const char* name, std::string text) { entry_->AddField(name, std::move(text)); }
    void Show(const char* name, Kind kind, uint64_t value) { Show(name, FormatTSValue(kind, value)); }
    TSDebugEntry& GetEntry() { return *entry_; }

    /// What the function reads is described in an entry of its own, whose first field gives it its name.
    template <class Describe>
    void Part(const char* name, const Describe& describe) {
        In(entry_->AddPart(name), describe);
    }
    /// The same with a name and a value of its own.
    template <class Describe>
    void Group(const char* name, std::string value, const Describe& describe) {
        In(entry_->AddChild(name, std::move(value)), describe);
    }

    void Descriptors(const std::vector<DescriptorView>& descriptors);
    void Descriptors(size_t length) { Descriptors(TakeDescriptors(length)); }
    void DescriptorsToTheEnd() { Descriptors(SIZE_MAX); }

    uint32_t GetContextFlags() const { return contextFlags_; }

private:
    template <class Describe>
    void In(TSDebugEntry& entry, const Describe& describe) {
        TSDebugEntry* const outer = std::exchange(entry_, &entry);
        describe();
        entry_ = outer;
    }

    std::span<const uint8_t> bytes_;
    CBitStream in_;
    TSDebugEntry* entry_;
    uint32_t contextFlags_;
};

/// One descriptor, typed by its tag, and its bytes.
void DescribeDescriptor(uint8_t tag, std::span<const uint8_t> payload, TSDebugEntry& entry,
                        uint32_t contextFlags = 0, bool systemsTags = true);
/// ISO/IEC 14496-1: the body of an object descriptor (tag 1) or an initial one (tag 2).
void DescribeObjectDescriptor(uint8_t tag, std::span<const uint8_t> body, TSDebugEntry& entry);
/// The command that brings such descriptors later on.
void DescribeObjectDescriptorUpdate(std::span<const uint8_t> command, TSDebugEntry& entry);

}  // namespace av
