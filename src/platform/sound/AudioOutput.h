// Plays audio on the desktop's own output.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

namespace platform {

/// One thread at a time.
class AudioOutput {
public:
    /// Null where there is nothing to play on.
    static std::unique_ptr<AudioOutput> Open(int channels, int sampleRate);
    ~AudioOutput();  // what wasn't heard yet is dropped

    /// Samples of all channels side by side. Waits while the output has enough; false when it is gone.
    bool Write(std::span<const int16_t> samples);
    /// Waits until everything was heard.
    void Drain();

private:
    struct Device;
    explicit AudioOutput(std::unique_ptr<Device> device);
    std::unique_ptr<Device> device_;
};

}  // namespace platform
