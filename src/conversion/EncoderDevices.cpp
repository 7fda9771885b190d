#include "conversion/EncoderDevices.h"

#include "conversion/EncoderComponent.h"

EncoderDeviceCounts CountEncoderDevices(const std::vector<platform::USBDevice>& devices,
                                        std::span<const EncoderUSBModel> models) {
    constexpr int kGeneration = 2, kHighSpeed = 480;
    EncoderDeviceCounts counts;
    for (const platform::USBDevice& device : devices) {
        bool isFlagged = false;
        if (IsEncoderDeviceModel(kGeneration, device.vendorID, device.productID, &isFlagged, models)) {
            ++counts.encoders;
            counts.needingFirmware += isFlagged;
            counts.onSlowPorts += device.speed < kHighSpeed;
        } else if (IsFirmwareModeDevice(device.vendorID, device.productID, models)) {
            ++counts.inFirmwareMode;
        }
    }
    return counts;
}

EncoderDevices::EncoderDevices(std::function<void()> changed) : changed_(std::move(changed)) {
    watcher_ = platform::USBWatcher::Create([this] {
        Recount();
        changed_();
    });
    Recount();
}

void EncoderDevices::Recount() {
    const int32_t before = counts_.encoders;
    counts_ = CountEncoderDevices(platform::ListUSBDevices());
    if (counts_.encoders > before) SetExportComponentPower(1);
}
