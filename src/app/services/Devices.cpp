/*
 * Keeps one copy of the encoder device counts, which the getters read. A notification passes
 * through SetEncoderDeviceCounts, which stores the counts before sending the command, so that its
 * handlers find the new ones.
 */
#include "app/services/Devices.h"

#include "conversion/EncoderComponent.h"
#include "core/AppPreferences.h"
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

OSType GetMenuEncoder() {
    const OSType last = GetLastEncoder();
    // Other choices depend on the present count: hardware without a device becomes
    // kThoroughEncoder.
    if (last == kFastEncoder || last == kThoroughEncoder) return last;
    return GetEncoderDeviceCount() > 0 ? kHardwareEncoder : kThoroughEncoder;
}

void SetEncoderDeviceCounts(const EncoderDeviceCounts& counts) {
    currentCounts = counts;
    platform::ProcessCommand(kCommandDevicesChanged);
}
