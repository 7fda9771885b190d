/*
 * Shows the agreement in a modal wizard and remembers whether the person accepted it.
 * RunSetupAssistant builds the controller, whose constructor opens at the agreement, and runs the
 * modal loop. Continue leads through the panel's leaving callback to AskForAgreement. Finishing
 * and cancelling both just end the loop, so hasAgreed and the stored acceptance decide afterwards
 * whether the application quits.
 */
#include "app/assistant/SetupAssistant.h"

#include "app/assistant/AssistantLayout.h"
#include "app/assistant/OVWizardController.h"
#include "app/services/LocalizedFiles.h"
#include "core/AppPreferences.h"
#include "core/Holders.h"
#include "platform/ui/Application.h"
#include "platform/ui/Controls.h"
#include "preview/MainLayout.h"
#include "ui/core/Utilities.h"
#include "ui/services/StandardAlerts.h"

#include <fstream>

namespace {

// hasAgreed lasts as long as the process, so opening the window again after agreeing doesn't ask a
// second time.
bool isRunning = false, hasAgreed = false;

/// Lines that begin with "# " are headings.
std::vector<platform::TextRun> ReadAgreement() {
    // If the file can't be opened, the first getline fails and the agreement is empty.
    std::ifstream file(FindLocalizedFile("EULA.txt").GetPOSIXPath());
    std::vector<platform::TextRun> runs;
    for (std::string line; std::getline(file, line);) {
        const bool isHeading = line.starts_with("# ");
        // The line break goes in front of each run but the first, so the text doesn't end with an
        // empty line. A second line "# Terms" becomes "\nTerms" in the emphasized font.
        runs.push_back(
            {(runs.empty() ? "" : "\n") + line.substr(isHeading ? 2 : 0),
             GetThemeFont(isHeading ? platform::kThemeEmphasizedSystemFont : platform::kThemeSystemFont),
             {}});
    }
    return runs;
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
        Find(ids::kAgreement)->As<platform::EditText>()->SetStyledText(ReadAgreement());
        Find(ids::kWelcome)
            .SetText(
                TCFString::Format(GetText(texts::kWelcomeText), GetApplicationName(), GetApplicationName()));
        // Skips the welcome panel without losing it: LoadPanels has already put it in the history,
        // so Back leads there.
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
        // From the agreement, Continue ends the window instead of moving to the following panel.
        // MayLeavePanel has to come first, as it puts the question.
        if (GetCurrentPanel() != "eula") return OVWizardController::DoNext(animate);
        if (MayLeavePanel(true)) DoFinish();
    }
    void DoFinish() override { GetWindow().QuitModalLoop(); }
    void DoCancel() override { GetWindow().QuitModalLoop(); }
    void UpdateButtons() override { GetPreviousButton().SetEnabled(GetCurrentPanel() != "welcome"); }

    bool AskForAgreement() {
        // Button 1 is the accepting one; any other answer leaves hasAgreed false and keeps the
        // panel open.
        hasAgreed = RunStandardAlertWithButtons({.style = kAlertInformation,
                                                 .message = GetText(texts::kAcceptQuestion),
                                                 .explanation = GetText(texts::kAcceptAdvice),
                                                 .okTitle = GetText(texts::kAccept),
                                                 .cancelTitle = GetText(texts::kAcceptNotNow),
                                                 .harmlessButton = 2,
                                                 .parent = GetWindowRef()}) == 1;
        // Only an acceptance is stored; a refusal leaves no trace, so the question can come again.
        if (hasAgreed) SetEULAAcceptedForCurrentBuild();
        return hasAgreed;
    }
};

}  // namespace

void RunSetupAssistant() {
    // The modal loop still handles events, so a second call may arrive while the first one runs.
    if (isRunning) return;
    const StValueChanger running(isRunning, true);
    OVKavelSetupAssistantController().Run();
    // A person who accepted this build earlier can cancel a later showing without quitting the
    // application.
    if (!hasAgreed && !IsEULAAcceptedForCurrentBuild()) platform::ProcessCommand(kCommandQuit);
}
