// The person's accounts at the video-sharing service. They live in the keyring and nowhere else.
#pragma once

#include "core/text/TCFString.h"
#include "platform/secrets/Secrets.h"

#include <vector>

struct YouTubeAccount {
    TCFString userName;
    TCFString linkedName = {};  // the channel's; may be empty
    bool operator==(const YouTubeAccount&) const = default;
};

/// All accounts with a password. The first call also moves accounts that older versions kept in the
/// preferences.
std::vector<YouTubeAccount> CopyYouTubeAccountsFromKeychain();
/// Replaces an account of that user name; the old password goes only when the new one is kept.
platform::SecretStore AddYouTubeAccountToKeychain(const YouTubeAccount& account, const TCFString& password);
bool DeleteYouTubeAccountFromKeychain(const TCFString& userName);
TCFString GetYouTubeAccountPassword(const TCFString& userName);  // empty without one
