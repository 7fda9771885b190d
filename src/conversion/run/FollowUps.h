// What happens to a movie after its conversion: its preset may send it on, to the video-sharing service or to
// an FTP server.
#pragma once

#include "conversion/items/KavelAsset.h"
#include "core/text/TCFString.h"

/// What to tell the person of a failure or a loss.
struct ConversionErrorText {
    TCFString message, explanation;
};

/// Main thread; one movie at a time, whose item must outlive the upload.
class FollowUps {
public:
    /// True when an upload has begun. The service's page is shown behind the last movie of a run.
    bool Start(KavelAsset& item, const TFSSpec& output, bool last);
    void Cancel();
    bool IsActive() const { return progress_.isActive; }
    const UploadProgress& GetProgress() const { return progress_; }
    /// Why the last movie isn't where it should be; none when it is, or when nothing was to be done.
    std::optional<ConversionErrorText> GetFailure() const;

private:
    bool UploadToFTP(const TFSSpec& output);

    KavelAsset* item_ = nullptr;
    bool byFTP_ = false;
    UploadProgress progress_;
};
