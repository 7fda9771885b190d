// DV frames keep the time code of their tape (IEC 61834-4, SMPTE 314M). Where it leaps, frames may be
// missing: a computer that is too slow for a tape leaves out some again and again.
#pragma once

#include <cstdint>
#include <span>

class DVTimeCodes {
public:
    /// The frame is shown at `time`. Answers how many seconds have turned out to be missing a few frames ago:
    /// less than one, in the middle of a recording. Longer leaps are an editor's cuts.
    double AddFrame(std::span<const uint8_t> frame, double time);

private:
    struct {
        double timeCode = 0, time = 0;
        int clock = 0;  // of the camera
    } last_;
    int evenSteps_ = 0;   // since the last leap
    double missing_ = 0;  // there, if the code goes on evenly: it may have been a damaged one
};
