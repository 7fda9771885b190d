#include "Lib/YouTube/FTPClient.h"

#include "core/Errors.h"
#include "platform/secrets/Secrets.h"

#include <filesystem>
#include <map>

namespace {

constexpr std::string_view kScheme = "ftp://";

/// What a person types as a server or a folder: "/" parts names, everything else belongs to them.
std::string EscapeParts(const std::string& text) {
    std::string escaped;
    for (char c : text) {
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
    attributes.emplace("application", "Kavel");
    return attributes;
}

/// Where the file goes. Films of one name from several folders don't replace each other.
std::string ChooseAddress(std::string folder, const TFSSpec& file) {
    static std::map<std::string, std::string> files;  // by address, since the program began
    if (HasScheme(folder)) folder.erase(0, kScheme.size());
    if (folder.find("://") == std::string::npos) folder.insert(0, kScheme);  // one spelling for one place
    if (!folder.ends_with('/')) folder += '/';
    const std::filesystem::path name(file.GetNameBytes());
    std::string address = folder + platform::EscapeForAddress(name);
    for (int i = 1; files.try_emplace(address, file.GetPOSIXPath()).first->second != file.GetPOSIXPath(); ++i)
        address = folder + platform::EscapeForAddress(name.stem().string() + "[" + std::to_string(i) + "]" +
                                                      name.extension().string());
    return address;
}

}  // namespace

bool FTPClient::StartFTPUpload(const TFSSpec& file, const TCFString& address, const TCFString& user,
                               const TCFString& password, UploadProgress& progress) {
    if (address.IsEmpty() || upload_) return false;
    platform::TransferRequest request{.address = ChooseAddress(address.GetUTF8CString(), file),
                                      .user = user.GetUTF8CString(),
                                      .password = password.GetUTF8CString(),
                                      .file = file.GetPOSIXPath()};

    progress = {.isActive = true, .totalBytes = file.GetForkSize()};
    try {
        upload_ = std::make_unique<BackgroundTransfer>(
            std::move(request),
            [&progress](int64_t sent, int64_t total) {
                progress.bytesSent = sent;
                progress.totalBytes = total;
            },
            [this, &progress](const platform::TransferResult& result) {
                const bool isRefused = result.status > 0 && result.serverStatus >= 400;
                End(progress, isRefused ? result.serverStatus : result.status, result.message);
            });
    } catch (const LException&) {
        progress = {};
        return false;
    }
    progress_ = &progress;
    done_ = false;
    return true;
}

void FTPClient::End(UploadProgress& progress, int32_t result, const std::string& message) {
    upload_ = nullptr;
    done_ = true;
    progress.result = result;
    progress.errorMessage = message;
    progress.isActive = false;
}

void FTPClient::CancelFTPUpload() {
    if (upload_) End(*progress_, 0, {});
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
    for (const auto& attributes : {MakeOwnAttributes(server, user), MakeAttributes(server, user)}) {
        const std::vector<platform::Secret> found = platform::FindSecrets(attributes);
        if (!found.empty()) return found[0].password;
    }
    return {};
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
