// The encoder devices as the application knows them. Main thread.
#pragma once

#include "conversion/EncoderDevices.h"

/// Sent as a menu would after every change.
constexpr OSType kCommandDevicesChanged = FourCC("TDCh");

/// Keeps the counts true while the answer lives.
[[nodiscard]] std::unique_ptr<EncoderDevices> StartUSBDeviceNotifications();
const EncoderDeviceCounts& GetEncoderDeviceCounts();
/// For what a person converts: the menu's last choice, else a device where there is one. Scripts have their
/// own.
OSType GetMenuEncoder();
/// What a notification does.
void SetEncoderDeviceCounts(const EncoderDeviceCounts& counts);

inline int32_t GetEncoderDeviceCount() {
    return GetEncoderDeviceCounts().encoders;
}
inline int32_t GetDevicesNeedingFirmwareCount() {
    return GetEncoderDeviceCounts().needingFirmware;
}
inline int32_t GetSlowPortDeviceCount() {
    return GetEncoderDeviceCounts().onSlowPorts;
}
