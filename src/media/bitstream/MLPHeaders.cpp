#include "media/bitstream/MLPHeaders.h"

#include "core/ByteReader.h"

#include <array>
#include <bit>

namespace {

constexpr uint32_t kSyncTrueHD = 0xF8726FBA;
constexpr uint32_t kSyncMLP = 0xF8726FBB;
constexpr size_t kMajorSyncBytes = 32;

constexpr int32_t kSampleRates[] = {48000, 96000, 192000, 0, 0, 0, 0, 0, 44100, 88200, 176400, 0, 0, 0, 0, 0};

// TrueHD: channels for each bit of the presentation assignment
constexpr int32_t kAssignedChannels[] = {2, 1, 1, 2, 2, 2, 2, 1, 1, 2, 2, 1, 1};
constexpr uint32_t kAssignedLFE = 1 << 2 | 1 << 12;

// MLP: channels and LFE by arrangement
constexpr int32_t kArrangedChannels[] = {1, 2, 3, 4, 3, 4, 5, 3, 4, 5, 4, 5, 6, 4, 5, 4, 5, 6, 5, 5, 6};
constexpr uint32_t kArrangedLFE = 7 << 4 | 7 << 10 | 3 << 15 | 7 << 18;

constexpr std::array<uint16_t, 256> MakeCRCTable() {
    std::array<uint16_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i << 8;
        for (int bit = 0; bit < 8; ++bit) value = value << 1 ^ (value & 0x8000 ? 0x002D : 0);
        table[i] = uint16_t(value);
    }
    return table;
}
constexpr auto kCRCTable = MakeCRCTable();

/// The halves of all header bytes, put together by exclusive or, give 0xF.
/// `place` is that of the substream directory.
bool HasValidCheckNibble(std::span<const uint8_t> unit, size_t substreams, size_t place = 4) {
    uint8_t sum = unit[0] ^ unit[1] ^ unit[2] ^ unit[3];
    for (size_t i = 0; i < substreams; ++i) {
        const size_t length = unit[place] & 0x80 ? 4 : 2;
        for (size_t end = place + length; place < end; ++place) sum ^= unit[place];
    }
    return ((sum >> 4 ^ sum) & 15) == 15;
}

OSStatus ReadMajorSync(std::span<const uint8_t> bytes, int32_t length, MLPSyncState& state) {
    if (length < int32_t(kMajorSyncBytes)) return kErrNoUsableStream;
    if (bytes.size() < kMajorSyncBytes) return kErrNeedMoreBytes;
    ByteReader in(bytes);
    if (CRC16Poly2D(bytes.subspan(4, 26)) != in.At(30).BE16()) return kErrNoUsableStream;
    in.Skip(4);  // of the access unit
    state.syncWord = in.BE32();
    state.formatInfo = in.BE32();
    state.signatureAndFlags = in.BE32();
    state.peakDataRate = in.BE32();
    state.substreams = in.BE16();
    return noErr;
}

void ReadChannels(uint32_t formatInfo, MLPFrameInfo& info) {
    if (info.isTrueHD) {
        const uint32_t eight = formatInfo & 0x1FFF, six = formatInfo >> 15 & 0x1F;
        const uint32_t assignment = eight ? eight : six;
        for (size_t bit = 0; bit < std::size(kAssignedChannels); ++bit) {
            if (assignment >> bit & 1) info.channels += kAssignedChannels[bit];
        }
        info.channelAssignment = int32_t(assignment);
        info.lfeChannels = std::popcount(assignment & kAssignedLFE);
    } else {
        const uint32_t arrangement = formatInfo & 0x1F;
        info.channels = arrangement < std::size(kArrangedChannels) ? kArrangedChannels[arrangement] : 0;
        info.channelAssignment = int32_t(arrangement);
        info.lfeChannels = int32_t(kArrangedLFE >> arrangement & 1);
    }
}

}  // namespace

uint16_t CRC16Poly2D(std::span<const uint8_t> bytes, uint16_t crc) {
    for (const uint8_t byte : bytes) crc = uint16_t(crc << 8 ^ kCRCTable[crc >> 8] ^ byte);
    return crc;
}

OSStatus ParseMLPFrameInfo(std::span<const uint8_t> bytes, MLPFrameInfo& info, MLPSyncState& state) {
    info = {};
    if (bytes.size() < 8) return kErrBadParameter;
    ByteReader in(bytes);
    const int32_t length = (in.BE16() & 0xFFF) * 2;
    in.Skip(2);  // input_timing
    const uint32_t word = in.BE32();
    const bool hasMajorSync = word == kSyncTrueHD || word == kSyncMLP;
    if (hasMajorSync) {
        if (const OSStatus status = ReadMajorSync(bytes, length, state)) return status;
    } else {
        const size_t substreams = state.substreams >> 12;
        const size_t headerLength = 4 + 4 * substreams;
        if (state.syncWord == 0 || size_t(length) < headerLength) return kErrNoUsableStream;
        if (bytes.size() < headerLength) return kErrNeedMoreBytes;
        if (!HasValidCheckNibble(bytes, substreams)) return kErrNoUsableStream;
    }

    MLPFrameInfo unit;
    unit.isTrueHD = state.syncWord == kSyncTrueHD;
    unit.hasMajorSync = hasMajorSync;
    ReadChannels(state.formatInfo, unit);
    const uint32_t rateCode = state.formatInfo >> (unit.isTrueHD ? 28 : 20) & 15;
    unit.sampleRate = kSampleRates[rateCode];
    if (unit.sampleRate == 0 || unit.channels < 1) return kErrNoUsableStream;
    unit.bitRate = int32_t((int64_t(unit.sampleRate) * (state.peakDataRate & 0x7FFF) + 8) / 16);
    unit.frameLength = length;
    unit.samplesPerFrame = 40 << (rateCode & 7);
    info = unit;
    return noErr;
}

OSStatus ParseMLPAccessUnit(std::span<const uint8_t> bytes, MLPFrameInfo& info, MLPSyncState& state) {
    if (const OSStatus status = ParseMLPFrameInfo(bytes, info, state)) return status;
    if (!info.hasMajorSync) return noErr;
    const size_t substreams = state.substreams >> 12;
    if (bytes.size() < kMajorSyncBytes + 4 * substreams) return kErrNeedMoreBytes;
    return HasValidCheckNibble(bytes, substreams, kMajorSyncBytes) ? noErr : kErrNoUsableStream;
}
