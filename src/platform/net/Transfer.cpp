/*
 * Checks a request, opens what it uploads and hands both to FTP or HTTPS, on the caller's thread.
 * Bad input and an unreadable file are turned away before any server is contacted. Both ways share
 * one UploadBytes, which lives in RunTransfer until the result is made.
 */
#include "platform/net/Transfer.h"

#include "platform/base/Status.h"
#include "platform/net/CurlTransfer.h"

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace platform {
namespace {

bool HasControlCharacter(const std::string& text) {
    // Without the cast the bytes of UTF-8 letters could be negative and count as control
    // characters.
    return std::ranges::any_of(text, [](char c) { return uint8_t(c) < 0x20 || c == 0x7F; });
}

TransferResult SendByHTTPS(const TransferRequest& request, UploadBytes& bytes,
                           const CurlTransfer::GoOn& goOn) {
    curl_slist* headers = nullptr;
    for (const std::string& header : request.headers) headers = curl_slist_append(headers, header.c_str());
    // Curl keeps just the pointer to the list. Declared before `transfer`, the owner is destroyed
    // after it.
    const std::unique_ptr<curl_slist, void (*)(curl_slist*)> ownHeaders(headers, curl_slist_free_all);
    CurlTransfer transfer;
    transfer.Prepare(request, request.address, goOn);
    // The library doesn't look at this variable by itself, only the curl tool does.
    if (const char* const authorities = std::getenv("CURL_CA_BUNDLE"))
        transfer.Set(CURLOPT_CAINFO, authorities);
    // With nothing to send this stays a GET, without the request's headers.
    if (bytes.GetSize() > 0) {
        transfer.Send(bytes);
        transfer.Set(CURLOPT_POST, 1L);
        transfer.Set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(bytes.GetSize()));
        transfer.Set(CURLOPT_HTTPHEADER, headers);
    }
    const CURLcode code = transfer.Perform();
    TransferResult result = MakeTransferResult(code, transfer.GetServerStatus(), bytes);
    result.reply = transfer.GetReply();
    return result;
}

}  // namespace

TransferResult RunTransfer(const TransferRequest& request,
                           const std::function<bool(int64_t sent, int64_t total)>& goOn) {
    // Runs once, before the first handle, also when several threads begin together; a failure
    // holds for all later calls.
    static const CURLcode isReady = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (isReady != CURLE_OK) return {.status = kStatusNoMemory, .error = TransferError::kOther};
    // A line break would begin a new command in the protocol.
    if (HasControlCharacter(request.user) || HasControlCharacter(request.password) ||
        std::ranges::any_of(request.headers, HasControlCharacter))
        return {.status = kStatusBadParameter, .error = TransferError::kLoginRefused};
    UploadBytes bytes(request);
    if (!bytes.IsReadable()) return {.status = kStatusReadError, .error = TransferError::kUnreadableFile};
    const bool isFTP = strncasecmp(request.address.c_str(), "ftp:", 4) == 0;
    return isFTP ? StoreByFTP(request, bytes, goOn) : SendByHTTPS(request, bytes, goOn);
}

// Works byte by byte: a space becomes "%20", and "ä" in UTF-8 "%C3%A4".
std::string EscapeForAddress(const std::string& text) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    std::string escaped;
    for (char c : text) {
        const bool isPlain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                             std::strchr("-._~", c);
        // strchr also finds the zero that ends its list, so a zero byte needs the second test to
        // become "%00".
        if (isPlain && c)
            escaped += c;
        else
            escaped += {'%', kDigits[uint8_t(c) >> 4], kDigits[c & 15]};
    }
    return escaped;
}

}  // namespace platform
