// The application folder and its bundles, found from the place of the code itself:
//
//     Kavel/Contents/Info.plist
//     Kavel/Contents/Linux/…        code
//     Kavel/Contents/Resources/…    texts, layouts, pictures, further bundles
#pragma once

#include "platform/base/PropertyList.h"

#include <string>

namespace platform {

/// The folder three path levels above the loaded image that contains the address; empty when there is none.
std::string FindBundleOfAddress(const void* address);
/// The application folder.
const std::string& GetMainBundle();
/// The bundle's Info.plist; empty when it has none.
PropertyDictionary ReadBundleInfo(const std::string& bundle);

/// Loads the code of a bundle, Contents/Linux/NAME.so after the name of its folder, and looks up an entry
/// point. Null when either is missing. Code that was loaded stays.
void* FindBundleFunction(const std::string& bundle, const char* name);
/// The same for a library that is no bundle.
void* FindLibraryFunction(const std::string& path, const char* name);

/// The text of a key in the bundle's table Resources/LANGUAGE.lproj/TABLE.strings; empty when it is missing.
/// The languages are the user's, chosen once; what they lack comes in English.
std::string FindBundleText(const std::string& bundle, const std::string& table, const std::string& key);

/// The entries of a table: lines of "key" = "text"; with C's comments and escapes. A line that is none of
/// them is skipped and counted.
std::map<std::string, std::string> ParseTextTable(std::string_view file, int* faults = nullptr);

}  // namespace platform
