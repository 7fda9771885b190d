/*
 * Reads DTS core frames and extension substreams with LBR audio into the same DTSFrameInfo.
 * ParseDTSFrameHeader chooses by the first four bytes: it decodes a core header itself, or finds
 * the end of the substream header and passes the bytes on to ParseDTSLBRHeader. Some LBR headers
 * leave out the format, so the caller must hand in the same DTSSubstreamLBRInfo for successive
 * frames of a stream.
 */
#include "media/bitstream/DTSHeaders.h"

#include "core/ByteReader.h"

#include <algorithm>

namespace {

constexpr uint32_t kCoreSync = 0x7FFE8001;
constexpr uint32_t kSubstreamSync = 0x64582025;
constexpr uint32_t kLBRSync = 0x0A801921;
constexpr size_t kHeaderBytes = 12;

// By the four-bit code; ReadCoreHeader refuses those with a 0.
constexpr int32_t kSampleRates[] = {0,     8000, 16000, 32000, 0,     0,     11025, 22050,
                                    44100, 0,    0,     12000, 24000, 48000, 0,     0};
constexpr int32_t kBitRates[] = {32000,   56000,   64000,   96000,   112000,  128000,  192000,  224000,
                                 256000,  320000,  384000,  448000,  512000,  576000,  640000,  768000,
                                 960000,  1024000, 1152000, 1280000, 1344000, 1408000, 1411200, 1472000,
                                 1536000, 1920000, 2048000, 3072000, 3840000};
constexpr int32_t kChannels[] = {1, 2, 2, 2, 2, 3, 3, 4, 4, 5, 6, 6, 6, 7, 8, 8};  // by AMODE

// Shares its index with kLBRSamples. Only the size of this table is checked, so both need the same
// length.
constexpr int32_t kLBRSampleRates[] = {8000,   16000,  32000, 64000, 128000, 22050, 44100, 88200,
                                       176400, 352800, 12000, 24000, 48000,  96000, 192000};
constexpr int32_t kLBRSamples[] = {1024,  2048,  4096, 8192, 16384, 2048, 4096, 8192,
                                   16384, 16384, 1024, 2048, 4096,  8192, 16384};
constexpr int32_t kSpeakers[] = {1, 2, 2, 1, 1, 2, 2, 1,
                                 1, 2, 2, 2, 1, 2, 1, 2};  // by bit of the speaker mask
// Bits 0, 1, 2, 4 and 11, which GetDTSLBRChannelArrangement can place. Bit 3 is missing because
// the LFE channel is counted on its own.
constexpr uint32_t kKnownSpeakers = 0x817;

/// Sizes in the header of an extension substream; the bytes hold at least 12.
struct SubstreamSizes {
    size_t header, whole;

    explicit SubstreamSizes(std::span<const uint8_t> bytes) {
        ByteReader in(bytes);
        in.Skip(4);  // sync
        const uint32_t second = in.BE32(), third = in.BE32();
        // This bit chooses between wide fields, 12 bits for the header and 20 for the whole, and
        // narrow ones of 8 and 16. The size of the whole runs over into the third word. Both are
        // stored less one, so neither result is ever 0.
        if (second & 1 << 21) {
            header = (second >> 9 & 0xFFF) + 1;
            whole = ((second & 0x1FF) << 11 | third >> 21) + 1;
        } else {
            header = (second >> 13 & 0xFF) + 1;
            whole = ((second & 0x1FFF) << 3 | third >> 29) + 1;
        }
    }
};

/// Sample rates below 32 kHz are reported as the one they are played at.
int32_t RateFactor(int32_t sampleRate) {
    // 8000 becomes 32000, 11025 becomes 44100 and 24000 becomes 48000. The samples per frame must
    // be multiplied by the same factor, or frames would change their duration.
    return sampleRate <= 12000 ? 4 : sampleRate <= 24000 ? 2 : 1;
}

OSStatus ReadCoreHeader(std::span<const uint8_t> bytes, DTSFrameInfo& info) {
    ByteReader in(bytes);
    in.Skip(4);  // sync
    const uint32_t w1 = in.BE32(), w2 = in.BE32();
    const int32_t NBLKS = int32_t(w1 >> 18 & 0x7F);
    const int32_t FSIZE = int32_t(w1 >> 4 & 0x3FFF);
    // Six bits that straddle the two words: the last four of w1 and the first two of w2.
    const int32_t AMODE = int32_t((w1 & 15) << 2 | w2 >> 30);
    const int32_t sampleRate = kSampleRates[w2 >> 26 & 15];
    // Five bits reach 31 but the table ends at 28, so higher codes take its last entry.
    const uint32_t RATE = std::min<uint32_t>(w2 >> 21 & 31, std::size(kBitRates) - 1);
    const uint32_t LFF = w2 >> 9 & 3;
    // Both counts are stored less one, so this asks for at least 6 blocks and 96 bytes. It comes
    // before info is filled, which stays cleared on failure.
    if (NBLKS < 5 || FSIZE < 95 || sampleRate == 0 || LFF == 3) return kErrNoUsableStream;

    const int32_t factor = RateFactor(sampleRate);
    info.codec = FourCC("dts ");
    // The mask keeps the six-bit AMODE inside the 16 entries; arrangement below gets it uncut.
    info.channels = kChannels[AMODE & 15] + (LFF ? 1 : 0);
    info.sampleRate = sampleRate * factor;
    info.bitRate = kBitRates[RATE];
    info.frameSize = FSIZE + 1;
    // NBLKS 15 means 16 blocks of 32, or 512 samples at 48000 Hz. At 24000 Hz, reported as 48000,
    // it's 1024.
    info.samplesPerFrame = (NBLKS + 1) * 32 * factor;
    info.arrangement = AMODE;
    info.hasLFE = LFF != 0;
    return noErr;
}

size_t SizeOfSubstreams(std::span<const uint8_t> bytes) {
    size_t size = 0;
    // A substream needs only its first 12 bytes here. Its announced size counts in full even if it
    // reaches past the end, and the loop then stops. As a size is at least 1, the loop always
    // moves on.
    while (size + kHeaderBytes <= bytes.size() && ByteReader(bytes).At(size).BE32() == kSubstreamSync) {
        size += SubstreamSizes(bytes.subspan(size)).whole;
    }
    return size;
}

}  // namespace

OSStatus ParseDTSFrameHeader(std::span<const uint8_t> bytes, DTSFrameInfo& info, bool includeSubstreams,
                             DTSSubstreamLBRInfo& lbr) {
    info = {};
    if (bytes.size() < kHeaderBytes) return kErrNeedMoreBytes;
    ByteReader in(bytes);
    const uint32_t sync = in.BE32();
    if (sync == kSubstreamSync) {
        const size_t header = SubstreamSizes(bytes).header;
        if (bytes.size() < header + 16) return kErrNeedMoreBytes;
        return in.At(header).BE32() == kLBRSync ? ParseDTSLBRHeader(bytes, info, lbr) : kErrNoUsableStream;
    }
    if (sync != kCoreSync) return kErrNoUsableStream;
    const OSStatus status = ReadCoreHeader(bytes, info);
    // Substreams can only be counted if the caller passes bytes from behind the core frame; with
    // fewer, the size is that of the core alone.
    if (status == noErr && includeSubstreams && bytes.size() > size_t(info.frameSize)) {
        info.frameSize += int32_t(SizeOfSubstreams(bytes.subspan(size_t(info.frameSize))));
    }
    return status;
}

OSStatus ParseDTSLBRHeader(std::span<const uint8_t> bytes, DTSFrameInfo& info, DTSSubstreamLBRInfo& lbr) {
    info = {};
    if (bytes.size() < kHeaderBytes) return kErrNeedMoreBytes;
    const SubstreamSizes sizes(bytes);
    // The 16 bytes behind the header are just what the longest path below reads: sync, type and
    // the fields up to secondRate.
    if (bytes.size() < sizes.header + 16) return kErrNeedMoreBytes;
    ByteReader in(bytes);
    in.Seek(sizes.header + 4);
    const uint8_t headerType = in.U8();
    if (headerType > 2) return kErrNoUsableStream;
    // Types 0 and 1 bring no format, and the values from an earlier header in lbr are used. Until
    // a type 2 was seen, headerType is 0 and the check below refuses the frame.
    if (headerType == 2) {
        lbr.headerType = 2;
        lbr.sampleRateCode = in.U8();
        lbr.speakerMask = in.LE16();
        lbr.version = in.LE16();
        lbr.options = in.U8();
        const uint32_t highBits = in.U8();
        // The byte read before holds the top four bits of both rates, those of bitRate in its
        // lower half. 0x01 followed by 0x7700 gives 0x17700, or 96000. The two LE16 reads must
        // stay in this order.
        lbr.bitRate = (highBits & 15) << 16 | in.LE16();
        lbr.secondRate = highBits >> 4 << 16 | in.LE16();
    }
    const uint32_t speakers = lbr.speakerMask & kKnownSpeakers;
    // lbr has been overwritten by now, so a bad type 2 header also makes later frames fail until a
    // valid one comes.
    if (lbr.headerType != 2 || lbr.sampleRateCode >= std::size(kLBRSampleRates) || speakers == 0 ||
        lbr.version >> 8 != 8) {
        return kErrNoUsableStream;
    }
    info.codec = FourCC("dts ");
    info.variant = FourCC("LBR ");
    info.hasLFE = lbr.speakerMask & 8 && lbr.options & 2;
    info.channels = CountDTSLBRChannels(speakers) + (info.hasLFE ? 1 : 0);
    info.sampleRate = kLBRSampleRates[lbr.sampleRateCode];
    info.bitRate = int32_t(lbr.bitRate);
    info.frameSize = int32_t(sizes.whole);
    info.samplesPerFrame = kLBRSamples[lbr.sampleRateCode];
    info.arrangement = GetDTSLBRChannelArrangement(speakers);
    return noErr;
}

// Some bits stand for a pair of speakers: 0x7 gives 1 + 2 + 2 = 5 channels.
int32_t CountDTSLBRChannels(uint32_t speakerMask) {
    int32_t channels = 0;
    for (size_t bit = 0; bit < std::size(kSpeakers); ++bit) {
        if (speakerMask >> bit & 1) channels += kSpeakers[bit];
    }
    return channels;
}

// Answers in the numbering of AMODE, by which kChannels is ordered. Mask 0x7 has centre, front and
// two surrounds: 2 * 2 + 5 = 9, and kChannels[9] is 5 as well. Bit 11 counts as the surround pair
// only when bits 2 and 4 are both clear.
int32_t GetDTSLBRChannelArrangement(uint32_t speakerMask) {
    int32_t surround = (speakerMask & 1 << 2 ? 2 : 0) + (speakerMask & 1 << 4 ? 1 : 0);
    if (surround == 0 && speakerMask & 1 << 11) surround = 2;
    const bool centre = speakerMask & 1, front = speakerMask & 2;
    if (centre && front) return 2 * surround + 5;
    if (centre) return 2 * surround;
    if (surround) return 2 * surround + 4;
    return front ? 2 : 0;
}
