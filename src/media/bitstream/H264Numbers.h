// The pictures of H.264 are numbered. Where an editor has joined pieces of films without coding them anew,
// the numbers don't go on, and a decoder takes the new pictures for old ones.
#pragma once

#include "media/bitstream/H264Headers.h"
#include "platform/codecs/Packet.h"

#include <cstdint>
#include <optional>
#include <span>

class H264Numbers {
public:
    /// For an 'avcC' record units stand behind their lengths, for any other description behind start codes.
    explicit H264Numbers(std::span<const uint8_t> description);

    enum class Place {
        kGoesOn,
        kBeginsPiece,         // a key picture that belongs to another piece than those before it
        kRefersToOtherPiece,  // shown before that one, and coded with pictures that were cut away
    };
    /// Takes the pictures in the order of decoding. Where one `beginsAnew`, nothing before it is of use,
    /// though the numbers may go on by chance.
    Place Add(const platform::Packet& picture, bool beginsAnew = false);
    const H264StreamInfo& GetInfo() const { return info_; }  // up to the last picture's first slice
    /// Pictures are renewed piece by piece, so there is none that a decoder can show at once.
    bool IsRefreshedGradually() const { return info_.recovery_frame_cnt > 0; }

private:
    bool ParseUpToSlice(std::span<const uint8_t> picture);
    bool GoesOn(bool followsGap);
    void FollowOrder(int64_t order);

    H264StreamInfo info_;
    size_t lengthSize_ = 0;
    struct Reference {
        uint32_t frame_num;
        int64_t latestOrder;  // up to this picture
    };
    std::optional<Reference> last_;
    int64_t lastOrder_ = 0, leastStep_ = INT64_MAX;
    int64_t room_ = 0;                // in the order, for missing pictures right before the latest one
    bool countsThroughKeys_ = false;  // some encoders count anew from each key picture on
    int64_t pieceStart_ = INT64_MIN;  // the order of its key picture, up to the next reference behind that
};
