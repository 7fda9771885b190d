// Uploads by FTP, for Transfer.cpp; CurlTransfer.h has the function.
#include "platform/base/Preferences.h"
#include "platform/base/Status.h"
#include "platform/base/Volumes.h"
#include "platform/net/CurlTransfer.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>
#include <utility>

namespace platform {
namespace {

using Clock = std::chrono::steady_clock;

/// Of the desktops only KDE lets people switch it off, in its connection preferences.
bool WantsPassiveFTP() {
    std::ifstream settings(GetConfigurationFolder() + "/kio_ftprc");
    for (std::string line; std::getline(settings, line);)
        if (line == "DisablePassiveMode=true") return false;
    return true;
}

/// A name as it can stand in a command: a line break would begin a new one.
std::string MakeServerName(const std::string& file) {
    std::string name = std::filesystem::path(file).filename();
    std::ranges::replace_if(
        name, [](char c) { return uint8_t(c) < 0x20 || c == 0x7F; }, '_');
    return name;
}

/// Whether another try with less encryption may succeed. Refusals that have nothing to do with it may not:
/// the password would go out in the clear for nothing.
bool MayComeFromTLS(CURLcode code, int32_t serverStatus, bool isAnonymous) {
    if (serverStatus == 0) return false;  // the server never spoke
    switch (code) {
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_USE_SSL_FAILED:
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR:
        case CURLE_GOT_NOTHING:
        case CURLE_PARTIAL_FILE:
        case CURLE_OPERATION_TIMEDOUT:
        case CURLE_FTP_WEIRD_SERVER_REPLY:
        case CURLE_FTP_WEIRD_PASV_REPLY:
        case CURLE_FTP_WEIRD_227_FORMAT:
            return true;
        case CURLE_LOGIN_DENIED:  // some let only users with a password encrypt
            return isAnonymous;
        default:
            constexpr int32_t kDataConnectionReplies[] = {425, 426, 431, 521, 522, 533, 534, 535, 536};
            return std::ranges::count(kDataConnectionReplies, serverStatus) > 0;
    }
}

/// Else a slow server still receives megabytes when all seems to be sent, and curl waits for only a minute
/// for its answer.
int KeepLittleUnsent(void*, curl_socket_t connection, curlsocktype) {
    constexpr int kMost = 128 * 1024;
    setsockopt(connection, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &kMost, sizeof kMost);
    return CURL_SOCKOPT_OK;
}

/// Held from the look for a free name until the server has made the file. Two programs of this machine that
/// upload at the same time would else choose the same name, and mix their films in one file. Only one socket
/// can have that name, whoever runs the program and wherever its settings are.
class NamingLock {
public:
    explicit NamingLock(const CurlTransfer::GoOn& goOn)
        : socket_(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        constexpr std::chrono::seconds kLongest(10);  // the other one's server may hang
        const Clock::time_point end = Clock::now() + kLongest;
        constexpr sockaddr_un kName{AF_UNIX, "\0Kavel uploads"};  // which is no file
        while (bind(socket_, reinterpret_cast<const sockaddr*>(&kName), sizeof kName) != 0 &&
               errno == EADDRINUSE && Clock::now() < end && (!goOn || goOn(0, 0)))
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    ~NamingLock() { Release(); }
    NamingLock(const NamingLock&) = delete;

    void Release() {
        if (socket_ >= 0) close(std::exchange(socket_, -1));
    }

private:
    int socket_;
};

/// Stores one file under a name that is free, or in place of the one of its name. What doesn't become whole
/// is deleted again.
class FTPUpload {
public:
    FTPUpload(const TransferRequest& request, UploadBytes& bytes, const CurlTransfer::GoOn& goOn)
        : request_(request), bytes_(bytes), goOn_(goOn) {
        if (!request_.address.ends_with('/')) request_.address += '/';
    }
    TransferResult Run();

private:
    enum class Storing { kNotAsked, kAsked, kAccepted, kRefused };

    template <class Prepare>
    TransferResult Ask(const std::string& name, Prepare prepare);
    TransferResult ListNames();
    bool IsTaken(const std::string& name);
    bool Command(std::initializer_list<std::string> commands);
    TransferResult Store(const std::string& name);
    TransferResult StoreUnderFreeName(const std::string& name, int firstNumber);
    bool Delete(const std::string& name);
    static int WatchStoring(CURL*, curl_infotype type, char* text, size_t length, void* upload);

    TransferRequest request_;
    UploadBytes& bytes_;
    CurlTransfer::GoOn goOn_;
    std::unique_ptr<CurlTransfer> connection_ = std::make_unique<CurlTransfer>();
    // Lowered when a server can't do it: many have trouble with encrypted data connections.
    long encryption_ = CURLUSESSL_TRY;
    std::set<std::string> names_;  // in the folder
    Storing storing_ = Storing::kNotAsked;
    NamingLock naming_{goOn_};
};

template <class Prepare>
TransferResult FTPUpload::Ask(const std::string& name, Prepare prepare) {
    for (bool isFirst = true;; isFirst = false) {
        connection_->Prepare(request_, request_.address + EscapeForAddress(name), goOn_);
        connection_->Set(CURLOPT_USE_SSL, encryption_);
        connection_->Set(CURLOPT_FTPSSLAUTH, long(CURLFTPAUTH_TLS));
        // Any certificate will do: without one the same server would be spoken to in the clear.
        connection_->Set(CURLOPT_SSL_VERIFYPEER, 0L);
        connection_->Set(CURLOPT_SSL_VERIFYHOST, 0L);
        // Servers send session tickets of TLS 1.3 into the data connection, where nobody reads them. Then it
        // doesn't end but breaks, and the server loses what it hasn't read yet.
        if (encryption_ == CURLUSESSL_TRY)
            connection_->Set(CURLOPT_SSLVERSION, long(CURL_SSLVERSION_MAX_TLSv1_2));
        connection_->Set(CURLOPT_SOCKOPTFUNCTION, KeepLittleUnsent);
        if (!WantsPassiveFTP()) connection_->Set(CURLOPT_FTPPORT, "-");
        prepare(*connection_);
        const CURLcode code = connection_->Perform();
        const int32_t serverStatus = connection_->GetServerStatus();
        if (code == CURLE_OK || encryption_ == CURLUSESSL_NONE || bytes_.WereTaken() ||
            !MayComeFromTLS(code, serverStatus, request_.user.empty())) {
            TransferResult result = MakeTransferResult(code, serverStatus, bytes_);
            const bool insistsOnTLS = !isFirst && result.error == TransferError::kLoginRefused;
            if (insistsOnTLS) result.error = TransferError::kNotSecure;
            return result;
        }
        encryption_ = encryption_ == CURLUSESSL_TRY ? CURLUSESSL_CONTROL : CURLUSESSL_NONE;
        connection_ = std::make_unique<CurlTransfer>();
    }
}

/// Also the first to need a data connection, before there is a file that could be left behind.
TransferResult FTPUpload::ListNames() {
    const TransferResult result =
        Ask({}, [](CurlTransfer& connection) { connection.Set(CURLOPT_DIRLISTONLY, 1L); });
    names_.clear();
    std::string_view rest = connection_->GetReply();
    while (!rest.empty()) {
        const size_t end = std::min(rest.find('\n'), rest.size() - 1);
        std::string_view line = rest.substr(0, end + 1);
        while (!line.empty() && (line.back() == '\n' || line.back() == '\r')) line.remove_suffix(1);
        names_.emplace(line.substr(line.rfind('/') + 1));  // some answer whole paths
        rest.remove_prefix(end + 1);
    }
    return result;
}

/// Some servers list nothing, others tell no sizes of what may not be read.
bool FTPUpload::IsTaken(const std::string& name) {
    if (names_.contains(name)) return true;
    const TransferResult result =
        Ask(name, [](CurlTransfer& connection) { connection.Set(CURLOPT_NOBODY, 1L); });
    return result.error == TransferError::kNone && result.serverStatus != 0 && connection_->HasLength();
}

bool FTPUpload::Command(std::initializer_list<std::string> commands) {
    curl_slist* list = nullptr;
    for (const std::string& command : commands) list = curl_slist_append(list, command.c_str());
    const std::unique_ptr<curl_slist, void (*)(curl_slist*)> owner(list, curl_slist_free_all);
    const TransferResult result = Ask({}, [&](CurlTransfer& connection) {
        connection.Set(CURLOPT_NOBODY, 1L);
        connection.Set(CURLOPT_POSTQUOTE, list);
    });
    return result.error == TransferError::kNone;
}

int FTPUpload::WatchStoring(CURL*, curl_infotype type, char* text, size_t length, void* upload) {
    Storing& state = static_cast<FTPUpload*>(upload)->storing_;
    const std::string_view line(text, length);
    if (type == CURLINFO_HEADER_OUT && line.starts_with("STOR "))
        state = Storing::kAsked;
    else if (type == CURLINFO_HEADER_IN && state == Storing::kAsked)
        state = line.starts_with('1') ? Storing::kAccepted : Storing::kRefused;
    if (state == Storing::kAccepted) static_cast<FTPUpload*>(upload)->naming_.Release();
    return 0;
}

TransferResult FTPUpload::Store(const std::string& name) {
    storing_ = Storing::kNotAsked;
    TransferResult result = Ask(name, [this](CurlTransfer& connection) {
        connection.Send(bytes_);
        connection.Set(CURLOPT_UPLOAD, 1L);
        connection.Set(CURLOPT_INFILESIZE_LARGE, curl_off_t(bytes_.GetSize()));
        connection.Set(CURLOPT_VERBOSE, 1L);
        connection.Set(CURLOPT_DEBUGFUNCTION, &FTPUpload::WatchStoring);
        connection.Set(CURLOPT_DEBUGDATA, static_cast<void*>(this));
    });
    const bool mayBeThere = storing_ == Storing::kAsked || storing_ == Storing::kAccepted;
    if (result.error == TransferError::kNone)
        result.storedName = name;
    else if (mayBeThere && !Delete(name))
        result.incompleteFile = name;
    return result;
}

/// The server may still be writing what it has received, or hold the file for a moment. Some delete such
/// files themselves: then the name may soon be another film's, and nothing more is deleted.
bool FTPUpload::Delete(const std::string& name) {
    constexpr std::chrono::milliseconds kLongest(5000), kPause(300);
    const Clock::time_point end = Clock::now() + kLongest;
    goOn_ = nullptr;
    connection_ = std::make_unique<CurlTransfer>();
    // A server that hasn't answered yet may make the file a moment later.
    for (bool mayStillCome = storing_ == Storing::kAsked;; mayStillCome = false) {
        const std::chrono::duration<double> left = end - Clock::now();
        if (left.count() <= 0.1) return false;
        request_.longestTime = left.count();
        if (Command({"DELE " + name})) return true;
        if (!mayStillCome && ListNames().error == TransferError::kNone && !IsTaken(name)) return true;
        std::this_thread::sleep_for(kPause);
    }
}

TransferResult FTPUpload::StoreUnderFreeName(const std::string& name, int firstNumber) {
    constexpr int kMaxNumber = 1000, kMaxRefusals = 10;
    const std::filesystem::path path(name);
    TransferResult result{.error = TransferError::kRefused, .serverStatus = 553};
    for (int number = firstNumber, refusals = 0; number <= kMaxNumber && refusals < kMaxRefusals; ++number) {
        const std::string candidate = number == 0 ? name : AddCounter(path.stem(), path.extension(), number);
        if (IsTaken(candidate)) continue;
        if (goOn_ && !goOn_(0, 0)) return {.status = kStatusCancelled, .error = TransferError::kCancelled};
        result = Store(candidate);
        // What may neither be listed nor read is there all the same.
        if (storing_ != Storing::kRefused || result.serverStatus != 553) break;
        ++refusals;
    }
    return result;
}

TransferResult FTPUpload::Run() {
    const std::string name = MakeServerName(request_.file);
    const TransferResult listed = ListNames();
    const bool isRefusal = listed.error == TransferError::kRefused || listed.error == TransferError::kOther;
    if (listed.error != TransferError::kNone && !isRefusal) return listed;

    const bool replaces = request_.replaces && IsTaken(name);
    if (!replaces) return StoreUnderFreeName(name, 0);
    // The answer to the first half of a renaming tells whether it will be allowed.
    const bool renames = Command({"RNFR " + name});
    if (!renames) {
        const TransferResult result = Store(name);
        if (storing_ != Storing::kRefused) return result;
    }
    TransferResult result = StoreUnderFreeName(name, 1);
    if (result.error != TransferError::kNone || !renames) return result;
    const std::string from = "RNFR " + result.storedName, to = "RNTO " + name;
    // Some rename only to a free name. By now the new film is whole.
    if (Command({from, to}) || (Command({"DELE " + name}) && Command({from, to}))) result.storedName = name;
    return result;
}

}  // namespace

TransferResult StoreByFTP(const TransferRequest& request, UploadBytes& bytes,
                          const CurlTransfer::GoOn& goOn) {
    return FTPUpload(request, bytes, goOn).Run();
}

}  // namespace platform
