// Keeps audio as loud as players can play it.
#pragma once

#include "platform/codecs/Frames.h"

namespace platform {

/// Six loud channels in two would be clipped, which crackles. The limiter turns them down where they need it,
/// one frame ahead and without a step, and slowly up again. What isn't too loud passes unchanged.
class AudioLimiter {
public:
    /// Takes a frame of floats, none at the end, and gives back the one before it. It changes the samples, so
    /// nobody else may hold them.
    AudioFrame Exchange(AudioFrame frame);
    /// Of the frame that it holds.
    int GetHeldSamples() const { return held_.samples; }

private:
    AudioFrame held_;
    float heldGain_ = 1;   // the largest that keeps the held frame inside
    float startGain_ = 1;  // with which it begins
};

}  // namespace platform
