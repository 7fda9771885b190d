// The headers that discs and transport streams put before linear PCM, in its four kinds.
#pragma once

#include "media/bitstream/MPEGAudioHeaders.h"

// The reader stands at the start of a PES payload.
MPEGAudioHeaderInfo ParseLPCMHeaderPCMS(const CBitStream& in);  // SMPTE 302M
MPEGAudioHeaderInfo ParseLPCMHeaderPCMV(const CBitStream& in);  // Blu-ray
MPEGAudioHeaderInfo ParseLPCMHeaderPCMD(const CBitStream& in);  // DVD
MPEGAudioHeaderInfo ParseLPCMHeaderPCMH(const CBitStream& in);  // HD DVD

/// The same headers as the LPCM decoders want them.
struct LPCMFrameInfo {
    OSType kind = 0;
    int32_t bitsPerSample = 0;
    int32_t channels = 0;  // as stored
    int32_t sampleRate = 0;
    int32_t bitRate = 0;  // bits per second
    int32_t frameLength = 0;
    int32_t samplesPerFrame = 0;
};
// 0, kErrBadParameter for too few bytes, kErrNoUsableStream for an invalid header.
OSStatus ParseSMPTE302MHeader(std::span<const uint8_t> bytes, LPCMFrameInfo& info);
OSStatus ParseBluRayLPCMHeader(std::span<const uint8_t> bytes, LPCMFrameInfo& info);
OSStatus ParseDVDLPCMHeader(std::span<const uint8_t> bytes, LPCMFrameInfo& info);
OSStatus ParseHDDVDLPCMHeader(std::span<const uint8_t> bytes, LPCMFrameInfo& info);
