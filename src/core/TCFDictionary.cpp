#include "core/TCFDictionary.h"

#include "platform/base/Files.h"

#include <cmath>

namespace {

constexpr size_t kMaxFileSize = 256 << 20;

template <class T>
const T* Find(const platform::PropertyDictionary& values, const std::string& key) {
    const auto entry = values.find(key);
    return entry == values.end() ? nullptr : entry->second.As<T>();
}

}  // namespace

TCFDictionary TCFDictionary::FromFile(const TFSSpec& location, int64_t leastSize) {
    std::vector<uint8_t> bytes;
    if (platform::ReadWholeFile(location.GetPOSIXPath(), bytes, kMaxFileSize) != 0) return {};
    if (int64_t(bytes.size()) < leastSize) return {};
    std::optional<platform::PropertyValue> list = platform::ParsePropertyList(bytes);
    auto* values = list ? list->As<platform::PropertyDictionary>() : nullptr;
    return values ? TCFDictionary(std::move(*values)) : TCFDictionary();
}

bool TCFDictionary::GetString(const std::string& key, TCFString& out) const {
    const auto* text = Find<std::string>(values_, key);
    out = text ? TCFString(*text) : TCFString();
    return text;
}

bool TCFDictionary::GetSInt32(const std::string& key, int32_t& out) const {
    int64_t number = 0;
    const bool fits = GetSInt64(key, number) && number >= INT32_MIN && number <= INT32_MAX;
    out = fits ? int32_t(number) : 0;
    return fits;
}

bool TCFDictionary::GetSInt64(const std::string& key, int64_t& out) const {
    out = 0;
    if (const auto* integer = Find<int64_t>(values_, key)) {
        out = *integer;
        return true;
    }
    const auto* real = Find<double>(values_, key);
    if (!real || !(std::trunc(*real) >= -0x1p63 && *real < 0x1p63)) return false;
    out = int64_t(*real);
    return true;
}

bool TCFDictionary::GetDictionary(const std::string& key, TCFDictionary& out) const {
    const auto* dictionary = Find<platform::PropertyDictionary>(values_, key);
    out = dictionary ? TCFDictionary(*dictionary) : TCFDictionary();
    return dictionary;
}

bool TCFDictionary::GetAbsoluteTime(const std::string& key, double& out) const {
    const auto* date = Find<platform::PropertyDate>(values_, key);
    out = date ? date->seconds : 0;
    return date;
}

platform::PropertyArray TCFDictionary::GetArray(const std::string& key) const {
    const auto* array = Find<platform::PropertyArray>(values_, key);
    return array ? *array : platform::PropertyArray();
}
