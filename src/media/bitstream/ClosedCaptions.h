// Captions of CEA-608 that lie in the user data of pictures.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct CaptionPair {
    int field;              // 0 or 1
    uint8_t first, second;  // with their parity bits
    int fieldsLater;        // than the picture
};
/// Of one block of user data, or of an SEI message, in the forms of ATSC, DVD, AVCHD and satellite
/// broadcasts.
std::vector<CaptionPair> ReadCaptionUserData(std::span<const uint8_t> userData);

struct PictureCaptions {
    /// Three bytes each: marker with the field (0 or 1 in the low bits), and the pair of caption bytes.
    std::vector<uint8_t> triplets;
    /// DVDs keep those of a whole group of pictures with its first one; each frame has two triplets of them.
    bool isWholeGroup = false;
};
/// Looks for the forms of ATSC and DVD in the headers of an access unit.
PictureCaptions ReadPictureCaptions(std::span<const uint8_t> unit);
