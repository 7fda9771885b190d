// Decides which of the outputs of several players may use a device.
#pragma once

#include <cstdint>

namespace av {

/// Is called with the registry's lock held, so it must not call the registry. Every decision is told to all
/// clients, whether it changes something for them or not.
class AVAudioHogClient {
public:
    virtual void HogGranted() = 0;
    /// `holder` has the device now, if anybody does. With `close` the hardware is to be closed completely.
    virtual void HogRevoked(AVAudioHogClient* holder, bool close) = 0;

protected:
    ~AVAudioHogClient() = default;
};

void RegisterAudioHogClient(AVAudioHogClient& client, uint32_t deviceID);
void UnregisterAudioHogClient(AVAudioHogClient& client);
/// While two clients ask for the same device, nobody is told anything.
void SetAudioHogRequest(AVAudioHogClient& client, bool isRequested);
/// Has all clients that don't ask for their device close it.
void RevokeUnrequestedAudioHogs();

}  // namespace av
