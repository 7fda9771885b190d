// Framing of AAC: ADTS, and LATM in LOAS (ISO/IEC 14496-3).
#pragma once

#include "core/BitStream.h"
#include "core/Errors.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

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

/// AudioSpecificConfig, clause 1.6.2.1
struct AudioSpecificConfig {
    int32_t audioObjectType = 0;
    int32_t samplingFrequencyIndex = 0;
    int32_t samplingFrequency = 0;
    int32_t channelConfiguration = 0;
    int32_t channels = 0;
    int32_t sbrPresentFlag = -1;  // -1 not signalled
    int32_t psPresentFlag = -1;
    int32_t extensionAudioObjectType = 0;
    int32_t extensionSamplingFrequencyIndex = 0;
    int32_t extensionSamplingFrequency = 0;
    int32_t extensionChannelConfiguration = 0;
    bool frameLengthFlag = false;  // 960 samples instead of 1,024
    int32_t epConfig = 0;
    // What the frame lengths of the speech codecs depend on.
    bool celpRateControl = false;
    bool hvxcVarMode = false;
    int32_t hvxcRateMode = 0;
};

/// The configuration of a LATM stream, kept from frame to frame by whoever reads the stream.
struct LATMState {
    static constexpr int kMaxStreams = 128;
    enum Errors : uint32_t { kConfigError = 1, kPayloadLengthError = 2, kPayloadError = 4 };
    struct Stream {
        uint8_t program = 0;
        uint8_t layer = 0;
        AudioSpecificConfig config;
        uint8_t frameLengthType = 0;
        uint8_t latmBufferFullness = 0;
        uint8_t coreFrameOffset = 0;
        uint16_t frameLength = 0;
        uint8_t tableIndex = 0;  // CELP or HVXC
        // Of the last element
        uint64_t payloadStart = 0;   // bits from the start of the reader
        uint32_t payloadLength = 0;  // bits
    };

    bool configValid = false;
    uint32_t errors = 0;
    bool audioMuxVersion = false;
    bool allStreamsSameTimeFraming = false;
    uint8_t numSubFrames = 0;  // less 1
    bool otherDataPresent = false;
    uint32_t otherDataLenBits = 0;
    std::vector<Stream> streams;
};

/// 0; -50 for fewer than 7 bytes; -208 when the header is not acceptable.
OSStatus ParseADTSFrameInfo(std::span<const uint8_t> bytes, AACFrameInfo& info);
/// 0, or -50 for every failure.
OSStatus ParseLOASFrameInfo(std::span<const uint8_t> bytes, AACFrameInfo& info, LATMState& state);
/// An AudioMuxElement behind the 3 bytes of the LOAS header; the outcome is in the state.
void ParseLATMAudioMuxElement(LATMState& state, bool muxConfigPresent, CBitStream& in);
/// The bytes of an AudioSpecificConfig by itself, as files keep it; false when it is cut off or invalid.
bool ParseAudioSpecificConfig(std::span<const uint8_t> bytes, AudioSpecificConfig& config);

/// An elementary stream descriptor for the frame's format, as an 'esds' atom or without the atom's header.
std::vector<uint8_t> WriteAACEsds(const AACFrameInfo& info, bool withAtomHeader);
/// A header for a raw frame of AAC LC; halveRate for streams whose rate is that of their extension.
std::array<uint8_t, 7> WriteADTSHeader(int32_t sampleRate, int32_t channels, int32_t payloadLength,
                                       bool halveRate);
