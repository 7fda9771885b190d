// Pictures and captions of H.264 streams; AVVideoParsers.h has the class.
#include "Lib/AV/core/parsers/AVVideoParsers.h"
#include "core/ByteReader.h"
#include "media/bitstream/StartCodes.h"
#include "platform/codecs/VideoFilter.h"

#include <algorithm>

namespace av {
namespace {

enum NALType { kSlice = 1, kPartitionA = 2, kIDRSlice = 5, kSEI = 6, kSPS = 7, kPPS = 8, kDelimiter = 9 };

// The first three bytes, read as one big-endian number, tell a registered payload, and the first
// 16 an unregistered one. The minimum sizes keep these reads inside the payload. A registered one
// under nine bytes falls through to the last test and fails there by its type.
bool CarriesCaptions(size_t payloadType, std::span<const uint8_t> payload) {
    constexpr size_t kRegistered = 4, kUnregistered = 5, kMaxSize = 254;
    static constexpr std::array<uint8_t, 16> kIdentifiers[] = {
        {0xFE, 0x80, 0xA4, 0x10, 0x42, 0xA9, 0x11, 0xD9, 0x96, 0x69, 0x00, 0x08, 0x0D, 0xFF, 0x5B, 0x00},
        {0x17, 0xEE, 0x8C, 0x60, 0xF8, 0x4D, 0x11, 0xD9, 0x8C, 0xD6, 0x08, 0x00, 0x20, 0x0C, 0x9A, 0x66},
    };
    if (payload.size() > kMaxSize) return false;
    if (payloadType == kRegistered && payload.size() >= 9) {
        const uint32_t countryAndProvider = ByteReader(payload).BE24();
        return countryAndProvider == 0xB50031 || countryAndProvider == 0xB5002F;
    }
    return payloadType == kUnregistered && payload.size() >= 21 &&
           std::ranges::any_of(kIdentifiers,
                               [&](auto& id) { return std::ranges::equal(id, payload.first(16)); });
}

// SEI codes a type or a size as a sum: a byte of 0xFF adds 255 and asks for another, and the first
// other byte ends it. FF FF 05 gives 255 + 255 + 5 = 515.
size_t ReadSEINumber(ByteReader& in) {
    size_t number = 0;
    for (uint8_t byte = 0xFF; byte == 0xFF; number += byte) byte = in.U8();
    return number;
}

}  // namespace

// Clears what belongs to single pictures. The parameter sets in info_ stay, so slices behind a
// reset can be parsed before the stream repeats them.
void AVParserVideoH264::ResetState() {
    AVParserVideoBase::ResetState();
    info_.slice = {};
    info_.firstFieldPending = false;
    info_.order = {};
}

void AVParserVideoH264::HandleUnit(const Unit& unit) {
    // The zero of a four-byte start code belongs to the unit.
    const std::span<const uint8_t> before = GetBytes(unit.offset - 1, unit.offset);
    const int64_t offset = unit.offset - (!before.empty() && before[0] == 0);
    // The mask drops the two bits of nal_ref_idc and keeps the type and the top bit. 0x65 and 0x25
    // both give 5, while a code with the top bit set matches no case and is ignored.
    switch (unit.code & 0x9F) {
        case kSlice:
        case kPartitionA:
        case kIDRSlice:
            return HandleSlice(unit, offset);
        case kSEI:
            ParseH264SEI(unit.body, info_);
            TakeCaptions(unit.body);
            return info_.hasRecoveryPoint ? NoteKeyPicture(offset) : NoteHeader(offset);
        case kSPS:
            return ParseH264SPS(unit.body, info_) ? NoteSequenceStart(offset) : NoteHeader(offset);
        case kPPS:
            ParseH264PPS(unit.body, info_);
            return NoteHeader(offset);
        case kDelimiter:
            return NoteHeader(offset);
    }
}

void AVParserVideoH264::HandleSlice(const Unit& unit, int64_t offset) {
    if (!ParseH264SliceHeader(unit.body, unit.code, info_)) {
        // The header begins with first_mb_in_slice as an Exp-Golomb number, where a single 1 bit
        // means zero. So even an unparsable header shows that a new picture starts, which is then
        // skipped instead of being taken for a part of the one before.
        const bool isFirstMacroblock = !unit.body.empty() && unit.body[0] & 0x80;
        if (isFirstMacroblock) BeginPicture(offset, nullptr, {}, 0);
        return;
    }
    // Where streams are joined, two pictures in a row may have the same numbers.
    const bool beginsAtTop =
        info_.slice.first_mb_in_slice == 0 && info_.slice.redundant_pic_cnt == 0 && HasSequenceStart();
    if (!info_.isFirstSlice && !beginsAtTop) return ContinuePicture(-1);
    ComputeH264PictureOrderCount(info_);
    if (info_.isSecondField) {
        auto* frame = static_cast<AVFrameVideoH264*>(GetCurrentFrame());
        if (frame && (info_.slice.slice_type == 2 || info_.slice.slice_type == 4)) {
            H264StreamInfo pair = frame->GetStreamInfo();
            pair.slice.slice_type = info_.slice.slice_type;
            frame->SetStreamInfo(std::move(pair));
        }
        return ContinuePicture(offset);
    }

    if (info_.slice.IsIDR()) NoteKeyPicture(offset);
    const H264SequenceParameterSet& sps = info_.sps;
    const auto frame = MakeCounted<AVFrameVideoH264>();
    frame->SetStreamInfo(info_);
    frame->SetCodingInfo(
        {kVideoH264, info_.slice.field_pic_flag, H264ProfileHasChromaFormat(sps.profile_idc)});
    const bool isToneMapped = platform::IsHighDynamicRange({.transfer = sps.transfer_characteristics});
    frame->SetColorSpace(
        isToneMapped ? kColorBT709
                     : ColorSpaceOf(sps.matrix_coefficients, sps.video_full_range_flag, info_.height));

    constexpr int64_t kCountsPerFrame = 2;
    // Order counts start again here, so the group must be opened before Count gets the new number.
    // They rise by two per frame, one for each field: a frame of 3600 ticks has 1800 per count.
    if (info_.slice.IsIDR() || info_.slice.clearsReferences) counter_.BeginGroup(kCountsPerFrame);
    const double plainDuration =
        info_.sequenceFrameDuration > 0 ? info_.sequenceFrameDuration : info_.frameDuration;
    const AVPictureOrder order{counter_.Count(info_.pictureOrderCount), plainDuration / kCountsPerFrame,
                               true};
    BeginPicture(offset, frame, order, info_.frameDuration, continuity_.AddPicture(info_), true);
}

void AVParserVideoH264::TakeCaptions(std::span<const uint8_t> sei) {
    std::array<uint8_t, 8192> rbsp;
    // Payload sizes don't include the emulation prevention bytes, so these must be gone before the
    // messages are walked. The buffer ends with this call, and no view of it may outlive that.
    ByteReader in(std::span<const uint8_t>(rbsp.data(), RemoveEmulationPrevention(sei, rbsp)));
    while (in.IsGood()) {
        const size_t payloadType = ReadSEINumber(in);
        const std::span<const uint8_t> payload = in.Bytes(ReadSEINumber(in));
        if (CarriesCaptions(payloadType, payload)) AddUserData(payload);
    }
}

}  // namespace av
