#include "import/readers/flv/CAMFObject.h"

#include "core/BitStream.h"

#include <algorithm>
#include <bit>

/// Reads one tree. What is nested deeper, and what follows after very many values, doesn't parse.
struct CAMFObject::Parser {
    int depthLeft = 64;
    int valuesLeft = 200'000;

    std::optional<CAMFObject> Parse(std::span<const uint8_t> bytes);
    bool ParseText(CAMFObject& value, std::span<const uint8_t> bytes, size_t lengthSize);
    void ParseProperties(CAMFObject& value, std::span<const uint8_t> bytes);
    void ParseElements(CAMFObject& value, std::span<const uint8_t> bytes);
    bool ParseBody(CAMFObject& value, std::span<const uint8_t> bytes);
};

std::optional<CAMFObject> CAMFObject::Parse(std::span<const uint8_t> bytes) {
    return Parser().Parse(bytes);
}

const CAMFObject* CAMFObject::Find(std::string_view key) const {
    const auto found = std::ranges::find(keys_, key);
    return found == keys_.end() ? nullptr : &values_[size_t(found - keys_.begin())];
}

std::optional<CAMFObject> CAMFObject::Parser::Parse(std::span<const uint8_t> bytes) {
    if (bytes.empty() || depthLeft == 0 || valuesLeft == 0) return std::nullopt;
    --depthLeft;
    --valuesLeft;
    CAMFObject value;
    value.type_ = Type(bytes[0]);
    const bool parsed = ParseBody(value, bytes);
    ++depthLeft;
    return parsed ? std::optional(std::move(value)) : std::nullopt;
}

bool CAMFObject::Parser::ParseBody(CAMFObject& value, std::span<const uint8_t> bytes) {
    const auto has = [&](size_t size) {
        value.size_ = size;
        return bytes.size() >= size;
    };
    switch (value.type_) {
        case kNumber:
        case kDate:
            if (!has(value.type_ == kNumber ? 9 : 11)) return false;
            value.number_ = std::bit_cast<double>(GetBE64(&bytes[1]));
            return true;
        case kBoolean:
            if (!has(2)) return false;
            value.number_ = bytes[1] != 0;
            return true;
        case kReference:
            return has(3);
        case kNull:
        case kUndefined:
        case kObjectEnd:
        case kUnsupported:
            return true;
        case kString:
            return ParseText(value, bytes, 2);
        case kLongString:
        case kXMLDocument:
            return ParseText(value, bytes, 4);
        case kObject:
            ParseProperties(value, bytes);
            return true;
        case kECMAArray:  // its count may be wrong: the end mark counts
            if (!has(5)) return false;
            ParseProperties(value, bytes);
            return true;
        case kTypedObject:
            if (!ParseText(value, bytes, 2)) return false;  // the class
            value.text_.clear();
            ParseProperties(value, bytes);
            return true;
        case kStrictArray:
            if (!has(5)) return false;
            ParseElements(value, bytes);
            return true;
        default:
            return false;
    }
}

bool CAMFObject::Parser::ParseText(CAMFObject& value, std::span<const uint8_t> bytes, size_t lengthSize) {
    const size_t header = 1 + lengthSize;
    if (bytes.size() < header) return false;
    const size_t length = lengthSize == 2 ? GetBE16(&bytes[1]) : GetBE32(&bytes[1]);
    if (length > bytes.size() - header || length > INT32_MAX) return false;
    value.text_.assign(reinterpret_cast<const char*>(&bytes[0]) + header, length);
    value.size_ = header + length;
    return true;
}

// Behind the value's header, whose size it has by now.
void CAMFObject::Parser::ParseProperties(CAMFObject& value, std::span<const uint8_t> bytes) {
    bytes = bytes.subspan(value.size_);
    while (bytes.size() >= 3) {
        const size_t keyLength = GetBE16(bytes.data());
        if (2 + keyLength > bytes.size()) {
            bytes = bytes.subspan(2);
            continue;
        }
        std::optional<CAMFObject> property = Parse(bytes.subspan(2 + keyLength));
        if (!property) return;
        value.keys_.emplace_back(reinterpret_cast<const char*>(bytes.data()) + 2, keyLength);
        const size_t size = 2 + keyLength + property->size_;
        value.values_.push_back(std::move(*property));
        value.size_ += size;
        if (value.values_.back().type_ == kObjectEnd) return;
        bytes = bytes.subspan(std::min(size, bytes.size()));
    }
}

void CAMFObject::Parser::ParseElements(CAMFObject& value, std::span<const uint8_t> bytes) {
    const uint32_t count = GetBE32(&bytes[1]);
    bytes = bytes.subspan(value.size_);
    while (!bytes.empty() && value.values_.size() < count) {
        std::optional<CAMFObject> element = Parse(bytes);
        if (!element) return;
        value.size_ += element->size_;
        bytes = bytes.subspan(std::min(element->size_, bytes.size()));
        value.values_.push_back(std::move(*element));
        if (value.values_.back().type_ == kObjectEnd) return;
    }
}
