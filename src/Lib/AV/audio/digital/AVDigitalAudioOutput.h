// Sends a movie's audio to a digital output, undecoded where the receiver can decode it. Volume, rate and
// channel mode are only remembered. One output of the process drives the hardware at a time.
#pragma once

#include "Lib/AV/audio/digital/AVAudioHALStream.h"
#include "Lib/AV/audio/digital/AVDigitalAudioPad.h"
#include "Lib/AV/audio/output/AVAudioFrameSucker.h"
#include "Lib/AV/audio/output/AVAudioHogClient.h"
#include "Lib/AV/audio/output/AVAudioOutput.h"
#include "Lib/AV/core/host/AVPipelineConfig.h"
#include "Lib/AV/core/threads/AVPeriodical.h"

namespace av {

/// The main loop starts the hardware, and starts it again when it stalls. The fourth failure in a row is told
/// to the host and is final. It also changes the hardware's format when the first frame of another one is
/// due; the movie's clock waits for that.
class AVDigitalAudioOutput : public AVAudioOutput,
                             private AVPeriodical,
                             public AVAudioHogClient,
                             private AVAudioHALStream::Client {
public:
    /// Throws kErrBadParameter for a device that isn't present or has no digital output.
    AVDigitalAudioOutput(const AVPipelineConfig& config, const AVAudioDevice& device);
    ~AVDigitalAudioOutput() override;

    void Play() override;
    void Pause() override;
    /// The hardware runs on with silence.
    void Hold() override;
    void Stop() override;
    void Flush() override;
    void SetProvider(AVAudioProvider* provider) override;
    bool IsFormat(const Format& format) const override;
    void SetFormat(const Format& format) override;
    int64_t GetCurrentTime() const override { return currentTime_; }
    void ClaimDevice(bool claim) override { SetAudioHogRequest(*this, claim); }
    bool IsConsuming(bool isDeviceGivenUp) const override;
    bool IsPassThrough() const override { return true; }

private:
    void HogGranted() override;
    void HogRevoked(AVAudioHogClient* holder, bool close) override;
    void Tick() override;
    void IOCallback(std::span<int16_t> words, int64_t heardAt) override;

    // Under the lock
    bool IsStartPending() const;
    OSStatus StartIO();
    void StopIO();
    bool DetachHardware();
    void FollowFormat();
    void RebuildPad();
    void StartSucker();

    AVErrorInterface& errors_;
    AVThreadGroup* const group_;
    const std::shared_ptr<AVAudioHALStream> stream_;

    std::atomic<int64_t> currentTime_ = 0, lastIOTime_ = 0;
    std::atomic<int> failures_ = 0;  // in a row
    std::atomic<bool> isRunning_ = false, hasIORun_ = false, hasFailed_ = false;
    std::atomic<int64_t> formatEnd_ = 0;  // when the last words were heard before those of another format

    mutable std::mutex mutex_;  // the hardware's thread only tries it
    PassThroughFormat format_;
    AVAudioProvider* provider_ = nullptr;
    bool isClaimed_ = false, isPlayWanted_ = false, isHeld_ = false, isStopped_ = false;
    std::optional<AVDigitalAudioPad> pad_;
    std::optional<AVAudioFrameSucker> sucker_;
};

}  // namespace av
