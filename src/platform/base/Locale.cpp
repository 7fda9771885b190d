#include "platform/base/Locale.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <sstream>

namespace platform {

namespace {

// "de_DE.UTF-8@euro" → "de_DE"; empty for the locales without a language.
std::string WithoutCharset(const std::string& locale) {
    const std::string name = locale.substr(0, locale.find_first_of(".@"));
    const bool isPlain =
        std::all_of(name.begin(), name.end(), [](unsigned char c) { return std::isalnum(c) || c == '_'; });
    return name == "C" || name == "POSIX" || !isPlain ? "" : name;
}

// The first variable that is set decides, also when it stands for no language.
std::string NamedLocale() {
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        if (const char* value = std::getenv(variable); value && *value) return WithoutCharset(value);
    }
    return {};
}

}  // namespace

std::string GetUserLocale() {
    const std::string locale = NamedLocale();
    return locale.empty() ? "en_US" : locale;
}

std::vector<std::string> GetUserLanguages() {
    std::vector<std::string> languages;
    const auto add = [&](const std::string& language) {
        if (language.empty()) return;
        languages.push_back(language);
        if (const size_t country = language.find('_'); country != language.npos) {
            languages.push_back(language.substr(0, country));
        }
    };
    if (const std::string locale = NamedLocale(); !locale.empty()) {
        const char* preferred = std::getenv("LANGUAGE");
        std::istringstream list(preferred ? preferred : "");
        for (std::string language; std::getline(list, language, ':');) add(WithoutCharset(language));
        add(locale);
    }
    add("en");
    return languages;
}

}  // namespace platform
