#include "app/assistant/SetupAssistant.h"

#include "app/assistant/OVWizardController.h"
#include "app/services/LocalizedFiles.h"
#include "core/AppPreferences.h"
#include "platform/base/Files.h"
#include "platform/ui/Application.h"
#include "ui/core/Utilities.h"
#include "ui/services/StandardAlerts.h"

#include <utility>

namespace {

bool isRunning = false, hasAgreed = false;

TCFString ReadAgreement() {
    constexpr size_t kMaxSize = 1 << 20;
    std::vector<uint8_t> bytes;
    platform::ReadWholeFile(FindLocalizedFile("EULA.txt").GetPOSIXPath(), bytes, kMaxSize);
    return TCFString::FromBytes(bytes.data(), bytes.size(), TCFString::kUTF8);
}

class OVKavelSetupAssistantController : public OVWizardController {
public:
    OVKavelSetupAssistantController() {
        LoadPanels(
            "OVSetupAssistant",
            {{.name = "welcome"},
             {.name = "eula",
              .entering = [this] { GetTabView().SetBackgroundAlpha(0.9); },
              .leaving = [this](bool advancing) { return !advancing || hasAgreed || AskForAgreement(); }},
             {.name = "done"}});
        Find("EULA").SetText(ReadAgreement());
        Find("Welc").SetText(
            TCFString::Format(GetText(texts::kWelcomeText), GetApplicationName(), GetApplicationName()));
        SwitchToPanel("eula", true, false);
        GetNextButton().SetFocus();
    }

    void Run() {
        const StModalWindow modal;
        GetWindow().RunModalLoop();
    }

private:
    /// The agreement is all that it asks for.
    void DoNext(bool animate) override {
        if (GetCurrentPanel() != "eula") return OVWizardController::DoNext(animate);
        if (MayLeavePanel(true)) DoFinish();
    }
    void DoFinish() override { GetWindow().QuitModalLoop(); }
    void DoCancel() override { GetWindow().QuitModalLoop(); }
    void UpdateButtons() override { GetPreviousButton().SetEnabled(GetCurrentPanel() != "welcome"); }

    bool AskForAgreement() {
        hasAgreed = RunStandardAlertWithButtons({.style = kAlertInformation,
                                                 .message = GetText(texts::kAcceptQuestion),
                                                 .explanation = GetText(texts::kAcceptAdvice),
                                                 .okTitle = GetText(texts::kAccept),
                                                 .cancelTitle = GetText(texts::kAcceptNotNow),
                                                 .parent = GetWindowRef()}) == 1;
        if (hasAgreed) SetEULAAcceptedForCurrentBuild();
        return hasAgreed;
    }
};

}  // namespace

void RunSetupAssistant() {
    if (std::exchange(isRunning, true)) return;
    const OSStatus status = CatchStatus("setup assistant", [] { OVKavelSetupAssistantController().Run(); });
    isRunning = false;
    if (status != noErr) ThrowLException(status);
    if (!hasAgreed && !IsEULAAcceptedForCurrentBuild()) platform::ProcessCommand(FourCC("quit"));
}
