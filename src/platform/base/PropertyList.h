// Property lists: values that are read from XML and binary files and written as both.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

namespace platform {

class PropertyValue;
using PropertyArray = std::vector<PropertyValue>;
using PropertyDictionary = std::map<std::string, PropertyValue>;
using PropertyData = std::vector<uint8_t>;
struct PropertyDate {
    double seconds;  // since 2001-01-01 GMT
    bool operator==(const PropertyDate&) const = default;
};

class PropertyValue {
public:
    using Variant = std::variant<std::monostate, bool, int64_t, double, std::string, PropertyDate,
                                 PropertyData, PropertyArray, PropertyDictionary>;

    PropertyValue();
    PropertyValue(const PropertyValue& other);
    PropertyValue(PropertyValue&& other) noexcept;
    PropertyValue& operator=(const PropertyValue& other);
    PropertyValue& operator=(PropertyValue&& other) noexcept;
    ~PropertyValue();
    PropertyValue(bool value) : value_(value) {}
    PropertyValue(int value) : value_(int64_t(value)) {}
    PropertyValue(int64_t value) : value_(value) {}
    PropertyValue(double value) : value_(value) {}
    PropertyValue(const char* text) : value_(std::string(text)) {}
    PropertyValue(std::string text) : value_(std::move(text)) {}
    PropertyValue(PropertyDate date) : value_(date) {}
    PropertyValue(PropertyData data) : value_(std::move(data)) {}
    PropertyValue(PropertyArray array) : value_(std::move(array)) {}
    PropertyValue(PropertyDictionary dictionary) : value_(std::move(dictionary)) {}

    bool IsEmpty() const { return value_.index() == 0; }
    template <class T>
    const T* As() const {
        return std::get_if<T>(&value_);
    }
    template <class T>
    T* As() {
        return std::get_if<T>(&value_);
    }
    /// The value under a key; null when this is no dictionary or has no such key.
    const PropertyValue* Find(const std::string& key) const;
    bool operator==(const PropertyValue&) const = default;

private:
    Variant value_;
};

/// Reads XML or binary, up to 256 MB; nothing when the bytes are no property list. An integer beyond 64 bits
/// becomes a real number.
std::optional<PropertyValue> ParsePropertyList(std::span<const uint8_t> bytes);
// Empty values are left out. XML keeps whole seconds of dates, and shows control characters as U+FFFD.
std::vector<uint8_t> WritePropertyListXML(const PropertyValue& value);

}  // namespace platform
