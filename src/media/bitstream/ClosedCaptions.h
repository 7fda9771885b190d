// Captions of CEA-608 that lie in the user data of pictures.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct PictureCaptions {
    /// Three bytes each: marker with the field (0 or 1 in the low bits), and the pair of caption bytes.
    std::vector<uint8_t> triplets;
    /// DVDs keep those of a whole group of pictures with its first one; each frame has two triplets of them.
    bool isWholeGroup = false;
};
PictureCaptions ReadPictureCaptions(std::span<const uint8_t> unit);
