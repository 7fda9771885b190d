// The codes of MPEG streams and the AV library's stream-format keys, each into the other.
#pragma once

#include "Lib/AV/ts/StreamEntry.h"
#include "core/Status.h"

#include <string>
#include <utility>

/// -1 for a code that has no key. Of 'lpcm' pass the kind (its sub-code).
int32_t AVStreamKindFromCodec(OSType codec);
/// 0 for a key that has no code.
OSType CodecFromAVStreamKind(int32_t key);
/// What the platform's decoders call it; empty without one.
std::string GetDecoderName(OSType codec);

/// The program_mux_rate of those discs, in 50 bytes a second.
constexpr uint32_t kDVDMuxRate = 25'200, kHDDVDMuxRate = 75'600;

/// What a sub-stream of a program stream's private stream 1 is; 0 for none of ours. Whether those from 0xC0
/// on are AC-3 or E-AC-3 only their frames tell. High rate: see CMPSDemuxer::IsHighRate.
OSType GetSubstreamCodec(uint8_t substreamID, bool isHighRate);

/// Width and height of the picture that subtitles without a size of their own lie on: on discs and in
/// broadcasts the whole television picture, also where the video is coded smaller.
std::pair<int, int> GetSubtitleCanvasSize(int videoWidth, int videoHeight);

constexpr bool IsVideoCodec(OSType codec) {
    return codec == FourCC("mpv ") || codec == FourCC("mp4v") || codec == FourCC("h264") ||
           codec == FourCC("WVC1");
}
constexpr bool IsSubtitleCodec(OSType codec) {
    return codec == FourCC("SPU ") || codec == FourCC("dvbs") || codec == FourCC("bdpg") ||
           codec == FourCC("bdtx") || codec == FourCC("arib");
}
constexpr bool IsLPCMKind(OSType code) {
    return code == FourCC("pcms") || code == FourCC("pcmv") || code == FourCC("pcmd") ||
           code == FourCC("pcmh") || code == FourCC("pcma");
}
