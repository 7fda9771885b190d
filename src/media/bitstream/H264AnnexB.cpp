/*
 * Moves H.264 units between three framings: start codes, a length in front of each unit, and the
 * 'avcC' record that holds the parameter sets. The length-based converters walk the whole buffer
 * once to check its lengths before they write, so malformed input yields nothing and, in place,
 * stays unchanged. Both record builders gather a sequence parameter set and picture parameter sets
 * as views and leave the layout to WriteAVCC, which copies them.
 */
#include "media/bitstream/H264AnnexB.h"

#include "core/ByteReader.h"
#include "media/bitstream/StartCodes.h"

#include <algorithm>
#include <array>

namespace {

using Bytes = std::span<const uint8_t>;

enum NALType { kSPS = 7, kPPS = 8 };
constexpr std::array<uint8_t, 4> kStartCode = {0, 0, 0, 1};

void Append(std::vector<uint8_t>& to, Bytes bytes) {
    to.insert(to.end(), bytes.begin(), bytes.end());
}

// Writes the highest byte first: 0x1234 in 2 bytes gives 12 34. Higher bits are dropped silently,
// so the length must fit; WriteAVCC checks against 0xFFFF for that reason.
void AppendLength(std::vector<uint8_t>& to, size_t length, int bytes) {
    for (int shift = (bytes - 1) * 8; shift >= 0; shift -= 8) to.push_back(uint8_t(length >> shift));
}

/// Takes the next unit behind its length off the bytes; false at the end or when it passes it.
bool TakeUnit(Bytes& bytes, int32_t prefixSize, Bytes& unit) {
    if (bytes.size() < size_t(prefixSize)) return false;
    size_t length = 0;
    for (int32_t i = 0; i < prefixSize; ++i) length = length << 8 | bytes[size_t(i)];
    bytes = bytes.subspan(size_t(prefixSize));
    // The prefix is already taken off here, so after false the view can't be used to try again.
    if (length > bytes.size()) return false;
    unit = bytes.first(length);
    bytes = bytes.subspan(length);
    return true;
}

// A dry run on its own copy of the view; the caller's view doesn't move. Empty input counts as
// invalid.
bool HasValidLengths(Bytes bytes, int32_t prefixSize) {
    if (prefixSize < 1 || prefixSize > 4 || bytes.empty()) return false;
    Bytes unit;
    while (!bytes.empty()) {
        if (!TakeUnit(bytes, prefixSize, unit)) return false;
    }
    return true;
}

template <class Keep>
std::vector<uint8_t> PrefixWithLengths(Bytes bytes, Keep keep) {
    std::vector<uint8_t> result;
    // A length of 4 bytes is one longer than a start code of three, so the result can outgrow the
    // input; the spare bytes absorb that for 64 units.
    result.reserve(bytes.size() + 64);
    NALUnitWalker units(bytes);
    while (const auto unit = units.Next()) {
        if (!keep((*unit)[0] & 0x1F)) continue;
        AppendLength(result, unit->size(), 4);
        Append(result, *unit);
    }
    return result;
}

/// ISO/IEC 14496-15, 5.3.3.1
std::vector<uint8_t> WriteAVCC(Bytes sps, const std::vector<Bytes>& pictureSets) {
    constexpr size_t kMaxPictureSets = 255, kMaxSetLength = 0xFFFF;
    H264StreamInfo info;
    // Four bytes are needed because the three behind the header byte are copied into the record.
    // The parser starts behind the header byte.
    if (sps.size() < 4 || sps.size() > kMaxSetLength || pictureSets.empty() ||
        !ParseH264SPS(sps.subspan(1), info)) {
        return {};
    }
    // 0xFC | 3 announces lengths of 3 + 1 = 4 bytes, which must agree with what PrefixWithLengths
    // writes. 0xE0 | 1 announces one sequence parameter set.
    std::vector<uint8_t> record{1, sps[1], sps[2], sps[3], 0xFC | 3, 0xE0 | 1};
    AppendLength(record, sps.size(), 2);
    Append(record, sps);
    const size_t count = std::min(pictureSets.size(), kMaxPictureSets);
    record.push_back(uint8_t(count));
    for (size_t i = 0; i < count; ++i) {
        if (pictureSets[i].size() > kMaxSetLength) return {};
        AppendLength(record, pictureSets[i].size(), 2);
        Append(record, pictureSets[i]);
    }
    if (H264ProfileHasChromaFormat(info.sps.profile_idc)) {
        record.push_back(uint8_t(0xFC | info.sps.chroma_format_idc));
        record.push_back(uint8_t(0xF8 | info.sps.bit_depth_luma_minus8));
        record.push_back(uint8_t(0xF8 | info.sps.bit_depth_chroma_minus8));
        record.push_back(0);  // no sequence parameter set extensions
    }
    return record;
}

}  // namespace

std::vector<uint8_t> ConvertAVCCToAnnexB(Bytes avcC) {
    if (avcC.size() < 7 || avcC[0] != 1) return {};
    std::vector<uint8_t> result;
    Bytes rest = avcC.subspan(5), unit;
    // The upper three bits of the first count are reserved: 0xE1 means one set. The second count
    // uses the whole byte.
    for (const uint8_t countMask : {0x1F, 0xFF}) {  // sequence, then picture parameter sets
        if (rest.empty()) return {};
        const int count = rest[0] & countMask;
        rest = rest.subspan(1);
        for (int i = 0; i < count; ++i) {
            if (!TakeUnit(rest, 2, unit)) return {};
            Append(result, kStartCode);
            Append(result, unit);
        }
    }
    // The part of the High profiles is often missing, or the buffer's filling stands there.
    if (rest.size() < 4 || !H264ProfileHasChromaFormat(avcC[1])) return result;
    const int extensions = rest[3];
    rest = rest.subspan(4);
    // A broken extension just ends the loop and the sets written so far stay, while a broken set
    // above discards everything.
    for (int i = 0; i < extensions && TakeUnit(rest, 2, unit); ++i) {
        Append(result, kStartCode);
        Append(result, unit);
    }
    return result;
}

int64_t ConvertLength4NALsInPlace(std::span<uint8_t> bytes) {
    if (!HasValidLengths(bytes, 4)) return 0;
    for (size_t place = 0; place < bytes.size();) {
        // The length has to be read before the start code overwrites it. Both take 4 bytes, so no
        // unit moves: one of 5 bytes at place 0 puts the next at 9.
        const size_t length = ByteReader(bytes).At(place).BE32();
        std::copy(kStartCode.begin(), kStartCode.end(), bytes.begin() + ptrdiff_t(place));
        place += 4 + length;
    }
    return int64_t(bytes.size());
}

std::vector<uint8_t> ConvertLengthPrefixedNALs(Bytes bytes, int32_t prefixSize) {
    if (!HasValidLengths(bytes, prefixSize)) return {};
    std::vector<uint8_t> result;
    result.reserve(bytes.size() + 64);
    Bytes unit;
    while (!bytes.empty() && TakeUnit(bytes, prefixSize, unit)) {
        Append(result, kStartCode);
        Append(result, unit);
    }
    return result;
}

std::vector<uint8_t> ConvertAnnexBToLengthPrefixed(Bytes bytes) {
    return PrefixWithLengths(bytes, [](int type) { return type >= 1 && type <= kPPS; });
}

std::vector<uint8_t> ConvertAnnexBToLengthPrefixedAll(Bytes bytes) {
    const size_t start = FastFindStartCodePrefix(bytes.first(std::min<size_t>(bytes.size(), 4)));
    if (start > 1 || (start == 1 && bytes[0] != 0)) return {};
    return PrefixWithLengths(bytes, [](int) { return true; });
}

std::vector<uint8_t> BuildAVCCFromAnnexB(Bytes bytes) {
    Bytes sps;
    std::vector<Bytes> pictureSets;
    NALUnitWalker units(TrimFill(bytes));
    while (const auto unit = units.Next()) {
        const int type = (*unit)[0] & 0x1F;
        if (type == kSPS && sps.empty()) sps = *unit;
        // Compares contents, not ids, so sets repeated along the stream enter once, but two
        // versions under one id both stay.
        const auto isSame = [&](Bytes other) { return std::ranges::equal(other, *unit); };
        if (type == kPPS && std::ranges::none_of(pictureSets, isSame)) pictureSets.push_back(*unit);
    }
    return WriteAVCC(sps, pictureSets);
}

std::vector<uint8_t> BuildAVCCFromStreamInfo(const H264StreamInfo& info) {
    if (!(info.flags & H264StreamInfo::kSequenceParameterSet)) return {};
    std::vector<Bytes> pictureSets;
    for (const auto& [id, set] : info.pictureSets) {
        // The record gets a single sequence parameter set, so picture sets that refer to another
        // are left out.
        if (set->seq_parameter_set_id == info.sps.seq_parameter_set_id) pictureSets.push_back(set->nalUnit);
    }
    // The rewritten set is a temporary that lives until the end of this statement, long enough for
    // WriteAVCC to copy it.
    return WriteAVCC(WriteH264SequenceParameterSet(info.sps), pictureSets);
}

bool PrepareJvt2Frame(std::span<uint8_t> bytes) {
    // A length can look like a start code, but not all lengths to the end.
    if (ConvertLength4NALsInPlace(bytes) > 0) return true;
    return bytes.size() >= 4 && (ByteReader(bytes).BE24() == 1 || ByteReader(bytes).BE32() == 1);
}
