/*
 * Finds the length of the frames that timestamps follow, by trying the usual lengths and counting
 * how many steps end at the same place within a frame. Find measures the steps from the first
 * timestamp and keeps the best length with a start. Fit and Hold compare with these, and nothing
 * fits while the length is unknown, as a remainder by 0 is no number.
 */
#include "media/mpeg/FrameSteps.h"

#include "core/MediaTime.h"
#include "media/mpeg/StreamTimeline.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace {

constexpr double kMostRounding = 3;  // ticks

// Longest first, as whole frames of one length may be whole frames of a shorter one.
constexpr std::array kPictures = {kTicksPerSecond * 1.001 / 24, kTicksPerSecond / 24.0,
                                  kTicksPerSecond / 25.0,       kTicksPerSecond * 1.001 / 30,
                                  kTicksPerSecond / 30.0,       kTicksPerSecond / 50.0,
                                  kTicksPerSecond * 1.001 / 60, kTicksPerSecond / 60.0};

constexpr double CountTicks(int samples, int rate) {
    return double(kTicksPerSecond) * samples / rate;
}

constexpr std::array kSounds = {CountTicks(1152, 32000), CountTicks(1536, 44100), CountTicks(1536, 48000),
                                CountTicks(1152, 44100), CountTicks(1152, 48000), CountTicks(1024, 44100),
                                CountTicks(1024, 48000), CountTicks(512, 48000)};

struct Place {
    size_t count = 0;
    double place = 0;
};

/// Where within a frame most of the steps end.
Place FindPlace(std::span<const int64_t> steps, double frame) {
    std::vector<double> places;
    for (const int64_t step : steps)
        places.push_back(double(step) - std::floor(double(step) / frame) * frame);
    std::ranges::sort(places);
    const size_t count = places.size();
    // The places go round, so a second turn joins those just below a whole frame with those just
    // above 0. With a frame of 3600 and steps 3599, 0 and 3601 the places are 3599, 0 and 1; from
    // 3599 on, the second turn adds 3600 and 3601, and all three count.
    for (size_t i = 0; i < count; ++i) places.push_back(places[i] + frame);
    Place most;
    for (size_t first = 0, end = 0; first < count; ++first) {
        while (end < first + count && places[end] - places[first] <= kMostRounding) ++end;
        if (end - first > most.count) most = {end - first, (places[first] + places[end - 1]) / 2};
    }
    return most;
}

}  // namespace

FrameSteps FrameSteps::Find(std::span<const int64_t> timestamps, bool arePictures) {
    constexpr size_t kLeast = 5, kFew = 8;
    if (timestamps.size() < kFew) return {};
    std::vector<int64_t> steps;
    for (const int64_t timestamp : timestamps) steps.push_back(GetTimestampStep(timestamps[0], timestamp));
    FrameSteps found;
    // Where the same bit is wrong in some, those agree, too. So it takes two fifths of them.
    size_t most = std::max(kLeast, timestamps.size() * 2 / 5) - 1;
    for (const double frame : arePictures ? std::span<const double>(kPictures) : kSounds) {
        const auto [count, place] = FindPlace(steps, frame);
        // A tie keeps the longer frame that was tried before. Of 20 timestamps at least 8 must
        // agree.
        if (count <= most) continue;
        most = count;
        found.frame_ = frame;
        // The first timestamp may be a wrong one, so the start moves to where most agree.
        found.start_ = timestamps[0] + std::llround(place);
        found.fitsAll_ = count == timestamps.size();
    }
    return found;
}

bool FrameSteps::Fit(int64_t step) const {
    return std::abs(std::remainder(double(step), frame_)) <= kMostRounding;
}

bool FrameSteps::Hold(int64_t timestamp) const {
    return Fit(GetTimestampStep(start_, timestamp));
}
