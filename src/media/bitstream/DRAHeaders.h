// Frame headers of DRA audio (GB/T 22726).
#pragma once

#include "core/Status.h"

#include <cstdint>
#include <span>

struct DRAFrameInfo {
    int32_t channels = 0;
    int32_t sampleRate = 0;
    int32_t bitRate = 0;
    int32_t frameLength = 0;
    int32_t samplesPerFrame = 0;
};

/// 0; kErrBadParameter for fewer than 6 bytes; kErrNoUsableStream for an invalid header.
OSStatus ParseDRAFrameHeader(std::span<const uint8_t> bytes, DRAFrameInfo& info);
