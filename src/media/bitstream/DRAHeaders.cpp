/*
 * Reads the bit fields of a DRA frame header in their fixed order, checks them together and
 * derives the sizes and rates.
 */
#include "media/bitstream/DRAHeaders.h"

#include "core/BitStream.h"

OSStatus ParseDRAFrameHeader(std::span<const uint8_t> bytes, DRAFrameInfo& info) {
    constexpr int32_t kSampleRates[] = {8000,  11025, 12000, 16000, 22050,  24000, 32000,
                                        44100, 48000, 88200, 96000, 176400, 192000};
    constexpr int32_t kSamplesPerFrame = 1024;
    // Cleared first, so a failed call leaves zeros and not the values of an earlier frame.
    info = {};
    if (bytes.size() < 6) return kErrBadParameter;
    CBitStream in(bytes);
    const bool synced = in.GetWord16() == 0x7FFF;
    const bool isExtended = in.GetBit();
    const int32_t words = int32_t(in.GetBits(10));
    const uint32_t blocksCode = in.GetBits(2);
    const uint32_t rateIndex = in.GetBits(4);
    const int32_t channels = int32_t(in.GetBits(3)) + 1;
    const int32_t lfe = int32_t(in.GetBit());
    // Only blocksCode 3 is accepted, which lets the samples per frame be a constant. The check of
    // rateIndex keeps four bits from reaching past the 13 rates.
    if (!synced || isExtended || words < 2 || blocksCode != 3 || rateIndex >= std::size(kSampleRates)) {
        return kErrNoUsableStream;
    }
    info.channels = channels + lfe;
    info.sampleRate = kSampleRates[rateIndex];
    info.frameLength = words * 4;
    // 128 words at 48000 Hz are 512 bytes: 48000 * 512 / 1024 * 8 = 192000 bits per second.
    info.bitRate = int32_t(int64_t(info.sampleRate) * info.frameLength / kSamplesPerFrame * 8);
    info.samplesPerFrame = kSamplesPerFrame;
    return noErr;
}
