// Plays decoded frames. It is silent until enough is buffered, fades in after a gap and out before one.
#pragma once

#include "Lib/AV/audio/AVAudioDevice.h"
#include "Lib/AV/audio/output/AVAudioFader.h"
#include "Lib/AV/audio/output/AVAudioFrameSucker.h"
#include "Lib/AV/audio/output/AVAudioHogClient.h"
#include "Lib/AV/audio/output/AVAudioOutput.h"
#include "Lib/AV/core/host/AVPipelineConfig.h"
#include "Lib/AV/core/threads/AVPeriodical.h"

#include <deque>

namespace platform {
class PulledAudioOutput;
}

namespace av {

class AVAnalogAudioOutput : public AVAudioOutput, private AVPeriodical, private AVAudioHogClient {
public:
    /// Throws kErrBadParameter for a device that isn't present.
    AVAnalogAudioOutput(const AVPipelineConfig& config, const AVAudioDevice& device);
    ~AVAnalogAudioOutput() override;

    void Play() override;
    /// The device runs on for a moment, so that a seek while playing needn't open it again. Later it begins
    /// anew, for what it has got of the silence would keep the first pictures waiting.
    void Pause() override;
    void Stop() override;
    void Flush() override;
    void SetProvider(AVAudioProvider* provider) override;
    int64_t GetCurrentTime() const override;
    void ClaimDevice(bool claim) override;
    void SetVolume(float volume) override;
    /// Plays the same samples faster or slower.
    void SetRate(double rate) override;
    void ClearUnderrun() override { isUnderrun_ = false; }
    void SetLatencySource(const AVAudioDecoder* decoder) override;

private:
    void HogGranted() override;
    void HogRevoked(AVAudioHogClient* holder, bool close) override;
    void Tick() override;

    // Under the lock
    void StartUnit();
    void StopUnit();
    void NoteWaking(bool isWaking) const;
    void ApplyFormat();
    void FollowFormat();
    void StartSucker();
    void DiscardQueue();
    void FallSilent();

    // On the device's thread
    size_t RenderCallback(std::span<float> samples, int64_t heardAt);
    size_t Render(std::span<float> samples, int64_t heardAt);
    void Prebuffer(int64_t buffered, int64_t heardAt);
    void NoteUnderrun();
    size_t Fill(std::span<float> samples, int64_t heardAt);
    void Refill(int64_t heardAt);
    void ReportTime(int64_t heardAt);
    void ProcessAudio(std::span<float> samples);

    int64_t ToTicks(size_t samples) const;
    int64_t GetQueuedTime() const;
    size_t GetFadeFrames() const;
    size_t GetFadeOutFrames() const;

    const AVAudioDevice device_;
    AVPlayerOwner& owner_;
    AVThreadGroup* const group_;
    const bool isTransferMode_;  // live input: frames carry the time at which they are to be heard
    const int64_t bufferTime_;   // needed to start; under half of it the output runs short
    std::atomic<bool> isUnderrun_ = false, hasJustStarted_ = false;

    mutable std::mutex mutex_;                              // the device's thread only tries it
    std::mutex unitMutex_;                                  // around changes of the unit, too, for the volume
    Format format_ = {.sampleRate = 48000, .channels = 2};  // of the frames that are heard now
    AVAudioProvider* provider_ = nullptr;
    const AVAudioDecoder* latencySource_ = nullptr;
    bool isClaimed_ = false, isPlayWanted_ = false, isRunning_ = false, wantsSucker_ = false;
    int64_t pausedAt_ = 0;

    std::deque<TCounted<AVFrameAudio>> queue_;
    size_t position_ = 0;  // samples of the first frame that were rendered
    AVAudioFader fader_;
    bool isStarving_ = true, isTimeReported_ = false;
    int64_t lastBuffered_ = 0, lastGrowth_ = 0;

    std::optional<AVAudioFrameSucker> sucker_;
    std::unique_ptr<platform::PulledAudioOutput> unit_;
};

}  // namespace av
