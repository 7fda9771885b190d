/*
 * Checks a feed for a newer release, on a timer or on request, and offers its download page. Both
 * ways meet in Fetch, which starts a background transfer and hands the result to OfferQuietly or
 * TellOutcome. The quiet one speaks up only for a newer release, the other reports every outcome.
 * The delegate is asked whether a check may run, what counts as newer and whether an offer may be
 * made. The functions at the end pass calls to the one Updater, and do nothing while there is
 * none.
 */
#include "app/services/Updater.h"

#include "Lib/YouTube/BackgroundTransfer.h"
#include "app/services/SupportLinks.h"
#include "core/AppPreferences.h"
#include "core/Errors.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "core/text/Xml.h"
#include "core/threads/MainThread.h"
#include "platform/base/ApplicationFolder.h"
#include "platform/ui/Application.h"
#include "ui/services/StandardAlerts.h"

#include <algorithm>

namespace {

constexpr const char* kLastCheckKey = "LastUpdateCheckTime";

struct Release {
    int32_t build = 0;
    TCFString version, page;
};

// Gives nothing both when the feed cannot be parsed and when no item in it is usable.
std::optional<Release> FindNewestRelease(const std::string& feed) {
    XmlNode document;
    if (CatchStatus("update feed", [&] { document = XmlNode::Parse(feed.data(), feed.size()); }) != noErr)
        return std::nullopt;
    std::optional<Release> newest;
    for (const auto& item : document.GetElement("channel").GetElements()) {
        const auto text = [&](const char* name) { return TCFString(item->GetElement(name).GetText()); };
        const Release release{text("build").ToLong(), text("title"), text("link")};
        // The order of the feed does not matter: builds 40, 52 and 47 give 52. Items without a
        // title or with a build of 0 or less are dropped, and of equal builds the first stays.
        if (release.build > (newest ? newest->build : 0) && !release.version.IsEmpty()) newest = release;
    }
    return newest;
}

class Updater {
public:
    explicit Updater(CSoftwareUpdateDelegate& delegate) : delegate_(delegate) {}

    void SetInterval(double seconds) {
        interval_ = seconds;
        if (seconds <= 0) return timer_.Stop();
        constexpr double kLookAtClockEvery = 3600;
        // The timer looks at the clock at least hourly instead of waiting out the interval. With a
        // week, 604800 seconds, it fires every 3600, and CheckWhenDue decides from the stored
        // time, which also counts across restarts.
        timer_.Start(std::min(seconds, kLookAtClockEvery), true);
        CheckWhenDue();
    }

    void CheckNow() {
        if (!delegate_.MayCheckForUpdates()) return platform::Beep();
        if (delegate_.GetUpdateFeedURL().empty()) return ShowAddressNotSetUpAlert(kUpdateFeedURLKey);
        Fetch(&Updater::TellOutcome);
    }

private:
    void CheckWhenDue() {
        const double sinceLastCheck =
            GetCurrentAbsoluteTime() - double(GetAppPreferenceInteger(kLastCheckKey));
        // A negative difference means that the stored time lies in the future, as after the clock
        // was set back. The check is then due; otherwise it could be put off for as long as the
        // clock was wrong.
        if (sinceLastCheck >= 0 && sinceLastCheck < interval_) return;
        // When the delegate refuses, no time is stored, so the next tick tries again.
        if (!transfer_ && delegate_.MayCheckForUpdates() && !delegate_.GetUpdateFeedURL().empty())
            Fetch(&Updater::OfferQuietly);
    }

    void Fetch(void (Updater::*then)(const platform::TransferResult&)) {
        constexpr double kTimeout = 30;
        // Stored before the transfer starts, so a failed check also waits a full interval before
        // the next automatic one.
        SetAppPreference(kLastCheckKey, int64_t(GetCurrentAbsoluteTime()));
        transfer_ = std::make_unique<BackgroundTransfer>(
            platform::TransferRequest{.address = delegate_.GetUpdateFeedURL(), .longestTime = kTimeout},
            nullptr, [this, then](const platform::TransferResult& result) {
                // Marks the transfer as ended, without which CheckWhenDue would never start
                // another.
                transfer_ = nullptr;
                (this->*then)(result);
            });
    }

    void OfferQuietly(const platform::TransferResult& result) {
        // Failed transfers and unreadable feeds end here without a word, as nobody asked for this
        // check.
        const std::optional<Release> release = FindNewestRelease(result.reply);
        if (release && IsNewer(*release)) Offer(*release);
    }

    void TellOutcome(const platform::TransferResult& result) {
        const std::optional<Release> release = FindNewestRelease(result.reply);
        // The transfer's status matters only when no release was found: nonzero gives the transfer
        // error, 0 means that a reply came but held no usable release.
        if (!release) {
            Ask({.message = GetText(texts::kUpdateCheckFailed),
                 .explanation = result.status != 0 ? DescribeTransferError(result)
                                                   : GetText(texts::kUpdateFeedUnreadable)});
        } else if (IsNewer(*release)) {
            Offer(*release);
        } else {
            Ask({.message = GetText(texts::kUpToDate, GetBundleVersionCString())});
        }
    }

    bool IsNewer(const Release& release) {
        // The plain comparison of builds is only handed over as a third argument; the delegate's
        // answer decides.
        return delegate_.IsUpdateNewer(GetBuildNumber(), release.build, release.build > GetBuildNumber());
    }

    void Offer(Release release) {
        // A refusal shows the delegate's own title and message in place of the offer.
        if (TCFString title, message; !delegate_.MayRelaunchForUpdate(title, message)) {
            Ask({.message = title, .explanation = message});
            return;
        }
        // The version and the release are local copies, so what FormatVersions does to them
        // affects this alert alone.
        TCFString version = GetBundleVersionCString();
        delegate_.FormatVersions(version, release.version);
        const int answer = Ask({.message = GetText(texts::kUpdateAvailable, release.version),
                                .explanation = GetText(texts::kUpdateAvailableAdvice, version),
                                .okTitle = GetText(texts::kShowDownloadPage),
                                .cancelTitle = GetText(texts::kUpdateLater),
                                .harmlessButton = 2});
        if (answer == 1) OpenURLString(release.page);
    }

    int Ask(StandardAlert alert) {
        alert.style = kAlertInformation;
        // The delegate is told before and after, so every alert of the updater has to go through
        // here.
        delegate_.WillShowModalAlert();
        const int answer = RunStandardAlertWithButtons(alert);
        delegate_.DidShowModalAlert();
        return answer;
    }

    CSoftwareUpdateDelegate& delegate_;
    double interval_ = 0;
    TimerTask timer_{[this] { CheckWhenDue(); }};
    std::unique_ptr<BackgroundTransfer> transfer_;
};

std::unique_ptr<Updater> updater;

double GetScheduledCheckInterval() {
    constexpr double kWeek = 604800;
    const platform::PropertyValue seconds =
        platform::ReadBundleInfo(platform::GetMainBundle())["UpdateCheckInterval"];
    // A value that is missing, not an integer, or not above 0 gives a week.
    return seconds.As<int64_t>() && *seconds.As<int64_t>() > 0 ? double(*seconds.As<int64_t>()) : kWeek;
}

}  // namespace

void SetSoftwareUpdateDelegate(CSoftwareUpdateDelegate* delegate) {
    // A new Updater starts with its timer stopped, so the interval must be set again after a
    // change of delegate. It keeps a reference, so the delegate must outlive it.
    updater = delegate ? std::make_unique<Updater>(*delegate) : nullptr;
}

void StartUpdater() {
    SetAutomaticUpdateChecks(true);
}

void CheckForUpdatesNow() {
    if (updater) updater->CheckNow();
}

void SetUpdateCheckInterval(double seconds) {
    if (updater) updater->SetInterval(seconds);
}

void SetAutomaticUpdateChecks(bool on) {
    SetUpdateCheckInterval(on ? GetScheduledCheckInterval() : 0);
}

std::string BuildUpdateFeedURL(int build) {
    const std::string feed = GetAppPreferenceText(kUpdateFeedURLKey);
    if (!feed.starts_with("https://")) return {};
    return feed + "?v=" + std::to_string(GetBuildNumber()) +
           "&c=" + platform::EscapeForAddress(GetSupportCountryCode()) +
           "&o=" + TCFString::Format("%09d", GetSystemVersion()).GetUTF8CString() +
           "&lang=" + platform::EscapeForAddress(GetText(texts::kLocalization).GetUTF8CString()) +
           (build > 0 ? "&build=" + std::to_string(build) : "");
}
