// Looks for new versions and offers their download page; the program never replaces itself.
//
// The feed is RSS 2.0 over HTTPS. Each item is one version: <title> its name, <build> its build number,
// <link> its page.
#pragma once

#include "core/text/TCFString.h"

/// Names the feed's address; there is none by default.
constexpr const char* kUpdateFeedURLKey = "UpdateFeedURL";

/// What the updater asks the application.
class CSoftwareUpdateDelegate {
public:
    virtual ~CSoftwareUpdateDelegate() = default;
    /// With false the texts say why an update must wait.
    virtual bool MayRelaunchForUpdate(TCFString& title, TCFString& message) = 0;
    virtual std::string GetUpdateFeedURL() = 0;
    virtual bool IsUpdateNewer(int32_t build, int32_t offeredBuild, bool isNewer) = 0;
    virtual bool MayCheckForUpdates() { return true; }
    virtual void FormatVersions(TCFString& /*version*/, TCFString& /*offeredVersion*/) {}
    virtual void WillShowModalAlert() {}
    virtual void DidShowModalAlert() {}
};

/// Null takes it off, and ends all checks.
void SetSoftwareUpdateDelegate(CSoftwareUpdateDelegate* delegate);
/// Begins the automatic checks, which speak only when there is something new.
void StartUpdater();
/// For the person who asks: every outcome is told.
void CheckForUpdatesNow();
void SetUpdateCheckInterval(double seconds);  // 0: never
void SetAutomaticUpdateChecks(bool on);

/// Empty while no feed is set up. A build above 0 is named to the server.
std::string BuildUpdateFeedURL(int build);
