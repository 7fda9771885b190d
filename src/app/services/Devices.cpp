#include "app/services/Devices.h"

#include "platform/ui/Application.h"

namespace {

EncoderDeviceCounts currentCounts;
const EncoderDevices* watcher = nullptr;

}  // namespace

std::unique_ptr<EncoderDevices> StartUSBDeviceNotifications() {
    auto devices = std::make_unique<EncoderDevices>([] { SetEncoderDeviceCounts(watcher->GetCounts()); });
    watcher = devices.get();
    currentCounts = devices->GetCounts();
    return devices;
}

const EncoderDeviceCounts& GetEncoderDeviceCounts() {
    return currentCounts;
}

void SetEncoderDeviceCounts(const EncoderDeviceCounts& counts) {
    currentCounts = counts;
    platform::ProcessCommand(kCommandDevicesChanged);
}
