// An audio device that is written to, and that knows when its samples are heard.
#pragma once

#include <cstdint>
#include <span>
#include <string>

struct _snd_pcm;

namespace platform {

/// The desktop's own choice of output.
inline const std::string kDefaultAudioDevice = "default";

enum AudioStatus : int32_t {
    kStatusAudioDeviceBusy = -47,
    kStatusAudioFormatRefused = 0x21646174,  // '!dat'
};

/// Microseconds of std::chrono::steady_clock: the scale of all times here.
int64_t GetAudioHostTime();

/// Without a device, or with one that keeps no time, it takes samples at their normal speed all the same.
/// Samples are interleaved. One thread at a time.
class AudioOutput {
public:
    struct Settings {
        std::string device = kDefaultAudioDevice;
        int channels = 2, sampleRate = 48000;
        bool isFloat = false;  // else 16 bits
        bool isExact = false;  // refuse a rate that would have to be converted
        int64_t bufferMicroseconds = 80'000;
    };

    explicit AudioOutput(Settings settings) : settings_(std::move(settings)) {}
    ~AudioOutput() { Close(); }
    AudioOutput(const AudioOutput&) = delete;

    /// kStatusOK, kStatusNotFound or an AudioStatus.
    [[nodiscard]] int32_t Open();
    /// What wasn't heard yet is dropped.
    void Close();
    /// False also after the device has failed.
    bool IsOpen() const { return pcm_; }

    /// Waits until that many sample frames fit; answers the time at which the first of them will be heard.
    int64_t WaitForRoom(size_t frames);
    /// Waits while the device has enough; false when there is none.
    bool Write(std::span<const int16_t> samples) { return Write(samples.data(), samples.size()); }
    bool Write(std::span<const float> samples) { return Write(samples.data(), samples.size()); }
    /// Waits until everything was heard.
    void Drain();

private:
    bool Write(const void* samples, size_t count);
    bool WaitForDevice(size_t frames);
    int64_t ToMicroseconds(int64_t frames) const { return frames * 1'000'000 / settings_.sampleRate; }

    const Settings settings_;
    _snd_pcm* pcm_ = nullptr;
    size_t bufferFrames_ = 0;
    int64_t heardUntil_ = 0;  // when the last written sample ends
};

}  // namespace platform
