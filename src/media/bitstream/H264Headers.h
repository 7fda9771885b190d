// Headers of H.264 video (ITU-T H.264, ISO/IEC 14496-10): parameter sets, SEI and slice headers.
#pragma once

#include "core/BitStream.h"
#include "core/Status.h"

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <vector>

/// Annex E.1.2
struct H264HRDParameters {
    struct CPB {
        uint32_t bit_rate_value_minus1 = 0;
        uint32_t cpb_size_value_minus1 = 0;
        bool cbr_flag = false;
    };
    uint8_t bit_rate_scale = 0;
    uint8_t cpb_size_scale = 0;
    std::vector<CPB> cpb;  // cpb_cnt_minus1 + 1 of them
    uint8_t initial_cpb_removal_delay_length_minus1 = 23;
    uint8_t cpb_removal_delay_length_minus1 = 23;
    uint8_t dpb_output_delay_length_minus1 = 23;
    uint8_t time_offset_length = 24;
};

/// Every element of a sequence parameter set, so that it can be written again.
struct H264SequenceParameterSet {
    uint8_t profile_idc = 0;
    uint8_t constraint_set_flags = 0;  // the whole byte behind profile_idc
    uint8_t level_idc = 0;
    uint32_t seq_parameter_set_id = 0;

    uint32_t chroma_format_idc = 1;
    bool separate_colour_plane_flag = false;
    uint32_t bit_depth_luma_minus8 = 0;
    uint32_t bit_depth_chroma_minus8 = 0;
    bool qpprime_y_zero_transform_bypass_flag = false;
    bool seq_scaling_matrix_present_flag = false;
    struct ScalingList {
        bool present = false;
        std::vector<int8_t> delta_scale;  // as coded
    };
    std::vector<ScalingList> scalingLists;

    uint32_t log2_max_frame_num_minus4 = 0;
    uint32_t pic_order_cnt_type = 0;
    uint32_t log2_max_pic_order_cnt_lsb_minus4 = 0;
    bool delta_pic_order_always_zero_flag = false;
    int32_t offset_for_non_ref_pic = 0;
    int32_t offset_for_top_to_bottom_field = 0;
    std::vector<int32_t> offset_for_ref_frame;
    uint32_t max_num_ref_frames = 0;
    bool gaps_in_frame_num_value_allowed_flag = false;
    uint32_t pic_width_in_mbs_minus1 = 0;
    uint32_t pic_height_in_map_units_minus1 = 0;
    bool frame_mbs_only_flag = true;
    bool mb_adaptive_frame_field_flag = false;
    bool direct_8x8_inference_flag = false;
    bool frame_cropping_flag = false;
    uint32_t frame_crop_left_offset = 0;
    uint32_t frame_crop_right_offset = 0;
    uint32_t frame_crop_top_offset = 0;
    uint32_t frame_crop_bottom_offset = 0;

    bool vui_parameters_present_flag = false;
    bool aspect_ratio_info_present_flag = false;
    uint8_t aspect_ratio_idc = 0;
    uint16_t sar_width = 0;
    uint16_t sar_height = 0;
    bool overscan_info_present_flag = false;
    bool overscan_appropriate_flag = false;
    bool video_signal_type_present_flag = false;
    uint8_t video_format = 5;
    bool video_full_range_flag = false;
    bool colour_description_present_flag = false;
    uint8_t colour_primaries = 2;
    uint8_t transfer_characteristics = 2;
    uint8_t matrix_coefficients = 2;
    bool chroma_loc_info_present_flag = false;
    uint32_t chroma_sample_loc_type_top_field = 0;
    uint32_t chroma_sample_loc_type_bottom_field = 0;
    bool timing_info_present_flag = false;
    uint32_t num_units_in_tick = 0;
    uint32_t time_scale = 0;
    bool fixed_frame_rate_flag = false;
    bool nal_hrd_parameters_present_flag = false;
    H264HRDParameters nal_hrd;
    bool vcl_hrd_parameters_present_flag = false;
    H264HRDParameters vcl_hrd;
    bool low_delay_hrd_flag = false;
    bool pic_struct_present_flag = false;
    bool bitstream_restriction_flag = false;
    bool motion_vectors_over_pic_boundaries_flag = true;
    uint32_t max_bytes_per_pic_denom = 2;
    uint32_t max_bits_per_mb_denom = 1;
    uint32_t log2_max_mv_length_horizontal = 16;
    uint32_t log2_max_mv_length_vertical = 16;
    uint32_t max_num_reorder_frames = 0;
    uint32_t max_dec_frame_buffering = 0;

    std::vector<uint8_t> nalUnit;  // as it came, with its header byte
};

/// What slice headers need of a picture parameter set.
struct H264PictureParameterSet {
    uint32_t pic_parameter_set_id = 0;
    uint32_t seq_parameter_set_id = 0;
    bool entropy_coding_mode_flag = false;
    bool bottom_field_pic_order_in_frame_present_flag = false;
    uint32_t num_ref_idx_l0_default_active_minus1 = 0;
    uint32_t num_ref_idx_l1_default_active_minus1 = 0;
    bool weighted_pred_flag = false;
    uint32_t weighted_bipred_idc = 0;
    bool redundant_pic_cnt_present_flag = false;

    std::vector<uint8_t> nalUnit;  // as it came, with its header byte
};

struct H264SliceHeader {
    uint8_t nalHeader = 0;  // reference bits 0x60, type in the low five
    uint32_t first_mb_in_slice = 0;
    int32_t slice_type = -1;  // modulo 5: 0 P, 1 B, 2 I, 3 SP, 4 SI
    uint32_t pic_parameter_set_id = 0;
    uint32_t frame_num = 0;
    bool field_pic_flag = false;
    bool bottom_field_flag = false;
    uint32_t idr_pic_id = 0;
    uint32_t pic_order_cnt_lsb = 0;
    int32_t delta_pic_order_cnt_bottom = 0;
    std::array<int32_t, 2> delta_pic_order_cnt{};
    uint32_t redundant_pic_cnt = 0;
    bool clearsReferences = false;  // memory_management_control_operation 5

    bool IsIDR() const { return (nalHeader & 0x1F) == 5; }
    bool IsReference() const { return (nalHeader & 0x60) != 0; }
};

/// Everything the headers told so far; its user keeps it from unit to unit.
struct H264StreamInfo {
    enum Flags : uint32_t {
        kSequenceParameterSet = 1,
        kPictureParameterSet = 4,
        kSliceHeader = 8,
        kAccessUnitDelimiter = 0x20,
        kPictureTiming = 0x80,  // picture timing with pic_struct
    };
    uint32_t flags = 0;

    H264SequenceParameterSet
        sps;  // the one in force: the last that came, or the one that the last slice names
    std::map<uint32_t, std::shared_ptr<const H264SequenceParameterSet>> sequenceSets;
    std::map<uint32_t, std::shared_ptr<const H264PictureParameterSet>> pictureSets;

    int32_t width = 0;  // after cropping
    int32_t height = 0;
    double pixelRatio = 1.0;           // height of a pixel divided by its width
    double sequenceFrameDuration = 0;  // ticks of a plain frame, 0 when the stream doesn't tell
    double frameDuration = 0;  // ticks of the current picture with its repeats, never 0 behind a sequence set

    int32_t primary_pic_type = 0;     // of the access unit delimiter, whose one byte callers read themselves
    int32_t pic_struct = 0;           // of the last picture timing
    bool hasRecoveryPoint = false;    // in the last SEI unit
    uint32_t recovery_frame_cnt = 0;  // of the last recovery point

    H264SliceHeader slice;          // the last one
    bool isFirstSlice = false;      // the last slice begins a coded picture: a frame or a field
    bool isSecondField = false;     // … which is the second field of a frame
    int32_t pictureOrderCount = 0;  // 0 for a picture that clears all references: order starts anew there

    bool firstFieldPending = false;  // a field waits for its other half

    /// What the next picture order count depends on.
    struct OrderState {
        int64_t prevPicOrderCntMsb = 0;
        int64_t prevPicOrderCntLsb = 0;
        int64_t prevFrameNum = 0;
        int64_t prevFrameNumOffset = 0;
    } order;
};

// They take one NAL unit behind its header byte, up to the next start code, with its emulation-prevention
// bytes, and leave the record as it was when they answer false.
bool ParseH264SPS(std::span<const uint8_t> bytes, H264StreamInfo& info);
bool ParseH264PPS(std::span<const uint8_t> bytes, H264StreamInfo& info);
bool ParseH264SEI(std::span<const uint8_t> bytes, H264StreamInfo& info);
bool ParseH264SliceHeader(std::span<const uint8_t> bytes, uint8_t nalHeader, H264StreamInfo& info);

/// Puts a set in force, with the picture size, pixel shape and durations that follow from it.
void SetH264SequenceParameterSet(H264StreamInfo& info, H264SequenceParameterSet sps);

/// Behind the first slice header of each picture: pictureOrderCount, by clause 8.2.1.
void ComputeH264PictureOrderCount(H264StreamInfo& info);

/// Any NAL unit, with its header byte. True for a slice whose header could be read.
bool ParseH264Unit(std::span<const uint8_t> unit, H264StreamInfo& info);

/// Walks the units behind start codes; 0 when both kinds of parameter sets were seen, else
/// kErrNoUsableStream.
OSStatus ParseH264AccessUnit(std::span<const uint8_t> bytes, H264StreamInfo& info);

/// The beginning of a slice behind its NAL header byte; type -1 when it doesn't fit in. A record without
/// parameter sets reads the first two elements only and takes the slice for one of a frame.
struct H264SliceType {
    int32_t type = -1;  // 0 P, 1 B, 2 I, 3 SP, 4 SI
    uint32_t first_mb_in_slice = 0;
    bool isField = false;
    bool isBottomField = false;
};
H264SliceType GetH264SliceType(std::span<const uint8_t> bytes, const H264StreamInfo& info);

/// The High family: profiles whose sequence parameter set carries chroma_format_idc.
bool H264ProfileHasChromaFormat(int32_t profile_idc);
/// Behind a frame's first slice header. Where the order counts of its fields contradict the picture timing,
/// they are right.
bool IsH264TopFieldFirst(const H264StreamInfo& info);
/// A 625-line stream.
bool IsH264PALStream(const H264StreamInfo& info);

/// The code for a pixel shape (height divided by width): one of the table, else 255 with a sample aspect.
struct H264AspectRatio {
    uint8_t aspect_ratio_idc = 0;
    uint16_t sar_width = 0;
    uint16_t sar_height = 0;
};
H264AspectRatio GetH264AspectRatioIdc(double pixelRatio);

/// The set as a NAL unit with header byte and emulation-prevention bytes.
std::vector<uint8_t> WriteH264SequenceParameterSet(const H264SequenceParameterSet& sps);
