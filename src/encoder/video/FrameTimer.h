// Decides which pictures go into the output, and when they are shown there.
#pragma once

#include "movies/decode/FrameReader.h"

#include <optional>

/// Pictures of an even rate get exactly even times, also where the source rounds them or shows movies in the
/// rhythm of television. What doesn't follow a rate keeps its own times. No picture is ever shown twice.
class FrameTimer {
public:
    /// How fine the output's times are. Rates as in the source and the output; 0 unknown.
    static int32_t ChooseTimeScale(double frameRate);

    explicit FrameTimer(int32_t timeScale) : timeScale_(timeScale) {}

    /// For a new source, whose pictures follow. The highest rate is 0 when there's no limit.
    void SetRates(double sourceRate, double outputRate, double highestRate);
    /// The output's time of a picture that the reader shows from this time on for so long (0: unknown); none
    /// when it's left out.
    std::optional<int64_t> Place(int64_t time, int64_t duration, bool hasThirdField = false);
    /// How long the last picture is shown, in the output's time.
    int64_t GetLength(int64_t duration) const;

private:
    int32_t timeScale_;
    int64_t frame_ = 0;               // of the output, in reader's time; 0 when the source has no even rate
    int64_t shortest_ = 0;            // the least time between two pictures then
    bool thins_ = false;              // the source has more pictures than the output
    int64_t sourceFrame_ = 0;         // how long one of them lasts then
    int64_t tolerance_ = 0;           // how far a picture may lie from its even time
    int64_t anchor_ = 0, steps_ = 0;  // the next even time is anchor + steps * frame
    int64_t lastDuration_ = 0;        // as the source has it
    int64_t halfField_ = 0;           // of the last picture's third one
    bool isMovie_ = false;            // some of the source's pictures have a third field
    int64_t lastTime_ = INT64_MIN / 2;
    int64_t lastPlace_ = -1;
};
