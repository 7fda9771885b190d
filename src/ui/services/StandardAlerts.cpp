#include "ui/services/StandardAlerts.h"

#include "core/AppPreferences.h"
#include "core/SystemInfo.h"
#include "core/Texts.h"
#include "platform/ui/Dialogs.h"
#include "ui/core/Utilities.h"

#include <unicode/uchar.h>

#include <set>

namespace {

constexpr const char* kSuppressionsKey = "OVStandardAlertsSuppressions";
constexpr int kFirstButtonCode = 1000;

platform::PropertyArray GetSuppressions() {
    const platform::PropertyValue stored = GetAppPreference(kSuppressionsKey);
    const auto* keys = stored.As<platform::PropertyArray>();
    return keys ? *keys : platform::PropertyArray();
}

void Suppress(const TCFString& key) {
    platform::PropertyArray keys = GetSuppressions();
    keys.emplace_back(key.GetUTF8CString());
    SetAppPreference(kSuppressionsKey, keys);
}

std::vector<platform::Alert::Button> MakeButtons(const StandardAlert& alert) {
    const TCFString ok = CopyLocalizedStringFromBundle("OVSTANDARDALERTS_OK_BUTTON", "OVStandardAlerts");
    const TCFString cancel =
        CopyLocalizedStringFromBundle("OVSTANDARDALERTS_CANCEL_BUTTON", "OVStandardAlerts");
    std::vector titles{alert.okTitle.IsEmpty() ? ok : alert.okTitle};
    if (alert.cancelTitle) titles.push_back(alert.cancelTitle->IsEmpty() ? cancel : *alert.cancelTitle);
    if (!alert.otherTitle.IsEmpty()) titles.push_back(alert.otherTitle);

    std::vector<platform::Alert::Button> buttons;
    std::set<char32_t> letters;
    for (const TCFString& title : titles) {
        const int number = int(buttons.size()) + 1;
        platform::Alert::Button& button = buttons.emplace_back();
        button.title = title.GetUTF8CString();
        button.isDefault = number == alert.defaultButton;
        button.isCancel = alert.harmlessButton ? number == alert.harmlessButton : title == cancel;
        const char32_t letter = u_tolower(title[0]);
        if (!button.isDefault && title != cancel && title.GetLength() > 1 && letters.insert(letter).second)
            button.letter = letter;
    }
    return buttons;
}

}  // namespace

bool OVStandardAlertManager::ShouldShowAlertWithSuppressionButtonKey(const TCFString& key) {
    return key.IsEmpty() ||
           std::ranges::count(GetSuppressions(), platform::PropertyValue(key.GetUTF8CString())) == 0;
}

void OVStandardAlertManager::ResetWarnings() {
    SetAppPreference(kSuppressionsKey, {});
}

int RunStandardAlertWithButtons(const StandardAlert& alert) {
    using OVStandardAlertManager::ShouldShowAlertWithSuppressionButtonKey;
    if (!ShouldShowAlertWithSuppressionButtonKey(alert.suppressionKey)) return 1;
    const StModalWindow modal(StModalWindow::kPanel);
    platform::Alert shown;
    shown.title = GetApplicationName().GetUTF8CString();
    shown.isInformation = alert.style == kAlertInformation;
    shown.message = alert.message.GetUTF8CString();
    shown.explanation = alert.explanation.GetUTF8CString();
    shown.buttons = MakeButtons(alert);
    if (!alert.suppressionKey.IsEmpty()) shown.checkBox = GetText(texts::kDoNotShowAgain).GetUTF8CString();
    shown.parent = alert.parent;
    if (alert.filter) {
        shown.poll = [&] {
            const int code = alert.filter->GetCode();
            return code >= kFirstButtonCode ? std::optional(code - kFirstButtonCode) : std::nullopt;
        };
    }
    const auto [button, isChecked] = shown.Run();
    if (isChecked && ShouldShowAlertWithSuppressionButtonKey(alert.suppressionKey))
        Suppress(alert.suppressionKey);
    return button + 1;
}

int RunStandardAlert(AlertStyle style, const TCFString& message, const TCFString& explanation, bool hasCancel,
                     WindowRef parent) {
    return RunStandardAlertWithButtons({.style = style,
                                        .message = message,
                                        .explanation = explanation,
                                        .cancelTitle = hasCancel ? std::optional(TCFString()) : std::nullopt,
                                        .parent = parent});
}
