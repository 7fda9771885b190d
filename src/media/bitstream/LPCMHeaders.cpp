#include "media/bitstream/LPCMHeaders.h"

#include "core/ByteReader.h"
#include "core/MediaTime.h"

namespace {

// Blu-ray, by channel assignment: what is stored, and what is heard of it.
constexpr int32_t kStoredChannels[] = {0, 2, 2, 2, 4, 4, 4, 4, 6, 6, 8, 8};
constexpr int32_t kHeardChannels[] = {0, 1, 2, 2, 3, 3, 4, 4, 5, 6, 7, 8};

constexpr uint32_t kSixChannelHeader = 0x0B403140;  // some recordings say "stereo" with it

int32_t BluRaySampleRate(uint32_t code) {
    return code == 1 ? 48000 : code == 4 ? 96000 : code == 5 ? 192000 : 0;
}

int32_t HDDVDSampleRate(uint32_t code) {
    constexpr int32_t kRates[] = {48000, 96000, 192000, 44100, 0, 0, 88200, 176400};
    return kRates[code & 7];
}

/// Samples take storedBits each, in audioBytes behind a header.
LPCMFrameInfo MakeInfo(OSType kind, int32_t bits, int32_t storedBits, int32_t channels, int32_t sampleRate,
                       int32_t audioBytes, int32_t headerBytes) {
    LPCMFrameInfo info;
    info.kind = kind;
    info.bitsPerSample = bits;
    info.channels = channels;
    info.sampleRate = sampleRate;
    info.bitRate = sampleRate * channels * storedBits;
    info.frameLength = audioBytes + headerBytes;
    info.samplesPerFrame = int32_t(int64_t(audioBytes) * 8 / (channels * storedBits));
    return info;
}

using Parser = OSStatus (*)(std::span<const uint8_t> bytes, LPCMFrameInfo& info);

MPEGAudioHeaderInfo ReadHeader(const CBitStream& in, Parser parse, int32_t headerLength) {
    const std::span<const uint8_t> bytes(in.GetData() + in.GetBytePosition(), in.BytesLeft());
    LPCMFrameInfo info;
    if (parse(bytes, info) != noErr) return {};
    MPEGAudioHeaderInfo header;
    header.codec = FourCC("lpcm");
    header.lpcmKind = info.kind;
    header.bitRate = info.bitRate / 1000;
    header.channels = header.codedChannels = info.channels;
    if (info.kind == FourCC("pcmv") && ByteReader(bytes).BE32() != kSixChannelHeader) {
        header.channels = kHeardChannels[bytes[2] >> 4];
    }
    header.bitsPerSample = info.bitsPerSample;
    header.sampleRate = info.sampleRate;
    header.samplesPerFrame = info.samplesPerFrame;
    header.duration = int32_t(int64_t(info.samplesPerFrame) * kTicksPerSecond / info.sampleRate);
    header.frameLength = info.frameLength;
    header.lpcmHeaderLength = headerLength;
    return header;
}

}  // namespace

OSStatus ParseSMPTE302MHeader(std::span<const uint8_t> bytes, LPCMFrameInfo& info) {
    info = {};
    if (bytes.size() < 14) return kErrBadParameter;
    const int32_t channels = (bytes[2] >> 6) * 2 + 2;
    const int32_t quantization = bytes[3] >> 4 & 3;
    if (quantization == 3 || bytes[3] & 0x0F) return kErrNoUsableStream;
    const int32_t bits = 16 + quantization * 4;
    info = MakeInfo(FourCC("pcms"), bits, bits + 4, channels, 48000, ByteReader(bytes).BE16(), 4);
    return noErr;
}

OSStatus ParseBluRayLPCMHeader(std::span<const uint8_t> bytes, LPCMFrameInfo& info) {
    info = {};
    if (bytes.size() < 8) return kErrBadParameter;
    const uint32_t assignment = bytes[2] >> 4;
    const int32_t sampleRate = BluRaySampleRate(bytes[2] & 15);
    const int32_t bitsCode = bytes[3] >> 6;
    if (assignment < 1 || assignment > 11 || sampleRate == 0 || bitsCode == 0) return kErrNoUsableStream;
    const int32_t channels = ByteReader(bytes).BE32() == kSixChannelHeader ? 6 : kStoredChannels[assignment];
    info = MakeInfo(FourCC("pcmv"), bitsCode * 4 + 12, bitsCode == 1 ? 16 : 24, channels, sampleRate,
                    ByteReader(bytes).BE16(), 4);
    return noErr;
}

OSStatus ParseDVDLPCMHeader(std::span<const uint8_t> bytes, LPCMFrameInfo& info) {
    info = {};
    if (bytes.size() < 7) return kErrBadParameter;
    const int32_t quantization = bytes[1] >> 6;
    if (quantization == 3 || bytes[1] & 0x20) return kErrNoUsableStream;
    const int32_t bits = 16 + quantization * 4;
    info = MakeInfo(FourCC("pcmd"), bits, bits, (bytes[1] & 7) + 1, bytes[1] & 0x10 ? 96000 : 48000,
                    int32_t(bytes.size()) - 3, 3);
    return noErr;
}

OSStatus ParseHDDVDLPCMHeader(std::span<const uint8_t> bytes, LPCMFrameInfo& info) {
    info = {};
    if (bytes.size() < 9) return kErrBadParameter;
    const int32_t quantization = (bytes[0] & 1) << 1 | bytes[1] >> 7;
    const int32_t sampleRate = HDDVDSampleRate(bytes[1] >> 4);
    if (quantization == 3 || sampleRate == 0 || bytes[1] & 8) return kErrNoUsableStream;
    const int32_t bits = 16 + quantization * 4;
    info = MakeInfo(FourCC("pcmh"), bits, bits, (bytes[1] & 7) + 1, sampleRate, int32_t(bytes.size()) - 5, 5);
    return noErr;
}

MPEGAudioHeaderInfo ParseLPCMHeaderPCMS(const CBitStream& in) {
    return ReadHeader(in, ParseSMPTE302MHeader, 4);
}

MPEGAudioHeaderInfo ParseLPCMHeaderPCMV(const CBitStream& in) {
    return ReadHeader(in, ParseBluRayLPCMHeader, 4);
}

MPEGAudioHeaderInfo ParseLPCMHeaderPCMD(const CBitStream& in) {
    return ReadHeader(in, ParseDVDLPCMHeader, 3);
}

MPEGAudioHeaderInfo ParseLPCMHeaderPCMH(const CBitStream& in) {
    return ReadHeader(in, ParseHDDVDLPCMHeader, 5);
}
