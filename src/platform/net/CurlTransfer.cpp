/*
 * Lets libcurl pull an upload out of memory and a file, and turns what curl reports into a
 * TransferResult. A caller prepares the handle, adds the upload with Send and its own options,
 * performs, and then asks for status and reply. During the transfer curl calls back into the free
 * functions below, which get bare pointers to the UploadBytes, the reply and the caller's
 * function. UploadBytes also remembers whether its file failed, which the final result needs to
 * tell a read error from a cancellation.
 */
#include "platform/net/CurlTransfer.h"

#include "platform/base/PatientThread.h"
#include "platform/base/Status.h"

#include <gio/gio.h>

#include <algorithm>
#include <mutex>
#include <new>

namespace platform {
namespace {

size_t ReadUpload(char* buffer, size_t size, size_t count, void* bytes) {
    return static_cast<UploadBytes*>(bytes)->Read(buffer, size * count);
}

// Curl goes back in the upload when it has to send the bytes again, and counts from the start for
// that.
int SeekUpload(void* bytes, curl_off_t position, int origin) {
    if (origin != SEEK_SET) return CURL_SEEKFUNC_FAIL;
    static_cast<UploadBytes*>(bytes)->SeekTo(position);
    return CURL_SEEKFUNC_OK;
}

size_t KeepReply(char* bytes, size_t size, size_t count, void* reply) {
    constexpr size_t kMaxReplyLength = 1 << 20;
    auto& text = *static_cast<std::string*>(reply);
    // Taking fewer bytes than offered makes curl fail the transfer. Exactly 1048576 bytes still
    // pass; listings of FTP folders come through here too.
    if (text.size() + size * count > kMaxReplyLength) return 0;
    text.append(bytes, size * count);
    return size * count;
}

// Anything but 0 makes curl stop with CURLE_ABORTED_BY_CALLBACK, which GetError turns into
// kCancelled. An empty function means go on. Curl gives the total first, the function takes it
// second.
int AskWhetherToGoOn(void* goOn, curl_off_t, curl_off_t, curl_off_t total, curl_off_t sent) {
    const auto& function = *static_cast<const CurlTransfer::GoOn*>(goOn);
    return !function || function(sent, total) ? 0 : 1;
}

/// The proxy that the desktop's settings name for the address; empty for none, or when the desktop doesn't
/// answer: it may ask other programs, and they a server. Each upload asks several times, and waits once.
std::string FindDesktopProxy(const std::string& address) {
    constexpr PatientThread::Patience kPatience(5'000'000), kPatienceAfterSilence(200'000);
    static std::mutex mutex;
    static auto* const asker = new PatientThread("proxy", [] {});  // it may never end
    static bool wasSilent = false;
    const auto found = std::make_shared<std::string>();
    // Holds `found` and `address` by value, so that an answer after the wait has ended needs
    // nothing of this call's stack.
    const auto ask = [found, address] {
        const std::unique_ptr<char*, void (*)(char**)> proxies(
            g_proxy_resolver_lookup(g_proxy_resolver_get_default(), address.c_str(), nullptr, nullptr),
            g_strfreev);
        if (proxies && *proxies) *found = *proxies;
    };
    const std::lock_guard lock(mutex);
    wasSilent = !asker->Do(ask, wasSilent ? kPatienceAfterSilence : kPatience);
    // `*found` must not be read here: the lookup may still be writing to it.
    if (wasSilent) return {};
    const std::string first = *found;
    if (first.starts_with("socks://")) return "socks5h" + first.substr(5);
    if (first.starts_with("ftp://")) return "http" + first.substr(3);  // GNOME's name for a proxy for FTP
    return first.starts_with("direct:") ? "" : first;
}

// The server's status counts only where curl's code says too little: there 552 gives kNoRoom, 550
// kRefused and 0 kOther. CURLE_OK is kNone whatever the status, so an HTTP 404 has to be seen in
// `serverStatus`.
TransferError GetError(CURLcode code, int32_t serverStatus) {
    switch (code) {
        case CURLE_OK:
            return TransferError::kNone;
        case CURLE_ABORTED_BY_CALLBACK:
            return TransferError::kCancelled;
        case CURLE_URL_MALFORMAT:
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_RESOLVE_PROXY:
            return TransferError::kUnknownServer;
        case CURLE_COULDNT_CONNECT:
        case CURLE_OPERATION_TIMEDOUT:
        case CURLE_FTP_ACCEPT_TIMEOUT:
            return TransferError::kNoAnswer;
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR:
        case CURLE_GOT_NOTHING:
        case CURLE_PARTIAL_FILE:
            return TransferError::kConnectionLost;
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_CACERT_BADFILE:
        case CURLE_USE_SSL_FAILED:
            return TransferError::kNotSecure;
        case CURLE_LOGIN_DENIED:
            return TransferError::kLoginRefused;
        case CURLE_REMOTE_ACCESS_DENIED:
            return TransferError::kNoFolder;
        default:
            if (serverStatus == 452 || serverStatus == 552) return TransferError::kNoRoom;
            return serverStatus >= 400 ? TransferError::kRefused : TransferError::kOther;
    }
}

}  // namespace

UploadBytes::UploadBytes(const TransferRequest& request) : request_(request) {
    if (request.file.empty()) return;
    isReadable_ = file_.Open(request.file) == 0;
    // The length is taken once and promised to the server; Read holds the file to it.
    fileSize_ = file_.GetLength();
}

int64_t UploadBytes::GetSize() const {
    return int64_t(request_.body.size()) + fileSize_ + int64_t(request_.behindFile.size());
}

// Gives bytes from one part at a time, since curl accepts less than it asked for. With a body of
// 100 bytes and a file of 1000, a call for 64 at position 1090 gets the file's last 10, and the
// next begins `behindFile` at 0. Behind the last part it returns 0, which ends the upload.
size_t UploadBytes::Read(char* buffer, size_t count) {
    // FTPUpload::Ask tries again with less encryption only while this is false; SeekTo doesn't
    // clear it.
    wereTaken_ = true;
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

// `from` may equal the text's length, which copies nothing; beyond it std::string::copy throws.
size_t UploadBytes::CopyFrom(const std::string& text, int64_t from, char* buffer, size_t count) {
    count = text.copy(buffer, count, size_t(from));
    position_ += int64_t(count);
    return count;
}

CurlTransfer::CurlTransfer() : handle_(curl_easy_init(), curl_easy_cleanup) {
    if (!handle_) throw std::bad_alloc();
}

// The reset drops all options but keeps open connections, so Send and the caller's own settings
// must come after this. Curl copies the strings it is given here, but not `goOn` or the reply.
void CurlTransfer::Prepare(const TransferRequest& request, const std::string& address, const GoOn& goOn) {
    curl_easy_reset(handle_.get());
    reply_.clear();
    // Keeps curl from using signals for its timeouts, which would disturb a program with several
    // threads.
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_URL, address.c_str());
    Set(CURLOPT_PROTOCOLS_STR, "https,ftp");
    // Without one the usual environment variables count.
    if (const std::string proxy = FindDesktopProxy(address); !proxy.empty()) {
        Set(CURLOPT_PROXY, proxy.c_str());
        // Has an HTTP proxy pass the connection through, so that FTP stays FTP behind it.
        Set(CURLOPT_HTTPPROXYTUNNEL, 1L);
    }
    Set(CURLOPT_CONNECTTIMEOUT, 30L);
    // 2.5 s become 2500. Less than a millisecond would become 0, which is no limit.
    Set(CURLOPT_TIMEOUT_MS, long(request.longestTime * 1000));
    Set(CURLOPT_LOW_SPEED_LIMIT, 1L);  // bytes a second, for the time below: the server is gone
    Set(CURLOPT_LOW_SPEED_TIME, 60L);
    if (!request.user.empty()) {
        Set(CURLOPT_USERNAME, request.user.c_str());
        Set(CURLOPT_PASSWORD, request.password.c_str());
    }
    Set(CURLOPT_WRITEFUNCTION, KeepReply);
    Set(CURLOPT_WRITEDATA, static_cast<void*>(&reply_));
    Set(CURLOPT_NOPROGRESS, 0L);
    Set(CURLOPT_XFERINFOFUNCTION, AskWhetherToGoOn);
    Set(CURLOPT_XFERINFODATA, const_cast<void*>(static_cast<const void*>(&goOn)));
}

// Starts from the first byte, as the same bytes may be sent again under another name. Method and
// size are left to the caller, because HTTPS and FTP set them differently.
void CurlTransfer::Send(UploadBytes& bytes) {
    bytes.SeekTo(0);
    Set(CURLOPT_READFUNCTION, ReadUpload);
    Set(CURLOPT_READDATA, static_cast<void*>(&bytes));
    Set(CURLOPT_SEEKFUNCTION, SeekUpload);
    Set(CURLOPT_SEEKDATA, static_cast<void*>(&bytes));
}

int32_t CurlTransfer::GetServerStatus() const {
    long status = 0;
    curl_easy_getinfo(handle_.get(), CURLINFO_RESPONSE_CODE, &status);
    return int32_t(status);
}

bool CurlTransfer::HasLength() const {
    // Stays negative when the length is unknown; an empty file has 0 and counts as having one.
    curl_off_t length = -1;
    curl_easy_getinfo(handle_.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    return length >= 0;
}

TransferResult MakeTransferResult(CURLcode code, int32_t serverStatus, const UploadBytes& bytes) {
    // Must come before GetError: Read stops curl with CURL_READFUNC_ABORT, and curl then reports
    // the same code as for a cancellation.
    if (code != CURLE_OK && !bytes.IsReadable())
        return {.status = kStatusReadError, .error = TransferError::kUnreadableFile};
    const TransferError error = GetError(code, serverStatus);
    return {.status = error == TransferError::kCancelled ? int32_t(kStatusCancelled) : int32_t(code),
            .error = error,
            .serverStatus = serverStatus};
}

}  // namespace platform
