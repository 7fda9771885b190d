// Watches for camera cards and cameras among the mounted volumes. Main thread.
#pragma once

#include "core/TFSSpec.h"

#include <memory>
#include <vector>

class CameraVolumeDiscoverNotificationClient {
public:
    virtual ~CameraVolumeDiscoverNotificationClient() = default;
    /// True when a volume appeared, false when one went. Comes from the main loop.
    virtual void CameraVolumesChanged(bool appeared) = 0;
};

class CameraVolumeDiscover {
public:
    /// Null when the system tells nothing about mounts.
    static CameraVolumeDiscover* GetInstance();
    ~CameraVolumeDiscover();

    std::vector<TFSSpec> GetVolumes() const;  // oldest first
    size_t GetVolumeCount() const;
    bool HasVolume() const { return GetVolumeCount() > 0; }
    void Scan();                                                     // done when it returns
    void SetClient(CameraVolumeDiscoverNotificationClient* client);  // one; null takes it off

private:
    CameraVolumeDiscover();
    struct State;
    std::unique_ptr<State> state_;
};

/// The location lies on a camera volume. Any thread.
bool IsOnCameraVolume(const TFSSpec& location);
