// AC-3 and E-AC-3 (ETSI TS 102 366).
#include "media/bitstream/AC3Headers.h"

#include "core/ByteReader.h"
#include "core/MediaTime.h"
#include "media/bitstream/MPEGAudioHeaders.h"

#include <algorithm>
#include <bit>

namespace {

constexpr size_t kHeaderBytes = 8;
constexpr size_t kLongHeaderBytes = 16;  // up to the channel map of E-AC-3
constexpr int32_t kSampleRates[] = {48000, 44100, 32000};
constexpr int32_t kBlocks[] = {1, 2, 3, 6};
constexpr int32_t kSamplesPerBlock = 256;
constexpr int kMaxSubstreams = 8;

// Speaker places as the channel map of E-AC-3 has them (E.1.3.1.8): one bit for one or two channels.
constexpr uint32_t kLeft = 0x8000, kCentre = 0x4000, kRight = 0x2000, kLeftSurround = 0x1000,
                   kRightSurround = 0x0800, kCentreSurround = 0x0100, kLFE = 0x0001;
constexpr uint32_t kPairs = 0x0674;
constexpr uint32_t kPlaces[] = {kLeft | kRight,  // by acmod; 0 is two independent channels
                                kCentre,
                                kLeft | kRight,
                                kLeft | kCentre | kRight,
                                kLeft | kRight | kCentreSurround,
                                kLeft | kCentre | kRight | kCentreSurround,
                                kLeft | kRight | kLeftSurround | kRightSurround,
                                kLeft | kCentre | kRight | kLeftSurround | kRightSurround};

struct SyncFrame {
    AC3HeaderInfo header;
    uint32_t places = 0;
    bool isDependent = false;  // carries further channels for the frame before it
    AC3FrameInfo info;         // what only decoders need
};

int32_t CountChannels(uint32_t places) {
    return std::popcount(places) + std::popcount(places & kPairs);
}

// 4.3.1 and 4.3.2
SyncFrame ReadAC3(CBitStream in) {
    in.SkipBits(32);  // syncword, crc1
    const uint32_t fscod = in.GetBits(2);
    const uint32_t frmsizecod = in.GetBits(6);
    const uint32_t bsid = in.GetBits(5);
    if (fscod == 3 || frmsizecod / 2 >= std::size(kAC3BitRates)) return {};
    in.SkipBits(3);  // bsmod
    const uint32_t acmod = in.GetBits(3);
    SyncFrame frame;
    frame.info.acmod = int32_t(acmod);
    if (acmod & 1 && acmod != 1) frame.info.cmixlev = int32_t(in.GetBits(2));
    if (acmod & 4) frame.info.surmixlev = int32_t(in.GetBits(2));
    if (acmod == 2) in.SkipBits(2);  // dsurmod
    frame.info.hasLFE = in.GetBit();
    frame.places = kPlaces[acmod] | (frame.info.hasLFE ? kLFE : 0);
    AC3HeaderInfo& header = frame.header;
    const uint32_t reduction = bsid > 8 ? bsid - 8 : 0;  // half and quarter sample rates
    const int32_t bitRate = kAC3BitRates[frmsizecod / 2];
    int32_t words = bitRate * 96000 / kSampleRates[fscod];
    if (fscod == 1) words += int32_t(frmsizecod & 1);
    header.codec = FourCC("ac-3");
    header.bitRate = bitRate >> reduction;
    header.sampleRate = kSampleRates[fscod] >> reduction;
    header.samplesPerFrame = 6 * kSamplesPerBlock;
    header.frameLength = words * 2;
    return frame;
}

// E.1.2.2, up to the channel map
SyncFrame ReadEAC3(CBitStream in) {
    in.SkipBits(16);
    const uint32_t strmtyp = in.GetBits(2);
    const uint32_t substreamid = in.GetBits(3);
    const int32_t frmsiz = int32_t(in.GetBits(11));
    const uint32_t fscod = in.GetBits(2);
    const uint32_t second = in.GetBits(2);  // fscod2 or numblkscod
    if (strmtyp == 3 || (fscod == 3 && second == 3)) return {};
    const uint32_t acmod = in.GetBits(3);

    SyncFrame frame;
    frame.info.hasLFE = in.GetBit();
    frame.places = kPlaces[acmod] | (frame.info.hasLFE ? kLFE : 0);
    frame.isDependent = strmtyp == 1;
    frame.info.acmod = int32_t(acmod);
    frame.info.streamType = int32_t(strmtyp);
    frame.info.substreamID = int32_t(substreamid);
    in.SkipBits(5);  // bsid
    for (int program = 0; program < (acmod == 0 ? 2 : 1); ++program) {
        in.SkipBits(5);                   // dialnorm
        if (in.GetBit()) in.SkipBits(8);  // compr
    }
    if (frame.isDependent && in.GetBit()) frame.places = in.GetBits(16);

    AC3HeaderInfo& header = frame.header;
    header.codec = FourCC("ec-3");
    header.sampleRate = fscod == 3 ? kSampleRates[second] / 2 : kSampleRates[fscod];
    header.samplesPerFrame = kSamplesPerBlock * (fscod == 3 ? 6 : kBlocks[second]);
    header.frameLength = (frmsiz + 1) * 2;
    return frame;
}

SyncFrame ReadSyncFrame(std::span<const uint8_t> bytes) {
    if (bytes.size() < kHeaderBytes) return {};
    uint8_t start[kLongHeaderBytes] = {};
    const size_t length = std::min(bytes.size(), kLongHeaderBytes) & ~size_t(1);
    std::copy_n(bytes.begin(), length, start);
    if (ByteReader(start).BE16() == 0x770B) {  // each pair of bytes swapped
        for (size_t i = 0; i < length; i += 2) std::swap(start[i], start[i + 1]);
    }
    if (ByteReader(start).BE16() != 0x0B77) return {};
    const int bsid = start[5] >> 3;
    const CBitStream in(start, length);
    return bsid <= 10 ? ReadAC3(in) : bsid <= 16 ? ReadEAC3(in) : SyncFrame{};
}

/// Together with the dependent frames behind it, when they are in sight.
AC3HeaderInfo ReadHeader(std::span<const uint8_t> bytes) {
    SyncFrame frame = ReadSyncFrame(bytes);
    AC3HeaderInfo& header = frame.header;
    if (frame.isDependent || header.frameLength < int32_t(kHeaderBytes)) return {};
    for (int substream = 0; substream < kMaxSubstreams && size_t(header.frameLength) < bytes.size();
         ++substream) {
        const SyncFrame next = ReadSyncFrame(bytes.subspan(size_t(header.frameLength)));
        if (!next.isDependent || next.header.frameLength < int32_t(kHeaderBytes)) break;
        header.codec = FourCC("ec-3");  // also behind a frame of AC-3, as on Blu-ray discs
        header.frameLength += next.header.frameLength;
        frame.places |= next.places;
    }
    if (header.codec == FourCC("ec-3")) {
        header.bitRate =
            int32_t(int64_t(header.frameLength) * 8 * header.sampleRate / header.samplesPerFrame / 1000);
    }
    header.channels = header.codedChannels = CountChannels(frame.places);
    header.duration = int32_t(int64_t(header.samplesPerFrame) * kTicksPerSecond / header.sampleRate);
    return header;
}

}  // namespace

OSStatus ParseAC3SyncFrame(std::span<const uint8_t> bytes, AC3FrameInfo& info) {
    if (bytes.size() < kHeaderBytes) return kErrBadParameter;
    const int bsid = bytes[5] >> 3;
    if (ByteReader(bytes).BE16() != 0x0B77 || (bsid > 10 && bsid != 16)) return kErrNoUsableStream;
    const SyncFrame frame = ReadSyncFrame(bytes);
    const AC3HeaderInfo& header = frame.header;
    if (header.codec == 0 || header.frameLength < header.samplesPerFrame / 16) return kErrNoUsableStream;

    constexpr uint32_t kLayouts[] = {0x101, 0x100, 0x200, 0x300, 0x201, 0x301, 0x202, 0x302};
    info = frame.info;
    info.codec = header.codec;
    info.channels = CountChannels(kPlaces[info.acmod]) + info.hasLFE;
    info.sampleRate = header.sampleRate;
    info.bitRate =
        header.bitRate > 0
            ? header.bitRate * 1000
            : int32_t(int64_t(header.frameLength) * 8 * header.sampleRate / header.samplesPerFrame);
    info.frameSize = header.frameLength;
    info.samplesPerFrame = header.samplesPerFrame;
    info.layout = kLayouts[info.acmod] << 16 | uint32_t(info.hasLFE) << 8;
    return noErr;
}

AC3HeaderInfo ParseAC3Header(const CBitStream& in, bool search) {
    const std::span<const uint8_t> bytes(in.GetData() + in.GetBytePosition(), in.BytesLeft());
    return search ? ProbeAC3Frame(bytes).header : ReadHeader(bytes);
}

AC3Frame ProbeAC3Frame(std::span<const uint8_t> bytes) {
    for (size_t offset = 0; offset + kHeaderBytes <= bytes.size(); ++offset) {
        if (bytes[offset] != 0x0B && bytes[offset] != 0x77) continue;
        AC3HeaderInfo header = ReadHeader(bytes.subspan(offset));
        if (!header) continue;
        // The sync word is short: where the next frame is in sight, it must begin there.
        const size_t next = offset + size_t(header.frameLength);
        if (next + kHeaderBytes <= bytes.size() && ReadSyncFrame(bytes.subspan(next)).header.codec == 0)
            continue;
        header.headerOffset = int32_t(offset);
        return {int32_t(offset), header};
    }
    return {};
}
