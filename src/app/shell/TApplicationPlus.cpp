#include "app/shell/TApplicationPlus.h"

#include "app/shell/OVCarbonSafeWindow.h"
#include "core/AppPreferences.h"
#include "core/NotificationCenter.h"
#include "core/SystemInfo.h"
#include "ui/attachments/TWindowSaverAttachment.h"

namespace {

TApplicationPlus* application = nullptr;

}  // namespace

void TApplication::Initialize() {
    AddEventTypes({kEventCommandProcess, kEventCommandUpdateStatus});
    platform::Layout::Open(nibName_).InstallMenuBar(menuBarName_);
}

int TApplication::Run() {
    return platform::RunMainLoop();
}

OSStatus TApplication::HandleEvent(TCarbonEvent& event) {
    return HandleGuarded([&] {
        const HICommand command = event.Get(kParamCommand);
        const bool isHandled = event.GetType() == kEventCommandProcess ? ProcessCommand(command, event)
                                                                       : UpdateCommandStatus(command);
        return isHandled ? noErr : kErrNotHandled;
    });
}

TApplicationPlus* TApplicationPlus::GetApplication() {
    return application;
}

void TApplicationPlus::Initialize() {
    constexpr const char* kLastLaunchedVersion = "LastLaunchedVersion";
    constexpr double kIdlePeriod = 0.1;
    TApplication::Initialize();
    application = this;
    if (GetAppPreferenceInteger(kLastLaunchedVersion) != GetBuildNumber())
        SetAppPreference(kLastLaunchedVersion, GetBuildNumber());
    idleTimer_ = std::make_unique<CPeriodicalIdleTimer>(kIdlePeriod);
    COneShotMgr::CreateInstance();
    COneShot::Post([] {
        if (application) application->FinishStartup();
    });
}

void TApplicationPlus::WillTerminate() {
    PostNotification({kApplicationWillTerminateNotification, this, {}});
    SynchronizeAppPreferences();
    idleTimer_ = nullptr;
    COneShotMgr::DestroyInstance();
    application = nullptr;
}
