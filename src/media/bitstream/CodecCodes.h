// What the four-character codes of containers and drivers say about a codec.
#pragma once

#include "core/Status.h"

#include <cstdint>
#include <span>

/// The code of the audio format that WAVE headers know by this tag.
constexpr OSType WaveTag(uint16_t tag) {
    return uint32_t('m') << 24 | uint32_t('s') << 16 | tag;
}

/// With its letters from 'a' to 'z' as capitals.
OSType UpperCaseFourCC(OSType code);

// The letter case of the code doesn't matter, except for VC-1.
bool IsH264FourCC(OSType code);
bool IsMPEG4ASPFourCC(OSType code);
bool IsMSMPEG4V1FourCC(OSType code);
bool IsMSMPEG4V2FourCC(OSType code);
bool IsMSMPEG4V3FourCC(OSType code);
bool IsVC1FourCC(OSType code);

/// Whether audio of a family ('.mp3', 'ac-3', 'dts ' …) can be decoded here.
bool IsAudioDecoderAvailable(OSType family);

/// The expandable size of an MPEG-4 descriptor: up to four bytes of 7 bits; -1 when it doesn't end in the
/// bytes.
struct MPEG4DescriptorLength {
    int32_t length = -1;
    uint32_t bytesUsed = 0;
};
MPEG4DescriptorLength ReadMPEG4DescriptorLength(std::span<const uint8_t> bytes);

/// The containers and elementary streams of MPEG-1 and MPEG-2.
bool IsMPEGFileType(OSType type);
