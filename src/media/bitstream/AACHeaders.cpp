#include "media/bitstream/AACHeaders.h"

#include <algorithm>

namespace {

// By channel configuration; 0 is two single channels, and some stand for nothing.
constexpr int32_t kChannels[] = {2, 1, 2, 3, 4, 5, 6, 8, 2, 2, 2, 7, 8, 24, 8};
constexpr int32_t kBitRate = 128000;
constexpr int32_t kSamplesPerFrame = 1024;

enum ObjectType { kAACLC = 2, kSBR = 5, kAACScalable = 6, kBSAC = 22, kPS = 29 };

int32_t ChannelCount(int32_t configuration) {
    return configuration < int32_t(std::size(kChannels)) ? kChannels[configuration] : 2;
}

uint64_t BitPosition(const CBitStream& in) {
    return uint64_t(in.GetBytePosition()) * 8 + in.GetBitOffset();
}

uint32_t LatmGetValue(CBitStream& in) {
    const unsigned bytes = in.GetBits(2) + 1;
    return in.GetBits(bytes * 8);
}

int32_t ReadObjectType(CBitStream& in) {
    const int32_t type = int32_t(in.GetBits(5));
    return type == 31 ? 32 + int32_t(in.GetBits(6)) : type;
}

/// 0 for a reserved index.
int32_t ReadSamplingFrequency(CBitStream& in, int32_t& index) {
    index = int32_t(in.GetBits(4));
    if (index == 15) return int32_t(in.GetBits(24));
    return index < int32_t(std::size(kAACSampleRates)) ? kAACSampleRates[index] : 0;
}

// 4.4.1.1. Only its length matters; its alignment counts from the start of the AudioSpecificConfig.
void SkipProgramConfigElement(CBitStream& in, uint64_t configStart) {
    in.SkipBits(4 + 2 + 4);
    const uint32_t front = in.GetBits(4), side = in.GetBits(4), back = in.GetBits(4), lfe = in.GetBits(2),
                   associated = in.GetBits(3), coupling = in.GetBits(4);
    if (in.GetBit()) in.SkipBits(4);  // mono_mixdown_element_number
    if (in.GetBit()) in.SkipBits(4);  // stereo_mixdown_element_number
    if (in.GetBit()) in.SkipBits(3);  // matrix_mixdown_idx, pseudo_surround_enable
    in.SkipBits((front + side + back + coupling) * 5 + (lfe + associated) * 4);
    in.SkipBits((configStart - BitPosition(in)) % 8);
    in.SkipBits(size_t(in.GetByte()) * 8);  // comment_field_data
}

// 4.4.1
void SkipGASpecificConfig(CBitStream& in, const AudioSpecificConfig& config, uint64_t configStart) {
    const int32_t type = config.audioObjectType;
    in.SkipBits(1);                    // frameLengthFlag
    if (in.GetBit()) in.SkipBits(14);  // coreCoderDelay
    const bool extensionFlag = in.GetBit();
    if (config.channelConfiguration == 0) SkipProgramConfigElement(in, configStart);
    if (type == kAACScalable || type == 20) in.SkipBits(3);  // layerNr
    if (!extensionFlag) return;
    if (type == kBSAC) in.SkipBits(5 + 11);
    if (type == 17 || type == 19 || type == 20 || type == 23) in.SkipBits(3);
    in.SkipBits(1);  // extensionFlag3
}

/// What stands behind the configuration proper when its length is known.
void ReadSyncExtension(CBitStream& in, AudioSpecificConfig& config, uint64_t end) {
    if (config.extensionAudioObjectType == kSBR || BitPosition(in) + 16 > end || in.PeekBits(11) != 0x2B7)
        return;
    in.SkipBits(11);
    int32_t index = 0;
    config.extensionAudioObjectType = ReadObjectType(in);
    if (config.extensionAudioObjectType != kSBR && config.extensionAudioObjectType != kBSAC) return;
    config.sbrPresentFlag = int32_t(in.GetBit());
    if (config.sbrPresentFlag) config.extensionSamplingFrequency = ReadSamplingFrequency(in, index);
    if (config.extensionAudioObjectType == kBSAC) {
        config.extensionChannelConfiguration = int32_t(in.GetBits(4));
    } else if (config.sbrPresentFlag && BitPosition(in) + 12 <= end && in.PeekBits(11) == 0x548) {
        in.SkipBits(11);
        config.psPresentFlag = int32_t(in.GetBit());
    }
}

/// 1.6.2.1; length in bits, 0 when nobody gave it. False for what isn't AAC: nothing here plays it.
bool ReadAudioSpecificConfig(CBitStream& in, AudioSpecificConfig& config, uint64_t length) {
    const uint64_t start = BitPosition(in);
    config = {};
    config.audioObjectType = ReadObjectType(in);
    config.samplingFrequency = ReadSamplingFrequency(in, config.samplingFrequencyIndex);
    config.channelConfiguration = int32_t(in.GetBits(4));
    config.channels = ChannelCount(config.channelConfiguration);
    if (config.audioObjectType == kSBR || config.audioObjectType == kPS) {
        int32_t index = 0;
        config.extensionAudioObjectType = kSBR;
        config.sbrPresentFlag = 1;
        if (config.audioObjectType == kPS) config.psPresentFlag = 1;
        config.extensionSamplingFrequency = ReadSamplingFrequency(in, index);
        config.audioObjectType = ReadObjectType(in);
        if (config.audioObjectType == kBSAC) config.extensionChannelConfiguration = int32_t(in.GetBits(4));
    }
    const int32_t type = config.audioObjectType;
    const bool isGeneralAudio =
        (type >= 1 && type <= 4) || type == 6 || type == 7 || type == 17 || (type >= 19 && type <= 23);
    if (!isGeneralAudio || config.samplingFrequency == 0) return false;
    SkipGASpecificConfig(in, config, start);
    if (type == 17 || type >= 19) {
        if (in.GetBits(2) == 3) in.SkipBits(1);  // epConfig, directMapping
    }
    if (length > 0) ReadSyncExtension(in, config, start + length);
    return true;
}

/// 1.7.3.2.3, one layer
bool ReadLayerConfig(CBitStream& in, LATMState& state, LATMState::Stream& stream, bool audioMuxVersion) {
    const bool useSameConfig = !state.streams.empty() && in.GetBit();
    if (useSameConfig) {
        stream.config = state.streams.back().config;
    } else {
        const uint64_t length = audioMuxVersion ? LatmGetValue(in) : 0;
        const uint64_t start = BitPosition(in);
        if (!ReadAudioSpecificConfig(in, stream.config, length)) return false;
        const uint64_t used = BitPosition(in) - start;
        if (length > used) in.SkipBits(length - used);
    }
    stream.frameLengthType = uint8_t(in.GetBits(3));
    if (stream.frameLengthType == 0) {
        in.SkipBits(8);  // latmBufferFullness
    } else if (stream.frameLengthType == 1) {
        stream.frameLength = uint16_t(in.GetBits(9));
    } else {
        return false;  // speech codecs
    }
    return true;
}

/// 1.7.3.2.3
bool ReadStreamMuxConfig(CBitStream& in, LATMState& state) {
    constexpr size_t kLeastBytes = 4;
    state.streams.clear();
    const bool audioMuxVersion = in.GetBit();
    if (audioMuxVersion) {
        in.SkipBits(1);    // audioMuxVersionA
        LatmGetValue(in);  // taraBufferFullness
    }
    state.allStreamsSameTimeFraming = in.GetBit();
    state.numSubFrames = uint8_t(in.GetBits(6));
    const uint32_t numProgram = in.GetBits(4);
    for (uint32_t program = 0; program <= numProgram; ++program) {
        if (in.BytesLeft() < kLeastBytes) return false;
        const uint32_t numLayer = in.GetBits(3);
        for (uint32_t layer = 0; layer <= numLayer; ++layer) {
            if (in.BytesLeft() < kLeastBytes) return false;
            LATMState::Stream stream;
            stream.program = uint8_t(program);
            stream.layer = uint8_t(layer);
            if (!ReadLayerConfig(in, state, stream, audioMuxVersion)) return false;
            state.streams.push_back(stream);
        }
    }
    state.otherDataLenBits = 0;
    if (in.GetBit()) {
        if (audioMuxVersion) {
            state.otherDataLenBits = LatmGetValue(in);
        } else {
            bool escape = true;
            for (int i = 0; i < 4 && escape; ++i) {
                escape = in.GetBit();
                state.otherDataLenBits = state.otherDataLenBits << 8 | in.GetByte();
            }
        }
    }
    if (in.GetBit()) in.SkipBits(8);  // crcCheckSum
    return in.BitsLeft() > 0;
}

uint64_t ReadPayloadLength(CBitStream& in, const LATMState::Stream& stream) {
    if (stream.frameLengthType == 1) return (uint64_t(stream.frameLength) + 20) * 8;
    uint64_t length = 0;
    uint32_t MuxSlotLengthBytes = 0;
    do {
        MuxSlotLengthBytes = in.GetByte();
        length += MuxSlotLengthBytes;
    } while (MuxSlotLengthBytes == 255);
    return length * 8;
}

/// 1.7.3.2.4: the length of every payload of the subframe, in their order.
bool ReadPayloadLengths(CBitStream& in, const LATMState& state,
                        std::vector<std::pair<size_t, uint64_t>>& payloads) {
    if (state.allStreamsSameTimeFraming) {
        for (size_t i = 0; i < state.streams.size(); ++i)
            payloads.emplace_back(i, ReadPayloadLength(in, state.streams[i]));
        return true;
    }
    const uint32_t numChunk = in.GetBits(4);
    for (uint32_t chunk = 0; chunk <= numChunk; ++chunk) {
        const size_t index = in.GetBits(4);
        if (in.BytesLeft() < 4 || index >= state.streams.size()) return false;
        payloads.emplace_back(index, ReadPayloadLength(in, state.streams[index]));
        if (state.streams[index].frameLengthType == 0) in.SkipBits(1);  // AuEndFlag
    }
    return true;
}

void NotePayload(const CBitStream& in, LATMState::Stream& stream, uint64_t length) {
    stream.payloadStart = BitPosition(in);
    stream.payloadLength = length;
    // A single channel that parametric stereo spreads to the two that are announced.
    AudioSpecificConfig& config = stream.config;
    if (length >= 3 && in.PeekBits(3) == 0 && config.audioObjectType == kAACLC &&
        config.channelConfiguration == 2 && (config.sbrPresentFlag != 0 || config.psPresentFlag != 0)) {
        config.channels = 1;
    }
}

}  // namespace

AudioSpecificConfig ParseAudioSpecificConfig(std::span<const uint8_t> bytes) {
    AudioSpecificConfig config;
    if (bytes.size() < 2) return config;
    CBitStream in(bytes);
    ReadAudioSpecificConfig(in, config, bytes.size() * 8);
    return config;
}

OSStatus ParseADTSFrameInfo(std::span<const uint8_t> bytes, AACFrameInfo& info) {
    info = {};
    if (bytes.size() < 7) return kErrBadParameter;
    CBitStream in(bytes);
    if ((in.GetWord16() & 0xFFF6) != 0xFFF0) return kErrNoUsableStream;
    const bool hasCRC = !(bytes[1] & 1);
    const int32_t profile = int32_t(in.GetBits(2));
    const uint32_t rateIndex = in.GetBits(4);
    in.SkipBits(1);  // private_bit
    const int32_t configuration = int32_t(in.GetBits(3));
    in.SkipBits(4);  // original/copy to copyright_identification_start
    const int32_t frameLength = int32_t(in.GetBits(13));
    in.SkipBits(11);  // adts_buffer_fullness
    const uint32_t number_of_raw_data_blocks_in_frame = in.GetBits(2);
    if (rateIndex >= std::size(kAACSampleRates) || frameLength < (hasCRC ? 13 : 11) ||
        number_of_raw_data_blocks_in_frame != 0) {
        return kErrNoUsableStream;
    }
    info.format = FourCC("aac ");
    info.channels = ChannelCount(configuration);
    info.sampleRate = kAACSampleRates[rateIndex];
    info.bitRate = kBitRate;
    info.frameLength = frameLength;
    info.samplesPerFrame = kSamplesPerFrame;
    info.audioObjectType = profile + 1;
    info.rawDataBlocks = 1;
    info.headerLength = hasCRC ? 9 : 7;
    info.channelConfiguration = configuration;
    return noErr;
}

OSStatus ParseLOASFrameInfo(std::span<const uint8_t> bytes, AACFrameInfo& info, LATMState& state) {
    info = {};
    if (bytes.size() < 4) return kErrBadParameter;
    CBitStream in(bytes);
    if (in.GetBits(11) != 0x2B7) return kErrBadParameter;
    const size_t frameLength = in.GetBits(13) + 3;
    const bool useSameStreamMux = in.PeekBits(1);
    if (std::min(frameLength, bytes.size()) < (useSameStreamMux ? 8u : 16u)) return kErrBadParameter;
    if (useSameStreamMux && !state.configValid) return kErrBadParameter;

    ParseLATMAudioMuxElement(state, true, in);
    if (!state.configValid || state.streams.empty()) return kErrBadParameter;
    const LATMState::Stream& stream = state.streams.front();
    if (stream.payloadStart == 0 || stream.payloadLength == 0) return kErrBadParameter;
    info.format = FourCC("loas");
    info.channels = stream.config.channels;
    info.sampleRate = stream.config.samplingFrequency;
    info.bitRate = kBitRate;
    info.frameLength = int32_t(frameLength);
    info.samplesPerFrame = kSamplesPerFrame;
    info.audioObjectType = stream.config.audioObjectType;
    info.rawDataBlocks = 1;
    info.headerLength = int32_t(stream.payloadStart / 8);
    info.channelConfiguration = stream.config.channelConfiguration;
    return noErr;
}

void ParseLATMAudioMuxElement(LATMState& state, bool muxConfigPresent, CBitStream& in) {
    constexpr size_t kLeastBytes = 4;
    state.errors = 0;
    for (LATMState::Stream& stream : state.streams) stream.payloadStart = stream.payloadLength = 0;
    if (in.BytesLeft() < kLeastBytes) {
        state.errors = LATMState::kConfigError;
        return;
    }
    if (muxConfigPresent && !in.GetBit()) {
        state.configValid = ReadStreamMuxConfig(in, state);
        if (!state.configValid) state.errors |= LATMState::kConfigError;
    }
    if (!state.configValid) return;

    for (int subFrame = 0; subFrame <= state.numSubFrames; ++subFrame) {
        std::vector<std::pair<size_t, uint64_t>> payloads;
        if (in.BytesLeft() < kLeastBytes || !ReadPayloadLengths(in, state, payloads)) {
            state.errors |= LATMState::kPayloadLengthError;
            return;
        }
        for (const auto& [index, length] : payloads) {
            if (state.streams[index].payloadStart == 0) NotePayload(in, state.streams[index], length);
            if (length > in.BitsLeft()) {
                state.errors |= LATMState::kPayloadError;
                return;
            }
            in.SkipBits(length);
        }
    }
    if (state.otherDataLenBits <= in.BitsLeft()) in.SkipBits(state.otherDataLenBits);
    in.ByteAlign();
}
