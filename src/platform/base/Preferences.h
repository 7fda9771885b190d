// The person's choices: one property-list file for each domain in the configuration folder. Any thread, and
// several processes at once.
#pragma once

#include "platform/base/PropertyList.h"

#include <string>

namespace platform {

/// What is stored under the key; the empty value when there is nothing.
PropertyValue GetPreference(const std::string& domain, const std::string& key);

/// Stores one value, or removes the key for an empty one; what other processes stored stays. False when the
/// disk refuses: the value then holds for this process, and is written with the next one.
bool SetPreference(const std::string& domain, const std::string& key, const PropertyValue& value);

/// Writes what the disk refused before, and reads what other processes stored.
bool SynchronizePreferences(const std::string& domain);

/// Where all of the person's programs keep their settings.
std::string GetConfigurationFolder();

/// The domain's file, which need not exist. A file that cannot be read is set aside beside it.
std::string GetPreferencesPath(const std::string& domain);

}  // namespace platform
