// The maker's USB encoders that are attached.
#pragma once

#include "core/SystemInfo.h"
#include "platform/devices/USBDevices.h"

struct EncoderDeviceCounts {
    int32_t encoders = 0;
    int32_t needingFirmware = 0;  // encoders of the model that the firmware sheet waits for
    int32_t onSlowPorts = 0;      // encoders below high speed
    int32_t inFirmwareMode = 0;   // counted apart from the encoders
};
EncoderDeviceCounts CountEncoderDevices(const std::vector<platform::USBDevice>& devices,
                                        std::span<const EncoderUSBModel> models = GetEncoderUSBModels());

/// Counts anew whenever a USB device comes or goes, and tells the encoder component of a new encoder. Main
/// thread.
class EncoderDevices {
public:
    explicit EncoderDevices(std::function<void()> changed);
    const EncoderDeviceCounts& GetCounts() const { return counts_; }

private:
    void Recount();

    EncoderDeviceCounts counts_;
    std::function<void()> changed_;
    std::unique_ptr<platform::USBWatcher> watcher_;
};
