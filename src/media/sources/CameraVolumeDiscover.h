// Watches for camera cards and cameras among the mounted volumes. Main thread.
#pragma once

#include "core/files/TFSSpec.h"
#include "platform/base/Volumes.h"
#include "platform/devices/Disks.h"

#include <functional>
#include <memory>
#include <vector>

class CameraVolumeDiscoverNotificationClient {
public:
    virtual ~CameraVolumeDiscoverNotificationClient() = default;
    /// True when a volume appeared, false when one went. Comes from the main loop; a client may take itself
    /// off.
    virtual void CameraVolumesChanged(bool appeared) = 0;
};

class CameraVolumeDiscover {
public:
    /// What it asks the system; tests answer themselves.
    struct System {
        std::function<std::vector<platform::Volume>()> listVolumes = platform::ListVolumes;
        std::function<platform::Disk(const std::string& device)> getDisk = [](const std::string& device) {
            return platform::GetDisk(device);
        };
    };

    /// The program's watcher; null when the system tells nothing about mounts.
    static CameraVolumeDiscover* GetInstance();
    explicit CameraVolumeDiscover(System system);
    ~CameraVolumeDiscover();

    std::vector<TFSSpec> GetVolumes() const;  // oldest first; any thread
    size_t GetVolumeCount() const { return GetVolumes().size(); }
    bool HasVolume() const { return GetVolumeCount() > 0; }
    void Scan();  // done when it returns; the client hears of changes later
    void SetClient(CameraVolumeDiscoverNotificationClient* client);  // one; null takes it off

private:
    struct State;
    std::unique_ptr<State> state_;
};

/// The location lies on a camera volume. Any thread.
bool IsOnCameraVolume(const TFSSpec& location);
