/*
 * Turns the bytes at a reader's place into a filled header record, or an empty one when no frame
 * header is there. One parser handles the usual sample rates and a second one is tried for the
 * quarter rates; both results go through the same builder. A search tries each 0xFF byte and,
 * where it can, has the following frame confirm the find.
 */
#include "media/bitstream/MPEGAudioHeaders.h"

#include "Lib/AV/mpegaudio/MPAudioHeader.h"
#include "core/ByteReader.h"
#include "core/MediaTime.h"

namespace {

constexpr size_t kHeaderBytes = 4;

MPEGAudioHeaderInfo MakeHeader(bool isMPEG1, int32_t layer, int32_t bitRate, int32_t sampleRate,
                               int32_t samples, int32_t channels, int32_t frameLength) {
    MPEGAudioHeaderInfo header;
    header.codec = isMPEG1 ? FourCC("m1a ") : FourCC("m2a ");
    header.layer = layer;
    header.bitRate = bitRate / 1000;
    header.sampleRate = sampleRate;
    header.samplesPerFrame = samples;
    header.channels = header.codedChannels = channels;
    header.frameLength = frameLength;
    // Multiplied in 64 bits before dividing: 1152 samples at 48000 Hz give 1152 * 90000 / 48000 =
    // 2160 ticks. The rate must not be 0.
    header.duration = int32_t(int64_t(samples) * kTicksPerSecond / sampleRate);
    return header;
}

MPEGAudioHeaderInfo ReadHeader(std::span<const uint8_t> bytes) {
    av::MPAudioHeaderInfo plain;
    if (av::MPAudioParseHeader(bytes.data(), bytes.size(), plain) == noErr) {
        return MakeHeader(!plain.lowSamplingFrequency, plain.layer, int32_t(plain.bitRate),
                          int32_t(plain.sampleRate), int32_t(plain.samplesPerFrame), plain.channels,
                          int32_t(plain.frameBytes));
    }
    av::MPAudioVectorHeader lowest;  // the quarter sample rates, an extension of MPEG-2
    if (!av::MPAudioVectorParseHeader(lowest, ByteReader(bytes).BE32())) return {};
    // The layer code counts backwards: 1 is Layer III, 3 is Layer I.
    return MakeHeader(false, 4 - lowest.layerCode, lowest.bitRate, lowest.sampleRate, lowest.samplesPerFrame,
                      lowest.channels, lowest.frameLength);
}

// Bit rate and channels are left out, since they may change from frame to frame within one stream.
bool AreOfOneStream(const MPEGAudioHeaderInfo& a, const MPEGAudioHeaderInfo& b) {
    return a.codec == b.codec && a.layer == b.layer && a.sampleRate == b.sampleRate;
}

}  // namespace

MPEGAudioHeaderInfo ParseMPEGAudioHeader(const CBitStream& in, bool search) {
    const std::span<const uint8_t> bytes(in.GetData() + in.GetBytePosition(), in.BytesLeft());
    if (!search) return ReadHeader(bytes);
    for (size_t offset = 0; offset + kHeaderBytes <= bytes.size(); ++offset) {
        if (bytes[offset] != 0xFF) continue;
        MPEGAudioHeaderInfo header = ReadHeader(bytes.subspan(offset));
        if (!header) continue;
        // The sync word is short: where the next frame is in sight, it must begin there.
        const size_t next = offset + size_t(header.frameLength);
        // A failed read gives codec 0 and so never matches. A frame that reaches the end of the
        // bytes is accepted unconfirmed.
        if (next + kHeaderBytes <= bytes.size() && !AreOfOneStream(header, ReadHeader(bytes.subspan(next))))
            continue;
        header.headerOffset = int32_t(offset);
        return header;
    }
    return {};
}
