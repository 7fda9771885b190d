// The application: its start, its commands, and its end.
#pragma once

#include "app/services/Updater.h"
#include "app/shell/TApplicationPlus.h"
#include "core/text/TCFString.h"

class EncoderDevices;
class KavelMainWindow;
class KavelPreferencesWindow;

/// Made after platform::StartApplication.
class KavelApp : public TApplicationPlus, private CSoftwareUpdateDelegate {
public:
    KavelApp();
    ~KavelApp() override;

    /// Throws kErrCancelled after telling the person why the program can't run here.
    void Initialize() override;
    /// Asks for the agreement if need be, and shows the main window. Once.
    void FinishStartup() override;
    /// Returns at once; they are added as soon as the main window is there and free.
    void OpenDocuments(const std::vector<TFSSpec>& documents) override;
    void WillTerminate() override;

    /// Null before the agreement.
    KavelMainWindow* GetMainWindow() const { return mainWindow_.get(); }
    /// Ends the main loop, unless the main window or the person objects: then kErrCancelled.
    OSStatus Quit();
    /// With `force` any version counts as newer.
    void CheckForUpdates(bool force);

private:
    bool UpdateCommandStatus(const HICommand& command) override;
    bool ProcessCommand(const HICommand& command, TCarbonEvent& event) override;
    void AddWaitingDocuments();
    void EndWhenAsked();
    bool MayEndSession();
    void ShowPreferences();
    void WarnAboutSlowPorts();

    bool MayRelaunchForUpdate(TCFString& title, TCFString& message) override;
    std::string GetUpdateFeedURL() override { return BuildUpdateFeedURL(forcesUpdate_); }
    bool IsUpdateNewer(int32_t, int32_t, bool isNewer) override { return isNewer || forcesUpdate_; }

    std::unique_ptr<EncoderDevices> devices_;
    std::unique_ptr<KavelMainWindow> mainWindow_;
    std::unique_ptr<KavelPreferencesWindow> preferencesWindow_;
    std::vector<TFSSpec> waitingDocuments_;
    TimerTask documentTimer_{[this] { AddWaitingDocuments(); }};
    TimerTask endTimer_{[this] { EndWhenAsked(); }};
    int32_t slowPortDeviceCount_ = 0;
    bool isStartupFinished_ = false, isQuitting_ = false, forcesUpdate_ = false;
};

/// For the main window, which has asked its own questions.
void QuitApplicationWithoutConfirmation();
/// Before the first layout is read.
void RegisterApplicationViewClasses();
