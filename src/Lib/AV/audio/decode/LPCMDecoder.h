// Linear PCM in its four kinds, mixed down to stereo: even channels left, odd ones right.
#pragma once

#include "Lib/AV/audio/decode/PCMTarget.h"

namespace av {

// A frame begins with its header. Each answers the bytes written, 0 for an invalid header.

/// AES3 in transport streams. Data bursts (SMPTE 337M, Dolby E among them) become silence.
int32_t DecodeSMPTE302MAudio(std::span<const uint8_t> frame, const PCMTarget& out);
int32_t DecodeBluRayLPCM(std::span<const uint8_t> frame, const PCMTarget& out);
int32_t DecodeDVDLPCM(std::span<const uint8_t> frame, const PCMTarget& out);
int32_t DecodeHDDVDLPCM(std::span<const uint8_t> frame, const PCMTarget& out);

}  // namespace av
