#include "app/shell/OVCarbonSafeWindow.h"

#include "core/Errors.h"
#include "core/Texts.h"
#include "ui/services/StandardAlerts.h"

#include <utility>

namespace {

void ShowUnexpectedError(const TCFString& reason) {
    static bool isAlertShown = false;
    if (std::exchange(isAlertShown, true)) return;
    CatchAndReport("alert", [&] { RunStandardAlert(kAlertCritical, GetText(texts::kEventFailed), reason); });
    isAlertShown = false;
}

}  // namespace

OSStatus HandleGuarded(const std::function<OSStatus()>& handle) {
    try {
        return handle();
    } catch (const LException& exception) {
        const bool isBareCode = exception.GetMessage() == LException(exception.GetCode()).GetMessage();
        ShowUnexpectedError(
            isBareCode ? GetText(texts::kUnexpectedError, TCFString::Format("%d", exception.GetCode()))
                       : exception.GetMessage());
    } catch (const std::exception& exception) {
        ShowUnexpectedError(exception.what());
    }
    return noErr;
}

void OVCarbonSafeWindow::Create(const TCFString& windowName, const TCFString& nibName) {
    if (const OSStatus status = CreateFromNib(windowName, nibName)) ThrowLException(status);
    FinishCreate();
}

OSStatus OVCarbonSafeWindow::HandleEvent(TCarbonEvent& event) {
    return HandleGuarded([&] { return TWindowPlus::HandleEvent(event); });
}
