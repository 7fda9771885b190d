// Streams that no free encoder writes, of grey pictures of one macroblock: field pairs, and unusual orders.
#pragma once

#include "media/bitstream/H264Headers.h"
#include "support/BitWriter.h"

#include <cstdint>
#include <vector>

namespace field_video {

/// MPEG-2, 16 x 32, key frames of an I field and another I field.
inline std::vector<uint8_t> MakeMPEG2(int frames, bool topFirst) {
    std::vector<uint8_t> stream;
    AppendUnit(stream, 0xB3,
               BitWriter()
                   .Bits(12, 16)
                   .Bits(12, 32)
                   .Bits(4, 1)
                   .Bits(4, 3)
                   .Bits(18, 1000)
                   .Bits(1, 1)
                   .Bits(10, 20)
                   .Bits(3, 0));
    AppendUnit(stream, 0xB5,
               BitWriter()
                   .Bits(4, 1)
                   .Bits(8, 0x48)
                   .Bits(1, 0)
                   .Bits(2, 1)
                   .Bits(4, 0)
                   .Bits(12, 0)
                   .Bits(1, 1)
                   .Bits(8, 0)
                   .Bits(8, 0));
    for (int field = 0; field < frames * 2; ++field) {
        const bool isTop = (field % 2 == 0) == topFirst;
        AppendUnit(stream, 0x00,
                   BitWriter().Bits(10, uint32_t(field / 2)).Bits(3, 1).Bits(16, 0xFFFF).Bits(1, 0));
        AppendUnit(stream, 0xB5,
                   BitWriter().Bits(4, 8).Bits(16, 0xFFFF).Bits(2, 0).Bits(2, isTop ? 1 : 2).Bits(10, 0));
        BitWriter slice;
        slice.Bits(5, 2).Bits(1, 0).Bits(2, 3);  // quantiser_scale_code; macroblock address and type
        for (int block = 0; block < 4; ++block) slice.Bits(5, 0b10010);
        for (int block = 0; block < 2; ++block) slice.Bits(4, 0b0010);
        AppendUnit(stream, 0x01, slice);
    }
    return stream;
}

/// The set, and a picture parameter set with nothing special in it.
inline void AppendH264ParameterSets(std::vector<uint8_t>& stream, const H264SequenceParameterSet& sps) {
    const std::vector<uint8_t> set = WriteH264SequenceParameterSet(sps);
    stream.insert(stream.end(), {0, 0, 0, 1});
    stream.insert(stream.end(), set.begin(), set.end());
    BitWriter pps;
    pps.UE(0).UE(0).Bits(2, 0).UE(0).UE(0).UE(0).Bits(3, 0).UE(0).UE(0).UE(0).Bits(3, 0).Bits(1, 1);
    AppendUnit(stream, 0x68, pps);
}

/// What follows the slice header: one uncompressed macroblock. Its columns are the bits of the number, as in
/// numbered clips.
inline void AppendH264Macroblock(BitWriter& slice, int number = 0) {
    slice.UE(25).Align();
    for (int sample = 0; sample < 256; ++sample)
        slice.Bits(8, number >> sample % 16 * 10 / 16 & 1 ? 235 : 16);
    for (int sample = 0; sample < 128; ++sample) slice.Bits(8, 128);
    slice.Bits(1, 1);
}

/// H.264, 16 x 32, pairs of an IDR field and a non-IDR field. With `clears` only the first pair has an IDR
/// field, and those of the others clear the references (memory_management_control_operation 5).
inline std::vector<uint8_t> MakeH264(int frames, bool topFirst, bool clears = false) {
    std::vector<uint8_t> stream;
    H264SequenceParameterSet sps;
    sps.profile_idc = 77;
    sps.level_idc = 30;
    sps.max_num_ref_frames = 1;
    sps.frame_mbs_only_flag = false;
    sps.direct_8x8_inference_flag = true;
    sps.vui_parameters_present_flag = sps.timing_info_present_flag = sps.fixed_frame_rate_flag = true;
    sps.num_units_in_tick = 1;
    sps.time_scale = 50;
    AppendH264ParameterSets(stream, sps);
    for (int field = 0; field < frames * 2; ++field) {
        const bool isFirst = field % 2 == 0, isBottom = isFirst != topFirst;
        const bool isClearing = clears && isFirst && field > 0, isIDR = isFirst && !isClearing;
        BitWriter slice;
        slice.UE(0).UE(7).UE(0).Bits(4, isClearing).Bits(1, 1).Bits(1, isBottom);
        if (isIDR) slice.UE(uint32_t(field / 2) % 2);        // idr_pic_id
        slice.Bits(4, isClearing ? 2 : isFirst ? 0 : 1);     // pic_order_cnt_lsb
        if (isClearing) slice.Bits(1, 1).UE(5).UE(0).UE(0);  // dec_ref_pic_marking, slice_qp_delta
        if (!isClearing) slice.Bits(isFirst ? 2 : 1, 0).UE(0);
        AppendH264Macroblock(slice, field / 2);
        AppendUnit(stream, isIDR ? 0x65 : 0x61, slice);
    }
    return stream;
}

/// H.264, 16 x 16: each picture behind the first is followed by one that is shown before it, and the order is
/// told by frame numbers alone (pic_order_cnt_type 1).
inline std::vector<uint8_t> MakeH264OrderedByFrameNumber(int pairs) {
    std::vector<uint8_t> stream;
    H264SequenceParameterSet sps;
    sps.profile_idc = 77;
    sps.level_idc = 30;
    sps.max_num_ref_frames = 1;
    sps.pic_order_cnt_type = 1;
    sps.delta_pic_order_always_zero_flag = true;
    sps.offset_for_non_ref_pic = -2;
    sps.offset_for_ref_frame = {4};
    sps.vui_parameters_present_flag = sps.bitstream_restriction_flag = true;
    sps.max_num_reorder_frames = sps.max_dec_frame_buffering = 1;
    AppendH264ParameterSets(stream, sps);
    for (int picture = 0; picture <= pairs * 2; ++picture) {
        const bool isKey = picture == 0, isReference = isKey || picture % 2 == 1;
        BitWriter slice;
        slice.UE(0).UE(7).UE(0).Bits(4, uint32_t((picture + 1) / 2 + !isReference) % 16);
        if (isKey) slice.UE(0);
        slice.Bits(isKey ? 2 : isReference ? 1 : 0, 0).UE(0);
        AppendH264Macroblock(slice);
        AppendUnit(stream, isKey ? 0x65 : isReference ? 0x61 : 0x01, slice);
    }
    return stream;
}

}  // namespace field_video
