// The portable decoder of MPEG audio Layers I and II: always a full frame of two-channel PCM, silence for
// what it can't use. Checks the CRC word, where the vector decoder doesn't.
#pragma once

#include "Lib/AV/mpegaudio/MPAudioHeader.h"

#include <array>
#include <span>

namespace av {

/// One stream's decoder; the filter history carries over from frame to frame.
class MPAudioDecoderState {
public:
    /// Decodes the frame that starts with its header, into 16-bit or float samples; answers the bytes written
    /// (Layer I 384 pairs, Layer II and refused headers 1152 pairs). Bits behind the frame read as zeros.
    int32_t DecodeFrame(std::span<const uint8_t> frame, bool floatOutput, void* out);

    /// 32 subband values of one channel into 32 samples, written at a stride of two; answers how many were
    /// limited.
    int32_t Synthesize(const float* subbands, int channel, void* out, bool floatOutput);

private:
    std::array<int32_t, 2> offset_ = {64, 64};
    alignas(16) std::array<std::array<float, 1024>, 2> ring_ = {};
};

/// False when the frame of Layer I or II has a CRC word that tells of damage.
bool MPAudioIsIntact(std::span<const uint8_t> frame);

inline int32_t MPAudioDecodeFrame(MPAudioDecoderState& state, std::span<const uint8_t> frame,
                                  bool floatOutput, void* out) {
    return state.DecodeFrame(frame, floatOutput, out);
}

}  // namespace av
