// What speaks to the video-sharing service. Its hosts and the program's key are preferences, for nobody has
// given them to us; without them the service isn't set up.
#pragma once

#include "Lib/YouTube/BackgroundTransfer.h"
#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"

#include <optional>

constexpr const char *kYouTubeUploadHostKey = "YouTubeUploadHost", *kYouTubeLoginHostKey = "YouTubeLoginHost",
                     *kYouTubeWebHostKey = "YouTubeWebHost";

/// Whether uploads have somewhere to go.
bool IsVideoServiceSetUp();

/// What an upload tells the service about a movie.
struct YouTubeParameters {
    TCFString accountName = {};
    TCFString linkedName = {};  // the account's channel; empty for its own
    TCFString password = {};
    TCFString category = {};  // one of the service's terms
    TCFString title = {};
    TCFString description = {};
    TCFString keywords = {};  // with commas between them
    bool isPrivate = false;
};

constexpr int32_t kMaxUploadTitleLength = 60, kMaxUploadDescriptionLength = 2000,
                  kMaxUploadKeywordsLength = 120;

/// As the service takes texts: without angle brackets, and no longer than that many characters.
TCFString SanitizeUploadText(const TCFString& text, int32_t longest);

/// Those of 2 to 30 characters, with bare commas between them. A new line parts them too.
TCFString CleanUploadKeywords(const TCFString& keywords);

struct YouTubeCategory {
    TCFString term, label;
};
/// Asks the service for the categories that a film may have; the list is empty when that fails. Null when the
/// service isn't set up.
std::unique_ptr<BackgroundTransfer> FetchStandardCategories(
    std::function<void(const std::vector<YouTubeCategory>&)> ended);

/// One upload. Main thread. Destroying it cancels.
class YouTubeUploadController {
public:
    struct Outcome {
        bool isThere = false;  // the service has the movie
        TCFString videoID = {}, errorMessage = {};
    };
    using Ended = std::function<void(const Outcome&)>;  // may destroy the controller

    /// Throws kErrBadParameter with a message for people when the service isn't set up.
    YouTubeUploadController(const YouTubeParameters& parameters, const TFSSpec& file,
                            BackgroundTransfer::Progressed progressed, Ended ended);

private:
    std::unique_ptr<BackgroundTransfer> transfer_;
};

/// The page with the person's movies.
void OpenYouTubeWebsiteToShowVideo();
/// Throws like an upload when the service isn't set up.
void OpenYouTubeSignUpPage();

/// Asks the service whether an account is right before it is kept. Main thread; destroying it cancels.
class YouTubeAccountAuthentication {
public:
    struct Outcome {
        bool isAccepted = false;
        TCFString linkedName = {};  // the channel's, when the service tells it
        TCFString error = {};       // the service's code, such as "AccountMigrated", or a message
    };
    using Ended = std::function<void(const Outcome&)>;

    /// A check that still runs is cancelled.
    void CheckAccount(const TCFString& userName, const TCFString& password, Ended ended);
    void Cancel() { transfer_ = nullptr; }

private:
    std::unique_ptr<BackgroundTransfer> transfer_;
};
