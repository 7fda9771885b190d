/*
 * Keeps a device's digital output running while its clients come and go. A caller gets the shared
 * stream by device, starts it with a client, and later detaches the client or releases the device.
 * One mutex guards the client together with the output and its form.
 */
#include "Lib/AV/audio/digital/AVAudioHALStream.h"

#include "core/Errors.h"

#include <map>

namespace av {

OSStatus AVAudioHALStream::Start(int32_t sampleRate, OSType format, Client& client) {
    const std::lock_guard lock(mutex_);
    if (!output_ || !output_->IsRunning() || sampleRate != sampleRate_ || format != format_) {
        // The old output goes before the new one is made, so after a failure below nothing runs
        // and the format reads 0.
        StopAndRestore();
        if (!SupportsCompressedAt(sampleRate)) return platform::kStatusAudioFormatRefused;
        auto output = std::make_unique<platform::DigitalAudioOutput>(
            device_.FindDigitalSource()->device, sampleRate, format == kCompressedAudioFormat,
            std::bind_front(&AVAudioHALStream::IOProc, this));
        if (const OSStatus status = output->Start()) return status;
        device_.SetHogMode(true);
        output_ = std::move(output);
        sampleRate_ = sampleRate;
        format_ = format;
    }
    client_ = &client;
    return noErr;
}

void AVAudioHALStream::DetachClient(Client& client) {
    // The callback runs under the same lock, so this waits for a call in progress. A client must
    // not call it from its own IOCallback.
    const std::lock_guard lock(mutex_);
    if (client_ == &client) client_ = nullptr;
}

void AVAudioHALStream::ReleaseDevice() {
    const std::lock_guard lock(mutex_);
    StopAndRestore();
}

OSType AVAudioHALStream::GetRunningFormat() const {
    const std::lock_guard lock(mutex_);
    return format_;
}

void AVAudioHALStream::StopAndRestore() {
    if (!output_) return;
    output_.reset();
    device_.SetHogMode(false);
    client_ = nullptr;
    format_ = 0;
}

void AVAudioHALStream::IOProc(std::span<int16_t> words, int64_t heardAt) {
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (lock && client_) CatchAndReport("digital output", [&] { client_->IOCallback(words, heardAt); });
}

std::shared_ptr<AVAudioHALStream> AcquireAudioHALStream(const AVAudioDevice& device) {
    static std::mutex mutex;
    // Weak pointers let a stream die with its last holder; an expired entry is filled anew at the
    // next request.
    static std::map<uint32_t, std::weak_ptr<AVAudioHALStream>> streams;
    if (!device.IsDigitalCapable()) return nullptr;
    const std::lock_guard lock(mutex);
    std::shared_ptr<AVAudioHALStream> stream = streams[device.GetDeviceID()].lock();
    if (!stream) streams[device.GetDeviceID()] = stream = std::make_shared<AVAudioHALStream>(device);
    return stream;
}

}  // namespace av
