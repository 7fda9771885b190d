#include "import/readers/flv/CAMFObject.h"

#include "core/ByteReader.h"

#include <algorithm>
#include <bit>

/// Reads one tree. What is nested deeper, and what follows after very many values, doesn't parse.
struct CAMFObject::Parser {
    int depthLeft = 64;
    int valuesLeft = 200'000;

    std::optional<CAMFObject> Parse(ByteReader& in);
    bool ParseBody(CAMFObject& value, ByteReader& in);
    void ParseProperties(CAMFObject& value, ByteReader& in);
    void ParseElements(CAMFObject& value, ByteReader& in, uint32_t count);
};

std::optional<CAMFObject> CAMFObject::Parse(std::span<const uint8_t> bytes) {
    ByteReader in(bytes);
    return Parser().Parse(in);
}

const CAMFObject* CAMFObject::Find(std::string_view key) const {
    const auto found = std::ranges::find(keys_, key);
    return found == keys_.end() ? nullptr : &values_[size_t(found - keys_.begin())];
}

std::optional<CAMFObject> CAMFObject::Parser::Parse(ByteReader& in) {
    if (in.GetLeft() == 0 || depthLeft == 0 || valuesLeft == 0) return std::nullopt;
    --depthLeft;
    --valuesLeft;
    CAMFObject value;
    const size_t start = in.GetPosition();
    value.type_ = Type(in.U8());
    const bool parsed = ParseBody(value, in) && in.IsGood();
    value.size_ = in.GetPosition() - start;
    ++depthLeft;
    return parsed ? std::optional(std::move(value)) : std::nullopt;
}

bool CAMFObject::Parser::ParseBody(CAMFObject& value, ByteReader& in) {
    switch (value.type_) {
        case kNumber:
            value.number_ = std::bit_cast<double>(in.BE64());
            return true;
        case kDate:
            value.number_ = std::bit_cast<double>(in.BE64());
            in.Skip(2);  // time zone
            return true;
        case kBoolean:
            value.number_ = in.U8() != 0;
            return true;
        case kReference:
            in.Skip(2);
            return true;
        case kNull:
        case kUndefined:
        case kObjectEnd:
        case kUnsupported:
            return true;
        case kString:
            value.text_ = in.Text(in.BE16());
            return true;
        case kLongString:
        case kXMLDocument:
            value.text_ = in.Text(in.BE32());
            return true;
        case kTypedObject:
            in.Skip(in.BE16());  // the class
            if (!in.IsGood()) return false;
            ParseProperties(value, in);
            return true;
        case kECMAArray:
            in.Skip(4);  // its count may be wrong: the end mark counts
            if (!in.IsGood()) return false;
            ParseProperties(value, in);
            return true;
        case kObject:
            ParseProperties(value, in);
            return true;
        case kStrictArray:
            ParseElements(value, in, in.BE32());
            return true;
        default:
            return false;
    }
}

// The reader stays behind the last one that parses.
void CAMFObject::Parser::ParseProperties(CAMFObject& value, ByteReader& in) {
    while (in.GetLeft() >= 3) {
        ByteReader next = in;
        const std::string_view key = next.Text(next.BE16());
        if (!next.IsGood()) {
            in.Skip(2);
            continue;
        }
        std::optional<CAMFObject> property = Parse(next);
        if (!property) return;
        in = next;
        value.keys_.emplace_back(key);
        value.values_.push_back(std::move(*property));
        if (value.values_.back().type_ == kObjectEnd) return;
    }
}

void CAMFObject::Parser::ParseElements(CAMFObject& value, ByteReader& in, uint32_t count) {
    while (value.values_.size() < count) {
        ByteReader next = in;
        std::optional<CAMFObject> element = Parse(next);
        if (!element) return;
        in = next;
        value.values_.push_back(std::move(*element));
        if (value.values_.back().type_ == kObjectEnd) return;
    }
}
