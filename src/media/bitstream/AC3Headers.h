// One sync frame of AC-3 or E-AC-3 (ETSI TS 102 366), without the dependent frames that may follow it.
#pragma once

#include "core/Status.h"

#include <cstdint>
#include <span>

/// In kbit/s, by frmsizecod / 2.
inline constexpr int32_t kAC3BitRates[] = {32,  40,  48,  56,  64,  80,  96,  112, 128, 160,
                                           192, 224, 256, 320, 384, 448, 512, 576, 640};

struct AC3FrameInfo {
    OSType codec = 0;      // 'ac-3' or 'ec-3'
    int32_t channels = 0;  // with the LFE channel
    int32_t sampleRate = 0;
    int32_t bitRate = 0;  // bits per second
    int32_t frameSize = 0;
    int32_t samplesPerFrame = 0;
    uint32_t layout = 0;     // front channels << 24 | rear channels << 16 | LFE << 8
    int32_t streamType = 0;  // E-AC-3: 0 independent, 1 dependent, 2 converted from AC-3
    int32_t substreamID = 0;
    int32_t acmod = 0;
    bool hasLFE = false;
    int32_t cmixlev = 1, surmixlev = 1;  // as coded; E-AC-3 frames get the middle ones
};

/// noErr; kErrBadParameter for fewer than 8 bytes; kErrNoUsableStream without a valid header.
OSStatus ParseAC3SyncFrame(std::span<const uint8_t> bytes, AC3FrameInfo& info);
