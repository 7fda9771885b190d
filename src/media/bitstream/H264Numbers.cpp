/*
 * Tells for each picture, in decoding order, how its frame number and order fit the references
 * before it. Add parses up to the first slice into info_, asks GoesOn about a key picture, and
 * only then lets FollowOrder and last_ take in the new numbers. Parameter sets stay in info_ from
 * one picture to the next, so a picture may rely on sets that came earlier.
 */
#include "media/bitstream/H264Numbers.h"

#include "core/ByteReader.h"
#include "media/bitstream/H264AnnexB.h"
#include "media/bitstream/StartCodes.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

H264Numbers::H264Numbers(std::span<const uint8_t> description) {
    constexpr size_t kLengthSize = 4;
    if (description.size() <= kLengthSize || description[0] != 1) return;
    // The low two bits hold the size less one, so 3 means lengths of 4 bytes. A lengthSize_ left
    // at 0 means start codes.
    lengthSize_ = (description[kLengthSize] & 3) + 1;
    ParseH264AccessUnit(ConvertAVCCToAnnexB(description), info_);
}

bool H264Numbers::ParseUpToSlice(std::span<const uint8_t> picture) {
    constexpr size_t kMostBeforeSlice = 1 << 16;
    NALUnitWalker units(picture.first(std::min(picture.size(), kMostBeforeSlice)));
    ByteReader in(picture);
    const auto takeUnit = [&] {
        if (lengthSize_ == 0) return units.Next().value_or(std::span<const uint8_t>());
        uint32_t length = 0;
        for (size_t i = 0; i < lengthSize_; ++i) length = length << 8 | in.U8();
        return in.Bytes(length);
    };
    for (auto unit = takeUnit(); !unit.empty(); unit = takeUnit())
        if (ParseH264Unit(unit, info_)) return true;
    return false;
}

/// Of a key picture behind others. Where only the clock has jumped, all pictures are there: the order has no
/// room for others, neither before the latest one nor behind it.
bool H264Numbers::GoesOn(bool followsGap) {
    constexpr int64_t kMostBetween = 16;  // eight frames
    const int64_t step = info_.pictureOrderCount - last_->latestOrder;
    if (step <= 0) return false;
    const H264SequenceParameterSet& sps = info_.sps;
    const uint32_t MaxFrameNum = 16u << sps.log2_max_frame_num_minus4;
    // With log2_max_frame_num_minus4 at 0 the numbers run from 0 to 15, and 0 follows 15.
    const bool isNext = sps.gaps_in_frame_num_value_allowed_flag ||
                        info_.slice.frame_num == (last_->frame_num + 1) % MaxFrameNum;
    // Once a key picture has followed the number before it, a later one that doesn't is taken for
    // a new piece.
    countsThroughKeys_ |= isNext;
    return followsGap ? isNext && step <= kMostBetween && room_ == 0 : isNext || !countsThroughKeys_;
}

/// Some encoders count frames, others their fields.
void H264Numbers::FollowOrder(int64_t order) {
    const int64_t step = std::abs(order - std::exchange(lastOrder_, order));
    if (step > 0) leastStep_ = std::min(leastStep_, step);
    // With leastStep_ 2 and the latest order 0, a picture of order 8 leaves room_ at 6. Those of
    // order 4, 2 and 6 then bring it down to 0.
    const int64_t ahead = last_ ? order - last_->latestOrder : leastStep_;
    room_ = std::max<int64_t>((ahead > 0 ? ahead : room_) - leastStep_, 0);
}

H264Numbers::Place H264Numbers::Add(const platform::Packet& picture, bool beginsAnew) {
    constexpr int32_t kB = 1, kI = 2;
    if (!ParseUpToSlice(picture.Data())) {
        last_.reset();
        return Place::kGoesOn;
    }
    const H264SliceHeader& slice = info_.slice;
    const int64_t order = info_.pictureOrderCount;
    if (slice.IsIDR() || slice.clearsReferences) last_.reset();
    if (slice.slice_type == kB && order < pieceStart_) return Place::kRefersToOtherPiece;
    if (info_.isSecondField) return Place::kGoesOn;
    if (!slice.IsReference()) return FollowOrder(order), Place::kGoesOn;

    // Where pictures are renewed piece by piece, a decoder that began anew would wait for the last piece.
    const bool canBegin = picture.key && slice.slice_type == kI && !IsRefreshedGradually();
    // GoesOn needs the room_ and last_ that the earlier pictures left, so it must run before
    // FollowOrder.
    const bool beginsPiece = canBegin && (beginsAnew || (last_ && !GoesOn(picture.followsGap)));
    FollowOrder(order);
    pieceStart_ = beginsPiece ? order : INT64_MIN;
    const int64_t latest = last_ && !beginsPiece ? std::max(order, last_->latestOrder) : order;
    last_ = {slice.clearsReferences ? 0 : slice.frame_num, latest};
    return beginsPiece ? Place::kBeginsPiece : Place::kGoesOn;
}
