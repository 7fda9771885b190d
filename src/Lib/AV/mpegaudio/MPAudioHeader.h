// Frame headers of MPEG audio (ISO/IEC 11172-3 and 13818-3).
#pragma once

#include "core/Status.h"

#include <cstddef>
#include <cstdint>

namespace av {

struct MPAudioHeaderInfo {
    bool lowSamplingFrequency = false;  // MPEG-2
    uint8_t layer = 0;                  // 1 to 3
    uint16_t channels = 0;
    uint32_t sampleRate = 0;
    uint32_t bitRate = 0;        // bit/s
    double frameBytesExact = 0;  // without padding
    uint32_t frameBytes = 0;     // header and padding included
    uint32_t samplesPerFrame = 0;
};

/// Parses the four bytes at the start of a frame. 0; kErrBadParameter for fewer than four bytes, with the
/// record untouched; kErrNoUsableStream for a header that can't be used, with the record zeroed.
OSStatus MPAudioParseHeader(const uint8_t* bytes, size_t length, MPAudioHeaderInfo& info);
/// The same for Layers I and II only.
OSStatus MPAudioParseLayer12Header(const uint8_t* bytes, size_t length, MPAudioHeaderInfo& info);

/// The header as the vector decoders read it; codes as they stand in the stream.
struct MPAudioVectorHeader {
    enum Version { kMPEG25 = 0, kReservedVersion = 1, kMPEG2 = 2, kMPEG1 = 3 };
    enum LayerCode { kReservedLayer = 0, kLayer3 = 1, kLayer2 = 2, kLayer1 = 3 };
    enum Mode { kStereo = 0, kJointStereo = 1, kDualChannel = 2, kSingleChannel = 3 };

    int32_t bitrateIndex = 0, sampleRateIndex = 0;
    int32_t bitRate = 0, sampleRate = 0;  // bit/s, Hz
    int32_t version = 0, layerCode = 0;
    bool crcPresent = false, padding = false, isPrivate = false;
    bool intensityStereo = false, middleSideStereo = false;  // Layer III
    bool copyright = false, original = false;
    int32_t mode = 0;
    int32_t modeExtension = 0;  // Layers I and II
    int32_t emphasis = 0;
    int32_t frameLength = 0;  // bytes, header included
    int32_t samplesPerFrame = 0;
    int32_t channels = 0;
};

/// The word is the frame's first four bytes, big-endian. False for a header that the standard doesn't allow;
/// the fields behind the fault keep their older values then. A Layer II rate that isn't meant for so many
/// channels is found last: the record is whole, and such frames can be decoded.
bool MPAudioVectorParseHeader(MPAudioVectorHeader& header, uint32_t word);

}  // namespace av
