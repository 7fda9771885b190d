/*
 * Decodes the 32-bit frame header into rates, channels and frame size, in two forms that share the
 * rate tables. Parse serves the first two entry points and fills its record only after the header
 * has passed. MPAudioVectorParseHeader stores the raw codes first and judges them afterwards. Both
 * reject the reserved indices before they look up or divide by a rate, since the tables hold zeros
 * there.
 */
#include "Lib/AV/mpegaudio/MPAudioHeader.h"

#include "core/ByteReader.h"

namespace av {

namespace {

// kbit/s by [low sampling frequency][layer - 1][index]
constexpr uint16_t kBitRates[2][3][16] = {
    {{0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448, 0},
     {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384, 0},
     {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 0}},
    {{0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256, 0},
     {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160, 0},
     {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160, 0}}};
constexpr uint32_t kSampleRates[4] = {44100, 48000, 32000, 0};

constexpr uint32_t SamplesPerFrame(bool low, unsigned layer) {
    // The lower sampling frequencies shorten Layer III frames alone.
    return layer == 1 ? 384 : layer == 3 && low ? 576 : 1152;
}

OSStatus Parse(const uint8_t* bytes, size_t length, bool layer3Too, MPAudioHeaderInfo& info) {
    ByteReader in({bytes, length});
    const uint32_t word = in.BE32();
    if (!in.IsGood()) return kErrBadParameter;
    info = {};
    const unsigned layerField = word >> 17 & 3, rateIndex = word >> 12 & 15, sampleIndex = word >> 10 & 3;
    // Twelve sync bits are required here, so MPEG-2.5 headers, whose twelfth bit is 0, are
    // refused. Layer codes count backwards, 3 being Layer I, so 2 and above leaves out Layer III.
    const bool synced = word >> 20 == 0xFFF && (layer3Too || layerField >= 2);
    if (!synced || layerField == 0 || rateIndex == 0 || rateIndex == 15 || sampleIndex == 3)
        return kErrNoUsableStream;

    info.lowSamplingFrequency = !(word >> 19 & 1);
    info.layer = uint8_t(4 - layerField);
    info.channels = (word >> 6 & 3) == 3 ? 1 : 2;
    info.bitRate = 1000u * kBitRates[info.lowSamplingFrequency][info.layer - 1][rateIndex];
    info.sampleRate = kSampleRates[sampleIndex] >> info.lowSamplingFrequency;
    info.samplesPerFrame = SamplesPerFrame(info.lowSamplingFrequency, info.layer);
    const uint32_t slotBits = info.layer == 1 ? 32 : 8, padding = word >> 9 & 1;
    info.frameBytes =
        (info.samplesPerFrame / slotBits * info.bitRate / info.sampleRate + padding) * slotBits / 8;
    info.frameBytesExact = info.samplesPerFrame * 0.125 * info.bitRate / info.sampleRate;
    return noErr;
}

}  // namespace

OSStatus MPAudioParseHeader(const uint8_t* bytes, size_t length, MPAudioHeaderInfo& info) {
    return Parse(bytes, length, true, info);
}

OSStatus MPAudioParseLayer12Header(const uint8_t* bytes, size_t length, MPAudioHeaderInfo& info) {
    return Parse(bytes, length, false, info);
}

bool MPAudioVectorParseHeader(MPAudioVectorHeader& h, uint32_t word) {
    h.version = word >> 19 & 3;
    h.layerCode = word >> 17 & 3;
    h.crcPresent = !(word >> 16 & 1);
    h.bitrateIndex = word >> 12 & 15;
    h.sampleRateIndex = word >> 10 & 3;
    h.padding = word >> 9 & 1;
    h.isPrivate = word >> 8 & 1;
    h.mode = word >> 6 & 3;
    h.copyright = word >> 3 & 1;
    h.original = word >> 2 & 1;
    h.emphasis = word & 3;
    // Eleven sync bits suffice here, because the twelfth belongs to the version and is 0 for
    // MPEG-2.5.
    if (word >> 21 != 0x7FF || h.version == h.kReservedVersion || h.layerCode == h.kReservedLayer ||
        h.bitrateIndex == 0 || h.bitrateIndex == 15 || h.sampleRateIndex == 3) {
        return false;
    }
    const bool low = h.version != h.kMPEG1;
    const int layer = 4 - h.layerCode;
    h.bitRate = 1000 * kBitRates[low][layer - 1][h.bitrateIndex];
    // MPEG-2 halves the rate and MPEG-2.5 quarters it: 44100 becomes 22050 or 11025. Both use the
    // low bit rate table.
    h.sampleRate = int32_t(kSampleRates[h.sampleRateIndex]) >> (h.version == h.kMPEG1   ? 0
                                                                : h.version == h.kMPEG2 ? 1
                                                                                        : 2);
    // The same two bits mean different things by layer; the fields of the other meaning keep what
    // they held before.
    if (layer == 3) {
        h.intensityStereo = word >> 4 & 1;
        h.middleSideStereo = word >> 5 & 1;
    } else {
        h.modeExtension = word >> 4 & 3;
    }
    h.samplesPerFrame = int32_t(SamplesPerFrame(low, unsigned(layer)));
    h.frameLength = layer == 1 ? 4 * (12 * h.bitRate / h.sampleRate + h.padding)
                               : h.samplesPerFrame / 8 * h.bitRate / h.sampleRate + h.padding;
    h.channels = h.mode == h.kSingleChannel ? 1 : 2;
    // Of these rates the standard allows each only with one or only with two channels.
    const bool onlyMono = h.bitRate < 96000 && h.bitRate != 64000, onlyStereo = h.bitRate > 192000;
    // Applies to MPEG-1 Layer II alone: 32, 48, 56 and 80 kbit/s fail with two channels, 224 and
    // above fail with one, and 64 and 96 to 192 pass with either.
    return layer != 2 || low || !(h.channels == 1 ? onlyStereo : onlyMono);
}

}  // namespace av
