// Frame headers of DTS (ETSI TS 102 114): core frames, and DTS Express in extension substreams.
#pragma once

#include "core/Status.h"

#include <cstdint>
#include <span>

struct DTSFrameInfo {
    OSType codec = 0;      // 'dts '
    OSType variant = 0;    // 0 core, 'LBR ' DTS Express
    int32_t channels = 0;  // with the LFE channel
    int32_t sampleRate = 0;
    int32_t bitRate = 0;  // bits per second
    int32_t frameSize = 0;
    int32_t samplesPerFrame = 0;
    int32_t arrangement = 0;  // AMODE
    bool hasLFE = false;
};

/// What only a decoder-initialisation header of DTS Express says; kept from frame to frame by whoever reads
/// the stream.
struct DTSSubstreamLBRInfo {
    uint8_t headerType = 0;  // 2 once such a header was seen
    uint8_t sampleRateCode = 0;
    uint16_t speakerMask = 0;
    uint16_t version = 0;
    uint8_t options = 0;
    uint32_t bitRate = 0;
    uint32_t secondRate = 0;
};

/// 0; kErrNeedMoreBytes for too few bytes; kErrNoUsableStream without a valid header. With substreams the
/// frame size counts the extension substreams that follow the core frame directly.
OSStatus ParseDTSFrameHeader(std::span<const uint8_t> bytes, DTSFrameInfo& info, bool includeSubstreams,
                             DTSSubstreamLBRInfo& lbr);
/// The same for an extension substream that carries DTS Express.
OSStatus ParseDTSLBRHeader(std::span<const uint8_t> bytes, DTSFrameInfo& info, DTSSubstreamLBRInfo& lbr);

// Of a speaker mask, which callers cut down with 0x817 first.
int32_t CountDTSLBRChannels(uint32_t speakerMask);
int32_t GetDTSLBRChannelArrangement(uint32_t speakerMask);
