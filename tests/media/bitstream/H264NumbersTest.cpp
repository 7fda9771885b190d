#include "media/bitstream/H264Numbers.h"
#include "support/FieldVideo.h"

#include <gtest/gtest.h>

namespace {

struct Picture {
    /// K a key picture, k one that isn't IDR, j such a one behind a jump, r one that begins another
    /// recording, P, or b that no other one needs.
    char type;
    uint32_t frame_num, pic_order_cnt_lsb;
};

/// G goes on, N begins a new piece, R refers to another one.
std::string FindPlaces(const std::vector<Picture>& pictures, H264SequenceParameterSet sps = {}) {
    sps.profile_idc = 77;
    sps.frame_mbs_only_flag = true;
    sps.log2_max_pic_order_cnt_lsb_minus4 = 4;
    H264Numbers numbers({});
    std::string places;
    for (const auto& [type, frame_num, pic_order_cnt_lsb] : pictures) {
        std::vector<uint8_t> unit;
        if (type == 'K') field_video::AppendH264ParameterSets(unit, sps);
        BitWriter slice;
        slice.UE(0).UE(type == 'P' ? 5 : type == 'b' ? 6 : 7).UE(0).Bits(4, frame_num);
        if (type == 'K') slice.UE(0);
        slice.Bits(8, pic_order_cnt_lsb).Bits(16, 0).Bits(16, 0xFFFF);
        AppendUnit(unit, type == 'K' ? 0x65 : type == 'b' ? 0x01 : 0x61, slice);
        platform::Packet packet(unit);
        packet.key = type != 'P' && type != 'b';
        packet.followsGap = type == 'j';
        places += "GNR"[int(numbers.Add(packet, type == 'r'))];
    }
    return places;
}

}  // namespace

TEST(H264Numbers, TellWherePiecesWereJoined) {
    const struct {
        const char* what;
        std::vector<Picture> pictures;
        const char* places;
    } kFilms[] = {
        {"open groups", {{'K', 0, 0}, {'P', 1, 8}, {'b', 2, 4}, {'k', 2, 16}, {'b', 3, 12}}, "GGGGG"},
        {"on to a later piece",
         {{'K', 0, 0}, {'k', 1, 8}, {'k', 7, 40}, {'b', 8, 36}, {'P', 8, 48}, {'b', 9, 44}},
         "GGNRGG"},
        {"back to an earlier piece", {{'K', 0, 0}, {'P', 1, 88}, {'k', 2, 40}, {'b', 3, 36}}, "GGNR"},
        {"only the clock jumps",
         {{'K', 0, 0}, {'P', 1, 8}, {'b', 2, 4}, {'j', 2, 16}, {'b', 3, 12}},
         "GGGGG"},
        {"a jump over some pictures", {{'K', 0, 0}, {'P', 1, 8}, {'j', 2, 48}, {'b', 3, 44}}, "GGNR"},
        {"another recording whose numbers fit, but for a picture that was cut off",
         {{'K', 0, 0}, {'P', 1, 8}, {'b', 2, 4}, {'P', 2, 16}, {'j', 3, 24}, {'b', 4, 20}},
         "GGGGNR"},
        {"another recording whose numbers go on by chance",
         {{'K', 0, 0}, {'P', 1, 8}, {'r', 2, 16}, {'b', 3, 12}},
         "GGNR"},
        {"on to a closed group", {{'K', 0, 0}, {'P', 1, 8}, {'K', 0, 0}, {'P', 1, 8}, {'b', 2, 4}}, "GGGGG"},
        {"numbers that begin anew with each key picture",
         {{'K', 0, 0}, {'P', 1, 8}, {'k', 0, 16}, {'b', 1, 12}, {'P', 1, 24}, {'k', 0, 32}, {'b', 1, 28}},
         "GGGGGGG"},
    };
    for (const auto& [what, pictures, places] : kFilms) EXPECT_EQ(FindPlaces(pictures), places) << what;
}

TEST(H264Numbers, OrdersMayLieAsFarApartAsTheirBitsAllow) {
    H264SequenceParameterSet sps;
    sps.pic_order_cnt_type = 1;
    sps.delta_pic_order_always_zero_flag = true;
    sps.offset_for_ref_frame = {INT32_MAX};
    sps.offset_for_non_ref_pic = -INT32_MAX;
    EXPECT_EQ(FindPlaces({{'K', 0, 0}, {'P', 1, 0}, {'b', 2, 0}, {'P', 2, 0}, {'b', 3, 0}}, sps), "GGGGG");
}
