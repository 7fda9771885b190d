// Typed access to a property-list dictionary. A getter answers false, and an empty out value, when the key is
// missing or holds another type.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"
#include "platform/base/PropertyList.h"

class TCFDictionary {
public:
    TCFDictionary() = default;
    explicit TCFDictionary(platform::PropertyDictionary values) : values_(std::move(values)) {}
    /// The dictionary of a property-list file of up to 256 MB, XML or binary; empty when there is none.
    static TCFDictionary FromFile(const TFSSpec& location, int64_t leastSize = 0);

    bool IsEmpty() const { return values_.empty(); }
    bool GetString(const std::string& key, TCFString& out) const;
    bool GetSInt32(const std::string& key, int32_t& out) const;
    bool GetSInt64(const std::string& key, int64_t& out) const;
    bool GetDictionary(const std::string& key, TCFDictionary& out) const;
    bool GetAbsoluteTime(const std::string& key, double& out) const;
    platform::PropertyArray GetArray(const std::string& key) const;
    void Set(const std::string& key, platform::PropertyValue value) { values_[key] = std::move(value); }

    const platform::PropertyDictionary& GetValues() const { return values_; }

private:
    platform::PropertyDictionary values_;
};
