// Sequence and picture parameter sets. The syntax of the sequence set is written down once and serves both
// ways: the functions from ScalingListSyntax on take a reader or a writer.
#include "media/bitstream/H264Headers.h"
#include "media/bitstream/StartCodes.h"

#include <algorithm>
#include <bit>

namespace {

constexpr size_t kMaxBytes = 8192;  // more than the longest valid set has

// Reads each field into the variable it is given. Errors are gathered in valid_ rather than
// returned, so the syntax functions run on to their end and the caller asks IsValid() once.
class SyntaxReader {
public:
    static constexpr bool kReads = true;

    explicit SyntaxReader(CBitStream& in) : in_(in) {}
    template <class T>
    void u(unsigned bits, T& value) {
        value = T(in_.GetBits(bits));
    }
    // A code above the limit makes the reader invalid for good, but the value is still clamped.
    // With a limit of 31, a code of 40 gives 31, so the counts that size vectors and loops stay
    // bounded even in damaged data.
    template <class T>
    void ue(T& value, uint32_t most = 0xFFFFFFFE) {
        const uint32_t code = in_.GetUE();
        valid_ = valid_ && code <= most;
        value = T(std::min(code, most));
    }
    template <class T>
    void se(T& value) {
        value = T(in_.GetSE());
    }
    bool IsValid() const { return valid_; }

private:
    CBitStream& in_;
    bool valid_ = true;
};

// Has the same calls as SyntaxReader, so that one syntax function fits both. It takes values
// instead of references and ignores the limit of ue, which matters only for reading.
class SyntaxWriter {
public:
    static constexpr bool kReads = false;

    explicit SyntaxWriter(CBitStream& out) : out_(out) {}
    void u(unsigned bits, uint32_t value) { out_.PutBits(bits, value); }
    // Exp-Golomb: value + 1 in binary, behind one zero fewer than it has digits. 4 becomes 5, or
    // 101, and is written as 00101; 0 is the single bit 1. The value must be below 0xFFFFFFFF, or
    // value + 1 wraps to 0.
    void ue(uint32_t value, uint32_t = 0) {
        const unsigned bits = unsigned(std::bit_width(value + 1));
        if (bits > 1) out_.PutBits(bits - 1, 0);
        out_.PutBits(bits, value + 1);
    }
    // Signed values alternate: 0, 1, -1, 2, -2 become the codes 0, 1, 2, 3, 4.
    void se(int32_t value) { ue(value > 0 ? uint32_t(value) * 2 - 1 : uint32_t(-int64_t(value)) * 2); }
    bool IsValid() const { return true; }

private:
    CBitStream& out_;
};

// 7.3.2.1.1.1. Coded are the steps from value to value, until one makes the value 0.
template <class IO>
void ScalingListSyntax(IO& io, H264SequenceParameterSet::ScalingList& list, size_t size) {
    io.u(1, list.present);
    if (!list.present) return;
    int32_t lastScale = 8;
    for (size_t j = 0; j < size; ++j) {
        // The reader can't know the number of steps beforehand and grows the list one by one. The
        // writer has just the steps that were stored and must not index behind them.
        if constexpr (IO::kReads) {
            list.delta_scale.push_back(0);
        } else if (j == list.delta_scale.size()) {
            return;
        }
        io.se(list.delta_scale[j]);
        // Adding 256 keeps the dividend from going negative for steps down to -256. From 8, a step
        // of -20 gives 244 and a step of -8 gives 0, which ends the list.
        lastScale = (lastScale + list.delta_scale[j] + 256) % 256;
        if (lastScale == 0) return;
    }
}

// E.1.2
template <class IO>
void HRDSyntax(IO& io, H264HRDParameters& hrd) {
    // For reading, this start value is overwritten at once. For writing, cpb must hold at least
    // one entry, since the size 0 would wrap around.
    uint32_t cpb_cnt_minus1 = uint32_t(hrd.cpb.size()) - 1;
    io.ue(cpb_cnt_minus1, 31);
    io.u(4, hrd.bit_rate_scale);
    io.u(4, hrd.cpb_size_scale);
    // The vector gets its size between the count and the entries, so the loop below serves both
    // directions.
    if constexpr (IO::kReads) hrd.cpb.resize(cpb_cnt_minus1 + 1);
    for (H264HRDParameters::CPB& cpb : hrd.cpb) {
        io.ue(cpb.bit_rate_value_minus1);
        io.ue(cpb.cpb_size_value_minus1);
        io.u(1, cpb.cbr_flag);
    }
    io.u(5, hrd.initial_cpb_removal_delay_length_minus1);
    io.u(5, hrd.cpb_removal_delay_length_minus1);
    io.u(5, hrd.dpb_output_delay_length_minus1);
    io.u(5, hrd.time_offset_length);
}

// E.1.1
template <class IO>
void VUISyntax(IO& io, H264SequenceParameterSet& s) {
    io.u(1, s.aspect_ratio_info_present_flag);
    if (s.aspect_ratio_info_present_flag) {
        io.u(8, s.aspect_ratio_idc);
        // Only the value 255 is followed by a ratio of its own; the other values are numbers of
        // fixed ratios.
        if (s.aspect_ratio_idc == 255) {
            io.u(16, s.sar_width);
            io.u(16, s.sar_height);
        }
    }
    io.u(1, s.overscan_info_present_flag);
    if (s.overscan_info_present_flag) io.u(1, s.overscan_appropriate_flag);
    io.u(1, s.video_signal_type_present_flag);
    if (s.video_signal_type_present_flag) {
        io.u(3, s.video_format);
        io.u(1, s.video_full_range_flag);
        io.u(1, s.colour_description_present_flag);
        if (s.colour_description_present_flag) {
            io.u(8, s.colour_primaries);
            io.u(8, s.transfer_characteristics);
            io.u(8, s.matrix_coefficients);
        }
    }
    io.u(1, s.chroma_loc_info_present_flag);
    if (s.chroma_loc_info_present_flag) {
        io.ue(s.chroma_sample_loc_type_top_field);
        io.ue(s.chroma_sample_loc_type_bottom_field);
    }
    io.u(1, s.timing_info_present_flag);
    if (s.timing_info_present_flag) {
        io.u(32, s.num_units_in_tick);
        io.u(32, s.time_scale);
        io.u(1, s.fixed_frame_rate_flag);
    }
    io.u(1, s.nal_hrd_parameters_present_flag);
    if (s.nal_hrd_parameters_present_flag) HRDSyntax(io, s.nal_hrd);
    io.u(1, s.vcl_hrd_parameters_present_flag);
    if (s.vcl_hrd_parameters_present_flag) HRDSyntax(io, s.vcl_hrd);
    // Coded once behind both HRD parts, if at least one of them is there.
    if (s.nal_hrd_parameters_present_flag || s.vcl_hrd_parameters_present_flag) io.u(1, s.low_delay_hrd_flag);
    io.u(1, s.pic_struct_present_flag);
    io.u(1, s.bitstream_restriction_flag);
    if (s.bitstream_restriction_flag) {
        io.u(1, s.motion_vectors_over_pic_boundaries_flag);
        io.ue(s.max_bytes_per_pic_denom);
        io.ue(s.max_bits_per_mb_denom);
        io.ue(s.log2_max_mv_length_horizontal);
        io.ue(s.log2_max_mv_length_vertical);
        io.ue(s.max_num_reorder_frames);
        io.ue(s.max_dec_frame_buffering);
    }
}

template <class IO>
void HighProfileSyntax(IO& io, H264SequenceParameterSet& s) {
    io.ue(s.chroma_format_idc, 3);
    if (s.chroma_format_idc == 3) io.u(1, s.separate_colour_plane_flag);
    io.ue(s.bit_depth_luma_minus8, 6);
    io.ue(s.bit_depth_chroma_minus8, 6);
    io.u(1, s.qpprime_y_zero_transform_bypass_flag);
    io.u(1, s.seq_scaling_matrix_present_flag);
    if (!s.seq_scaling_matrix_present_flag) return;
    // Six lists of 16 values come first, then those of 64: two of them, or six for
    // chroma_format_idc 3. The writer goes by the number of lists stored.
    if constexpr (IO::kReads) s.scalingLists.resize(s.chroma_format_idc == 3 ? 12 : 8);
    for (size_t i = 0; i < s.scalingLists.size(); ++i)
        ScalingListSyntax(io, s.scalingLists[i], i < 6 ? 16 : 64);
}

template <class IO>
void PictureOrderSyntax(IO& io, H264SequenceParameterSet& s) {
    io.ue(s.pic_order_cnt_type, 2);
    // Type 2 has no further fields, as the order then follows from the frame numbers.
    if (s.pic_order_cnt_type == 0) {
        io.ue(s.log2_max_pic_order_cnt_lsb_minus4, 12);
    } else if (s.pic_order_cnt_type == 1) {
        io.u(1, s.delta_pic_order_always_zero_flag);
        io.se(s.offset_for_non_ref_pic);
        io.se(s.offset_for_top_to_bottom_field);
        // The count isn't a field of the struct; the size of the vector stands for it, so the two
        // can't disagree when writing.
        uint32_t num_ref_frames_in_pic_order_cnt_cycle = uint32_t(s.offset_for_ref_frame.size());
        io.ue(num_ref_frames_in_pic_order_cnt_cycle, 255);
        if constexpr (IO::kReads) s.offset_for_ref_frame.resize(num_ref_frames_in_pic_order_cnt_cycle);
        for (int32_t& offset : s.offset_for_ref_frame) io.se(offset);
    }
}

// 7.3.2.1.1
template <class IO>
void SequenceParameterSetSyntax(IO& io, H264SequenceParameterSet& s) {
    constexpr uint32_t kMaxMacroblocks = 4096;  // in one direction
    // The order of the calls is the order of the bits, so a line moved or left out shifts
    // everything behind it, for reader and writer alike. The VUI flag is left to the callers,
    // because ParseH264SPS must check the set before it goes on to the VUI.
    io.u(8, s.profile_idc);
    io.u(8, s.constraint_set_flags);
    io.u(8, s.level_idc);
    io.ue(s.seq_parameter_set_id, 31);
    // In other profiles these fields aren't coded, and the struct keeps the values it had.
    if (H264ProfileHasChromaFormat(s.profile_idc)) HighProfileSyntax(io, s);
    io.ue(s.log2_max_frame_num_minus4, 12);
    PictureOrderSyntax(io, s);
    io.ue(s.max_num_ref_frames, 32);
    io.u(1, s.gaps_in_frame_num_value_allowed_flag);
    io.ue(s.pic_width_in_mbs_minus1, kMaxMacroblocks - 1);
    io.ue(s.pic_height_in_map_units_minus1, kMaxMacroblocks - 1);
    io.u(1, s.frame_mbs_only_flag);
    if (!s.frame_mbs_only_flag) io.u(1, s.mb_adaptive_frame_field_flag);
    io.u(1, s.direct_8x8_inference_flag);
    io.u(1, s.frame_cropping_flag);
    if (s.frame_cropping_flag) {
        io.ue(s.frame_crop_left_offset);
        io.ue(s.frame_crop_right_offset);
        io.ue(s.frame_crop_top_offset);
        io.ue(s.frame_crop_bottom_offset);
    }
}

// Takes the bytes behind the header, with their emulation prevention still in place. Zeros at the
// end are padding, as a unit's last byte is never 0. Without bytes, the header alone remains.
std::vector<uint8_t> CopyNALUnit(uint8_t header, std::span<const uint8_t> bytes) {
    while (!bytes.empty() && bytes.back() == 0) bytes = bytes.first(bytes.size() - 1);
    std::vector<uint8_t> unit(1 + bytes.size(), header);
    std::copy(bytes.begin(), bytes.end(), unit.begin() + 1);
    return unit;
}

// 7.3.2.2, the part for several slice groups
void SkipSliceGroups(CBitStream& in, uint32_t num_slice_groups_minus1) {
    // Nothing is kept; the point is to leave the reader at the field behind the groups. Type 1 has
    // no data of its own.
    const uint32_t slice_group_map_type = in.GetUE();
    if (slice_group_map_type == 0) {
        for (uint32_t i = 0; i <= num_slice_groups_minus1; ++i) in.GetUE();
    } else if (slice_group_map_type == 2) {
        // Two corners for each group but the last, which takes what remains.
        for (uint32_t i = 0; i < num_slice_groups_minus1 * 2; ++i) in.GetUE();
    } else if (slice_group_map_type >= 3 && slice_group_map_type <= 5) {
        in.SkipBits(1);
        in.GetUE();
    } else if (slice_group_map_type == 6) {
        // One group number per map unit, in as many bits as the highest number needs: 3 bits for
        // num_slice_groups_minus1 4. The product can exceed 32 bits, hence uint64_t.
        const uint64_t pic_size_in_map_units = uint64_t(in.GetUE()) + 1;
        in.SkipBits(pic_size_in_map_units * unsigned(std::bit_width(num_slice_groups_minus1)));
    }
}

}  // namespace

// The bytes begin behind the unit's header, with profile_idc. On failure info stays as it was,
// because it is touched only after the last check.
bool ParseH264SPS(std::span<const uint8_t> bytes, H264StreamInfo& info) {
    std::vector<uint8_t> rbsp(std::min(bytes.size(), kMaxBytes));
    rbsp.resize(RemoveEmulationPrevention(bytes, rbsp));
    CBitStream in(rbsp);
    SyntaxReader reader(in);
    H264SequenceParameterSet sps;
    SequenceParameterSetSyntax(reader, sps);
    reader.u(1, sps.vui_parameters_present_flag);
    // A complete set still has its stop bit here, so no bits left means that it was cut off. This
    // has to be asked before the VUI, where running out is forgiven.
    if (!reader.IsValid() || in.BitsLeft() == 0) return false;

    // The restriction is the last part of the VUI, so it is the part dropped when the data end
    // early. The rest of the set is still taken.
    if (sps.vui_parameters_present_flag) {
        VUISyntax(reader, sps);
        // Some encoders leave out the end.
        if (!reader.IsValid() || in.BitsLeft() == 0) sps.bitstream_restriction_flag = false;
    }
    sps.nalUnit = CopyNALUnit(0x67, bytes);
    // The stored copy must be made before sps is moved away in the next call. A new object takes
    // the place of an old one with the same id, so whoever holds the old pointer keeps the old
    // set.
    info.sequenceSets[sps.seq_parameter_set_id] = std::make_shared<H264SequenceParameterSet>(sps);
    SetH264SequenceParameterSet(info, std::move(sps));
    info.flags |= H264StreamInfo::kSequenceParameterSet;
    return true;
}

// Builds the unit from the fields alone and doesn't look at sps.nalUnit, so changed fields take
// effect.
std::vector<uint8_t> WriteH264SequenceParameterSet(const H264SequenceParameterSet& sps) {
    std::vector<uint8_t> rbsp(kMaxBytes);
    CBitStream out(rbsp.data(), rbsp.size());
    SyntaxWriter writer(out);
    // The syntax functions take the set by mutable reference for the reader's sake, hence the
    // copy.
    H264SequenceParameterSet copy = sps;
    SequenceParameterSetSyntax(writer, copy);
    writer.u(1, copy.vui_parameters_present_flag);
    if (copy.vui_parameters_present_flag) VUISyntax(writer, copy);
    writer.u(1, 1);  // rbsp_stop_one_bit
    out.ByteAlign();

    // The header goes in first, and the payload is escaped behind it, so that no start code can
    // appear inside.
    std::vector<uint8_t> unit{0x67};
    AppendWithEmulationPrevention({rbsp.data(), out.GetBytePosition()}, unit);
    return unit;
}

bool ParseH264PPS(std::span<const uint8_t> bytes, H264StreamInfo& info) {
    std::vector<uint8_t> rbsp(std::min(bytes.size(), kMaxBytes));
    rbsp.resize(RemoveEmulationPrevention(bytes, rbsp));
    CBitStream in(rbsp);
    // Filled on the side and stored only at the end, so a set that is refused leaves an earlier
    // one with its id in place. The sequence set it names isn't looked up, so it may still be to
    // come.
    auto pps = std::make_shared<H264PictureParameterSet>();
    pps->pic_parameter_set_id = in.GetUE();
    pps->seq_parameter_set_id = in.GetUE();
    if (pps->pic_parameter_set_id > 255 || pps->seq_parameter_set_id > 31) return false;
    pps->entropy_coding_mode_flag = in.GetBit();
    pps->bottom_field_pic_order_in_frame_present_flag = in.GetBit();
    const uint32_t num_slice_groups_minus1 = in.GetUE();
    if (num_slice_groups_minus1 > 7) return false;
    if (num_slice_groups_minus1 > 0) SkipSliceGroups(in, num_slice_groups_minus1);
    pps->num_ref_idx_l0_default_active_minus1 = in.GetUE();
    pps->num_ref_idx_l1_default_active_minus1 = in.GetUE();
    if (pps->num_ref_idx_l0_default_active_minus1 > 31 || pps->num_ref_idx_l1_default_active_minus1 > 31)
        return false;
    pps->weighted_pred_flag = in.GetBit();
    pps->weighted_bipred_idc = in.GetBits(2);
    // Read only to get past them, as their length depends on their values.
    for (int i = 0; i < 3; ++i) in.GetSE();  // pic_init_qp, pic_init_qs, chroma_qp_index_offset
    in.SkipBits(2);  // deblocking_filter_control_present_flag, constrained_intra_pred_flag
    pps->redundant_pic_cnt_present_flag = in.GetBit();
    if (in.BitsLeft() == 0) return false;

    pps->nalUnit = CopyNALUnit(0x68, bytes);
    // std::move is only a cast here, so the index is still read from pps before the assignment
    // empties it.
    info.pictureSets[pps->pic_parameter_set_id] = std::move(pps);
    info.flags |= H264StreamInfo::kPictureParameterSet;
    return true;
}
