// Fades interleaved samples in and out.
#pragma once

#include <algorithm>
#include <span>

namespace av {

/// Silent at first.
class AVAudioFader {
public:
    bool IsSilent() const { return gain_ == 0 && step_ <= 0; }
    bool IsFadingOut() const { return gain_ > 0 && step_ < 0; }

    // Within that many sample frames.
    void FadeIn(size_t frames) { step_ = 1 / float(std::max<size_t>(frames, 1)); }
    void FadeOut(size_t frames) {
        if (!IsFadingOut()) step_ = -1 / float(std::max<size_t>(frames, 1));
    }
    void Mute() { *this = {}; }

    void Apply(std::span<float> samples, size_t channels) {
        for (size_t i = 0; i + channels <= samples.size() && (gain_ < 1 || step_ < 0); i += channels) {
            for (float& sample : samples.subspan(i, channels)) sample *= gain_ * gain_;
            gain_ = std::clamp(gain_ + step_, 0.0f, 1.0f);
        }
    }

private:
    float gain_ = 0, step_ = 0;
};

}  // namespace av
