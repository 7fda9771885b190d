// Where an audio output gets its frames.
#pragma once

#include "Lib/AV/core/frames/AVFrameAudio.h"

namespace av {

/// Called on the output's threads; never waits for frames.
class AVAudioProvider {
public:
    virtual ~AVAudioProvider() = default;
    /// The next frame to be heard, if there is one.
    virtual TCounted<AVFrameAudio> PullFrame() = 0;
    virtual int64_t GetBufferedDuration() const = 0;
    virtual bool HasFrameBefore(int64_t pts) const = 0;
};

}  // namespace av
