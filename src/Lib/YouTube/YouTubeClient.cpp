/*
 * Holds the parameters of a film's upload to YouTube and runs one upload at a time. The parameters
 * come from the last used account or from a settings window that is plugged in from outside, and
 * the choice is remembered for the next film. StartYouTubeUpload hands them to a controller whose
 * callbacks write into the caller's progress; finishing and cancelling both go through End, which
 * drops the controller.
 */
#include "Lib/YouTube/YouTubeClient.h"

#include "Lib/YouTube/YouTubeAccounts.h"
#include "core/AppPreferences.h"
#include "core/Errors.h"

namespace {

YouTubeSettingsWindow& GetSettingsWindow() {
    // Empty until SetYouTubeSettingsWindow is called; until then GetYouTubeParameters returns
    // false.
    static YouTubeSettingsWindow window;
    return window;
}

void TakeLastAccount(YouTubeParameters& parameters) {
    TCFString account, linkedName;
    GetLastYouTubeAccounts(account, linkedName);
    // Each name is taken on its own, so an empty one leaves what the parameters already have.
    if (!account.IsEmpty()) parameters.accountName = account;
    if (!linkedName.IsEmpty()) parameters.linkedName = linkedName;
}

}  // namespace

void SetYouTubeSettingsWindow(YouTubeSettingsWindow window) {
    GetSettingsWindow() = std::move(window);
}

void YouTubeClient::SetAccount(const TCFString& accountName, const TCFString& linkedName) {
    parameters_.accountName = accountName;
    parameters_.linkedName = linkedName;
    SetLastYouTubeAccounts(accountName, linkedName);
}

void YouTubeClient::SetDefaultYouTubeAccount() {
    TakeLastAccount(parameters_);
    if (!parameters_.accountName.IsEmpty())
        parameters_.password = GetYouTubeAccountPassword(parameters_.accountName);
}

bool YouTubeClient::GetYouTubeParameters() {
    if (!GetSettingsWindow()) return false;
    // The last account is only a suggestion for parameters that name none. Its password isn't
    // looked up here, unlike in SetDefaultYouTubeAccount.
    if (parameters_.accountName.IsEmpty()) TakeLastAccount(parameters_);
    const std::optional<YouTubeParameters> chosen = GetSettingsWindow()(parameters_);
    // Closing the window without a choice leaves the remembered account as it was.
    if (!chosen) return false;
    parameters_ = *chosen;
    SetAccount(chosen->accountName, chosen->linkedName);
    return true;
}

bool YouTubeClient::StartYouTubeUpload(const TFSSpec& file, bool openWebsite, UploadProgress& progress) {
    if (upload_) return false;
    progress = {.isActive = true, .totalBytes = file.GetForkSize()};
    // Otherwise the ID of an earlier film would remain while this one is under way.
    videoID_ = {};
    try {
        upload_ = std::make_unique<YouTubeUploadController>(
            parameters_, file,
            [&progress](int64_t sent, int64_t total) {
                progress.bytesSent = sent;
                progress.totalBytes = total;
            },
            [this, &progress, openWebsite](const YouTubeUploadController::Outcome& outcome) {
                // End stores the video's ID, so it has to come before the website is opened.
                End(progress, outcome);
                if (openWebsite && outcome.isThere) OpenYouTubeWebsiteToShowVideo();
            });
    } catch (const LException& error) {
        // Leaves progress inactive with the reason in it; done_ keeps its former value.
        progress = {.result = error.GetCode(), .errorMessage = error.GetMessage()};
        return false;
    }
    progress_ = &progress;
    done_ = false;
    return true;
}

void YouTubeClient::End(UploadProgress& progress, const YouTubeUploadController::Outcome& outcome) {
    upload_ = nullptr;
    done_ = true;
    videoID_ = outcome.videoID;
    progress.errorMessage = outcome.errorMessage;
    progress.isActive = false;
}

void YouTubeClient::CancelYouTubeExport() {
    // The empty outcome also clears the video ID and the error message.
    if (upload_) End(*progress_, {});
    // Set even if no upload was running, so a cancelled film counts as done either way.
    done_ = true;
}
