// The source's AC-3 as it is, beside the AAC: players with a surround amplifier pass it on.
#pragma once

#include "encoder/mp4/MP4Writer.h"
#include "movies/decode/FrameReader.h"

#include <optional>

class SurroundTrack {
public:
    static bool Takes(const ReaderStream& audio) { return audio.codec.codec == "ac3"; }

    bool IsStarted() const { return sampleRate_ > 0; }
    /// From the first frame; none when it's damaged.
    std::optional<MP4TrackInfo> Start(const platform::Packet& frame, uint32_t language);
    /// Frames can't be cut: where a cut leaves parts of them, whole ones stay so that the audio is never half
    /// a frame out of step. None for a frame that is left out, also because the
    /// source has changed to other audio.
    std::optional<MP4Sample> Place(const ReaderItem& frame);

private:
    int32_t sampleRate_ = 0;
    int64_t next_ = 0;  // samples so far
};
