// Passwords in the desktop's keyring. Where there is no keyring they are kept in memory until the program
// ends; they are never written to a file.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace platform {

using SecretAttributes = std::map<std::string, std::string>;

struct Secret {
    std::string label;            // what keyring managers show
    SecretAttributes attributes;  // what it is found by; no secrets in here
    std::string password;
};

enum class SecretStore { kKeyring, kMemory, kRefused };

/// Replaces the one with exactly these attributes. Any thread; the keyring may ask the person to unlock it.
SecretStore StoreSecret(const Secret& secret);
/// Those that have at least these attributes.
std::vector<Secret> FindSecrets(const SecretAttributes& attributes);
/// Forgets the one with exactly these attributes; false when it is still there or never was.
bool DeleteSecret(const SecretAttributes& attributes);

}  // namespace platform
