#include "platform/net/Transfer.h"

#include "platform/base/Files.h"
#include "platform/base/Preferences.h"
#include "platform/base/Status.h"

#include <curl/curl.h>
#include <gio/gio.h>
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <memory>

namespace platform {
namespace {

/// The body, the file and what stands behind it as one run of bytes.
class Upload {
public:
    explicit Upload(const TransferRequest& request) : request_(request) {
        if (request.file.empty()) return;
        isReadable_ = file_.Open(request.file) == 0;
        fileSize_ = file_.GetLength();
    }
    bool IsReadable() const { return isReadable_; }
    int64_t GetSize() const {
        return int64_t(request_.body.size()) + fileSize_ + int64_t(request_.behindFile.size());
    }
    void SeekTo(int64_t position) { position_ = position; }

    size_t Read(char* buffer, size_t count) {
        const auto bodySize = int64_t(request_.body.size());
        if (position_ < bodySize) return CopyFrom(request_.body, position_, buffer, count);
        if (position_ >= bodySize + fileSize_)
            return CopyFrom(request_.behindFile, position_ - bodySize - fileSize_, buffer, count);
        count = size_t(std::min<int64_t>(int64_t(count), bodySize + fileSize_ - position_));
        size_t read = 0;
        const int error = file_.ReadAt(buffer, count, position_ - bodySize, read);
        isReadable_ = error == 0 && read > 0;  // a file that became shorter can't be sent as promised
        position_ += int64_t(read);
        return isReadable_ ? read : size_t(CURL_READFUNC_ABORT);
    }

private:
    size_t CopyFrom(const std::string& text, int64_t from, char* buffer, size_t count) {
        count = text.copy(buffer, count, size_t(from));
        position_ += int64_t(count);
        return count;
    }

    const TransferRequest& request_;
    InputFile file_;
    bool isReadable_ = true;
    int64_t fileSize_ = 0, position_ = 0;
};

size_t ReadUpload(char* buffer, size_t size, size_t count, void* upload) {
    return static_cast<Upload*>(upload)->Read(buffer, size * count);
}

int SeekUpload(void* upload, curl_off_t position, int origin) {
    if (origin != SEEK_SET) return CURL_SEEKFUNC_FAIL;
    static_cast<Upload*>(upload)->SeekTo(position);
    return CURL_SEEKFUNC_OK;
}

size_t KeepReply(char* bytes, size_t size, size_t count, void* reply) {
    constexpr size_t kMaxReplyLength = 1 << 20;
    auto& text = *static_cast<std::string*>(reply);
    if (text.size() + size * count > kMaxReplyLength) return 0;
    text.append(bytes, size * count);
    return size * count;
}

int AskWhetherToGoOn(void* goOn, curl_off_t, curl_off_t, curl_off_t total, curl_off_t sent) {
    const auto& function = *static_cast<const std::function<bool(int64_t, int64_t)>*>(goOn);
    return !function || function(sent, total) ? 0 : 1;
}

bool HasControlCharacter(const std::string& text) {
    return std::ranges::any_of(text, [](char c) { return uint8_t(c) < 0x20 || c == 0x7F; });
}

/// The proxy that the desktop's settings name for the address; empty for none.
std::string FindDesktopProxy(const std::string& address) {
    const std::unique_ptr<char*, void (*)(char**)> proxies(
        g_proxy_resolver_lookup(g_proxy_resolver_get_default(), address.c_str(), nullptr, nullptr),
        g_strfreev);
    const std::string first = proxies && *proxies ? *proxies : "";
    if (first.starts_with("socks://")) return "socks5h" + first.substr(5);
    if (first.starts_with("ftp://")) return "http" + first.substr(3);  // GNOME's name for a proxy for FTP
    return first.starts_with("direct:") ? "" : first;
}

/// Of the desktops only KDE lets people switch it off, in its connection preferences.
bool WantsPassiveFTP() {
    std::ifstream settings(GetConfigurationFolder() + "/kio_ftprc");
    for (std::string line; std::getline(settings, line);)
        if (line == "DisablePassiveMode=true") return false;
    return true;
}

int32_t GetStatus(CURLcode code, const Upload& upload) {
    if (code == CURLE_OK) return kStatusOK;
    if (!upload.IsReadable()) return kStatusReadError;
    return code == CURLE_ABORTED_BY_CALLBACK ? int32_t(kStatusCancelled) : int32_t(code);
}

}  // namespace

TransferResult RunTransfer(const TransferRequest& request,
                           const std::function<bool(int64_t sent, int64_t total)>& goOn) {
    static const CURLcode isReady = curl_global_init(CURL_GLOBAL_DEFAULT);
    const std::unique_ptr<CURL, void (*)(CURL*)> transfer(curl_easy_init(), curl_easy_cleanup);
    if (isReady != CURLE_OK || !transfer) return {.status = kStatusNoMemory};
    // A line break would begin a new command in the protocol.
    if (HasControlCharacter(request.user) || HasControlCharacter(request.password) ||
        std::ranges::any_of(request.headers, HasControlCharacter))
        return {.status = kStatusBadParameter, .message = curl_easy_strerror(CURLE_LOGIN_DENIED)};
    Upload upload(request);
    if (!upload.IsReadable())
        return {.status = kStatusReadError, .message = curl_easy_strerror(CURLE_READ_ERROR)};

    const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(transfer.get(), option, value); };
    TransferResult result;
    char message[CURL_ERROR_SIZE] = "";
    set(CURLOPT_ERRORBUFFER, message);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_URL, request.address.c_str());
    set(CURLOPT_PROTOCOLS_STR, "https,ftp");
    if (const char* const authorities = std::getenv("CURL_CA_BUNDLE")) set(CURLOPT_CAINFO, authorities);
    // Without one the usual environment variables count.
    if (const std::string proxy = FindDesktopProxy(request.address); !proxy.empty()) {
        set(CURLOPT_PROXY, proxy.c_str());
        set(CURLOPT_HTTPPROXYTUNNEL, 1L);
    }
    set(CURLOPT_CONNECTTIMEOUT, 30L);
    set(CURLOPT_TIMEOUT_MS, long(request.longestTime * 1000));
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);  // bytes a second, for the time below: the server is gone
    set(CURLOPT_LOW_SPEED_TIME, 60L);
    if (!request.user.empty()) {
        set(CURLOPT_USERNAME, request.user.c_str());
        set(CURLOPT_PASSWORD, request.password.c_str());
    }
    set(CURLOPT_READFUNCTION, ReadUpload);
    set(CURLOPT_READDATA, static_cast<void*>(&upload));
    set(CURLOPT_SEEKFUNCTION, SeekUpload);
    set(CURLOPT_SEEKDATA, static_cast<void*>(&upload));
    set(CURLOPT_WRITEFUNCTION, KeepReply);
    set(CURLOPT_WRITEDATA, static_cast<void*>(&result.reply));
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFOFUNCTION, AskWhetherToGoOn);
    set(CURLOPT_XFERINFODATA, const_cast<void*>(static_cast<const void*>(&goOn)));

    curl_slist* headers = nullptr;
    for (const std::string& header : request.headers) headers = curl_slist_append(headers, header.c_str());
    const std::unique_ptr<curl_slist, void (*)(curl_slist*)> ownHeaders(headers, curl_slist_free_all);
    if (strncasecmp(request.address.c_str(), "ftp:", 4) == 0) {
        set(CURLOPT_UPLOAD, 1L);
        set(CURLOPT_INFILESIZE_LARGE, curl_off_t(upload.GetSize()));
        if (!WantsPassiveFTP()) set(CURLOPT_FTPPORT, "-");
    } else if (upload.GetSize() > 0) {
        set(CURLOPT_POST, 1L);
        set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(upload.GetSize()));
        set(CURLOPT_HTTPHEADER, headers);
    }

    const CURLcode code = curl_easy_perform(transfer.get());
    long serverStatus = 0;
    curl_easy_getinfo(transfer.get(), CURLINFO_RESPONSE_CODE, &serverStatus);
    result.serverStatus = int32_t(serverStatus);
    result.status = GetStatus(code, upload);
    if (code != CURLE_OK) result.message = *message ? message : curl_easy_strerror(code);
    return result;
}

std::string EscapeForAddress(const std::string& text) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string escaped;
    for (char c : text) {
        const bool isPlain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                             std::strchr("-._~", c);
        if (isPlain && c)
            escaped += c;
        else
            escaped += {'%', kDigits[uint8_t(c) >> 4], kDigits[c & 15]};
    }
    return escaped;
}

}  // namespace platform
