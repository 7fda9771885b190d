// Framing of AAC: ADTS, and LATM in LOAS (ISO/IEC 14496-3).
#pragma once

#include "core/BitStream.h"
#include "core/Status.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

/// By sampling frequency index.
inline constexpr std::array<int32_t, 13> kAACSampleRates = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                                            22050, 16000, 12000, 11025, 8000,  7350};

struct AACFrameInfo {
    OSType format = 0;  // 'aac ' (ADTS) or 'loas'
    int32_t channels = 0;
    int32_t sampleRate = 0;
    int32_t bitRate = 0;  // always 128,000: neither header tells it
    int32_t frameLength = 0;
    int32_t samplesPerFrame = 0;
    int32_t audioObjectType = 0;
    int32_t rawDataBlocks = 0;
    int32_t headerLength = 0;  // LOAS: the byte in which the payload of the first stream begins
    int32_t channelConfiguration = 0;
};

/// 1.6.2.1, as far as it describes the stream
struct AudioSpecificConfig {
    int32_t audioObjectType = 0;
    int32_t samplingFrequencyIndex = 0;
    int32_t samplingFrequency = 0;
    int32_t channelConfiguration = 0;
    int32_t channels = 0;
    int32_t sbrPresentFlag = -1;  // -1 not signalled
    int32_t psPresentFlag = -1;
    int32_t extensionAudioObjectType = 0;
    int32_t extensionSamplingFrequency = 0;
    int32_t extensionChannelConfiguration = 0;
};

/// The configuration of a LATM stream, kept from frame to frame by whoever reads the stream.
struct LATMState {
    enum Errors : uint32_t { kConfigError = 1, kPayloadLengthError = 2, kPayloadError = 4 };
    struct Stream {  // one layer of one program
        uint8_t program = 0;
        uint8_t layer = 0;
        AudioSpecificConfig config;
        uint8_t frameLengthType = 0;
        uint16_t frameLength = 0;
        // In the last element
        uint64_t payloadStart = 0;   // bits from the start of the reader
        uint64_t payloadLength = 0;  // bits
    };

    bool configValid = false;
    uint32_t errors = 0;
    bool allStreamsSameTimeFraming = false;
    uint8_t numSubFrames = 0;  // less 1
    uint64_t otherDataLenBits = 0;
    std::vector<Stream> streams;
};

/// Without a sampling frequency when the bytes aren't any.
AudioSpecificConfig ParseAudioSpecificConfig(std::span<const uint8_t> bytes);
/// 0; kErrBadParameter for fewer than 7 bytes; kErrNoUsableStream when the header is not acceptable.
OSStatus ParseADTSFrameInfo(std::span<const uint8_t> bytes, AACFrameInfo& info);
/// 0, or kErrBadParameter for every failure.
OSStatus ParseLOASFrameInfo(std::span<const uint8_t> bytes, AACFrameInfo& info, LATMState& state);
/// An AudioMuxElement behind the 3 bytes of the LOAS header; the outcome is in the state.
void ParseLATMAudioMuxElement(LATMState& state, bool muxConfigPresent, CBitStream& in);
