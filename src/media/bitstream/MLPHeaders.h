// Access units of MLP and Dolby TrueHD.
#pragma once

#include "core/Status.h"

#include <cstdint>
#include <span>

struct MLPFrameInfo {
    int32_t channels = 0;
    int32_t sampleRate = 0;
    int32_t bitRate = 0;
    int32_t frameLength = 0;
    int32_t samplesPerFrame = 0;
    bool isTrueHD = false;
    bool hasMajorSync = false;
    int32_t channelAssignment = 0;  // MLP: the channel arrangement
    int32_t lfeChannels = 0;
};

/// What the last major sync said; kept from unit to unit by whoever reads the stream.
struct MLPSyncState {
    uint32_t syncWord = 0;
    uint32_t formatInfo = 0;
    uint32_t signatureAndFlags = 0;
    uint32_t peakDataRate = 0;  // the low 15 bits
    uint16_t substreams = 0;    // their number in the top 4 bits
};

/// CRC-16 with polynomial 0x002D, over bytes 4 to 29 of a unit with a major sync.
uint16_t CRC16Poly2D(std::span<const uint8_t> bytes, uint16_t initial = 0);

/// 0; kErrBadParameter for fewer than 8 bytes; kErrNeedMoreBytes when its header is longer than the bytes;
/// kErrNoUsableStream when invalid.
OSStatus ParseMLPFrameInfo(std::span<const uint8_t> bytes, MLPFrameInfo& info, MLPSyncState& state);
/// The same, but units with a major sync must have the right check nibble, too.
OSStatus ParseMLPAccessUnit(std::span<const uint8_t> bytes, MLPFrameInfo& info, MLPSyncState& state);
