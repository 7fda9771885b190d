#include "app/shell/KavelApp.h"

#include "Lib/AV/audio/AVAudioDevice.h"
#include "Lib/AV/audio/decode/ACMP2Decoder.h"
#include "Lib/AV/codecs/audio/ACA52Decoder.h"
#include "app/assistant/SetupAssistant.h"
#include "app/assistant/WizardViews.h"
#include "app/mainwindow/KavelMainWindow.h"
#include "app/panels/KavelAboutWindow.h"
#include "app/panels/KavelFirmwareUpdateSheet.h"
#include "app/panels/KavelPreferencesWindow.h"
#include "app/services/AddOnChecks.h"
#include "app/services/Devices.h"
#include "app/services/LocalizedFiles.h"
#include "app/services/SupportLinks.h"
#include "app/shell/Menus.h"
#include "app/upload/YouTubeController.h"
#include "core/AppPreferences.h"
#include "core/Errors.h"
#include "platform/desktop/Desktop.h"
#include "platform/process/Termination.h"
#include "platform/ui/Application.h"
#include "preview/MainLayout.h"
#include "ui/core/Utilities.h"
#include "ui/draw/SkinImages.h"
#include "ui/services/StandardAlerts.h"
#include "ui/skin/T6Button.h"
#include "ui/skin/T6Picture.h"
#include "ui/skin/TOdometerView.h"
#include "ui/text/TBoxedStaticText.h"
#include "ui/text/TFilePathView.h"
#include "ui/text/TTextView.h"

#include <sys/resource.h>

#include <cstdlib>
#include <utility>

namespace {

void RaiseOpenFileLimit() {
    constexpr rlim_t kWanted = 1024;
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur >= kWanted || limit.rlim_max <= kWanted)
        return;
    limit.rlim_cur = kWanted;
    setrlimit(RLIMIT_NOFILE, &limit);
}

[[noreturn]] void RefuseToStart(TextID message, TextID advice) {
    const TCFString reason = TCFString::Format(GetText(message), GetApplicationName());
    RunStandardAlertWithButtons(
        {.message = reason, .explanation = GetText(advice), .okTitle = GetText(texts::kQuit)});
    throw LException(kErrCancelled, reason);
}

void CheckCompatibility() {
    if (!IsSystem10_5OrLater()) RefuseToStart(texts::kOldSystem, texts::kOldSystemAdvice);
    if (IsOldCodecComponentInstalled()) RefuseToStart(texts::kOldCodec, texts::kOldCodecAdvice);
    if (IsOldInputManagerInstalled()) RefuseToStart(texts::kOldInputManager, texts::kOldInputManagerAdvice);
}

void OpenManual() {
    const TFSSpec manual = FindLocalizedFile("Kavel.pdf");
    manual.IsValid() ? platform::OpenWithDesktop(manual.GetPOSIXPath()) : platform::Beep();
}

}  // namespace

void RegisterApplicationViewClasses() {
    T6Button::RegisterClass();
    T6Picture::RegisterClass();
    TScrollingView::RegisterClass();
    TTextView::RegisterClass();
    TBoxedStaticText::RegisterClass();
    TOdometerView::RegisterClass();
    TFilePathView::RegisterClass();
    OVWizardTabView::RegisterClass();
    OVWizardBackgroundView::RegisterClass();
}

void QuitApplicationWithoutConfirmation() {
    platform::QuitMainLoop();
}

KavelApp::KavelApp() : TApplicationPlus("MenuBar", "main") {}

KavelApp::~KavelApp() {
    SetSoftwareUpdateDelegate(nullptr);
}

void KavelApp::Initialize() {
    RaiseOpenFileLimit();
    RegisterApplicationViewClasses();
    LXThreadsInitialize();
    platform::SetApplicationIcon(GetCachedBundleImage("icon.fscaled.png").image);
    CheckCompatibility();
    TApplicationPlus::Initialize();
    constexpr double kSignalInterval = 0.2;
    endTimer_.Start(kSignalInterval, true);
    platform::AskAtSessionEnd([this] { return MayEndSession(); });

    av::RegisterMPEGAudioDecoderComponent();
    av::RegisterAC3DecoderComponent();
    SetExportComponentVerbose(false);
    ReadDecoderChoicesFromComponent();
    HideCommandsWithoutServer();
    InstallPlayerMenus();
    InstallRecentItemsMenu();
    devices_ = StartUSBDeviceNotifications();
    InitEncoderComponentLibrary();
    av::StartAudioDeviceListListener();
    SetYouTubeSettingsWindow(RunYouTubeSettingsWindow);
}

void KavelApp::FinishStartup() {
    if (std::exchange(isStartupFinished_, true)) return;
    const OSStatus status = HandleGuarded([this] {
        WarnAboutOldDecoderComponent();
        WarnAboutSlowPorts();
        if (GetKeyModifiers() == (kCommandKey | kShiftKey | kOptionKey)) ForgetEULAAcceptance();
        if (!IsEULAAcceptedForCurrentBuild()) RunSetupAssistant();
        if (!IsEULAAcceptedForCurrentBuild()) return kErrCancelled;
        SetKavelWizardDone(true);
        SetExportComponentOverlay(1);
        mainWindow_ = std::make_unique<KavelMainWindow>();
        mainWindow_->Show();
        return noErr;
    });
    if (!mainWindow_) return platform::QuitMainLoop(status == kErrCancelled ? EXIT_SUCCESS : EXIT_FAILURE);
    SetSoftwareUpdateDelegate(this);
    if (GetAutomaticallyCheckForUpdates()) StartUpdater();
}

void KavelApp::OpenDocuments(const std::vector<TFSSpec>& documents) {
    waitingDocuments_.insert(waitingDocuments_.end(), documents.begin(), documents.end());
    if (waitingDocuments_.empty()) return;
    if (mainWindow_) mainWindow_->ShowWaitingDocuments(waitingDocuments_);
    documentTimer_.Start(0);
}

void KavelApp::AddWaitingDocuments() {
    constexpr double kRetryInterval = 0.1;
    if (!mainWindow_ || !mainWindow_->IsFreeForRequests()) return documentTimer_.Start(kRetryInterval);
    mainWindow_->ShowWaitingDocuments({});
    mainWindow_->AddFiles(std::exchange(waitingDocuments_, {}), -1, true);
}

OSStatus KavelApp::Quit() {
    if (std::exchange(isQuitting_, true)) return kErrBusy;
    const bool mayQuit = !mainWindow_ || mainWindow_->MayQuit();
    isQuitting_ = false;
    if (!mayQuit) return kErrCancelled;
    QuitApplicationWithoutConfirmation();
    return noErr;
}

/// Only the person's own answer keeps the session, and while a film is being cut nobody is asked.
bool KavelApp::MayEndSession() {
    if (isQuitting_) return !IsCocoaModalWindowUp();  // the person is being asked already
    const bool asks = mainWindow_ && (mainWindow_->IsEncoding() || (mainWindow_->IsFreeForRequests() &&
                                                                    mainWindow_->WouldQuittingLoseEdits()));
    if (!asks) return true;
    mainWindow_->Select();  // else the question may be on another workspace
    return Quit() != kErrCancelled;
}

/// By a signal, as at a log-out: nobody is there to be asked.
void KavelApp::EndWhenAsked() {
    if (!platform::IsTerminationRequested()) return;
    if (mainWindow_) mainWindow_->StopForQuitting();
    if (!mainWindow_ || !mainWindow_->IsEncoding()) QuitApplicationWithoutConfirmation();
}

void KavelApp::WillTerminate() {
    documentTimer_.Stop();
    endTimer_.Stop();
    SaveRecentItems();
    TApplicationPlus::WillTerminate();
    CloseAboutWindows();
}

// ---- Commands ----

bool KavelApp::UpdateCommandStatus(const HICommand& command) {
    const auto enable = [&](bool enabled) {
        platform::EnableMenuCommand(command.commandID, enabled && !IsCocoaModalWindowUp());
        return true;
    };
    switch (command.commandID) {
        case kHardwareEncoder:
        case kThoroughEncoder:
        case kFastEncoder:
            platform::CheckMenuCommand(command.commandID, command.commandID == GetMenuEncoder());
            return enable(command.commandID != kHardwareEncoder || GetEncoderDeviceCount() > 0);
        case kCommandUpdateFirmware:
            return enable(GetEncoderDeviceCounts().inFirmwareMode > 0);
        case kCommandCheckForUpdates:
        case kCommandClearRecent:
        case kCommandOpenHomepage:
        case kCommandOpenManual:
        case kCommandOpenSupport:
        case kCommandOpenRecent:
        case kCommandLicence:
        case kCommandAbout:
        case kCommandPreferences:
        case kCommandQuit:
            return enable(true);
        default:  // no view or window on the way here has claimed it
            return enable(false);
    }
}

bool KavelApp::ProcessCommand(const HICommand& command, TCarbonEvent& event) {
    switch (command.commandID) {
        case kHardwareEncoder:
        case kThoroughEncoder:
        case kFastEncoder:
            SetLastEncoder(command.commandID);
            if (mainWindow_ && mainWindow_->IsRunByPerson())
                SetEncoderChoice(command.commandID);  // from the run's next film on
            return true;
        case kCommandUpdateChecksChanged:
            return preferencesWindow_ && preferencesWindow_->ProcessCommand(command, event);
        case kCommandCheckForUpdates:
            CheckForUpdates(false);
            return true;
        case kCommandClearRecent:
            ClearRecentItems();
            return true;
        case kCommandOpenRecent:
            OpenRecentItem(command.menuItem);
            return true;
        case kCommandUpdateFirmware:
            ShowFirmwareUpdateSheetIfNeeded();
            return true;
        case kCommandOpenHomepage:
            OpenSupportLink("qz51_ostrev_homepage");
            return true;
        case kCommandOpenSupport:
            OpenSupportLink("qz51_support");
            return true;
        case kCommandOpenManual:
            OpenManual();
            return true;
        case kCommandLicence:
            RunSetupAssistant();
            return true;
        case kCommandAbout:
            ShowAboutWindow(IsAlternativeKeyDown());
            return true;
        case kCommandPreferences:
            ShowPreferences();
            return true;
        case kCommandQuit:
            Quit();
            return true;
        case kCommandDevicesChanged:
            WarnAboutSlowPorts();
            return false;
    }
    return false;
}

void KavelApp::ShowPreferences() {
    if (!preferencesWindow_) preferencesWindow_ = std::make_unique<KavelPreferencesWindow>();
    preferencesWindow_->Select();
}

void KavelApp::WarnAboutSlowPorts() {
    if (std::exchange(slowPortDeviceCount_, GetSlowPortDeviceCount()) < GetSlowPortDeviceCount())
        RunStandardAlert(kAlertInformation, GetText(texts::kSlowPort), GetText(texts::kSlowPortAdvice));
}

// ---- Updates ----

void KavelApp::CheckForUpdates(bool force) {
    forcesUpdate_ = force;
    CheckForUpdatesNow();
}

bool KavelApp::MayRelaunchForUpdate(TCFString& title, TCFString& message) {
    if (!mainWindow_ || !mainWindow_->IsEncoding()) return true;
    title = TCFString::Format(GetText(texts::kIsConverting), GetApplicationName());
    message =
        TCFString::Format(GetText(texts::kUpdatePostponedAdvice), GetApplicationName(), GetApplicationName());
    return false;
}
