// Pages on the web: the help service's links, and what they tell about the program and the person's language.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"

/// Names the help service's host; there is none by default.
constexpr const char* kSupportLinkHostKey = "SupportLinkHost";

/// kErrNotFound when the text is no address that can be shown.
OSStatus OpenURLString(const TCFString& address);

/// Empty without a host. An empty key stands for the support page.
std::string BuildSupportLink(const std::string& key);
/// Tells the person when there is no host.
void OpenSupportLink(const std::string& key);
/// Says that a command needs the address of that setting.
void ShowAddressNotSetUpAlert(const char* settingKey);

std::string GetSupportCountryCode();
std::string GetSupportLanguageCode();  // "DE"
