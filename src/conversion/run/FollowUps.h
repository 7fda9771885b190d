// What happens to a movie after its conversion: its preset may send it on, to the video-sharing service or to
// an FTP server.
#pragma once

#include "conversion/items/KavelAssetGroup.h"
#include "conversion/run/ConversionReports.h"
#include "core/text/TCFString.h"

#include <map>

/// Main thread; one movie at a time, whose item must outlive the upload.
class FollowUps {
public:
    ~FollowUps() { Cancel(); }

    /// Begins to get the passwords for all uploads of these rows, if there are any. The keyring may have to
    /// be unlocked, and nobody may be there any more when the first film is finished.
    void FetchPasswords(std::span<const std::unique_ptr<KavelAssetGroup>> rows,
                        const std::function<bool()>& mayUnlock);
    bool IsFetchingPasswords() const { return fetching_ && !fetching_->IsDone(); }

    static bool AreWantedFor(const KavelAsset& item) {
        return item.WantsYouTubeUpload() || item.WantsFTPUpload();
    }
    /// True when an upload has begun. The service's page is shown behind the last movie of a run.
    bool Start(KavelAsset& item, const TFSSpec& output, bool last);
    void Cancel();
    /// The disk with the movie doesn't answer any more.
    void GiveUp();
    bool IsActive() const { return progress_.isActive; }
    const UploadProgress& GetProgress() const { return progress_; }
    /// Why the last movie isn't where it should be; none when it is, or when nothing was to be done.
    std::optional<ConversionErrorText> GetFailure() const;

private:
    struct Password {
        TCFString text = {};
        bool isLocked = false;
    };
    using Passwords = std::map<int32_t, Password>;  // by the destination's ID

    Password GetPassword(int32_t destinationID) const;
    bool UploadToFTP(const TFSSpec& output);

    std::unique_ptr<BackgroundTask<Passwords>> fetching_;
    std::stop_source fetchingStop_;
    KavelAsset* item_ = nullptr;
    bool byFTP_ = false;
    UploadProgress progress_;
};
