// One connection of libcurl, with what all our transfers share; for this folder alone.
#pragma once

#include "platform/base/Files.h"
#include "platform/net/Transfer.h"

#include <curl/curl.h>

#include <memory>

namespace platform {

/// The body, the file and what stands behind it as one run of bytes.
class UploadBytes {
public:
    explicit UploadBytes(const TransferRequest& request);
    bool IsReadable() const { return isReadable_; }
    int64_t GetSize() const;
    /// Whether the connection has asked for any.
    bool WereTaken() const { return wereTaken_; }
    void SeekTo(int64_t position) { position_ = position; }
    size_t Read(char* buffer, size_t count);  // or CURL_READFUNC_ABORT

private:
    size_t CopyFrom(const std::string& text, int64_t from, char* buffer, size_t count);

    const TransferRequest& request_;
    InputFile file_;
    bool isReadable_ = true, wereTaken_ = false;
    int64_t fileSize_ = 0, position_ = 0;
};

class CurlTransfer {
public:
    using GoOn = std::function<bool(int64_t sent, int64_t total)>;

    /// Throws std::bad_alloc when there is no connection to be had.
    CurlTransfer();
    template <class Value>
    void Set(CURLoption option, Value value) {
        curl_easy_setopt(handle_.get(), option, value);
    }
    /// Begins a request anew; connections stay. The arguments must outlive it.
    void Prepare(const TransferRequest& request, const std::string& address, const GoOn& goOn);
    void Send(UploadBytes& bytes);
    CURLcode Perform() { return curl_easy_perform(handle_.get()); }
    int32_t GetServerStatus() const;  // of the last reply
    const std::string& GetReply() const { return reply_; }
    bool HasLength() const;  // the server has told how long the file is

private:
    const std::unique_ptr<CURL, void (*)(CURL*)> handle_;
    std::string reply_;
};

/// Status and error; the rest stays empty.
TransferResult MakeTransferResult(CURLcode code, int32_t serverStatus, const UploadBytes& bytes);

/// `RunTransfer` for "ftp://…".
TransferResult StoreByFTP(const TransferRequest& request, UploadBytes& bytes, const CurlTransfer::GoOn& goOn);

}  // namespace platform
