#include "platform/codecs/AudioLimiter.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

namespace platform {
namespace {

/// Encoders of AAC turn down what is louder than this, because their own errors come on top.
constexpr float kLoudest = 0.95f;

/// The samples of one plane, which may hold all channels side by side.
std::span<float> GetSamples(const AudioFrame& frame, int plane) {
    return {reinterpret_cast<float*>(frame.Plane(plane)),
            size_t(frame.samples) * size_t(frame.planar ? 1 : frame.channels)};
}

int CountPlanes(const AudioFrame& frame) {
    return frame.planar ? frame.channels : 1;
}

float FindLargestGain(const AudioFrame& frame) {
    float peak = kLoudest;
    for (int plane = 0; plane < CountPlanes(frame); ++plane) {
        for (float& sample : GetSamples(frame, plane)) {
            if (!std::isfinite(sample)) sample = 0;  // damaged sources; the encoder would give up
            peak = std::max(peak, std::abs(sample));
        }
    }
    return kLoudest / peak;
}

void Scale(const AudioFrame& frame, float start, float end) {
    const float step = (end - start) / float(std::max(frame.samples, 1));
    for (int plane = 0; plane < CountPlanes(frame); ++plane) {
        const std::span<float> samples = GetSamples(frame, plane);
        const size_t channels = samples.size() / size_t(std::max(frame.samples, 1));
        float gain = start;
        for (size_t i = 0; i < samples.size(); i += channels, gain += step)
            for (float& sample : samples.subspan(i, channels)) sample *= gain;
    }
}

}  // namespace

AudioFrame AudioLimiter::Exchange(AudioFrame frame) {
    constexpr float kRise = 0.02f;  // with each frame
    const float gain = frame ? FindLargestGain(frame) : 1;
    if (held_) {
        const float end = std::min({heldGain_, gain, startGain_ + kRise});
        if (startGain_ < 1 || end < 1) Scale(held_, startGain_, end);
        startGain_ = end;
    } else {
        startGain_ = gain;
    }
    heldGain_ = gain;
    return std::exchange(held_, std::move(frame));
}

}  // namespace platform
