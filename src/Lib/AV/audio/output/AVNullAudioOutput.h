// The output of a movie that isn't to be heard.
#pragma once

#include "Lib/AV/audio/output/AVAudioFrameSucker.h"
#include "Lib/AV/audio/output/AVAudioOutput.h"

namespace av {

class AVNullAudioOutput : public AVAudioOutput {
public:
    explicit AVNullAudioOutput(AVThreadGroup* group) : group_(group) {}

    void Play() override;
    void Pause() override;
    void Hold() override {}
    void Stop() override { Pause(); }
    void Flush() override;
    void SetProvider(AVAudioProvider* provider) override;
    int64_t GetCurrentTime() const override { return 0; }
    void ClaimDevice(bool) override {}

private:
    void StartSucker();

    AVThreadGroup* const group_;
    mutable std::mutex mutex_;
    AVAudioProvider* provider_ = nullptr;
    std::optional<AVAudioFrameSucker> sucker_;
};

}  // namespace av
