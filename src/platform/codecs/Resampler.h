// Audio into another sample rate, layout and form.
#pragma once

#include "platform/codecs/Frames.h"

#include <memory>

namespace platform {

struct AudioFormat {
    SampleFormat format = SampleFormat::F32;
    bool planar = false;
    int sampleRate = 48000, channels = 2;
    uint64_t channelLayout = 0;  // 0: the usual one for that many channels
};

/// Follows a source that changes its form in the middle. Frames come out without times: the samples are
/// gapless, so the caller counts them.
class Resampler {
public:
    explicit Resampler(const AudioFormat& output);
    ~Resampler();

    /// Empty while all samples are still inside, or when a conversion isn't possible.
    AudioFrame Convert(const AudioFrame& frame);
    /// The same, but longer by this part of its length, at another pitch: for audio whose clock is off.
    AudioFrame Stretch(const AudioFrame& frame, double part);
    AudioFrame Finish();  // the rest
    void Flush();         // forgets what is inside

private:
    struct Implementation;
    std::unique_ptr<Implementation> implementation_;
};

}  // namespace platform
