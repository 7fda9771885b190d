// A finished movie goes to the video-sharing service.
#pragma once

#include "Lib/YouTube/UploadProgress.h"
#include "Lib/YouTube/YouTubeService.h"
#include "core/text/TCFString.h"

/// The part of a conversion item that uploads to the service. Main thread; one upload at a time.
class YouTubeClient {
public:
    const YouTubeParameters& GetUploadParameters() const { return parameters_; }
    void SetUploadParameters(const YouTubeParameters& parameters) { parameters_ = parameters; }
    /// The account also becomes the one for new items.
    void SetAccount(const TCFString& accountName, const TCFString& linkedName);
    /// Takes the account that was used last, with its password.
    void SetDefaultYouTubeAccount();
    /// Asks the person; false when they changed their mind, or when there is no window to ask in.
    bool GetYouTubeParameters();

    /// The progress must outlive the upload. A start that fails leaves its reason there and answers false.
    bool StartYouTubeUpload(const TFSSpec& file, bool openWebsite, UploadProgress& progress);
    void CancelYouTubeExport();
    bool IsYouTubeUploading() const { return upload_ != nullptr; }
    /// Also true after an upload that failed or was cancelled, until the item is converted again.
    bool IsExportOnYouTubeDone() const { return done_; }
    void SetExportOnYouTubeDone(bool done) { done_ = done; }
    const TCFString& GetUploadedVideoID() const { return videoID_; }  // empty until an upload has finished

private:
    void End(UploadProgress& progress, const YouTubeUploadController::Outcome& outcome);

    YouTubeParameters parameters_;
    std::unique_ptr<YouTubeUploadController> upload_;
    UploadProgress* progress_ = nullptr;
    TCFString videoID_;
    bool done_ = false;
};

/// The window with the upload's settings; answers what the person confirmed.
using YouTubeSettingsWindow = std::function<std::optional<YouTubeParameters>(const YouTubeParameters&)>;
void SetYouTubeSettingsWindow(YouTubeSettingsWindow window);
