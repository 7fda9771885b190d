// How fast a conversion goes and how long it will take, steady enough to be read.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>

class EncodingSpeed {
public:
    void Reset() { *this = EncodingSpeed(); }
    /// A measurement, about once a second: frames encoded since that many seconds.
    void Note(double seconds, int32_t frames);
    /// Whole frames a second, between the average and the last half minute's without its extremes. 0 in the
    /// first two seconds.
    int GetFramesPerSecond() const;

private:
    struct RateSample {
        double seconds;
        int32_t frames;
        double secondsDelta;
        int32_t framesDelta;

        int Rate() const;
    };
    std::deque<RateSample> samples_;
};

/// Seconds left when that much of the whole material took so long; none while nothing can be said.
std::optional<double> EstimateTimeLeft(double materialDone, double materialTotal, double elapsed);

/// A frame rate that can be read: it rises at once, and sinks by a little only every five seconds.
class SteadyFrameRate {
public:
    int Update(int framesPerSecond, double now);

private:
    int shown_ = 0;
    double changeTime_ = 0;
};

/// The time left in the unit that a person would say it in, rounded up.
struct TimeLeft {
    enum Unit { kSeconds, kMinutes, kHours };
    int count;
    Unit unit;

    static TimeLeft FromSeconds(double seconds);
    bool operator==(const TimeLeft&) const = default;
};
