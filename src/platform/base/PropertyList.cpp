/*
 * Tells the two forms of a property list apart by their first six bytes and hands the whole input
 * to the matching reader. A lookup by key copies nothing: its pointer leads into the dictionary
 * and is valid only while that entry lives.
 */
#include "platform/base/PropertyList.h"

#include "platform/base/PropertyListFormats.h"

#include <algorithm>

namespace platform {

PropertyValue::PropertyValue() = default;
PropertyValue::PropertyValue(const PropertyValue&) = default;
PropertyValue::PropertyValue(PropertyValue&&) noexcept = default;
PropertyValue& PropertyValue::operator=(const PropertyValue&) = default;
PropertyValue& PropertyValue::operator=(PropertyValue&&) noexcept = default;
PropertyValue::~PropertyValue() = default;

const PropertyValue* PropertyValue::Find(const std::string& key) const {
    const auto* dictionary = As<PropertyDictionary>();
    if (!dictionary) return nullptr;
    const auto entry = dictionary->find(key);
    return entry == dictionary->end() ? nullptr : &entry->second;
}

std::optional<PropertyValue> ParsePropertyList(std::span<const uint8_t> bytes) {
    constexpr size_t kMaxFileSize = 256 << 20;
    constexpr std::string_view kBinary = "bplist";
    if (bytes.size() > kMaxFileSize) return std::nullopt;
    // Input shorter than the mark, even an empty one, goes to the XML reader, which then decides.
    const bool isBinary =
        bytes.size() >= kBinary.size() && std::equal(kBinary.begin(), kBinary.end(), bytes.begin());
    return isBinary ? ParseBinaryPropertyList(bytes) : ParseXMLPropertyList(bytes);
}

}  // namespace platform
