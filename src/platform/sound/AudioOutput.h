// An audio device that is written to, and that knows when its samples are heard.
#pragma once

#include "platform/base/PatientThread.h"

#include <cstdint>
#include <span>

namespace platform {

/// The desktop's own choice of output.
inline const std::string kDefaultAudioDevice = "default";

enum AudioStatus : int32_t {
    kStatusAudioDeviceBusy = -47,
    kStatusAudioFormatRefused = 0x21646174,  // '!dat'
};

/// Microseconds of std::chrono::steady_clock: the scale of all times here.
int64_t GetAudioHostTime();

/// Without a device, or with one that keeps no time, it takes samples at their normal speed all the same, and
/// so it does while a sound server hangs: no call waits for long. Samples are interleaved. One thread at a
/// time.
class AudioOutput {
public:
    struct Settings {
        std::string device = kDefaultAudioDevice;
        int channels = 2, sampleRate = 48000;
        bool isFloat = false;  // else 16 bits
        bool isExact = false;  // refuse a rate that would have to be converted
        int64_t bufferMicroseconds = 80'000;
        /// How much longer than a healthy device one may take, whose buffer has run empty by then; three
        /// times that to be opened.
        PatientThread::Patience patience = std::chrono::milliseconds(100);
    };

    explicit AudioOutput(Settings settings);
    AudioOutput(const AudioOutput&) = delete;

    /// kStatusOK, kStatusNotFound or an AudioStatus; busy also when the server doesn't answer. Once it does,
    /// the device is open.
    [[nodiscard]] int32_t Open();
    /// Returns at once, and finds the device meanwhile. It still stands then.
    void Find();
    /// Returns at once. The device that was found gets its first samples, and is open once it has begun to
    /// play them: wireless ones take samples long before they are awake. The samples mustn't fill its buffer.
    void Wake(std::span<const float> samples);
    /// What wasn't heard yet is dropped.
    void Close();
    /// Close for whoever may soon play. PulseAudio's device is ready for its first samples then, for without
    /// a card it would play those of a new one up to two seconds late.
    void Rest();
    /// False also after the device has failed, and while it hangs.
    bool IsOpen() const;
    /// While it is opened or closed, and when a call is late.
    bool IsBusy() const { return !thread_.IsIdle(); }
    /// The system has it.
    bool IsFound() const;
    /// It takes its first samples.
    bool IsReady() const;

    /// Waits until that many sample frames fit; answers the time at which the first of them will be heard.
    int64_t WaitForRoom(size_t frames);
    /// Waits while the device has enough; false when there is none.
    bool Write(std::span<const int16_t> samples) { return Write(std::as_bytes(samples)); }
    bool Write(std::span<const float> samples) { return Write(std::as_bytes(samples)); }
    /// Waits until everything was heard.
    void Drain();

private:
    class Device;

    bool Write(std::span<const std::byte> samples);
    int64_t ToMicroseconds(int64_t frames) const { return frames * 1'000'000 / settings_.sampleRate; }

    const Settings settings_;
    const std::shared_ptr<Device> device_;
    PatientThread thread_;    // for all calls of the device
    int64_t heardUntil_ = 0;  // when the last written sample ends
};

}  // namespace platform
