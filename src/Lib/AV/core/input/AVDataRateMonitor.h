// The mean data rate of a stream over its last seconds.
#pragma once

#include "core/MediaTime.h"

#include <cstddef>
#include <deque>

namespace av {

class AVDataRateMonitor {
public:
    static constexpr int64_t kWindow = 3 * kTicksPerSecond;

    /// Answers the step from the sample before.
    int64_t AddSample(int64_t bytes, int64_t time) {
        const int64_t step = samples_.empty() ? 0 : time - samples_.back().time;
        if (step < -kWindow) samples_.clear();
        while (!samples_.empty() &&
               (samples_.size() >= kMaxSamples || samples_.front().time < time - kWindow)) {
            samples_.pop_front();
        }
        samples_.push_back({bytes, time});
        return step;
    }

    /// Bytes per second; 0 while the samples span less than a tenth of a second.
    int64_t GetRate() const {
        const int64_t span = samples_.empty() ? 0 : samples_.back().time - samples_.front().time;
        if (span < kTicksPerSecond / 10) return 0;
        int64_t bytes = -samples_.front().bytes;  // they came before the span
        for (const Sample& sample : samples_) bytes += sample.bytes;
        return bytes * kTicksPerSecond / span;
    }

private:
    static constexpr size_t kMaxSamples = 270;
    struct Sample {
        int64_t bytes, time;
    };
    std::deque<Sample> samples_;
};

}  // namespace av
