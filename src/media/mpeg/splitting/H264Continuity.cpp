#include "media/mpeg/splitting/H264Continuity.h"

#include <algorithm>
#include <utility>

namespace {

bool IsIntra(const H264SliceHeader& slice) {
    return slice.slice_type == 2 || slice.slice_type == 4;
}

bool MayHaveAnyOrder(const H264SequenceParameterSet& sps) {  // of slices
    constexpr int kBaseline = 66, kExtended = 88;
    return sps.profile_idc == kBaseline || sps.profile_idc == kExtended;
}

}  // namespace

StreamGap H264Continuity::AddPicture(const H264StreamInfo& info) {
    StreamGap gap = FollowNumbers(info);
    // Of a key picture whose beginning was lost the rest is no better than none.
    gap.isOutOfStep |= IsIntra(info.slice) && info.slice.first_mb_in_slice != 0 && !MayHaveAnyOrder(info.sps);
    return gap;
}

/// Reference pictures are numbered without gaps, unless the stream says otherwise. Some encoders drop a few
/// all the same, or begin anew with each intra picture. The numbers are small and soon come again, so a few
/// are missing only where the order of showing has room for them.
StreamGap H264Continuity::FollowNumbers(const H264StreamInfo& info) {
    constexpr int kBidirectional = 1;
    const H264SliceHeader& slice = info.slice;
    const uint32_t range = 16u << info.sps.log2_max_frame_num_minus4;
    const uint32_t step = (slice.frame_num - frameNumber_) & (range - 1);
    if (slice.IsReference() || slice.IsIDR()) frameNumber_ = slice.clearsReferences ? 0 : slice.frame_num;
    const int64_t room = slice.slice_type == kBidirectional
                             ? range
                             : info.pictureOrderCount - std::exchange(order_, info.pictureOrderCount);
    if (IsIntra(slice) || step == 1 || info.sps.gaps_in_frame_num_value_allowed_flag) return {};
    const bool areFew = step > 0 && step <= std::min(range / 4, 5u) && step <= room;
    return {.isOutOfStep = !areFew, .isDoubtful = true, .missingTime = {}};
}
