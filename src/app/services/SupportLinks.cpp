/*
 * Builds links to the help service and opens them in the browser. The host comes from the
 * preferences; without one BuildSupportLink gives empty text, which OpenSupportLink turns into an
 * alert that names the setting. The country and language codes go into each link as parameters.
 */
#include "app/services/SupportLinks.h"

#include "core/AppPreferences.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "platform/net/Transfer.h"
#include "ui/services/StandardAlerts.h"

OSStatus OpenURLString(const TCFString& address) {
    return platform::OpenInBrowser(address.GetUTF8CString()) ? noErr : kErrNotFound;
}

std::string BuildSupportLink(const std::string& key) {
    const std::string host = GetAppPreferenceText(kSupportLinkHostKey);
    if (host.empty()) return {};
    return "https://" + host +
           "/faq_links?key=" + platform::EscapeForAddress(key.empty() ? "qz51_support" : key) +
           "&buildnumber=" + std::to_string(GetBuildNumber()) +
           "&country=" + platform::EscapeForAddress(GetSupportCountryCode()) +
           "&language=" + GetSupportLanguageCode();
}

void OpenSupportLink(const std::string& key) {
    const std::string link = BuildSupportLink(key);
    if (link.empty()) return ShowAddressNotSetUpAlert(kSupportLinkHostKey);
    OpenURLString(link);
}

void ShowAddressNotSetUpAlert(const char* settingKey) {
    RunStandardAlert(kAlertInformation, GetText(texts::kAddressNotSetUp),
                     GetText(texts::kAddressNotSetUpAdvice, settingKey));
}

std::string GetSupportCountryCode() {
    const std::string locale = GetAppleLocale().GetUTF8CString();
    if (locale == "en_US") return "us";
    // "de_DE" gives "de"; a locale shorter than two characters gives "en".
    return locale.size() >= 2 ? locale.substr(0, 2) : "en";
}

std::string GetSupportLanguageCode() {
    const TCFString code = GetText(texts::kLocalization);
    // Only two-letter codes are passed on, in capitals: "de" becomes "DE", while a longer one such
    // as "pt-BR" becomes "EN".
    return code.GetLength() == 2 ? code.ToUpper().GetUTF8CString() : "EN";
}
