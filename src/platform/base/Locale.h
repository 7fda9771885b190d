// The person's language and country, from the environment.
#pragma once

#include <string>
#include <vector>

namespace platform {

/// LC_ALL, LC_MESSAGES or LANG as "de_DE"; "en_US" when none of them names a language.
std::string GetUserLocale();

/// The languages to look texts up in, the dearest first: "pt_BR", "pt", "en". English always ends the list.
std::vector<std::string> GetUserLanguages();

}  // namespace platform
