#include "conversion/run/EncodingSpeed.h"

#include <algorithm>
#include <cmath>

int EncodingSpeed::RateSample::Rate() const {
    return secondsDelta > 0 ? int(std::ceil(framesDelta / secondsDelta)) : 0;
}

void EncodingSpeed::Note(double seconds, int32_t frames) {
    if (frames == 0) return;
    const RateSample last = samples_.empty() ? RateSample{} : samples_.back();
    if (seconds <= last.seconds && !samples_.empty()) return;
    constexpr size_t kMaxSamples = 31;
    if (samples_.size() >= kMaxSamples) samples_.pop_front();
    samples_.push_back({seconds, frames, seconds - last.seconds, frames - last.frames});
}

int EncodingSpeed::GetFramesPerSecond() const {
    if (samples_.empty() || samples_.back().seconds <= 2) return 0;
    const auto slower = [](const RateSample& a, const RateSample& b) { return a.Rate() < b.Rate(); };
    const auto lowest = std::min_element(samples_.begin(), samples_.end(), slower);
    const auto highest = std::max_element(samples_.begin(), samples_.end(), slower);
    double seconds = 0;
    int32_t frames = 0;
    for (auto sample = samples_.begin(); sample != samples_.end(); ++sample) {
        if (sample == lowest || sample == highest) continue;
        seconds += sample->secondsDelta;
        frames += sample->framesDelta;
    }
    const double average = samples_.back().frames / samples_.back().seconds;
    return int(std::ceil(seconds > 0 ? (average + std::ceil(frames / seconds)) / 2 : average));
}

std::optional<double> EstimateTimeLeft(double materialDone, double materialTotal, double elapsed) {
    if (materialDone <= 0 || elapsed <= 0) return std::nullopt;
    return std::max(0.0, materialTotal - materialDone) * elapsed / materialDone;
}

int SteadyFrameRate::Update(int framesPerSecond, double now) {
    constexpr int kSmallDrop = 5;
    constexpr double kHoldTime = 5;
    const int drop = shown_ - framesPerSecond;
    if (now - changeTime_ > kHoldTime || drop < 0 || drop > kSmallDrop) {
        shown_ = framesPerSecond;
        changeTime_ = now;
    }
    return shown_;
}

TimeLeft TimeLeft::FromSeconds(double seconds) {
    const auto count = [&](double unit) { return int(std::min(std::ceil(seconds / unit), 1e6)); };
    if (seconds < 60) return {count(1), kSeconds};
    if (seconds >= 3569 && seconds <= 3630) return {1, kHours};  // about an hour
    return seconds < 7200 ? TimeLeft{count(60), kMinutes} : TimeLeft{count(3600), kHours};
}
