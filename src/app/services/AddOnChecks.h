// Old add-ons of other makers that are known to break the program.
#pragma once

#include "core/files/TFSSpec.h"

#include <optional>
#include <vector>

/// Bundles of one identifier, and the versions of them that are too old.
struct OldAddOn {
    const char* identifierKey;  // the preference that holds the identifier; none is known by default
    const char* folder;         // in the system's and in the person's library
    int firstOldVersion, lastOldVersion;
};
constexpr OldAddOn kOldCodecComponent{"OldCodecBundleIdentifier", "QuickTime", 1, 503};
constexpr OldAddOn kOldInputManager{"OldInputManagerBundleIdentifier", "InputManagers/SIMBL", 8, 8};

std::vector<TFSSpec> FindBundlesWithIdentifier(const std::string& identifier,
                                               const std::vector<TFSSpec>& folders);
std::optional<TFSSpec> FindOldAddOn(const OldAddOn& addOn);

// Both show what they find in the file manager.
bool IsOldCodecComponentInstalled();
bool IsOldInputManagerInstalled();

/// An alert that can be switched off; the program starts in any case.
void WarnAboutOldDecoderComponent();
