// The audio output of a player: a thread that asks for float samples shortly before they are heard.
#pragma once

#include "platform/sound/AudioOutput.h"

#include <functional>
#include <memory>

namespace platform {

/// Goes on asking at the normal speed while there is no device, and takes the device when it comes back.
/// Starts, stops and gaps are smoothed, so they don't click, and what is too loud is turned down as the
/// conversion does it. Any thread may call; no call waits for the device.
class PulledAudioOutput {
public:
    /// Fills the front of `samples` (interleaved, about 20 ms) and answers how many it has filled; the rest
    /// is silence. The first of them is heard at `heardAt` (GetAudioHostTime), some 100 ms from now. Runs on
    /// the output's thread, must not throw, and may call nothing of the output but SetFormat.
    using Render = std::function<size_t(std::span<float> samples, int64_t heardAt)>;

    explicit PulledAudioOutput(Render render, const std::string& device = kDefaultAudioDevice,
                               bool isAudible = true);
    /// What wasn't heard yet is dropped.
    ~PulledAudioOutput();

    /// The form of the samples from the next call of Render on; 48,000 and 2 at first. Any rate will do:
    /// twice the real one plays twice as fast. When Render itself changes it, it is asked for the rest at
    /// once, and no silence comes between.
    void SetFormat(int sampleRate, int channels);
    /// A factor, 0 to 1.
    void SetVolume(float volume);
    /// Whether there is anything to be heard. No device is opened for nothing, nor at volume 0.
    void SetAudible(bool isAudible);

    void Start();
    /// No call of Render runs after this returns, so don't hold a lock that Render waits for. What was
    /// rendered is still heard; then other programs may have the device.
    void Stop();
    /// The next samples don't continue the last ones: a seek while playing.
    void MarkDiscontinuity();
    /// Started, and waiting for a device that wakes. It has got its first samples from Render, and nobody
    /// knows yet when they are heard. A dead one costs two seconds and a half, once.
    bool IsWaking() const;
    /// Whether the samples are really heard.
    bool HasDevice() const;

private:
    class Implementation;
    std::unique_ptr<Implementation> implementation_;
};

}  // namespace platform
