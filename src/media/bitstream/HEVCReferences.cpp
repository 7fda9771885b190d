/*
 * Finds pictures in an HEVC stream that refer to pictures which weren't decoded before them.
 * AddPicture goes through the units of one picture: parameter sets are stored by id, and the first
 * slice segment leads to AddSlice, which works out the picture's order and compares its short-term
 * reference set with decoded_. Since decoded_, lastOrder_ and hasBegun_ carry over, pictures must
 * be given in decoding order, and parameter sets before the slices that use them.
 */
#include "media/bitstream/HEVCReferences.h"

#include "media/bitstream/StartCodes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

namespace {

// The names with Last or End are bounds for comparisons by range, so the numeric order matters.
enum NALUnitType : unsigned {
    kSubLayerNonReferenceEnd = 14,
    kRADL_N = 6,
    kRASL_N = 8,
    kRASL_R = 9,
    kBLA_W_LP = 16,
    kBLA_N_LP = 18,
    kIDR_W_RADL = 19,
    kIDR_N_LP = 20,
    kCRA = 21,
    kLastIRAP = 23,
    kLastSlice = 31,
    kSPS = 33,
    kPPS = 34,
    kEndOfSequence = 36,
};

// Limits for counts read from the stream, so that damaged data can't make the loops or vectors run
// long.
constexpr uint32_t kMaxReferences = 16, kMaxSets = 64;

}  // namespace

bool HEVCReferences::AddPicture(std::span<const uint8_t> unit) {
    constexpr size_t kMaxHeader = 4096;
    bool lacksReferences = false;
    NALUnitWalker units(unit);
    while (const auto nal = units.Next()) {
        // Only the parameter sets and the start of a slice are of interest, so the rest of a long
        // unit isn't unescaped.
        std::array<uint8_t, kMaxHeader> bytes;
        const size_t size = RemoveEmulationPrevention(nal->first(std::min(nal->size(), kMaxHeader)), bytes);
        CBitStream in(bytes.data(), size);
        in.SkipBits(1);
        // The header has 16 bits. The bytes 0x42 0x01 give type 33, layer 0 and
        // nuh_temporal_id_plus1 1, thus an SPS.
        const unsigned type = in.GetBits(6), nuh_layer_id = in.GetBits(6),
                       nuh_temporal_id_plus1 = in.GetBits(3);
        if (nuh_layer_id != 0) continue;
        if (type == kSPS) ParseSPS(in);
        if (type == kPPS) ParsePPS(in);
        // The next picture has to be a random access point again, and its order is counted anew.
        if (type == kEndOfSequence) hasBegun_ = false;
        if (type <= kLastSlice) lacksReferences |= AddSlice(in, type, nuh_temporal_id_plus1 == 1);
    }
    return lacksReferences;
}

// 7.3.3
void HEVCReferences::SkipProfileTierLevel(CBitStream& in, unsigned subLayers) {
    constexpr unsigned kProfile = 88, kLevel = 8;
    in.SkipBits(kProfile + kLevel);
    if (subLayers <= 1) return;
    std::vector<unsigned> sizes;
    // The flags of all sub-layers come before the data of the first, so the sizes have to be
    // remembered. The highest sub-layer has no flags, as the general part above describes it.
    for (unsigned i = 1; i < subLayers; ++i) {
        const bool hasProfile = in.GetBit(), hasLevel = in.GetBit();
        sizes.push_back((hasProfile ? kProfile : 0) + (hasLevel ? kLevel : 0));
    }
    // The flags are padded to eight pairs. With 3 sub-layers two pairs were read, and six pairs,
    // or 12 bits, remain.
    in.SkipBits(2 * (9 - subLayers));
    for (const unsigned size : sizes) in.SkipBits(size);
}

// 7.3.4
void HEVCReferences::SkipScalingLists(CBitStream& in) {
    for (unsigned sizeId = 0; sizeId < 4; ++sizeId) {
        // The largest size has only the matrices 0 and 3.
        for (unsigned matrixId = 0; matrixId < 6; matrixId += sizeId == 3 ? 3 : 1) {
            if (!in.GetBit()) {
                in.GetUE();  // scaling_list_pred_matrix_id_delta
                continue;
            }
            if (sizeId > 1) in.GetSE();  // scaling_list_dc_coef_minus8
            // 16 coefficients for the smallest size and 64 for the others, since larger matrices
            // are coded as 8x8 and scaled up.
            for (unsigned i = std::min(64u, 16u << (2 * sizeId)); i > 0; --i) in.GetSE();
        }
    }
}

// 7.3.7. A set may be told by its difference from another one: shifted as a whole, with the picture that had
// that set itself, and without some.
HEVCReferences::ReferenceSet HEVCReferences::ReadReferenceSet(CBitStream& in,
                                                              const std::vector<ReferenceSet>& known,
                                                              bool isInSlice) {
    ReferenceSet set;
    // The first set has nothing to be predicted from, and then the flag isn't coded either, so the
    // check for known must come before the bit is read.
    if (!known.empty() && in.GetBit()) {  // inter_ref_pic_set_prediction_flag
        // In the SPS the base is the set just before; only a slice says how far back it lies. The
        // index below is held within known.
        const size_t back = isInSlice ? size_t(in.GetUE()) + 1 : 1;
        const bool isNegative = in.GetBit();
        const int shift = int(std::min(in.GetUE(), 0x7FFFu)) + 1;
        ReferenceSet base = known[known.size() - std::min(back, known.size())];
        // The picture that had the base set stands last, as its flags are coded last.
        base.push_back({0, false});
        for (const Reference& reference : base) {
            // The second flag is coded only where the first is 0, and || reads it only then. A
            // picture may be kept for later ones without being used by this one.
            const bool isUsed = in.GetBit(), isKept = isUsed || in.GetBit();
            const int delta = reference.delta + (isNegative ? -shift : shift);
            // A difference of 0 would be the current picture itself.
            if (isKept && delta != 0) set.push_back({delta, isUsed});
        }
        // Earlier pictures first, then later ones, each from near to far, such as -1, -4, 2, 8. A
        // set predicted from this one has its flags in that order, so another order would give
        // them to the wrong pictures.
        std::ranges::sort(
            set, {}, [](const Reference& each) { return std::pair(each.delta > 0, std::abs(each.delta)); });
        return set;
    }
    const uint32_t before = std::min(in.GetUE(), kMaxReferences),
                   behind = std::min(in.GetUE(), kMaxReferences);
    int delta = 0;
    for (uint32_t i = 0; i < before + behind; ++i) {
        // Each difference is a step from the one before, and the count starts again on the other
        // side. Steps of 1 and 3 before and 2 behind give -1, -4 and 2.
        if (i == before) delta = 0;
        const int step = int(std::min(in.GetUE(), 0x7FFFu)) + 1;
        delta += i < before ? -step : step;
        set.push_back({delta, bool(in.GetBit())});
    }
    return set;
}

// 7.3.2.2, up to the reference picture sets
void HEVCReferences::ParseSPS(CBitStream& in) {
    SequenceParameterSet sps;
    in.SkipBits(4);  // sps_video_parameter_set_id
    const unsigned subLayers = in.GetBits(3) + 1;
    in.SkipBits(1);  // sps_temporal_id_nesting_flag
    SkipProfileTierLevel(in, subLayers);
    const uint32_t id = in.GetUE();
    if (in.GetUE() == 3) sps.separate_colour_plane_flag = in.GetBit();  // chroma_format_idc
    const auto skipNumbers = [&](unsigned count) {
        while (count-- > 0) in.GetUE();
    };
    skipNumbers(2);                   // width and height
    if (in.GetBit()) skipNumbers(4);  // the conformance window
    skipNumbers(2);                   // bit depths
    sps.picOrderCntLsbBits = std::min(in.GetUE(), 12u) + 4;
    // Three numbers for each sub-layer, or one group of three for all of them.
    skipNumbers(3 * (in.GetBit() ? subLayers : 1));  // sps_sub_layer_ordering_info
    skipNumbers(6);                                  // sizes and depths of blocks
    // The second flag is coded only if the first is set.
    if (in.GetBit() && in.GetBit()) SkipScalingLists(in);
    in.SkipBits(2);  // amp_enabled_flag, sample_adaptive_offset_enabled_flag
    if (in.GetBit()) {
        in.SkipBits(8);  // PCM bit depths
        skipNumbers(2);
        in.SkipBits(1);
    }
    // Each set may build on those before it, so they are read in order, with the list as it stands
    // so far.
    for (uint32_t sets = std::min(in.GetUE(), kMaxSets); sets > 0; --sets)
        sps.shortTermSets.push_back(ReadReferenceSet(in, sps.shortTermSets, false));
    // A set that was cut off or has an id out of range is dropped, and an earlier one with that id
    // stays.
    if (id < 16 && in.BitsLeft() > 0) sequences_[id] = std::move(sps);
}

// 7.3.2.3
void HEVCReferences::ParsePPS(CBitStream& in) {
    const uint32_t id = in.GetUE();
    PictureParameterSet pps{.sequence = in.GetUE()};
    in.SkipBits(1);  // dependent_slice_segments_enabled_flag
    pps.output_flag_present_flag = in.GetBit();
    pps.num_extra_slice_header_bits = in.GetBits(3);
    if (id < 64 && in.BitsLeft() > 0) pictures_[id] = pps;
}

// 7.3.6.1, 8.3.1 and 8.3.2
bool HEVCReferences::AddSlice(CBitStream& in, unsigned type, bool isLowestLayer) {
    const bool isIRAP = type >= kBLA_W_LP && type <= kLastIRAP;
    const bool isIDR = type == kIDR_W_RADL || type == kIDR_N_LP;
    // The other segments belong to the same picture, which must be counted only once.
    if (!in.GetBit()) return false;  // first_slice_segment_in_pic_flag
    if (isIRAP) in.SkipBits(1);      // no_output_of_prior_pics_flag
    // Before the first random access point there is nothing to refer to, whatever the parameter
    // sets say.
    if (!isIRAP && !hasBegun_) return true;
    const auto pps = pictures_.find(in.GetUE());
    if (pps == pictures_.end()) return false;
    const auto found = sequences_.find(pps->second.sequence);
    if (found == sequences_.end()) return false;
    const SequenceParameterSet& sps = found->second;
    in.SkipBits(pps->second.num_extra_slice_header_bits);
    in.GetUE();  // slice_type
    if (pps->second.output_flag_present_flag) in.SkipBits(1);
    if (sps.separate_colour_plane_flag) in.SkipBits(2);

    // A CRA picture begins anew only at the start or behind an end of sequence; elsewhere the
    // order goes on.
    const bool beginsAnew = isIDR || (type >= kBLA_W_LP && type <= kBLA_N_LP) || !hasBegun_;
    hasBegun_ = true;
    int64_t order = 0;
    ReferenceSet set;
    if (!isIDR) {
        const int64_t range = int64_t(1) << sps.picOrderCntLsbBits;
        order = in.GetBits(sps.picOrderCntLsbBits);
        if (!beginsAnew) {
            // Only the low bits are coded, so the order is taken that lies nearest to lastOrder_.
            // With a range of 256 and lastOrder_ 250, the bits 4 first give 4, which is too far
            // back, and become 260.
            order += lastOrder_ & ~(range - 1);
            if (order >= lastOrder_ + range / 2) order -= range;
            if (order < lastOrder_ - range / 2) order += range;
        }
        const size_t sets = sps.shortTermSets.size();
        // The index has just enough bits for the number of sets: 3 bits for 5 sets, none for a
        // single one. An index beyond them leaves the set empty.
        if (!in.GetBit())  // short_term_ref_pic_set_sps_flag
            set = ReadReferenceSet(in, sps.shortTermSets, true);
        else if (const size_t index = sets > 1 ? in.GetBits(unsigned(std::bit_width(sets - 1))) : 0;
                 index < sets)
            set = sps.shortTermSets[index];
    }
    if (beginsAnew) decoded_.clear();

    // What leads to a random access point may refer to pictures before it, which an editor has cut away.
    const bool isSkipped = type == kRASL_N || type == kRASL_R;
    bool lacksReferences = false;
    std::set<int64_t> kept;
    for (const Reference& reference : set) {
        const int64_t wanted = order + reference.delta;
        // Random access pictures refer to nothing themselves; their set only keeps pictures for
        // those that follow.
        lacksReferences |= reference.isUsed && !isIRAP && !isSkipped && !decoded_.contains(wanted);
        kept.insert(wanted);
    }
    // The set names what stays available, used or not. Pictures that it leaves out are gone for
    // later ones too.
    decoded_ = std::move(kept);
    decoded_.insert(order);
    // Leading pictures and those with even types up to 14 don't serve as the base for the next
    // order. A picture of type 1 does, one of type 0 doesn't.
    const bool isCounted = type > kSubLayerNonReferenceEnd || (type % 2 == 1 && type < kRADL_N);
    if (isLowestLayer && isCounted) lastOrder_ = order;
    return lacksReferences;
}
