/*
 * Decodes single DTS frames with the platform's decoder, after rewriting core headers so that they
 * no longer announce extensions. A frame whose header doesn't parse gives silence; one that is cut
 * short keeps its rate and length but gets no audio.
 */
#include "Lib/AV/codecs/audio/DTSDecoderContext.h"

#include "import/AudioConversion.h"
#include "platform/codecs/Speakers.h"

namespace av {
namespace {

uint16_t ComputeCRC16CCITT(std::span<const uint8_t> bytes) {
    unsigned crc = 0xFFFF;
    for (const uint8_t byte : bytes) {
        crc ^= unsigned(byte) << 8;
        // Bits shifted above the sixteenth never come back down, so the cast at the end is enough
        // to drop them.
        for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x8000 ? 0x1021 : 0);
    }
    return uint16_t(crc);
}

}  // namespace

void StripDTSCoreExtensions(std::span<uint8_t> frame) {
    if (frame.size() < 16) return;
    const bool hasCRC = frame[4] & 2;  // CPF
    if (frame[10] >= 16) {             // EXT_AUDIO_ID, EXT_AUDIO
        frame[10] &= 0x0F;
        if (hasCRC) {
            // The CRC is taken over the first 11 bytes, so it is redone after the change; PCMR
            // lies behind them and needs no new one.
            const uint16_t crc = ComputeCRC16CCITT(frame.first(11));
            frame[11] = uint8_t(crc >> 8);
            frame[12] = uint8_t(crc);
        }
    }
    // Odd values of PCMR mark extended surround.
    constexpr int kPlainPCMR[] = {0, 0, 2, 2, 4, 6, 6, 6};
    uint8_t &high = frame[hasCRC ? 13 : 11], &low = frame[hasCRC ? 14 : 12];
    // The three bits lie across two bytes: with the low bit of high set and low at 0x40, 5 becomes
    // 6, which leaves that bit set and makes low 0x80.
    const int pcmr = kPlainPCMR[(high & 1) << 2 | low >> 6];
    high = uint8_t((high & 0xFE) | pcmr >> 2);
    low = uint8_t((low & 0x3F) | pcmr << 6);
}

DTSDecoderContext::DTSDecoderContext()
    : decoder_(OpenDefaultAudioDecoder(
          {FourCC("DTS1"), FourCC("dtsl"), FourCC("DTS "), 0x6D732001, FourCC("dts ")})) {}

DecodedFrame DTSDecoderContext::DecodeFrame(std::span<const uint8_t> frame) {
    DTSFrameInfo info;
    if (ParseDTSFrameHeader(frame, info, false, lbr_) != noErr) return DecodedFrame::Silence(512);
    DecodedFrame decoded = {.sampleRate = info.sampleRate, .samples = info.samplesPerFrame};
    if (decoder_ && frame.size() >= size_t(info.frameSize)) {
        platform::Packet packet(frame.first(size_t(info.frameSize)));
        if (info.variant == 0) StripDTSCoreExtensions({packet.WritableData(), packet.Size()});
        decoded.audio = DecodePacket(*decoder_, packet);
    }
    return decoded;
}

}  // namespace av
