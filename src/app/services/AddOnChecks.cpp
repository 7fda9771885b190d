/*
 * Finds add-on bundles by identifier and version, and warns about an outdated decoder component.
 * FindOldAddOn takes the identifier from the preferences, has FindBundlesWithIdentifier search two
 * library folders, and compares each bundle's version with the range in OldAddOn. The two
 * yes-or-no questions go through RevealOldAddOn, so asking also opens the file manager on a hit.
 * The decoder is looked up in the component registry instead.
 */
#include "app/services/AddOnChecks.h"

#include "app/services/SupportLinks.h"
#include "core/AppPreferences.h"
#include "core/SystemInfo.h"
#include "movies/decode/Components.h"
#include "platform/base/ApplicationFolder.h"
#include "platform/base/Files.h"
#include "platform/desktop/Desktop.h"
#include "ui/services/StandardAlerts.h"

#include <cstdlib>

namespace {

std::string ReadBundleText(const TFSSpec& bundle, const char* key) {
    const platform::PropertyValue value = platform::ReadBundleInfo(bundle.GetPOSIXPath())[key];
    // The value may be stored as a number or as text; both come back as text, and anything else as
    // empty text.
    if (const int64_t* number = value.As<int64_t>()) return std::to_string(*number);
    return value.As<std::string>() ? *value.As<std::string>() : std::string();
}

bool RevealOldAddOn(const OldAddOn& addOn) {
    const std::optional<TFSSpec> bundle = FindOldAddOn(addOn);
    if (bundle) platform::ShowInFileManager(bundle->GetPOSIXPath());
    return bundle.has_value();
}

}  // namespace

std::vector<TFSSpec> FindBundlesWithIdentifier(const std::string& identifier,
                                               const std::vector<TFSSpec>& folders) {
    std::vector<TFSSpec> bundles;
    for (const TFSSpec& folder : folders) {
        std::vector<std::string> names;
        // A folder that cannot be listed is skipped, and the search goes on with the next. Only
        // direct children are looked at.
        if (platform::ListFolder(folder.GetPOSIXPath(), names) != 0) continue;
        for (const std::string& name : names) {
            const TFSSpec bundle = folder.Child(name);
            if (bundle.IsFolder() && ReadBundleText(bundle, "CFBundleIdentifier") == identifier)
                bundles.push_back(bundle);
        }
    }
    return bundles;
}

std::optional<TFSSpec> FindOldAddOn(const OldAddOn& addOn) {
    const std::string identifier = GetAppPreferenceText(addOn.identifierKey);
    // Must stay ahead of the search: folders without an identifier read as empty text, so an empty
    // identifier would match them.
    if (identifier.empty()) return std::nullopt;
    const std::string library = std::string("/Library/") + addOn.folder;
    const char* const home = std::getenv("HOME");
    for (const TFSSpec& bundle :
         FindBundlesWithIdentifier(identifier, {TFSSpec(library), TFSSpec((home ? home : "") + library)})) {
        // Only the leading digits count: "503.1" gives 503, which is still in the range 1 to 503.
        // Text without digits gives 0, which lies outside both ranges.
        const long version = std::strtol(ReadBundleText(bundle, "CFBundleVersion").c_str(), nullptr, 10);
        if (version >= addOn.firstOldVersion && version <= addOn.lastOldVersion) return bundle;
    }
    return std::nullopt;
}

bool IsOldCodecComponentInstalled() {
    return RevealOldAddOn(kOldCodecComponent);
}

bool IsOldInputManagerInstalled() {
    return RevealOldAddOn(kOldInputManager);
}

void WarnAboutOldDecoderComponent() {
    constexpr uint32_t kFirstGoodVersion = 0x00030006;
    const Component decoder = FindNextComponent(nullptr, {FourCC("imdc"), FourCC("mpg4"), FourCC("Peri")});
    if (!decoder || decoder->version >= kFirstGoodVersion) return;
    const auto text = [](const char* key) { return CopyLocalizedStringFromBundle(key, "Perian"); };
    const TCFString page = BuildSupportLink("perian_update");
    // The suppression key contains the version limit, here 196614, so raising the limit brings the
    // alert back for those who switched it off.
    const int answer = RunStandardAlertWithButtons(
        {.style = kAlertWarning,
         .message = text("UPDATE_AVAILABLE_A"),
         .explanation = text("UPDATE_AVAILABLE_B"),
         .otherTitle = page.IsEmpty() ? page : text("MORE_INFO"),
         .harmlessButton = 1,
         .suppressionKey = std::to_string(kFirstGoodVersion) + " perian update warning"});
    if (answer == 2) OpenURLString(page);
}
