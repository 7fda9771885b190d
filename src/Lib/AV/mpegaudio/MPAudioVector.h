// The decoder of MPEG audio Layers I and II that playback uses: one whole frame a call, four values at a
// time.
#pragma once

#include "Lib/AV/mpegaudio/MPAudioHeader.h"
#include "Lib/AV/mpegaudio/MPAudioSynthesis.h"
#include "Lib/AV/runtime/CBitSource.h"

namespace av {

/// The sample format of the output; full scale is ±1.0 before conversion.
enum MPAudioOutputVariant {
    kMPAudioOutS16 = 0,
    kMPAudioOutS16Swapped = 1,  // big-endian
    kMPAudioOutS32 = 2,         // full scale 2^24
    kMPAudioOutS32Swapped = 3,
    kMPAudioOutF32 = 4,  // not clipped
};

/// One stream of one layer. Its filter history carries over from frame to frame; a new stream needs a new
/// state.
class MPAudioVectorState {
public:
    /// The header is the caller's: parsed anew before each frame.
    explicit MPAudioVectorState(const MPAudioVectorHeader& header) : header_(header) {}

    /// Write single-channel frames to both output channels.
    bool duplicateMono = false;

    /// The reader stands behind the header and its CRC word, and is left behind the samples. True when the
    /// whole frame was written: 384 or 1152 samples for each output channel, interleaved. On false
    /// nothing was written and the reader hasn't moved; the caller puts silence there.
    bool DecodeLayer1(CBitSource& reader, void* output, MPAudioOutputVariant variant);
    bool DecodeLayer2(CBitSource& reader, void* output, MPAudioOutputVariant variant);

private:
    struct Frame;
    template <class Decode>
    bool DecodeFrame(CBitSource& reader, int blocks, void* output, MPAudioOutputVariant variant,
                     Decode decode);
    template <int channels>
    bool DecodeLayer1Frame(Frame& frame);
    template <int channels>
    bool DecodeLayer2Frame(Frame& frame);

    const MPAudioVectorHeader& header_;
    MPAudioSynthesis synthesis_;
};

inline bool MPAudioVectorDecodeLayer1(MPAudioVectorState& state, CBitSource& reader, void* output,
                                      MPAudioOutputVariant variant) {
    return state.DecodeLayer1(reader, output, variant);
}
inline bool MPAudioVectorDecodeLayer2(MPAudioVectorState& state, CBitSource& reader, void* output,
                                      MPAudioOutputVariant variant) {
    return state.DecodeLayer2(reader, output, variant);
}

}  // namespace av
