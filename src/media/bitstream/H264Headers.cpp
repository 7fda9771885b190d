/*
 * Reads H.264 headers unit by unit into one H264StreamInfo, which carries the state from each unit
 * to the next. Parameter sets must come before the slices that name them, and picture timing
 * before the slice it describes. A slice header finds its picture and sequence sets, decides
 * whether a new picture or second field begins, and only then replaces the previous slice in the
 * record. The picture order count is computed right after that, since it advances its own history
 * once per picture.
 */
#include "media/bitstream/H264Headers.h"

#include "core/MediaTime.h"
#include "media/bitstream/StartCodes.h"

#include <algorithm>
#include <cmath>

namespace {

enum NALType { kSlice = 1, kPartitionA = 2, kIDRSlice = 5, kSEI = 6, kSPS = 7, kPPS = 8, kDelimiter = 9 };
// In the order of slice_type modulo 5, so the stored type compares directly with these.
enum SliceType { kP, kB, kI, kSP, kSI };

constexpr size_t kMaxSliceHeaderBytes = 2048;

// Table E-1, by aspect_ratio_idc
struct SampleAspect {
    uint16_t width, height;
};
constexpr SampleAspect kSampleAspects[] = {{0, 0},   {1, 1},    {12, 11}, {10, 11}, {16, 11}, {40, 33},
                                           {24, 11}, {20, 11},  {32, 11}, {80, 33}, {18, 11}, {15, 11},
                                           {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1}};

// Height by width, the inverse of how the table is written: code 2, 12:11, gives 11 / 12 = 0.917.
// Codes past the table, such as 255, take the explicit size; a zero in either part means square
// pixels.
double PixelAspectOf(const H264SequenceParameterSet& sps) {
    if (!sps.vui_parameters_present_flag || !sps.aspect_ratio_info_present_flag) return 1.0;
    SampleAspect aspect{sps.sar_width, sps.sar_height};
    if (sps.aspect_ratio_idc < std::size(kSampleAspects)) aspect = kSampleAspects[sps.aspect_ratio_idc];
    return aspect.width && aspect.height ? double(aspect.height) / aspect.width : 1.0;
}

// The set in force wins over a stored one with the same id. Its address tells ParseH264SliceHeader
// that no switch is needed, so return info.sps itself here, not a copy.
const H264SequenceParameterSet* FindSequenceSet(const H264StreamInfo& info,
                                                const H264PictureParameterSet& pps) {
    if (info.sps.seq_parameter_set_id == pps.seq_parameter_set_id) return &info.sps;
    const auto found = info.sequenceSets.find(pps.seq_parameter_set_id);
    return found == info.sequenceSets.end() ? nullptr : found->second.get();
}

const H264PictureParameterSet* FindPictureSet(const H264StreamInfo& info, uint32_t id) {
    const auto found = info.pictureSets.find(id);
    return found == info.pictureSets.end() ? nullptr : found->second.get();
}

// 7.3.3.1
void SkipRefPicListModification(CBitStream& in, int32_t sliceType) {
    const int lists = sliceType == kB ? 2 : sliceType == kI || sliceType == kSI ? 0 : 1;
    for (int list = 0; list < lists; ++list) {
        // Without the flag the list stays as it is. Otherwise pairs of an operation and its value
        // follow until operation 3; the test for remaining bits ends the loop in cut data.
        if (!in.GetBit()) continue;
        while (in.BitsLeft() > 0 && in.GetUE() != 3) in.GetUE();
    }
}

// 7.3.3.2
void SkipPredWeightTable(CBitStream& in, bool hasChroma, std::span<const uint32_t> references) {
    in.GetUE();
    if (hasChroma) in.GetUE();
    for (const uint32_t count : references) {
        // The remaining bits bound the loop too, so a huge count from a damaged set can't keep it
        // running.
        for (uint32_t i = 0; i < count && in.BitsLeft() > 0; ++i) {
            // A weight and an offset for luma; below, the same pair for each of the two chroma
            // planes.
            if (in.GetBit()) in.GetSE(), in.GetSE();
            if (hasChroma && in.GetBit()) in.GetSE(), in.GetSE(), in.GetSE(), in.GetSE();
        }
    }
}

// 7.3.3.3; whether operation 5 is in it
bool ReadDecRefPicMarking(CBitStream& in, bool isIDR) {
    // An IDR slice has two other flags here and no operations. For other slices a 0 bit means that
    // no operations follow.
    if (isIDR || !in.GetBit()) return false;
    while (in.BitsLeft() > 0) {
        const uint32_t memory_management_control_operation = in.GetUE();
        if (memory_management_control_operation == 0) return false;
        if (memory_management_control_operation == 5) return true;
        // Operations other than 0 and 5 have one operand, and 3 has a second. The numbers 1, 4, 5
        // are thus operation 1 with operand 4, then operation 5. Skipping an operand wrongly would
        // take it for an operation.
        in.GetUE();
        if (memory_management_control_operation == 3) in.GetUE();
    }
    return false;
}

/// The rest of the slice header, which only tells whether all references are cleared.
bool ReadClearsReferences(CBitStream& in, const H264SequenceParameterSet& sps,
                          const H264PictureParameterSet& pps, const H264SliceHeader& slice) {
    const int32_t type = slice.slice_type;
    uint32_t references[2] = {pps.num_ref_idx_l0_default_active_minus1 + 1,
                              pps.num_ref_idx_l1_default_active_minus1 + 1};
    if (type == kB) in.SkipBits(1);  // direct_spatial_mv_pred_flag
    if ((type == kP || type == kSP || type == kB) && in.GetBit()) {
        // The limit is applied before adding 1, so even the largest 32-bit number can't wrap round
        // to a count of 0.
        references[0] = std::min(in.GetUE(), 31u) + 1;
        if (type == kB) references[1] = std::min(in.GetUE(), 31u) + 1;
    }
    SkipRefPicListModification(in, type);
    // The table is there only for explicit weighting. With weighted_bipred_idc 2 the decoder
    // derives the weights itself and nothing is coded.
    if ((pps.weighted_pred_flag && (type == kP || type == kSP)) ||
        (pps.weighted_bipred_idc == 1 && type == kB)) {
        const bool hasChroma = sps.chroma_format_idc != 0 && !sps.separate_colour_plane_flag;
        SkipPredWeightTable(in, hasChroma, {references, type == kB ? 2u : 1u});
    }
    return ReadDecRefPicMarking(in, slice.IsIDR());
}

/// 7.4.1.2.4: whether the slice belongs to another picture than the one before it.
bool BeginsPicture(const H264SliceHeader& slice, const H264SliceHeader& last,
                   const H264SequenceParameterSet& sps) {
    // Type -1 is the initial value: no slice has been read yet.
    if (last.slice_type < 0) return true;
    if (slice.redundant_pic_cnt > 0) return false;
    // Elements that a slice doesn't carry keep their defaults, so they compare equal. IsReference
    // compares zero against nonzero, so reference bits of 0x20 and 0x40 don't separate pictures.
    if (slice.frame_num != last.frame_num || slice.pic_parameter_set_id != last.pic_parameter_set_id ||
        slice.field_pic_flag != last.field_pic_flag || slice.bottom_field_flag != last.bottom_field_flag ||
        slice.IsReference() != last.IsReference() || slice.IsIDR() != last.IsIDR() ||
        slice.idr_pic_id != last.idr_pic_id || slice.pic_order_cnt_lsb != last.pic_order_cnt_lsb ||
        slice.delta_pic_order_cnt_bottom != last.delta_pic_order_cnt_bottom ||
        slice.delta_pic_order_cnt != last.delta_pic_order_cnt) {
        return true;
    }
    // Some encoders give neighbouring key frames equal headers. Slices come in order, but for two profiles.
    if (sps.separate_colour_plane_flag) return false;
    const bool anyOrder = sps.profile_idc == 66 || sps.profile_idc == 88;
    // With slices at 0, 40, 80 and then 0 again, the last begins a picture. Profiles 66 and 88 may
    // send slices in any order, so there only the same position again counts.
    return slice.first_mb_in_slice == last.first_mb_in_slice ||
           (!anyOrder && slice.first_mb_in_slice < last.first_mb_in_slice);
}

/// Where a field is missing, the one before it may look like the first half of the next frame. But no frame
/// becomes a reference by its second field.
bool IsOtherField(const H264SliceHeader& slice, const H264SliceHeader& first) {
    // Operation 5 in the first field restarts the numbering, so its second field comes with
    // frame_num 0.
    const uint32_t frame_num = first.clearsReferences ? 0 : first.frame_num;
    // An IDR field may be completed by a field that isn't IDR, but not the other way round.
    return slice.field_pic_flag && first.field_pic_flag &&
           slice.bottom_field_flag != first.bottom_field_flag && slice.frame_num == frame_num &&
           (first.IsIDR() || !slice.IsIDR()) && (first.IsReference() || !slice.IsReference());
}

// pic_struct 5 and 6 show three fields, one and a half frames; 7 and 8 show the frame two and
// three times.
double RepeatFactor(const H264StreamInfo& info) {
    if (!(info.flags & H264StreamInfo::kPictureTiming)) return 1;
    switch (info.pic_struct) {
        case 5:
        case 6:
            return 1.5;
        case 7:
            return 2;
        case 8:
            return 3;
        default:
            return 1;
    }
}

// Without usable timing the rate is guessed from the television system: 3600 ticks are 25 frames a
// second, 3003 are 29.97.
double PlainFrameDuration(const H264StreamInfo& info) {
    return info.sequenceFrameDuration > 0 ? info.sequenceFrameDuration : IsH264PALStream(info) ? 3600 : 3003;
}

// D.1.3
bool ReadPictureTiming(CBitStream& in, H264StreamInfo& info) {
    const H264SequenceParameterSet& sps = info.sps;
    if (sps.nal_hrd_parameters_present_flag || sps.vcl_hrd_parameters_present_flag) {
        const H264HRDParameters& hrd = sps.nal_hrd_parameters_present_flag ? sps.nal_hrd : sps.vcl_hrd;
        // The two delays stand in front of pic_struct when either set of HRD parameters exists,
        // and their widths come from there. With the default 23 for both, 24 + 24 = 48 bits are
        // skipped.
        in.SkipBits(hrd.cpb_removal_delay_length_minus1 + 1u + hrd.dpb_output_delay_length_minus1 + 1u);
    }
    if (!sps.pic_struct_present_flag) return true;
    // Checked before anything is stored, so a message that is too short leaves the earlier
    // pic_struct in place.
    if (in.BitsLeft() < 4) return false;
    info.pic_struct = int32_t(in.GetBits(4));
    info.flags |= H264StreamInfo::kPictureTiming;
    return true;
}

uint32_t ReadSEINumber(CBitStream& in) {
    uint32_t number = 0;
    // Each FF adds 255 and the first other byte ends the number: FF 2C is 255 + 44 = 299. One byte
    // is always left for the final read.
    while (in.PeekBits(8) == 0xFF && in.BytesLeft() > 1) {
        number += 255;
        in.SkipByte();
    }
    return number + in.GetByte();
}

// 8.2.1.1
void ComputeOrderType0(const H264StreamInfo& info, int64_t& msb, int64_t& top, int64_t& bottom) {
    const H264SliceHeader& slice = info.slice;
    const int64_t MaxPicOrderCntLsb = int64_t(1) << (info.sps.log2_max_pic_order_cnt_lsb_minus4 + 4);
    const int64_t prevMsb = slice.IsIDR() ? 0 : info.order.prevPicOrderCntMsb;
    const int64_t prevLsb = slice.IsIDR() ? 0 : info.order.prevPicOrderCntLsb;
    const int64_t lsb = slice.pic_order_cnt_lsb;
    msb = prevMsb;
    // The low part wraps, so a jump of half its range or more means that the high part changed.
    // With a range of 16, going from 14 to 2 adds 16, and the count becomes 18 instead of 2. The
    // other branch undoes a wrap for a picture that precedes it in output order.
    if (lsb < prevLsb && prevLsb - lsb >= MaxPicOrderCntLsb / 2) {
        msb += MaxPicOrderCntLsb;
    } else if (lsb > prevLsb && lsb - prevLsb > MaxPicOrderCntLsb / 2) {
        msb -= MaxPicOrderCntLsb;
    }
    top = bottom = msb + lsb;
    if (!slice.field_pic_flag) bottom += slice.delta_pic_order_cnt_bottom;
}

// 8.2.1.2
void ComputeOrderType1(const H264StreamInfo& info, int64_t frameNumOffset, int64_t& top, int64_t& bottom) {
    const H264SliceHeader& slice = info.slice;
    const H264SequenceParameterSet& sps = info.sps;
    const int64_t cycle = int64_t(sps.offset_for_ref_frame.size());
    int64_t absFrameNum = cycle ? frameNumOffset + slice.frame_num : 0;
    // A picture that isn't a reference takes the position of the reference before it, and is then
    // moved by offset_for_non_ref_pic.
    if (!slice.IsReference() && absFrameNum > 0) --absFrameNum;

    int64_t expectedPicOrderCnt = 0;
    if (absFrameNum > 0) {
        int64_t ExpectedDeltaPerPicOrderCntCycle = 0;
        for (const int32_t offset : sps.offset_for_ref_frame) ExpectedDeltaPerPicOrderCntCycle += offset;
        // Damaged streams count high; the result has 32 bits anyway.
        expectedPicOrderCnt =
            int64_t(uint64_t((absFrameNum - 1) / cycle) * uint64_t(ExpectedDeltaPerPicOrderCntCycle));
        expectedPicOrderCnt = int32_t(expectedPicOrderCnt);
        // Whole cycles were multiplied above; this adds the begun one. With offsets 2 and 4 and
        // absFrameNum 4, one cycle gives 6 and the loop adds 2 + 4, so 12 in all.
        for (int64_t i = 0; i <= (absFrameNum - 1) % cycle; ++i) {
            expectedPicOrderCnt += sps.offset_for_ref_frame[size_t(i)];
        }
    }
    if (!slice.IsReference()) expectedPicOrderCnt += sps.offset_for_non_ref_pic;
    // The first delta moves both fields because bottom starts from top. The second applies to the
    // bottom of a frame alone, as a field has no second delta.
    top = expectedPicOrderCnt + slice.delta_pic_order_cnt[0];
    bottom = top + sps.offset_for_top_to_bottom_field;
    if (!slice.field_pic_flag) bottom += slice.delta_pic_order_cnt[1];
}

}  // namespace

void SetH264SequenceParameterSet(H264StreamInfo& info, H264SequenceParameterSet sps) {
    const bool halvesWidth = sps.chroma_format_idc == 1 || sps.chroma_format_idc == 2;
    const int64_t cropUnitX = halvesWidth ? 2 : 1;
    const int64_t fields = sps.frame_mbs_only_flag ? 1 : 2;
    // Cropping counts in chroma samples, and in lines of both fields where fields are allowed. An
    // interlaced 4:2:0 stream with 34 map units has 34 * 16 * 2 = 1088 lines; a bottom offset of 2
    // removes 2 * 4 = 8 and leaves 1080.
    const int64_t cropUnitY = (sps.chroma_format_idc == 1 ? 2 : 1) * fields;
    const int64_t codedWidth = (int64_t(sps.pic_width_in_mbs_minus1) + 1) * 16;
    const int64_t codedHeight = (int64_t(sps.pic_height_in_map_units_minus1) + 1) * 16 * fields;
    const int64_t width =
        codedWidth - cropUnitX * (int64_t(sps.frame_crop_left_offset) + sps.frame_crop_right_offset);
    const int64_t height =
        codedHeight - cropUnitY * (int64_t(sps.frame_crop_top_offset) + sps.frame_crop_bottom_offset);
    // Cropping that would leave nothing is ignored, for each dimension by itself.
    info.width = int32_t(width > 0 ? width : codedWidth);
    info.height = int32_t(height > 0 ? height : codedHeight);

    info.pixelRatio = PixelAspectOf(sps);
    const bool hasTiming = sps.timing_info_present_flag && sps.num_units_in_tick > 0 && sps.time_scale > 0;
    // A tick of the stream is normally a field, so a frame takes two, hence 180000 and not 90000:
    // 1001 / 60000 gives 3003.
    const double duration = hasTiming ? 180000.0 * sps.num_units_in_tick / sps.time_scale : 0;
    constexpr double kMinFrame = kTicksPerSecond / 300.0,
                     kMaxFrame = kTicksPerSecond * 10.0;  // else it is just a clock
    info.sequenceFrameDuration = duration >= kMinFrame && duration <= kMaxFrame ? duration : 0;
    // A pic_struct from an earlier set must not stretch the durations of a stream that no longer
    // sends it.
    if (!sps.pic_struct_present_flag) info.flags &= ~uint32_t(H264StreamInfo::kPictureTiming);
    info.sps = std::move(sps);
    // Must come last: without stream timing it judges by the height and the video format, so both
    // have to be those of the new set.
    info.frameDuration = PlainFrameDuration(info);
}

bool ParseH264SEI(std::span<const uint8_t> bytes, H264StreamInfo& info) {
    constexpr uint32_t kPictureTimingMessage = 1, kRecoveryPointMessage = 6;
    constexpr size_t kMaxSEIBytes = 4096;  // the timing comes early
    uint8_t rbsp[kMaxSEIBytes];
    CBitStream in(rbsp, RemoveEmulationPrevention(bytes, rbsp));
    bool foundAny = false;
    info.hasRecoveryPoint = false;
    while (in.BytesLeft() > 2) {  // more than the trailing bits
        const uint32_t payloadType = ReadSEINumber(in);
        const uint32_t payloadSize = ReadSEINumber(in);
        // A size beyond the end stops the walk, but messages read before it still count.
        if (payloadSize > in.BytesLeft()) break;
        if (payloadType == kPictureTimingMessage) {
            // Each message gets a reader confined to its payload. The outer reader then skips the
            // announced size, however much of it was understood.
            CBitStream message(rbsp + in.GetBytePosition(), payloadSize);
            if (!ReadPictureTiming(message, info)) return false;
        }
        if (payloadType == kRecoveryPointMessage) {
            CBitStream message(rbsp + in.GetBytePosition(), payloadSize);
            info.hasRecoveryPoint = true;
            info.recovery_frame_cnt = message.GetUE();
        }
        in.SkipBytes(payloadSize);
        foundAny = true;
    }
    return foundAny;
}

bool ParseH264SliceHeader(std::span<const uint8_t> bytes, uint8_t nalHeader, H264StreamInfo& info) {
    uint8_t rbsp[kMaxSliceHeaderBytes];
    CBitStream in(rbsp, RemoveEmulationPrevention(bytes, rbsp));
    // Filled on the side and stored at the end, so a header that fails leaves the previous slice
    // available for comparison.
    H264SliceHeader slice;
    slice.nalHeader = nalHeader;
    slice.first_mb_in_slice = in.GetUE();
    const uint32_t type = in.GetUE();
    slice.pic_parameter_set_id = in.GetUE();
    const H264PictureParameterSet* pps = FindPictureSet(info, slice.pic_parameter_set_id);
    if (!pps || type > 9 || slice.first_mb_in_slice == 0xFFFFFFFF) return false;
    const H264SequenceParameterSet* sps = FindSequenceSet(info, *pps);
    // The flag matters because an empty record already holds a default set with id 0, which a
    // picture set could match before any sequence set came.
    if (!sps || !(info.flags & H264StreamInfo::kSequenceParameterSet)) return false;

    slice.slice_type = int32_t(type % 5);
    if (sps->separate_colour_plane_flag) in.SkipBits(2);
    // The width depends on the sequence set: a value of 0 means 4 bits, so frame_num runs from 0
    // to 15. With the wrong set, everything behind this would be misread.
    slice.frame_num = in.GetBits(sps->log2_max_frame_num_minus4 + 4);
    if (!sps->frame_mbs_only_flag) {
        slice.field_pic_flag = in.GetBit();
        if (slice.field_pic_flag) slice.bottom_field_flag = in.GetBit();
    }
    if (slice.IsIDR()) slice.idr_pic_id = in.GetUE();
    const bool bottomDelta = pps->bottom_field_pic_order_in_frame_present_flag && !slice.field_pic_flag;
    if (sps->pic_order_cnt_type == 0) {
        slice.pic_order_cnt_lsb = in.GetBits(sps->log2_max_pic_order_cnt_lsb_minus4 + 4);
        if (bottomDelta) slice.delta_pic_order_cnt_bottom = in.GetSE();
    } else if (sps->pic_order_cnt_type == 1 && !sps->delta_pic_order_always_zero_flag) {
        slice.delta_pic_order_cnt[0] = in.GetSE();
        if (bottomDelta) slice.delta_pic_order_cnt[1] = in.GetSE();
    }
    if (pps->redundant_pic_cnt_present_flag) slice.redundant_pic_cnt = in.GetUE();
    // Slice data must follow the header, so running out of bits here means that the header was cut
    // off.
    if (in.BitsLeft() == 0) return false;
    // Reference marking is coded in reference slices only. This has to follow the elements above,
    // since it reads on from the same position.
    if (slice.IsReference()) slice.clearsReferences = ReadClearsReferences(in, *sps, *pps, slice);

    // Switches when the slice names another set than the one in force. The stored set is shared
    // and constant, so a copy is handed over.
    if (sps != &info.sps) SetH264SequenceParameterSet(info, H264SequenceParameterSet(*sps));
    // info.slice is still the slice before this one; it is replaced only after both comparisons.
    info.isFirstSlice = BeginsPicture(slice, info.slice, info.sps);
    if (info.isFirstSlice) {
        // Uses the pending mark before the next line renews it. A top field sets it, the matching
        // bottom field becomes the second and clears it, and the next top field starts a new
        // frame.
        info.isSecondField = info.firstFieldPending && IsOtherField(slice, info.slice);
        info.firstFieldPending = slice.field_pic_flag && !info.isSecondField;
        info.frameDuration = PlainFrameDuration(info) * RepeatFactor(info);
    }
    info.slice = slice;
    info.flags |= H264StreamInfo::kSliceHeader;
    return true;
}

void ComputeH264PictureOrderCount(H264StreamInfo& info) {
    // Further slices of a picture would advance the history again, so they leave the count as it
    // is.
    if (!info.isFirstSlice) return;
    const H264SliceHeader& slice = info.slice;
    H264StreamInfo::OrderState& order = info.order;
    int64_t msb = 0, top = 0, bottom = 0, frameNumOffset = 0;
    if (info.sps.pic_order_cnt_type == 0) {
        ComputeOrderType0(info, msb, top, bottom);
    } else {
        if (!slice.IsIDR()) {
            const int64_t MaxFrameNum = int64_t(1) << (info.sps.log2_max_frame_num_minus4 + 4);
            frameNumOffset =
                order.prevFrameNumOffset + (order.prevFrameNum > slice.frame_num ? MaxFrameNum : 0);
        }
        if (info.sps.pic_order_cnt_type == 1) {
            ComputeOrderType1(info, frameNumOffset, top, bottom);
        } else if (!slice.IsIDR()) {  // 8.2.1.3
            // Here output order is decoding order: a reference with frame number 3 gets 6, and a
            // picture that isn't one gets 5, so it falls between the references.
            top = bottom = 2 * (frameNumOffset + slice.frame_num) - (slice.IsReference() ? 0 : 1);
        }
    }
    // A frame counts by its earlier field, a single field by its own count.
    int64_t count = !slice.field_pic_flag ? std::min(top, bottom) : slice.bottom_field_flag ? bottom : top;

    if (slice.clearsReferences) {  // the picture counts as 0 from now on
        order.prevPicOrderCntMsb = 0;
        // What remains of the top count once the picture itself counts as 0: a frame with top 20
        // and bottom 18 leaves 2.
        order.prevPicOrderCntLsb = slice.bottom_field_flag ? 0 : top - count;
        order.prevFrameNum = order.prevFrameNumOffset = 0;
    } else {
        // Type 0 predicts from the last reference picture, so others must not touch these two. The
        // frame number below follows every picture.
        if (slice.IsReference()) {
            order.prevPicOrderCntMsb = msb;
            order.prevPicOrderCntLsb = slice.pic_order_cnt_lsb;
        }
        order.prevFrameNum = slice.frame_num;
        order.prevFrameNumOffset = frameNumOffset;
    }
    info.pictureOrderCount = slice.clearsReferences ? 0 : int32_t(count);
}

bool IsH264TopFieldFirst(const H264StreamInfo& info) {
    const H264SliceHeader& slice = info.slice;
    if (slice.field_pic_flag) return !slice.bottom_field_flag;
    // How much later the bottom field is shown than the top one. Positive means top first; only
    // when the counts are equal does the picture timing decide.
    const int64_t topToBottom =
        info.sps.pic_order_cnt_type == 1
            ? int64_t(info.sps.offset_for_top_to_bottom_field) + slice.delta_pic_order_cnt[1]
            : slice.delta_pic_order_cnt_bottom;
    if (topToBottom != 0) return topToBottom > 0;
    if (!(info.flags & H264StreamInfo::kPictureTiming)) return true;
    // The values 2, 4 and 6 are the ones that begin with a bottom field.
    return info.pic_struct != 2 && info.pic_struct != 4 && info.pic_struct != 6;
}

bool ParseH264Unit(std::span<const uint8_t> unit, H264StreamInfo& info) {
    // The unit must have at least its header byte; nothing here checks that.
    const uint8_t header = unit[0];
    const auto body = unit.subspan(1);
    switch (header & 0x1F) {
        case kSPS:
            ParseH264SPS(body, info);
            break;
        case kPPS:
            ParseH264PPS(body, info);
            break;
        case kSEI:
            ParseH264SEI(body, info);
            break;
        case kDelimiter:
            if (!body.empty()) info.primary_pic_type = body[0] >> 5;
            info.flags |= H264StreamInfo::kAccessUnitDelimiter;
            break;
        case kSlice:
        case kPartitionA:
        case kIDRSlice:
            // False for parameter sets and SEI too, even when they were read well, so the result
            // can't serve as an error check for them.
            if (!ParseH264SliceHeader(body, header, info)) return false;
            ComputeH264PictureOrderCount(info);
            return true;
        default:
            break;
    }
    return false;
}

OSStatus ParseH264AccessUnit(std::span<const uint8_t> bytes, H264StreamInfo& info) {
    NALUnitWalker units(TrimFill(bytes));
    while (const auto unit = units.Next()) ParseH264Unit(*unit, info);
    constexpr uint32_t kBoth = H264StreamInfo::kSequenceParameterSet | H264StreamInfo::kPictureParameterSet;
    // The flags persist in the record, so parameter sets from an earlier call count as seen.
    return (info.flags & kBoth) == kBoth ? noErr : kErrNoUsableStream;
}

H264SliceType GetH264SliceType(std::span<const uint8_t> bytes, const H264StreamInfo& info) {
    uint8_t rbsp[32];
    CBitStream in(rbsp, RemoveEmulationPrevention(bytes, rbsp));
    H264SliceType result;
    result.first_mb_in_slice = in.GetUE();
    const uint32_t type = in.GetUE();
    if (type > 9 || result.first_mb_in_slice == 0xFFFFFFFF || in.BitsLeft() == 0) return {};
    result.type = int32_t(type % 5);

    const H264PictureParameterSet* pps = FindPictureSet(info, in.GetUE());
    const H264SequenceParameterSet* sps = pps ? FindSequenceSet(info, *pps) : nullptr;
    if (!sps || sps->frame_mbs_only_flag) return result;
    // Skips the colour plane and frame_num to reach the field flag. This needs the exact widths
    // from the sequence set, so without one the function has already returned.
    in.SkipBits((sps->separate_colour_plane_flag ? 2 : 0) + sps->log2_max_frame_num_minus4 + 4);
    result.isField = in.GetBit();
    result.isBottomField = result.isField && in.GetBit();
    return result;
}

bool H264ProfileHasChromaFormat(int32_t profile_idc) {
    constexpr int32_t kHighFamily[] = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135};
    return std::find(std::begin(kHighFamily), std::end(kHighFamily), profile_idc) != std::end(kHighFamily);
}

bool IsH264PALStream(const H264StreamInfo& info) {
    if (info.sps.vui_parameters_present_flag && info.sps.video_signal_type_present_flag) {
        // A declared format decides before the height does, so a stream marked 2 isn't taken for
        // 625 lines even at 576.
        if (info.sps.video_format == 1) return true;
        if (info.sps.video_format == 2) return false;
    }
    return info.height == 576 || info.height == 288;
}

H264AspectRatio GetH264AspectRatioIdc(double pixelRatio) {
    // Written this way round so that NaN is refused as well.
    if (!(pixelRatio > 0)) return {};
    // Starts at 1 because entry 0 has no size and would divide zero by zero.
    for (uint8_t idc = 1; idc < std::size(kSampleAspects); ++idc) {
        const SampleAspect aspect = kSampleAspects[idc];
        if (std::abs(double(aspect.height) / aspect.width - pixelRatio) < 1e-5) {
            return {idc, aspect.width, aspect.height};
        }
    }
    // The simplest fraction that is exact for every usual shape.
    H264AspectRatio best{255, 1, 1};
    double bestError = std::abs(1 - pixelRatio);
    for (int width = 1; width < 4096 && bestError > 1e-9; ++width) {
        const double height = std::round(pixelRatio * width);
        if (height < 1 || height > 65535) continue;
        const double error = std::abs(height / width - pixelRatio);
        // Only a real improvement replaces the best, so the smallest width wins among equals. For
        // 1.5, width 1 rounds to 2 and is no better than 1:1; width 2 gives height 3 exactly and
        // ends the search.
        if (error < bestError) {
            best = {255, uint16_t(width), uint16_t(height)};
            bestError = error;
        }
    }
    return best;
}
