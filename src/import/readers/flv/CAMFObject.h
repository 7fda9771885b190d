// Values of the Action Message Format, version 0: what the script tags of FLV files hold.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class CAMFObject {
public:
    enum Type : uint8_t {
        kNumber = 0,
        kBoolean = 1,
        kString = 2,
        kObject = 3,
        kNull = 5,
        kUndefined = 6,
        kReference = 7,
        kECMAArray = 8,
        kObjectEnd = 9,
        kStrictArray = 10,
        kDate = 11,
        kLongString = 12,
        kUnsupported = 13,
        kXMLDocument = 15,
        kTypedObject = 16,
    };

    /// The value at the start of the bytes. Of a list that is cut off, the part that is there.
    static std::optional<CAMFObject> Parse(std::span<const uint8_t> bytes);

    Type GetType() const { return type_; }
    double GetNumber() const { return number_; }  // also a Boolean's 0 or 1, and a date's milliseconds
    const std::string& GetString() const { return text_; }
    /// The first value under this key; null when there is none.
    const CAMFObject* Find(std::string_view key) const;
    size_t GetEncodedSize() const { return size_; }

private:
    struct Parser;

    Type type_ = kNull;
    double number_ = 0;
    std::string text_;
    std::vector<std::string> keys_;
    std::vector<CAMFObject> values_;  // of the keys, or of a strict array
    size_t size_ = 1;
};
