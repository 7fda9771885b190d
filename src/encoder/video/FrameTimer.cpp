#include "encoder/video/FrameTimer.h"

#include "core/MediaTime.h"

extern "C" {
#include <libavutil/mathematics.h>
}

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace {

/// Television's rates are 1,000/1,001 of whole ones.
struct ExactRate {
    int32_t timeScale;
    int32_t frame;  // in the time scale; 0 when the rate isn't a usual one
};

ExactRate FindExactRate(double rate) {
    constexpr double kTolerance =
        0.00049;  // of the rate, which may be measured; the two kinds are 0.001 apart
    const double whole = std::round(rate);
    if (whole >= 5 && whole <= 240) {
        if (std::abs(rate / whole - 1) < kTolerance) return {int32_t(whole) * 1000, 1000};
        if (std::abs(rate * 1.001 / whole - 1) < kTolerance) return {int32_t(whole) * 1000, 1001};
    }
    return {kTicksPerSecond, 0};
}

}  // namespace

int32_t FrameTimer::ChooseTimeScale(double frameRate) {
    return FindExactRate(frameRate).timeScale;
}

void FrameTimer::SetRates(double sourceRate, double outputRate, double highestRate) {
    anchor_ += steps_ * frame_;  // the new pictures go on in step where they can
    steps_ = 0;
    lastDuration_ = halfField_ = 0;
    isMovie_ = false;
    const ExactRate exact = FindExactRate(outputRate);
    frame_ = exact.frame ? kReaderTimeScale * exact.frame / exact.timeScale : 0;
    thins_ = outputRate < sourceRate * 0.99;
    sourceFrame_ = thins_ ? int64_t(double(kReaderTimeScale) / sourceRate) : 0;
    tolerance_ = std::max(frame_ / 4, sourceFrame_ / 2);
    // Of a source that has more, every second one may come a little early, but none between them.
    const double least = thins_ ? 0.9 : 0.75;
    shortest_ = highestRate > 0 ? int64_t(double(kReaderTimeScale) / highestRate * least) : 0;
}

std::optional<int64_t> FrameTimer::Place(int64_t time, int64_t duration, bool hasThirdField) {
    // Television shows every second picture of a movie for a third field. All last equally long when the one
    // behind it begins half a field early. Copies may have even times already, and still tell of it.
    const bool isLonger = hasThirdField && duration > lastDuration_ * (halfField_ ? 3 : 5) / 4;
    const int64_t halfField = std::exchange(halfField_, isLonger ? duration / 6 : 0);
    lastDuration_ = duration;
    isMovie_ |= hasThirdField;
    time -= halfField;
    duration += halfField - halfField_;
    if (frame_ > 0) {
        const int64_t even = anchor_ + steps_ * frame_;
        const int64_t early = even - time;
        // Of many pictures the nearest is taken. Half of one's length is rounded, as its time is.
        const int64_t length = duration > 0 ? duration : sourceFrame_;
        if (thins_ && early > std::min(tolerance_, length * 5 / 8)) return std::nullopt;
        // Of pictures that follow each other faster, one that is moved back must leave room for the next. A
        // movie's follow each other more slowly than television's, and keep their own times.
        const bool isSlower = isMovie_ && time + duration - even - frame_ > tolerance_;
        const bool goesOn = thins_ || duration == 0 || (early <= duration / 2 && !isSlower);
        if (std::abs(early) <= tolerance_ && goesOn) {
            time = even;
        } else {
            anchor_ = time;
            steps_ = 0;
        }
        ++steps_;
    } else if (time - lastTime_ < shortest_) {
        return std::nullopt;
    }
    int64_t place = av_rescale(time, timeScale_, kReaderTimeScale);
    if (lastPlace_ < 0) place = 0;  // where the source has no picture yet, the first one is shown
    if (place <= lastPlace_) return std::nullopt;
    lastTime_ = time;
    lastPlace_ = place;
    return place;
}

int64_t FrameTimer::GetLength(int64_t duration) const {
    if (frame_ > 0 && std::abs(duration - frame_) <= frame_ / 4) duration = frame_;
    if (thins_) duration = std::max(duration, frame_);  // the pictures left out behind it, too
    return std::max<int64_t>(1, av_rescale(duration, timeScale_, kReaderTimeScale));
}
