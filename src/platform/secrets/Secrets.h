// Passwords in the desktop's keyring. Where there is no keyring they are kept in memory until the program
// ends; they are never written to a file. A keyring that doesn't answer is given up after some seconds; a
// person whom it asks to unlock it has all the time there is.
#pragma once

#include <cstdint>
#include <map>
#include <stop_token>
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
/// How its thread looks for secrets while it lives. Elsewhere the person may be asked to unlock the keyring,
/// and the search waits for the answer.
class KeyringAccess {
public:
    /// Without `mayUnlock` nobody is asked. The token ends a wait, and takes the question away.
    explicit KeyringAccess(bool mayUnlock, std::stop_token isCancelled = {});
    ~KeyringAccess();
    KeyringAccess(const KeyringAccess&) = delete;

    /// Something that was looked for has stayed locked, or the keyring doesn't answer.
    bool HasMetLock() const { return hasMetLock_; }

private:
    friend std::vector<Secret> FindSecrets(const SecretAttributes&);

    KeyringAccess* const outer_;
    const bool mayUnlock_;
    const std::stop_token isCancelled_;
    bool hasMetLock_ = false;
};

/// Forgets the one with exactly these attributes; false when it is still there or never was.
bool DeleteSecret(const SecretAttributes& attributes);

}  // namespace platform
