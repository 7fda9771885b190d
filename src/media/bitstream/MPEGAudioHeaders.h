// Frame headers of MPEG audio (Layers I to III), AC-3 and E-AC-3.
#pragma once

#include "core/BitStream.h"
#include "core/Status.h"

#include <cstdint>
#include <span>

/// A bit rate above 0 means that a header was found; otherwise all is zero.
struct MPEGAudioHeaderInfo {
    OSType codec = 0;          // 'm1a ', 'm2a ', 'ac-3', 'ec-3', 'lpcm'
    OSType lpcmKind = 0;       // 'pcms', 'pcmv', 'pcmd', 'pcmh'
    int32_t headerOffset = 0;  // bytes skipped by a search
    int32_t bitRate = 0;       // kbit/s
    int32_t channels = 0;
    int32_t codedChannels = 0;  // as stored: LPCM pads odd layouts with a silent channel
    int32_t bitsPerSample = 0;  // LPCM
    int32_t sampleRate = 0;
    int32_t samplesPerFrame = 0;
    int32_t duration = 0;     // ticks of 90 kHz
    int32_t frameLength = 0;  // bytes, header included
    int32_t layer = 0;        // of MPEG audio
    int32_t lpcmHeaderLength = 0;

    explicit operator bool() const { return bitRate > 0; }
};
using AC3HeaderInfo = MPEGAudioHeaderInfo;

// At the reader's place, which stays where it is; with search from the first valid header behind it.
MPEGAudioHeaderInfo ParseMPEGAudioHeader(const CBitStream& in, bool search);
/// The frame length counts the dependent frames that follow (further channels), as far as they are in sight.
AC3HeaderInfo ParseAC3Header(const CBitStream& in, bool search);

/// The first AC-3 or E-AC-3 frame in the bytes; an offset of -1 without one.
struct AC3Frame {
    int32_t offset = -1;
    AC3HeaderInfo header;
};
AC3Frame ProbeAC3Frame(std::span<const uint8_t> bytes);
