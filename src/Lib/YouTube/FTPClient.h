// A finished movie goes to an FTP server.
#pragma once

#include "Lib/YouTube/BackgroundTransfer.h"
#include "Lib/YouTube/UploadProgress.h"
#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"
#include "platform/secrets/Secrets.h"

/// The part of a conversion item that uploads by FTP. Main thread; one upload at a time.
class FTPClient {
public:
    /// The file is stored under its own name in the address's folder. Where that is taken it gets a number,
    /// or replaces the other once it is complete. False without an address, or when the upload can't be
    /// started. The progress must outlive the upload.
    bool StartFTPUpload(const TFSSpec& file, const TCFString& address, const TCFString& user,
                        const TCFString& password, bool replaces, UploadProgress& progress);
    /// Returns at once. The server is asked to delete what it has received so far.
    void CancelFTPUpload();
    bool IsFTPUploading() const { return upload_ != nullptr; }
    /// Also true after an upload that failed or was cancelled, until the item is converted again.
    bool IsFTPUploadDone() const { return done_; }
    void SetFTPUploadDone(bool done) { done_ = done; }

private:
    void End(UploadProgress& progress, int32_t result);

    std::unique_ptr<BackgroundTransfer> upload_;
    UploadProgress* progress_ = nullptr;
    bool done_ = false;
};

/// "ftp://server:port/folder" of what the person entered; port 0 and 21 are the usual one.
TCFString MakeFTPAddress(const TCFString& server, int32_t port, const TCFString& folder);

/// The keyring's password for a server (with or without "ftp://") and a user; empty without one.
TCFString CopyFTPPassword(const TCFString& server, const TCFString& user);
platform::SecretStore StoreFTPPassword(const TCFString& server, const TCFString& user,
                                       const TCFString& password);
/// Leaves one that another program keeps for that account. False when none was deleted.
bool DeleteFTPPassword(const TCFString& server, const TCFString& user);
