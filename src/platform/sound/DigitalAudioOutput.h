// An S/PDIF or HDMI output that gets 16-bit stereo words bit for bit, from this process alone.
#pragma once

#include "platform/sound/AudioOutput.h"

#include <atomic>
#include <functional>
#include <thread>

namespace platform {

/// The device's channel status is set while it is open, and is as before afterwards.
class DigitalAudioOutput {
public:
    static constexpr size_t kBlockFrames = 1536;

    /// Gets one block of zeros to fill, whose first word is heard at `heardAt` (GetAudioHostTime). Runs on
    /// the output's thread and must not throw.
    using Render = std::function<void(std::span<int16_t> words, int64_t heardAt)>;

    /// `device` is an AudioPort's. Compressed words are marked as "not audio", so that no receiver plays
    /// them as they are.
    DigitalAudioOutput(const std::string& device, int sampleRate, bool isCompressed, Render render);
    /// No call of Render runs after it.
    ~DigitalAudioOutput();

    /// Once. Answers as AudioOutput::Open does.
    [[nodiscard]] int32_t Start();
    /// False again when the device has failed.
    bool IsRunning() const { return isRunning_; }

private:
    void Run();

    const Render render_;
    AudioOutput device_;
    std::atomic<bool> isRunning_ = false;
    std::thread thread_;
};

}  // namespace platform
