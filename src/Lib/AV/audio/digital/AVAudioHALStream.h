// The digital output of one device, which the pass-through outputs on it use one after the other.
#pragma once

#include "Lib/AV/audio/AVAudioDevice.h"
#include "platform/sound/DigitalAudioOutput.h"

#include <mutex>

namespace av {

/// Between clients it goes on with silence, so that the receiver keeps its lock on the signal. Any thread.
class AVAudioHALStream {
public:
    class Client {
    public:
        /// On the hardware's thread; see platform::DigitalAudioOutput::Render.
        virtual void IOCallback(std::span<int16_t> words, int64_t heardAt) = 0;

    protected:
        ~Client() = default;
    };

    explicit AVAudioHALStream(AVAudioDevice device) : device_(std::move(device)) {}
    ~AVAudioHALStream() { ReleaseDevice(); }

    /// Only changes the client when the stream runs in this form already. A failure leaves the device as it
    /// was found.
    [[nodiscard]] OSStatus Start(int32_t sampleRate, OSType format, Client& client);
    /// The client gets no call after it.
    void DetachClient(Client& client);
    /// Stops, and leaves the device as it was found.
    void ReleaseDevice();

    /// 0 when it doesn't run.
    OSType GetRunningFormat() const;
    bool SupportsCompressedAt(int32_t sampleRate) const { return device_.FindStream(sampleRate).has_value(); }

private:
    void StopAndRestore();
    void IOProc(std::span<int16_t> words, int64_t heardAt);

    const AVAudioDevice device_;
    mutable std::mutex mutex_;  // the hardware's thread only tries it
    Client* client_ = nullptr;
    int32_t sampleRate_ = 0;
    OSType format_ = 0;
    std::unique_ptr<platform::DigitalAudioOutput> output_;
};

/// The device's one stream; null when it takes no compressed audio. The last holder releases the device.
std::shared_ptr<AVAudioHALStream> AcquireAudioHALStream(const AVAudioDevice& device);

}  // namespace av
