/*
 * Uploads a film by FTP and keeps the passwords for it in the keyring. StartFTPUpload fills a
 * request and starts a BackgroundTransfer whose callbacks write into the caller's UploadProgress;
 * both the normal end and a cancellation go through End, which drops the transfer. The free
 * functions build addresses from typed text and find, store or delete passwords. They share
 * MakeAttributes, so a server's name is always reduced to the same form before a search.
 */
#include "Lib/YouTube/FTPClient.h"

#include "core/Errors.h"
#include "core/Texts.h"
#include "platform/secrets/Secrets.h"

#include <algorithm>

namespace {

constexpr std::string_view kScheme = "ftp://";

/// What a person types as a server or a folder: "/" parts names, everything else belongs to them.
std::string EscapeParts(const std::string& text) {
    std::string escaped;
    for (char c : text) {
        // A colon may precede a port and brackets may enclose an IPv6 address, so these pass
        // unescaped together with the slash.
        const bool isPart = std::string_view("/:[]").find(c) != std::string_view::npos;
        escaped += isPart ? std::string(1, c) : platform::EscapeForAddress({c});
    }
    return escaped;
}

bool HasScheme(const std::string& text) {
    return TCFString(text.substr(0, kScheme.size())).Compare(std::string(kScheme), TCFString::kIgnoreCase) ==
           0;
}

/// The way keyrings know passwords of servers.
platform::SecretAttributes MakeAttributes(const TCFString& server, const TCFString& user) {
    std::string name = server.GetUTF8CString();
    if (const size_t scheme = name.find("://"); scheme != std::string::npos) name.erase(0, scheme + 3);
    if (name.ends_with('/')) name.pop_back();
    return {{"protocol", "ftp"}, {"server", name}, {"user", user.GetUTF8CString()}};
}

/// Ours stands beside one that the file manager keeps for the same account.
platform::SecretAttributes MakeOwnAttributes(const TCFString& server, const TCFString& user) {
    platform::SecretAttributes attributes = MakeAttributes(server, user);
    // The extra attribute makes our entry distinct, while a search with MakeAttributes alone can
    // still find it.
    attributes.emplace("application", "Kavel");
    return attributes;
}

/// What the person should know of an upload that has ended.
void Describe(const platform::TransferResult& result, const TCFString& name, bool replaces,
              UploadProgress& progress) {
    const auto show = [](const std::string& file) { return TCFString::FromDamagedUTF8(file); };
    progress.errorMessage = DescribeTransferError(result);
    if (!result.incompleteFile.empty())
        progress.errorMessage += " " + GetText(texts::kIncompleteOnServer, show(result.incompleteFile));
    // A different name is worth a note only if replacing was asked for; otherwise a numbered name
    // is the expected outcome.
    if (replaces && result.error == platform::TransferError::kNone && show(result.storedName) != name)
        progress.note = GetText(texts::kNotReplacedOnServer, name, show(result.storedName));
}

}  // namespace

bool FTPClient::StartFTPUpload(const TFSSpec& file, const TCFString& address, const TCFString& user,
                               const TCFString& password, bool replaces, UploadProgress& progress) {
    // Returns before progress is touched, since it may be the one that the running upload is
    // writing to.
    if (address.IsEmpty() || upload_) return false;
    const std::string folder = address.GetUTF8CString();
    platform::TransferRequest request{
        .address = (folder.find("://") == std::string::npos ? std::string(kScheme) : "") + folder,
        .user = user.GetUTF8CString(),
        .password = password.GetUTF8CString(),
        .file = file.GetPOSIXPath(),
        .replaces = replaces};

    progress = {.isActive = true, .totalBytes = file.GetForkSize()};
    try {
        upload_ = std::make_unique<BackgroundTransfer>(
            std::move(request),
            [&progress](int64_t sent, int64_t total) {
                progress.bytesSent = sent;
                progress.totalBytes = total;
            },
            [this, &progress, name = file.GetName(), replaces](const platform::TransferResult& result) {
                // Progress calls are merged and may miss the last bytes, so success sets the full
                // count here.
                if (result.status == 0) progress.bytesSent = progress.totalBytes;
                Describe(result, name, replaces, progress);
                // A server reply from 400 up tells more than the transfer's status: status 9 with
                // reply 550 gives 550, with reply 0 it gives 9. A negative status is kept as it
                // is.
                const bool isRefused = result.status > 0 && result.serverStatus >= 400;
                End(progress, isRefused ? result.serverStatus : result.status);
            });
    } catch (const LException&) {
        // Nothing has started, so the progress must not stay active.
        progress = {};
        return false;
    }
    // The callbacks arrive through the main loop and so can't run before this function has
    // returned; setting these fields after the start is early enough.
    progress_ = &progress;
    done_ = false;
    return true;
}

void FTPClient::End(UploadProgress& progress, int32_t result) {
    // Destroying the transfer also marks it as cancelled, so no later callback reaches progress.
    // After a normal end this happens inside the transfer's own callback, which BackgroundTransfer
    // has moved out of its State beforehand.
    upload_ = nullptr;
    done_ = true;
    progress.result = result;
    progress.isActive = false;
}

void FTPClient::CancelFTPUpload() {
    // progress_ is valid whenever upload_ is set, as StartFTPUpload sets both.
    if (upload_) End(*progress_, 0);
}

TCFString MakeFTPAddress(const TCFString& server, int32_t port, const TCFString& folder) {
    if (server.IsEmpty()) return {};  // else the film's name would be taken for the server's
    std::string address = EscapeParts(server.GetUTF8CString());
    if (!HasScheme(address)) address.insert(0, kScheme);
    if (port != 0 && port != 21) {
        if (address.ends_with('/')) address.pop_back();
        address += ":" + std::to_string(port);
    }
    if (folder.IsEmpty()) return address;
    std::string path = EscapeParts(folder.GetUTF8CString());
    if (path.starts_with('/')) path.erase(0, 1);
    return address + (address.ends_with('/') ? "" : "/") + path;
}

TCFString CopyFTPPassword(const TCFString& server, const TCFString& user) {
    if (server.IsEmpty() || user.IsEmpty()) return {};
    // One search: a person who doesn't want to unlock the keyring is asked only once.
    const std::vector<platform::Secret> found = platform::FindSecrets(MakeAttributes(server, user));
    // Only an entry whose attributes are exactly ours matches here. Failing that, the first entry
    // of another program serves.
    const auto own = std::ranges::find(found, MakeOwnAttributes(server, user), &platform::Secret::attributes);
    if (own != found.end()) return own->password;
    return found.empty() ? TCFString() : found[0].password;
}

platform::SecretStore StoreFTPPassword(const TCFString& server, const TCFString& user,
                                       const TCFString& password) {
    const platform::SecretAttributes attributes = MakeOwnAttributes(server, user);
    return platform::StoreSecret({.label = attributes.at("user") + "@" + attributes.at("server"),
                                  .attributes = attributes,
                                  .password = password.GetUTF8CString()});
}

bool DeleteFTPPassword(const TCFString& server, const TCFString& user) {
    return platform::DeleteSecret(MakeOwnAttributes(server, user));
}
