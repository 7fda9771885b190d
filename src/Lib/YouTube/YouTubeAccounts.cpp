/*
 * Keeps each account as one keyring entry, whose attributes hold the prefixed user name and the
 * linked name and whose secret is the password. Listing the accounts first moves those that are
 * still in the preferences, reading them through KeyedArchive and storing them with the same
 * function as new ones. Entries are searched by service and account only, because the linked name
 * may differ; the full attributes are used to delete exactly one entry.
 */
#include "Lib/YouTube/YouTubeAccounts.h"

#include "core/AppPreferences.h"

namespace {

constexpr const char *kService = "service", *kAccount = "account", *kLinkedName = "linkedName";
constexpr const char *kOurService = "Kavel", *kOldAccounts = "YouTubeAccounts";
// The account prefix sets present entries apart from older ones under the bare user name, which
// MoveOldAccounts looks up and deletes.
const std::string kAccountPrefix = "YouTube - ", kLabelPrefix = "Kavel: YouTube";

platform::SecretAttributes AccountOf(const std::string& name) {
    return {{kService, kOurService}, {kAccount, name}};
}

std::string GetAttribute(const platform::Secret& secret, const char* name) {
    const auto place = secret.attributes.find(name);
    return place == secret.attributes.end() ? "" : place->second;
}

std::string GetPassword(const std::string& account) {
    const std::vector<platform::Secret> found = platform::FindSecrets(AccountOf(account));
    return found.empty() ? "" : found[0].password;
}

/// Reads archives whose objects stand in one list and name each other by their places in it.
class KeyedArchive {
public:
    explicit KeyedArchive(const platform::PropertyValue& preference) {
        const auto* const bytes = preference.As<platform::PropertyData>();
        // A preference that isn't data or can't be parsed leaves an empty value here instead of
        // failing.
        if (bytes) archive_ = platform::ParsePropertyList(*bytes).value_or(platform::PropertyValue());
    }
    const platform::PropertyValue* GetRoot() const {
        const platform::PropertyValue* const top = archive_.Find("$top");
        return top ? Follow(top->Find("root")) : nullptr;
    }
    // A reference is a dictionary whose CF$UID is a place in $objects: with the number 3 it stands
    // for the object at index 3. Anything malformed gives null, which GetList and GetText accept
    // as their object.
    const platform::PropertyValue* Follow(const platform::PropertyValue* reference) const {
        const platform::PropertyValue* const objects = archive_.Find("$objects");
        const platform::PropertyValue* const place = reference ? reference->Find("CF$UID") : nullptr;
        if (!objects || !objects->As<platform::PropertyArray>() || !place || !place->As<int64_t>())
            return nullptr;
        const auto& list = *objects->As<platform::PropertyArray>();
        // A negative number turns into a huge unsigned one, so the single comparison below covers
        // both ends of the list.
        const auto index = uint64_t(*place->As<int64_t>());
        return index < list.size() ? &list[index] : nullptr;
    }
    /// The objects under a key of an archived array or dictionary.
    std::vector<const platform::PropertyValue*> GetList(const platform::PropertyValue* object,
                                                        const char* key) const {
        const platform::PropertyValue* const list = object ? object->Find(key) : nullptr;
        std::vector<const platform::PropertyValue*> values;
        if (!list || !list->As<platform::PropertyArray>()) return values;
        // References that lead nowhere are kept as null, so that positions in NS.keys and
        // NS.objects still correspond.
        for (const auto& reference : *list->As<platform::PropertyArray>())
            values.push_back(Follow(&reference));
        return values;
    }
    std::string GetText(const platform::PropertyValue* object, const char* key) const {
        const platform::PropertyValue* const value = object ? Follow(object->Find(key)) : nullptr;
        // "$null" is the archive's way of writing an absent object and counts as empty text.
        return value && value->As<std::string>() && *value->As<std::string>() != "$null"
                   ? *value->As<std::string>()
                   : "";
    }

private:
    platform::PropertyValue archive_;
};

/// Older versions listed the accounts in the preferences and kept the passwords under the bare user names.
/// The list stays until every account with a password is moved.
void MoveOldAccounts() {
    const platform::PropertyValue old = GetAppPreference(kOldAccounts);
    // Runs at each listing of the accounts, and ends here once the old preference is gone.
    if (old.IsEmpty()) return;
    const KeyedArchive archive(old);
    const platform::PropertyValue* const root = archive.GetRoot();
    // An archived dictionary is two parallel lists; the key at i belongs to the value at i.
    const auto keys = archive.GetList(root, "NS.keys"), values = archive.GetList(root, "NS.objects");
    bool allMoved = true;
    for (size_t i = 0; i < std::min(keys.size(), values.size()); ++i) {
        if (!keys[i] || *keys[i] != platform::PropertyValue(kOldAccounts)) continue;
        for (const platform::PropertyValue* record : archive.GetList(values[i], "NS.objects")) {
            const std::string user = archive.GetText(record, "Username");
            const std::string password = user.empty() ? "" : GetPassword(user);
            // Without a password there is nothing to move, and the record doesn't hold back the
            // removal of the list. This also skips accounts that an earlier, partly successful run
            // has moved, since their old entry is deleted.
            if (password.empty()) continue;
            const YouTubeAccount account{user, archive.GetText(record, "YouTubeLinkedName")};
            // The old entry goes only once the keyring has the new one. Any other outcome keeps
            // both the entry and the list for another try at the next listing.
            if (AddYouTubeAccountToKeychain(account, password) == platform::SecretStore::kKeyring)
                platform::DeleteSecret(AccountOf(user));
            else
                allMoved = false;
        }
    }
    if (allMoved) SetAppPreference(kOldAccounts, {});
}

}  // namespace

platform::SecretStore AddYouTubeAccountToKeychain(const YouTubeAccount& account, const TCFString& password) {
    const std::string user = account.userName.GetUTF8CString();
    platform::Secret secret{.label = kLabelPrefix + " (" + user + ")",
                            .attributes = AccountOf(kAccountPrefix + user),
                            .password = password.GetUTF8CString()};
    // Searched before the linked name joins the attributes, so that entries with any linked name
    // are found.
    const std::vector<platform::Secret> before = platform::FindSecrets(secret.attributes);
    secret.attributes[kLinkedName] = account.linkedName.GetUTF8CString();
    const platform::SecretStore store = platform::StoreSecret(secret);
    // Returning here leaves the previous entries and their password untouched.
    if (store == platform::SecretStore::kRefused) return store;
    for (const platform::Secret& old : before) {
        // An entry with equal attributes is the one just stored and must stay. If the linked name
        // changes from "A" to "B", the entry with "A" is deleted here; otherwise the user would be
        // listed twice.
        if (old.attributes != secret.attributes) platform::DeleteSecret(old.attributes);
    }
    return store;
}

bool DeleteYouTubeAccountFromKeychain(const TCFString& userName) {
    bool isDeleted = false;
    // One user may have several entries with different linked names. Each is tried, even after a
    // success, and one deletion is enough for true.
    for (const platform::Secret& secret :
         platform::FindSecrets(AccountOf(kAccountPrefix + userName.GetUTF8CString())))
        isDeleted |= platform::DeleteSecret(secret.attributes);
    return isDeleted;
}

TCFString GetYouTubeAccountPassword(const TCFString& userName) {
    return GetPassword(kAccountPrefix + userName.GetUTF8CString());
}

std::vector<YouTubeAccount> CopyYouTubeAccountsFromKeychain() {
    // Comes before the search, so that accounts moved just now are already in the result.
    MoveOldAccounts();
    std::vector<YouTubeAccount> accounts;
    for (const platform::Secret& secret : platform::FindSecrets({{kService, kOurService}})) {
        if (!secret.label.starts_with(kLabelPrefix)) continue;
        const std::string name = GetAttribute(secret, kAccount);
        // Leaves out entries of another form, those without a user name after the prefix, and
        // those without a password. "YouTube - anna" passes and is listed as "anna".
        if (!name.starts_with(kAccountPrefix) || name == kAccountPrefix || secret.password.empty()) continue;
        accounts.push_back({name.substr(kAccountPrefix.size()), GetAttribute(secret, kLinkedName)});
    }
    return accounts;
}
