// The pictures or the sound of a recording come in frames of one length, so from one of its true timestamps
// to any other there are whole frames.
#pragma once

#include <cstdint>
#include <span>

class FrameSteps {
public:
    /// Of the usual frames of pictures or sound, the longest that these timestamps follow. None when too few
    /// follow any.
    static FrameSteps Find(std::span<const int64_t> timestamps, bool arePictures);

    bool AreKnown() const { return frame_ > 0; }
    /// From one timestamp to another that isn't far away.
    bool Fit(int64_t step) const;
    /// Whether it lies whole frames from most of those that they were found by.
    bool Hold(int64_t timestamp) const;
    /// Of the timestamps that it was found by.
    bool FitAll() const { return fitsAll_; }

private:
    double frame_ = 0;  // ticks
    int64_t start_ = 0;
    bool fitsAll_ = false;
};
