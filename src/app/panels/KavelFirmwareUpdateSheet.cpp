#include "app/panels/KavelFirmwareUpdateSheet.h"

#include "app/services/Devices.h"
#include "app/shell/OVCarbonSafeWindow.h"
#include "core/AppPreferences.h"
#include "preview/MainLayout.h"
#include "ui/core/Utilities.h"

namespace {

class KavelFirmwareUpdateSheet : public OVCarbonSafeWindow {
public:
    KavelFirmwareUpdateSheet() { Create("FirmwareSheet", "main"); }

private:
    bool ProcessCommand(const HICommand& command, TCarbonEvent&) override {
        if (command.commandID == ids::kFirmwareOKButton || command.commandID == kCommandStop) {
            GetWindow().QuitModalLoop();
            return true;
        }
        if (command.commandID == kCommandDevicesChanged && GetDevicesNeedingFirmwareCount() == 0) {
            GetWindow().QuitModalLoop();
            SetLastFirmwareUpdateBuildNumber();
        }
        return false;
    }
};

}  // namespace

void ShowFirmwareUpdateSheetIfNeeded() {
    if (GetEncoderDeviceCounts().inFirmwareMode == 0) return;
    const StModalWindow modal;
    KavelFirmwareUpdateSheet().GetWindowRef()->RunModalLoop();
}
