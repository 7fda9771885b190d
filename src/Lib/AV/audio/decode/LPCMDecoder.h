// Linear PCM in its four kinds, mixed down to stereo: even channels left, odd ones right.
#pragma once

#include "Lib/AV/audio/decode/PCMTarget.h"

#include <vector>

namespace av {

/// Some muxers let a group of samples go on in the next packet. A new one begins a new place in the stream.
struct LPCMDecoderState {
    std::vector<uint8_t> carried;
    bool wasSplit = false;  // the last packet wasn't whole groups
};

// A frame begins with its header. Each answers the bytes written, 0 for an invalid header.

/// AES3 in transport streams. Data bursts (SMPTE 337M, Dolby E among them) become silence.
int32_t DecodeSMPTE302MAudio(std::span<const uint8_t> frame, const PCMTarget& out);
int32_t DecodeBluRayLPCM(std::span<const uint8_t> frame, const PCMTarget& out);
int32_t DecodeDVDLPCM(LPCMDecoderState& state, std::span<const uint8_t> frame, const PCMTarget& out);
int32_t DecodeHDDVDLPCM(LPCMDecoderState& state, std::span<const uint8_t> frame, const PCMTarget& out);

}  // namespace av
