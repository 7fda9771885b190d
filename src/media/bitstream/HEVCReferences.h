// Headers of H.265 video (ITU-T H.265) tell which pictures each one refers to; those that never came are
// missing from the stream.
#pragma once

#include "core/BitStream.h"

#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <vector>

class HEVCReferences {
public:
    /// One coded picture with the headers before it, behind start codes. True when it refers to a picture
    /// that wasn't there.
    bool AddPicture(std::span<const uint8_t> unit);

private:
    struct Reference {
        int delta;  // from the picture that refers to it, in picture order
        bool isUsed;
    };
    using ReferenceSet =
        std::vector<Reference>;  // the nearest first; those before the picture, then the others
    struct SequenceParameterSet {
        bool separate_colour_plane_flag = false;
        unsigned picOrderCntLsbBits = 4;
        std::vector<ReferenceSet> shortTermSets;
    };
    struct PictureParameterSet {
        uint32_t sequence = 0;
        bool output_flag_present_flag = false;
        unsigned num_extra_slice_header_bits = 0;
    };

    static void SkipProfileTierLevel(CBitStream& in, unsigned subLayers);
    static void SkipScalingLists(CBitStream& in);
    static ReferenceSet ReadReferenceSet(CBitStream& in, const std::vector<ReferenceSet>& known,
                                         bool isInSlice);
    void ParseSPS(CBitStream& in);
    void ParsePPS(CBitStream& in);
    bool AddSlice(CBitStream& in, unsigned type, bool isLowestLayer);

    std::map<uint32_t, SequenceParameterSet> sequences_;
    std::map<uint32_t, PictureParameterSet> pictures_;
    std::set<int64_t> decoded_;  // by their order; those that may still be referred to
    bool hasBegun_ = false;
    int64_t lastOrder_ = 0;  // of a picture that the next ones count from
};
