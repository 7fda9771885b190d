#include "encoder/audio/AudioLimiter.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

std::span<float> GetSamples(const AVFrame& frame, int channel) {
    return {reinterpret_cast<float*>(frame.extended_data[channel]), size_t(frame.nb_samples)};
}

float FindLargestGain(const AVFrame& frame) {
    float peak = 1;
    for (int channel = 0; channel < frame.ch_layout.nb_channels; ++channel) {
        for (float& sample : GetSamples(frame, channel)) {
            if (!std::isfinite(sample)) sample = 0;  // damaged sources; the encoder would give up
            peak = std::max(peak, std::abs(sample));
        }
    }
    return 1 / peak;
}

void Scale(AVFrame& frame, float start, float end) {
    const float step = (end - start) / float(std::max(frame.nb_samples, 1));
    for (int channel = 0; channel < frame.ch_layout.nb_channels; ++channel) {
        float gain = start;
        for (float& sample : GetSamples(frame, channel)) {
            sample *= gain;
            gain += step;
        }
    }
}

}  // namespace

FramePtr AudioLimiter::Exchange(FramePtr frame) {
    constexpr float kRise = 0.02f;  // with each frame
    const float gain = frame ? FindLargestGain(*frame) : 1;
    if (held_) {
        const float end = std::min({heldGain_, gain, startGain_ + kRise});
        if (startGain_ < 1 || end < 1) Scale(*held_, startGain_, end);
        startGain_ = end;
    } else {
        startGain_ = gain;
    }
    heldGain_ = gain;
    return std::exchange(held_, std::move(frame));
}
