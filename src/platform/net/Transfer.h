// Sends things to servers: forms and files over HTTPS, files over FTP. Proxy and passive mode are the
// desktop's.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace platform {

struct TransferRequest {
    std::string address;                    // "https://…", or a folder "ftp://…"
    std::string user = {}, password = {};   // without a user none are sent
    std::vector<std::string> headers = {};  // "Name: value"
    /// HTTPS posts the body, the file and what stands behind it, as one. FTP stores the file in the folder.
    std::string body = {}, file = {}, behindFile = {};
    /// FTP: in place of a file of that name, once it is complete. Otherwise it gets a number behind its name.
    bool replaces = false;
    double longestTime = 0;  // seconds; 0: as long as bytes flow
};

/// For the caller to put into words.
enum class TransferError {
    kNone,
    kCancelled,
    kUnreadableFile,
    kUnknownServer,
    kNoAnswer,
    kConnectionLost,
    kNotSecure,
    kLoginRefused,
    kNoFolder,
    kNoRoom,
    kRefused,  // for a reason that only the server's status may tell
    kOther,
};

struct TransferResult {
    int32_t status = 0;  // 0 when the server has confirmed; kStatusCancelled cancelled, kStatusReadError the
                         // file can't be read
    TransferError error = TransferError::kNone;
    int32_t serverStatus = 0;         // of the last reply, by the rules of HTTP or FTP
    std::string reply = {};           // the body; longer ones than a megabyte fail
    std::string storedName = {};      // FTP: what the file is called there
    std::string incompleteFile = {};  // FTP: what may be left there of a failed or cancelled upload
};

/// Blocks until the end. The function is asked at least once a second, and ends the transfer with false. An
/// FTP server is then asked to delete what it has, for 5 s at most.
TransferResult RunTransfer(const TransferRequest& request,
                           const std::function<bool(int64_t sent, int64_t total)>& goOn);

/// As addresses and forms carry a value: all but letters, digits and "-._~" becomes %XX.
std::string EscapeForAddress(const std::string& text);

/// Shows a page in the person's browser.
bool OpenInBrowser(const std::string& address);

}  // namespace platform
